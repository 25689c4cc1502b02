#include "optional_content/intents.h"

#include <algorithm>

#include "objects/accessors.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "optional_content/error_codes.h"
#include "support/atoms.h"

namespace tovk {
namespace {

/* Calls `visit` for each name in Intent; for the null object when there is none, which means View. */
template <class Visit>
void forEachIntent(KelObj dict, Visit&& visit) {
  const KelObj entry = entryOf(dict, atoms::Intent);
  if (!isArray(entry)) return visit(isName(entry) ? entry : kelNullObj);
  /* Bounds the time of sharesIntent; the standard defines only two intents. */
  constexpr int32_t mostIntents = 64;
  for (int32_t i = 0; i < std::min(lengthOf(entry), mostIntents); ++i) {
    if (const KelObj element = KelArrayGet(entry, i); isName(element)) visit(element);
  }
}

}  // namespace

Vector<BXAtom> OCIntentGet(KelObj dict) {
  Vector<BXAtom> intent;
  forEachIntent(dict,
                [&](KelObj name) { intent.push_back(isNull(name) ? atoms::View : KelNameValue(name)); });
  return intent;
}

void OCIntentSet(KelObj dict, std::span<const BXAtom> intent) {
  if (intent.empty()) return KelDictRemove(dict, atoms::Intent);
  require(intent.size() == 1 || std::ranges::count(intent, atoms::All) == 0, err::badLayerValue);
  const auto count = checkedCast<int32_t>(intent.size());
  KelDictPut(dict, atoms::Intent, KelNewNameOrNameArray(KelObjGetDoc(dict), count, intent.data()));
}

bool sharesIntent(KelObj dict, std::span<const BXAtom> wanted) {
  bool shared = false;
  forEachIntent(dict, [&](KelObj name) {
    const BXAtom own = isNull(name) ? atoms::View : findAtom(KelNameGetString(name));
    for (BXAtom other : wanted) shared |= own == other || own == atoms::All || other == atoms::All;
  });
  return shared;
}

}  // namespace tovk
