/*
 * Builds name trees, number trees and page labels, changes them and checks that nothing is lost,
 * doubled or out of order. The trees come either from the library's own calls or from hand-written
 * PDF objects with faults such as missing Limits, loops and shared nodes. Most checks read a tree
 * in two ways, by looking up single keys and by listing everything, because wrong Limits can hide
 * a key from one way and not from the other. Page labels are a number tree in the catalog whose
 * keys are page numbers, so adding, deleting or moving pages has to shift those keys.
 */
#include <random>

#include "document/name_tree_batch.h"
#include "document/pages/page_labels.h"
#include "document/trees.h"
#include "objects/error_codes.h"
#include "pdf.h"
#include "raises.h"
#include "support/text/text.h"

using namespace tovk;

namespace {

KelObj nameKey(PDDoc doc, const std::string& text) {
  return KelNewString(PDDocGetKelDoc(doc), false, text.data(), static_cast<int32_t>(text.size()));
}

// Gives numbers the same width, so that the byte order of the names is the order of the numbers: 5
// becomes 100005 and 42 becomes 100042. Lookups rely on the length of six characters, which holds
// from 0 to 899999.
std::string padded(int number) { return std::to_string(100000 + number); }

// Appends to the vector behind `all` and never clears it, so two listings into the same vector
// follow each other. The values have to be integers. Returning true makes the listing go on.
BXBool collectInts(KelObj, KelObj value, void* all) {
  static_cast<std::vector<int>*>(all)->push_back(KelIntegerValue(value));
  return true;
}

TEST(Trees, HoldAThousandNamesInOrder) {
  PDDoc doc = PDDocCreate();
  PDNameTree tree = PDNameTreeNew(doc);
  // Goes downwards, so each new name belongs before all that are there, and the first limit of its
  // leaf changes every time.
  for (int i = 999; i >= 0; --i)
    PDNameTreePut(tree, nameKey(doc, padded(i)), KelNewInteger(PDDocGetKelDoc(doc), false, i));
  std::vector<int> all, expected;
  for (int i = 0; i < 1000; ++i) {
    expected.push_back(i);
    KelObj value;
    // Must stop the test on failure, because `value` would otherwise be read without ever having
    // been set.
    ASSERT_TRUE(PDNameTreeGet(tree, padded(i).data(), 6, &value)) << i;
    EXPECT_EQ(KelIntegerValue(value), i);
  }
  PDNameTreeEnum(tree, collectInts, &all);
  EXPECT_EQ(all, expected);
  for (int i = 0; i < 1000; ++i) PDNameTreeRemove(tree, padded(i).data(), 6);
  EXPECT_FALSE(PDNameTreeGet(tree, padded(5).data(), 6, nullptr));
  // A tree that has lost its last name must still be usable and not only look empty.
  PDNameTreePut(tree, nameKey(doc, "again"), KelNewInteger(PDDocGetKelDoc(doc), false, 1));
  EXPECT_TRUE(PDNameTreeGet(tree, "again", 5, nullptr));
  PDDocClose(doc);
}

TEST(Trees, OfNumbersKeepTheirOrder) {
  PDDoc doc = PDDocCreate();
  KelDoc kel = PDDocGetKelDoc(doc);
  PDNumTree tree = PDNumTreeNew(doc);
  std::vector<int> expected, all;
  // 149 and 300 have no common factor, so this visits each number from -150 to 149 once, in a
  // scattered order: -150, -1, 148, -3 and so on.
  for (int i = 0; i < 300; ++i)
    PDNumTreePut(tree, i * 149 % 300 - 150, KelNewInteger(kel, false, i * 149 % 300 - 150));
  for (int i = -150; i < 150; ++i) {
    // Also right for negative numbers, whose remainder is negative or 0: -149 leaves -2 and stays,
    // -150 leaves 0 and is removed.
    if (i % 3) {
      expected.push_back(i);
    } else {
      PDNumTreeRemove(tree, i);
    }
  }
  PDNumTreeEnum(tree, collectInts, &all);
  EXPECT_EQ(all, expected);
  EXPECT_FALSE(PDNumTreeGet(tree, 0, nullptr));
  EXPECT_TRUE(PDNumTreeGet(tree, -149, nullptr));
  // A null object is not a tree, and a put into it has to be refused rather than ignored.
  EXPECT_RAISE(err::badParameter, PDNumTreePut(KelNewNull(), 1, KelNewNull()));
  PDDocClose(doc);
}

/* An object of another document cannot be stored. */
TEST(Trees, AFailedPutChangesNothing) {
  PDDoc doc = PDDocCreate(), other = PDDocCreate();
  KelDoc kel = PDDocGetKelDoc(doc);
  PDNameTree names = PDDocCreateNameTree(doc, atoms::Dests);
  PDNumTree numbers = PDNumTreeNew(doc);
  // Leaves a gap at 2, so that the failing puts would have to insert between two entries and not
  // just at the end.
  for (int i : {1, 3}) {
    PDNameTreePut(names, nameKey(doc, padded(i)), KelNewInteger(kel, false, i));
    PDNumTreePut(numbers, i, KelNewInteger(kel, false, i));
  }
  // An indirect object of the other document, which the trees of this one cannot refer to.
  const KelObj foreign = KelNewDict(PDDocGetKelDoc(other), true, 0);
  EXPECT_RAISE(err::hasContainer, PDNameTreePut(names, nameKey(doc, padded(2)), foreign));
  EXPECT_RAISE(err::hasContainer, PDNumTreePut(numbers, 2, foreign));
  std::vector<int> all;
  // Fetched again from the document, so the list shows what is stored there and not what an old
  // handle might still show.
  PDNameTreeEnum(PDDocGetNameTree(doc, atoms::Dests), collectInts, &all);
  PDNumTreeEnum(numbers, collectInts, &all);
  // Both trees were listed into one vector, first the names and then the numbers.
  EXPECT_EQ(all, (std::vector<int>{1, 3, 1, 3}));
  PDDocRemoveNameTree(doc, atoms::Dests);
  EXPECT_FALSE(PDNameTreeIsValid(PDDocGetNameTree(doc, atoms::Dests)));
  PDDocClose(doc);
  PDDocClose(other);
}

TEST(Trees, PairsCanBeRemovedWhileTheyAreEnumerated) {
  PDDoc doc = PDDocCreate();
  PDNumTree tree = PDNumTreeNew(doc);
  // 200 numbers do not fit into one leaf, so the removals empty whole leaves while the listing is
  // on its way through them.
  for (int i = 0; i < 200; ++i) PDNumTreePut(tree, i, KelNewInteger(PDDocGetKelDoc(doc), false, i));
  // Removes the very pair it is called for. The data is the address of the variable that holds the
  // tree, hence the extra indirection.
  const auto removeIt = [](KelObj key, KelObj, void* tree) {
    PDNumTreeRemove(*static_cast<PDNumTree*>(tree), KelIntegerValue(key));
    return BXBool{true};
  };
  PDNumTreeEnum(tree, removeIt, &tree);
  std::vector<int> left;
  PDNumTreeEnum(tree, collectInts, &left);
  EXPECT_EQ(left, std::vector<int>());
  PDDocClose(doc);
}

/* The first removal puts an unsorted tree in order. */
TEST(Trees, OddOnesAreEnumeratedOnceWhenPairsAreRemoved) {
  std::string unsorted;
  // Counts from 99 down to 0, so the only leaf is in exactly the wrong order.
  for (int i = 100; i-- > 0;) unsorted += "(" + padded(i) + ")" + std::to_string(i) + " ";
  TestDoc doc({{1, "<</Pages 2 0 R/Names<</Dests 3 0 R>>>>"},
               {2, "<</Kids[]/Count 0>>"},
               {3, "<</Names[" + unsorted + "]>>"}});
  struct Job {
    PDNameTree tree;
    int calls = 0;
  } job{PDDocGetNameTree(doc, atoms::Dests)};
  const auto removeFirst = [](KelObj, KelObj, void* data) {
    auto& job = *static_cast<Job*>(data);
    // The first call is for one name while another is removed. A listing that only kept its
    // position in the leaf would skip or repeat names once the leaf is sorted.
    if (job.calls++ == 0) PDNameTreeRemove(job.tree, padded(0).data(), 6);
    return BXBool{true};
  };
  PDNameTreeEnum(job.tree, removeFirst, &job);
  // Each of the 100 pairs present at the start is reported once, even the one that was removed
  // during the first call.
  EXPECT_EQ(job.calls, 100);
  std::vector<int> left;
  PDNameTreeEnum(job.tree, collectInts, &left);
  EXPECT_TRUE(std::ranges::is_sorted(left));
}

TEST(Trees, ThatLeadBackToThemselvesEnd) {
  // Object 3 is among its own Kids, and the leaf ends in a name without a value. Searches have to
  // get past the loop to the leaf behind it, and the odd name must not be listed.
  TestDoc doc({{1, "<</Pages 2 0 R/Names<</Dests 3 0 R>>>>"},
               {2, "<</Kids[]/Count 0>>"},
               {3, "<</Kids[3 0 R 4 0 R]>>"},
               {4, "<</Names[(a) 1 (b) 2 (odd)]>>"}});
  PDNameTree tree = PDDocGetNameTree(doc, atoms::Dests);
  KelObj value;
  EXPECT_TRUE(PDNameTreeGet(tree, "b", 1, &value));
  // A name that does not exist is the harder case, since the search cannot stop early and has to
  // end by itself.
  EXPECT_FALSE(PDNameTreeGet(tree, "c", 1, &value));
  std::vector<int> all;
  PDNameTreeEnum(tree, collectInts, &all);
  EXPECT_EQ(all, (std::vector<int>{1, 2}));
  // Changing the tree must cope with the loop as well, and must keep the names that were
  // reachable.
  PDNameTreePut(tree, nameKey(doc, "x"), KelNewInteger(PDDocGetKelDoc(doc), false, 3));
  for (const char* name : {"a", "b", "x"}) EXPECT_TRUE(PDNameTreeGet(tree, name, 1, nullptr)) << name;
}

TEST(Trees, OfOtherWritersCanBeChanged) {
  std::string unsorted;
  for (int i = 0; i < 64; ++i)
    unsorted += "(" + padded(i * 37 % 64) + ")" + std::to_string(i * 37 % 64) + " ";
  TestDoc doc({{1, "<</Pages 2 0 R/Names<</Dests 3 0 R/Other 6 0 R>>>>"},
               {2, "<</Kids[]/Count 0>>"},
               {3, "<</Kids[4 0 R 5 0 R]>>"}, /* without limits */
               {4, "<</Names[(a) 1 (b) 2]>>"},
               {5, "<</Names[(c) 3 (d) 4]>>"},
               {6, "<</Names[" + unsorted + "]>>"}});
  KelDoc kel = PDDocGetKelDoc(doc);
  PDNameTree tree = PDDocGetNameTree(doc, atoms::Dests);
  // The name is there already, so its value 4 is replaced and no second pair is added.
  PDNameTreePut(tree, nameKey(doc, "d"), KelNewInteger(kel, false, 5));
  PDNameTreeRemove(tree, "c", 1);
  std::vector<int> all;
  PDNameTreeEnum(tree, collectInts, &all);
  EXPECT_EQ(all, (std::vector<int>{1, 2, 5}));

  tree = PDDocGetNameTree(doc, atomFromText("Other"));
  // The leaf already holds 64 names, which is a full node, so it has to be split while its names
  // are put in order.
  for (int i = 64; i < 200; ++i) PDNameTreePut(tree, nameKey(doc, padded(i)), KelNewInteger(kel, false, i));
  for (int i = 0; i < 200; ++i) {
    KelObj value = {};
    ASSERT_TRUE(PDNameTreeGet(tree, padded(i).data(), 6, &value)) << i;
    EXPECT_EQ(KelIntegerValue(value), i);
  }
}

/* "Cherry" comes before "banana" in the order of bytes, so a search by Limits misses it. */
TEST(Trees, InTheOrderOfADictionaryCanBeReadAndChanged) {
  // Runs one change on a fresh document and returns the values in the order of the listing. All
  // four names are looked up before the change, so reading must work on the tree as the file has
  // it.
  const auto valuesAfter = [](auto&& change) {
    TestDoc doc({{1, "<</Pages 2 0 R/Names<</Dests 3 0 R>>>>"},
                 {2, "<</Kids[]/Count 0>>"},
                 {3, "<</Kids[4 0 R 5 0 R]>>"},
                 {4, "<</Names[(Apple) 1 (banana) 2]/Limits[(Apple)(banana)]>>"},
                 {5, "<</Names[(Cherry) 3 (date) 4]/Limits[(Cherry)(date)]>>"}});
    const PDNameTree tree = PDDocGetNameTree(doc, atoms::Dests);
    for (const char* name : {"Apple", "banana", "Cherry", "date"})
      EXPECT_TRUE(PDNameTreeGet(tree, name, static_cast<int32_t>(strlen(name)), nullptr)) << name;
    change(doc, tree);
    std::vector<int> all;
    PDNameTreeEnum(tree, collectInts, &all);
    return all;
  };
  // The removal has to find the name although the Limits of the first leaf seem to contain it. The
  // 3 disappears and the others stay.
  EXPECT_EQ(valuesAfter([](PDDoc, PDNameTree tree) { PDNameTreeRemove(tree, "Cherry", 6); }),
            (std::vector<int>{1, 2, 4}));
  // The 5 stands between 1 and 2, where "Cherry" belongs by its bytes, and the 3 is gone. So the
  // old pair was replaced and not left behind in the second leaf.
  EXPECT_EQ(valuesAfter([](PDDoc doc, PDNameTree tree) {
              PDNameTreePut(tree, nameKey(doc, "Cherry"), KelNewInteger(PDDocGetKelDoc(doc), false, 5));
            }),
            (std::vector<int>{1, 5, 2, 4}));
}

TEST(Trees, OddOnesKeepTheirNamesWhenOneIsAdded) {
  // A damaged tree with the letters that must be found in it and those that are put in one after
  // another. Each letter is a whole name.
  struct Case {
    const char* what;
    std::map<int, std::string> nodes; /* 3 is the root */
    const char *names, *added;
  };
  // The new letters are chosen for where they fall. With "bd" in the file, "ace" puts one name
  // before, one between and one after. In the case of a name outside its Limits, x is not among
  // the letters looked for.
  const Case cases[] = {
      {"an unsorted leaf",
       {{3, "<</Kids[4 0 R 7 0 R]>>"},
        {4, "<</Kids[5 0 R 6 0 R]/Limits[(a)(d)]>>"},
        {5, "<</Names[(b) 1 (a) 1]/Limits[(a)(b)]>>"},
        {6, "<</Names[(d) 1]/Limits[(d)(d)]>>"},
        {7, "<</Names[(f) 1]/Limits[(f)(f)]>>"}},
       "abdf",
       "e"},
      {"a leaf without Limits",
       {{3, "<</Kids[4 0 R 5 0 R 6 0 R 7 0 R 8 0 R]>>"},
        {4, "<</Names[(a) 1]/Limits[(a)(a)]>>"},
        {5, "<</Names[(b) 1]/Limits[(b)(b)]>>"},
        {6, "<</Names[(c) 1]/Limits[(c)(c)]>>"},
        {7, "<</Names[(d) 1]>>"},
        {8, "<</Names[(f) 1]/Limits[(f)(f)]>>"}},
       "abcdf",
       "e"},
      {"leaves that overlap, without Limits",
       {{3, "<</Kids[4 0 R 5 0 R 6 0 R]>>"},
        {4, "<</Names[(c) 1 (g) 1]>>"},
        {5, "<</Names[(a) 1 (f) 1]>>"},
        {6, "<</Names[(b) 1 (h) 1]>>"}},
       "abcfgh",
       "x"},
      {"two such leaves",
       {{3, "<</Kids[4 0 R 5 0 R]>>"}, {4, "<</Names[(c) 1 (g) 1]>>"}, {5, "<</Names[(a) 1 (f) 1]>>"}},
       "acfg",
       "x"},
      {"an empty leaf",
       {{3, "<</Kids[4 0 R 5 0 R]>>"},
        {4, "<</Names[(a) 1]/Limits[(a)(a)]>>"},
        {5, "<</Kids[6 0 R 7 0 R]/Limits[(d)(d)]>>"},
        {6, "<</Names[(d) 1]/Limits[(d)(d)]>>"},
        {7, "<</Names[]>>"}},
       "ad",
       "ef"},
      {"a leaf that is listed twice",
       {{3, "<</Kids[4 0 R 4 0 R]>>"}, {4, "<</Names[(b) 1 (d) 1]/Limits[(b)(d)]>>"}},
       "bd",
       "ace"},
      {"names in a node with kids",
       {{3, "<</Kids[4 0 R 6 0 R]>>"},
        {4, "<</Names[(b) 1 (a) 1]/Kids[5 0 R]/Limits[(a)(d)]>>"},
        {5, "<</Names[(d) 1]/Limits[(d)(d)]>>"},
        {6, "<</Names[(f) 1]/Limits[(f)(f)]>>"}},
       "abdf",
       "ceg"},
      {"a leaf with a name outside its Limits",
       {{3, "<</Kids[4 0 R 5 0 R]>>"},
        {4, "<</Names[(a) 1 (c) 1 (x) 1]/Limits[(a)(c)]>>"},
        {5, "<</Names[(e) 1 (z) 1]/Limits[(e)(z)]>>"}},
       "acez",
       "b"},
      {"an empty leaf that has Limits",
       {{3, "<</Kids[4 0 R 8 0 R]>>"},
        {4, "<</Kids[5 0 R 6 0 R 7 0 R]/Limits[(b)(h)]>>"},
        {5, "<</Names[(b) 1]/Limits[(b)(b)]>>"},
        {6, "<</Names[(d) 1 (h) 1]/Limits[(d)(h)]>>"},
        {7, "<</Names[]/Limits[(e)(e)]>>"},
        {8, "<</Names[(k) 1]/Limits[(k)(k)]>>"}},
       "bdhk",
       "a"},
      {"a leaf in two nodes",
       {{3, "<</Kids[4 0 R 5 0 R]>>"},
        {4, "<</Kids[6 0 R]/Limits[(b)(d)]>>"},
        {5, "<</Kids[6 0 R 7 0 R]/Limits[(b)(f)]>>"},
        {6, "<</Names[(b) 1 (d) 1]/Limits[(b)(d)]>>"},
        {7, "<</Names[(f) 1]/Limits[(f)(f)]>>"}},
       "bdf",
       "aceg"},
      {"a leaf in two nodes, without Limits",
       {{3, "<</Kids[4 0 R 5 0 R]>>"},
        {4, "<</Kids[6 0 R]>>"},
        {5, "<</Kids[6 0 R 7 0 R]>>"},
        {6, "<</Names[(b) 1 (d) 1]>>"},
        {7, "<</Names[(f) 1]>>"}},
       "bdf",
       "aceg"},
      {"two nodes with the same Kids array",
       {{3, "<</Kids[4 0 R 5 0 R]>>"},
        {4, "<</Kids 8 0 R>>"},
        {5, "<</Kids 8 0 R>>"},
        {6, "<</Names[(b) 1]>>"},
        {7, "<</Names[(d) 1]>>"},
        {8, "[6 0 R 7 0 R]"}},
       "bd",
       "ace"},
      {"two leaves with the same Names array",
       {{3, "<</Kids[4 0 R 5 0 R]>>"},
        {4, "<</Names 8 0 R>>"},
        {5, "<</Names 8 0 R>>"},
        {8, "[(b) 1 (d) 1]"}},
       "bd",
       "ace"},
  };
  for (const Case& test : cases) {
    std::map<int, std::string> objects = test.nodes;
    // The catalog and the empty page tree are the same for all cases; a case describes only the
    // tree from object 3 on.
    objects[1] = "<</Pages 2 0 R/Names<</Dests 3 0 R>>>>";
    objects[2] = "<</Kids[]/Count 0>>";
    TestDoc doc(objects);
    const PDNameTree tree = PDDocGetNameTree(doc, atoms::Dests);
    for (char name : std::string(test.added))
      PDNameTreePut(tree, nameKey(doc, {name}), KelNewInteger(PDDocGetKelDoc(doc), false, 1));
    // Looks for the old and the new names after the last put, so a name that an early put lost is
    // noticed too. `&name` has no terminator, which the length of 1 makes unnecessary.
    for (char name : std::string(test.names) + test.added)
      EXPECT_TRUE(PDNameTreeGet(tree, &name, 1, nullptr)) << test.what << ": " << name;
  }
}

/* A client can still change the values that it holds, and give them other names. */
TEST(Trees, OddOnesKeepTheirValuesWhenTheyChange) {
  TestDoc doc({{1, "<</Pages 2 0 R/Names<</Dests 3 0 R>>>>"},
               {2, "<</Kids[]/Count 0>>"},
               {3, "<</Names[(c)[3] (a)[1] (b)[2]]>>"}});
  const PDNameTree tree = PDDocGetNameTree(doc, atoms::Dests);
  KelObj first, second, renamed;
  // These handles are taken while the leaf is unsorted. The removal that follows puts it in order,
  // and they must still refer to the same arrays afterwards.
  ASSERT_TRUE(PDNameTreeGet(tree, "a", 1, &first) && PDNameTreeGet(tree, "b", 1, &second));
  PDNameTreeRemove(tree, "a", 1);
  PDNameTreePut(tree, nameKey(doc, "x"), first);
  // `renamed` is filled twice: the lookup of "x" only shows that the name exists, and what remains
  // for the comparison is the value of "b".
  ASSERT_TRUE(PDNameTreeGet(tree, "x", 1, &renamed) && PDNameTreeGet(tree, "b", 1, &renamed));
  EXPECT_TRUE(KelObjEqual(renamed, second));
}

/* A new number splits its leaf, the node above and the root, each of which is full. */
TEST(Trees, FindEverythingAfterTheRootIsSplit) {
  // `middle` is 31, the last place in the first half of a full node. Nodes are 10000 apart and
  // leaves 100, so the ranges never touch.
  constexpr int full = 64, numbersPerNode = 10000, middle = full / 2 - 1;
  std::map<int, std::string> objects = {{1, "<</Pages 2 0 R/PageLabels 3 0 R>>"}, {2, "<</Kids[]/Count 0>>"}};
  std::vector<int> numbers;
  // Adds a node and appends its reference to the Kids of its parent. The upper limit is the last
  // number so far, so it has to be called right after the node's own numbers were added. Object
  // numbers rise by two, from 4, which keeps 3 free for the root.
  const auto listNode = [&](std::string& parentKids, const char* key, const std::string& entries, int first) {
    const int object = objects.rbegin()->first + 2; /* 3 is the root */
    objects[object] = std::string("<</") + key + "[" + entries + "]/Limits[" + std::to_string(first) + " " +
                      std::to_string(numbers.back()) + "]>>";
    parentKids += std::to_string(object) + " 0 R ";
  };
  std::string nodes;
  for (int node = 0; node < full; ++node) {
    std::string leaves;
    // Only the middle node gets 64 leaves, and only its middle leaf 64 numbers. So there is one
    // path from the root to a leaf on which everything is full.
    for (int leaf = 0; leaf < (node == middle ? full : 1); ++leaf) {
      const int first = node * numbersPerNode + leaf * 100;
      std::string pairs;
      for (int i = 0; i < (leaf == middle ? full : 1); ++i) {
        numbers.push_back(first + i);
        pairs += std::to_string(first + i) + " 0 ";
      }
      listNode(leaves, "Nums", pairs, first);
    }
    listNode(nodes, "Kids", leaves, node * numbersPerNode);
  }
  objects[3] = "<</Kids[" + nodes + "]>>";
  TestDoc doc(objects);
  const PDNumTree tree = KelDictGet(doc.catalog(), atoms::PageLabels);
  // This is 313164. It follows the full leaf, which ends at 313163, and precedes the next, which
  // starts at 313200, so it has to go in on the full path.
  numbers.push_back(middle * numbersPerNode + middle * 100 + full);
  PDNumTreePut(tree, numbers.back(), KelNewInteger(PDDocGetKelDoc(doc), false, 0));
  // Each lookup depends on the Limits along its path, so it also tests those of the nodes that the
  // splits made.
  for (int number : numbers) EXPECT_TRUE(PDNumTreeGet(tree, number, nullptr)) << number;
}

/* The root is split before a leaf whose Limits the file lacks. */
TEST(Trees, LoseNothingWhenTheRootIsSplitAtAnOddLeaf) {
  // `odd` is 32, the first leaf of the second half when 64 are halved. The new right half would
  // take its lower limit from just this leaf.
  constexpr int full = 64, odd = full / 2;
  // If the leaf without Limits is empty as well, there is not even a number in it from which a
  // limit could be derived.
  for (const bool isEmpty : {false, true}) {
    std::map<int, std::string> objects = {{1, "<</Pages 2 0 R/PageLabels 3 0 R>>"},
                                          {2, "<</Kids[]/Count 0>>"}};
    std::vector<int> numbers;
    std::string kids;
    for (int leaf = 0; leaf < full; ++leaf) {
      const int object = 4 + leaf, first = 100 * leaf;
      std::string pairs;
      // The last leaf is full, from 6300 to 6363, the odd one may be empty, and the others have
      // one number each.
      for (int i = 0; i < (leaf == full - 1 ? full : leaf == odd && isEmpty ? 0 : 1); ++i) {
        numbers.push_back(first + i);
        pairs += std::to_string(first + i) + " 0 ";
      }
      objects[object] = "<</Nums[" + pairs + "]";
      if (leaf != odd)
        objects[object] += "/Limits[" + std::to_string(first) + " " + std::to_string(numbers.back()) + "]";
      objects[object] += ">>";
      kids += std::to_string(object) + " 0 R ";
    }
    objects[3] = "<</Kids[" + kids + "]>>";
    TestDoc doc(objects);
    const PDNumTree tree = KelDictGet(doc.catalog(), atoms::PageLabels);
    // 6400 lies behind everything, so it goes to the last leaf. That one is full, and so is the
    // root above it.
    numbers.push_back(100 * full);
    PDNumTreePut(tree, numbers.back(), KelNewInteger(PDDocGetKelDoc(doc), false, 0));
    for (int number : numbers) EXPECT_TRUE(PDNumTreeGet(tree, number, nullptr)) << number;
  }
}

/* The document's table of objects has room for so many more, but not for what a split needs. */
TEST(Trees, LoseNothingWhenASplitFails) {
  for (const int names : {64, 96}) { /* as many as fit into the root, and into one of its leaves */
    // Any code other than 0 will do, so that the loop is entered.
    BXErrorCode error = err::badMasterIndex;
    // Allows one object more with each turn until the put succeeds, so that the failure moves
    // through every step of the split. Each turn needs a new document, because the previous one
    // was left short of room.
    for (uint32_t room = 0; error; ++room) {
      PDDoc doc = PDDocCreate();
      const PDNameTree tree = PDNameTreeNew(doc);
      const auto put = [&](int i) {
        PDNameTreePut(tree, nameKey(doc, padded(i)), KelNewInteger(nullptr, false, i));
      };
      for (int i = 0; i < names; ++i) put(i);
      KelDocument& objects = *PDDocGetKelDoc(doc);
      objects.freeDirect = 0;
      // Makes the table look almost full without filling it: `room` is how many numbers remain
      // below the limit.
      objects.direct.size = limits::objectNumber + 1 - room;
      error = attempt([&] { put(names); });
      // Checked after failures and after the final success. A split that fails halfway must leave
      // the old names where lookups find them.
      for (int i = 0; i < names; ++i)
        EXPECT_TRUE(PDNameTreeGet(tree, padded(i).data(), 6, nullptr))
            << i << " of " << names << ", " << room;
      PDDocClose(doc);
      // Keeps a put that never succeeds from looping for ever. The document is closed before,
      // since a failed assertion leaves the test at once.
      ASSERT_LT(room, 100u);
    }
  }
}

TEST(Trees, ListEveryNameToAProcedureThatRemovesIt) {
  TestDoc doc({{1, "<</Pages 2 0 R/Names<</Dests 3 0 R>>>>"},
               {2, "<</Kids[]/Count 0>>"},
               {3, "<</Kids[4 0 R 5 0 R]>>"},
               {4, "<</Names[(c) 1 (g) 1]>>"},
               {5, "<</Names[(a) 1 (f) 1]>>"}});
  struct Removal {
    PDNameTree tree;
    std::string removed;
  } removal = {PDDocGetNameTree(doc, atoms::Dests), ""};
  const auto remove = [](KelObj key, KelObj, void* data) -> BXBool {
    auto& [tree, removed] = *static_cast<Removal*>(data);
    // Copied before the removal, because the key may not be usable once its pair is gone.
    const std::string name(KelStringValue(key, nullptr), 1);
    PDNameTreeRemove(tree, name.data(), 1);
    removed += name;
    return true;
  };
  PDNameTreeEnum(removal.tree, remove, &removal);
  // The order is that of the leaves in the file, c and g before a and f, although each call
  // changes the tree under the listing.
  EXPECT_EQ(removal.removed, "cgaf");
  // The procedure would stop the listing by returning false. The result is true because the tree
  // is empty and it is never called.
  EXPECT_TRUE(PDNameTreeEnum(removal.tree, [](KelObj, KelObj, void*) -> BXBool { return false; }, nullptr));
}

/* Looks up the names from 0 to `count`, which needs right Limits, and compares them with a list of all. */
std::map<int, int> valuesIn(PDNameTree tree, int count) {
  std::map<int, int> found;
  for (int i = 0; i < count; ++i)
    if (KelObj value; PDNameTreeGet(tree, padded(i).data(), 6, &value)) found[i] = KelIntegerValue(value);
  std::vector<int> listed, looked;
  PDNameTreeEnum(tree, collectInts, &listed);
  for (const auto& [name, value] : found) looked.push_back(value);
  // The map is ordered by number and `padded` keeps that order, so both lists have to agree
  // element by element. A name that only the listing finds points to wrong Limits.
  EXPECT_EQ(listed, looked);
  return found;
}

TEST(Trees, TakeManyNamesAtOnce) {
  struct Case {
    int before, added; /* how many names; every third new one is there already */
  };
  // Covers a new tree, a small and a large mixture, and a large tree that gets few names.
  for (const Case& test : {Case{0, 1}, {10, 20}, {0, 3000}, {2000, 1000}, {1000, 10}}) {
    PDDoc doc = PDDocCreate(), other = PDDocCreate();
    const KelDoc kel = PDDocGetKelDoc(doc);
    const PDNameTree tree = PDNameTreeNew(doc);
    std::map<int, int> expected;
    for (int i = 0; i < 3 * test.before; i += 3) {
      PDNameTreePut(tree, nameKey(doc, padded(i)), KelNewInteger(kel, false, i));
      expected[i] = i;
    }
    // Lies above every name that can occur: the old ones end at 3 * before - 3 and the new ones at
    // added - 1.
    const int end = 3 * std::max(test.before, test.added);
    // The copy is taken before anything is put, so the failed attempt cannot use up what `batch`
    // knows about the tree.
    NameTreeBatch failing(tree, static_cast<size_t>(test.added)), batch = failing;
    Vector<DictEntry> added;
    for (int i = 0; i < test.added; ++i) {
      // For 10 old and 20 new names, the tree has 0, 3, 6 and so on up to 27, so the batch must
      // report 7 of the new ones, from 0 to 18.
      EXPECT_EQ(batch.has(String(padded(i))), expected.contains(i));
      // The negative value tells a replaced entry from an old one that was merely kept.
      added.push_back({nameKey(doc, padded(i)), KelNewInteger(kel, false, -i)});
    }
    const DictEntry foreign = {nameKey(doc, padded(0)), KelNewDict(PDDocGetKelDoc(other), true, 0)};
    EXPECT_RAISE(err::hasContainer, failing.put(tree, {foreign}));
    // A batch with an object of another document has to fail as a whole, before the tree is
    // touched.
    EXPECT_EQ(valuesIn(tree, end), expected);
    batch.put(tree, added);
    for (int i = 0; i < test.added; ++i) expected[i] = -i;
    EXPECT_EQ(valuesIn(tree, end), expected);
    PDDocClose(doc);
    PDDocClose(other);
  }
}

std::string labelOf(PDDoc doc, int index) {
  char text[300];
  PDDocGetLabelForPageNum(doc, index, text, sizeof text);
  return text;
}

// A blank follows each label, also the last, which is why the expected texts end with one.
std::string labels(PDDoc doc) {
  std::string all;
  for (int i = 0; i < PDDocGetNumPages(doc); ++i) all += labelOf(doc, i) + " ";
  return all;
}

TEST(PageLabels, CountInEveryStyleAndAreFound) {
  PDDoc doc = newDocWithPages(60);
  // A label starts a range that reaches up to the next one, and pages count from 0. So page 3 is
  // the fourth Roman number, and page 5 is the second from 8.
  PDDocSetPageLabel(doc, 0, PDPageLabelNew(doc, atoms::r, nullptr, 0, 1));
  PDDocSetPageLabel(doc, 4, PDPageLabelNew(doc, atoms::D, "A-", 2, 8));
  PDDocSetPageLabel(doc, 6, PDPageLabelNew(doc, atoms::A, nullptr, 0, 1));
  EXPECT_EQ(labelOf(doc, 3), "iv");
  EXPECT_EQ(labelOf(doc, 5), "A-9");
  // After 26 letters the alphabet starts again with the letter doubled, and after 52 with three of
  // them.
  EXPECT_EQ(labelOf(doc, 6 + 26), "AA");
  EXPECT_EQ(labelOf(doc, 6 + 52), "AAA");
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "iv"), 3);
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "A-9"), 5);
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "AA"), 32);
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "xx"), -1);
  // With a style that nobody knows only the prefix remains, and it must be found like any other
  // label.
  PDDocSetPageLabel(doc, 59, PDPageLabelNew(doc, BXAtomFromString("Unknown"), "Back", 4, 1));
  EXPECT_EQ(labelOf(doc, 59), "Back");
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "Back"), 59);
  // In Roman numerals this would be two million times M, so the label falls back to decimal
  // digits.
  PDDocSetPageLabel(doc, 59, PDPageLabelNew(doc, atoms::R, nullptr, 0, 2000000000));
  EXPECT_EQ(labelOf(doc, 59), "2000000000");
  PDDocClose(doc);
}

