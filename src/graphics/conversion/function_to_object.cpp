#include "graphics/conversion/function_to_object.h"

#include "graphics/color/calculator.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/conversion/number_arrays.h"
#include "support/atoms.h"
#include "support/streams/kinds.h"
#include "tovk/pd/color.h"

namespace tovk {
namespace {

/* Writes functions as PDF objects. A subfunction that several functions share is written once. */
class FunctionWriter {
 public:
  explicit FunctionWriter(KelDoc doc) : doc_(doc) {}

  KelObj QELFunctionToKelFunction(const CQELFunction& function) {
    if (!function) return kelNullObj;
    if (const auto known = written_.find(function.get()); known != written_.end()) return known->second;
    constexpr int32_t functionTypes[] = {0, 2, 3, 4}; /* indexed by qel::Function::Type */
    const KelObj object = withEntriesOfType(*function);
    KelDictPutInt(doc_, object, atoms::FunctionType, functionTypes[function->type]);
    putPairs(object, atoms::Domain, function->domain);
    putPairs(object, atoms::Range, function->range);
    written_.emplace(function.get(), object);
    return object;
  }

  KelObj FunctionListToKel(const CQELFunctionList& functions) {
    const KelObj array = KelNewArray(doc_, false, static_cast<int32_t>(functions.size()));
    int32_t index = 0;
    for (const CQELFunction& function : functions)
      KelArrayPut(array, index++, QELFunctionToKelFunction(function));
    return array;
  }

 private:
  KelObj withEntriesOfType(const qel::Function& function) {
    switch (function.type) {
      case qel::Function::sampled:
        return SampledFunctionToKel(static_cast<const qel::SampledFunction&>(function).parts);
      case qel::Function::exponential:
        return ExponentialFunctionToKel(static_cast<const qel::ExponentialFunction&>(function).parts);
      case qel::Function::stitching:
        return StitchingFunctionToKel(static_cast<const qel::StitchingFunction&>(function).parts);
      case qel::Function::calculator:
        return CalculatorFunctionToKel(static_cast<const qel::CalculatorFunction&>(function).program);
    }
    BXRaise(err::internal);
  }

  KelObj SampledFunctionToKel(const qel::SampledFunction::Parts& parts) {
    const KelObj stream = QELBytesToKelStream(doc_, {parts.samples.data.data(), parts.samples.data.size()});
    KelDictPutIntArray(doc_, stream, atoms::Size, parts.sizes.data(),
                       static_cast<int32_t>(parts.sizes.size()));
    KelDictPutInt(doc_, stream, atoms::BitsPerSample, parts.samples.bits);
    if (parts.order == 1 || parts.order == 3) KelDictPutInt(doc_, stream, atoms::Order, parts.order);
    putPairs(stream, atoms::Encode, parts.encode);
    putPairs(stream, atoms::Decode, parts.decode);
    return stream;
  }

  KelObj ExponentialFunctionToKel(const qel::ExponentialFunction::Parts& parts) {
    const KelObj dict = KelNewDict(doc_, true, 6);
    KelDictPutFloat(doc_, dict, atoms::N, parts.exponent);
    putNumbers(dict, atoms::C0, parts.c0);
    putNumbers(dict, atoms::C1, parts.c1);
    return dict;
  }

  KelObj StitchingFunctionToKel(const qel::StitchingFunction::Parts& parts) {
    const KelObj dict = KelNewDict(doc_, true, 6);
    KelDictPut(dict, atoms::Functions, FunctionListToKel(parts.functions));
    if (parts.bounds.empty()) KelDictPut(dict, atoms::Bounds, KelNewArray(doc_, false, 0));
    putNumbers(dict, atoms::Bounds, parts.bounds);
    putPairs(dict, atoms::Encode, parts.encode);
    return dict;
  }

  KelObj CalculatorFunctionToKel(const CalcProgram& program) {
    Vector<uint8_t> text;
    const IOStm target = BXVectorWriteStmNew(text);
    WriteCalculatorProgram(program, *target);
    target->Finish();
    return QELBytesToKelStream(doc_, text);
  }

  const KelDoc doc_;
  HashMap<const qel::Function*, KelObj> written_;
};

}  // namespace

KelObj QELFunctionToKelObj(KelDoc doc, const CQELFunction& function) {
  return FunctionWriter(doc).QELFunctionToKelFunction(function);
}

KelObj FunctionListToKelValue(KelDoc doc, const CQELFunctionList& functions) {
  if (functions.empty()) return kelNullObj;
  return functions.size() == 1 ? QELFunctionToKelObj(doc, functions[0])
                               : FunctionWriter(doc).FunctionListToKel(functions);
}

}  // namespace tovk

using namespace tovk;

void QELFunctionGetKelObj(QELFunction function, KelDoc doc, KelObj* result) {
  edge([&] {
    require(result && (doc || !function));
    *result = QELFunctionToKelObj(doc, reinterpret_cast<qel::Function*>(function));
  });
}
