#include "printing/port/images/stored_data.h"

#include <algorithm>

#include "filters/image_filters.h"
#include "graphics/images/producer.h"
#include "graphics/resources/damage.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "tovk/pd/files.h"

namespace tovk {
namespace {

constexpr size_t mostFilters = 7;
constexpr int32_t widestFaxRow = 62000;
constexpr int32_t tiffPredictor = 2, firstPNGPredictor = 10, lastPNGPredictor = 15;

/* The valid range of a filter parameter. An invalid value would abort the job, so only checked values are
 * sent. */
struct IntegerParameter {
  BXAtom key;
  int32_t low, high;
};
constexpr IntegerParameter predictorParameters[] = {{atoms::Predictor, 1, lastPNGPredictor},
                                                    {atoms::Colors, 1, 4},
                                                    {atoms::BitsPerComponent, 1, 8},
                                                    {atoms::Columns, 1, 65535},
                                                    {atoms::EarlyChange, 0, 1}};
constexpr IntegerParameter faxParameters[] = {{atoms::K, -widestFaxRow, widestFaxRow},
                                              {atoms::Columns, 1, widestFaxRow},
                                              {atoms::Rows, 0, widestFaxRow},
                                              {atoms::DamagedRowsBeforeError, 0, widestFaxRow}};
constexpr BXAtom faxSwitches[] = {atoms::EndOfLine, atoms::EncodedByteAlign, atoms::EndOfBlock,
                                  atoms::BlackIs1};

void appendEntry(String& text, BXAtom key, std::string_view value) {
  text.append("/").append(BXAtomGetString(key)).append(" ").append(value).append(" ");
}

/* Returns the filter parameters as a PostScript dictionary, or nullopt if an integer is invalid. */
std::optional<String> parametersText(KelObj dict, std::span<const IntegerParameter> integers,
                                     std::span<const BXAtom> switches = {}) {
  String text;
  for (const IntegerParameter& parameter : integers) {
    const KelObj entry = entryOf(dict, parameter.key);
    if (isNull(entry)) continue;
    const std::optional<int32_t> value = asInteger(entry);
    if (!value || *value < parameter.low || *value > parameter.high) return std::nullopt;
    appendEntry(text, parameter.key, std::to_string(*value));
  }
  for (const BXAtom key : switches)
    if (const auto value = asBoolean(entryOf(dict, key))) appendEntry(text, key, PSBoolean(*value));
  return text.empty() ? text : "<<" + text + ">>";
}

bool printerHasPredictor(KelObj dict, int level) {
  const int32_t predictor = asInteger(entryOf(dict, atoms::Predictor)).value_or(1);
  const auto bits = static_cast<uint32_t>(asInteger(entryOf(dict, atoms::BitsPerComponent)).value_or(8));
  return std::has_single_bit(bits) &&
         (predictor <= tiffPredictor || (predictor >= firstPNGPredictor && level >= 3));
}

/* Whether a printer of LanguageLevel `level` (2 or 3) lacks the filter, or the predictor that its
 * parameter dictionary `dict` asks for. */
bool FilterMustBeDecoded(BXAtom name, KelObj dict, int level) {
  switch (name) {
    case atoms::ASCIIHexDecode:
    case atoms::ASCII85Decode:
    case atoms::RunLengthDecode:
    case atoms::DCTDecode:
    case atoms::CCITTFaxDecode: return false;
    case atoms::LZWDecode: return !printerHasPredictor(dict, level);
    case atoms::FlateDecode: return level < 3 || !printerHasPredictor(dict, level);
    default: return true;
  }
}

/* Returns the equivalent PostScript filter, or nullopt if the data must be decoded on the host. */
std::optional<PSFilter> printerFilter(KelObj name, KelObj dict, int level) {
  const KelFilterRec* standard = isName(name) ? KelStandardFilter(KelNameValue(name)) : nullptr;
  if (!standard || FilterMustBeDecoded(standard->name, dict, level)) return std::nullopt;
  std::optional<String> parameters = String();
  if (standard->name == atoms::CCITTFaxDecode)
    parameters = parametersText(dict, faxParameters, faxSwitches);
  else if (standard->name == atoms::FlateDecode || standard->name == atoms::LZWDecode)
    parameters = parametersText(dict, predictorParameters);
  if (!parameters) return std::nullopt;
  return PSFilter{standard->name, *parameters};
}

/* Returns the elements of an array. Any other non-null value counts as an array of one. */
Vector<KelObj> listOf(KelObj value) {
  Vector<KelObj> list;
  for (const KelObj element : elementsOf(value)) list.push_back(element);
  if (!isArray(value) && !isNull(value)) list.push_back(value);
  return list;
}

std::optional<PSFilterChain> printerChain(KelObj filter, KelObj parameters, int level) {
  const Vector<KelObj> names = listOf(filter), dicts = listOf(parameters);
  if (names.size() > mostFilters) return std::nullopt;
  PSFilterChain chain;
  for (size_t i = 0; i < names.size(); ++i) {
    const auto next = printerFilter(names[i], i < dicts.size() ? dicts[i] : kelNullObj, level);
    if (!next || (next->name == atoms::DCTDecode && i + 1 < names.size())) return std::nullopt;
    chain.own.push_back(*next);
  }
  return chain;
}

bool compresses(const PSFilter& filter) {
  return filter.name != atoms::ASCIIHexDecode && filter.name != atoms::ASCII85Decode &&
         filter.name != atoms::RunLengthDecode;
}

/* Returns the path of an external stream, or an empty string if it is too long or unsafe: a leading "%"
 * names a printer device, and a leading "|" runs a command. */
String externalPathOf(KelObj fileSpec) {
  char path[256] = {};
  const int32_t length = PDFileSpecGetDIPath(fileSpec, path, sizeof path);
  return length > 0 && length < std::ssize(path) - 1 && path[0] != '%' && path[0] != '|' ? String(path)
                                                                                         : String();
}

/* Checks that the JPEG data matches the image, and transcodes progressive JPEG, which printers cannot
 * decode. Returns whether the data can be sent. */
bool prepareJPEG(KelObj stream, const graphics::Image& image, StoredData& stored) {
  const auto header = DCTDecodeFilterInfo(*KelStreamGetDataStm(stream, KelStmModeDecoded));
  if (!header || (header->progressive && (stored.chain.own.size() > 1 || !stored.data))) return false;
  const bool fitsImage = std::cmp_equal(header->width, image.width()) && image.bitsPerComponent() == 8 &&
                         std::cmp_equal(header->components, image.components());
  if (!fitsImage) return false;
  stored.chain.own.back().parameters =
      header->color == DCTColor::plain ? "<</ColorTransform 0>>" : "<</ColorTransform 1>>";
  if (header->progressive) stored.data = DCTTranscodeThroughTempFile(stored.data, header->color);
  return true;
}

std::optional<StoredData> storedDataOfStream(const PrintJob& job, KelObj stream,
                                             const graphics::Image& image) {
  const KelObj file = entryOf(stream, atoms::F);
  const bool external = !isNull(file);
  const auto chain =
      printerChain(entryOf(stream, external ? atoms::FFilter : atoms::Filter),
                   entryOf(stream, external ? atoms::FDecodeParms : atoms::DecodeParms), job.out.level());
  if (!chain) return std::nullopt;
  StoredData stored{*chain};
  if (external) {
    if (job.params.externalData) stored.externalPath = externalPathOf(file);
    if (stored.externalPath.empty()) return std::nullopt;
  } else {
    if (std::none_of(chain->own.begin(), chain->own.end(), compresses)) return std::nullopt;
    stored.data = KelStreamGetDataStm(stream, KelStmModeDecrypted);
  }
  const bool isJPEG = !chain->own.empty() && chain->own.back().name == atoms::DCTDecode;
  if (isJPEG && !prepareJPEG(stream, image, stored)) return std::nullopt;
  return stored;
}

/* Returns the stream whose decoded data is exactly the image's samples, or the null object. */
KelObj streamOf(const graphics::Image& image) {
  const KelImageProducer* producer = FindImageProducer(image);
  if (!producer || producer->layout.converter || producer->layout.jpx) return kelNullObj;
  return producer->layout.object;
}

}  // namespace

std::optional<StoredData> storedDataOf(PrintJob& job, const graphics::Image& image) {
  const KelObj stream = streamOf(image);
  std::optional<StoredData> stored;
  if (job.out.level() >= 2 && !isNull(stream))
    unlessDamaged([&] { stored = storedDataOfStream(job, stream, image); });
  return stored;
}

PSFilterChain chainForSamples(const PrintJob& job, const graphics::Image& image) {
  PSFilterChain chain = compressingChain(job.out);
  const KelObj stream = streamOf(image);
  const bool suitsFax =
      image.parts.bitsPerPixel == 1 && std::max(image.width(), image.height()) <= widestFaxRow;
  if (!chain.added.empty() && suitsFax && !isNull(stream) && lastFilterOf(stream) == atoms::JBIG2Decode)
    chain.added = {faxFilter(static_cast<uint32_t>(image.width()), static_cast<uint32_t>(image.height()))};
  return chain;
}

}  // namespace tovk