TEST(PageLabels, AreReadInLinearTime) {
  constexpr int pages = 15000;
  std::string kids, ranges;
  for (int i = 0; i < pages; ++i) {
    // The same page object is listed 15000 times, which keeps the file small. Labels depend on the
    // page number only, so it does no harm.
    kids += "3 0 R ";
    ranges += std::to_string(i) + "<</P(f" + std::to_string(i) + ")>>";
  }
  const TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums[" + ranges + "]>>>>"},
                     {2, "<</Type/Pages/Count " + std::to_string(pages) + "/Kids[" + kids + "]>>"},
                     {3, "<</Type/Page/Parent 2 0 R>>"}});
  // Measures processor time, so other programs disturb it little. The bound is generous: a search
  // from the start for each label would pass over 100 million entries.
  const clock_t start = clock();
  for (int i = 0; i < pages; ++i) ASSERT_EQ(labelOf(doc, i), "f" + std::to_string(i));
  EXPECT_LT(clock() - start, 4 * CLOCKS_PER_SEC);
}

/* As scanned books have them: a tree of three levels. */
TEST(PageLabels, OfEachPageStayWithIt) {
  constexpr int pages = 3000;
  PDDoc doc = newDocWithPages(pages);
  // The labels count by two while a range counts by one, so no label can be dropped as the
  // continuation of the one before.
  for (int i = 0; i < pages; ++i) PDDocSetPageLabel(doc, i, PDPageLabelNew(doc, atoms::D, "p", 1, 2 * i + 1));
  PDDocDeletePages(doc, 100, 199, nullptr, nullptr);
  for (int i = 0; i < pages - 100; ++i)
    ASSERT_EQ(labelOf(doc, i), "p" + std::to_string(2 * (i < 100 ? i : i + 100) + 1));
  PDDocSetPageLabel(doc, 1234, PDPageLabelNew(doc, BXAtomNull, "x", 1, 1));
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "x"), 1234);
  PDDocClose(doc);
}

