/* Single filters over the streams of plug-ins, who reach them through a function table. With `close`, closing the
 * filter closes the stream under it too. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

extern "C" {
BXStm ASCII85DecodeStmOpenDefault(BXStm source, uint16_t close);
BXStm FlateDecodeStmOpenDefault(BXStm source, uint16_t close);
BXStm FlateEncodeStmOpenDefault(BXStm target, uint16_t close);
BXStm LZWEncodeStmOpenDefault(BXStm target, uint16_t close);
}

}  // namespace tovk
