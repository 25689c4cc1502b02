/* A new document for a test. */
#pragma once

#include <string>

#include "objects/document.h"
#include "raises.h"
#include "support/atoms.h"

struct TestDoc {
  TestDoc() : doc(KelDocCreate(0)) {}
  ~TestDoc() { KelDocClose(doc); }
  operator KelDoc() const { return doc; }

  KelObj dict(bool indirect = false) { return KelNewDict(doc, indirect, 0); }
  KelObj array(bool indirect = false) { return KelNewArray(doc, indirect, 0); }
  KelObj integer(int32_t value, bool indirect = false) { return KelNewInteger(doc, indirect, value); }
  KelObj string(std::string_view text, bool indirect = false) {
    return KelNewString(doc, indirect, text.data(), static_cast<int32_t>(text.size()));
  }
  KelObj name(const char* text) { return KelNewNameFromString(doc, false, text); }
  /* An array of these integers. */
  KelObj integers(std::initializer_list<int32_t> values) {
    KelObj all = array();
    for (int32_t value : values) KelArrayPut(all, KelArrayLength(all), integer(value));
    return all;
  }

  KelDoc doc;
};

/* The integers of an array as text: "1 2 3"; what is none shows as its type. */
inline std::string contentsOf(KelObj array) {
  std::string text;
  for (int32_t index = 0; index < KelArrayLength(array); ++index) {
    KelObj element = KelArrayGet(array, index);
    bool isInteger = KelObjGetType(element) == KelTypeInteger;
    if (index) text += ' ';
    text += isInteger ? std::to_string(KelIntegerValue(element))
                      : "type" + std::to_string(KelObjGetType(element));
  }
  return text;
}

/* The keys of a dictionary in their order, with a space after each. */
inline std::string keysOf(KelObj dict) {
  std::string text;
  auto append = [](KelObj key, KelObj, void* all) -> BXBool {
    *static_cast<std::string*>(all) += std::string(tovk::KelNameGetString(key)) + ' ';
    return true;
  };
  KelObjEnum(dict, append, &text);
  return text;
}
