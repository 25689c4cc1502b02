/* Cabinets, and their form as text. */
#include "support/cabinets/cabinet.h"

#include <cmath>
#include <cstring>

#include "raises.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/limits.h"
#include "support/streams/kinds.h"
#include "support/strings.h"
#include "support/text/text.h"

using namespace tovk;
using namespace std::string_literals;

namespace {

CabHolder newCab() { return CabHolder(BXCabNew()); }
// A cabinet takes over the string that is put into it and frees it, so a literal cannot be passed;
// this makes the heap copy.
char* string(const std::string& bytes) { return BXstrdupOrRaise(bytes.c_str()); }

// Lists the keys in the order of enumeration with a blank after each, so a key with a blank inside
// looks like two: "a" and "my key" give "a my key ".
std::string keys(BXCab cabinet) {
  std::string all;
  BXCabEnum(
      cabinet,
      [](BXCab, const char* key, int16_t, void* all) -> BXBool {
        *static_cast<std::string*>(all) += key + " "s;
        return true;
      },
      &all);
  return all;
}

CabHolder numbers(std::initializer_list<std::pair<const char*, int32_t>> entries) {
  CabHolder cabinet = newCab();
  for (const auto& [key, value] : entries) BXCabPutInt(cabinet.get(), key, value);
  return cabinet;
}

std::string write(BXCab cabinet) {
  Vector<uint8_t> bytes;
  IOStm stream = BXVectorWriteStmNew(bytes);
  BXCabWriteToStream(cabinet, stream.get());
  stream->Flush();
  return std::string(bytes.begin(), bytes.end());
}

// The holder is empty when the text is not well formed.
CabHolder read(const std::string& text) {
  IOStm stream = BXMemReadStmNew(text.data(), text.size());
  return CabHolder(BXCabReadFromStream(stream.get()));
}

// The destroy procedure is a plain function that captures nothing, so its count is kept outside
// the tests.
int destroyed;
void countDestroyed(void*) { ++destroyed; }

}  // namespace

TEST(Cabinets, FindPlacesByKeyPaths) {
  CabHolder cab = newCab();
  // The colons separate levels, and the missing cabinets a and b are made on the way. The top
  // therefore has one entry, a, and not three.
  BXCabPutInt(cab.get(), "a:b:c", 5);
  EXPECT_EQ(BXCabGetInt(cab.get(), "a:b:c", 0), 5);
  EXPECT_EQ(BXCabNumEntries(cab.get()), 1);
  EXPECT_EQ(BXCabNumEntries(BXCabGetCab(cab.get(), "a")), 1);
  // An inner cabinet belongs to the one that holds it and cannot be destroyed by itself.
  EXPECT_RAISE(err::badParameter, BXCabDestroy(BXCabGetCab(cab.get(), "a")));

  BXCabPutString(cab.get(), "a:b:c:d", string("lost")); /* c holds a number */
  EXPECT_EQ(BXCabGetInt(cab.get(), "a:b:c", 0), 5);
  EXPECT_EQ(BXCabGetString(cab.get(), "a:b:c:d"), nullptr);

  // One character more than the longest key, which a later test puts with 1023, and a path of 301
  // names.
  std::string tooLong(1024, 'x'), deep = "a";
  for (int i = 0; i < 300; ++i) deep += ":a";
  // Blanks at the edge of a name, a hyphen and empty names are refused. A blank inside a name is
  // allowed, as "my key" shows, and the list of keys proves that no refused put left an entry
  // behind.
  for (const char* key : {" a", "a ", "a-b", ":a", "a:", "a: b", "a::b", "", tooLong.c_str()})
    EXPECT_RAISE(err::badParameter, BXCabPutInt(cab.get(), key, 1)) << key;
  EXPECT_RAISE(err::tooComplex, BXCabPutInt(cab.get(), deep.c_str(), 1));
  BXCabPutInt(cab.get(), "my key", 1);
  EXPECT_EQ(keys(cab.get()), "a my key ");

  CabHolder list = numbers({{"0", 0}, {"2", 2}});
  // A null key stands for the number after the highest one: with 0 and 2 present that is 3,
  // although 1 is free.
  BXCabPutInt(list.get(), nullptr, 3);
  EXPECT_EQ(BXCabGetInt(list.get(), "3", 0), 3);
}

