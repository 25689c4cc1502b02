#include "platform/jpx/decoder.h"

#include <openjpeg.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <exception>
#include <numeric>

#include "support/errors.h"
#include "support/files/error_codes.h"

namespace tovk::jpx {
namespace {

constexpr int mostComponents = 64;
constexpr int64_t mostTilePixels = int64_t{1} << 28;
constexpr std::chrono::seconds longestSearch{1};

int ceilDivide(int64_t v, int64_t by) { return static_cast<int>((v + by - 1) / by); }

/* Returns `box` in the pixels of an image that has been halved `times` times. */
Box reduced(const Box& box, int times) {
  const int64_t unit = int64_t{1} << times;
  return {ceilDivide(box.x0, unit), ceilDivide(box.y0, unit), ceilDivide(box.x1, unit),
          ceilDivide(box.y1, unit)};
}

/* Checks the sizes in the code stream's SIZ marker before the codec allocates memory for them. */
void checkSizes(Source& source, int64_t start) {
  uint8_t data[42] = {};
  for (size_t done = 0; done < sizeof data;) {
    const size_t read = source.read(start + static_cast<int64_t>(done), data + done, sizeof data - done);
    require(read > 0, err::badParameter);
    done += read;
  }
  auto number = [&](int at, int bytes) {
    int64_t v = 0;
    for (int i = 0; i < bytes; ++i) v = v << 8 | data[at + i];
    return v;
  };
  require(number(0, 4) == codeStreamStart, err::badParameter);
  const int64_t width = number(8, 4), height = number(12, 4), tileWidth = number(24, 4),
                tileHeight = number(28, 4);
  const int64_t tileX = number(32, 4), tileY = number(36, 4), components = number(40, 2);
  require(tileWidth > 0 && tileHeight > 0 && width > tileX && height > tileY, err::badParameter);
  const int64_t across = (width - tileX + tileWidth - 1) / tileWidth,
                down = (height - tileY + tileHeight - 1) / tileHeight;
  require(across <= mostTiles && down <= mostTiles && across * down <= mostTiles, err::tooComplex);
  require(components <= mostComponents && across * down * components <= mostTileParts, err::tooComplex);
}

/* Runs `read`, and returns false if it raises because the data is damaged or still arriving. Lack of memory
 * and failed reads are raised again. */
template <class F>
bool canRead(F&& read) {
  const BXErrorCode code = attempt(read);
  if (code != 0 && code != err::bytesNotReady && !isDamage(code)) BXRaise(code);
  return code == 0;
}

/* Returns the position in `source` where the data ends, but at most `most`. The codec needs the true end:
 * it allocates memory for any length in the code stream that stays within that end. */
int64_t endOf(Source& source, int64_t start, int64_t most) {
  /* Whether the source has a byte at `position`. One that is still arriving counts as present. */
  auto there = [&](int64_t position) {
    uint8_t byte;
    size_t read = 1;
    return !canRead([&] { read = source.read(position, &byte, 1); }) || read == 1;
  };
  int64_t low = start, step = 4096; /* everything before `low` is present */
  while (low + step < most && there(low + step - 1)) {
    low += step;
    step *= 2;
  }
  int64_t high = std::min(low + step, most);
  while (low < high) {
    const int64_t middle = low + (high - low) / 2;
    if (there(middle))
      low = middle + 1;
    else
      high = middle;
  }
  return low;
}

/* One decoded component of a tile. */
struct TileComponent {
  const opj_image_comp_t& decoded;
  int depth;
  bool isSigned;
};

/* Returns a component of the tile that the codec decoded into `tile`. Raises when it has no samples. */
const opj_image_comp_t& GetTileComponent(const opj_image_t& tile, int number) {
  require(number < static_cast<int>(tile.numcomps), err::badParameter);
  const opj_image_comp_t& component = tile.comps[number];
  require(component.data != nullptr && component.w > 0 && component.h > 0, err::badParameter);
  return component;
}

/* Stores sample number `index` of a row of `bits`-bit samples. The row must have been zeroed. */
void putSample(uint8_t* row, size_t index, int bits, int64_t value) {
  if (bits == 16) {
    const uint16_t sample = static_cast<uint16_t>(value);
    std::memcpy(row + 2 * index, &sample, 2);
  } else {
    row[index * bits / 8] |= static_cast<uint8_t>(value << (8 - bits - index * bits % 8));
  }
}

/* Copies a component into the samples number `channel` of the interleaved pixels `out`, which have the size
 * of `box`. A component with fewer samples than the tile has pixels is stretched. */
void GetInterleavedColorData(const TileComponent& component, size_t channel, const SampleFormat& format,
                             const Box& box, std::span<uint8_t> out) {
  const opj_image_comp_t& decoded = component.decoded;
  const size_t channels = format.components.size(), rowBytes = out.size() / box.height();
  const size_t width = box.width();
  const int64_t highestIn = (int64_t{1} << component.depth) - 1, highestOut = (1 << format.bits) - 1;
  const int64_t offset = component.isSigned ? (highestIn + 1) / 2 : 0;
  const bool scales = !format.indexes && highestIn != highestOut;
  for (int y = 0; y < box.height(); ++y) {
    const OPJ_INT32* samples = decoded.data + int64_t{y} * decoded.h / box.height() * decoded.w;
    uint8_t* row = out.data() + static_cast<size_t>(y) * rowBytes;
    if (format.bits == 8 && component.depth == 8 && decoded.w == width) {
      /* The codec has already clamped the samples. */
      for (size_t x = 0; x < width; ++x)
        row[x * channels + channel] = static_cast<uint8_t>(samples[x] + offset);
      continue;
    }
    for (size_t x = 0; x < width; ++x) {
      const size_t sourceX = decoded.w == width ? x : x * decoded.w / width;
      int64_t value = std::clamp<int64_t>(samples[sourceX] + offset, 0, highestIn);
      if (scales) value = (value * highestOut + highestIn / 2) / highestIn;
      putSample(row, x * channels + channel, format.bits, std::min(value, highestOut));
    }
  }
}

}  // namespace

/* The bytes that complete a truncated code stream. The last packet is padded with one bits, which add no
 * detail. Empty packets follow: a zero byte each, and an EPH marker if the stream uses them. */
struct Decoder::Completion {
  int tile = 0;              /* index of the tile in which the data ends */
  int64_t packetEnd = 0;     /* file position where the truncated packet ends */
  int64_t tileEnd = 0;       /* file position where that tile would have ended */
  bool marksHeaders = false; /* each packet header ends with an EPH marker */