/* A book that grows page by page would otherwise take quadratic time. */
TEST(PageLabels, AreNotWrittenAnewForPagesAtTheEnd) {
  PDDoc doc = newDocWithPages(2);
  PDDocSetPageLabel(doc, 1, PDPageLabelNew(doc, atoms::r, nullptr, 0, 4));
  // Both are fetched anew at each call, so a tree or an array that was replaced is noticed.
  const auto tree = [&] { return KelDictGet(doc->catalog, atoms::PageLabels); };
  const auto ranges = [&] { return KelDictGet(tree(), atoms::Nums); };
  const KelObj before = ranges(), treeBefore = tree();
  // The new page comes after the last one. No range starts behind it, so no key has to move and
  // the array must remain the same object.
  PDPageRelease(PDDocCreatePage(doc, 1, {0, 0, 100, 100}));
  EXPECT_TRUE(KelObjEqual(ranges(), before));
  EXPECT_EQ(labelOf(doc, 2), "v");
  // The page goes in before the range, whose key has to rise from 1 to 2. Its first label, iv,
  // moves along.
  PDPageRelease(PDDocCreatePage(doc, 0, {0, 0, 100, 100}));
  EXPECT_EQ(labelOf(doc, 2), "iv");
  EXPECT_TRUE(KelObjEqual(tree(), treeBefore)); /* an update would hold each tree that was replaced */
  PDDocClose(doc);
}

