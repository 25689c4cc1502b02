/* The walks over the resources of a page or form, and over the glyph procedures of a Type 3 font. Each
 * walk iterates over a copy of the dictionary's entries, so a callback may change the dictionary. */
#include "content/enumeration/handles.h"
#include "content/kel_utilities.h"
#include "document/pages/page.h"
#include "fonts/records/font_table.h"
#include "graphics/drawing/page_run.h"
#include "graphics/error_codes.h"
#include "objects/dictionary.h"
#include "objects/names.h"
#include "tovk/pd/documents.h"

using namespace tovk;

namespace {

// A callback that returns false ends the whole walk, including the categories not yet reached. A
// callback that is not set counts as one that returned true, so its entries are passed over and
// the walk goes on.
struct ResourceWalk {
  const ResourceEnumMonitor monitor;
  void* clientData;
  KelObj resources;
  // Copied into each XObject handle. On a page it equals `resources`; in a form it is the value
  // from the form's own handle, so nested forms keep passing on the same one.
  KelObj pageResources;

  void run() const;
  bool ContentEnumResourceProc(BXAtom category, const char* name, KelObj value) const;
  PDFont fontOf(KelObj dict) const;
};

void ResourceWalk::run() const {
  for (const BXAtom category : {atoms::Font, atoms::XObject, atoms::ProcSet, atoms::ColorSpace}) {
    const KelObj entries = entryOf(resources, category);
    if (category == atoms::ProcSet) {
      // ProcSet holds an array of names rather than a dictionary, so each element serves as both
      // name and value. Elements that are not names are skipped.
      for (const KelObj name : elementsOf(entries))
        if (isName(name) && !ContentEnumResourceProc(category, KelNameGetString(name).data(), name)) return;
    } else {
      for (const auto& [name, value] : dictEntries(entries))
        if (!ContentEnumResourceProc(category, KelNameGetString(name).data(), value)) return;
    }
  }
}

bool ResourceWalk::ContentEnumResourceProc(BXAtom category, const char* name, KelObj value) const {
  switch (category) {
    // The || stops early when fontProc is null, so fontOf then neither adds to the font table nor
    // raises an error for a font that is not a dictionary.
    case atoms::Font: return !monitor.fontProc || monitor.fontProc(fontOf(value), name, clientData);
    case atoms::XObject: {
      // The handle lives on the stack and is valid only during the callback.
      PDXObjectRec handle = {HandleType::xObject, value, pageResources};
      return !monitor.xobjectResourceProc || monitor.xobjectResourceProc(&handle, name, clientData);
    }
    case atoms::ProcSet: return !monitor.procSetProc || monitor.procSetProc(name, clientData);
    default: return !monitor.colorSpaceProc || monitor.colorSpaceProc(name, value, clientData);
  }
}

PDFont ResourceWalk::fontOf(KelObj dict) const {
  require(isDict(dict), err::fontResourceNotFound);
  const PDFont font = PDFontTableFindOrAdd(PDDocFromKelDoc(KelObjGetDoc(dict)), dict);
  // Set anew at each visit, so a font shared by several owners keeps the resources of the latest
  // walk. PDFontEnumCharProcs falls back to them.
  font->ownerResources = resources;
  return font;
}

}  // namespace

int32_t PDPageEnumResources(PDPage page, const ResourceEnumMonitor* monitor, void* clientData) {
  edge([&] {
    required(monitor);
    PDPageParseContentsOCDisabled(page);
    const KelObj resources = PDPageGetInheritedAttr(page->page, atoms::Resources);
    ResourceWalk{*monitor, clientData, resources, resources}.run();
  });
  return 0;
}

void PDFormEnumResources(PDForm form, const ResourceEnumMonitor* monitor, void* clientData) {
  edge([&] {
    const PDXObjectRec& it = checkedHandle(form, HandleType::xObject);
    ResourceWalk{required(monitor), clientData, dictOf(it.stream, atoms::Resources), it.pageResources}.run();
  });
}

void PDFontEnumCharProcs(PDFont font, PDCharProcEnumProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    const KelObj own = dictOf(checked(font).fontDict, atoms::Resources);
    // A Type 3 font may lack Resources of its own; its glyph procedures then use those of the page
    // or form through which the font was last found.
    const KelObj resources = isNull(own) ? font->ownerResources : own;
    for (const auto& [name, stream] : dictEntries(dictOf(font->fontDict, atoms::CharProcs))) {
      PDCharProcRec handle = {HandleType::charProc, stream, resources};
      if (!procedure(KelNameGetString(name).data(), &handle, clientData)) return;
    }
  });
}

KelObj PDCharProcGetKelObj(PDCharProc charProc) {
  return edge([&] { return checkedHandle(charProc, HandleType::charProc).stream; });
}
