/*
 * Turns the interpreter's monitor events into calls of a client's callbacks, for a page, a form or
 * a character procedure. The entry functions build a ContentWalk on the stack and pass its address
 * to the interpreter together with ContentEnumPortProc. That function leads each event to
 * `report`, which picks the callback by the kind of event. The callback's result travels back the
 * same way and tells the interpreter whether to go on. Pages run through PDPageRunContentsToPort,
 * forms and character procedures through walkStream.
 */
#include "content/enumeration/content_walk.h"

#include <cstring>

#include "content/enumeration/handles.h"
#include "graphics/drawing/page_run.h"
#include "objects/names.h"
#include "support/geometry/fixed.h"

namespace tovk {
namespace {

// Holds a copy of the client's callbacks and its clientData for one run. The interpreter knows it
// only as a `void*`, so it must outlive the run, and the static functions must be given the
// address of a ContentWalk and nothing else.
class ContentWalk {
 public:
  ContentWalk(const ContentEnumMonitor* monitor, void* clientData) : clientData_(clientData) {
    // The client states the size of its own struct, which may be shorter or longer than ours.
    // Rounding down to whole pointers keeps half a callback from being copied: with 8-byte
    // pointers, a size of 20 becomes 16.
    const size_t wholeCallbacks = required(monitor).size / sizeof(void*) * sizeof(void*);
    // Never copies more than `monitor_` can hold. Callbacks beyond the client's size stay null
    // from the member's initializer, and so count as left out.
    memcpy(&monitor_, monitor, std::min(wholeCallbacks, sizeof monitor_));
  }

  static bool ContentEnumPortProc(IPMachine& machine, const MonitorEvent& event, void* walk) {
    return static_cast<ContentWalk*>(walk)->report(machine, event);
  }
  static bool annotationProc(PDAnnot annot, void* data) {
    const auto& walk = *static_cast<ContentWalk*>(data);
    return walk.call(walk.monitor_.annotationProc, annot);
  }

 private:
  /* Returns whether the walk goes on. A callback that the client left null lets it go on. */
  template <class Callback, class... Arguments>
  bool call(Callback callback, Arguments... arguments) const {
    return !callback || callback(arguments..., clientData_);
  }
  bool report(IPMachine& machine, const MonitorEvent& event) const;
  bool reportXObject(IPMachine& machine, const MonitorEvent& event) const;

