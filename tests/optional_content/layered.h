/* What the tests of layers share: a document with the groups a, b and c, and short ways to look at it. */
#pragma once

#include "document/pdf.h"
#include "document/text_strings.h"
#include "objects/type_tests.h"
#include "optional_content/contexts/visibility.h"
#include "optional_content/error_codes.h"
#include "optional_content/lists.h"
#include "raises.h"
#include "save/save_test.h"
#include "tovk/notifications.h"
#include "tovk/pdoc.h"

namespace tovk {

using Objects = std::map<int, std::string>;

inline std::string repeated(const std::string& text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

/* Replaces @a, @b and @c by references to the three groups. */
inline std::string withGroups(std::string text) {
  for (size_t at; (at = text.find('@')) != std::string::npos;)
    text.replace(at, 2, " " + std::to_string(10 + text[at + 1] - 'a') + " 0 R ");
  return text;
}

/* The page is object 3, the groups are 10 to 12. `objects` adds others, or replaces these. */
inline Objects layeredObjects(const std::string& properties, Objects objects = {}) {
  objects.emplace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[@a@b@c]" + properties + ">>>>");
  objects.emplace(2, "<</Type/Pages/Kids[3 0 R]/Count 1>>");
  objects.emplace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]>>");
  for (int i = 0; i < 3; ++i)
    objects.emplace(10 + i, std::string("<</Type/OCG/Name(") + char('a' + i) + ")>>");
  for (auto& [number, body] : objects) body = withGroups(body);
  return objects;
}

class LayeredDoc : public TestDoc {
 public:
  explicit LayeredDoc(const std::string& properties = "/D<<>>", const Objects& objects = {})
      : TestDoc(layeredObjects(properties, objects)) {}

  KelObj object(int number) const { return KelDocGetObjByID(PDDocGetKelDoc(*this), number); }
  PDOCG group(char name) const { return PDOCGGetFromKelObj(object(10 + name - 'a')); }
  PDOCMD membership(int number) const { return PDOCMDGetFromKelObj(object(number)); }
  KelObj properties() const { return entryOf(catalog(), atoms::OCProperties); }
  PDOCConfig config(int index) const {
    std::vector<PDOCConfig> all;
    auto collect = [](PDOCConfig config, void* data) -> BXBool {
      static_cast<std::vector<PDOCConfig>*>(data)->push_back(config);
      return true;
    };
    PDDocEnumOCConfigs(*this, collect, &all);
    return all.at(index);
  }

  /* A new context in which exactly the named groups are ON. */
  OCContextHolder context(std::string_view on) const {
    OCContextHolder made(PDOCContextNewWithInitialState(*this));
    for (char name : {'a', 'b', 'c'}) PDOCGSetCurrentState(group(name), made.get(), on.find(name) != on.npos);
    return made;
  }
};

inline std::string utf8(BXText owned) {
  const TextHolder text(owned);
  return Owned<char>(static_cast<char*>(BXTextGetUnicodeCopy(owned, kBXTextUTF8))).get();
}

inline TextHolder textOf(const char* text) { return TextHolder(BXTextFromUnicode(text, kBXTextUTF8)); }

/* The names of a list of groups, which is freed. */
inline std::string names(PDOCG* list) {
  const Owned<PDOCG> owned(list);
  std::string all;
  for (PDOCG group : itemsOf<PDOCG>(list)) all += utf8(PDOCGGetName(group));
  return all;
}

inline std::string groupsOn(PDOCContext context) {
  const Owned<PDOCG> groups(PDDocGetOCGs(PDOCContextGetPDDoc(context)));
  std::string on;
  for (PDOCG group : itemsOf<PDOCG>(groups.get())) {
    if (PDOCGGetCurrentState(group, context)) on += utf8(PDOCGGetName(group));
  }
  return on;
}

/* Nested arrays in short: a group is its name, a label stands in parentheses, null is a dash. */
inline std::string outline(KelObj obj) {
  if (isString(obj)) return "(" + std::string(stringBytes(obj)) + ")";
  if (isName(obj)) return "/" + std::string(atomText(KelNameValue(obj))) + " ";
  if (isDict(obj)) return std::string(stringBytes(entryOf(obj, atoms::Name)));
  if (!isArray(obj)) return "-";
  std::string text = "[";
  for (KelObj element : elementsOf(obj)) text += outline(element);
  return text + "]";
}

/* Writes down the notifications about optional content: "<kind" before a change and "kind>" after it, with
 * "!" for an error. Kinds of contexts begin with "c". */
class ChangeLog {
 public:
  ChangeLog() { subscribe(BWExtensionMgrRegisterNotification); }
  ~ChangeLog() { subscribe(BWExtensionMgrUnregisterNotification); }
  std::string take() { return std::exchange(text_, ""); }

 private:
  template <class Subject, class Kind>
  static void will(Subject, Kind kind, void*, ChangeLog* log) {
    log->text_ += (std::is_same_v<Subject, PDDoc> ? "<" : "<c") + std::to_string(kind);
  }
  template <class Subject, class Kind>
  static void did(Subject, Kind kind, void*, BXErrorCode error, ChangeLog* log) {
    log->text_ += (error ? "!" : " ") + std::to_string(kind) + ">";
  }
  template <class Subscribe>
  void subscribe(Subscribe change) {
    auto one = [&](int32_t event, auto* procedure) {
      change(event, nullptr, reinterpret_cast<BXProcedure>(procedure), this);
    };
    one(kBXNotifyDocWillChangeOC, &will<PDDoc, PDOCChange>);
    one(kBXNotifyDocDidChangeOC, &did<PDDoc, PDOCChange>);
    one(kBXNotifyOCContextWillChange, &will<PDOCContext, PDOCContextChange>);
    one(kBXNotifyOCContextDidChange, &did<PDOCContext, PDOCContextChange>);
  }

  std::string text_;
};

/* Makes the document refuse every operation, as a permission handler of its own would. */
inline void forbidEverything(PDDoc doc) {
  static const PDPermHandlerRec refusing = {
      sizeof refusing, nullptr,
      [](PDDoc, int32_t, int32_t, const void*) -> int32_t { return kPDPermDenied; }};
  doc->permissions.handlers.push_back(&refusing);
}

}  // namespace tovk
