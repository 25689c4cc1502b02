/* A document of a few objects, for the tests of the readers of resources. */
#pragma once

#include <string>
#include <vector>

#include "document/pdf.h"
#include "raises.h"

namespace tovk {

inline std::string streamOf(const std::string& entries, const std::string& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

/* The objects get the numbers from 10 on. The one page, object 3, has the entries `page`. */
class ObjectsDoc : public TestDoc {
 public:
  explicit ObjectsDoc(const std::vector<std::string>& objects, const std::string& page = "",
                      const std::string& catalog = "")
      : TestDoc(numbered(objects, page, catalog)) {}

  KelDoc kel() const { return PDDocGetKelDoc(*this); }
  KelObj object(int number = 10) const { return KelDocGetObjByID(kel(), number); }
  KelObj page() const { return object(3); }

 private:
  static std::map<int, std::string> numbered(const std::vector<std::string>& objects, const std::string& page,
                                             const std::string& catalog) {
    std::map<int, std::string> all = {{1, "<</Type/Catalog/Pages 2 0 R" + catalog + ">>"},
                                      {2, "<</Type/Pages/Count 1/Kids[3 0 R]>>"},
                                      {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]" + page + ">>"}};
    for (const std::string& object : objects) all.emplace(static_cast<int>(all.size()) + 7, object);
    return all;
  }
};

/* The first object is the one that is read. */
struct RefusedObject {
  BXErrorCode error;
  std::vector<std::string> objects;
};

template <class T>
void expectRefused(std::initializer_list<RefusedObject> cases) {
  for (const RefusedObject& refused : cases) {
    SCOPED_TRACE(refused.objects[0]);
    const ObjectsDoc doc(refused.objects);
    EXPECT_RAISE(refused.error, T(doc.object()));
  }
}

}  // namespace tovk