  ContentEnumMonitor monitor_ = {};
  void* const clientData_;
};

bool ContentWalk::report(IPMachine& machine, const MonitorEvent& event) const {
  const auto graphic = [&](auto callback, HandleType type) {
    // `type` is what checkedHandle compares when the client calls a getter, so it must fit the
    // callback that receives the handle.
    PDGraphicRec handle = {type, machine, event};
    return call(callback, &handle);
  };
  const auto glyph = [&](auto callback) {
    // The callback gets six values whatever the operator had. Two operands leave the last four at
    // zero, and operands after the sixth are dropped.
    std::array<BXFixed, 6> operands = {};
    const auto numbers = event.operands.numbers();
    for (size_t i = 0; i < std::min(numbers.size(), operands.size()); ++i)
      operands[i] = BXFloatToFixed(numbers[i]);
    return call(callback, operands.data());
  };
  const auto mark = [&](int32_t kind) {
    return call(monitor_.markedContentProc, kind, event.tag, event.object);
  };
  switch (event.kind) {
    case MonitorEvent::showText:
    case MonitorEvent::showTextArray: return graphic(monitor_.textProc, HandleType::text);
    case MonitorEvent::path: return graphic(monitor_.pathProc, HandleType::path);
    case MonitorEvent::inlineImage: return graphic(monitor_.inlineImageProc, HandleType::inlineImage);
    case MonitorEvent::xObject: return reportXObject(machine, event);
    case MonitorEvent::save: return call(monitor_.saveProc);
    case MonitorEvent::restore: return call(monitor_.restoreProc);
    case MonitorEvent::charWidth: return glyph(monitor_.glyphWidthProc);
    case MonitorEvent::cacheDevice: return glyph(monitor_.glyphMetricsProc);
    case MonitorEvent::beginMarkedContent: return mark(kPDMarkedContentBegin);
    case MonitorEvent::beginMarkedContentWithProperties: return mark(kPDMarkedContentBeginWithProperties);
    case MonitorEvent::endMarkedContent: return mark(kPDMarkedContentEnd);
    // Both point operators are reported under one code, while the two begin operators have a code
    // each.
    case MonitorEvent::markPoint:
    case MonitorEvent::markPointWithProperties: return mark(kPDMarkedContentPoint);
    // Operators without a callback are passed over, and the walk goes on.
    default: return true;
  }
}

bool ContentWalk::reportXObject(IPMachine& machine, const MonitorEvent& event) const {
  const BXFixedMatrix matrix = currentMatrixOf(machine);
  // The matrix is reported before the XObject itself. If this callback returns false, the XObject
  // is not reported and the walk ends.
  if (!call(monitor_.xobjectMatrixProc, &matrix)) return false;
  const BXFixedRect box = boundsOf(machine, event);
  const KelObj name = event.operands.name();
  // A client that sets both callbacks gets only this one. xobjectRecordProc is the fallback, and
  // also receives the object, the event and the machine.
  if (monitor_.xobjectProc) return call(monitor_.xobjectProc, KelNameGetString(name).data(), &box);
  return !monitor_.xobjectRecordProc ||
         call(monitor_.xobjectRecordProc, KelNameValue(name), event.object, &box, &event, &machine);
}

/* Reports the operators of `stream`. `resources` are used if the stream has no Resources of its own. */
void walkStream(KelObj stream, KelObj resources, PDContentEnumParams& params) {
  ContentWalk walk(params.monitor, params.clientData);
  // The run gets the address of `usedContext` and can write to it, which is why `params` is not
  // const.
  IPRunContentStream(stream, resources, params.ocContext, &params.usedContext,
                     ContentWalk::ContentEnumPortProc, &walk);
}

void PDFormRunPaintProc(PDForm form, PDContentEnumParams& params) {
  const PDXObjectRec& handle = checkedHandle(form, HandleType::xObject);
  walkStream(handle.stream, handle.pageResources, params);
}

void PDCharProcRunProc(PDCharProc charProc, PDContentEnumParams& params) {
  const PDCharProcRec& handle = checkedHandle(charProc, HandleType::charProc);
  walkStream(handle.stream, handle.resources, params);
}

}  // namespace

void PDPageEnumContentsEx(PDPage page, const ContentEnumMonitor* monitor, void* clientData,
                          PDOCContext ocContext) {
  ContentWalk walk(monitor, clientData);
  PDPageRunContentsToPort(page, kPDDrawAnnotations, ContentWalk::ContentEnumPortProc, &walk, ocContext,
                          ContentWalk::annotationProc);
}

}  // namespace tovk

using namespace tovk;

// Returns 0 even if a callback ended the walk early, so the result tells the client nothing about
// that.
int32_t PDPageEnumContents(PDPage page, const ContentEnumMonitor* monitor, void* clientData) {
  edge([&] { PDPageEnumContentsEx(page, monitor, clientData, nullptr); });
  return 0;
}

void PDFormEnumPaintProcWithParams(PDForm form, PDContentEnumParams* params) {
  // Works on the client's own struct, so what the run stores in `usedContext` reaches the client.
  edge([&] { PDFormRunPaintProc(form, required(params)); });
}

void PDFormEnumPaintProc(PDForm form, const ContentEnumMonitor* monitor, void* clientData) {
  // The fields not named here keep their defaults, and what the run stores in `usedContext` is
  // lost with this local struct.
  PDContentEnumParams params = {.monitor = monitor, .clientData = clientData};
  edge([&] { PDFormRunPaintProc(form, params); });
}

void PDCharProcEnumWithParams(PDCharProc charProc, PDContentEnumParams* params) {
  edge([&] { PDCharProcRunProc(charProc, required(params)); });
}

void PDCharProcEnum(PDCharProc charProc, const ContentEnumMonitor* monitor, void* clientData) {
  PDContentEnumParams params = {.monitor = monitor, .clientData = clientData};
  edge([&] { PDCharProcRunProc(charProc, params); });
}
