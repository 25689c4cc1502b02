#include "platform/fonts/face.h"

#include <cstdlib>

#include FT_CID_H
#include FT_MODULE_H

namespace tovk::gv {
namespace {

FT_MemoryRec_ memory = {nullptr, [](FT_Memory, long size) { return std::malloc(static_cast<size_t>(size)); },
                        [](FT_Memory, void* block) { std::free(block); },
                        [](FT_Memory, long, long size, void* block) { return std::realloc(block, static_cast<size_t>(size)); }};

/* One for each thread. It goes when the thread and the last of its faces have gone. */
FT_Library threadLibrary() {
  struct Holder {
    FT_Library library = nullptr;
    Holder() {
      if (FT_New_Library(&memory, &library) == 0) FT_Add_Default_Modules(library);
    }
    ~Holder() {
      if (library) FT_Done_Library(library);
    }
  };
  thread_local Holder holder;
  return holder.library;
}

}  // namespace

std::shared_ptr<Face> Face::open(std::vector<uint8_t> program, int index, std::string path) {
  FT_Library library = threadLibrary();
  if (!library || program.empty()) return nullptr;
  auto face = std::make_shared<Face>();
  face->program = std::move(program);
  face->path = std::move(path);
  face->index = index;
  if (FT_New_Memory_Face(library, face->program.data(), static_cast<FT_Long>(face->program.size()), index, &face->face_)) return nullptr;
  FT_Reference_Library(face->library_ = library);
  if (!FT_IS_SCALABLE(face->face_) || face->face_->units_per_EM == 0) return nullptr;
  return face;
}

Face::~Face() {
  if (face_) FT_Done_Face(face_);
  if (library_) FT_Done_Library(library_);
}

bool Face::load(uint32_t glyph) const { return FT_Load_Glyph(face_, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING) == 0; }

uint32_t Face::glyphOfCID(uint32_t cid) {
  if (!FT_IS_CID_KEYED(face_) || !FT_IS_SFNT(face_)) return cid;
  if (glyphsOfCIDs_.empty()) {
    for (FT_Long glyph = 0; glyph < face_->num_glyphs; ++glyph) {
      FT_UInt id = 0;
      if (FT_Get_CID_From_Glyph_Index(face_, static_cast<FT_UInt>(glyph), &id) == 0) glyphsOfCIDs_.try_emplace(id, static_cast<uint32_t>(glyph));
    }
  }
  const auto found = glyphsOfCIDs_.find(cid);
  return found == glyphsOfCIDs_.end() ? 0 : found->second;
}

char32_t Face::characterOfGlyph(uint32_t glyph) {
  if (charactersOfGlyphs_.empty() && FT_Select_Charmap(face_, FT_ENCODING_UNICODE) == 0) {
    FT_UInt shown = 0;
    for (FT_ULong character = FT_Get_First_Char(face_, &shown); shown != 0; character = FT_Get_Next_Char(face_, character, &shown))
      charactersOfGlyphs_.try_emplace(shown, static_cast<char32_t>(character));
  }
  const auto found = charactersOfGlyphs_.find(glyph);
  return found == charactersOfGlyphs_.end() ? 0 : found->second;
}

}  // namespace tovk::gv