/* One label for each page, as joined statements have them. */
TEST(PageLabels, ChangeForeverWithoutFillingTheDocument) {
  std::vector<std::string> expected;
  std::string kids, ranges, flat, leaves;
  std::map<int, std::string> objects = {{3, "<</Type/Page/Parent 2 0 R>>"}};
  constexpr int pages = 200, perLeaf = 25;
  for (int i = 0; i < pages; ++i) {
    expected.push_back("p" + std::to_string(i));
    kids += "3 0 R ";
    ranges += std::to_string(i) + "<</P(" + expected.back() + ")>>";
    // Closes a leaf after each 25th page. Page 24 ends object 4 and page 199 ends object 11.
    if ((i + 1) % perLeaf != 0) continue;
    const int leaf = 4 + i / perLeaf;
    objects[leaf] =
        "<</Nums[" + ranges + "]/Limits[" + std::to_string(i + 1 - perLeaf) + " " + std::to_string(i) + "]>>";
    leaves += std::to_string(leaf) + " 0 R ";
    // Moves the finished ranges to the flat list and leaves `ranges` empty for the next leaf, so
    // both forms of the tree hold the same labels.
    flat += std::exchange(ranges, "");
  }
  objects[2] = "<</Type/Pages/Count " + std::to_string(pages) + "/Kids[" + kids + "]>>";
  for (const std::string& content : {"/Nums[" + flat + "]", "/Kids[" + leaves + "]"}) {
    objects[1] = "<</Type/Catalog/Pages 2 0 R/PageLabels<<" + content + ">>>>";
    const TestDoc doc(objects);
    // A plain list that repeats each step, so that it says what the document's labels ought to be.
    std::vector<std::string> left = expected;
    const PDNumTree tree = KelDictGet(doc.catalog(), atoms::PageLabels);
    // The last page is never moved or deleted, as `any` stops one short of it. So it is the one
    // that remains, and its label must still be the same object in the end.
    const PDPageLabel held = PDDocGetPageLabel(doc, pages - 1, nullptr);
    const KelDoc kel = PDDocGetKelDoc(doc);
    const uint32_t before = KelDocDirectSize(kel) + KelDocIndirectSize(kel);
    // Has the default seed, so each run makes the same moves and a failure can be repeated.
    std::minstd_rand random;
    while (left.size() > 1) {
      const auto any = [&] { return static_cast<int32_t>(random() % (left.size() - 1)); };
      const int32_t from = any(), to = any(), gone = any();
      // The call wants the page to insert after, while `to` is the final place. From 5 to 2 means
      // after page 1; from 2 to 5 means after page 5, since the gap closes behind the label. To
      // the front gives -1.
      PDDocMovePageLabels(doc, from, to < from ? to - 1 : to);
      const std::string moved = left[static_cast<size_t>(from)];
      left.erase(left.begin() + from);
      left.insert(left.begin() + to, moved);
      PDDocDeletePages(doc, gone, gone, nullptr, nullptr);
      left.erase(left.begin() + gone);
      for (size_t i = 0; i < left.size(); ++i) {
        const auto index = static_cast<int32_t>(i);
        ASSERT_EQ(labelOf(doc, index), left[i]);
        // Each page must keep an entry of its own; that its label reads right would not prove it.
        ASSERT_TRUE(PDNumTreeGet(tree, index, nullptr));
      }
    }
    // There are 199 rounds with a move and a deletion each. Objects that are replaced must be
    // given back, or the count would grow by more than the number of pages.
    EXPECT_LT(KelDocDirectSize(kel) + KelDocIndirectSize(kel), before + pages);
    EXPECT_TRUE(KelObjEqual(PDDocGetPageLabel(doc, 0, nullptr), held));
  }
}

