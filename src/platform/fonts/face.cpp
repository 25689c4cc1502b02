#include "platform/fonts/face.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <utility>

#include FT_ADVANCES_H
#include FT_CID_H
#include FT_MODULE_H
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

namespace tovk::gv {
namespace {

constexpr FT_ULong largestTable = 1 << 24;

FT_MemoryRec_ memory = {
    nullptr, [](FT_Memory, long size) { return std::malloc(static_cast<size_t>(size)); },
    [](FT_Memory, void* block) { std::free(block); },
    [](FT_Memory, long, long size, void* block) { return std::realloc(block, static_cast<size_t>(size)); }};

/* Returns the thread's FreeType library object, which is freed when the thread has ended and the last face
 * opened with it is closed. */
FT_Library threadLibrary() {
  thread_local FT_Library library = nullptr;
  struct Closer {
    ~Closer() { FT_Done_Library(std::exchange(library, nullptr)); }
  };
  if (!library) { /* also when a destructor of the program draws after the main thread has ended */
    if (FT_New_Library(&memory, &library)) return nullptr;
    FT_Add_Default_Modules(library);
    thread_local const Closer closer;
  }
  return library;
}

double threadSeconds() {
  timespec time = {};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

}  // namespace

std::shared_ptr<Face> Face::open(std::vector<uint8_t> program, int index) {
  auto face = std::make_shared<Face>();
  face->program_ = std::move(program);
  face->index = index;
  return !face->program_.empty() && face->openNow() ? face : nullptr;
}

std::shared_ptr<Face> Face::openFile(const std::string& path, int index) {
  auto face = openFileLater(path, index);
  return face->openNow() ? face : nullptr;
}

std::shared_ptr<Face> Face::openFileLater(const std::string& path, int index) {
  auto face = std::make_shared<Face>();
  face->path = path;
  face->index = index;
  return face;
}

bool Face::openNow() {
  const FT_Library library = threadLibrary();
  if (!library) return false;
  if (!path.empty() && !(file_ = MappedFile::open(path))) return false;
  const std::span<const uint8_t> bytes = file_ ? file_->bytes : program_;
  if (FT_New_Memory_Face(library, bytes.data(), static_cast<FT_Long>(bytes.size()), index, &face_)) {
    face_ = nullptr;
    return false;
  }
  FT_Reference_Library(library_ = library);
  if (!FT_IS_SCALABLE(face_) || face_->units_per_EM == 0 || face_->num_glyphs <= 0) {
    close();
    return false;
  }
  FT_Bool inside = 0; /* whether this is an OpenType font that wraps a CID-keyed CFF font */
  isCIDKeyed_ = FT_IS_CID_KEYED(face_) || (FT_Get_CID_Is_Internally_CID_Keyed(face_, &inside) == 0 && inside);
  chooseUnits();
  if (FT_IS_TRICKY(face_)) FT_Set_Pixel_Sizes(face_, 0, face_->units_per_EM); /* see load */
  return true;
}

void Face::close() {
  if (face_) FT_Done_Face(std::exchange(face_, nullptr));
  if (library_) FT_Done_Library(std::exchange(library_, nullptr));
}

/* Glyphs are normally loaded unscaled. But a CID-keyed font may have an identity FontMatrix at the top, and
 * its real scale in the FDArray. FreeType would then round each point to whole ems, so such a font is given
 * a size. So is every other CID-keyed font, of one pixel unit (a 64th) to the font unit: where the two scales
 * differ, FreeType 2.13 uses the size even for unscaled glyphs, and without one they would be empty. */
void Face::chooseUnits() {
  constexpr int usualUnits = 1000, smallestSize = 64, pointsPerInch = 72;
  unitsPerEm_ = face_->units_per_EM;
  if (!isCIDKeyed_) return;
  const int units = unitsPerEm_ < smallestSize ? usualUnits : unitsPerEm_;
  if (FT_Set_Char_Size(face_, 0, units, pointsPerInch, pointsPerInch) == 0) unitsPerEm_ = units;
}

/* Returns the font in a web font (WOFF), which FreeType has unpacked to read it. */
std::vector<uint8_t> Face::unpacked() {
  constexpr FT_ULong wholeFont = 0;
  FT_ULong size = 0;
  if (FT_Load_Sfnt_Table(get(), wholeFont, 0, nullptr, &size) || size > largestProgram) return {};
  std::vector<uint8_t> bytes(size);
  if (FT_Load_Sfnt_Table(get(), wholeFont, 0, bytes.data(), &size)) return {};
  return bytes;
}

const std::vector<uint8_t>& Face::program() {
  if (program_.empty() && !path.empty()) {
    if (!file_) file_ = MappedFile::open(path);
    if (file_ && file_->bytes.size() <= largestProgram)
      program_.assign(file_->bytes.begin(), file_->bytes.end());
    const std::string_view start(reinterpret_cast<const char*>(program_.data()), program_.size());
    if (start.starts_with("wOFF") || start.starts_with("wOF2")) program_ = unpacked();
  }
  return program_;
}

Face::~Face() { close(); }

uint32_t Face::cidOf(FT_UInt index) {
  FT_UInt cid = 0;
  return FT_Get_CID_From_Glyph_Index(get(), index, &cid) ? 0 : cid;
}

const std::unordered_map<uint32_t, FT_UInt>& Face::indices() {
  if (indices_.empty())
    for (FT_Long index = 0; index < get()->num_glyphs; ++index)
      indices_.try_emplace(cidOf(static_cast<FT_UInt>(index)), static_cast<FT_UInt>(index));
  return indices_;
}

FT_UInt Face::indexOf(uint32_t glyph) {
  if (!hasOwnIndex()) return glyph;
  const auto found = indices().find(glyph);
  return found == indices().end() ? 0 : found->second;
}
uint32_t Face::numberOf(FT_UInt index) { return hasOwnIndex() ? cidOf(index) : index; }
bool Face::has(uint32_t glyph) {
  return isCIDKeyed() ? indices().contains(glyph) : glyph < static_cast<uint32_t>(get()->num_glyphs);
}

/* Calls `read`, and limits the time spent on hostile glyphs. FreeType aborts an endless charstring only
 * after a long time, and a small font can have thousands of them. Once slow glyphs have cost `mostLost`
 * seconds, all further reads of the face fail. No valid glyph is slow.
 * A read may also be slow because the machine is busy, so a slow read is repeated and timed in the
 * thread's CPU time. */
template <class F>
bool Face::withTimeLimit(F&& read) {
  constexpr double slow = 0.05, mostLost = 3;
  if (secondsLost_ > mostLost) return false;
  const auto start = std::chrono::steady_clock::now();
  const bool done = read();
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  if (took.count() < slow) return done;
  const double before = threadSeconds();
  read();
  const double again = threadSeconds() - before;
  if (again > slow) secondsLost_ += again;
  return done;
}

/* Some old Chinese fonts build their glyphs from strokes that only the glyphs' instructions move into place.
 * FreeType knows these "tricky" fonts and runs the instructions, which need a size to work with. At one pixel
 * to the font unit, the points come in 64ths of a unit. */
bool Face::load(uint32_t glyph) {
  const bool isTricky = FT_IS_TRICKY(get());
  const FT_Int32 flags = FT_LOAD_NO_HINTING | (isScaled() || isTricky ? FT_LOAD_NO_BITMAP : FT_LOAD_NO_SCALE);
  return withTimeLimit([&] {
    if (FT_Load_Glyph(get(), indexOf(glyph), flags)) return false;
    const FT_Outline& outline = get()->glyph->outline;
    for (int i = 0; isTricky && i < outline.n_points; ++i) {
      FT_Vector& point = outline.points[i];
      point = {(point.x + 32) >> 6, (point.y + 32) >> 6};
    }
    return true;
  });
}

FT_Fixed Face::advance(uint32_t glyph) {
  if (isScaled()) return load(glyph) ? get()->glyph->metrics.horiAdvance : 0;
  FT_Fixed advance = 0;
  const bool read = withTimeLimit([&] {
    return FT_Get_Advance(get(), indexOf(glyph), FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING, &advance) == 0;
  });
  return read ? advance : 0;
}

const Layout& Face::layout() {
  if (!layout_) {
    std::vector<uint8_t> table;
    FT_ULong size = 0;
    if (FT_Load_Sfnt_Table(get(), TTAG_GSUB, 0, nullptr, &size) == 0 && size <= largestTable) {
      table.resize(size);
      if (FT_Load_Sfnt_Table(get(), TTAG_GSUB, 0, table.data(), &size)) table.clear();
    }
    layout_.emplace(table);
    if (hasOwnIndex())
      layout_->renumber([this](uint16_t index) { return static_cast<uint16_t>(numberOf(index)); });
  }
  return *layout_;
}

uint32_t Face::glyphCount() {
  if (glyphCount_ > 0) return glyphCount_;
  glyphCount_ = static_cast<uint32_t>(get()->num_glyphs);
  if (isCIDKeyed())
    for (const auto& [cid, index] : indices()) glyphCount_ = std::max(glyphCount_, cid + 1);
  return glyphCount_;
}

uint32_t Face::glyphOfName(std::string_view name) {
  if (!FT_HAS_GLYPH_NAMES(get())) return 0;
  char text[128];
  if (glyphsOfNames_.empty()) {
    glyphsOfNames_.reserve(static_cast<size_t>(get()->num_glyphs));
    for (FT_Long glyph = 0; glyph < get()->num_glyphs; ++glyph)
      if (FT_Get_Glyph_Name(get(), static_cast<FT_UInt>(glyph), text, sizeof text) == 0)
        glyphsOfNames_.try_emplace(text, static_cast<uint32_t>(glyph));
  }
  const auto found = glyphsOfNames_.find(name);
  return found == glyphsOfNames_.end() ? 0 : found->second;
}

char32_t Face::characterOfGlyph(uint32_t glyph) {
  if (charactersOfGlyphs_.empty() && FT_Select_Charmap(get(), FT_ENCODING_UNICODE) == 0) {
    constexpr FT_ULong lastCharacter = 0x10FFFF; /* a hostile cmap may list billions of codes */
    /* A CJK radical may share its glyph with an ideograph. The ideograph comes later in the loop and then
     * replaces the radical. */
    constexpr char32_t firstRadical = 0x2E80, lastRadical = 0x2FDF;
    FT_UInt shown = 0;
    for (FT_ULong character = FT_Get_First_Char(get(), &shown); shown != 0 && character <= lastCharacter;
         character = FT_Get_Next_Char(get(), character, &shown)) {
      char32_t& known = charactersOfGlyphs_[numberOf(shown)];
      const bool isRadical = known >= firstRadical && known <= lastRadical;
      /* Some fonts show the control characters by the glyph of the space. */
      if (known < U' ' || isRadical) known = static_cast<char32_t>(character);
    }
  }
  const auto found = charactersOfGlyphs_.find(glyph);
  return found == charactersOfGlyphs_.end() ? 0 : found->second;
}

}  // namespace tovk::gv
