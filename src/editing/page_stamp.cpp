#include "editing/page_stamp.h"

#include "content/kel_utilities.h"
#include "content/page_cache.h"
#include "content/state.h"
#include "content/writer/tokens.h"
#include "content/writer/write_buffer.h"
#include "document/document.h"
#include "editing/containers.h"
#include "objects/entries.h"
#include "objects/images/inline_image.h"
#include "objects/streams/filters.h"
#include "objects/syntax/tokenizer.h"
#include "objects/walks/guarded_walks.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* What a content stream can leave open, in the order in which it must be closed. */
struct Bracket {
  std::string_view closing;
  std::array<std::string_view, 2> openings;
};
constexpr Bracket brackets[] = {
    {")", {"("}}, {"]", {"["}}, {">>", {"<<"}}, {"ET", {"BT"}}, {"EMC", {"BMC", "BDC"}}, {"Q", {"q"}}};
constexpr size_t string = 0, array = 1, textObject = 3;

/* Counts the brackets of a content stream that do not match. */
struct Unmatched {
  std::array<size_t, std::size(brackets)> open = {};
  size_t restores = 0; /* Q operators without a q */

  void note(const KelToken& token) {
    for (size_t i = 0; i < std::size(brackets); ++i) {
      const auto& [closing, openings] = brackets[i];
      if (token.is(closing) && open[i] > 0)
        --open[i];
      else if (token.is(closing))
        restores += token.is("Q");
      else if (token.is(openings[0]) || token.is(openings[1]))
        ++open[i];
    }
  }
};

Unmatched unmatchedIn(KelDoc doc, KelObj contents, KelObj resources) {
  Unmatched found;
  BXErrorCode damage = 0; /* of a stream that is left out, as viewers do */
  IOStm content;
  if (unlessDamaged([&] { content = KelContentsOpenStm(contents, &damage); })) return found;
  KelToken token;
  token.acceptsLongNames = token.guesses = true;
  do {
    const BXErrorCode fault = unlessDamaged([&] {
      KelReadToken(*content, true, token);
      if (token.is("BI"))
        skipInlineImage(doc, content, resources);
      else
        found.note(token);
    });
    if (fault == err::unterminatedString) found.open[string] = token.openParentheses;
    if (fault && content->GetByte() < 0) break;
  } while (token.type != KelTokenNone);
  /* Viewers read different amounts of damaged data. Most often, text is cut off somewhere. */
  if (content->broken) {
    for (size_t i : {string, array, textObject}) found.open[i] = std::max<size_t>(found.open[i], 1);
  }
  return found;
}

String repeated(std::string_view word, size_t times) {
  String text;
  for (times = std::min(times, limits::parsedSaveLevels); times > 0; --times) text.append(word).append(" ");
  return text;
}

/* Adds `value` to a category of `resources` under a name that is free there: `stem` and a number. */
String addResource(KelObj resources, BXAtom category, const char* stem, KelObj value) {
  const KelObj present = KelDictGet(resources, category);
  const KelObj entries =
      isDict(present) ? indirectCopy(present) : KelNewDict(KelObjGetDoc(resources), true, 1);
  KelDictPut(resources, category, entries);
  String name;
  for (int32_t number = 0; name.empty() || !isNull(KelDictGetKeyString(entries, name.c_str())); ++number)
    name = stem + String(std::to_string(number).c_str());
  KelDictPutKeyString(entries, name.c_str(), value);
  return name;
}

/* Returns `make()`. For an indirect `key` that is done once, and the result kept in `known`. */
template <class Value, class Make>
Value once(HashMap<uint64_t, Value>& known, KelObj key, Make make) {
  if (!key.indirect) return make();
  const auto found = known.find(KelObjIdentity(key));
  return found != known.end() ? found->second : known.emplace(KelObjIdentity(key), make()).first->second;
}

}  // namespace

PageStamp::Resources PageStamp::addToResources(KelObj pageResources) const {
  Resources added;
  added.dict = isDict(pageResources) ? indirectCopy(pageResources) : KelNewDict(doc_, true, 2);
  added.form = addResource(added.dict, atoms::XObject, "Fm", form_);
  if (isDict(extGState_)) added.extGState = addResource(added.dict, atoms::ExtGState, "GS", extGState_);
  return added;
}

PageStamp::Frame PageStamp::frameAround(KelObj contents, KelObj resources) const {
  const Unmatched found = unmatchedIn(doc_, contents, resources);
  String after = "\n"; /* ends a comment at the end of the contents */
  for (size_t i = 0; i < std::size(brackets); ++i) after += repeated(brackets[i].closing, found.open[i]);
  return {repeated("q", found.restores + 1), after + "Q "};
}

String PageStamp::Resources::painting(const PDEDoubleMatrix& matrix) const {
  constexpr int decimals = 7;
  const CountedPointer<PDEWriteBuf> buffer(new PDEWriteBuf);
  PDEWriteBufPutMatrix(*buffer, matrix, decimals);
  String numbers(BXStmRec::longestText * 6, ' ');
  numbers.resize(buffer->PDEWriteBufOpenReadStm()->Read(numbers.data(), numbers.size()));
  return "q " + numbers + "cm " + (extGState.empty() ? "" : "/" + extGState + " gs ") + "/" + form + " Do Q";
}

KelObj PageStamp::streamOf(const String& operators) {
  /* Compressed, however short: an edited page is written back with the filters of its first stream. */
  const PDEFilters flate = {{.name = atoms::FlateDecode}};
  KelObj& stream = streams_[operators];
  if (!isStream(stream))
    stream = newStream(KelNewDict(doc_, false, 0), flate, BXMemReadStmNew(operators.data(), operators.size()),
                       StreamData::decoded);
  return stream;
}

void PageStamp::addTo(PDPage page, const PDEDoubleMatrix& matrix) {
  const KelObj pageObj = checked(page).page;
  const KelObj pageResources = KelDictGetInherited(pageObj, atoms::Resources);
  const KelObj contents = KelDictGet(pageObj, atoms::Contents);
  const Resources resources = once(resources_, pageResources, [&] { return addToResources(pageResources); });
  Frame frame;
  if (onTop_) frame = once(frames_, contents, [&] { return frameAround(contents, pageResources); });

  const KelObj streams = KelNewArray(doc_, false, 3);
  if (onTop_) append(streams, streamOf(frame.before));
  if (!onTop_) append(streams, streamOf(resources.painting(matrix)));
  for (KelObj stream : itemsOf(contents)) append(streams, stream);
  if (onTop_) append(streams, streamOf(frame.after + resources.painting(matrix)));
  KelDictPut(pageObj, atoms::Contents, streams);
  KelDictPut(pageObj, atoms::Resources, resources.dict);
  updateLastModified(pageObj);
  contentState().pageCache->announceNewContents(page);
}

}  // namespace tovk
