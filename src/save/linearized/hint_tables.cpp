/*
 * Builds the data of the hint stream, which tells a reader where the objects of each page and
 * feature lie in the new file. The constructor first numbers the groups of the shared object
 * table, because the page table and the extended tables refer to objects by these numbers. run()
 * then writes the tables one after another into a common bit writer, and beginTable notes where
 * each one after the first starts. Within a table, the counts and bit widths precede the packed
 * arrays, since a reader needs them to unpack these. Object numbers here are those of the new
 * file, so numbering and positions must be final before this runs.
 */
#include "save/linearized/hint_tables.h"

#include <algorithm>

#include "save/linearized/hint_bits.h"
#include "support/strings.h"

namespace tovk {
namespace {

// A position is written as a numerator over 8. Four bits hold 0 to 15; LinBitWriter drops any
// higher bits.
constexpr uint32_t numeratorBits = 4, denominator = 8;

using Numbers = Vector<uint32_t>;

uint32_t largest(const Numbers& numbers) {
  return numbers.empty() ? 0 : *std::max_element(numbers.begin(), numbers.end());
}
uint32_t smallest(const Numbers& numbers) {
  return numbers.empty() ? 0 : *std::min_element(numbers.begin(), numbers.end());
}

/* Numbers written as differences from their minimum. */
struct Packed {
  // `least` is declared before `values`, so it is computed before the numbers are moved away. For
  // 120, 100 and 107, least is 100, the values become 20, 0 and 7, and width is 5. If all numbers
  // are equal, width is 0 and the array takes no space.
  explicit Packed(Numbers numbers) : least(smallest(numbers)), values(std::move(numbers)) {
    for (uint32_t& value : values) value -= least;
    width = BitLength(largest(values));
  }
  uint32_t least, width = 0;
  Numbers values;
};

class LinHintTables {
 public:
  LinHintTables(const LinOrdering& ordering, const LinPositions& positions)
      : ordering_(ordering), positions_(positions) {
    const auto& shared = *ordering.categories[LinOrdering::sharedObjects];
    // The order sets the group numbers: if the first page has 5 objects, they are groups 0 to 4
    // and the first shared object is group 5. sharedObjects() relies on this when it gives the
    // count of the first page.
    for (const LinCollection* collection :
         {static_cast<const LinCollection*>(ordering.pages[0].get()), &shared})
      for (LinUnit unit : collection->order) groups_.push_back(ordering.numbers[unit]);
    for (uint32_t group = 0; group < groups_.size(); ++group) groupOf_[groups_[group]] = group;
  }

  // The page table has no key, so it has to come first, at offset 0. Each table starts on a whole
  // byte because the arrays before it are padded.
  LinHintData run() {
    pages();
    beginTable("S");
    sharedObjects();
    thumbnails();
    generic("O", LinOrdering::outlines);
    generic("A", LinOrdering::threads);
    PutExtendedGeneric("V", LinOrdering::forms, ordering_.formReferences);
    generic("E", LinOrdering::dests);
    generic("L", LinOrdering::pageLabels);
    PutExtendedGeneric("C", LinOrdering::structure, ordering_.structureReferences);
    PutExtendedGeneric("R", LinOrdering::renditions, ordering_.renditionReferences);
    embeddedFiles();
    generic("I", LinOrdering::info);
    return {bits_.bytes(), keys_};
  }

 private:
  // Has to be called just before the table is written, as it takes the current size as the offset.
  // If the page table has 96 bytes, this adds "/S 96".
  void beginTable(const char* key) { keys_ += "/" + String(key) + " " + toString(bits_.bytes().size()); }

  const LinCollection& at(LinOrdering::Index index) const {
    return *ordering_.categories[static_cast<size_t>(index)];
  }
  static uint32_t count(const LinCollection& collection) {
    return static_cast<uint32_t>(collection.order.size());
  }
  static uint32_t length(const LinCollection& collection) { return static_cast<uint32_t>(collection.length); }
  // `first` is 0 for a collection that has no objects, as the tests before the optional tables
  // assume, so offsets needs an element 0.
  uint32_t offset(const LinCollection& collection) const { return positions_.offsets[collection.first]; }
  uint32_t SharedObjectId(LinUnit unit) const {
    auto found = groupOf_.find(ordering_.numbers[unit]);
    return found == groupOf_.end() ? 1 : found->second;
  }

