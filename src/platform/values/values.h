/* Value objects: a small typed tree of data for a port. It describes what is being drawn (the document,
 * the page, optional content groups) or the filters of image data. Values are shared, not copied. A port
 * may ignore them all. */
#pragma once

#include <string>
#include <vector>

#include "platform/tav/error.h"

namespace tovk {

class VYSObject : public TAVObject {};
using CVYSObject = TAVRef<VYSObject>;

struct VYSNumber : VYSObject {
  explicit VYSNumber(double value) : value(value) {}
  const double value;
};

inline CVYSObject NewVYSNumber(double value) { return TAVMake<VYSNumber>(value); }

struct VYSString : VYSObject {
  explicit VYSString(std::string value) : value(std::move(value)) {}
  const std::string value;
};

struct VYSBinData : VYSObject {
  VYSBinData(std::string typeName, std::string_view data)
      : typeName(std::move(typeName)), bytes(data.begin(), data.end()) {}
  const std::string typeName;
  const std::vector<uint8_t> bytes;
};

struct VYSArray : VYSObject {
  std::vector<CVYSObject> items;
};

struct VYSDict : VYSObject {
  void Put(CTAVStringAtom key, CVYSObject value);
  CVYSObject Get(const CTAVStringAtom& key) const; /* null when the key is absent */

  std::vector<std::pair<CTAVStringAtom, CVYSObject>> entries;
};

/* Cast a value to an array or a dictionary. For another type they return null, and latch an error unless
 * `quiet`. */
TAVRef<VYSArray> IsVYSArray(const CVYSObject& value, bool quiet = false);
TAVRef<VYSDict> IsVYSDict(const CVYSObject& value, bool quiet = false);

}  // namespace tovk