/* A history of two steps, each inside the next, and one that is never cut. */
TEST(Cabinets, LimitTheNestingThatIsThere) {
  CabHolder latest = newCab();
  // The old cabinet is released after the put has succeeded. If the put raises, latest still owns
  // it, and the last check of the test can look inside.
  auto wrap = [&] {
    CabHolder next = newCab();
    BXCabPutCab(next.get(), "previous", latest.get());
    latest.release();
    latest = std::move(next);
  };
  // Each round adds a level and cuts the third one off, so the height stays at 2 however many
  // rounds there are. A limit that counted puts instead of levels would stop this loop.
  for (int step = 0; step < 1000; ++step) {
    wrap();
    BXCabRemove(latest.get(), "previous:previous");
  }
  // Starts from the height 2 that the loop above left and fills up to the limit, so that the next
  // wrap is the first one too many.
  for (int height = 2; height < limits::nesting; ++height) wrap();
  EXPECT_RAISE(err::tooComplex, wrap());
  EXPECT_TRUE(BXCabKnown(latest.get(), "previous:previous:previous"));
}

TEST(Cabinets, ConvertNumbersOnlyToWiderOnes) {
  CabHolder cab = newCab();
  // 4294967295 has no signed 32-bit form and -1 no unsigned one, so those getters return the
  // default 7. The wider types hold both values exactly.
  BXCabPutUns(cab.get(), "u", 0xFFFFFFFF);
  BXCabPutInt(cab.get(), "i", -1);
  EXPECT_EQ(BXCabGetInt(cab.get(), "u", 7), 7);
  EXPECT_EQ(BXCabGetUns64(cab.get(), "u", 7), 0xFFFFFFFFu);
  EXPECT_EQ(BXCabGetDouble(cab.get(), "u", 7), 4294967295.0);
  EXPECT_EQ(BXCabGetInt64(cab.get(), "i", 7), -1);
  EXPECT_EQ(BXCabGetDouble(cab.get(), "i", 7), -1);
  EXPECT_EQ(BXCabGetUns64(cab.get(), "i", 7), 7u);
}

TEST(Cabinets, GiveBackWhatWasPut) {
  int object;
  CabHolder cab = newCab();
  BXCab c = cab.get();
  // A truth value is normalised when it is stored: 5 comes back as 1.
  BXCabPutBool(c, "bool", 5);
  BXCabPutAtom(c, "atom", atoms::Cstring);
  BXCabPutInt64(c, "int64", INT64_MIN);
  BXCabPutString(c, "string", string("text"));
  BXCabPutBinary(c, "binary", std::memcpy(BXmallocOrRaise(3), "a\0b", 3), 3);
  BXCabPutText(c, "text", textFromUnits(u"\u65E5"));
  BXCabPutPointerRaw(c, "pointer", "Thing", &object, countDestroyed);
  EXPECT_EQ(BXCabGetBool(c, "bool", 0), 1);
  EXPECT_EQ(BXCabGetAtom(c, "atom", 0), atoms::Cstring);
  EXPECT_EQ(BXCabGetInt64(c, "int64", 0), INT64_MIN);
  EXPECT_STREQ(BXCabGetPointerType(c, "pointer"), "Thing");
  EXPECT_EQ(BXCabGetPointerDestroyProc(c, "pointer"), countDestroyed);
  EXPECT_EQ(BXCabGetType(c, "int64"), kBXCabInt64);
  EXPECT_EQ(BXCabGetType(c, "none"), kBXCabNone);

  /* A copy leaves the entry, detaching removes it; another type is neither copied nor removed. */
  int32_t length = 9;
  // The 9 set before shows that a failed call writes the length too.
  EXPECT_EQ(BXCabGetBinaryCopy(c, "string", &length), nullptr);
  EXPECT_EQ(length, 0);
  EXPECT_EQ(BXCabDetachText(c, "string"), nullptr);
  EXPECT_STREQ(Owned<char>(BXCabGetStringCopy(c, "string")).get(), "text");
  // The copy has to come first, because detaching takes the entry out. Both blocks then belong to
  // the caller, and their length of 3 counts the zero in the middle.
  Owned<void> copy(BXCabGetBinaryCopy(c, "binary", nullptr)), bytes(BXCabDetachBinary(c, "binary", &length));
  EXPECT_EQ(length, 3);
  EXPECT_EQ(std::memcmp(copy.get(), bytes.get(), 3), 0);
  EXPECT_EQ(textUnits(TextHolder(BXCabDetachText(c, "text")).get()), u"\u65E5");
  EXPECT_EQ(keys(c), "atom bool int64 pointer string ");
}

