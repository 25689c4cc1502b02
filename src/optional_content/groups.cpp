/* The groups of a document, and the entries of a group dictionary. */
#include "tovk/pdoc/groups.h"

#include "optional_content/arrays.h"
#include "optional_content/contexts/context.h"
#include "optional_content/edits.h"
#include "optional_content/intents.h"
#include "optional_content/lists.h"
#include "support/notifications.h"

using namespace tovk;

bool PDOCGRec::IsUsedInContext(const PDOCContextRec& context) const {
  // A group that fails this test plays no part in a membership's result: it counts as neither on
  // nor off.
  return sharesIntent(dict, context.intent);
}

BXBool PDDocHasOC(PDDoc doc) {
  return edge([&] { return OCProperties::Get(doc).HasOC(); });
}

int32_t PDDocGetNumOCGs(PDDoc doc) {
  return edge([&] { return static_cast<int32_t>(OCProperties::Get(doc).groupCount()); });
}

PDOCG* PDDocGetOCGs(PDDoc doc) {
  // A document without groups gives a list holding only the null terminator, not a null pointer.
  return edge([&] { return newList(OCProperties::Get(doc).GetOCGs()); });
}

void PDDocEnumOCGs(PDDoc doc, PDOCGEnumProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    // GetOCGs returns a new vector, so the callback may create groups without disturbing the loop.
    // Such groups are not visited, and one destroyed meanwhile is still passed, as a dead handle.
    for (PDOCG group : OCProperties::Get(doc).GetOCGs()) {
      if (!procedure(group, clientData)) return;
    }
  });
}

/* Unlike other edits of optional content, this function sends no DocDidChangeOC notification when it
 * fails. */
PDOCG PDOCGCreate(PDDoc doc, BXText name) {
  return edge([&] {
    OCProperties& registry = OCProperties::Get(doc);
    require(name);
    const DocHold hold(doc);
    BXNotifyDocWillChangeOC(doc, kPDOCGroupCreated, nullptr);
    requireEditPermission(doc);
    const KelObj dict = KelNewDict(doc->kel, true, 0);
    putName(dict, atoms::Type, atoms::OCG);
    KelDictPut(dict, atoms::Name, stringFromText(doc->kel, name));
    const PDOCG group = registry.CreateOCG(dict);
    BXNotifyDocDidChangeOC(doc, kPDOCGroupCreated, group, 0);
    return group;
  });
}

PDOCG PDOCGCreateFromKelObj(KelObj dict) {
  return edge([&]() -> PDOCG {
    if (!isDictOrStream(dict)) return nullptr;
    OCProperties& registry = OCProperties::Get(PDDocFromKelDoc(KelObjGetDoc(dict)));
    PDOCG group = nullptr;
    editDocument(registry, kPDOCGroupCreated, nullptr, nullptr, [&] {
      // A dictionary that is already registered gives back its existing handle, so a second call
      // adds nothing to OCGs, although both notifications still go out.
      group = registry.FindOCG(dict);
      if (!group) group = registry.CreateOCG(dict);
      return group;
    });
    return group;
  });
}

PDOCG PDOCGGetFromKelObj(KelObj dict) {
  return edge([&] {
    const OCProperties* registry = OCProperties::FromKelObj(dict);
    return registry ? registry->FindOCG(dict) : nullptr;
  });
}

KelObj PDOCGGetKelObj(PDOCG group) {
  return edge([&] {
    require(group);
    return group->dict;
  });
}

PDDoc PDOCGGetPDDoc(PDOCG group) {
  // The dictionary of a destroyed group is the null object, so the result is then null.
  return edge([&] { return isNull(PDOCGGetKelObj(group)) ? nullptr : group->registry->doc(); });
}

BXText PDOCGGetName(PDOCG group) {
  return edge([&] { return textFromString(entryOf(PDOCGGetKelObj(group), atoms::Name)); });
}

void PDOCGSetName(PDOCG group, BXText name) {
  edge([&] {
    editGroup(group,
              [&](KelObj dict) { KelDictPut(dict, atoms::Name, stringFromText(KelObjGetDoc(dict), name)); });
  });
}

BXAtom* PDOCGGetIntent(PDOCG group) {
  return edge([&] {
    const KelObj dict = PDOCGGetKelObj(group);
    require(nameOf(dict, atoms::Intent) != atoms::All, err::badLayerValue);
    return newList(OCIntentGet(dict), BXAtomNull);
  });
}

void PDOCGSetIntent(PDOCG group, const BXAtom* intent) {
  edge([&] {
    editGroup(group, [&](KelObj dict) {
      // A null or empty list yields no names. OCIntentSet then removes the entry, and the group's
      // intent is View again.
      const auto names = itemsOf(intent, BXAtomNull);
      // OCIntentSet accepts All when it is the only name, so the stricter rule for groups has to
      // be applied here.
      require(std::ranges::count(names, atoms::All) == 0, err::badLayerValue);
      OCIntentSet(dict, names);
    });
  });
}

BXBool PDOCGHasUsageInfo(PDOCG group) {
  return edge([&] { return !isNull(entryOf(PDOCGGetKelObj(group), atoms::Usage)); });
}

KelObj PDOCGGetUsageEntry(PDOCG group, BXAtom category) {
  return edge([&] {
    const KelObj entry = entryOf(entryOf(PDOCGGetKelObj(group), atoms::Usage), category);
    return isDictOrStream(entry) ? entry : kelNullObj;
  });
}

void PDOCGSetUsageDictEntry(PDOCG group, BXAtom category, KelObj value) {
  edge([&] {
    editGroup(group, [&](KelObj dict) {
      const KelObj usage = dictOf(dict, atoms::Usage);
      // An indirect Usage dictionary may be shared with other groups. Replacing it by a direct
      // copy first keeps the change below from reaching them.
      if (usage.indirect) KelDictPut(dict, atoms::Usage, directCopyOf(usage));
      // Clearing a category in a group without Usage stops here, since the next line would create
      // an empty dictionary for it.
      if (isNull(value) && isNull(usage)) return;
      // Looks Usage up again instead of using `usage`, which may still refer to the shared
      // original.
      KelDictPut(OCDictGetOrCreateDict(dict, atoms::Usage), category, storable(value));
    });
  });
}
