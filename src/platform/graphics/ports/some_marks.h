/* Display lists that record only some of a page's marks (painting operations). */
#pragma once

#include "platform/graphics/ports/display_list.h"
#include "platform/graphics/ports/mark_finder.h"
#include "platform/graphics/ports/page_marks.h"

namespace tovk::graphics {

/* For each mark and each marked-content group, by index, whether to keep it. An index beyond the end of its
 * vector counts as false. */
struct MarkSelection {
  std::vector<bool> marks, groups;

  bool empty() const { return std::ranges::count(marks, true) + std::ranges::count(groups, true) == 0; }
};

/* Records the selected marks and groups. With `blackIsLight`, opaque marks in black ink get the black of
 * DeviceGray: on a page in gray or RGB, a profile would make it a dark gray, which a printer has to
 * halftone. */
class SomeMarks : public DisplayListPort {
 public:
  explicit SomeMarks(MarkSelection wanted, bool blackIsLight = false);

  void Fill() override;
  void EOFill() override;
  void Stroke() override;
  void DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) override;
  void ShadingFill(PaintRef shading) override;
  void Show(const TextList& texts, ShowMode mode, const Matrix& matrix) override;
  void BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) override;
  void EndGroup(const CTAVStringAtom& tag) override;

 protected:
  virtual void recordMark(const std::function<void()>& record) { record(); }
  virtual void recordStroke() { DisplayListPort::Stroke(); }
  virtual void recordText(const TextList& texts, ShowMode mode, const Matrix& matrix) {
    DisplayListPort::Show(texts, mode, matrix);
  }

 private:
  enum PathUse { keepsPath, endsPath };
  void mark(const std::function<void()>& record, PathUse use);

  const MarkSelection wanted_;
  PaintRef black_; /* replaces black ink; may be null */
  size_t nextMark_ = 0, nextGroup_ = 0;
  std::vector<bool> openGroups_; /* whether each open group is selected */
};

/* Records opaque marks, without the calls that set up transparency. With `matchesPictures`, constant colors
 * are converted in the same way as in the rasterized parts of the page ("pictures"). A color then looks the
 * same inside and outside a picture. */
class OpaqueMarks : public SomeMarks {
 public:
  /* `finder` has found the marks of the page. */
  OpaqueMarks(MarkSelection wanted, const TAVRef<MarkFinder>& finder, const SortOptions& options,
              bool matchesPictures);

  void SetColorServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) override;
  void SetAlphaServer(PaintRef mask, const Matrix& matrix, bool alphaIsShape) override;
  void SetAlpha(double, bool) override {}
  void SetBlendingMode(BlendMode) override {}
  void StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout) override;
  void EndTransparencyGroup() override;

 private:
  bool has(FlatSettings::Options option) const { return options_.settings.options & option; }
  bool namesInk(const ColorSpace& space) const;
  bool isNearPage(const Path& outline, const Matrix& toUser) const;

  void recordMark(const std::function<void()>& record) override;
  void recordStroke() override;
  void recordText(const TextList& texts, ShowMode mode, const Matrix& matrix) override;

  const TAVRef<MarkFinder> finder_;
  const SortOptions options_;
  const bool matchesPictures_;
  GroupSpaces groupSpaces_;
  using Conversion = std::tuple<PaintRef, std::optional<color::Intent>, std::optional<FunctionRef>,
                                std::optional<FunctionRef>>;
  Conversion lastConversion_;
  PaintRef lastMatch_; /* the converted color for the inputs in `lastConversion_` */
};

/* Whether the space is gray or RGB, and not one of inks. */
inline bool isAdditive(const ColorSpace& space) { return space.family <= ColorSpace::rgb; }

}  // namespace tovk::graphics
