/*
 * Checks that names and atom numbers map to each other: fixed numbers for known names, consecutive
 * ones for new names, and an end of the text at a zero byte. New names are made in a separate
 * thread, between its own TOVKInit and TOVKTerm.
 */
#include "support/atoms.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "tovk/tovk.h"

using namespace tovk;

TEST(Atoms, KnownNamesHaveFixedNumbers) {
  const struct {
    const char* text;
    BXAtom atom;
  } cases[] = {{"", 0},       {"startxref", 1},   {"Type", 67},         {"Parent", 68},
               {"Core", 494}, {"AcroForm", 1126}, {"TagSuspect", 1640}, {"Adobe-Japan1", 262}};
  for (auto& item : cases) {
    EXPECT_EQ(BXAtomFromString(item.text), item.atom) << item.text;
    EXPECT_STREQ(BXAtomGetString(item.atom), item.text);
  }
  EXPECT_EQ(atoms::Length, BXAtomFromString("Length"));
  EXPECT_EQ(atoms::Identity_H, BXAtomFromString("Identity-H"));
  for (BXAtom atom = 0; atom <= atoms::last; ++atom) EXPECT_EQ(BXAtomFromString(BXAtomGetString(atom)), atom);
}

TEST(Atoms, NewNamesGetTheNextNumbersOfTheirThread) {
  std::thread([] {
    TOVKInitRec record = {};
    record.size = sizeof record;
    record.flags = kTOVKInitNoPlugIns;
    ASSERT_EQ(TOVKInit(&record), 0u);
    BXAtom first = BXAtomGetCount();
    EXPECT_EQ(BXAtomGetString(first), nullptr);
    BXAtom atom = 1;
    // A failed lookup adds no name, and overwrites the 1 in atom.
    EXPECT_FALSE(BXAtomExistsForString("never seen 0", &atom));
    EXPECT_EQ(atom, BXAtomNull);
    EXPECT_EQ(BXAtomGetCount(), first);
    const char* kept = nullptr;
    // The second round must find the same numbers again. The text of the first name may not move
    // while the table grows by 50000 names, since callers hold the pointer.
    for (int round = 0; round < 2; ++round) {
      for (BXAtom n = 0; n < 50000; ++n) {
        ASSERT_EQ(BXAtomFromString(("never seen " + std::to_string(n)).c_str()), first + n);
        if (!kept) kept = BXAtomGetString(first);
      }
    }
    EXPECT_EQ(BXAtomGetString(first), kept);
    EXPECT_STREQ(kept, "never seen 0");
    std::string huge(100000, 'x');
    EXPECT_EQ(atomText(atomFromText(huge)), huge);
    TOVKTerm();
  }).join();
}

TEST(Atoms, TextEndsAtAZero) {
  using namespace std::literals;
  EXPECT_EQ(atomFromText("Type\0x"sv), atoms::Type);
  EXPECT_EQ(atomFromText("\0x"sv), atoms::empty);
  // No zero follows these four bytes, so the length must count.
  EXPECT_EQ(findAtom("Types"sv.substr(0, 4)), atoms::Type);
}
