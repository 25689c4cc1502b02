/*
 * Moves XMP packets between Metadata streams and client texts. Getting decodes the stream and
 * turns a packet in a wide encoding into UTF-8; setting wraps the text in a new stream, lets the
 * owning document take over the changes if the dictionary is its catalog, and then stores the
 * stream.
 */
#include "document/metadata/metadata_stream.h"

#include "document/metadata/info_and_xmp.h"
#include "document/metadata/xmp_values.h"
#include "objects/entries.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "platform/xmp/error_codes.h"
#include "platform/xmp/rdf_reader.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/notifications.h"
#include "support/streams/kinds.h"

namespace tovk {

String readMetadataStream(KelObj stream) {
  const IOStm source = KelStreamGetDataStm(stream, KelStmModeDecodedOwnData);
  String data;
  char buffer[4096];
  while (const size_t count = source->Read(buffer, sizeof buffer)) {
    data.append(buffer, count);
    // Checked after each chunk, so that a small stream that decodes to a huge amount is given up
    // at most one buffer beyond the limit.
    require(data.size() <= limits::metadataBytes, err::badMetadata);
  }
  return data;
}

KelObj PDDocNewMetadataStream(KelDoc doc, std::string_view packet, bool inClear) {
  const KelObj attributes = KelNewDict(doc, false, 3);
  if (inClear) {
    const KelObj filters = KelNewArray(doc, false, 1);
    // No decode parameters are needed, since a Crypt filter that names none stands for Identity.
    KelArrayPut(filters, 0, KelNewName(doc, false, atoms::Crypt));
    KelDictPut(attributes, atoms::Filter, filters);
  }
  putName(attributes, atoms::Type, atoms::Metadata);
  putName(attributes, atoms::Subtype, atomFromText("XML"));
  const IOStm source = BXMemReadStmNew(packet.data(), packet.size());
  return KelNewStream64(doc, true, source.get(), 0, true, attributes, kelNullObj,
                        static_cast<int64_t>(packet.size()), false);
}

}  // namespace tovk

using namespace tovk;

BXText KelDictGetXAPMetadata(KelObj dict) {
  return edge([&] {
    const KelObj stream = KelDictGet(dict, atoms::Metadata);
    String text;
    // If the read fails, nothing is assigned and the text stays empty, as it does for an entry
    // that is no stream.
    if (isStream(stream)) unlessDamaged([&] { text = readMetadataStream(stream); });
    return textFromUTF8(fromWideEncoding(text).value_or(text));
  });
}

void KelDictSetXAPMetadata(KelObj dict, BXText text) {
  edge([&] {
    require(text);
    const KelDoc doc = KelObjGetDoc(dict);
    if (BXTextIsEmpty(text)) {
      KelDictRemove(dict, atoms::Metadata);
    } else {
      const String packet = BXTextToUnicodeString(text);
      const KelObj stream = PDDocNewMetadataStream(doc, packet);
      const PDDoc owner = static_cast<PDDoc>(KelDocGetPDDoc(doc));
      // This must come before the new stream is put, while the catalog still has the old packet to
      // compare with.
      if (owner && KelObjEqual(dict, owner->catalog)) PDDocTakePacket(owner, packet, stream);
      KelDictPut(dict, atoms::Metadata, stream);
    }
    BXNotifyObjDidChangeMetadata(dict, text);
  });
}
