/* Parses and validates OPI dictionaries, for the job's OPI comments. */
#pragma once

#include <deque>

#include "support/memory.h"
#include "tovk/pd/opi.h"

namespace tovk {

/* Owns a PDOPIInfo and all the data it points to. */
class OPIInfo : NotCopied {
 public:
  /* `opi` is the OPI entry of an image or form. Raises when it has no version that is known, or when a value
   * has the wrong type, length or range. */
  explicit OPIInfo(KelObj opi);

  const PDOPIInfo& get() const { return info_; }

 private:
  void PDOPI13Parse(KelObj dict);
  void PDOPI20Parse(KelObj dict);
  void PDOPITagsParse(KelObj array, bool allowStringArrays);
  void PDOPIInksParse(KelObj inks);
  void readGrayMap(KelObj array);
  PDFileSpec readFile(KelObj dict);
  const char* keep(std::string_view text);
  const char* keepString(KelObj string);
  void addTag(int32_t number, Vector<const char*> texts);

  PDOPIInfo info_ = {};
  PDOPI13Info v13_ = {};
  PDOPI20Info v20_ = {};
  std::deque<String, Allocator<String>> texts_;
  Vector<Vector<const char*>> tagTexts_;
  Vector<PDOPITag> tags_;
  Vector<PDOPIInk> inks_;
  Vector<uint16_t> grayMap_;
};

}  // namespace tovk
