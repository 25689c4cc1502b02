/* What the tests of merging share: documents in a few lines, and objects as short texts. */
#pragma once

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "document/pdf.h"
#include "editing/containers.h"
#include "objects/names.h"
#include "raises.h"
#include "save/save_test.h"
#include "tovk/pd/merging.h"

namespace tovk {

using Objects = std::map<int, std::string>;

/* The pages are the objects from 3 on. Each text holds entries of a dictionary. */
inline Objects withPages(const std::string& catalog, const std::vector<std::string>& pages,
                         Objects objects = {}) {
  std::string kids;
  int number = 3;
  for (const std::string& page : pages) {
    kids += std::to_string(number) + " 0 R ";
    objects[number++] = "<</Type/Page/Parent 2 0 R" + page + ">>";
  }
  objects[1] = "<</Type/Catalog/Pages 2 0 R" + catalog + ">>";
  objects[2] =
      "<</Type/Pages/MediaBox[0 0 9 7]/Kids[" + kids + "]/Count " + std::to_string(pages.size()) + ">>";
  return objects;
}

inline std::string streamOf(const std::string& entries, const std::string& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

inline void insertPages(PDDoc target, PDDoc source, int first = 0, int count = kPDAllPages,
                        uint16_t flags = 0) {
  PDDocInsertPages(target, kPDLastPage, source, first, count, flags, nullptr, nullptr, nullptr, nullptr);
}

/* Follows a path like "Annots/0/A". */
inline KelObj at(KelObj obj, const std::string& path) {
  for (size_t start = 0; start < path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    const std::string step = path.substr(start, end - start);
    obj = isArray(obj) ? KelArrayGet(obj, std::stoi(step)) : entryOf(obj, atomFromText(step));
    start = end + 1;
  }
  return obj;
}
inline KelObj onPage(PDDoc doc, int page, const std::string& path) {
  return at(PDDocGetPageObjByNum(doc, page), path);
}

/* As in "<A=[p0 Fit] T=(x)>": keys in order, pages by their index, ^ for a way back, and no entries that
 * every test has. */
inline std::string show(KelObj obj, std::set<uint64_t> path = {}) {
  if (nameOf(obj, atoms::Type) == atoms::Page) return "p" + std::to_string(PDPageNumFromKelObj(obj));
  if (obj.indirect && !path.insert(KelObjIdentity(obj)).second) return "^";
  std::string text;
  const auto add = [&](const std::string& item) { text += (text.empty() ? "" : " ") + item; };
  switch (KelObjGetType(obj)) {
    case KelTypeNull: return "null";
    case KelTypeBoolean: return KelBooleanValue(obj) ? "true" : "false";
    case KelTypeName: return std::string(KelNameGetString(obj));
    case KelTypeString: return "(" + std::string(stringBytes(obj)) + ")";
    case KelTypeStream: return "stream";
    case KelTypeArray:
      for (KelObj element : elementsOf(obj)) add(show(element, path));
      return "[" + text + "]";
    case KelTypeDict: break;
    default: return (std::ostringstream() << *asNumber(obj)).str();
  }
  std::map<std::string, KelObj> entries;
  for (const DictEntry& entry : dictEntries(obj))
    entries[std::string(KelNameGetString(entry.key))] = entry.value;
  for (const char* key : {"Type", "Subtype", "Rect", "Parent", "P"}) entries.erase(key);
  for (const auto& [key, value] : entries) add(key + "=" + show(value, path));
  return "<" + text + ">";
}

/* The bytes of a full save. */
inline std::string savedBytes(PDDoc doc, uint32_t optimizations = 0) {
  const Folder folder;
  save(doc, folder / "saved.pdf", kPDSaveFull, 0, optimizations);
  return bytesOf(folder / "saved.pdf");
}

}  // namespace tovk