TEST(Cabinets, MayChangeWhileTheyAreListed) {
  CabHolder cab = numbers({{"a", 1}, {"b", 2}, {"c", 3}, {"d", 4}});
  std::string seen;
  // The first call gets a, removes a and b and adds e. The enumeration must then go on at c
  // without touching the removed b, and the false returned for c ends it, which leaves d and e.
  BXConstCabEnum(
      cab.get(),
      [](BXCab cabinet, const char* key, int16_t, void* seen) -> BXBool {
        *static_cast<std::string*>(seen) += key;
        BXCabRemove(cabinet, key);
        BXCabRemove(cabinet, "b");
        BXCabPutInt(cabinet, "e", 5);
        return *key != 'c';
      },
      &seen);
  EXPECT_EQ(seen, "ac");
  EXPECT_EQ(keys(cab.get()), "d e ");
}

TEST(Cabinets, ShareOnePointer) {
  // Cabinets of other tests run the same procedure when they go, so the count starts over here.
  destroyed = 0;
  int object;
  CabHolder cab = newCab(), other = newCab();
  BXCabPutPointerRaw(cab.get(), "a", "Thing", &object, countDestroyed);
  BXCabPutPointerRaw(cab.get(), "a", "Thing", &object, countDestroyed); /* over itself */
  // Both cabinets now refer to one pointer. Removing it from the first must not run the procedure;
  // emptying the second, its last holder, runs it once.
  BXCabCopy(cab.get(), other.get());
  BXCabRemove(cab.get(), "a");
  EXPECT_EQ(destroyed, 0);
  EXPECT_EQ(BXCabGetPointerRaw(other.get(), "a", "Thing"), &object);
  EXPECT_EQ(BXCabGetPointerRaw(other.get(), "a", "Other"), nullptr);
  BXCabMakeEmpty(other.get());
  EXPECT_EQ(destroyed, 1);

  // Detaching hands the pointer back without running the procedure, so the count stays at 1. The
  // flag tells the caller that no other cabinet holds the pointer and that its cleanup is now up
  // to him.
  BXBool last = false;
  BXCabPutPointerRaw(cab.get(), "a", "Thing", &object, countDestroyed);
  EXPECT_EQ(BXCabDetachPointerRaw(cab.get(), "a", "Thing", &last), &object);
  EXPECT_TRUE(last);
  EXPECT_EQ(destroyed, 1);

  /* An error of the procedure comes when the value is gone. */
  BXCabPutPointerRaw(cab.get(), "b:c", "Thing", &object, [](void*) { BXRaise(err::resourceMissing); });
  // Removing b destroys the inner cabinet and with it c, whose procedure raises. The error reaches
  // the caller, but the entry does not come back.
  EXPECT_RAISE(err::resourceMissing, BXCabRemove(cab.get(), "b"));
  EXPECT_EQ(BXCabNumEntries(cab.get()), 0);

  /* A put that such an error stops leaves the new value with its owner. */
  BXCabPutPointerRaw(cab.get(), "b", "Thing", &object, [](void*) { BXRaise(err::resourceMissing); });
  TextHolder text(BXTextNew());
  // Replacing the old pointer raises before the text is taken over. It is passed with get(), not
  // release(), so the holder still frees it.
  EXPECT_RAISE(err::resourceMissing, BXCabPutText(cab.get(), "b", text.get()));
  EXPECT_EQ(BXCabGetText(cab.get(), "b"), nullptr);
}

