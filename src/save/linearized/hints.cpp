/*
 * Turns a decoded hint stream into a Hints object and tells which page an object belongs to.
 * ParseHintStream checks the dictionary's keys and calls one TableReader method per table; as the
 * tables are read straight on from a single stream, the calls must keep the stream's order. The
 * page table has to come first: it fills hints.pages and leaves the bit width and the total of
 * shared references that later tables need. Pages, shared groups and thumbnails are stored without
 * their own object numbers and offsets, which come from running sums. Numbers that fail a check
 * raise badHintData.
 */
#include "save/linearized/hints.h"

#include <algorithm>

#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

/* Whether the hint stream's dictionary has the key of a table. The offset is only validated, since tables
 * come in a fixed order. */
bool HintKeyPresent(KelObj dict, const char* key) {
  KelObj value = KelDictGetKeyString(dict, key);
  if (isNull(value)) return false;
  // A key that is there but is not a positive integer is an error, which is different from a table
  // that is missing.
  require(isInteger(value) && KelInteger64Value(value) > 0, err::badHintData);
  return true;
}

// The parameters have 64 bits so that two 32-bit values cannot wrap around before the comparison:
// 4294967295 + 1 arrives as 4294967296 and raises.
uint32_t sum(uint64_t a, uint64_t b) {
  require(a + b <= UINT32_MAX, err::badHintData);
  return static_cast<uint32_t>(a + b);
}

/* The least size in bytes of a page, a shared object or a file: "1 0 obj 0 endobj". */
constexpr uint32_t smallestObject = 16;

// Its methods share one reader, so a field that nobody needs must still be read, or everything
// after it would be taken from the wrong position.
class TableReader {
 public:
  // The file's length limits the item counts too: 1600 bytes have room for at most 100 items of 16
  // bytes, so places() refuses 101 even if objectCount is larger.
  TableReader(BXStmRec& data, const LinearizationParams& params, uint32_t objectCount)
      : read_(data),
        params_(params),
        objectCount_(objectCount),
        mostPlaces_(std::min(objectCount, params.length / smallestObject)) {}

  // The header holds a least value and a bit width for the columns; a column then stores what each
  // page has beyond the least value. With a least count of 3, a stored 2 means 5 objects. Columns
  // follow each other whole, not page by page.
  void pages(Hints& hints) {
    const uint32_t leastObjects = read_.StmReadUInt32BE();
    const uint32_t location = place();
    const uint32_t objectBits = read_.width();
    const uint32_t leastLength = read_.StmReadUInt32BE();
    const uint32_t lengthBits = read_.width();
    read_.StmReadUInt32BE(); /* the least content stream offset */
    const uint32_t contentOffsetBits = read_.width();
    read_.StmReadUInt32BE(); /* the least content stream length */
    const uint32_t contentLengthBits = read_.width();
    const uint32_t countBits = read_.width();
    groupBits_ = read_.width();
    const uint32_t numeratorBits = read_.width();
    read_.StmReadUInt16BE(); /* the denominator */

    // The number of pages is taken from the linearization dictionary. It is checked before it
    // sizes any vector.
    const uint32_t n = places(params_.pageCount);
    hints.pages.resize(n);
    const Vector<uint32_t> objects = read_.array(n, objectBits), lengths = read_.array(n, lengthBits);
    for (uint32_t i = 0; i < n; ++i) {
      HintedPage& page = hints.pages[i];
      page.objects = sum(objects[i], leastObjects);
      page.length = sum(lengths[i], leastLength);
      // Only the first page's offset is stored. Each later page begins where the one before it
      // ends.
      page.offset = i == 0 ? location : sum(hints.pages[i - 1].offset, hints.pages[i - 1].length);
      // The first page has its own number range, and the second page starts again at 1. If
      // firstPageObj is 50 and the pages have 5, 4 and 6 objects, they begin at 50, 1 and 5.
      page.firstObj = i == 0   ? params_.firstPageObj
                      : i == 1 ? 1
                               : sum(hints.pages[i - 1].firstObj, hints.pages[i - 1].objects);
    }
    const Vector<uint32_t> counts = read_.array(n, countBits);
    for (uint32_t i = 0; i < n; ++i) {
      // The references of all pages form one sequence, so a page needs only its start and count:
      // counts of 2, 0 and 3 give the starts 0, 2 and 2.
      hints.pages[i].firstReference = references_;
      hints.pages[i].references = counts[i];
      references_ = moreReferences(references_, counts[i]);
    }
    // The group indices cannot be checked yet, because the number of groups is only known in
    // sharedGroups().
    hints.usedGroups = read_.packed(references_, groupBits_);
    hints.numerators = read_.packed(references_, numeratorBits);
    // These two columns are read only to get past them. If the width for content lengths is 0, the
    // width for page lengths is used instead.
    read_.array(n, contentOffsetBits);
    read_.array(n, contentLengthBits ? contentLengthBits : lengthBits);
  }

