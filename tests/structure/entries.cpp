/*
 * Tests the calls on structure elements, attribute objects, class maps, role maps and user
 * properties. Each test builds small documents with TaggedDoc, from the entries of the structure
 * tree root as PDF source and from numbered objects that doc.object() fetches. It then edits
 * through the library and looks at the results of the calls or, with entryOf and Description, at
 * the objects beneath. Within a test the steps build on each other.
 */
#include "structure/tagged.h"
#include "text/structure/standard_types.h"

using namespace tovk;

namespace {

BXAtom atom(const char* text) { return atomFromText(text); }

TEST(Elements, TextsAndParents) {
  const TaggedDoc doc;
  const PDSElement element = doc.addElement();
  // The filler shows what the call writes: a missing text still gives the terminator, and a text
  // of 3 bytes writes 4 and leaves the fifth alone.
  char buffer[8] = "#######";
  EXPECT_EQ(PDSElementGetAlt(element, buffer), 0);
  EXPECT_STREQ(buffer, "");
  PDSElementSetAlt(element, "a\0b", 3);
  EXPECT_EQ(PDSElementGetAlt(element, buffer), 3);
  EXPECT_EQ(std::string(buffer, 5), std::string("a\0b\0#", 5));
  EXPECT_RAISE(err::badStructureParameter, PDSElementSetTitle(element, "x", -1));
  EXPECT_RAISE(err::badStructureParameter, PDSElementGetType(doc.root()));

  KelObj parent = element;
  BXBool parentIsRoot = false;
  PDSElementGetParent(element, &parent, &parentIsRoot);
  EXPECT_TRUE(isNull(parent) && parentIsRoot);
  // An integer in the place of the root must raise an error, not be replaced by a new root.
  KelDictPut(doc.catalog(), atoms::StructTreeRoot, KelNewInteger(nullptr, false, 1));
  EXPECT_RAISE(err::badStructure, PDDocCreateStructTreeRoot(doc, &parent));
}

TEST(Elements, EachTextHasAnEntryOfItsOwn) {
  const TaggedDoc doc;
  const struct {
    int32_t (*get)(PDSElement, char*);
    void (*set)(PDSElement, const char*, int32_t);
    BXBool (*has)(PDSElement);
    BXAtom key;
  } texts[] = {{PDSElementGetTitle, PDSElementSetTitle, nullptr, atoms::T},
               {PDSElementGetAlt, PDSElementSetAlt, PDSElementHasAlt, atoms::Alt},
               {PDSElementGetActualText, PDSElementSetActualText, PDSElementHasActualText, atoms::ActualText},
               {PDSElementGetLanguage, PDSElementSetLanguage, PDSElementHasLanguage, atoms::Lang}};
  // Each round sets one text on a fresh element and asks for all four, so a call that used
  // another's key would show. Without a buffer, get gives just the length.
  for (const auto& text : texts) {
    const PDSElement element = doc.addElement();
    for (const auto& other : texts) EXPECT_FALSE(other.has && other.has(element));
    text.set(element, "text", 4);
    for (const auto& other : texts) {
      const bool isSame = &other == &text;
      EXPECT_EQ(other.get(element, nullptr), isSame ? 4 : 0);
      EXPECT_TRUE(!other.has || other.has(element) == isSame);
    }
    EXPECT_EQ(stringBytes(entryOf(element, text.key)), "text");
  }
}

TEST(Elements, OnlyTheOwnerOfAnIDClearsIt) {
  // Object 10 carries the same three bytes as the owner's ID, written with an octal escape, but
  // was never entered through PDSElementSetID. Clearing its ID must leave the owner's entry in
  // place.
  const TaggedDoc doc("", {{10, "<</S/P/ID(a\\000b)>>"}});
  const PDSElement owner = doc.addElement();
  PDSElementSetID(owner, "a\0b", 3);
  EXPECT_RAISE(err::duplicateEntry, PDSElementSetID(doc.addElement(), "a\0b", 3));
  PDSElementClearID(doc.object(10));
  KelObj found;
  EXPECT_TRUE(PDSTreeRootGetElementFromID(doc.root(), "a\0b", 3, &found) && KelObjEqual(found, owner));
  PDSElementClearID(owner);
  EXPECT_FALSE(PDSTreeRootGetElementFromID(doc.root(), "a\0b", 3, &found));
  EXPECT_EQ(PDSElementGetID(owner, nullptr), 0);
  // Setting the owner's own ID again is no duplicate, and the move to "y" frees "x" for another
  // element.
  for (const char* id : {"x", "x", "y"}) PDSElementSetID(owner, id, 1);
  PDSElementSetID(doc.addElement(), "x", 1);
  EXPECT_EQ(PDSElementGetID(owner, nullptr), 1);
}

TEST(Attributes, CarryTheRevisionAtWhichTheyWereAdded) {
  const TaggedDoc doc("", {{20, streamOf("", "")}});
  const PDSElement element = doc.addElement();
  PDSAttrObj stream, direct, found;
  PDSAttrObjCreateFromStream(atom("Data"), doc.object(20), &stream);
  PDSAttrObjCreate(doc, atom("Layout"), false, &direct);
  PDSElementAddAttrObj(element, direct);
  PDSElementIncrementRevision(element);
  // The direct object was added at revision 0, these at revision 1. The second round adds nothing:
  // one stream and one class remain.
  for (int i = 0; i < 2; ++i) {
    PDSElementAddAttrObj(element, stream);
    PDSElementAddClass(element, atom("Wide"));
  }
  ASSERT_EQ(PDSElementGetNumAttrObjs(element), 2);
  EXPECT_EQ(PDSElementGetAttrObj(element, 0, &found), 0);
  EXPECT_EQ(PDSElementGetAttrObj(element, 1, &found), 1);
  EXPECT_EQ(PDSAttrObjGetOwner(found), atom("Data"));
  EXPECT_RAISE(err::missingField, PDSElementGetAttrObj(element, 2, &found));
  EXPECT_RAISE(err::hasContainer, PDSElementAddAttrObj(doc.addElement(), direct));
  for (KelObj wrong : {kelNullObj, KelNewInteger(nullptr, false, 5)})
    EXPECT_RAISE(err::badStructureParameter, PDSElementAddAttrObj(element, wrong));
  BXAtom name;
  EXPECT_EQ(PDSElementGetClass(element, 1, &name), -1);
  EXPECT_EQ(PDSElementGetClass(element, 0, &name), 1);

  // The stream's revision number must leave the A array with it, so one entry is left.
  PDSElementRemoveAttrObj(element, stream);
  PDSElementRemoveClass(element, name);
  EXPECT_EQ(lengthOf(entryOf(element, atoms::A)), 1);
  EXPECT_EQ(PDSElementGetNumClasses(element), 0);
}

TEST(Attributes, ClassesGrowAndShrink) {
  const TaggedDoc doc("/ClassMap<</One 20 0 R/Two<</O/Direct>>>>",
                      {{20, streamOf("/O/Data", "")}, {21, "<</O/Layout>>"}});
  PDSClassMap map;
  ASSERT_TRUE(PDSTreeRootGetClassMap(doc.root(), &map));
  for (const char* name : {"One", "Two", "Two", "Three"})
    PDSClassMapAddAttrObj(map, atom(name), doc.object(21));
  EXPECT_EQ(PDSClassMapGetNumAttrObjs(map, atom("Two")), 2);
  // A null class name removes the object from all classes. One and Two must then read just as in
  // an untouched document, and Three, which held nothing else, must be gone.
  PDSClassMapRemoveAttrObj(map, BXAtomNull, doc.object(21));
  EXPECT_EQ(
      Description(map).text,
      Description(
          entryOf(
              TaggedDoc("/ClassMap<</One 20 0 R/Two<</O/Direct>>>>", {{20, streamOf("/O/Data", "")}}).root(),
              atoms::ClassMap))
          .text);
}

TEST(RoleMap, ChainsAreFollowedAndEdited) {
  const TaggedDoc doc("/RoleMap<</A/B/B/C/C/B/D/A>>");
  const KelObj map = entryOf(doc.root(), atoms::RoleMap);
  // D goes by A and B to C. From A the chain runs round between B and C, and the search for D must
  // still end.
  EXPECT_TRUE(PDSRoleMapDoesMap(map, atoms::D, atoms::C));
  EXPECT_FALSE(PDSRoleMapDoesMap(map, atoms::A, atoms::D));
  EXPECT_RAISE(err::duplicateEntry, PDSRoleMapMap(map, atoms::A, atoms::C));
  // With true, what mapped to A is joined to A's own target, so D now maps to B. Unmapping the
  // destination B below then removes both C and D.
  PDSRoleMapUnMapSrc(map, atoms::A, true);
  EXPECT_EQ(PDSRoleMapGetDirectMap(map, atoms::D), atoms::B);
  PDSRoleMapUnMapDst(map, atoms::B);
  EXPECT_EQ(Description(map).text, "<</B /C >>");
}

TEST(RoleMap, IsCopiedToAnotherDocument) {
  const TaggedDoc source("/RoleMap<</A/B>>"), target("/RoleMap<</C/D>>");
  PDSRoleMap copy;
  PDSRoleMapCopy(entryOf(source.root(), atoms::RoleMap), target.root(), &copy);
  // This would raise a duplicate if the target's old C to D had survived: the copy replaces the
  // map, and edits to it leave the source alone.
  PDSRoleMapMap(copy, atoms::C, atoms::A);
  EXPECT_EQ(Description(entryOf(target.root(), atoms::RoleMap)).text, "<</A /B /C /A >>");
  EXPECT_EQ(Description(entryOf(source.root(), atoms::RoleMap)).text, "<</A /B >>");
}

TEST(RoleMap, TypesResolveToStandardOnes) {
  const TaggedDoc doc("/RoleMap<</Bad 7/Far/Near/Near/H1/X/Y/Y/X/Article/Span/P/Span/List/Bad/Code/X>>");
  const WXERoleMap roles(doc);
  // The map comes before a standard name: P gives Span. Where a chain runs in a circle or meets a
  // non-name, the type's own name decides, so Code stays Code and List gives L, while X and Bad
  // give nothing.
  const std::pair<const char*, const char*> cases[] = {
      {"Far", "H1"}, {"Near", "H1"}, {"X", ""},        {"Bad", ""},         {"Article", "Span"},
      {"P", "Span"}, {"List", "L"},  {"Code", "Code"}, {"Image", "Figure"}, {"Unknown", ""}};
  for (const auto& [type, expected] : cases) {
    BXAtom standard;
    EXPECT_EQ(roles.ResolveRole(atom(type), &standard) ? atomText(standard) : "", expected) << type;
  }
  EXPECT_EQ(roles.GetCategory(atom("H1")), StructCategory::block);
}

TEST(UserProperties, ComeFromAttributesAndClasses) {
  // Object 10 has a number too large for 32 bits, a stray 7 among its properties, a formatted
  // value, a hidden one, and a class that the map lacks. Object 12 gets its property by class
  // alone.
  const TaggedDoc doc(
      "/K 10 0 R/ClassMap<</Plain<</O/Layout>>/Part<</O/UserProperties/P[<</N(class)/V/Caf#C3#A9>>]>>>>",
      {{10,
        "<</S/Div/P 5 0 R/K 11 0 R/C[/Plain/Missing/Part]/A<</O/UserProperties/P[<</N(int)/V 12345678901>> 7"
        "<</N(real)/V 0.5>><</N(shown)/V 1/F($1)>><</N(hidden)/V[]/H true>>]>>>>"},
       {11, "<</S/Sect/P 10 0 R/K 12 0 R>>"},
       {12, "<</S/P/P 11 0 R/C/Part>>"}});
  auto addTexts = [](BXText name, BXText value, void* all) -> BXBool {
    for (BXText text : {name, value})
      *static_cast<std::string*>(all) +=
          Owned<char>(static_cast<char*>(BXTextGetUnicodeCopy(text, kBXTextUTF8))).get() + std::string(" ");
    return true;
  };
  std::string texts;
  PDSElementEnumUserPropertiesAsText(doc.object(10), addTexts, &texts, false);
  EXPECT_EQ(texts, "int 12345678901 real 0.5 shown $1 class Café ");
  int shown = 0, all = 0;
  // Returns false for anything but a dictionary, which would stop the count, so 4 and 5 also show
  // that the 7 is passed over.
  auto count = [](KelObj property, void* number) -> BXBool {
    return isDict(property) && ++*static_cast<int*>(number) > 0;
  };
  PDSElementEnumUserPropertiesAsKelObj(doc.object(10), count, &shown, false);
  PDSElementEnumUserPropertiesAsKelObj(doc.object(10), count, &all, true);
  EXPECT_EQ(std::pair(shown, all), std::pair(4, 5));
  EXPECT_TRUE(PDSElementHasUserProperties(doc.object(12)) && !PDSElementHasUserProperties(doc.object(11)));
  // Only the flag in MarkInfo counts for the document, not the properties in its elements.
  EXPECT_FALSE(PDDocHasUserProperties(doc));
  KelDictPutKeyString(entryOf(doc.catalog(), atoms::MarkInfo), "UserProperties",
                      KelNewBoolean(nullptr, false, true));
  EXPECT_TRUE(PDDocHasUserProperties(doc));

  auto addPair = [](KelObj element, KelObj ancestor, void* all) -> BXBool {
    *static_cast<std::string*>(all) +=
        std::to_string(KelObjGetID(element)) +
        (isNull(ancestor) ? " " : " in " + std::to_string(KelObjGetID(ancestor)) + " ");
    return true;
  };
  std::string everywhere, belowRoot, belowSection;
  PDDocEnumElementsWithUserProperties(doc, addPair, &everywhere);
  PDSElementEnumKidsWithUserProperties(doc.root(), addPair, &belowRoot);
  PDSElementEnumKidsWithUserProperties(doc.object(11), addPair, &belowSection);
  // The document's enumeration goes on to 12 below 10; the one for kids stops at 10, the first
  // with properties. The ancestor may lie above the start, as 10 does for 11.
  EXPECT_EQ(everywhere + "|" + belowRoot + "|" + belowSection, "10 12 in 10 |10 |12 in 10 ");
}

}  // namespace
