#include "printing/job/controller.h"

#include "document/preferences.h"
#include "printing/job/params.h"
#include "printing/port/print_port.h"
#include "support/streams/buffered.h"

namespace tovk {
namespace {

/* Passes one block of output to the client's `write` callback. Raises err::writeError unless the callback
 * takes all of it. */
void PrintOutputProc(PrintWriteProc write, const uint8_t* data, int32_t count, PrintClientRec& client) {
  require(write(reinterpret_cast<const char*>(data), count, &client) == count, err::writeError);
}

/* A buffered stream that passes the job's output to a client write callback. */
class ClientStream final : public BufferOutIOStm {
 public:
  ClientStream(PrintWriteProc write, PrintClientRec& client)
      : BufferOutIOStm(blockSize), write_(write), client_(client) {}

 private:
  static constexpr size_t blockSize = 32000;

  size_t Push(const uint8_t* data, size_t count) override {
    const size_t block = std::min(count, blockSize);
    if (block > 0) PrintOutputProc(write_, data, static_cast<int32_t>(block), client_);
    return block;
  }

  const PrintWriteProc write_;
  PrintClientRec& client_;
};

PrintClientRec copyOfClient(const PrintClientRec* given) {
  PrintClientRec client = {};
  overlayRecord(client, given);
  return client;
}

}  // namespace

_t_PDPrintController::_t_PDPrintController(const PrintClientRec* given)
    : client(copyOfClient(given)),
      params(settledParams(client.params)),
      flattener(settledFlattenerSettings(params)),
      plates(client.plateList, !params.plateSetupByClient),
      stream(client.writeProc ? makeStream<ClientStream>(client.writeProc, client) : nullptr),
      prologStream(stream && client.writePrologProc ? makeStream<ClientStream>(client.writePrologProc, client)
                                                    : stream),
      out(stream.get(), params.psLevel, params.binaryOK),
      fonts(*this) {
  out.compresses = !params.noCompression;
  client.params = &params;
  params.flattenerSettings = &flattener;
}

_t_PDPrintController::~_t_PDPrintController() = default;

bool _t_PDPrintController::askCancel() {
  if (!cancelled && client.cancelQueryProc && client.cancelQueryProc(&client)) cancelled = 1;
  return cancelled;
}

/* Trapping hints tell a trapping device which objects were flattened into an image. The hints need
 * LanguageLevel 2, and are useless for plates separated on the host, which the device cannot trap. */
bool _t_PDPrintController::wantsTrappingHints() const {
  return (params.trappingHints || PDPrintGetTrappingSetting()) && params.psLevel >= 2 && !plates.onHost();
}

}  // namespace tovk
