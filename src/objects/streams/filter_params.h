/* The parameter dictionary of a filter (DecodeParms). For an absent entry, the getters return their
 * argument `usual`. */
#pragma once

#include "filters/filters.h"
#include "objects/value.h"

namespace tovk {

namespace err {
/* Clients expect this code whenever a filter cannot be created, whatever the reason. */
inline constexpr BXErrorCode filterNotMade = outOfMemory;
}  // namespace err

class KelFilterParams {
 public:
  /* Anything but a dictionary counts as no parameters. */
  explicit KelFilterParams(KelObj params)
      : dict_(KelObjGetType(params) == KelTypeDict ? params : kelNullObj) {}

  KelObj get(BXAtom key) const { return KelObjIsNull(dict_) ? kelNullObj : KelDictGet(dict_, key); }
  int32_t integer(BXAtom key, int32_t usual) const {
    KelObj value = get(key);
    return KelObjIsNull(value) ? usual : KelIntegerValue(value);
  }
  bool boolean(BXAtom key, bool usual) const {
    KelObj value = get(key);
    return KelObjIsNull(value) ? usual : KelBooleanValue(value) != 0;
  }
  float real(BXAtom key, float usual) const {
    KelObj value = get(key);
    return KelObjIsNull(value) ? usual : KelFloatValue(value);
  }
  /* Reads Predictor, Columns, Colors and BitsPerComponent; raises `code` unless they are valid. */
  PredictorParams predictor(BXErrorCode code) const;

 private:
  KelObj dict_;
};

}  // namespace tovk