TEST(PageLabels, TellWhatTheyWereMadeOf) {
  PDDoc doc = newDocWithPages(1);
  const PDPageLabel label = PDPageLabelNew(doc, atoms::r, "p", 1, 4),
                    bare = PDPageLabelNew(doc, BXAtomNull, "", 0, 1);
  // Starts at a value that no length can have, so a call that does not set it would be noticed.
  int32_t length = -1;
  EXPECT_EQ(PDPageLabelGetStyle(label), atoms::r);
  EXPECT_EQ(PDPageLabelGetStart(label), 4);
  EXPECT_EQ(std::string(PDPageLabelGetPrefix(label, &length), 1), "p");
  EXPECT_EQ(length, 1);
  EXPECT_EQ(PDPageLabelGetStyle(bare), BXAtomNull);
  EXPECT_EQ(PDPageLabelGetStart(bare), 1);
  // A prefix of length 0 is not stored as an empty one: the answer is null, and the length is
  // still set.
  EXPECT_EQ(PDPageLabelGetPrefix(bare, &length), nullptr);
  EXPECT_EQ(length, 0);
  EXPECT_TRUE(PDPageLabelEqual(label, PDPageLabelNew(doc, atoms::r, "p", 1, 4)));
  // Each differs in one point: the case of the style, the prefix or the start. The null object
  // stands for no label at all and must not raise an error.
  for (PDPageLabel other :
       {PDPageLabelNew(doc, atoms::R, "p", 1, 4), PDPageLabelNew(doc, atoms::r, "q", 1, 4),
        PDPageLabelNew(doc, atoms::r, "p", 1, 5), KelNewNull()})
    EXPECT_FALSE(PDPageLabelEqual(label, other));
  PDDocSetPageLabel(doc, 0, label);
  TextHolder text(BXTextNew());
  PDDocGetLabelForPageNumEx(doc, 0, text.get());
  EXPECT_EQ(textUnits(text.get()), u"piv");
  EXPECT_EQ(PDDocFindPageNumForLabelEx(doc, text.get()), 0);
  PDDocClose(doc);
}

