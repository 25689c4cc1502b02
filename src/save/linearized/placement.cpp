/* Which objects share object streams, in which order everything is written, and under which numbers. */
#include <algorithm>

#include "objects/collection.h"
#include "objects/xref/object_table.h"
#include "save/linearized/ordering.h"

namespace tovk {
namespace {

constexpr size_t mostInStream = 100;

class Placement {
 public:
  Placement(KelDoc doc, LinOrdering& ordering)
      : doc_(doc), ordering_(ordering), holders_(ordering.records.size()) {}

  void run() {
    LinCollection& shared = ordering_.at(LinOrdering::sharedObjects);
    auto isEarlier = [&](uint32_t a, uint32_t b) { return pageOf(a) < pageOf(b); };
    std::stable_sort(shared.objects.begin(), shared.objects.end(), isEarlier);
    KelLinPrepareSequence(ordering_.firstPart);
    KelLinPrepareSequence(ordering_.mainPart);
    for (auto& page : ordering_.pages) Prepare(*page);
    for (Vector<LinSORefRec>* list : {&ordering_.formReferences, &ordering_.structureReferences,
                                      &ordering_.renditionReferences, &ordering_.mediaClipReferences})
      KelLinConvertRefs(*list);
    for (LinPart* part : {&ordering_.firstPart, &ordering_.mainPart})
      for (LinCollection* collection : part->collections) Order(*collection);
    orderFirstPage();

    ordering_.numbers.resize(ordering_.records.size() + ordering_.objectStreams.size());
    bool all = ordering_.mode == LinOrdering::allCompressed;
    KelLinNumberPart(ordering_.mainPart, all);
    KelLinNumberPart(ordering_.firstPart, all || !ordering_.objectStreams.empty());
    ordering_.size = next_;
  }

 private:
  /* The index of the page that first used the object; objects that no page met sort last. */
  uint64_t pageOf(uint32_t obj) const {
    const ObjInfoRec& record = ordering_.records[obj];
    return record.inPagePass ? record.page : UINT64_MAX;
  }

  void KelLinPrepareSequence(LinPart& part) {
    for (LinCollection* collection : part.collections) {
      KelLinDropNullObjects(*collection);
      Arrange(*collection);
    }
  }

  /* Removes the objects that have moved to another collection, and those that a client's callback has
   * destroyed since they were classified. */
  void KelLinDropNullObjects(LinCollection& collection) {
    std::erase_if(collection.objects, [&](uint32_t obj) {
      if (obj && KelDocGetLoadedEntry(doc_, obj)->state != kelFree) return false;
      ordering_.records[obj].collection = nullptr;
      return true;
    });
  }

  /* Sorts a page's shared references by first use. */
  void Prepare(LinPageCollection& page) {
    std::stable_sort(page.references.begin(), page.references.end(),
                     [](const LinSORefRec& a, const LinSORefRec& b) { return a.position < b.position; });
    /* Convert after sorting, so that an object stream gets the position of the member that the page uses
     * first. */
    KelLinConvertRefs(page.references);
  }

  /* Divides a collection's objects into uncompressed ones and the members of new object streams. */
  void Arrange(LinCollection& collection) {
    for (uint32_t obj : collection.objects) {
      KelObj value = KelObjFromEntry(KelDocGetLoadedEntry(doc_, obj));
      if (!collection.compressible || isPage(obj) || !KelObjGetCompressibility(value)) {
        collection.plain.push_back(obj);
        continue;
      }
      if (collection.streams.empty() || ordering_.objectStreams.back().members.size() >= mostInStream) {
        collection.streams.push_back(
            static_cast<LinUnit>(ordering_.records.size() + ordering_.objectStreams.size()));
        ordering_.objectStreams.push_back({&collection, {}});
      }
      ordering_.objectStreams.back().members.push_back(obj);
      collection.compressed.push_back(obj);
      holders_[obj] = collection.streams.back();
    }
  }

  bool isPage(uint32_t obj) const {
    const ObjInfoRec& record = ordering_.records[obj];
    return record.inPagePass && ordering_.pages[record.page]->page == obj;
  }

  /* Turns references to compressed objects into references to their object streams. */
  void KelLinConvertRefs(Vector<LinSORefRec>& references) {
    Set<LinUnit> streams;
    Vector<LinSORefRec> result;
    for (LinSORefRec reference : references) {
      const LinCollection* collection = ordering_.records[reference.unit].collection;
      bool isPointedTo =
          collection == &ordering_.firstPage() || collection == &ordering_.at(LinOrdering::sharedObjects);
      if (!isPointedTo) continue;
      LinUnit holder = holders_[reference.unit];
      if (holder && !streams.insert(holder).second) continue;
      result.push_back({holder ? holder : reference.unit, reference.position});
    }
    references = std::move(result);
  }

  void Order(LinCollection& collection) {
    collection.order = collection.plain;
    collection.order.insert(collection.order.end(), collection.streams.begin(), collection.streams.end());
  }

  /* Orders the first page's objects so that each content stream follows the resources that are first used
   * in it. */
  void orderFirstPage() {
    LinPageCollection& page = ordering_.firstPage();
    Set<LinUnit> done;
    page.order.clear();
    auto append = [&](LinUnit unit) {
      size_t objects = ordering_.records.size();
      const LinCollection* collection = unit < objects ? ordering_.records[unit].collection
                                                       : ordering_.objectStreams[unit - objects].collection;
      if (collection == &page && done.insert(unit).second) page.order.push_back(unit);
    };
    auto isContent = [&](uint32_t obj) {
      return ordering_.records[obj].category == LinCategory::firstPageContent;
    };
    append(page.page); /* first: the linearization dictionary locates the page by this object */
    auto plain = page.plain.begin();
    for (; plain != page.plain.end() && !isContent(*plain); ++plain) append(*plain);
    auto reference = page.references.begin();
    for (uint8_t piece = 1; plain != page.plain.end() && isContent(*plain); ++plain, ++piece) {
      for (; reference != page.references.end() && reference->position < piece; ++reference)
        append(reference->unit);
      append(*plain);
    }
    for (; reference != page.references.end(); ++reference) append(reference->unit);
    for (LinUnit stream : page.streams) append(stream);
    for (uint32_t obj : page.plain) append(obj);
  }

  void KelLinNumberPart(LinPart& part, bool withXrefStream) {
    part.first = next_;
    if (&part == &ordering_.firstPart) ordering_.dictionary = next_++;
    for (LinCollection* collection : part.collections) {
      collection->first = next_;
      for (LinUnit unit : collection->order) ordering_.numbers[unit] = next_++;
    }
    if (&part == &ordering_.firstPart) ordering_.hintStream = next_++;
    if (withXrefStream) part.xrefStream = next_++;
    part.compressed = next_;
    for (const LinCollection* collection : part.collections)
      for (uint32_t obj : collection->compressed) ordering_.numbers[obj] = next_++;
  }

  KelDoc doc_;
  LinOrdering& ordering_;
  huge_vector<LinUnit> holders_; /* by object number: the object stream that holds the object, or 0 */
  uint32_t next_ = 1;
};

}  // namespace

void KelLinNumberObjects(KelDoc doc, LinOrdering& ordering) { Placement(doc, ordering).run(); }

}  // namespace tovk
