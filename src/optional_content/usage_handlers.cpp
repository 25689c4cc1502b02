#include "optional_content/usage_handlers.h"

#include <algorithm>
#include <optional>

#include "document/preferences.h"
#include "optional_content/edits.h"
#include "tovk/pdoc/groups.h"
#include "tovk/pdoc/usage.h"

namespace tovk {

struct UsageHandler::Candidate {
  PDOCG group;
  KelObj usage; /* the group's Usage entry for the handler's category */
};

struct UsageHandler::Request {
  Vector<Candidate> candidates; /* never empty */
  BXAtom event;
  UsageMarks& marks;
};

namespace {

using Request = UsageHandler::Request;

void ZoomUsageHandler(const Request& request) {
  constexpr double unlimited = 1e6;
  const auto currentZoom = reinterpret_cast<PDOCZoomProc>(preferences().ocZoomProc);
  if (!currentZoom) return;
  const double zoom = currentZoom(request.candidates[0].group->registry->doc());
  for (const auto& [group, usage] : request.candidates) {
    const double min = std::max(0.0, asNumber(entryOf(usage, atoms::min)).value_or(0));
    const double max = asNumber(entryOf(usage, atoms::max)).value_or(unlimited);
    request.marks[group] = zoom >= min && zoom < (max < min ? unlimited : max);
  }
}

/* The handler for the categories Print, Export and View. If the request is for `event`, marks each group
 * ON or OFF according to the entry `stateKey` (such as PrintState) of its usage dictionary. */
template <BXAtom event, BXAtom stateKey>
void markByState(const Request& request) {
  if (request.event != event) return;
  for (const auto& [group, usage] : request.candidates) {
    const BXAtom state = nameOf(usage, stateKey);
    if (state != BXAtomNull) request.marks[group] = state == atoms::ON;
  }
}
constexpr auto PrintUsageHandler = markByState<atoms::Print, atoms::PrintState>;
constexpr auto ExportUsageHandler = markByState<atoms::Export, atoms::ExportState>;
constexpr auto ViewUsageHandler = markByState<atoms::View, atoms::ViewState>;

/* Whether `names`, a string or an array of strings, contains `text`. */
bool namesInclude(KelObj names, BXText text) {
  auto matches = [&](KelObj name) {
    return isString(name) && BXTextCmp(TextHolder(textFromString(name)).get(), text) == 0;
  };
  for (KelObj name : elementsOf(names)) {
    if (matches(name)) return true;
  }
  return matches(names);
}

void UserUsageHandler(const Request& request) {
  const auto currentUser = reinterpret_cast<PDOCUserProc>(preferences().ocUserProc);
  if (!currentUser) return;
  for (BXAtom type : {atoms::Ind, atoms::Ttl, atoms::Org}) {
    const TextHolder user(currentUser(type));
    if (!user) continue;
    for (const auto& [group, usage] : request.candidates) {
      const KelObj names = entryOf(usage, atoms::Name);
      if (nameOf(usage, atoms::Type) == type && (isString(names) || isArray(names)))
        request.marks[group] = namesInclude(names, user.get());
    }
  }
}

/* Marks ON the groups whose Lang equals the client's current language. If there is none, marks ON the
 * Preferred groups whose Lang matches that language in the first two letters. All other groups with a Lang
 * are marked OFF. */
void LanguageUsageHandler(const Request& request) {
  const auto currentLanguage = reinterpret_cast<PDOCLanguageProc>(preferences().ocLanguageProc);
  const Owned<char> tag(currentLanguage ? currentLanguage() : nullptr);
  if (!tag) return;
  const std::string_view language = tag.get();
  const bool anyExact =
      std::ranges::any_of(request.candidates, [&](const UsageHandler::Candidate& candidate) {
        const KelObj lang = entryOf(candidate.usage, atoms::Lang);
        return isString(lang) && stringBytes(lang) == language;
      });
  for (const auto& [group, usage] : request.candidates) {
    const bool preferred = nameOf(usage, atomFromText("Preferred")) == atoms::ON;
    const KelObj lang = entryOf(usage, atoms::Lang);
    if (!isString(lang)) continue;
    const std::string_view own = stringBytes(lang);
    request.marks[group] =
        anyExact ? own == language : preferred && own.substr(0, 2) == language.substr(0, 2);
  }
}

constexpr UsageHandler handlers[] = {
    {"Zoom", ZoomUsageHandler}, {"Print", PrintUsageHandler}, {"Export", ExportUsageHandler},
    {"View", ViewUsageHandler}, {"User", UserUsageHandler},   {"Language", LanguageUsageHandler},
};

BXBool allowAutoStateChanges() { return true; }

}  // namespace

const UsageHandler* UsageHandler::forCategory(BXAtom category) {
  for (const UsageHandler& handler : handlers) {
    if (atomText(category) == handler.category) return &handler;
  }
  return nullptr;
}

void UsageHandler::Apply(std::span<const PDOCG> groups, PDOCContext context, BXAtom event,
                         UsageMarks& marks) const {
  Request request{{}, event, marks};
  for (PDOCG group : groups) {
    const auto mark = marks.find(group);
    if (mark != marks.end() && !mark->second) continue;
    if (event == atoms::View && PDOCGGetUserOverride(group, context)) continue;
    const KelObj usage = PDOCGGetUsageEntry(group, atomFromText(category));
    if (!isNull(usage)) request.candidates.push_back({group, usage});
  }
  if (!request.candidates.empty()) decide(request);
}

void PDOCInit() {
  PDPrefSet(atomFromText("OCAutoStateProc"), reinterpret_cast<void*>(allowAutoStateChanges));
}

}  // namespace tovk
