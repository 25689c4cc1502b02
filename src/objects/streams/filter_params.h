/* The parameters of a filter, as the openers of filters read them. What is absent keeps its usual value. */
#pragma once

#include "filters/filters.h"
#include "objects/value.h"

namespace tovk {

namespace err {
/* A filter that cannot be made, whatever the reason, has always been reported with this code. */
inline constexpr BXErrorCode filterNotMade = outOfMemory;
}  // namespace err

class KelFilterParams {
 public:
  /* Whatever is no dictionary has no parameters. */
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
  /* Raises `code` unless they are sound. */
  PredictorParams predictor(BXErrorCode code) const;

 private:
  KelObj dict_;
};

}  // namespace tovk
