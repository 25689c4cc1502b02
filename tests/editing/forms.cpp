/* The fields of inserted pages join the target's form. */
#include <gtest/gtest.h>

#include "document/pdf.h"
#include "editing/forms/fields.h"
#include "tovk/pd/merging.h"

namespace tovk {
namespace {

/* One page with the widget 4, in a direct form whose only field, which is calculated, is `top`. */
std::map<int, std::string> formWith(const std::string& widget, const std::string& parent = "") {
  const std::string top = parent.empty() ? "[4 0 R]" : "[5 0 R]";
  return {{1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields" + top + "/CO[4 0 R]>>>>"},
          {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
          {3, "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>"},
          {4, "<</Subtype/Widget/Rect[0 0 9 9]" + widget + ">>"},
          {5, "<<" + parent + ">>"},
          {6, "<</T(elsewhere)/V(secret)/Parent 5 0 R>>"}};
}

/* As in "a=old*2 ": each terminal field with its value and its number of widgets. */
std::string listFields(PDDoc doc) {
  std::string list;
  for (const auto& [name, field] : indexFields(FormGetFormDict(doc))) {
    if (!isTerminalField(field)) continue;
    list += std::string(name) + "=" + std::string(stringBytes(inheritedEntry(field, atoms::V))) + "*" +
            std::to_string(widgetsOf(field).size()) + " ";
  }
  return list;
}

TEST(Forms, ArrivingFieldsJoinByFullName) {
  const struct {
    const char *widget, *parent, *fields;
    int calculated, annots;
  } cases[] = {
      {"/T(c)/FT/Tx/V(new)", "", "a.b=old*1 c=new*1 ", 2, 1},
      {"/T(a.b)/FT/Tx/V(new)", "", "a.b=old*2 ", 1, 1},
      {"/T(a.c)/FT/Tx/V(new)", "", "a.b=old*1 a.c=new*1 ", 2, 1},
      {"/T<FEFF0062>/Parent 5 0 R", "/T(a)/FT/Tx/Kids[4 0 R 6 0 R]", "a.b=old*2 ", 1, 1},
      {"/T(a.b)/FT/Btn", "", "a.b=old*1 ", 1, 0},
      {"/T(y)/Parent 5 0 R", "/T(x)/V(v)/Parent 4 0 R/Kids[4 0 R 5 0 R]", "a.b=old*1 x.y=v*1 ", 2, 1},
      {"", "", "a.b=old*1 ", 1, 1},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.widget);
    const TestDoc target(formWith("/T(b)/FT/Tx/V(old)/Parent 5 0 R", "/T(a)/Kids[4 0 R]"));
    const TestDoc source(formWith(test.widget, test.parent));
    PDDocInsertPages(target, kPDLastPage, source, 0, 1, 0, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(listFields(target), test.fields);
    const KelObj order = entryOf(FormGetFormDict(target), atoms::CO);
    EXPECT_EQ(lengthOf(order), test.calculated);
    EXPECT_EQ(partialName(KelArrayGet(order, 0)), "b");
    EXPECT_EQ(lengthOf(entryOf(PDDocGetPageObjByNum(target, 1), atoms::Annots)), test.annots);
    EXPECT_FALSE(PDDocGetFlags(source) & kPDDocModified);
  }
}

}  // namespace
}  // namespace tovk