  int64_t end() const { return tileEnd + 2; }
  uint8_t at(int64_t position) const {
    static constexpr uint8_t emptyPacket[] = {0, 0xFF, 0x92}, lastMarker[] = {0xFF, 0xD9};
    if (position < packetEnd) return 0xFF;
    if (position >= tileEnd) return lastMarker[position - tileEnd];
    return marksHeaders ? emptyPacket[(position - packetEnd) % 3] : 0;
  }
};

/* Feeds the code stream to the codec. No exception may cross the codec's stack frames. An exception from
 * the source is therefore kept in `failure`, and `check` throws it again after the codec has returned. */
struct Decoder::Stream {
  Source& source;
  int64_t start, end;           /* the positions in `source` between which the code stream lies */
  int64_t at = 0;               /* the read position, in bytes from `start` */
  const Completion* completion; /* null when the data is not truncated */
  std::exception_ptr failure;
  opj_stream_t* handle;

  Stream(Source& source, int64_t start, int64_t end, const Completion* completion)
      : source(source), start(start), end(end), completion(completion) {
    handle = opj_stream_create(1 << 16, OPJ_TRUE);
    require(handle != nullptr, err::outOfMemory);
    opj_stream_set_user_data(handle, this, nullptr);
    opj_stream_set_user_data_length(handle,
                                    static_cast<OPJ_UINT64>((completion ? completion->end() : end) - start));
    opj_stream_set_read_function(handle, JP2KCodeStreamRead);
    opj_stream_set_skip_function(handle, skip);
    opj_stream_set_seek_function(handle, JP2KCodeStreamSeek);
  }
  ~Stream() { opj_stream_destroy(handle); }

