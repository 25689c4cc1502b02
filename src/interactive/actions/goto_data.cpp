/* The clipboard data of GoTo, GoToR and GoToE actions. */
#include "document/document.h"
#include "interactive/actions/action_data.h"
#include "interactive/entries.h"

namespace tovk {
namespace {

constexpr int32_t firstParameter = 2; /* the index in a destination array: [page view parameters...] */
constexpr int32_t maxParameters = 4;
// Bounds the walk along nested T entries, which would not end if a target dictionary led back to
// itself.
constexpr size_t maxTargets = 999;

/* How many leading parameters of a view may be null, which tells a viewer to keep its current value. */
int32_t nullableParameters(BXAtom view) {
  // For XYZ these are left, top and zoom; for the four views that follow it is their single
  // coordinate. FitR gets 0, so its four sides must be numbers.
  switch (view) {
    case atoms::XYZ: return 3;
    case atoms::FitH:
    case atoms::FitV:
    case atoms::FitBH:
    case atoms::FitBV: return 1;
    default: return 0;
  }
}

// Writes one of the two outputs and leaves the other at its default. An integer leaves the name
// empty, which is how putIndexOrName later tells which form to write.
void readIndexOrName(KelObj value, int32_t& index, String& name) {
  require(isInteger(value) || isString(value));
  if (isInteger(value))
    index = KelIntegerValue(value);
  else
    name = stringBytes(value);
}

void putIndexOrName(KelObj dict, BXAtom key, int32_t index, const String& name) {
  if (name.empty())
    putInteger(dict, key, index);
  else
    putString(dict, key, name);
}

// A step to the parent needs no further entries. A step to a child is found by its name in N or,
// without N, by the page in P and the annotation in A, both of which must then be present.
CGoToETarget readTarget(KelObj dict) {
  CGoToETarget target;
  target.relationship = nameOf(dict, atoms::R);
  if (target.relationship == atoms::P) return target;
  require(target.relationship == atoms::C);
  if (const KelObj name = KelDictGet(dict, atoms::N); !isNull(name)) {
    require(isString(name));
    target.fileName = stringBytes(name);
  } else {
    readIndexOrName(KelDictGet(dict, atoms::P), target.pageIndex, target.pageName);
    readIndexOrName(KelDictGet(dict, atoms::A), target.annotationIndex, target.annotationName);
  }
  return target;
}

// Flattens the nested T dictionaries into a list, outermost first. The paste method nests them
// again in the same order.
Vector<CGoToETarget> readTargets(PDAction action) {
  Vector<CGoToETarget> targets;
  for (KelObj dict = dictOf(action, atoms::T); !isNull(dict); dict = dictOf(dict, atoms::T)) {
    require(targets.size() < maxTargets);
    targets.push_back(readTarget(dict));
  }
  return targets;
}

KelObj newTarget(KelDoc doc, const CGoToETarget& target) {
  const KelObj dict = KelNewDict(doc, true, 1);
  putName(dict, atoms::R, target.relationship);
  if (target.relationship == atoms::P) return dict;
  if (!target.fileName.empty()) {
    putString(dict, atoms::N, target.fileName);
  } else {
    putIndexOrName(dict, atoms::P, target.pageIndex, target.pageName);
    putIndexOrName(dict, atoms::A, target.annotationIndex, target.annotationName);
  }
  return dict;
}

}  // namespace

CGotoActionData::CGotoActionData(PDAction action) : local_(PDActionGetSubtype(action) == atoms::GoTo) {
  const KelObj dest = PDActionGetDest(action);
  destinationType_ = KelObjGetType(dest);
  if (destinationType_ == KelTypeName)
    name_ = atomText(KelNameValue(dest));
  else if (destinationType_ == KelTypeString)
    name_ = stringBytes(dest);
  else
    readExplicitDestination(dest);
  // A GoTo stays in its own document, so file_ and targets_ keep their empty defaults.
  if (local_) return;

  // A GoToR must name a file, but a GoToE may do without one, since its path can start in the
  // current document. The targets are assigned after the whole path has been read, so a damaged
  // path gives no targets rather than a part of them.
  file_ = ActionFile(action);
  if (PDActionGetSubtype(action) == atoms::GoToR)
    require(!file_.path.empty());
  else
    unlessDamaged([&] { targets_ = readTargets(action); });
}

void CGotoActionData::readExplicitDestination(KelObj dest) {
  const KelObj page = KelArrayGet(dest, 0);
  // A page of the same document is given by its dictionary, a page of another file by its number,
  // because a reference cannot cross files.
  require(local_ ? isDict(page) : isInteger(page));
  pageIndex_ = local_ ? PDPageNumFromKelObj(page) : KelIntegerValue(page);
  require(!local_ || pageIndex_ >= 0);
  const BXAtom view = KelNameValue(KelArrayGet(dest, 1));
  name_ = atomText(view);
  // For [page XYZ 0 792 null] the length is 5 and three parameters are read; for [page Fit] none
  // are. Elements after the fourth parameter are dropped.
  const int32_t count = std::min(KelArrayLength(dest) - firstParameter, maxParameters);
  for (int32_t i = 0; i < count; ++i) {
    const KelObj parameter = KelArrayGet(dest, firstParameter + i);
    // An allowed null becomes an empty optional, which newDestination writes as null again.
    // Elsewhere the value is read as a number.
    if (isNull(parameter) && i < nullableParameters(view))
      parameters_.emplace_back();
    else
      parameters_.emplace_back(KelFloatValue(parameter));
  }
}

// Page 5 needs a document of at least 6 pages. The page of a remote destination cannot be checked
// here, because it lies in another file.
bool CGotoActionData::canPaste(PDDoc doc) const { return !local_ || pageIndex_ < PDDocGetNumPages(doc); }

KelObj CGotoActionData::newDestination(PDDoc doc) const {
  if (destinationType_ == KelTypeString) return newString(doc->kel, name_);
  // This name is the whole result for a named destination and the view, the second element, for an
  // explicit one.
  const KelObj name = KelNewName(doc->kel, false, atomFromText(name_));
  if (destinationType_ == KelTypeName) return name;

  // Checked again because a client can paste without asking canPaste first, and the page is about
  // to be acquired by its number.
  require(canPaste(doc), err::cannotPaste);
  const KelObj dest = KelNewArray(doc->kel, false, firstParameter + maxParameters);
  append(dest, local_ ? PDPageGetKelObj(AcquiredPDPage(doc, pageIndex_))
                      : KelNewInteger(nullptr, false, pageIndex_));
  append(dest, name);
  for (const auto& parameter : parameters_)
    append(dest, parameter ? KelNewFloat(nullptr, false, *parameter) : kelNullObj);
  return dest;
}

void CGotoActionData::paste(PDDoc doc, PDAction action) const {
  KelDictPut(action, atoms::D, newDestination(doc));
  file_.paste(doc, action);
  // Each new dictionary goes into the previous holder and then becomes the holder. Targets a and b
  // thus give the action T = a, and a gets T = b.
  KelObj holder = action;
  for (const CGoToETarget& target : targets_) {
    const KelObj dict = newTarget(doc->kel, target);
    KelDictPut(holder, atoms::T, dict);
    holder = dict;
  }
}

}  // namespace tovk
