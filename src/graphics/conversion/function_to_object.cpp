/*
 * Turns a tree of graphics-layer functions into PDF function objects. A FunctionWriter picks the
 * creator by the function's type; the creator makes a dictionary or stream with the common entries
 * and then adds those of its own type. Stitching functions recurse through the same writer, so
 * their subfunctions are looked up in, and added to, one map of finished objects. The map lasts as
 * long as its writer, so separate calls from outside write the same function again.
 */
#include "graphics/conversion/function_to_object.h"

#include "graphics/color/calculator.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/conversion/number_arrays.h"
#include "objects/entries.h"
#include "support/atoms.h"
#include "support/streams/kinds.h"
#include "tovk/pd/color.h"

namespace tovk {
namespace {

/* Puts the entries that all function types have into the dictionary or stream `object`, and returns it. */
KelObj withCommonEntries(KelObj object, const qel::Function& function) {
  // PDF defines no function type 1, so the enum value cannot be written as it is: index 1 gives 2,
  // and index 3 gives 4. The table has to follow the order of the enum.
  constexpr int32_t functionTypes[] = {0, 2, 3, 4}; /* indexed by qel::Function::Type */
  putInteger(object, atoms::FunctionType, functionTypes[function.type]);
  putPairs(object, atoms::Domain, function.domain);
  // A function with an empty range gets no Range entry. PDF demands one only for sampled and
  // calculator functions.
  putPairs(object, atoms::Range, function.range);
  return object;
}

KelObj KelFunctionCreateDictionary(KelDoc doc, const qel::Function& function) {
  return withCommonEntries(KelNewDict(doc, true, 6), function);
}

KelObj KelFunctionCreateStream(KelDoc doc, const qel::Function& function, std::span<const uint8_t> data) {
  // The default arguments pass no filters, so samples and calculator programs are handed over as
  // plain bytes.
  return withCommonEntries(QELBytesToKelStream(doc, data), function);
}

KelObj KelFunctionCreateSampled(KelDoc doc, const qel::SampledFunction& function) {
  // The names bind by position and have to keep the order in which the parts are declared.
  const auto& [order, encode, decode, sizes, samples] = function.parts;
  const KelObj stream = KelFunctionCreateStream(doc, function, {samples.data.data(), samples.data.size()});
  KelDictPutIntArray(doc, stream, atoms::Size, sizes.data(), static_cast<int32_t>(sizes.size()));
  putInteger(stream, atoms::BitsPerSample, samples.bits);
  // PDF knows only linear (1) and cubic (3) interpolation here. For another order the entry is
  // left out, and a reader assumes 1.
  if (order == 1 || order == 3) putInteger(stream, atoms::Order, order);
  putPairs(stream, atoms::Encode, encode);
  putPairs(stream, atoms::Decode, decode);
  return stream;
}

KelObj KelFunctionCreateExponential(KelDoc doc, const qel::InterpolationFunction& function) {
  const KelObj dict = KelFunctionCreateDictionary(doc, function);
  KelDictPutFloat(doc, dict, atoms::N, function.parts.exponent);
  // An empty C0 or C1 is left out; a reader then takes PDF's defaults, 0.0 and 1.0.
  putNumbers(dict, atoms::C0, function.parts.c0);
  putNumbers(dict, atoms::C1, function.parts.c1);
  return dict;
}

/* `subfunctions` is the array of the subfunctions' objects. */
KelObj KelFunctionCreateStitching(KelDoc doc, const qel::StitchingFunction& function, KelObj subfunctions) {
  const KelObj dict = KelFunctionCreateDictionary(doc, function);
  KelDictPut(dict, atoms::Functions, subfunctions);
  // Bounds is required even when there is nothing to list, but putNumbers skips an empty list. A
  // function with k subfunctions has k - 1 bounds: three need two, and a single one needs this
  // empty array.
  if (function.parts.bounds.empty()) KelDictPut(dict, atoms::Bounds, KelNewArray(doc, false, 0));
  putNumbers(dict, atoms::Bounds, function.parts.bounds);
  putPairs(dict, atoms::Encode, function.parts.encode);
  return dict;
}

KelObj KelFunctionCreateCalculator(KelDoc doc, const qel::PostScriptCalculatorFunction& function) {
  Vector<uint8_t> text;
  const IOStm target = BXVectorWriteStmNew(text);
  WriteCalculatorProgram(function.program, *target);
  // The stream is finished before `text` is read, so that the vector holds the complete program.
  target->Finish();
  return KelFunctionCreateStream(doc, function, text);
}

/* Writes functions as PDF objects. A subfunction that several functions share is written once. */
class FunctionWriter {
 public:
  explicit FunctionWriter(KelDoc doc) : doc_(doc) {}

  KelObj QELFunctionToKelFunction(const CQELFunction& function) {
    if (!function) return kelNullObj;
    if (const auto known = written_.find(function.get()); known != written_.end()) return known->second;
    const KelObj object = write(*function);
    // For a stitching function, `write` has already come back here for the subfunctions, so their
    // entries precede this one.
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
  KelObj StitchingFunctionToKel(const qel::StitchingFunction& function) {
    return KelFunctionCreateStitching(doc_, function, FunctionListToKel(function.parts.functions));
  }

  // The casts are unchecked and rely on `type` naming the real class. A new type needs a case here
  // and an element in functionTypes.
  KelObj write(const qel::Function& function) {
    switch (function.type) {
      case qel::Function::sampled:
        return KelFunctionCreateSampled(doc_, static_cast<const qel::SampledFunction&>(function));
      case qel::Function::exponential:
        return KelFunctionCreateExponential(doc_, static_cast<const qel::InterpolationFunction&>(function));
      case qel::Function::stitching:
        return StitchingFunctionToKel(static_cast<const qel::StitchingFunction&>(function));
      case qel::Function::calculator:
        return KelFunctionCreateCalculator(doc_,
                                           static_cast<const qel::PostScriptCalculatorFunction&>(function));
    }
    BXRaise(err::internal);
  }

  const KelDoc doc_;
  // Keyed by address, so equal functions at different addresses become separate objects. The keys
  // own nothing: the functions have to outlive the writer.
  HashMap<const qel::Function*, KelObj> written_;
};

}  // namespace

KelObj QELFunctionToKelObj(KelDoc doc, const CQELFunction& function) {
  return FunctionWriter(doc).QELFunctionToKelFunction(function);
}

KelObj FunctionListToKelValue(KelDoc doc, const CQELFunctionList& functions) {
  if (functions.empty()) return kelNullObj;
  // One writer serves the whole list. Three stitching functions over one common subfunction thus
  // give four function objects, not six.
  return functions.size() == 1 ? QELFunctionToKelObj(doc, functions[0])
                               : FunctionWriter(doc).FunctionListToKel(functions);
}

}  // namespace tovk

using namespace tovk;

void QELFunctionGetKelObj(QELFunction function, KelDoc doc, KelObj* result) {
  edge([&] {
    // A null `doc` is accepted only with a null function, which yields the null object before
    // `doc` is used.
    require(result && (doc || !function));
    *result = QELFunctionToKelObj(doc, reinterpret_cast<qel::Function*>(function));
  });
}