  /* Raises when a call of the codec failed. */
  void check(bool succeeded) {
    if (failure) std::rethrow_exception(failure);
    require(succeeded, err::badParameter);
  }

  /* Reads from the source and, past its end, from the completion. Returns 0 at the end of both. */
  size_t read(uint8_t* buffer, int64_t wanted) {
    const int64_t position = start + at;
    if (position < end)
      return source.read(position, buffer, static_cast<size_t>(std::min(wanted, end - position)));
    const int64_t count = completion ? std::clamp<int64_t>(completion->end() - position, 0, wanted) : 0;
    for (int64_t i = 0; i < count; ++i) buffer[i] = completion->at(position + i);
    return static_cast<size_t>(count);
  }

  /* The three functions below are the codec's callbacks; `user` is the Stream. */
  static OPJ_SIZE_T JP2KCodeStreamRead(void* buffer, OPJ_SIZE_T wanted, void* user) {
    constexpr auto noData = static_cast<OPJ_SIZE_T>(-1);
    Stream& stream = *static_cast<Stream*>(user);
    if (stream.failure) return noData;
    try {
      const size_t count = stream.read(static_cast<uint8_t*>(buffer), static_cast<int64_t>(wanted));
      stream.at += static_cast<int64_t>(count);
      return count ? count : noData;
    } catch (...) {
      stream.failure = std::current_exception();
      return noData;
    }
  }

  static OPJ_OFF_T skip(OPJ_OFF_T count, void* user) {
    Stream& stream = *static_cast<Stream*>(user);
    if (count < 0 && -count > stream.at) return -1;
    stream.at += count;
    return count;
  }

