#include "platform/jpx/decoder.h"

#include <openjpeg.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <exception>
#include <numeric>

#include "support/errors.h"

namespace tovk::jpx {
namespace {

constexpr int mostComponents = 64;
constexpr int64_t mostTilePixels = int64_t{1} << 28;
constexpr int64_t mostTiles = 1 << 14;     /* the codec keeps some kilobytes for each tile */
constexpr int64_t mostTileParts = 1 << 16; /* limit on tiles times components */
constexpr std::chrono::seconds longestSearch{1};

int ceilDivide(int64_t v, int64_t by) { return static_cast<int>((v + by - 1) / by); }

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
  require(number(0, 4) == 0xFF4FFF51, err::badParameter);
  const int64_t width = number(8, 4), height = number(12, 4), tileWidth = number(24, 4),
                tileHeight = number(28, 4);
  const int64_t tileX = number(32, 4), tileY = number(36, 4), components = number(40, 2);
  require(tileWidth > 0 && tileHeight > 0 && width > tileX && height > tileY, err::badParameter);
  const int64_t across = (width - tileX + tileWidth - 1) / tileWidth,
                down = (height - tileY + tileHeight - 1) / tileHeight;
  require(across <= mostTiles && down <= mostTiles && across * down <= mostTiles, err::tooComplex);
  require(components <= mostComponents && across * down * components <= mostTileParts, err::tooComplex);
}

/* Returns the position in `source` where the data ends, but at most `most`. The codec needs the true end:
 * it allocates memory for any length in the code stream that stays within that end. */
int64_t endOf(Source& source, int64_t start, int64_t most) {
  /* Whether the source has a byte at `position`. A read that raises means that the data is still arriving,
   * and counts as present. */
  auto there = [&](int64_t position) {
    uint8_t byte;
    size_t read = 1;
    ignoreErrors([&] { read = source.read(position, &byte, 1); });
    return read == 1;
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

}  // namespace

/* The bytes that complete a truncated code stream. The last packet is padded with one bits, which add no
 * detail. Empty packets follow: a zero byte each, and an EPH marker if the stream uses them. */
struct Decoder::Completion {
  int tile = 0;          /* index of the tile in which the data ends */
  int64_t packetEnd = 0; /* file position where the truncated packet ends */
  int64_t tileEnd = 0;
  bool marksHeaders = false;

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
  int64_t start, end, at = 0;
  const Completion* completion;
  std::exception_ptr failure;
  opj_stream_t* handle;

  Stream(Source& source, int64_t start, int64_t end, const Completion* completion)
      : source(source), start(start), end(end), completion(completion) {
    handle = opj_stream_create(1 << 16, OPJ_TRUE);
    require(handle != nullptr, err::outOfMemory);
    opj_stream_set_user_data(handle, this, nullptr);
    opj_stream_set_user_data_length(handle,
                                    static_cast<OPJ_UINT64>((completion ? completion->end() : end) - start));
    opj_stream_set_read_function(handle, [](void* buffer, OPJ_SIZE_T count, void* user) -> OPJ_SIZE_T {
      Stream& s = *static_cast<Stream*>(user);
      if (s.failure) return static_cast<OPJ_SIZE_T>(-1);
      try {
        const int64_t position = s.start + s.at, wanted = static_cast<int64_t>(count);
        if (s.completion && position >= s.end) {
          const int64_t more = std::min(wanted, s.completion->end() - position);
          if (more <= 0) return static_cast<OPJ_SIZE_T>(-1);
          for (int64_t i = 0; i < more; ++i)
            static_cast<uint8_t*>(buffer)[i] = s.completion->at(position + i);
          s.at += more;
          return static_cast<OPJ_SIZE_T>(more);
        }
        const int64_t most = std::min<int64_t>(wanted, s.end - position);
        const size_t read = most > 0 ? s.source.read(s.start + s.at, buffer, static_cast<size_t>(most)) : 0;
        s.at += static_cast<int64_t>(read);
        return read ? read : static_cast<OPJ_SIZE_T>(-1);
      } catch (...) {
        s.failure = std::current_exception();
        return static_cast<OPJ_SIZE_T>(-1);
      }
    });
    opj_stream_set_skip_function(handle, [](OPJ_OFF_T count, void* user) -> OPJ_OFF_T {
      Stream& s = *static_cast<Stream*>(user);
      if (count < 0 && -count > s.at) return -1;
      s.at += count;
      return count;
    });
    opj_stream_set_seek_function(handle, [](OPJ_OFF_T position, void* user) -> OPJ_BOOL {
      static_cast<Stream*>(user)->at = position;
      return position >= 0;
    });
  }
  ~Stream() { opj_stream_destroy(handle); }

  /* Raises when a call of the codec failed. */
  void check(bool succeeded) {
    if (failure) std::rethrow_exception(failure);
    require(succeeded, err::badParameter);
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
  open();

  const opj_image_t& image = *codec_->image;
  opj_codestream_info_v2_t* info = opj_get_cstr_info(codec_->codec);
  require(info != nullptr, err::outOfMemory);
  tilesWide_ = static_cast<int>(info->tw);
  tilesHigh_ = static_cast<int>(info->th);
  mixesComponents_ = info->m_default_tile_info.mct != 0;
  levels_ = 33;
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

  findColors();
  complete();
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

/* Creates the codec and has it read the main header. */
void Decoder::open() {
  codec_.reset(); /* destroyed first, since the old codec may still use the old stream */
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
  auto found = std::make_unique<Completion>();
  int64_t at = header_.codeStream + 2;
  for (int64_t marker; at < end_ && (marker = number(at, 2)) != tileStart; at += 2 + number(at + 2, 2))
    if (marker == codingStyle) found->marksHeaders = number(at + 4, 1) & 4;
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

void Decoder::complete() {
  /* If reading raises, the data is still arriving rather than truncated, so nothing is completed. */
  if (attempt([&] { completion_ = findCut(); }) || !completion_) return;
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
    const bool isSound = !attempt([&] {
      open();
      decode(completion_->tile, 1);
    });
    isSound ? low = completion_->packetEnd : high = completion_->packetEnd - 1;
  }
  completion_->packetEnd = low;
  open();
}

/* Decodes a tile into `codec_->image`. */
void Decoder::decode(int tile, int level) {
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
  const opj_image_t* image = codec_->image;

  const int highest = (1 << bits) - 1;
  for (size_t k = 0; k < n; ++k) {
    require(components[k] < std::ssize(depths_) && components[k] < static_cast<int>(image->numcomps),
            err::badParameter);
    const opj_image_comp_t& component = image->comps[components[k]];
    require(component.data != nullptr && component.w > 0 && component.h > 0, err::badParameter);
    const int depth = depths_[components[k]];
    const int64_t most = (int64_t{1} << depth) - 1,
                  offset = signed_[components[k]] ? int64_t{1} << (depth - 1) : 0;
    const bool scales = !format.indexes && most != highest;
    for (int y = 0; y < box.height(); ++y) {
      /* A component may have fewer samples than the picture has pixels. */
      const int64_t sy =
          component.h == static_cast<OPJ_UINT32>(box.height()) ? y : int64_t{y} * component.h / box.height();
      const OPJ_INT32* samples = component.data + sy * component.w;
      uint8_t* to = out.data() + static_cast<size_t>(y) * rowBytes;
      if (bits == 8 && depth == 8 && component.w == static_cast<OPJ_UINT32>(box.width())) {
        for (size_t x = 0; x < component.w; ++x) /* the codec has already clamped the samples */
          to[x * n + k] = static_cast<uint8_t>(samples[x] + offset);
        continue;
      }
      for (int x = 0; x < box.width(); ++x) {
        const int64_t sx =
            component.w == static_cast<OPJ_UINT32>(box.width()) ? x : int64_t{x} * component.w / box.width();
        int64_t value = std::clamp<int64_t>(samples[sx] + offset, 0, most);
        if (scales) value = (value * highest + most / 2) / most;
        value = std::min<int64_t>(value, highest);
        const size_t at = static_cast<size_t>(x) * n + k;
        if (bits == 8) {
          to[at] = static_cast<uint8_t>(value);
        } else if (bits == 16) {
          const uint16_t sample = static_cast<uint16_t>(value);
          std::memcpy(to + 2 * at, &sample, 2);
        } else {
          to[at * bits / 8] = static_cast<uint8_t>(to[at * bits / 8] | value << (8 - bits - at * bits % 8));
        }
      }
    }
  }
  return out;
}

}  // namespace tovk::jpx
