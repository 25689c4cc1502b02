/* Page transitions and display durations, for presentations. */
#include "document/document.h"
#include "document/globals.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/lifetime.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

// BXFixed holds seconds in 16.16 fixed point, so 1 second is 65536 and 2.5 seconds would be
// 163840.
constexpr BXFixed oneSecond = 1 << 16;
// Stands for a page with no display duration: PDPageGetDuration returns it when there is no usable
// Dur, and PDPageSetDuration removes the entry when given it.
constexpr BXFixed untilTurned = -oneSecond;

// The S entry alone tells a transition from other dictionaries; its value is not checked here.
bool isTransition(KelObj obj) { return isDict(obj) && KelDictKnown(obj, atoms::S); }

// A missing entry reads as the null object, which is no number, so it yields `other` too. The
// product is formed as a double and goes through saturate, since a large number of seconds would
// not fit in a BXFixed.
BXFixed secondsIn(KelObj number, BXFixed other) {
  if (!isNumber(number)) return other;
  return saturate<BXFixed>(static_cast<double>(KelFloatValue(number)) * 65536);
}

/* Returns `read()`, or `other` if the file is damaged there. With PDGetRaiseOriginalErrors set, that error is
 * passed on too. */
template <class T, class F>
T readOr(T other, F read) {
  T result = other;
  const BXErrorCode code = unlessDamaged([&] { result = read(); });
  if (!code) return result;
  if (PDGetRaiseOriginalErrors()) BXRaise(code);
  return other;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDTransIsValid(PDTrans trans) {
  return edge([&] { return BXBool{isTransition(trans)}; });
}

PDTrans PDTransNull() { return KelNewNull(); }

PDTrans PDTransFromKelObj(KelObj obj) {
  return edge([&] {
    // Unlike PDTransGetKelObj, which turns an unsuitable object into the null object, this raises.
    require(isTransition(obj), err::noPages);
    return obj;
  });
}

KelObj PDTransGetKelObj(PDTrans trans) {
  return edge([&] { return isTransition(trans) ? trans : KelNewNull(); });
}

BXBool PDTransEqual(PDTrans a, PDTrans b) {
  return edge([&]() -> BXBool {
    if (isNull(a) && isNull(b)) return true;
    // Two objects that are neither null nor transitions compare unequal, even if they are the same
    // object.
    return isTransition(a) && isTransition(b) && KelObjEqual(a, b);
  });
}

PDTrans PDTransNewFromKelDoc(KelDoc doc, BXAtom style, BXFixed seconds) {
  return edge([&] {
    KelObj trans = KelNewDict(doc, true, 2);
    putName(trans, atoms::S, style);
    // D is left out for one second because PDTransGetDuration returns that value when D is
    // missing.
    if (seconds != oneSecond) KelDictPut(trans, atoms::D, KelNewFixed(doc, false, seconds));
    return trans;
  });
}

PDTrans PDTransNew(PDDoc doc, BXAtom style, BXFixed seconds) {
  return edge([&] { return PDTransNewFromKelDoc(checked(doc).kel, style, seconds); });
}

BXAtom PDTransGetSubtype(PDTrans trans) {
  return edge([&] {
    return readOr(BXAtomFromString("Unknown"), [&] { return KelNameValue(KelDictGet(trans, atoms::S)); });
  });
}

BXFixed PDTransGetDuration(PDTrans trans) {
  return edge([&] { return secondsIn(KelDictGet(trans, atoms::D), oneSecond); });
}

BXBool PDPageHasTransition(PDPage page) {
  return edge([&] {
    return readOr(BXBool{0}, [&]() -> BXBool { return KelDictKnown(checked(page).page, atoms::Trans); });
  });
}

PDTrans PDPageGetTransition(PDPage page) {
  return edge([&] {
    return readOr(KelNewNull(), [&] {
      KelObj trans = KelDictGet(checked(page).page, atoms::Trans);
      // The null object means that the page has no transition; PDTransFromKelObj would raise for
      // it.
      return isNull(trans) ? trans : PDTransFromKelObj(trans);
    });
  });
}

void PDPageSetTransition(PDPage page, PDTrans trans) {
  edge([&] {
    PDPageRec& record = checked(page);
    if (!isTransition(trans)) return KelDictRemove(record.page, atoms::Trans);
    // Besides saving a change, this keeps a direct transition that the page already holds from
    // being seen as taken below and copied onto itself.
    if (KelObjEqual(trans, KelDictGet(record.page, atoms::Trans))) return;
    /* The transition of another page may be a direct object, which only that page can contain, or may be in
     * another document. */
    const KelDoc doc = record.doc->kel;
    const bool isForeign = KelObjGetDoc(trans) != doc;
    const bool isTaken = !isNull(KelObjGetContainer(trans));
    // After a copy the page holds a different object from `trans`, so later changes to the
    // caller's dictionary do not reach the page.
    KelDictPut(record.page, atoms::Trans, isForeign || isTaken ? KelObjCopy(trans, doc, isForeign) : trans);
  });
}

BXFixed PDPageGetDuration(PDPage page) {
  return edge([&] {
    return readOr(untilTurned,
                  [&] { return secondsIn(KelDictGet(checked(page).page, atoms::Dur), untilTurned); });
  });
}

void PDPageSetDuration(PDPage page, BXFixed seconds) {
  edge([&] {
    PDPageRec& record = checked(page);
    // The comparison is with the duration as read, so passing -65536 for a page without Dur leaves
    // the page unchanged.
    if (seconds == PDPageGetDuration(page)) return;
    if (seconds == untilTurned) {
      KelDictRemove(record.page, atoms::Dur);
    } else {
      KelDictPut(record.page, atoms::Dur, KelNewFixed(record.doc->kel, false, seconds));
    }
  });
}
