/*
 * Builds property dictionaries and sends them to the port as tagged groups. Helpers turn metadata,
 * document IDs and OPI dictionaries into values, and an empty value means that the property is
 * left out. The factories of GroupReport gather the properties first and open the group last, so a
 * failure while gathering leaves nothing open. The report then closes its group on destruction.
 * Marked content has no such object: its group stays open after the function returns, unless it is
 * a point.
 */
#include "graphics/interpreter/group_reports.h"

#include "document/document.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "optional_content/values.h"

namespace tovk {
namespace {

constexpr const char* groupTag = "TOVK_MCMETA";

// Passing an empty value through, instead of wrapping it, lets PutProperty drop the whole entry.
CVYSObject dictionaryOf(const char* key, CVYSObject value) {
  if (!value) return {};
  const auto dict = TAVMake<VYSDict>();
  dict->Put(key, std::move(value));
  return dict;
}

/* Wraps an XMP packet as a property value and destroys `packet`, which may be null. */
CVYSObject MetadataValue(BXText packet) {
  if (!packet) return {};
  // Registered before the copy is made, so the packet is destroyed even if building the value
  // raises.
  const auto destroy = onExit([&] { BXTextDestroy(packet); });
  int32_t length = 0;
  const Owned<char> bytes(BXTextGetPDTextCopy(packet, &length));
  return dictionaryOf(
      "StreamData",
      TAVMake<VYSBinData>("KelStreamData", std::string_view(bytes.get(), static_cast<size_t>(length))));
}

CVYSObject KelObjMetadataValue(KelObj object) {
  BXText packet = nullptr;
  // If the packet cannot be read, it stays null and the result is an empty value.
  if (isDictOrStream(object)) unlessDamaged([&] { packet = KelDictGetXAPMetadata(object); });
  return MetadataValue(packet);
}

CVYSObject DocMetadataValue(PDDoc doc) {
  BXText packet = nullptr;
  unlessDamaged([&] { packet = PDDocGetXAPMetadata(doc); });
  return MetadataValue(packet);
}

CVYSObject DocIDValue(PDDoc doc) {
  const auto ids = TAVMake<VYSArray>();
  for (int32_t index = 0; index < 2; ++index) {
    char bytes[256];
    const int32_t length = PDDocGetID(doc, index, reinterpret_cast<uint8_t*>(bytes), sizeof bytes);
    // A part without bytes is skipped, so the array holds from zero to two items. The length is
    // capped at the buffer: a reported length of 300 would give a string of 256 bytes.
    if (length > 0)
      ids->items.push_back(
          TAVMake<VYSBinData>("KelString", std::string_view(bytes, std::min<size_t>(length, sizeof bytes))));
  }
  return ids;
}

/* Returns the dictionary for one version, "1.3" or "2.0", of an OPI dictionary; empty when it has none. */
CVYSObject OPIVersionValue(KelObj opi, const char* version) {
  const KelObj dict = KelDictGetKeyString(opi, version);
  return isDict(dict) ? KelObjToVYS(dict) : CVYSObject();
}

}  // namespace

BeginEndGroupInfo::BeginEndGroupInfo(const char* groupType) : properties_(TAVMake<VYSDict>()) {
  if (groupType) PutProperty("GroupType", TAVMake<VYSString>(groupType));
}

void BeginEndGroupInfo::PutProperty(const char* key, CVYSObject value) {
  if (value) properties_->Put(key, std::move(value));
}

void BeginEndGroupInfo::Begin(graphics::Port& port) const {
  const auto dictionary = TAVMake<graphics::Dictionary>();
  // The same tag names the group and its single entry, so a port that knows the tag can find the
  // properties.
  dictionary->Set(groupTag, {properties_});
  port.BeginGroup(groupTag, dictionary);
}

void BeginEndGroupInfo::End(graphics::Port& port) { port.EndGroup(groupTag); }

// If Begin raises, the object was never constructed, so the destructor does not run and no
// unmatched EndGroup is sent.
GroupReport::GroupReport(graphics::Port& port, const BeginEndGroupInfo& info) : port_(&port) {
  info.Begin(port);
}

GroupReport::~GroupReport() {
  // A destructor may run while another error is unwinding the stack, so an error from the port
  // must not leave it. A report without a port has nothing to close.
  if (port_) ignoreErrors([&] { BeginEndGroupInfo::End(*port_); });
}

GroupReport GroupReport::ofDocument(IPMachine& machine) {
  if (!IPMachineWantsMarkedContent(machine)) return {};
  const PDDoc doc = PDOCContextGetPDDoc(machine.ocContext());
  BeginEndGroupInfo info("PDFDoc");
  if (machine.settings.reportMarkedContent)
    info.PutProperty("Catalog", dictionaryOf("OCProperties", PDDocOCPropertiesToVYS(doc)));
  if (machine.settings.reportMetadata) info.PutProperty("Metadata", DocMetadataValue(doc));
  info.PutProperty("DocID", DocIDValue(doc));
  return {machine.port(), info};
}

GroupReport GroupReport::ofPage(IPMachine& machine) {
  if (!IPMachineWantsMarkedContent(machine)) return {};
  const KelObj owner = machine.execContext().owner;
  // An owner that is not a page dictionary, such as a form's stream, gets -1. Its group is still
  // opened, as "Unknown" and without a page number.
  const int32_t number =
      isDict(owner) && nameOf(owner, atoms::Type) == atoms::Page ? PDPageNumFromKelObj(owner) : -1;
  BeginEndGroupInfo info(number >= 0 ? "PDFPage" : "Unknown");
  if (number >= 0) {
    info.PutProperty("Metadata", KelObjMetadataValue(owner));
    info.PutProperty("PageNum", NewVYSNumber(number));
  }
  return {machine.port(), info};
}

GroupReport GroupReport::ofXObject(IPMachine& machine, KelObj stream, const char* groupType) {
  if (!IPMachineWantsMarkedContent(machine)) return {};
  BeginEndGroupInfo info(groupType);
  const KelObj membership = dictOf(stream, atoms::OC);
  if (machine.settings.reportMarkedContent && !isNull(membership))
    info.PutProperty("OC", PDOCMDToVYSProperties(PDOCMDGetFromKelObj(membership)));
  if (machine.settings.reportMetadata) info.PutProperty("Metadata", KelObjMetadataValue(stream));
  return {machine.port(), info};
}

GroupReport GroupReport::ofOPI(IPMachine& machine, KelObj stream) {
  const KelObj opi = machine.settings.reportOPI ? dictOf(stream, atoms::OPI) : kelNullObj;
  if (isNull(opi)) return {};
  const CVYSObject older = OPIVersionValue(opi, "1.3");
  // Version 1.3 wins when both are present; 2.0 is looked up only if 1.3 gave nothing.
  const CVYSObject version = older ? older : OPIVersionValue(opi, "2.0");
  require(static_cast<bool>(version), err::expectedOperandType);
  BeginEndGroupInfo info("OPI");
  info.PutProperty(older ? "OPI_13" : "OPI_20", version);
  return {machine.port(), info};
}

void beginMarkedContentGroup(IPMachine& machine, const MarkedContentInfo& mark) {
  // Without a tag the group gets neither GroupType nor MCTag, but the properties below can still
  // be added.
  BeginEndGroupInfo info(isNull(mark.tag) ? nullptr : "MarkedContent");
  if (!isNull(mark.tag))
    info.PutProperty("MCTag", TAVMake<VYSString>(std::string(KelNameGetString(mark.tag))));
  if (mark.isPoint) info.PutProperty("MPDP", NewVYSNumber(1));
  if (mark.membership) info.PutProperty("MCData", PDOCMDToVYSProperties(mark.membership));
  if (machine.settings.reportMetadata) info.PutProperty("Metadata", KelObjMetadataValue(mark.properties));
  info.Begin(machine.port());
  // A point encloses no content. For a sequence, the code that ends it must call End, or the
  // groups on the port no longer nest.
  if (mark.isPoint) BeginEndGroupInfo::End(machine.port());
}

}  // namespace tovk