  void pages() {
    // `references` has one count per page, while `identifiers` and `numerators` run on through the
    // pages. With counts 0, 2 and 1, the first two identifiers belong to the second page and the
    // last one to the third.
    Numbers objects, lengths, references, identifiers, numerators;
    for (const auto& page : ordering_.pages) {
      const bool isFirst = page == ordering_.pages[0];
      objects.push_back(count(*page));
      lengths.push_back(length(*page));
      if (isFirst && ordering_.outlinesFirst) { /* the outlines are shown with the page */
        objects.back() += count(at(LinOrdering::outlines));
        lengths.back() += length(at(LinOrdering::outlines));
      }
      /* The first page lists no shared references: its shared objects are stored with its own. */
      references.push_back(isFirst ? 0 : static_cast<uint32_t>(page->references.size()));
      if (isFirst) continue;
      for (const LinSORefRec& reference : page->references) {
        identifiers.push_back(SharedObjectId(reference.unit));
        numerators.push_back(reference.position);
      }
    }
    const Packed packedObjects(objects), packedLengths(lengths);
    const uint32_t referenceBits = BitLength(largest(references)),
                   identifierBits = BitLength(largest(identifiers));
    // The fields have no tags, so a reader knows them by their order and size alone; neither may
    // change.
    bits_.PutU32(packedObjects.least);
    bits_.PutU32(offset(*ordering_.pages[0]));
    bits_.PutU16(packedObjects.width);
    bits_.PutU32(packedLengths.least);
    bits_.PutU16(packedLengths.width);
    bits_.PutU32(0); /* the offset of the content stream is not given, since readers ignore it */
    bits_.PutU16(0);
    bits_.PutU32(0); /* least content stream length; page lengths are written as the streams' lengths */
    bits_.PutU16(packedLengths.width);
    bits_.PutU16(referenceBits);
    bits_.PutU16(identifierBits);
    bits_.PutU16(numeratorBits);
    bits_.PutU16(denominator);
    bits_.PutItem(packedObjects.values, packedObjects.width);
    bits_.PutItem(packedLengths.values, packedLengths.width);
    bits_.PutItem(references, referenceBits);
    bits_.PutItem(identifiers, identifierBits);
    bits_.PutItem(numerators, numeratorBits);
    // Written a second time, now as content stream lengths, with the width given for them in the
    // header.
    bits_.PutItem(packedLengths.values, packedLengths.width);
  }

  void sharedObjects() {
    const LinCollection& shared = at(LinOrdering::sharedObjects);
    Numbers lengths;
    for (uint32_t number : groups_) lengths.push_back(positions_.lengths[number]);
    const Packed packed(lengths);
    // Number and offset are those of the shared objects, although the groups start with the first
    // page. With 5 objects on the first page and 3 shared ones, the two counts that follow are 5
    // and 8.
    bits_.PutU32(shared.first);
    bits_.PutU32(offset(shared));
    bits_.PutU32(count(*ordering_.pages[0]));
    bits_.PutU32(static_cast<uint32_t>(groups_.size()));
    bits_.PutU16(0); /* each group is one object */
    bits_.PutU32(packed.least);
    bits_.PutU16(packed.width);
    bits_.PutItem(packed.values, packed.width);
    bits_.PutItem(Numbers(groups_.size()), 1); /* one flag per group: none has an MD5 signature */
  }

