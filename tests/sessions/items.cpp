/*
 * Builds page elements from the items of the model and reads items back from elements, so that the
 * two can be compared. Each item carries a number, kept as the width of a path, the digits of a
 * text or the samples of an image; a form holds a path with that width. `makeElement` starts with
 * the plain element and adds opacity, mask and layer. `readElement` collects layer and tag from
 * the containers on its way in, then decodes what lies innermost. A change to how a number is
 * written needs the same change where it is read.
 */
#include "items.h"

#include <cstring>
#include <vector>

namespace {

constexpr int samples = 4;

// The number takes two bytes, the higher one first, so it must be below 65536: 300 becomes 1, 44,
// 'X', 'Y'. The two letters are fixed, so that `valueOf` notices foreign data.
std::vector<uint8_t> samplesOf(int value) {
  return {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value), 'X', 'Y'};
}

template <class Made>
PDEElement asElement(Made made) {
  return reinterpret_cast<PDEElement>(made);
}

int32_t typeOf(PDEElement element) { return PDEObjectGetType(reinterpret_cast<PDEObject>(element)); }

PDEGraphicState defaultState() {
  PDEGraphicState state;
  PDEDefaultGState(&state, sizeof state);
  return state;
}

/* The default graphics state, with the references that it brings. */
struct DefaultState : PDEGraphicState {
  DefaultState() : PDEGraphicState(defaultState()) {}
  // The base is filled before these members are initialized, so they can take over its color
  // spaces. They release them when the object ends, so it must live until the library has used the
  // state.
  const Held<PDEColorSpace> fillSpace{fill.space}, strokeSpace{stroke.space};
};

Held<PDEImage> makeImage(int value) {
  PDEImageAttrs attrs = {};
  attrs.flags = kPDEImageExternal;
  attrs.width = samples;
  attrs.height = 1;
  // Four samples of 8 bits in one gray channel make exactly the four bytes of `samplesOf`.
  attrs.bitsPerComponent = 8;
  const BXFixedMatrix matrix = {fixed(40), 0, 0, fixed(10), fixed(50), fixed(50)};
  const Held<PDEColorSpace> gray(PDEColorSpaceCreateFromName(atom("DeviceGray")));
  return Held<PDEImage>(PDEImageCreate(&attrs, sizeof attrs, &matrix, 0, gray, nullptr, nullptr, nullptr,
                                       samplesOf(value).data(), 0));
}

Held<PDEPath> makePath(int value) {
  Held<PDEPath> path(PDEPathCreate());
  // The width is the number. In 16.16 fixed point it must be below 32768.
  PDEPathAddSegment(path, kPDERect, fixed(9), fixed(7), fixed(value), fixed(3), 0, 0);
  PDEPathSetPaintOp(path, kPDEFill);
  const DefaultState state;
  // The size of the library's own type, because `DefaultState` is larger by its two references.
  PDEElementSetGState(path.element(), &state, sizeof(PDEGraphicState));
  return path;
}

Held<PDEContent> contentWith(PDEElement element) {
  Held<PDEContent> content(PDEContentCreate());
  PDEContentAddElem(content, kPDEAfterLast, element);
  return content;
}

Held<PDEForm> makeForm(PDDoc doc, int value) {
  const Held<PDEContent> content = contentWith(makePath(value).element());
  PDEContentAttrs attrs = {};
  // The box is 32000 wide because the path inside is as wide as its number.
  attrs.bbox = {0, fixed(100), fixed(32000), 0};
  KelObj stream, resources;
  PDEContentToKelObj(content, kPDEContentToForm, &attrs, sizeof attrs, PDDocGetKelDoc(doc), nullptr, &stream,
                     &resources);
  const BXFixedMatrix matrix = {fixed(1), 0, 0, fixed(1), 0, 0};
  return Held<PDEForm>(PDEFormCreateFromKelObj(&stream, &resources, &matrix));
}

/* The text lies in a container of its own, so that the parser does not join it to the next text. */
Held<PDEContainer> makeText(int value) {
  PDEFontAttrs attrs = {};
  attrs.name = atom("Helvetica");
  attrs.type = atom("Type1");
  PDEFontCreateParams params = {};
  params.attrs = &attrs;
  params.lastChar = 255;
  const Held<PDEFont> font(PDEFontCreateWithParams(&params));
  const std::string bytes = std::to_string(value);
  const DefaultState state;
  const BXFixedMatrix matrix = {fixed(8), 0, 0, fixed(8), fixed(20), fixed(20)};
  const Held<PDEText> text(PDETextCreate());
  PDETextAdd(text, kPDETextRun, 0, bytes.data(), static_cast<int32_t>(bytes.size()), font, &state,
             sizeof(PDEGraphicState), nullptr, 0, &matrix);
  Held<PDEContainer> span(PDEContainerCreate(atom("Span"), nullptr, false));
  PDEContainerSetContent(span, contentWith(text.element()));
  return span;
}

