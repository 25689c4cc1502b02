/* Creates the compressed streams that the optimizing passes write. */
#pragma once

#include "objects/entries.h"
#include "objects/streams/stream.h"
#include "support/atoms.h"

namespace tovk {

/* Returns a new stream with all of `data`, compressed with FlateDecode. `attributes` must be a new direct
 * dictionary. */
inline KelObj newFlateStream(KelDoc doc, IOStm data, KelObj attributes) {
  putName(attributes, atoms::Filter, atoms::FlateDecode);
  return KelNewStreamInternal(doc, std::move(data), -1, true, attributes, kelNullObj, -1, false);
}

}  // namespace tovk