  void thumbnails() {
    const LinCollection& thumbnails = at(LinOrdering::thumbnails);
    const LinCollection& shared = at(LinOrdering::sharedThumbnails);
    if (!thumbnails.first) return;
    beginTable("T");
    /* Page index -> number of objects and of bytes in its thumbnail. */
    Map<uint32_t, std::pair<uint32_t, uint32_t>> pages;
    for (LinUnit unit : thumbnails.order) {
      // Records are indexed by unit, but lengths by the new object number, hence the translation
      // through `numbers`.
      auto& [objects, bytes] = pages[ordering_.records[unit].page];
      ++objects;
      bytes += positions_.lengths[ordering_.numbers[unit]];
    }
    Numbers without, objects, lengths;
    // Each entry counts the pages without a thumbnail since the last page with one. Thumbnails on
    // pages 0, 3 and 4 give 0, 2 and 0. This needs the pages in ascending order, which is why they
    // are kept in a Map.
    uint32_t next = 0;
    for (const auto& [page, sizes] : pages) {
      without.push_back(page - next);
      next = page + 1;
      objects.push_back(sizes.first);
      lengths.push_back(sizes.second);
    }
    const Packed packedObjects(objects), packedLengths(lengths);
    const uint32_t withoutBits = BitLength(largest(without));
    bits_.PutU32(thumbnails.first);
    bits_.PutU32(offset(thumbnails));
    bits_.PutU32(static_cast<uint32_t>(pages.size()));
    bits_.PutU16(withoutBits);
    bits_.PutU32(packedLengths.least);
    bits_.PutU16(packedLengths.width);
    bits_.PutU32(packedObjects.least);
    bits_.PutU16(packedObjects.width);
    // These four fields belong to the header and are written even when no thumbnail is shared.
    for (uint32_t value : {shared.first, offset(shared), count(shared), length(shared)}) bits_.PutU32(value);
    bits_.PutItem(without, withoutBits);
    bits_.PutItem(packedObjects.values, packedObjects.width);
    bits_.PutItem(packedLengths.values, packedLengths.width);
  }

  void fields(const LinCollection& collection) {
    for (uint32_t value : {collection.first, offset(collection), count(collection), length(collection)})
      bits_.PutU32(value);
  }

  void generic(const char* key, LinOrdering::Index index) {
    // An empty collection gets neither a table nor a key.
    if (!at(index).first) return;
    beginTable(key);
    fields(at(index));
  }

  /* All objects of the collection may be on pages, as the fields of a form usually are. Then it has only
   * references. */
  void PutExtendedGeneric(const char* key, LinOrdering::Index index, const Vector<LinSORefRec>& references) {
    if (!at(index).first && references.empty()) return;
    beginTable(key);
    fields(at(index));
    Numbers identifiers;
    for (const LinSORefRec& reference : references) identifiers.push_back(SharedObjectId(reference.unit));
    // If there are no identifiers, or all are 0, this is 0 and the array below takes no bytes.
    const uint32_t bits = BitLength(largest(identifiers));
    bits_.PutU32(static_cast<uint32_t>(identifiers.size()));
    bits_.PutU16(bits);
    bits_.PutItem(identifiers, bits);
  }

  void embeddedFiles() {
    if (ordering_.embeddedFiles.empty() || !ordering_.embeddedFiles[0]->first) return;
    beginTable("B");
    Numbers streams, objects, lengths;
    for (const auto& file : ordering_.embeddedFiles) {
      streams.push_back(file->first);
      objects.push_back(count(*file));
      lengths.push_back(length(*file));
    }
    bits_.PutU32(streams[0]);
    bits_.PutU32(positions_.offsets[streams[0]]);
    bits_.PutU32(static_cast<uint32_t>(streams.size()));
    // The widths come in the same order as the arrays below. These numbers are not reduced by a
    // minimum: streams 30 and 33 need 6 bits each, so their array has 12 bits and is padded to 2
    // bytes.
    for (const Numbers* numbers : {&streams, &objects, &lengths}) bits_.PutU16(BitLength(largest(*numbers)));
    bits_.PutU16(0); /* no shared objects */
    for (const Numbers* numbers : {&streams, &objects, &lengths})
      bits_.PutItem(*numbers, BitLength(largest(*numbers)));
  }

  const LinOrdering& ordering_;
  const LinPositions& positions_;
  LinBitWriter bits_;
  String keys_;
  /* The object number in the new file for each group of the shared object hint table: first the objects of
   * the first page, then the shared objects. */
  Numbers groups_;
  // The inverse of groups_: from an object number in the new file to its group.
  HashMap<uint32_t, uint32_t> groupOf_;
};

}  // namespace

// The ordering must have at least one page, since the first one is used without a check.
LinHintData KelLinBuildHintStream(const LinOrdering& ordering, const LinPositions& positions) {
  return LinHintTables(ordering, positions).run();
}

}  // namespace tovk
