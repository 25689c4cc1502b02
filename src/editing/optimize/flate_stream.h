/* New streams of the optimizing passes. */
#pragma once

#include "objects/streams/stream.h"
#include "support/atoms.h"

namespace tovk {

/* A stream with all of `data`, which is stored under FlateDecode. `attributes` is a new direct dictionary. */
inline KelObj newFlateStream(KelDoc doc, IOStm data, KelObj attributes) {
  KelDictPut(attributes, atoms::Filter, KelNewName(doc, false, atoms::FlateDecode));
  return KelNewStreamInternal(doc, std::move(data), -1, true, attributes, kelNullObj, -1, false);
}

}  // namespace tovk
