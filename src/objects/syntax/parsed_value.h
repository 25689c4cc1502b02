/* What the parser read, before it belongs to a document.
 *
 * An ObjTree holds one object with everything inside it: a list of 16-byte nodes, and the bytes of the
 * names and strings. The elements of an array are adjacent, and so are the keys and values of a
 * dictionary. Reused for the next object it allocates nothing, which is what makes loading fast. ObjValue
 * is a view of one node, with checked conversions; it is as cheap to copy as two pointers and must not
 * outlive its tree.
 *
 * parser.cpp fills trees; make_object.cpp turns values into objects of a document, with the help of
 * dictionary.cpp, array.cpp, strings.cpp and streams/stream.cpp for their types. */
#pragma once

#include <cstdint>
#include <string_view>

#include "objects/entry.h"
#include "support/memory.h"

namespace tovk {

struct ObjNode {
  KelInternalType type; /* kelReference for "5 0 R"; names are kelName, whatever their length */
  uint16_t generation;  /* used by references only */
  uint32_t count;       /* number of elements, pairs or bytes; for a reference, the object number */
  union {
    int64_t integer; /* kelInteger, kelInteger64, kelBoolean */
    float real;
    uint64_t start; /* index of the first element or key in `nodes`, or of the first byte in `text` */
  };
};

class ObjValue;

struct ObjTree {
  Vector<ObjNode> nodes;
  String text;
  Vector<ObjNode> open; /* during parsing: the contents of unclosed containers */
  ObjNode root = {};    /* the object itself; for a stream, `count` and `start` describe its dictionary */
  uint32_t number = 0;  /* from the label "5 0 obj", else 0 */
  uint16_t generation = 0;
  uint64_t offset = 0;     /* offset of the object's first token in the parsed input */
  uint64_t dataOffset = 0; /* for a stream: offset of its data in the parsed input */

  ObjValue value() const;
  void clear() {
    nodes.clear();
    text.clear();
    root = {};
    number = generation = 0;
    offset = dataOffset = 0;
  }
};

class ObjValue {
 public:
  ObjValue() = default; /* the null value */
  ObjValue(const ObjTree* tree, const ObjNode* node) : tree_(tree), node_(node) {}

  KelInternalType Type() const { return node_ ? node_->type : kelNull; }
  bool IsNotNull() const { return Type() != kelNull; }
  const ObjNode& node() const { return *node_; }
  const ObjTree& tree() const { return *tree_; }

  /* The length and the elements of an array. Both raise if the value is no array. */
  uint32_t Count() const;
  ObjValue GetAt(uint32_t index) const;
  /* Returns the value of `key` in a dictionary or a stream's dictionary, or the null value. If the file
   * repeats a key, the last value counts. */
  ObjValue Get(std::string_view key) const;
  /* The entries of a dictionary, numbered from 0 in the order of the file. Neither type nor index is checked.
   */
  uint32_t pairs() const { return node_->count; }
  std::string_view keyAt(uint32_t pair) const;
  ObjValue valueAt(uint32_t pair) const {
    return {tree_, &tree_->nodes[node_->start + 2 * uint64_t{pair} + 1]};
  }

  /* These raise for a value of another type, and for a number that does not fit. The integer conversions
   * truncate a real. */
  int32_t AsInt32() const;
  uint32_t AsUInt32() const;
  int64_t AsInt64() const;
  uint64_t AsUInt64() const;
  double AsReal() const;
  bool AsBool() const;
  std::string_view AsName() const; /* without the slash */
  std::string_view AsString() const;
  uint32_t ObjectNumber() const; /* raises unless the value is a reference */
  uint16_t Generation() const;

  /* The bytes of a name or string, unchecked. */
  std::string_view text() const { return {tree_->text.data() + node_->start, node_->count}; }

 private:
  const ObjTree* tree_ = nullptr;
  const ObjNode* node_ = nullptr;
};

inline ObjValue ObjTree::value() const { return {this, &root}; }

/* Makes the object for a parsed value. If `target` is given, the value is stored in that entry, which is
 * that of the indirect object being loaded. Otherwise the result is a direct object. Strings are decrypted
 * with the key of the object that the document's KelCryptScope names. `source` is the stream that was
 * parsed. */
KelObj MakeKelObj(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target = nullptr);

/* Returns the entry that receives a parsed string, dictionary or array: `target`, or a new direct entry when
 * that is null. */
KelObjEntry* KelObjEntryForParsedValue(KelDoc doc, KelObjEntry* target);

/* MakeKelObj for one type each. They are defined in strings.cpp, dictionary.cpp, array.cpp and
 * streams/stream.cpp. */
KelObj KelStringFromParsed(KelDoc doc, ObjValue value, KelObjEntry* target);
KelObj KelDictFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target);
KelObj KelArrayFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target);
KelObj KelStreamFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target);

}  // namespace tovk
