/* The conversions between objects and the handles of annotations, actions, bookmarks and threads. */
#include "helpers.h"
#include "tovk/pd/threads.h"

using namespace tovk;

namespace {

// Every object is put to each of the five kinds of handle. The places in a string such as "--+--+"
// stand for null, an integer, the dictionaries with S, with Rect and with R, and an empty array,
// in this order.
TEST(Handles, AreCheckedWhenTheyComeFromObjects) {
  TestDoc doc(withPages({{5, "<</S/Named>>"}, {6, "<</Rect[0 0 1 1]>>"}, {7, "<</R[0 0 1 1]>>"}, {8, "[]"}}));
  const KelObj objects[] = {KelNewNull(),   KelNewInteger(nullptr, false, 1),
                            object(doc, 5), object(doc, 6),
                            object(doc, 7), object(doc, 8)};
  const struct {
    const char* valid; /* which of the objects are valid */
    BXBool (*isValid)(KelObj);
    KelObj (*getKelObj)(KelObj);
    KelObj (*fromKelObj)(KelObj);
    BXErrorCode error;
  } families[] = {
      {"--+--+", PDActionIsValid, PDActionGetKelObj, PDActionFromKelObj, err::badAction},
      {"---+--", PDAnnotIsValid, PDAnnotGetKelObj, PDAnnotFromKelObj, err::badAnnotation},
      {"-+++++", PDBookmarkIsValid, PDBookmarkGetKelObj, PDBookmarkFromKelObj, err::badBookmark},
      {"--+++-", PDThreadIsValid, PDThreadGetKelObj, PDThreadFromKelObj, err::badThread},
      {"----+-", PDBeadIsValid, PDBeadGetKelObj, PDBeadFromKelObj, err::badBead},
  };
  for (const auto& family : families) {
    std::string valid;
    for (KelObj obj : objects) {
      const bool isValid = family.isValid(obj);
      valid += isValid ? '+' : '-';
      // This conversion does not raise: what is not valid comes back as null.
      EXPECT_TRUE(KelObjEqual(family.getKelObj(obj), isValid ? obj : KelNewNull()));
      // The opposite conversion does raise. A result of 0 means that nothing was raised, and the
      // inner check then makes sure that the object came back unchanged.
      EXPECT_EQ(attempt([&] { EXPECT_TRUE(KelObjEqual(family.fromKelObj(obj), obj)); }),
                isValid ? 0 : family.error);
    }
    EXPECT_EQ(valid, family.valid);
  }
}

}  // namespace