  void sharedGroups(Hints& hints, bool tablesFollow) {
    const uint32_t firstObj = read_.StmReadUInt32BE();
    const uint32_t location = place();
    const uint32_t onFirstPage = read_.StmReadUInt32BE();
    const uint32_t total = places(read_.StmReadUInt32BE());
    require(onFirstPage <= total, err::badHintData);
    const uint32_t objectBits = read_.width();
    const uint32_t leastLength = read_.StmReadUInt32BE();
    const uint32_t lengthBits = read_.width();
    const Vector<uint32_t> lengths = read_.array(total, lengthBits);
    hints.groups.resize(total);
    for (uint32_t i = 0; i < total; ++i) {
      SharedGroup& group = hints.groups[i];
      group.length = sum(lengths[i], leastLength);
      // Groups on the first page are numbered from its first object, the others from firstObj.
      // With firstPageObj 50, firstObj 20 and two of four groups on the first page, the objects
      // are 50, 51, 20 and 21.
      group.obj = i < onFirstPage ? sum(params_.firstPageObj, i) : sum(firstObj, i - onFirstPage);
      // The run of offsets restarts at the first group that is not on the first page. The last
      // branch is reached only for group 0 when the first page has groups.
      if (i == onFirstPage)
        group.offset = location;
      else if (i > 0)
        group.offset = sum(hints.groups[i - 1].offset, hints.groups[i - 1].length);
      else
        group.offset = hints.pages.empty() ? location : hints.pages[0].offset;
    }
    // Nothing else is read from the stream if this is the last table, so the remaining columns
    // matter only when another table comes after them.
    if (tablesFollow) {
      read_.array(total, 1); /* skips the signature flags, assuming that none is set */
      read_.array(total, objectBits);
    }
    for (uint32_t i = 0; i < references_; ++i) checkGroup(hints.usedGroups[i], hints);
  }

  HintedObjects objects() {
    const HintedObjects found = range();
    require(found.firstObj, err::badHintData);
    return found;
  }

  /* Four numbers, which are all 0 for an empty range. */
  HintedObjects range() {
    HintedObjects found;
    found.firstObj = read_.StmReadUInt32BE();
    found.offset = place();
    found.objects = read_.StmReadUInt32BE();
    found.length = read_.StmReadUInt32BE();
    // Either all three numbers are 0 or none is. The offset is left out of the check: place() has
    // added the hint stream's length, so it is not 0 even for an empty range.
    require(!found.firstObj == !found.objects && !found.firstObj == !found.length, err::badHintData);
    return found;
  }

  HintedObjects objectsWithShared(const Hints& hints) {
    HintedObjects found = range();
    const uint32_t n = moreReferences(0, read_.StmReadUInt32BE());
    // The range may be empty here as long as shared groups are listed, unlike in objects().
    require(found.firstObj || n, err::badHintData);
    found.shared = groupsOf(read_.packed(n, read_.width()), 0, n, hints);
    return found;
  }

  void thumbs(Hints& hints) {
    uint32_t obj = read_.StmReadUInt32BE();
    uint32_t offset = place();
    const uint32_t n = places(read_.StmReadUInt32BE());
    require(obj && n, err::badHintData);
    const uint32_t skipBits = read_.width();
    const uint32_t leastLength = read_.StmReadUInt32BE();
    const uint32_t lengthBits = read_.width();
    const uint32_t leastObjects = read_.StmReadUInt32BE();
    const uint32_t objectBits = read_.width();
    /* Skips the fields about objects that thumbnails share. */
    for (int unused = 0; unused < 4; ++unused) read_.StmReadUInt32BE();
    const Vector<uint32_t> skips = read_.array(n, skipBits), objects = read_.array(n, objectBits),
                           lengths = read_.array(n, lengthBits);
    hints.thumbs.resize(hints.pages.size());
    uint64_t page = 0;
    for (uint32_t i = 0; i < n; ++i, ++page) {
      // The skip counts the pages without a thumbnail before this one: skips of 0, 2 and 0 lead to
      // pages 0, 3 and 4. The 64-bit index keeps a large skip from wrapping past the check.
      page += skips[i];
      require(page < hints.thumbs.size(), err::badHintData);
      hints.thumbs[static_cast<size_t>(page)] = {obj, offset};
      offset = sum(offset, sum(lengths[i], leastLength));
      obj = sum(obj, sum(objects[i], leastObjects));
    }
  }

  void embeddedFiles(Hints& hints) {
    // The first object's number is only checked against 0; each file's own number comes from
    // `objs`.
    const uint32_t first = read_.StmReadUInt32BE();
    uint32_t offset = place();
    const uint32_t n = places(read_.StmReadUInt32BE());
    require(first && n, err::badHintData);
    const uint32_t objBits = read_.width(), objectBits = read_.width(), lengthBits = read_.width(),
                   sharedBits = read_.width();
    const Vector<uint32_t> objs = read_.array(n, objBits), objects = read_.array(n, objectBits),
                           lengths = read_.array(n, lengthBits), counts = read_.array(n, sharedBits);
    // The shared references of all files are packed together, so their total must be known before
    // they can be read. Their width is the one from the page table.
    uint32_t references = 0;
    for (uint32_t each : counts) references = moreReferences(references, each);
    const PackedNumbers groups = read_.packed(references, groupBits_);
    // The increment adds the count of the file just handled before it moves `i` on.
    for (uint32_t i = 0, next = 0; i < n; next += counts[i++]) {
      hints.embeddedFiles.push_back(
          {objs[i], objects[i], offset, lengths[i], groupsOf(groups, next, counts[i], hints)});
      offset = sum(offset, lengths[i]);
    }
  }