TEST(Cabinets, OwnWhatIsPut) {
  CabHolder cab = newCab();
  char* text = string("one");
  BXCabPutString(cab.get(), "s", text);
  // The old and the new value are the same block here. Freeing the old one first would leave the
  // entry with a dangling pointer.
  BXCabPutString(cab.get(), "s", text); /* where it stands */
  EXPECT_STREQ(BXCabGetString(cab.get(), "s"), "one");
  Owned<char> detached(BXCabDetachString(cab.get(), "s"));
  EXPECT_EQ(detached.get(), text);
  EXPECT_FALSE(BXCabKnown(cab.get(), "s"));

  BXCab inner = BXCabNew();
  BXCabPutCab(cab.get(), "in", inner);
  // A cabinet has one holder at most. Putting it again where it stands changes nothing, a second
  // place is refused, and so is a loop, direct or through an inner cabinet, because its members
  // would own each other.
  BXCabPutCab(cab.get(), "in", inner);
  EXPECT_RAISE(err::badParameter, BXCabPutCab(cab.get(), "again", inner));
  EXPECT_RAISE(err::badParameter, BXCabPutCab(inner, "loop", cab.get()));
  EXPECT_RAISE(err::badParameter, BXCabPutCab(cab.get(), "loop", cab.get()));
  CabHolder free(BXCabDetachCab(cab.get(), "in"));
  EXPECT_EQ(free.get(), inner);
  EXPECT_EQ(BXCabNumEntries(cab.get()), 0);
}

TEST(Cabinets, RenameCompareAndSort) {
  CabHolder cab = numbers({{"b", 1}, {"10", 2}, {"a", 3}, {"9", 4}, {"1a", 5}});
  // Keys that are numbers come first, by value, so 9 stands before 10. The others follow as text,
  // and 1a counts as text.
  EXPECT_EQ(keys(cab.get()), "9 10 1a a b ");
  // The target exists already: its 1 is replaced by the 3 of a.
  BXCabRename(cab.get(), "a", "b");
  EXPECT_EQ(BXCabGetInt(cab.get(), "b", 0), 3);
  EXPECT_FALSE(BXCabKnown(cab.get(), "a"));
  EXPECT_RAISE(err::badParameter, BXCabRename(cab.get(), "x:y", "z"));

  // Doubles are compared with a tolerance: a difference of 0.0000005 still counts as equal, one of
  // 0.000002 does not.
  BXCabPutDouble(cab.get(), "x", 1.0);
  BXCabPutDouble(cab.get(), "y", 1.0000005);
  BXCabPutDouble(cab.get(), "z", 1.000002);
  EXPECT_TRUE(BXCabValueEqual(cab.get(), "x", cab.get(), "y"));
  EXPECT_FALSE(BXCabValueEqual(cab.get(), "x", cab.get(), "z"));
  EXPECT_TRUE(BXCabEqual(cab.get(), CabHolder(BXCabDup(cab.get())).get()));
}

TEST(Cabinets, AreMunged) {
  struct {
    int32_t mode;
    CabHolder expected;
  } cases[] = {
      {0, numbers({{"c", 3}})},
      {1, numbers({{"a", 1}, {"b", 5}})},
      {2, numbers({{"b", 5}, {"c", 3}})},
      {3, numbers({{"a", 1}, {"c", 3}})},
      {4, numbers({{"a", 1}, {"b", 2}, {"c", 3}, {"d", 4}})},
      {5, numbers({{"a", 1}, {"b", 2}, {"c", 3}})},
      {6, numbers({{"a", 1}, {"b", 5}, {"c", 3}, {"d", 4}})},
      {7, numbers({{"a", 1}, {"b", 5}, {"c", 3}})},
  };
  for (const auto& [mode, expected] : cases) {
    // Here a is equal in both, b differs, c is in the target alone and d in the source alone. Mode
    // 2, for instance, drops what is equal in both and keeps b and c, while mode 3 drops what
    // differs and keeps a and c.
    CabHolder cab = numbers({{"a", 1}, {"b", 5}, {"c", 3}}), source = numbers({{"a", 1}, {"b", 2}, {"d", 4}});
    BXCabMunge(cab.get(), source.get(), mode);
    EXPECT_TRUE(BXCabEqual(cab.get(), expected.get())) << mode;
  }

  CabHolder cab = newCab();
  BXCabPutInt(cab.get(), "a:b:c", 1);
  BXCabPutInt(cab.get(), "d", 1);
  // This leaves b empty inside a. Since a becomes empty only when b is gone, the sweep must work
  // from the inside outwards.
  BXCabRemove(cab.get(), "a:b:c");
  BXCabDestroyEmpties(cab.get(), true);
  EXPECT_EQ(keys(cab.get()), "d ");
}

TEST(Cabinets, TakeEntriesFromAnInnerCabinetThatTheyReplace) {
  CabHolder cab = newCab();
  BXCabPutInt(cab.get(), "a:a", 1);
  BXCabPutInt(cab.get(), "a:b", 2);
  // The first entry copied, a = 1, replaces the very cabinet that is being read. The source must
  // stay alive until b has been copied too.
  BXCabCopy(BXCabGetCab(cab.get(), "a"), cab.get());
  EXPECT_TRUE(BXCabEqual(cab.get(), numbers({{"a", 1}, {"b", 2}}).get()));
}

