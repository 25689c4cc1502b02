/* Marked content as elements: sequences (containers), points (places), and the markers that stand for the
 * beginning or end of a container or group in a flat list of elements. */
#pragma once

#include "content/elements/content.h"
#include "tovk/pde/marked_content.h"

namespace tovk {

/* An observer that the logical structure code attaches to a marked-content sequence, to learn which page
 * and stream the sequence is written to. PDEContentSetPage and similar functions call the observers of all
 * sequences in a content, however deeply nested. */
class PEMCInfoRec : public BXAlloc {
 public:
  virtual ~PEMCInfoRec() = default;
  virtual void setPage(KelObj page) = 0;
  virtual void setStream(KelObj stream) = 0;
  virtual void setStreamOwner(KelObj owner) = 0;

  void AddReference() { ++references_; }
  void DropReference() noexcept {
    if (--references_ == 0) delete this;
  }

 private:
  uint32_t references_ = 0;
};

/* The operands of a marked-content operator. */
struct PDEMark {
  PDEMark() = default;
  /* `dict` may be the null object. */
  PDEMark(BXAtom tag, KelObj dict, bool isInline);

  KelObj dict() const { return properties ? properties->kelObj() : kelNullObj; }

  BXAtom tag = BXAtomNull;
  bool isInline = false;
  PDERef<PDEKelObj> properties;
};

struct PDEMarkedContent : PDEElementRec {
  PDEMarkedContent(PDEType type, PDEMark mark) : PDEElementRec(type), mark(std::move(mark)) {}

  KelObj kelObj() const override { return mark.dict(); }

  PDEMark mark;
  CountedPointer<PEMCInfoRec> mcInfo;
};

/* Null unless the element is a container, the beginning of one, or a place. */
PDEMarkedContent* asMarkedContent(PDEElementRec& element);

/* Raises wrongPDEObjectType unless the element is a container or the beginning of one. */
void PDEContainerSetMCInfo(PDEElement element, CountedPointer<PEMCInfoRec> info);

/* An element that has nothing but its type. */
template <PDEType markerType>
struct PDEMarker : PDEElementRec {
  static constexpr PDEType kind = markerType;
  PDEMarker() : PDEElementRec(kind) {}
};

}  // namespace tovk

struct PDEContainerRec final : tovk::PDEMarkedContent, tovk::ContentHolder {
  static constexpr PDEType kind = kPDEContainer;
  explicit PDEContainerRec(tovk::PDEMark mark, tovk::ContentRef content = nullptr)
      : PDEMarkedContent(kind, std::move(mark)), ContentHolder(std::move(content)) {}

  BXFixedRect bbox() override { return tovk::PDEContentGetBBox(content.get()); }
  tovk::ElementRef copy(uint32_t flags) override;
  void PDEElementEnumResources(tovk::PDEResourceVisitor& visitor) override;
  tovk::ContentHolder* holder() override { return this; }
};

struct PDEBeginContainerRec final : tovk::PDEMarkedContent {
  static constexpr PDEType kind = kPDEBeginContainer;
  explicit PDEBeginContainerRec(tovk::PDEMark mark) : PDEMarkedContent(kind, std::move(mark)) {}
};

struct PDEPlaceRec final : tovk::PDEMarkedContent {
  static constexpr PDEType kind = kPDEPlace;
  explicit PDEPlaceRec(tovk::PDEMark mark) : PDEMarkedContent(kind, std::move(mark)) {}
  tovk::ElementRef copy(uint32_t) override { return tovk::ElementRef(new PDEPlaceRec(mark)); }
};

struct PDEEndContainerRec final : tovk::PDEMarker<kPDEEndContainer> {};
struct PDEBeginGroupRec final : tovk::PDEMarker<kPDEBeginGroup> {};
struct PDEEndGroupRec final : tovk::PDEMarker<kPDEEndGroup> {};