 private:
  /* Reads a file offset and adds the length of the hint stream, which the offsets in hint tables leave
   * out. */
  uint32_t place() { return sum(read_.StmReadUInt32BE(), params_.hintLength); }

  /* Returns `count`; raises badHintData if the file is too short to hold that many items. */
  uint32_t places(uint32_t count) const {
    require(count <= mostPlaces_, err::badHintData);
    return count;
  }

  /* Returns before + count, the new total of references to shared objects. The total needs a limit of its
   * own: references of 0 bits take no room, so the stream's length does not bound them. */
  uint32_t moreReferences(uint32_t before, uint32_t count) const {
    constexpr uint32_t most = 16 << 20;
    require(count <= objectCount_ && before + count <= most, err::badHintData);
    return before + count;
  }

  static void checkGroup(uint32_t group, const Hints& hints) {
    require(group < hints.groups.size(), err::badHintData);
  }

  /* Returns `count` indices of shared object groups from `groups`, starting at `first`. Checks each index
   * and leaves out immediate repeats. */
  static Vector<uint32_t> groupsOf(const PackedNumbers& groups, uint32_t first, uint32_t count,
                                   const Hints& hints) {
    // Only neighbours are compared, so 3, 3, 5, 3 becomes 3, 5, 3.
    Vector<uint32_t> found;
    for (uint32_t i = first; i < first + count; ++i) {
      const uint32_t group = groups[i];
      checkGroup(group, hints);
      if (found.empty() || found.back() != group) found.push_back(group);
    }
    return found;
  }

  HintReader read_;
  const LinearizationParams& params_;
  const uint32_t objectCount_, mostPlaces_;
  uint32_t groupBits_ = 0;
  uint32_t references_ = 0; /* the total number of shared references of all pages */
};

}  // namespace

int32_t Hints::PageOfObject(uint32_t obj) const {
  if (pages.empty()) return -1;
  // The first page's numbers come after those of the other pages, so any number from there on
  // counts as page 0, whatever the page's object count.
  if (obj >= pages[0].firstObj) return 0;
  // The pages from index 1 on have ascending first objects, as pages() sums them up. The search
  // finds the first page that begins after `obj`, and the candidate is the one before it.
  auto next =
      std::upper_bound(pages.begin() + 1, pages.end(), obj,
                       [](uint32_t number, const HintedPage& page) { return number < page.firstObj; });
  if (next == pages.begin() + 1) return -1;
  const HintedPage& page = *--next;
  // Numbers past the last page's objects belong to no page. If that page begins at 5 and has 6
  // objects, 7 is on it but 12 gives -1.
  return obj - page.firstObj < page.objects ? static_cast<int32_t>(next - pages.begin()) : -1;
}

Hints ParseHintStream(KelObj dict, BXStmRec& data, const LinearizationParams& params, uint32_t objectCount) {
  // The page table has no key of its own, but the key of the shared object table is mandatory.
  require(HintKeyPresent(dict, "S"), err::badHintData);
  constexpr const char* keys[] = {"T", "O", "A", "V", "E", "L", "C", "R", "B", "I"};
  // This must be known before the shared object table is read, as it decides whether that table's
  // last columns are skipped.
  const bool tablesFollow = std::any_of(std::begin(keys), std::end(keys),
                                        [&](const char* key) { return HintKeyPresent(dict, key); });
  Hints hints;
  TableReader read(data, params, objectCount);
  read.pages(hints);
  read.sharedGroups(hints, tablesFollow);
  // From here on, each table that is present is read where the previous one ended. Leaving one out
  // or swapping two would make the later ones read the wrong bytes.
  if (HintKeyPresent(dict, "T")) read.thumbs(hints);
  if (HintKeyPresent(dict, "O")) hints.outlines = read.objects();
  if (HintKeyPresent(dict, "A")) hints.articles = read.objects();
  if (HintKeyPresent(dict, "V")) hints.form = read.objectsWithShared(hints);
  if (HintKeyPresent(dict, "E")) hints.namedDests = read.objects();
  if (HintKeyPresent(dict, "L")) hints.pageLabels = read.objects();
  if (HintKeyPresent(dict, "C")) hints.structure = read.objectsWithShared(hints);
  if (HintKeyPresent(dict, "R")) hints.renditions = read.objectsWithShared(hints);
  if (HintKeyPresent(dict, "B")) read.embeddedFiles(hints);
  if (HintKeyPresent(dict, "I")) hints.info = read.objects();
  return hints;
}

}  // namespace tovk