Held<PDEElement> makePlain(PDDoc doc, const Item& item) {
  const auto give = [](auto made) {
    // The parameter releases its own reference when the lambda ends, so the returned holder needs
    // another one.
    PDEAcquire(reinterpret_cast<PDEObject>(made.element()));
    return Held<PDEElement>(made.element());
  };
  switch (item.kind) {
    case Kind::text: return give(makeText(item.value));
    case Kind::image: return give(makeImage(item.value));
    case Kind::form: return give(makeForm(doc, item.value));
    default: return give(makePath(item.value));
  }
}

/* Returns the element that paints: what lies in the innermost container. */
PDEElement painting(PDEElement element) {
  // Containers hold exactly one element here. With none or several it would be unclear which one
  // the item stands for, so this throws.
  while (typeOf(element) == kPDEContainer) {
    const PDEContent content = PDEContainerGetContent(reinterpret_cast<PDEContainer>(element));
    if (!content || PDEContentGetNumElems(content) != 1) throw std::runtime_error("a container has changed");
    element = PDEContentGetElem(content, 0);
  }
  return element;
}

PDEGraphicState stateOf(PDEElement element) {
  PDEGraphicState state = {};
  // A text has its state on its runs and not on the element; these texts have a single run, number
  // 0.
  if (typeOf(element) == kPDEText)
    PDETextGetGState(reinterpret_cast<PDEText>(element), kPDETextRun, 0, &state, sizeof state);
  else
    PDEElementGetGState(element, &state, sizeof state);
  return state;
}

int widthOf(PDEElement path) {
  // A lone rectangle is stored as five numbers: the operator, x, y, width and height. With another
  // size the array stays zero, and so does the result. A width of 300 is stored as 300 * 65536,
  // and the shift gives back 300.
  int32_t data[5] = {};
  if (typeOf(path) == kPDEPath && PDEPathGetData(reinterpret_cast<PDEPath>(path), nullptr, 0) == sizeof data)
    PDEPathGetData(reinterpret_cast<PDEPath>(path), data, sizeof data);
  return data[3] >> 16;
}

int valueOf(PDEImage image) {
  uint8_t data[samples] = {};
  if (PDEImageGetDataLen(image) != samples) return -1;
  PDEImageGetData(image, 0, data);
  const int value = data[0] << 8 | data[1];
  // Builds the samples again from the number and compares all four, so altered letters give -1 and
  // not a plausible value.
  return std::memcmp(data, samplesOf(value).data(), samples) == 0 ? value : -1;
}

void readPainting(PDEElement element, Item& item) {
  switch (typeOf(element)) {
    case kPDEPath: item.value = widthOf(element); break;
    case kPDEText: {
      char bytes[16] = {};
      const auto text = reinterpret_cast<PDEText>(element);
      // Less than 16 bytes leaves at least one zero at the end, which `atoi` needs. A longer text
      // is not fetched and reads as 0.
      if (PDETextGetNumBytes(text, kPDETextRun, 0) < static_cast<int32_t>(sizeof bytes))
        PDETextGetText(text, kPDETextRun, 0, bytes);
      item.kind = Kind::text;
      item.value = std::atoi(bytes);
      break;
    }
    case kPDEImage: {
      const auto image = reinterpret_cast<PDEImage>(element);
      item.kind = Kind::image;
      item.value = valueOf(image);
      const Held<PDEImage> mask(PDEImageGetSMask(image));
      if (mask) item.mask = valueOf(mask);
      break;
    }
    case kPDEForm: {
      const Held<PDEContent> content(PDEFormGetContent(reinterpret_cast<PDEForm>(element)));
      item.kind = Kind::form;
      item.value = PDEContentGetNumElems(content) == 1 ? widthOf(PDEContentGetElem(content, 0)) : -1;
      break;
    }
    default: item.value = -1;
  }
  if (const PDEExtGState extended = stateOf(element).extGState)
    item.opacity = (PDEExtGStateGetOpacityFill(extended) * 100 + fixed(1) / 2) >> 16;
}

}  // namespace

std::string nameOf(PDOCG group) {
  const std::unique_ptr<std::remove_pointer_t<BXText>, void (*)(BXText)> text(PDOCGGetName(group),
                                                                              BXTextDestroy);
  int32_t length = 0;
  const std::unique_ptr<char, void (*)(void*)> bytes(BXTextGetPDTextCopy(text.get(), &length), BXfree);
  return std::string(bytes.get(), static_cast<size_t>(length));
}