TEST(Cabinets, AreMadeFromLists) {
  // The row with a null key ends the list. The unsigned number travels in the last column as a
  // double, which holds 4e9 exactly, and the binary needs its length of 2 because it contains a
  // zero.
  BXCabEntryRec entries[] = {{"text", kBXCabText, 1, "\x93\xFA", 0},
                             {"data", kBXCabBinary, 2, "\0\1", 0},
                             {"uns", kBXCabUns, 0, nullptr, 4e9},
                             {"in:side", kBXCabString, 0, "x", 0},
                             {nullptr, 0, 0, nullptr, 0}};
  CabHolder cab(BXCabFromEntryList(entries));
  EXPECT_EQ(textUnits(BXCabGetText(cab.get(), "text")), u"日");
  EXPECT_EQ(BXCabGetUns(cab.get(), "uns", 0), 4000000000u);
  EXPECT_STREQ(BXCabGetString(cab.get(), "in:side"), "x");
  int32_t length;
  EXPECT_EQ(static_cast<char*>(BXCabGetBinary(cab.get(), "data", &length))[1], 1);
  EXPECT_EQ(length, 2);
  // An entry of a list cannot be a cabinet by type; nesting is expressed by a path such as
  // "in:side".
  entries[0].type = kBXCabCabinet;
  EXPECT_RAISE(err::badParameter, BXCabFromEntryList(entries));
}

TEST(Cabinets, AreWrittenAsText) {
  CabHolder cab = newCab();
  EXPECT_EQ(write(cab.get()), "<<>>");
  BXCabPutString(cab.get(), "name", string("Ab"));
  BXCabPutBool(cab.get(), "on", 2);
  BXCabPutInt(cab.get(), "sub:x", 5);
  BXCabPutInt64(cab.get(), "wide", 1);
  // The 64-bit entry "wide" has no written form and is left out without an error. The 2 put for
  // "on" is written as true.
  EXPECT_EQ(write(cab.get()), "<</name [/s (Ab)]\n/on [/b true]\n/sub [/c <<\t/x [/i 5]\n>>]\n>>");
  // Too short for this text: the write must raise and not end quietly in the middle.
  char small[20];
  EXPECT_RAISE(err::fileWrite, BXCabWriteToStream(cab.get(), BXMemWriteStmNew(small, sizeof small).get()));
}

TEST(Cabinets, ReadBackEqualWhateverTheyHold) {
  CabHolder cab = newCab();
  std::string everyByte;
  // Starts at 1, since a zero would end the string; the binary below covers zeros.
  for (int byte = 1; byte < 256; ++byte) everyByte += static_cast<char>(byte);
  BXCabPutString(cab.get(), "every byte", string(everyByte));
  // Unbalanced brackets, which would swallow the rest of the text if they were written without an
  // escape.
  BXCabPutString(cab.get(), "a:b:with a space", string(std::string(5000, '(')));
  BXCabPutString(cab.get(), std::string(1023, 'k').c_str(), string(""));
  BXCabPutBinary(cab.get(), "zeros", std::memcpy(BXmallocOrRaise(3), "\0)\0", 3), 3);
  // A block of one byte with the length 0: even an empty binary brings a block for the cabinet to
  // own.
  BXCabPutBinary(cab.get(), "nothing", BXmallocOrRaise(1), 0);
  BXCabPutText(cab.get(), "text", textFromUnits(u"日\r\n(\\\U0001F600\u0001"));
  BXCabPutAtom(cab.get(), "atom", BXAtomFromString("an #atom/ (\xE9)"));
  BXCabPutAtom(cab.get(), "no atom", atoms::empty);
  BXCabPutUns(cab.get(), "uns", 4000000000u);
  BXCabPutInt(cab.get(), "int", INT32_MIN);
  BXCabPutDouble(cab.get(), "double", -0.1234567);
  BXCabPutDouble(cab.get(), "huge", 1.7e308);
  BXCabPutNull(cab.get(), "0");
  BXCabPutCab(cab.get(), "empty", BXCabNew());
  // Ends at 511 characters, that is 256 names: 255 inner cabinets with the value in the innermost.
  std::string deep = "d";
  while (deep.size() < 2 * 255) deep += ":d";
  BXCabPutBool(cab.get(), deep.c_str(), true);

  CabHolder back = read("% a comment\r\n " + write(cab.get()));
  ASSERT_TRUE(back);
  EXPECT_TRUE(BXCabEqual(cab.get(), back.get()));

  /* One value without a form does not spoil the rest. */
  BXCabPutDouble(cab.get(), "nan", std::nan(""));
  // This, the NaN, the unsigned 64-bit number and the null atom have no written form. The text is
  // compared with the copy read before they were put, so they must be skipped and nothing else.
  BXCabPutDouble(cab.get(), "infinite", -HUGE_VAL);
  BXCabPutUns64(cab.get(), "wide", 1);
  BXCabPutAtom(cab.get(), "unknown", BXAtomNull);
  EXPECT_TRUE(BXCabEqual(read(write(cab.get())).get(), back.get()));
}

