/*
 * Checks what object values promise: number conversions and their limits, equality, order and
 * hashes, references whose object is gone, and the bytes of names and strings. Each test works in
 * a fresh TestDoc that closes its document at the end of the scope. Direct numbers and names can
 * also be made with a null document, while indirect ones are refused without one.
 */
#include "test_doc.h"

using namespace tovk;

namespace {

TEST(Values, NumbersConvertWhatFitsAndRefuseTheRest) {
  TestDoc doc;
  KelObj big = KelNewInteger64(doc, false, 5000000000);
  // Halves round away from zero, to 3 and -3. As a fixed number 2.5 is 2.5 * 65536 = 0x28000.
  KelObj half = KelNewFloat(nullptr, false, 2.5f), minusHalf = KelNewFloat(nullptr, false, -2.5f);
  EXPECT_EQ(KelIntegerValue(half), 3);
  EXPECT_EQ(KelIntegerValue(minusHalf), -3);
  EXPECT_EQ(KelFixedValue(half), 0x28000);
  EXPECT_EQ(KelObjGetType(big), KelTypeInteger);
  EXPECT_EQ(KelInteger64Value(big), 5000000000);
  // A small number made through the 64-bit call gets the same kind as one from KelNewInteger. A
  // big one also reports KelTypeInteger, so that type alone does not mean KelIntegerValue will
  // succeed.
  EXPECT_EQ(KelNewInteger64(doc, false, 7).type, kelInteger);
  EXPECT_RAISE(err::outOfRange, KelIntegerValue(big));
  EXPECT_RAISE(err::outOfRange, KelFixedValue(doc.integer(40000)));
  EXPECT_RAISE(err::expectedNumber, KelIntegerValue(doc.name("Type")));
  EXPECT_EQ(KelFloatValue(doc.integer(40000)), 40000.0f);
  EXPECT_TRUE(KelNumberIsWithinBXFixedRange(KelNewFloat(nullptr, false, 32768.0f)));
  EXPECT_FALSE(KelNumberIsWithinBXInt32Range(big));
  EXPECT_EQ(KelBooleanValue(KelNewBoolean(nullptr, false, 5)), 1);
  /* A document that holds one could not be saved. */
  for (float number : {INFINITY, -INFINITY, NAN})
    EXPECT_RAISE(err::outOfRange, KelNewFloat(nullptr, false, number));
}

TEST(Values, IdentityAndOrder) {
  TestDoc doc;
  EXPECT_TRUE(KelObjEqual(doc.integer(7), doc.integer(7)));
  EXPECT_FALSE(KelObjEqual(doc.integer(7), doc.integer(7, true)));
  EXPECT_GT(KelObjCmp(doc.integer(-1), doc.integer(1)), 0); /* by their bits */
  EXPECT_LT(KelObjCmp(doc.integer(9), doc.name("Type")), 0);
  // Strings are compared by identity, not by their bytes, unlike integers.
  EXPECT_FALSE(KelObjEqual(doc.string("a"), doc.string("a")));
  // 1 << 40 does not fit in 32 bits, yet two separately made objects must be equal, and equal
  // objects need equal hashes to be found in a hash table.
  KelObj big = KelNewInteger64(doc, false, 1LL << 40), same = KelNewInteger64(doc, false, 1LL << 40);
  EXPECT_TRUE(KelObjEqual(big, same));
  EXPECT_EQ(KelObjHash(big), KelObjHash(same));
  // A direct integer knows neither number nor document; a direct dictionary does know its
  // document.
  EXPECT_RAISE(err::objectRefuses, KelObjGetID(doc.integer(1)));
  EXPECT_RAISE(err::objectRefuses, KelObjGetDoc(doc.integer(1)));
  EXPECT_EQ(KelObjGetDoc(doc.dict()), doc.doc);
  EXPECT_RAISE(err::badParameter, KelNewInteger(nullptr, true, 1));
}

TEST(Values, AReferenceToNothingIsNull) {
  TestDoc doc;
  KelObj obj = doc.integer(1, true);
  // A reference made by hand to a number that was not given out. It must act like the destroyed
  // object: it reads as null, and typed access raises the error for a wrong type.
  KelObj beyond = obj;
  beyond.value += 1000;
  KelObjDestroy(obj);
  for (KelObj gone : {obj, beyond}) {
    EXPECT_EQ(KelObjGetType(gone), KelTypeNull);
    EXPECT_TRUE(KelObjEqual(gone, KelNewNull()));
    EXPECT_RAISE(err::expectedNumber, KelIntegerValue(gone));
    EXPECT_RAISE(err::expectedDict, KelDictGet(gone, atoms::Type));
  }
}

TEST(Names, OneNameIsOneValueHoweverItWasMade) {
  TestDoc doc, other;
  BXAtom atom = BXAtomFromString("NotKnownAtTheStart");
  KelObj name = doc.name("NotKnownAtTheStart");
  EXPECT_TRUE(KelObjEqual(name, KelNewName(doc, false, atom)));
  EXPECT_TRUE(KelObjEqual(name, KelNewName(nullptr, false, atom)));
  EXPECT_TRUE(KelObjEqual(name, other.name("NotKnownAtTheStart")));
  EXPECT_EQ(KelObjHash(name), KelObjHash(KelNewName(nullptr, false, atom)));
  EXPECT_EQ(KelObjHash(name), KelObjHash(other.name("NotKnownAtTheStart")));
  EXPECT_FALSE(KelObjEqual(name, doc.name("NotKnownAtTheStarT")));
  EXPECT_EQ(KelNameValue(name), atom);
  EXPECT_TRUE(KelObjEqual(doc.name("Type"), KelNewName(nullptr, false, atoms::Type)));
  EXPECT_RAISE(err::badParameter, KelNewName(nullptr, true, atoms::Type));
}

TEST(Names, BecomeAtomsOnlyWhenAskedFor) {
  TestDoc doc;
  // Counted after the document exists, so atoms made while creating it do not matter. The names
  // here must not be turned into atoms earlier in the same process, or the count would not rise by
  // one.
  BXAtom count = BXAtomGetCount();
  KelObj name = doc.name("SeldomSeen");
  KelDictPutKeyString(doc.dict(), "AnotherRareOne", name);
  EXPECT_EQ(BXAtomGetCount(), count);
  // Asked twice, but only the first call may add an atom.
  EXPECT_EQ(KelNameValue(name), KelNameValue(name));
  EXPECT_EQ(BXAtomGetCount(), count + 1);
}

TEST(Names, HoldUpTo127Bytes) {
  TestDoc doc;
  std::string text(127, 'x');
  int32_t length;
  char* copy = KelCopyNameStringValue(doc.name(text.c_str()), &length);
  EXPECT_EQ(copy, text);
  EXPECT_EQ(length, 127);
  // The copy belongs to the caller.
  BXfree(copy);
  text += 'x';
  EXPECT_RAISE(err::tokenTooLong, doc.name(text.c_str()));
}

TEST(Strings, GiveTheirBytes) {
  TestDoc doc;
  KelObj string = doc.string({"ab\0cd", 5});
  int32_t length;
  EXPECT_EQ(std::string_view(KelStringValue(string, &length), 5), std::string_view("ab\0cd", 5));
  EXPECT_EQ(length, 5);
  char buffer[7];
  // Room beyond the string is filled with 0x88: 5 bytes of text, then 2 of filler.
  KelStringValueSafe(string, buffer, 7, &length);
  EXPECT_EQ(std::string_view(buffer, 7), std::string_view("ab\0cd\x88\x88", 7));
  // With room for 1 byte, buffer[1] keeps the 'b' of the call before, and the length is still the
  // full 5.
  KelStringValueSafe(string, buffer, 1, &length);
  EXPECT_EQ(buffer[1], 'b');
  EXPECT_EQ(length, 5);
  EXPECT_RAISE(err::badParameter, KelStringValueSafe(string, buffer, -1, &length));
  EXPECT_RAISE(err::outOfRange, KelNewString(doc, false, "", -1));
  EXPECT_FALSE(KelStringGetHexFlag(string));
  KelStringSetHexFlag(string, true);
  EXPECT_TRUE(KelStringGetHexFlag(string));
}

}  // namespace