PDOCG findLayer(PDDoc doc, const std::string& name) {
  const std::unique_ptr<PDOCG, void (*)(void*)> groups(PDDocGetOCGs(doc), BXfree);
  // The array ends with a null entry.
  for (PDOCG* group = groups.get(); *group; ++group)
    if (nameOf(*group) == name) return *group;
  return nullptr;
}

Held<PDEElement> makeElement(PDDoc doc, const Item& item) {
  Held<PDEElement> element = makePlain(doc, item);
  if (item.opacity != 100) setOpacity(doc, element, item.opacity);
  // The cast holds only for images, so an item of another kind must have a mask of 0.
  if (item.mask) PDEImageSetSMask(reinterpret_cast<PDEImage>(painting(element)), makeImage(item.mask));
  if (item.layer.empty()) return element;
  const PDOCG groups[] = {findLayer(doc, item.layer), nullptr};
  const Held<PDEContainer> container(PDEContainerCreate(atom("OC"), nullptr, false));
  PDEContainerSetContent(container, contentWith(element));
  PDEElementSetOCMD(container.element(), PDOCMDCreate(doc, groups, kPDOCAllOn));
  // `container` gives up its reference on return, so the result gets one of its own.
  PDEAcquire(reinterpret_cast<PDEObject>(container.element()));
  return Held<PDEElement>(container.element());
}

Item readElement(PDEElement element, KelObj page) {
  Item item;
  // Walks from the outermost container inwards, since layer and tag may lie on different levels.
  for (PDEElement outer = element; typeOf(outer) == kPDEContainer;
       outer = PDEContentGetElem(PDEContainerGetContent(reinterpret_cast<PDEContainer>(outer)), 0)) {
    if (const PDOCMD membership = PDEElementGetOCMD(outer)) {
      const std::unique_ptr<PDOCG, void (*)(void*)> groups(PDOCMDGetOCGs(membership), BXfree);
      // Names are joined, so an element in several layers does not match an item that expects one
      // of them.
      for (PDOCG* group = groups.get(); group && *group; ++group) item.layer += nameOf(*group);
    }
    KelObj dict;
    BXBool isInline;
    if (PDEContainerGetDict(reinterpret_cast<PDEContainer>(outer), &dict, &isInline) &&
        KelDictKnownKeyString(dict, "MCID")) {
      PDSElement owner;
      PDSMCGetParent(page, reinterpret_cast<PDSMC>(outer), &owner);
      char title[64] = {};
      if (KelObjGetType(owner) == KelTypeDict) PDSElementGetTitle(owner, title);
      // A marked container whose owner has no title gives "?", which no item expects, so a lost
      // tag is not mistaken for an untagged item.
      item.tag = title[0] ? title : "?";
    }
  }
  readPainting(painting(element), item);
  return item;
}

// Changes the object in place, so whatever else uses it changes too; callers check `isUsedOnce`
// first. Paths and texts have no such object and are left alone.
void changeValue(PDEElement element, Kind kind, int value) {
  const PDEElement inner = painting(element);
  if (kind == Kind::image) PDEImageSetData(reinterpret_cast<PDEImage>(inner), 0, samplesOf(value).data(), 0);
  if (kind == Kind::form)
    PDEFormSetContent(reinterpret_cast<PDEForm>(inner), contentWith(makePath(value).element()));
}

void changeMask(PDEElement element, int mask) {
  const Held<PDEImage> image(PDEImageGetSMask(reinterpret_cast<PDEImage>(painting(element))));
  PDEImageSetData(image, 0, samplesOf(mask).data(), 0);
}

void changeOpacity(PDEElement element, int opacity) {
  // Needs an element that already has an opacity object. `objectOf` returns 0 for an opacity of
  // 100, so `isUsedOnce` turns such items away.
  PDEExtGStateSetOpacityFill(stateOf(painting(element)).extGState, fixed(opacity) / 100);
}

void setOpacity(PDDoc doc, PDEElement element, int opacity) {
  const Held<PDEExtGState> extended(PDEExtGStateCreateNew(PDDocGetKelDoc(doc)));
  PDEExtGStateSetOpacityFill(extended, fixed(opacity) / 100);
  const PDEElement inner = painting(element);
  // Starts from the present state and replaces only the opacity object, so that colors and the
  // rest stay.
  PDEGraphicState state = stateOf(inner);
  state.extGState = extended;
  // A text needs its run changed, to match where `stateOf` reads the state.
  if (typeOf(inner) == kPDEText)
    PDETextRunSetGState(reinterpret_cast<PDEText>(inner), 0, &state, sizeof state);
  else
    PDEElementSetGState(inner, &state, sizeof state);
}
