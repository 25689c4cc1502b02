/* What the tests of saving share: small documents, files in a folder of their own, and a comparison of two
 * documents object by object. */
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>

#include "document/document.h"
#include "objects/dictionary.h"
#include "objects/streams/stream.h"
#include "raises.h"
#include "support/atoms.h"
#include "support/streams/kinds.h"

namespace tovk {

// A new directory under /tmp that is removed with all its contents. Declare it before the
// documents that use it: they are then destroyed, and so closed, first.
class Folder {
 public:
  Folder() {
    char name[] = "/tmp/save-test-XXXXXX";
    path_ = mkdtemp(name);
  }
  ~Folder() { std::filesystem::remove_all(path_); }
  std::string operator/(const char* name) const { return path_ + "/" + name; }
  size_t files() const {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(path_), {}));
  }

 private:
  std::string path_;
};

// A file that cannot be opened gives an empty string, the same as an empty file.
inline std::string bytesOf(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Empties the file in place before writing, so it stays the same file for a program that has it
// open. The stream closes at the end of the statement.
inline void writeBytes(const std::string& path, const std::string& bytes) {
  std::ofstream(path, std::ios::binary) << bytes;
}

class Path {
 public:
  explicit Path(const std::string& path) : path_(BXPathFromPlatformPath(path.c_str())) {}
  ~Path() { BXFileSysReleasePathName(nullptr, path_); }
  // A copy would release the same path name twice.
  Path(const Path&) = delete;
  operator BXPathName() const { return path_; }

 private:
  BXPathName path_;
};

/* An open document that closes by itself. */
class OpenDoc {
 public:
  // Takes over the document and closes it, so the caller must not.
  explicit OpenDoc(PDDoc doc) : doc_(doc) {}
  explicit OpenDoc(const std::string& path, const char* password = nullptr, BXFileSys fileSys = nullptr)
      : doc_(PDDocOpenEx(Path(path), fileSys, authorize, const_cast<char*>(password), false)) {}
  ~OpenDoc() { close(); }
  OpenDoc(const OpenDoc&) = delete;
  operator PDDoc() const { return doc_; }
  KelDoc kel() const { return doc_->kel; }
  void close() {
    if (doc_) PDDocClose(std::exchange(doc_, nullptr));
  }

 private:
  static BXBool authorize(PDDoc doc, void* password) {
    // Without a password, access is refused without asking PDDocAuthorize.
    return password && (PDDocAuthorize(doc, kPDPermOpen | kPDPermOwner, password) & 3) != 0;
  }
  PDDoc doc_;
};

inline void save(PDDoc doc, const std::string& path, uint32_t flags = kPDSaveFull, uint32_t compression = 0,
                 uint32_t optimizations = 0) {
  // Must live until the save returns, as params.path refers to it. An empty path still needs some
  // name to build this from, but params.path is then null.
  Path target(path.empty() ? "/" : path);
  PDDocSaveParamsRec params = {};
  params.size = sizeof params;
  params.flags = flags;
  params.path = path.empty() ? nullptr : static_cast<BXPathName>(target);
  params.compression = compression;
  params.optimizations = optimizations;
  PDDocSaveWithParams(doc, &params);
}

// The caller owns the document returned and can hand it to an OpenDoc. Both path names are
// released on return.
inline PDDoc openWithUpdate(const std::string& path, const std::string& update,
                            const char* password = nullptr) {
  Path documentPath(path), updatePath(update);
  PDDocOpenParams params = {};
  params.size = sizeof params;
  params.path = documentPath;
  params.updatePath = updatePath;
  params.clientData = const_cast<char*>(password);
  params.authorize = [](PDDoc doc, void* text) -> BXBool {
    return PDDocAuthorize(doc, kPDPermOwner, text) != 0;
  };
  return PDDocOpenWithParams(&params);
}

inline std::string infoOf(PDDoc doc, const char* key) {
  // Meant for short values: the length that PDDocGetInfo reports must not exceed these 100 bytes.
  char value[100];
  return {value, static_cast<size_t>(PDDocGetInfo(doc, key, value, sizeof value))};
}

/* Everything that can be reached from an object, as text. References are numbered in the order in which they
 * are met, so equal documents give equal texts whatever their numbers. */
class Description {
 public:
  explicit Description(KelObj root) { add(root, 0); }
  std::string text;

 private:
  void add(KelObj obj, int depth) {
    if (obj.indirect && KelObjGetType(obj) != KelTypeNull) {
      // emplace() changes nothing when the number is known. The first object met becomes 0, the
      // next 1; on meeting the first again, just "#0 " is added. This ends cycles, such as a note
      // whose P leads back to its page.
      auto [known, isNew] = numbers_.emplace(obj.value & kelNumberMask, numbers_.size());
      text += "#" + std::to_string(known->second) + " ";
      if (!isNew) return;
    }
    switch (KelObjGetType(obj)) {
      case KelTypeNull: text += "null "; break;
      case KelTypeInteger: text += std::to_string(KelInteger64Value(obj)) + " "; break;
      case KelTypeReal: text += std::to_string(KelFloatValue(obj)) + " "; break;
      case KelTypeBoolean: text += KelBooleanValue(obj) ? "true " : "false "; break;
      case KelTypeName: text += "/" + std::string(KelNameGetString(obj)) + " "; break;
      case KelTypeString: {
        int32_t length;
        const char* bytes = KelStringValue(obj, &length);
        text += "(" + std::string(bytes, static_cast<size_t>(length)) + ")";
        break;
      }
      case KelTypeArray:
        text += "[";
        for (int32_t n = 0; n < KelArrayLength(obj); ++n) add(KelArrayGet(obj, n), depth + 1);
        text += "]";
        break;
      case KelTypeDict: addEntries(obj, depth); break;
      case KelTypeStream:
        addEntries(KelStreamDict(obj), depth);
        // Decoded, so that the same data compressed in another way gives the same text.
        IOStm data = KelStreamGetDataStm(obj, KelStmModeDecodedOwnData);
        for (int c = data->GetByte(); c >= 0; c = data->GetByte()) text += static_cast<char>(c);
    }
  }

  void addEntries(KelObj dict, int depth) {
    // Sorted by key, because the order of the entries carries no meaning.
    std::map<std::string, KelObj> sorted;
    for (const KelDictItem& item : KelDictItems(dict))
      sorted[std::string(KelNameGetString(KelNameFromKey(KelObjGetDoc(dict), item.key)))] = item.value;
    text += "<<";
    for (const auto& [key, value] : sorted) {
      // A save may change these, so they are left out of every dictionary at any depth; a
      // difference in them goes unnoticed.
      bool changes =
          key == "Length" || key == "Filter" || key == "DecodeParms" || key == "Metadata" || key == "Version";
      if (changes || KelObjGetType(value) == KelTypeNull) continue;
      text += "/" + key + " ";
      add(value, depth + 1);
    }
    text += ">>";
  }

  std::map<uint32_t, size_t> numbers_;
};

// Objects that the catalog does not lead to are not compared, so a save may drop them.
inline std::string describe(KelDoc doc) { return Description(KelDocGetRoot(doc)).text; }

/* A document with pages, a shared font, text and some objects that nothing refers to. */
inline PDDoc newSample(int pages = 3) {
  PDDoc doc = PDDocCreate();
  KelDoc kel = doc->kel;
  KelObj font = KelNewDict(kel, true, 0);
  KelDictPut(font, atoms::Type, KelNewNameFromString(kel, false, "Font"));
  // In a PDF file, the "#" and the space in a name have to be written as hex codes, so this name
  // exercises the escaping.
  KelDictPutKeyString(font, "BaseFont", KelNewNameFromString(kel, false, "Helvetica#odd name"));
  for (int number = 0; number < pages; ++number) {
    // Each page goes after the one before it; -1 puts the first page at the start. The sizes carry
    // 16 fraction bits, so 612 << 16 means 612.
    PDPage page = PDDocCreatePage(doc, number - 1, {0, 792 << 16, 612 << 16, 0});
    KelObj dict = PDPageGetKelObj(page);
    std::string words = "BT (page " + std::to_string(number) + ") Tj ET";
    IOStm source = BXMemReadStmNew(words.data(), words.size());
    KelObj contents = KelNewStream64(kel, true, source.get(), 0, true, kelNullObj, kelNullObj,
                                     static_cast<int64_t>(words.size()), false);
    KelDictPutKeyString(dict, "Contents", contents);
    KelObj fonts = KelNewDict(kel, false, 0), resources = KelNewDict(kel, false, 0);
    KelDictPutKeyString(fonts, "F1", font);
    KelDictPutKeyString(resources, "Font", fonts);
    KelDictPut(dict, atoms::Resources, resources);
    KelObj note = KelNewDict(kel, true, 0);
    // Twelve bytes, among them parentheses, a carriage return, a backslash and a byte above 127,
    // all of which must come through a save unchanged.
    KelDictPutKeyString(note, "Contents", KelNewString(kel, false, "a (note)\r\\ \xFF", 12));
    KelDictPutKeyString(note, "P", dict);
    KelDictPutKeyString(note, "Value", KelNewFloat(kel, false, 0.25f * static_cast<float>(number)));
    KelObj notes = KelNewArray(kel, true, 0);
    KelArrayPut(notes, 0, note);
    KelDictPut(dict, atoms::Annots, notes);
    PDPageRelease(page);
  }
  KelNewString(kel, true, "nobody wants me", 15);
  return doc;
}

/* Changes something small that the file had before. */
inline void changeSample(PDDoc doc, int page, const char* text) {
  // Works on documents from newSample(), where each page has a note at index 0.
  KelObj notes = KelDictGet(PDDocGetPageObjByNum(doc, page), atoms::Annots);
  KelDictPutKeyString(KelArrayGet(notes, 0), "Contents",
                      KelNewString(doc->kel, false, text, static_cast<int32_t>(strlen(text))));
}

}  // namespace tovk
