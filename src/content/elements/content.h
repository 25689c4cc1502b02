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
  uint32_t depth = 0; /* how many containers and groups this content is inside, at least; see ContentHolder */
};

namespace tovk {

using ContentRef = PDERef<PDEContentRec>;

/* The part that containers and groups share. `depth` is how deeply the content is nested in others, at least.
 * Keeping it with every change costs a walk only through what is moved deeper, and finds both what is nested
 * too deeply for the functions that recurse, and a content that would hold itself. */
struct ContentHolder {
  explicit ContentHolder(ContentRef content)
      : content(std::move(content)), depth(std::max(1u, this->content ? this->content->depth : 0)) {}

  /* Raises badParameter if that would nest a content in itself, or anything beyond limits::nesting. */
  void setContent(ContentRef replacement);

  ContentRef content;
  uint32_t depth;
};

}  // namespace tovk

struct PDEGroupRec final : PDEElementRec, tovk::ContentHolder {
  static constexpr PDEType kind = kPDEGroup;
  explicit PDEGroupRec(tovk::ContentRef content = nullptr)
      : PDEElementRec(kind), ContentHolder(std::move(content)) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void PDEElementEnumResources(tovk::PDEResourceVisitor& visitor) override;
  tovk::ContentHolder* holder() override { return this; }
};

namespace tovk {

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
