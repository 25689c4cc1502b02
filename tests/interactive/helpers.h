/* Small documents with annotations, and objects as short texts to compare. */
#pragma once

#include <initializer_list>
#include <string>

#include "document/pdf.h"
#include "interactive/annotations/annotation.h"
#include "objects/dictionary.h"
#include "objects/names.h"
#include "raises.h"
#include "tovk/pd.h"

namespace tovk {

using Objects = std::map<int, std::string>;

/* Adds a catalog (1), a page tree (2) and two pages (3 and 4) with the given further entries. */
inline Objects withPages(Objects objects, const std::string& firstPage = "",
                         const std::string& secondPage = "", const std::string& catalog = "") {
  // Numbers 1 to 4 are overwritten, so the objects of a test start at 5. The further entries are
  // pasted in as they are and have to be whole pairs of key and value.
  objects[1] = "<</Type/Catalog/Pages 2 0 R" + catalog + ">>";
  objects[2] = "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 612 792]>>";
  objects[3] = "<</Type/Page/Parent 2 0 R" + firstPage + ">>";
  objects[4] = "<</Type/Page/Parent 2 0 R" + secondPage + ">>";
  return objects;
}

// Entries go in before the closing brackets: note("/NM(a)") gives <</Subtype/Text/Rect[0 0 9
// 9]/NM(a)>>.
inline std::string note(const std::string& entries = "") {
  return "<</Subtype/Text/Rect[0 0 9 9]" + entries + ">>";
}

inline KelObj object(PDDoc doc, int number) { return KelDocGetObjByID(PDDocGetKelDoc(doc), number); }

/* 0 for what is not indirect. */
inline int objectNumber(KelObj obj) { return obj.indirect && !isNull(obj) ? KelObjGetID(obj) : 0; }

inline std::string stringOf(KelObj dict, BXAtom key) { return std::string(stringBytes(entryOf(dict, key))); }

/* Nearly PDF syntax, with sorted keys. References are followed; a page shows as its index. */
inline std::string show(KelObj obj) {
  std::string text;
  switch (KelObjGetType(obj)) {
    case KelTypeNull: return "null";
    case KelTypeBoolean: return KelBooleanValue(obj) ? "true" : "false";
    case KelTypeName: return "/" + std::string(atomText(KelNameValue(obj)));
    case KelTypeString: return "(" + std::string(stringBytes(obj)) + ")";
    case KelTypeStream: return "stream";
    case KelTypeArray:
      for (KelObj element : elementsOf(obj)) text += (text.empty() ? "" : " ") + show(element);
      return "[" + text + "]";
    case KelTypeDict: {
      // A page ends the descent, since its Parent would lead to the page tree and back again. No
      // other circle is cut, so a note and a popup that refer to each other cannot be shown.
      if (nameOf(obj, atoms::Type) == atoms::Page) return "page" + std::to_string(PDPageNumFromKelObj(obj));
      // The map sorts by the text of the key, so the result does not depend on the order in which
      // the dictionary lists its entries.
      std::map<std::string, std::string> entries;
      for (const KelDictItem& item : KelDictItems(obj))
        entries[show(KelNameFromKey(KelObjGetDoc(obj), item.key))] = show(item.value);
      for (const auto& [key, value] : entries) text += key + " " + value;
      return "<<" + text + ">>";
    }
    default: {
      char digits[32];
      // Integers and reals look alike here: 3 and 3.0 both give "3".
      snprintf(digits, sizeof digits, "%g", KelFloatValue(obj));
      return digits;
    }
  }
}

inline constexpr BXFixedRect fixedRect(int left, int bottom, int right, int top) {
  // Fixed numbers have 16 bits after the point, so 9 becomes 589824. The record wants top before
  // bottom, unlike the parameters.
  return {left << 16, top << 16, right << 16, bottom << 16};
}

inline std::string bytesOf(BXFile file) {
  // The end of the file gives the size. Reading starts at 0 wherever the file stood before, and
  // leaves it at its end.
  std::string bytes(static_cast<size_t>(BXFileGetEOF(file)), '\0');
  BXFileSetPos64(file, 0);
  BXFileRead(file, bytes.data(), static_cast<int32_t>(bytes.size()));
  return bytes;
}

/* Writes down the changes of annotations: "<Key" before and "Key>" after each, with "!" for an error. */
class ChangeLog {
 public:
  // The address of text_ is registered along with the procedures, so a log must stay where it is
  // and must not be copied. The destructor takes back exactly what was registered.
  ChangeLog() { forBoth(BWExtensionMgrRegisterNotification); }
  ~ChangeLog() { forBoth(BWExtensionMgrUnregisterNotification); }
  // The text is emptied as it is taken, so each call tells only of the changes since the last one.
  std::string take() { return std::exchange(text_, ""); }

 private:
  // A change of Open reads "<Open Open> ". One that happens inside another stands between its
  // halves, as in "<Open <T T> Open> ".
  static void will(PDAnnot, BXAtom key, void* text) {
    static_cast<std::string*>(text)->append("<").append(atomText(key)).append(" ");
  }
  static void did(PDAnnot, BXAtom key, BXErrorCode error, void* text) {
    static_cast<std::string*>(text)->append(atomText(key)).append(error ? "!> " : "> ");
  }
  // Both calls go through here, so that registering and unregistering cannot differ in their
  // arguments.
  template <class F>
  void forBoth(F function) {
    function(kBXNotifyAnnotWillChange, nullptr, reinterpret_cast<BXProcedure>(will), &text_);
    function(kBXNotifyAnnotDidChange, nullptr, reinterpret_cast<BXProcedure>(did), &text_);
  }
  std::string text_;
};

}  // namespace tovk
