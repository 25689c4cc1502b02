/* A content: the elements of one content stream, or of a container or group, in the order of painting. */
#pragma once

#include <array>

#include "content/elements/element.h"
#include "tovk/pde/content.h"

namespace tovk {

/* The resource names of the entries of PDEContentRec::defaultSpaces, in the same order. */
inline constexpr std::array<BXAtom, 3> defaultSpaceNames = {atoms::DefaultRGB, atoms::DefaultCMYK,
                                                            atoms::DefaultGray};

}  // namespace tovk

struct PDEContentRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDEContent;
  PDEContentRec() : PDEObjectRec(kind) {}
  void dump(const tovk::PDEDump& out) override;

  tovk::Vector<tovk::ElementRef> elements;
  PDEContentAttrs attrs = {};
  tovk::PDERef<tovk::PDEKelObj> xuid; /* holds the XUID array; `attrs.XUID` is not used */
  std::array<tovk::ColorSpaceRef, 3> defaultSpaces;
  /* True for the content of a form: graphics state parameters that its elements have not set are inherited
   * from the content that paints the form. */
  bool inheritsState = false;
};

struct PDEGroupRec final : PDEElementRec {
  static constexpr PDEType kind = kPDEGroup;
  explicit PDEGroupRec(tovk::PDERef<PDEContentRec> content = nullptr)
      : PDEElementRec(kind), content(std::move(content)) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void PDEElementEnumResources(tovk::PDEResourceVisitor& visitor) override;
  PDEContent innerContent() const override { return content.get(); }

  tovk::PDERef<PDEContentRec> content;
};

namespace tovk {

using ContentRef = PDERef<PDEContentRec>;

ContentRef newContent(Vector<ElementRef> elements = {});
void PDEContentSetAttrsRaw(PDEContentRec& content, const PDEContentAttrs& attrs);
/* Sets the default color spaces that the resource dictionary names. `resources` may be the null object. */
void readDefaultSpaces(PDEContentRec& content, KelObj resources);

/* Both treat a null content as empty. */
BXFixedRect PDEContentGetBBox(const PDEContentRec* content);
void PDEContentEnumResources(const PDEContentRec* content, PDEResourceVisitor& visitor);
/* Returns a new content with copies of the elements; null if `content` is null. */
ContentRef copyContent(const PDEContentRec* content, uint32_t flags);

}  // namespace tovk
