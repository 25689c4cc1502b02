/* Handles PrinterGroups. Through them, a display list that is replayed into this port also delivers what only
 * a printer needs: PostScript XObjects, trap networks and OPI objects. */
#include "graphics/interpreter/printer_groups.h"

#include "printing/port/print_port.h"

namespace tovk {

void PDPSPrintPortImpl::BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) {
  const auto* group = dynamic_cast<const PrinterGroup*>(properties.get());
  if (tag != PrinterGroup::tag() || !group) return;
  guarded([&] {
    // The entry is pushed before the work starts, so EndGroup still finds one for this group,
    // holding `nothing`, if the group is skipped or its start raises.
    const size_t index = openGroups_.size();
    openGroups_.push_back(GroupEnd::nothing);
    if (!trappingProxy && !written().isHidden) openGroups_[index] = beginPrinterGroup(*group);
  });
}

PDPSPrintPortImpl::GroupEnd PDPSPrintPortImpl::beginPrinterGroup(const PrinterGroup& group) {
  switch (group.kind) {
    case PrinterGroup::postScript: DoPSXObject(group.object); return GroupEnd::nothing;
    case PrinterGroup::trapNetwork:
      // `where` pushes the dictionary that holds the name, and `get exec` runs the procedure from
      // it. If the name is unknown, `where` pushes just false and the line does nothing.
      out.print("/BeginTrapNetwork where {/BeginTrapNetwork get exec} if\n");
      return GroupEnd::trapNetwork;
    case PrinterGroup::opiImage:
    case PrinterGroup::opiForm: break;
  }
  if (StartOPI(group.object)) return GroupEnd::opi;
  if (group.kind == PrinterGroup::opiImage) return GroupEnd::nothing;
  // The flag is set after GSave, so the GRestore in EndGroup takes it back. Until then `canMark`
  // is false and nested groups are skipped.
  GSave();
  written().isHidden = true;
  return GroupEnd::hiddenMarks;
}

void PDPSPrintPortImpl::EndGroup(const CTAVStringAtom& tag) {
  if (tag != PrinterGroup::tag() || openGroups_.empty()) return;
  const GroupEnd end = openGroups_.back();
  openGroups_.pop_back();
  switch (end) {
    case GroupEnd::nothing: break;
    case GroupEnd::opi: endOPI(); break;
    case GroupEnd::hiddenMarks: GRestore(); break;
    case GroupEnd::trapNetwork:
      guarded([&] { out.print("/EndTrapNetwork where {/EndTrapNetwork get exec} if\n"); });
      break;
  }
}

}  // namespace tovk