TEST(Cabinets, AreReadOnlyWhenWellFormed) {
  // In the hex string the blanks are skipped and the single last digit is dropped. In the other, a
  // backslash before a line end joins the lines, \1018 is the octal A followed by 8, a bare CR
  // becomes a newline, and balanced brackets need no escape.
  CabHolder cab = read("<</a[/s <41 4a 5>]/b [ /s (x\\\n\\101\\1018\ry(\\)))]>>");
  ASSERT_TRUE(cab);
  EXPECT_STREQ(BXCabGetString(cab.get(), "a"), "AJ");
  EXPECT_STREQ(BXCabGetString(cab.get(), "b"), "xAA8\ny())");

  std::string deep;
  // With 100000 levels, a reader that descended without a limit would run out of stack.
  for (int i = 0; i < 100000; ++i) deep += "<</a [/c ";
  // One bad value, even in an inner cabinet, voids the whole reading; no partial cabinet comes
  // back. 3000000000, for example, does not fit in the 32 bits of /i.
  for (const std::string& text :
       {""s, "x"s, "<<"s, "<</a"s, "<</a [/i 1]"s, "<</a [/i x]>>"s, "<</a [/i 3000000000]>>"s,
        "<</a [/d 1]>>"s, "<</a-b [/i 1]>>"s, "<</a [/q 1]>>"s, "<</a [/s (x]>>"s, "<</a [/s <4x>]>>"s,
        "<</a#00 [/i 1]>>"s, "<</a [/c <</b [/i]>>]>>"s, "<</a [/c 1]>>"s, "<</a [/b maybe]>>"s, deep})
    EXPECT_FALSE(read(text)) << text.substr(0, 50);
}

TEST(Cabinets, KeepPaths) {
  BXFileSys fileSys;
  BXPathName path = BXPathFromPlatformPath("cabinets.cpp");
  // Taken before the put, because the path then belongs to the cabinet and the variable is used
  // again below.
  Owned<char> expected(BXFileSysDIPathFromPath(nullptr, path, nullptr));
  CabHolder cab = newCab();
  BXCabPutPathName(cab.get(), "file", nullptr, path);
  CabHolder back = read(write(cab.get()));
  // The second cabinet got its path from text, and it must still lead to the same file. Both calls
  // hand out copies, which the caller releases.
  for (BXCab from : {cab.get(), back.get()}) {
    BXCabGetPathNameCopy(from, "file", &fileSys, &path);
    ASSERT_TRUE(path);
    Owned<char> text(BXFileSysDIPathFromPath(fileSys, path, nullptr));
    EXPECT_STREQ(text.get(), expected.get());
    BXFileSysReleasePathName(fileSys, path);
  }
  BXCabDetachPathName(cab.get(), "none", &fileSys, &path);
  EXPECT_FALSE(path);

  // The path must come back together with its own file system, not the default one. Detaching
  // makes the caller its owner.
  BXFileSys ram = BXGetRamFileSys();
  BXCabPutPathName(cab.get(), "scratch", ram, BXFileSysPathFromDIPath(ram, "a/b", nullptr));
  BXCabDetachPathName(cab.get(), "scratch", &fileSys, &path);
  ASSERT_EQ(fileSys, ram);
  Owned<char> text(BXFileSysDIPathFromPath(ram, path, nullptr));
  EXPECT_STREQ(text.get(), "a/b");
  BXFileSysReleasePathName(ram, path);
}