  static OPJ_BOOL JP2KCodeStreamSeek(OPJ_OFF_T position, void* user) {
    static_cast<Stream*>(user)->at = position;
    return position >= 0;
  }
};

struct Decoder::Codec {
  opj_codec_t* codec = opj_create_decompress(OPJ_CODEC_J2K);
  opj_image_t* image = nullptr;
  ~Codec() {
    if (image) opj_image_destroy(image);
    if (codec) opj_destroy_codec(codec);
  }
};

Decoder::Decoder(std::unique_ptr<Source> source, int64_t length) : source_(std::move(source)) {
  header_ = readHeader(*source_, length);
  checkSizes(*source_, header_.codeStream);
  end_ = endOf(*source_, header_.codeStream, length > 0 ? length : int64_t{1} << 40);
  InitDecoder();
  GetGeometryParams();
  findColors();
  complete();
}

/* Takes the sizes, the tile grid and the depths from the main header, and checks them against the limits. */
void Decoder::GetGeometryParams() {
  const opj_image_t& image = *codec_->image;
  opj_codestream_info_v2_t* info = opj_get_cstr_info(codec_->codec);
  require(info != nullptr, err::outOfMemory);
  tilesWide_ = static_cast<int>(info->tw);
  tilesHigh_ = static_cast<int>(info->th);
  mixesComponents_ = info->m_default_tile_info.mct != 0;
  levels_ = mostLevels;
  for (uint32_t i = 0; i < info->nbcomps; ++i)
    levels_ = std::min(levels_, static_cast<int>(info->m_default_tile_info.tccp_info[i].numresolutions));
  const int64_t x = info->tx0, y = info->ty0, width = info->tdx, height = info->tdy;
  opj_destroy_cstr_info(&info);

  require(image.numcomps >= 1 && levels_ >= 1, err::badParameter);
  require(image.x1 <= INT32_MAX && image.y1 <= INT32_MAX && width <= UINT32_MAX && height <= UINT32_MAX,
          err::tooComplex);
  image_ = {static_cast<int>(image.x0), static_cast<int>(image.y0), static_cast<int>(image.x1),
            static_cast<int>(image.y1)};
  const int64_t across = std::min<int64_t>(width, image_.width()),
                down = std::min<int64_t>(height, image_.height());
  require(across > 0 && down > 0 && across * down * image.numcomps <= mostTilePixels, err::tooComplex);
  tileX_ = static_cast<int>(x);
  tileY_ = static_cast<int>(y);
  tileWidth_ = static_cast<int>(std::min<int64_t>(width, INT32_MAX));
  tileHeight_ = static_cast<int>(std::min<int64_t>(height, INT32_MAX));
  for (uint32_t i = 0; i < image.numcomps; ++i) {
    require(image.comps[i].prec >= 1 && image.comps[i].prec <= 31, err::tooComplex);
    depths_.push_back(static_cast<int>(image.comps[i].prec));
    signed_.push_back(image.comps[i].sgnd != 0);
  }
}

Decoder::~Decoder() = default;

/* Finds the components that hold the colors and the opacity. */
void Decoder::findColors() {
  std::vector<std::pair<int, int>> ordered;
  const int count = static_cast<int>(depths_.size());
  if (header_.palette || header_.channels.empty()) {
    for (int i = 0; i < (header_.palette ? 1 : count); ++i) colors_.push_back(i);
    return;
  }
  for (const Channel& channel : header_.channels) {
    if (channel.number >= count) continue;
    if (channel.type == Channel::color && ordered.size() < depths_.size())
      ordered.emplace_back(channel.association, channel.number);
    if ((channel.type == Channel::opacity || channel.type == Channel::premultipliedOpacity) &&
        channel.association == 0) {
      opacity_ = channel.number;
      premultiplied_ = channel.type == Channel::premultipliedOpacity;
    }
  }
  std::sort(ordered.begin(), ordered.end());
  for (const auto& [association, number] : ordered) colors_.push_back(number);
  if (colors_.empty()) colors_.push_back(0);
}

void Decoder::JP2KImageReleaseCodecData() noexcept {
  codec_.reset(); /* destroyed first, since the codec may still use the stream */
  stream_.reset();
}

/* Creates the codec and has it read the main header. */
void Decoder::InitDecoder() {
  JP2KImageReleaseCodecData();
  auto undo = onFailure([&] { JP2KImageReleaseCodecData(); });
  stream_ = std::make_unique<Stream>(*source_, header_.codeStream, end_, completion_.get());
  codec_ = std::make_unique<Codec>();
  require(codec_->codec != nullptr, err::outOfMemory);
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  /* The default parameters keep the codec in strict mode, because in lenient mode it reads past truncated
   * data. Truncated data is padded by a Completion instead. */
  stream_->check(opj_setup_decoder(codec_->codec, &parameters));
  stream_->check(opj_read_header(stream_->handle, codec_->codec, &codec_->image));
}

/* Returns how to complete the data; null when it is not truncated, or cannot be repaired. */
std::unique_ptr<Decoder::Completion> Decoder::findCut() const {
  auto number = [&](int64_t position, int bytes) {
    int64_t value = 0;
    for (uint8_t byte = 0; bytes > 0; --bytes, ++position, byte = 0) {
      if (position < end_) source_->read(position, &byte, 1);
      value = value << 8 | byte;
    }
    return value;
  };
  constexpr int64_t codingStyle = 0xFF52, tileStart = 0xFF90, lastMarker = 0xFFD9;
  constexpr int64_t usesEPHMarkers = 4; /* a flag in the coding style */
  auto found = std::make_unique<Completion>();
  int64_t at = header_.codeStream + 2;
  for (int64_t marker; at < end_ && (marker = number(at, 2)) != tileStart; at += 2 + number(at + 2, 2))
    if (marker == codingStyle) found->marksHeaders = number(at + 4, 1) & usesEPHMarkers;
  while (at + 12 <= end_ && number(at, 2) == tileStart) {
    const int64_t length = number(at + 6, 4);
    if (length < 12) return {}; /* 0 means that the tile-part runs to the end: its length is unknown */
    found->tile = static_cast<int>(number(at + 4, 2));
    at += length;
  }
  /* No valid tile is much longer than its raw samples. */
  const int64_t pixels =
      std::min<int64_t>(tileWidth_, image_.width()) * std::min<int64_t>(tileHeight_, image_.height());
  const int64_t longest = pixels * std::accumulate(depths_.begin(), depths_.end(), 0) / 4 + 65536;
  if ((at < end_ && number(at, 2) == lastMarker) || at - end_ > longest) return {};
  found->tileEnd = std::max(at, end_);
  return found;
}

/* Sets `completion_` if the data is truncated, and restarts the codec with it. */
void Decoder::complete() {
  /* Data that is still arriving is not truncated, so nothing is completed. */
  if (!canRead([&] { completion_ = findCut(); }) || !completion_) return;
  /* Find the end of the truncated packet by binary search, since only the packet's header gives its
   * length. Each trial pads with 0xFF bytes up to a guessed end. If the guess is too far, the padding is
   * read as an invalid next header and decoding fails.
   *
   * A trial can take as long as decoding the image, so the search has a time limit. When the time is up,
   * the rest of the packet is zeros, which only adds some noise. */
  const auto latest = std::chrono::steady_clock::now() + longestSearch;
  int64_t low = end_, high = completion_->tileEnd;
  while (low < high && std::chrono::steady_clock::now() < latest) {
    completion_->packetEnd = low + (high - low + 1) / 2;
    const bool isSound = !unlessDamaged([&] {
      InitDecoder();
      decode(completion_->tile, 1);
    });
    if (isSound)
      low = completion_->packetEnd;
    else
      high = completion_->packetEnd - 1;
  }
  completion_->packetEnd = low;
  InitDecoder();
}

/* Decodes a tile into `codec_->image`. */
void Decoder::decode(int tile, int level) {
  if (!codec_) InitDecoder();
  stream_->check(opj_set_decoded_resolution_factor(codec_->codec, static_cast<OPJ_UINT32>(levels_ - level)));
  stream_->check(
      opj_get_decoded_tile(codec_->codec, stream_->handle, codec_->image, static_cast<OPJ_UINT32>(tile)));
}

Box Decoder::GetImageResolutionBoundingBox(int level) const {
  return reduced(image_, levels_ - std::clamp(level, 1, levels_));
}

Box Decoder::GetTileResolutionBoundingBox(int column, int row, int level) const {
  auto edge = [](int64_t start, int64_t size, int64_t index, int low, int high) {
    return static_cast<int>(std::clamp<int64_t>(start + size * index, low, high));
  };
  const Box tile{edge(tileX_, tileWidth_, column, image_.x0, image_.x1),
                 edge(tileY_, tileHeight_, row, image_.y0, image_.y1),
                 edge(tileX_, tileWidth_, column + 1, image_.x0, image_.x1),
                 edge(tileY_, tileHeight_, row + 1, image_.y0, image_.y1)};
  return reduced(tile, levels_ - std::clamp(level, 1, levels_));
}

std::vector<uint8_t> Decoder::DecodeTile(int column, int row, int level, const SampleFormat& format) {
  const std::vector<int>& components = format.components;
  const int bits = format.bits;
  require(column >= 0 && column < tilesWide_ && row >= 0 && row < tilesHigh_, err::outOfRange);
  level = std::clamp(level, 1, levels_);
  const Box box = GetTileResolutionBoundingBox(column, row, level);
  const size_t n = components.size(), rowBytes = (static_cast<size_t>(box.width()) * n * bits + 7) / 8;
  std::vector<uint8_t> out(rowBytes * box.height());
  if (out.empty()) return out;

  decode(GetTileNum(column, row), level);
  for (size_t channel = 0; channel < n; ++channel) {
    const int number = components[channel];
    require(number < std::ssize(depths_), err::badParameter);
    const opj_image_comp_t& decoded = GetTileComponent(*codec_->image, number);
    GetInterleavedColorData({decoded, depths_[number], signed_[number]}, channel, format, box, out);
  }
  return out;
}

}  // namespace tovk::jpx
