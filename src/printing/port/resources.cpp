/*
 * Writes named definitions into the PostScript, and the references that use them later.
 * DefineResource leaves a mark of the save level in the resource's node, and NeedsInlineDefinition
 * tests that mark before a name is used, so a definition must come before its references and
 * counts only while its level holds. Graphics objects take another path: writeSharedObject looks
 * up a number for them and defines them ahead of the open bodies if there is none.
 */
#include "printing/port/resources.h"

#include "graphics/resources/shown_resources.h"
#include "objects/type_tests.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

// Walks the resource tree with an explicit stack, starting with `root` itself. `seen` keeps shared
// children from being visited twice and makes the walk end if resources refer to each other in a
// cycle.
bool usesFont(const CPDRes& root) {
  HashSet<const CPDRes*> seen = {&root};
  for (Vector<const CPDRes*> open = {&root}; !open.empty();) {
    const CPDRes* node = open.back();
    open.pop_back();
    if (node->kind == ResKind::font) return true;
    for (const CPDRes* child : node->children)
      if (seen.insert(child).second) open.push_back(child);
  }
  return false;
}

/* Whether a tiling pattern can be defined once for several pages. If not, the pattern is defined on each
 * page that uses it, where the pattern's fonts and inherited resources are available. */
bool isSharedTilingPattern(const CPDRes& node) {
  return !node.singlePage && isStream(node.object) && !isNull(dictOf(node.object, atoms::Resources)) &&
         !usesFont(node) && !PDPageObjHasTransparency(node.object, kPDWalkForPrinting);
}

void PSWritePSXObject(PSOutput& out, KelObj code) {
  IOStmCopyBytes(toTheEnd, *BXStmToIOStm(KelStreamOpenStm(code, KelStmModeDecodedOwnData), false),
                 &out.stream());
  // The copied code may end without white space, and the newline keeps its last token or comment
  // apart from what follows.
  out.print("\n");
}

/* Paints a form that is defined by name in the printer. */
void ExecFormResource(PDPSPrintPortImpl& port, KelObj form) {
  // The result can be ignored because DoFormXObject has already checked that the form is defined.
  EmitPSRef(port, form, ResKind::form);
  port.out.print("execform\n");
}

}  // namespace

bool canBeDefined(const PrintJob& job, const CPDRes& node) {
  const PrintParamsRec& params = job.params;
  if (node.isInline(params.psLevel)) return false;
  if (job.plates.onHost()) return node.kind == ResKind::form && params.collectResources && node.useCount > 0;
  switch (node.kind) {
    case ResKind::form: return params.collectResources && node.useCount > 0;
    case ResKind::pattern: return isSharedTilingPattern(node);
    case ResKind::halftone:
    case ResKind::spotFunction: return params.emitHalftones;
    case ResKind::shadingFunction:
    case ResKind::shading: return params.psLevel >= 3;
    case ResKind::dataSource:
    case ResKind::extGState:
    case ResKind::font:
    case ResKind::image:
    case ResKind::inlineImage:
    case ResKind::madePattern: return false;
    default: return true;
  }
}

void DefineResource(PDPSPrintPortImpl& port, CPDRes& node) {
  auto write = [&] {
    PSWriteRefName(port.out, node.object);
    // The name is already in the buffer here, so a false result is raised to have the whole output
    // discarded.
    require(WriteResourceBody(port, node.object, node.kind), err::notImplemented);
    port.out.print("/%s defineRes pop\n\n", ResKindGetName(node.kind));
  };
  // The mark is set only on success; after a failure NeedsInlineDefinition stays true for the
  // resource.
  if (port.writeUnlessDamaged(write)) node.defined = port.job.levels.mark();
}

void UndefineResource(PDPSPrintPortImpl& port, CPDRes& node) {
  PSWriteRefName(port.out, node.object);
  port.out.print("/%s undefineRes\n", ResKindGetName(node.kind));
  node.defined = {};
}

bool NeedsInlineDefinition(const PDPSPrintPortImpl& port, KelObj object, ResKind kind) {
  const CPDRes* node = port.job.resources.Find(object, kind);
  return !node || !port.job.levels.holds(node->defined);
}

bool EmitPSRef(PDPSPrintPortImpl& port, KelObj object, ResKind kind) {
  if (NeedsInlineDefinition(port, object, kind)) return false;
  PSWriteRefName(port.out, object);
  port.out.print("/%s findRes ", ResKindGetName(kind));
  return true;
}

int32_t defineAhead(PDPSPrintPortImpl& port, ResKind kind, const std::function<int32_t()>& write) {
  int32_t number = 0;
  port.writeAhead([&] {
    number = write();
    // `write` has left the object on the operand stack before its number is known. For number 7,
    // `/E7 exch` turns "object" into "/E7 object", the order that defineRes takes.
    port.out.print("/E%d exch /%s defineRes pop\n", number, ResKindGetName(kind));
  });
  return number;
}

void writeSharedObject(PDPSPrintPortImpl& port, CTAVContainer object, ResKind kind,
                       const std::function<void()>& write) {
  // A function written for a shading is numbered apart from its other form, so neither is used in
  // place of the other.
  const bool secondForm = kind == ResKind::shadingFunction;
  int32_t number = port.job.levels.FindObject(*object, secondForm);
  if (number == 0)
    number = defineAhead(port, kind, [&] {
      // The object is registered after its definition is written, so it gets no number if `write`
      // raises.
      write();
      return port.job.levels.AddObject(object, secondForm);
    });
  port.out.print("/E%d /%s findRes ", number, ResKindGetName(kind));
}

bool PDPSPrintPortImpl::DoFormXObject(KelObj form) {
  if (NeedsInlineDefinition(*this, form, ResKind::form)) return false;
  // True is returned even if nothing is painted, since the form then needs no inline copy either.
  if (canMark()) guarded([&] { ExecFormResource(*this, form); });
  return true;
}

/* Copies a PostScript XObject into the job. The graphics state is saved around it, since the port cannot
 * know what the code changes. */
void PDPSPrintPortImpl::DoPSXObject(KelObj stream) {
  if (!job.params.emitPSXObjects || !canMark()) return;
  guarded([&] {
    const bool isForm = !isNull(entryOf(stream, atoms::Subtype2));
    const KelObj code = isForm ? entryOf(stream, atoms::PS) : stream;
    if (!isStream(code)) return;
    // Colors are written only on painting, so the code would otherwise run with an outdated one.
    // Doing it before the save keeps the color known after the restore.
    selectColor(*this);
    const SavedPortState saved(*this);
    PSWritePSXObject(out, code);
  });
}

}  // namespace tovk