TEST(PageLabels, CanBeTakenFromAnotherDocument) {
  // One label has its prefix in another object and the other is an object itself. Neither number
  // means anything in the target, so what they refer to has to come along.
  TestDoc source({{1, "<</Pages 2 0 R/PageLabels<</Nums[0<</S/r/P 5 0 R>> 1 6 0 R]>>>>"},
                  {2, "<</Kids[3 0 R 4 0 R]/Count 2>>"},
                  {3, "<</Type/Page/Parent 2 0 R>>"},
                  {4, "<</Type/Page/Parent 2 0 R>>"},
                  {5, "(p)"},
                  {6, "<</S/A/St 3>>"}});
  PDDoc target = newDocWithPages(2);
  for (int32_t i : {0, 1}) PDDocSetPageLabel(target, i, PDDocGetPageLabel(source, i, nullptr));
  EXPECT_EQ(labelOf(target, 0), "pi");
  EXPECT_EQ(labelOf(target, 1), "C");
  PDDocClose(target);
}

TEST(PageLabels, StayWithTheirPages) {
  PDDoc doc = newDocWithPages(6);
  PDDocSetPageLabel(doc, 0, PDPageLabelNew(doc, atoms::r, nullptr, 0, 1));
  PDDocSetPageLabel(doc, 4, PDPageLabelNew(doc, atoms::D, nullptr, 0, 1));
  EXPECT_EQ(labels(doc), "i ii iii iv 1 2 ");
  // Takes the end of one range and the start of the next. What is left of the second must go on
  // with 2, so it needs a new start and not just a new key.
  PDDocDeletePages(doc, 3, 4, nullptr, nullptr);
  EXPECT_EQ(labels(doc), "i ii iii 2 ");
  // The page comes before the first range and belongs to none, so it shows its plain page number.
  PDPageRelease(PDDocCreatePage(doc, -1, {0, 1 << 16, 1 << 16, 0}));
  EXPECT_EQ(labels(doc), "1 i ii iii 2 ");
  PDDocClose(doc);
}

