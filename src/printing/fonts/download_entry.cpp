#include "fonts/postscript/generator.h"
#include "fonts/records/font.h"
#include "printing/fonts/download_context.h"
#include "printing/port/output.h"

namespace tovk {
namespace {

class FontPSEmitStreamAdaptor final : public TAVSimpleStream {
 public:
  explicit FontPSEmitStreamAdaptor(PDFontDownloadContextRec& context) : context_(context) {}

  CTAVError Read(size_t&, void*, size_t) override { return {}; }
  CTAVError Write(const void* buffer, size_t size) override {
    if (!context_.writeError) context_.writeError = attempt([&] { context_.stream->Write(buffer, size); });
    return {};
  }

 private:
  PDFontDownloadContextRec& context_;
};

/* A subset tag that spells the number, before as much of the name as every printer takes. */
std::string uniqueName(uint32_t serial, std::string_view name) {
  constexpr size_t longestName = 100, letters = 26;
  std::string tag = "AAAAAA+";
  for (size_t i = tag.size() - 1; i-- > 0; serial /= letters)
    tag[i] = static_cast<char>('A' + serial % letters);
  return tag.append(withoutSubsetTag(name).substr(0, longestName));
}

}  // namespace

void DownloadEntry::addComponent() {
  require(components_.size() <= UINT16_MAX, err::tooComplex);
  const PrintParamsRec& params = *context_.client->params;
  auto component = std::make_unique<Component>();
  component->name = uniqueName(++context_.lastSerial, font_->GetFontName());
  component->generator =
      NewPSFontGenerator(font_, {.stream = TAVMake<FontPSEmitStreamAdaptor>(context_),
                                 .binary = params.binaryOK && params.psLevel >= 2,
                                 .keepTrueType = params.trueTypeOption && params.psLevel >= 2,
                                 .simpleFontName = component->name});
  require(static_cast<bool>(component->generator), err::outOfMemory);
  components_.push_back(std::move(component));
  names_.push_back(
      {.fontName = components_.back()->name.c_str(), .used = 1, .flags = kPDFontPSSimpleComponent});
}

GlyphCode DownloadEntry::GlyphCodeMapLookup(uint32_t glyph, uint8_t wished) {
  if (const auto found = places_.find(glyph); found != places_.end()) return found->second;
  if (components_.size() == kept_ || components_.back()->taken.all()) addComponent();
  Component& component = *components_.back();
  uint8_t code = wished;
  while (component.taken[code]) ++code;
  component.taken[code] = true;
  component.glyphs[code] = glyph;
  component.unsent.push_back(glyph);
  return places_[glyph] = {static_cast<uint16_t>(components_.size() - 1), code};
}

/* Glyphs keep their names where those tell them apart. */
void DownloadEntry::send(Component& component) {
  constexpr size_t longestName = 64;
  const std::vector<uint32_t> glyphs = std::exchange(component.unsent, {});
  std::vector<std::string> names;
  for (const uint32_t glyph : glyphs) {
    std::string name = glyph == 0 ? ".notdef" : font_->glyphName(glyph);
    if (glyph != 0 && (name.empty() || name == ".notdef" || name.size() > longestName))
      name = "g" + std::to_string(glyph);
    while (!component.glyphNames.insert(name).second) name += "." + std::to_string(glyph);
    names.push_back(std::move(name));
  }
  const size_t memory =
      component.generator->DownloadIncr({.glyphs = glyphs, .names = names, .codes = &component.glyphs});
  context_.client->printerMemory += saturate<uint32_t>(memory);
  if (const BXErrorCode error = std::exchange(context_.writeError, 0)) BXRaise(error);
}

void DownloadEntry::sendNewGlyphs() {
  for (const auto& component : components_)
    if (!component->unsent.empty()) send(*component);
}

void DownloadEntry::flush() {
  if (components_.size() == kept_) return;
  std::erase_if(places_, [this](const auto& place) { return place.second.component >= kept_; });
  components_.resize(kept_);
  names_.resize(kept_);
}

void DownloadEntry::writeUndefinitions(BXStmRec& stream) const {
  PSOutput out(&stream, context_.client->params->psLevel, false);
  for (const auto& component : components_) out.print("%N/Font _pdfUndefineResource\n", component->name);
}

}  // namespace tovk
