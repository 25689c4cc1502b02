#include "graphics/color/function.h"

#include <algorithm>

#include "document/preferences.h"
#include "graphics/color/calculator.h"
#include "graphics/color/color_state.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/resources/damage.h"
#include "objects/accessors.h"
#include "objects/type_tests.h"
#include "platform/graphics/limits.h"

namespace tovk {
namespace {

using Intervals = std::vector<qel::Interval>;
constexpr qel::Interval unit = {0, 1};

enum FunctionType { sampledType = 0, exponentialType = 2, stitchingType = 3, calculatorType = 4 };

void requireFunction(bool condition) { require(condition, err::invalidFunction); }

bool isUnit(const Intervals& intervals) { return intervals.size() == 1 && intervals[0] == unit; }

Intervals firstPairs(size_t count, KelObj array) {
  Intervals pairs(count);
  int32_t index = 0;
  for (qel::Interval& pair : pairs) {
    pair.low = KelFloatValue(KelArrayGet(array, index++));
    pair.high = KelFloatValue(KelArrayGet(array, index++));
  }
  return pairs;
}

/* Reads a Domain or Range array. */
Intervals readLimits(KelObj array) {
  const int32_t length = KelArrayLength(array);
  requireFunction(length >= 2 && length <= 2 * qel::mostComponents);
  expect(length % 2 == 0, err::invalidFunction);
  Intervals pairs = firstPairs(length / 2, array);
  for (qel::Interval& pair : pairs)
    if (!expect(pair.low <= pair.high, err::invalidFunction)) std::swap(pair.low, pair.high);
  return pairs;
}

/* Reads an Encode or Decode array of `count` pairs. Surplus pairs are ignored; with too few the result is
 * empty, which selects the default. */
Intervals readMapping(size_t count, KelObj array) {
  const size_t length = static_cast<size_t>(KelArrayLength(array));
  expect(length == 2 * count, err::invalidFunction);
  return length >= 2 * count ? firstPairs(count, array) : Intervals();
}

std::vector<float> readNumbers(KelObj array) {
  std::vector<float> numbers(KelArrayLength(array));
  KelArrayGetFloatsExact(static_cast<int32_t>(numbers.size()), numbers.data(), array);
  return numbers;
}

/* Returns the FunctionType entry. */
FunctionType KelFunctionGetKind(KelObj object) {
  const int32_t type = KelIntegerValue(KelDictGet(object, atoms::FunctionType));
  requireFunction(type == sampledType || (type >= exponentialType && type <= calculatorType));
  return static_cast<FunctionType>(type);
}

/* A missing or damaged Domain is reported, and replaced by one input from 0 to 1. */
Intervals KelFunctionReadDomain(KelObj object) {
  Intervals domain = {unit};
  optionally([&] { domain = readLimits(KelDictGet(object, atoms::Domain)); });
  return domain;
}

/* Empty when there is no Range entry. */
Intervals KelFunctionReadRange(KelObj object) {
  const KelObj range = KelDictGet(object, atoms::Range);
  return isNull(range) ? Intervals() : readLimits(range);
}

/* Domain and Range, the entries common to all function types. */
struct Signature {
  Intervals domain, range;
};

/* ---- Exponential interpolation functions ---- */

/* Reads N. A fractional power of a negative input is undefined, which is reported. */
float KelFunctionGetExponent(KelObj dict, qel::Interval domain) {
  const std::optional<double> given = asNumber(KelDictGet(dict, atoms::N));
  const float exponent = expect(given.has_value(), err::expectedNumber) ? static_cast<float>(*given) : 1;
  expect(exponent == std::trunc(exponent) || domain.low >= 0, err::invalidFunction);
  return exponent;
}

/* Reads C0 or C1; empty when the entry is missing. */
std::vector<float> readEndValues(KelObj dict, BXAtom key) {
  const KelObj array = KelDictGet(dict, key);
  if (isNull(array)) return {};
  requireFunction(lengthOf(array) >= 1 && lengthOf(array) <= qel::mostComponents);
  return readNumbers(array);
}

CQELFunction readExponential(KelObj dict, const Signature& signature) {
  requireFunction(signature.domain.size() == 1);
  const float exponent = KelFunctionGetExponent(dict, signature.domain[0]);
  std::vector<float> c0 = readEndValues(dict, atoms::C0), c1 = readEndValues(dict, atoms::C1);
  const size_t c0Size = std::max<size_t>(c0.size(), 1), c1Size = std::max<size_t>(c1.size(), 1);
  const size_t outputs = signature.range.empty() ? std::max(c0Size, c1Size) : signature.range.size();
  expect(c0Size == outputs && c1Size == outputs, err::invalidFunction);
  c0.resize(outputs, 0);
  c1.resize(outputs, 1);
  return QELNewInterpFunction(signature.domain[0], signature.range, {c0, c1, exponent});
}

/* ---- Stitching functions ---- */

/* Reads the Bounds of a stitching function, clamping each value so that they ascend within the domain. */
std::vector<float> KelFunctionReadBounds(KelObj array, size_t count, qel::Interval domain) {
  if (count == 0 && !expect(isArray(array), err::expectedArray)) return {};
  requireFunction(static_cast<size_t>(KelArrayLength(array)) >= count);
  std::vector<float> bounds = readNumbers(array);
  expect(bounds.size() == count, err::invalidFunction);
  bounds.resize(count);
  bool ascends = true;
  float lowest = domain.low;
  for (float& bound : bounds) {
    ascends = ascends && bound >= lowest && bound <= domain.high;
    bound = std::clamp(bound, lowest, domain.high);
    lowest = bound;
  }
  expect(ascends, err::invalidFunction);
  return bounds;
}

/* Reads Functions: an array of subfunctions, or a single one. */
CQELFunctionList KelFunctionReadFunctions(KelObj dict) {
  CQELFunctionList functions;
  /* Total size of the subfunctions. Limiting it bounds memory, and the time to traverse shared
   * subfunctions. */
  size_t size = 0;
  const auto add = [&](KelObj function) {
    functions.push_back(Resource<Function>(function)->function);
    size += functions.back()->size();
    requireFunction(size <= qel::limits::functionSamples);
  };
  const KelObj entry = KelDictGet(dict, atoms::Functions);
  if (isDictOrStream(entry)) add(entry);
  for (KelObj function : elementsOf(entry)) add(function);
  requireFunction(!functions.empty());
  return functions;
}

/* Reads Encode, a pair for each of `count` subfunctions. After damage, each pair is 0 and 1. */
Intervals KelFunctionReadStitchEncode(KelObj dict, size_t count) {
  Intervals encode;
  optionally([&] { encode = readMapping(count, KelDictGet(dict, atoms::Encode)); });
  encode.resize(count, unit);
  return encode;
}

CQELFunction readStitching(KelObj dict, const Signature& signature) {
  requireFunction(signature.domain.size() == 1);
  qel::StitchingFunction::Parts parts;
  parts.functions = KelFunctionReadFunctions(dict);
  const size_t count = parts.functions.size();
  parts.bounds = KelFunctionReadBounds(KelDictGet(dict, atoms::Bounds), count - 1, signature.domain[0]);
  parts.encode = KelFunctionReadStitchEncode(dict, count);
  return QELNewStitchFunction(signature.domain[0], signature.range, std::move(parts));
}

/* ---- Sampled functions ---- */

int KelFunctionGetBitsPerSample(KelObj stream) {
  const int bits = KelIntegerValuePositive(KelDictGet(stream, atoms::BitsPerSample));
  requireFunction(isSampleWidth(bits, 32));
  return bits;
}

/* Reads Size: the number of samples along each of the `inputs`. */
std::vector<int> KelFunctionReadSize(KelObj stream, size_t inputs) {
  const KelObj size = KelDictGet(stream, atoms::Size);
  std::vector<int> sizes;
  if (isInteger(size)) sizes.push_back(KelIntegerValuePositive(size));
  for (KelObj element : elementsOf(size)) sizes.push_back(KelIntegerValuePositive(element));
  requireFunction(sizes.size() >= inputs);
  expect(sizes.size() == inputs, err::invalidFunction);
  sizes.resize(inputs);
  return sizes;
}

/* Reads Encode, a pair for each input. Empty without the entry: each input then spans all its samples. */
Intervals KelFunctionReadSampleEncode(KelObj stream, size_t inputs) {
  const KelObj encode = KelDictGet(stream, atoms::Encode);
  return isNull(encode) ? Intervals() : readMapping(inputs, encode);
}

/* Reads Decode, a pair for each output. Empty without the entry: Range is then used in its place. */
Intervals KelFunctionReadDecode(KelObj stream, size_t outputs) {
  const KelObj decode = KelDictGet(stream, atoms::Decode);
  return isNull(decode) ? Intervals() : readMapping(outputs, decode);
}

/* Reads Order: 1 for linear interpolation, the default, or 3 for cubic. */
int KelFunctionGetOrder(KelObj stream) {
  const KelObj entry = KelDictGet(stream, atoms::Order);
  const int order = isNull(entry) ? 1 : KelIntegerValuePositive(entry);
  return expect(order == 1 || order == 3, err::invalidFunction) ? order : 1;
}

/* Returns the number of values in the table: one for each output at each point of the grid. */
uint64_t KelFunctionGetSampleCount(const std::vector<int>& sizes, size_t outputs) {
  uint64_t samples = outputs;
  for (int size : sizes) {
    samples *= static_cast<uint64_t>(size);
    requireFunction(samples <= qel::limits::functionSamples);
  }
  return samples;
}

/* Returns `size` bytes of samples. If more than half of them are present, the rest is reported and zero. */
CTAVSharedBuff KelFunctionGetData(KelObj stream, uint64_t size) {
  const Vector<uint8_t> data = ReadDecodedData(stream, size);
  requireFunction(2 * data.size() > size);
  expect(data.size() == size, err::invalidFunction);
  return sharedCopy(data, size);
}

CQELFunction readSampled(KelObj stream, const Signature& signature) {
  requireFunction(!signature.range.empty());
  qel::SampledFunction::Parts parts;
  const int bits = KelFunctionGetBitsPerSample(stream);
  parts.sizes = KelFunctionReadSize(stream, signature.domain.size());
  parts.encode = KelFunctionReadSampleEncode(stream, signature.domain.size());
  parts.decode = KelFunctionReadDecode(stream, signature.range.size());
  parts.order = KelFunctionGetOrder(stream);
  const uint64_t samples = KelFunctionGetSampleCount(parts.sizes, signature.range.size());
  parts.samples = {KelFunctionGetData(stream, (samples * bits + 7) / 8), bits};
  return QELNewSampledFunction(signature.domain, signature.range, std::move(parts));
}

/* ---- All types ---- */

CQELFunction KelFunctionToQELFunction(KelObj object) {
  const FunctionType type = KelFunctionGetKind(object);
  const Signature signature = {KelFunctionReadDomain(object), KelFunctionReadRange(object)};
  if (type == sampledType) return readSampled(object, signature);
  if (type == exponentialType) return readExponential(object, signature);
  if (type == stitchingType) return readStitching(object, signature);
  requireFunction(!signature.range.empty());
  return QELNewPCFunction(signature.domain, signature.range, KelCalculatorFunctionReadProgram(object));
}

/* Whether this is the identity written as a sampled function: two 1-bit samples, 0 and 1. */
bool isSampledIdentity(const qel::Function& function) {
  if (function.type != qel::Function::sampled || !isUnit(function.domain) || !isUnit(function.range))
    return false;
  const auto& parts = static_cast<const qel::SampledFunction&>(function).parts;
  return parts.samples.bits == 1 && parts.encode.empty() && parts.decode.empty() && parts.sizes[0] == 2 &&
         parts.samples.data.data()[0] == 0x40;
}

/* Returns `factor` times x to the power of `exponent`, for x from 0 to 1. */
CQELFunction powerFunction(float factor, float exponent) {
  return QELNewInterpFunction(unit, {unit}, {{0}, {factor}, exponent});
}

}  // namespace

bool isSampleWidth(int bits, int most) {
  constexpr int widths[] = {1, 2, 4, 8, 12, 16, 24, 32};
  return bits <= most && std::count(std::begin(widths), std::end(widths), bits) != 0;
}

Intervals ReadRangePairs(int count, KelObj array, bool checkOrder) {
  if (KelArrayLength(array) != 2 * count) return {};
  Intervals pairs = firstPairs(count, array);
  const auto descends = [](qel::Interval pair) { return pair.high < pair.low; };
  return checkOrder && std::any_of(pairs.begin(), pairs.end(), descends) ? Intervals() : pairs;
}

bool IsIdentityFunction(const qel::Function& function) {
  return function.type == qel::Function::exponential && isUnit(function.domain) &&
         (function.range.empty() || isUnit(function.range)) &&
         static_cast<const qel::InterpolationFunction&>(function).parts ==
             qel::InterpolationFunction::Parts{{0}, {1}, 1};
}

Function::Function(CQELFunction made, BXAtom name) : function(std::move(made)), name(name) {
  requireFunction(static_cast<bool>(function));
  SetContainer(function.get());
}

size_t Function::memorySize() const {
  if (function->type != qel::Function::sampled) return typicalSize + function->size() * sizeof(double);
  const qel::Samples& samples = static_cast<const qel::SampledFunction&>(*function).parts.samples;
  return typicalSize + samples.data.size() + samples.data.size() * 8 / samples.bits * sizeof(float);
}

Resource<Function> FunctionResCreate(KelObj object) {
  if (isName(object)) {
    const BXAtom name = KelNameValue(object);
    const bool identity = name == atoms::Identity || name == atoms::Default;
    return makeResource<Function>(identity ? powerFunction(1, 1) : PDGetNamedFunction(name), name);
  }
  const CQELFunction function = KelFunctionToQELFunction(object);
  const bool identity = function && (IsIdentityFunction(*function) || isSampledIdentity(*function));
  return makeResource<Function>(function, identity ? atoms::Identity : BXAtomNull);
}

Resource<Function> readTransferFunction(KelObj object) {
  const Resource<Function> resource(object);
  const qel::Function& function = *resource->function;
  requireFunction(function.GetDimIn() == 1 && function.GetDimOut() == 1);
  /* The range may be empty, because exponential and stitching functions need no Range entry. */
  expect(isUnit(function.domain) && (function.range.empty() || isUnit(function.range)), err::invalidFunction);
  return resource;
}

CQELFunction zeroFunction() {
  CQELFunction& function = colorState().zeroFunction;
  if (!function) function = powerFunction(0, 1);
  return function;
}

CQELFunction gammaFunction() {
  const float gamma = PDPrefGetBlendingGamma();
  return gamma == 1 ? CQELFunction() : powerFunction(1, gamma);
}

void PDRemoveCachedResource(uintptr_t, KelObj object, BXAtom kind) {
  edge([&] { CachedResRemove(CacheKeyInit(object, kind)); });
}

}  // namespace tovk

using namespace tovk;

void PDApplyFunction(KelObj function, const float* inputs, float* outputs) {
  edge([&] {
    require(inputs && outputs);
    Resource<Function>(function)->function->ApplyFunction(inputs, outputs);
  });
}