/* The labels alone: their pages stay, so the text is what the page at that place will have. */
TEST(PageLabels, MoveWithAPage) {
  struct Case {
    // The label of `page` goes behind page `after`; -1 puts it at the front.
    int page, after;
    const char* expected;
  };
  // Moving 2 behind 3 cuts the decimal range in two, and the second part has to start with 2. A
  // move within one range, such as 1 to the front, changes nothing that can be seen.
  const Case cases[] = {{0, 0, "i ii A 1 2 "}, {2, 4, "i ii 1 2 A "},  {2, -1, "A i ii 1 2 "},
                        {2, 0, "i A ii 1 2 "}, {1, -1, "i ii A 1 2 "}, {2, 3, "i ii 1 A 2 "},
                        {0, 1, "i ii A 1 2 "}, {3, 4, "i ii A 1 2 "}};
  for (const Case& test : cases) {
    PDDoc doc = newDocWithPages(5);
    PDDocSetPageLabel(doc, 0, PDPageLabelNew(doc, atoms::r, nullptr, 0, 1));
    PDDocSetPageLabel(doc, 2, PDPageLabelNew(doc, atoms::A, nullptr, 0, 1));
    PDDocSetPageLabel(doc, 3, PDPageLabelNew(doc, atoms::D, nullptr, 0, 1));
    PDDocMovePageLabels(doc, test.page, test.after);
    EXPECT_EQ(labels(doc), test.expected) << test.page << " after " << test.after;
    PDDocClose(doc);
  }
}

