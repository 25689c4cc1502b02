/* Flattened pages and pattern cells reach the PostScript port through a display list, which cannot record
 * the operations of PrintPort (OPI, PostScript XObjects). These operations are therefore recorded as
 * groups (Port::BeginGroup). Ports other than the PostScript port ignore the groups. */
#pragma once

#include <optional>

#include "platform/graphics/ports/port.h"
#include "tovk/kel.h"

namespace tovk {

/* The properties of such a group. */
struct PrinterGroup : TAVObject {
  enum Kind {
    opiImage,   /* encloses an OPI proxy image; `object` is its OPI dictionary */
    opiForm,    /* as opiImage, for a form */
    postScript, /* an empty group; `object` is a PostScript XObject */
    trapNetwork /* encloses the marks of a TrapNet annotation */
  };
  PrinterGroup(Kind kind, KelObj object) : kind(kind), object(object) {}
  static const CTAVStringAtom& tag();

  const Kind kind;
  const KelObj object;
};

/* Keeps a group open for as long as it lives. */
class OpenPrinterGroup : NotCopied {
 public:
  OpenPrinterGroup(graphics::Port& port, PrinterGroup::Kind kind, KelObj object);
  ~OpenPrinterGroup() { port_.EndGroup(PrinterGroup::tag()); }

 private:
  graphics::Port& port_;
};

class IPMachine;

/* Encloses an image or a form in its OPI comments, if it has an OPI entry and the machine prints. */
class OPIScope : NotCopied {
 public:
  OPIScope(IPMachine& machine, KelObj stream, PrinterGroup::Kind kind);
  ~OPIScope();

  /* Whether the print job's client has handled the object, so that the proxy must not be drawn. */
  bool isDeclined() const { return declined_; }

 private:
  IPMachine& machine_;
  KelObj started_ = {}; /* the OPI dictionary, when the print port has been given it */
  bool declined_ = false;
  std::optional<OpenPrinterGroup> group_;
};

}  // namespace tovk