TEST(PageLabels, MayNameAnyNumber) {
  TestDoc doc(
      {{1, "<</Pages 2 0 R/PageLabels<</Nums[0<</S/D/St 9223372036854775807>>2147483647<</S/D>>]>>>>"},
       {2, "<</Kids[]/Count 0>>"}});
  // Each page goes in at the front, so both ranges have to move back each time, even the one whose
  // key cannot grow.
  for (int i = 0; i < 3; ++i) PDPageRelease(PDDocCreatePage(doc, -1, {0, 1 << 16, 1 << 16, 0}));
  EXPECT_EQ(labels(doc), "1 1 1 ");
  PDDocDeletePages(doc, 0, 1, nullptr, nullptr);
  EXPECT_EQ(PDDocGetNumPages(doc), 1);
}

/* As most files have them: dictionaries within the tree. */
TEST(PageLabels, OfFilesStayWithTheirPages) {
  TestDoc doc({{1, "<</Pages 2 0 R/PageLabels<</Nums[0<</S/r>>2<</S/D/P(A-)/St 8>>]>>>>"},
               {2, "<</Kids[3 0 R 4 0 R 5 0 R 6 0 R]/Count 4>>"},
               {3, "<</Type/Page/Parent 2 0 R>>"},
               {4, "<</Type/Page/Parent 2 0 R>>"},
               {5, "<</Type/Page/Parent 2 0 R>>"},
               {6, "<</Type/Page/Parent 2 0 R>>"}});
  // The page falls into the Roman range, which grows to iii, and the range behind it moves without
  // changing its numbers.
  PDPageRelease(PDDocCreatePage(doc, 0, {0, 1 << 16, 1 << 16, 0}));
  EXPECT_EQ(labels(doc), "i ii iii A-8 A-9 ");
  // Removes iii and A-8. The second range loses its first page and has to start with 9 from now
  // on.
  PDDocDeletePages(doc, 2, 3, nullptr, nullptr);
  EXPECT_EQ(labels(doc), "i ii A-9 ");
  // The dictionary already stands in the tree at page 0. It is used a second time, and the range
  // at page 0 must not suffer from it.
  PDDocSetPageLabel(doc, 2, PDDocGetPageLabel(doc, 0, nullptr));
  EXPECT_EQ(labels(doc), "i ii i ");
  // Without a label of its own the page goes on with the range before it.
  PDDocRemovePageLabel(doc, 2);
  EXPECT_EQ(labels(doc), "i ii iii ");
  // No range is left, so the labels are the plain page numbers.
  PDDocRemovePageLabel(doc, 0);
  EXPECT_EQ(labels(doc), "1 2 3 ");
  // The document has pages 0 to 2, so these are the nearest numbers on either side that must be
  // refused.
  for (int page : {-1, 3}) EXPECT_RAISE(err::badParameter, PDDocGetPageLabel(doc, page, nullptr));
}

}  // namespace
