/* What the parser read, before it belongs to a document.
 *
 * An ObjTree holds one object with everything inside it: a list of 16-byte nodes, and the bytes of the
 * names and strings. The elements of an array are adjacent, and so are the keys and values of a
 * dictionary. Reused for the next object it allocates nothing, which is what makes loading fast. ObjValue
 * is a view of one node, with checked conversions; it is as cheap to copy as two pointers and must not
 * outlive its tree.
 *
 * parser.cpp fills trees; make_object.cpp turns values into objects of a document, with the help of
 * dictionary.cpp, array.cpp, strings.cpp and stream.cpp for their types. */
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
  uint64_t offset = 0;     /* offset of the object's first token */
  uint64_t dataOffset = 0; /* offset of a stream's first byte of data */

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

  /* Arrays; raise for anything else. */
  uint32_t Count() const;
  ObjValue GetAt(uint32_t index) const;
  /* Dictionaries and streams: the value, or null. Pairs are as in the file: the last one of a key counts. */
  ObjValue Get(std::string_view key) const;
  uint32_t pairs() const { return node_->count; }
  std::string_view keyAt(uint32_t pair) const;
  ObjValue valueAt(uint32_t pair) const {
    return {tree_, &tree_->nodes[node_->start + 2 * uint64_t{pair} + 1]};
  }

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

/* Makes the object for a parsed value. With `target`, the entry of the indirect object being loaded, the
 * value becomes that object's; otherwise it is direct. Strings are decrypted as the document's
 * KelCryptScope says. `source` is the stream that was parsed. */
KelObj MakeKelObj(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target = nullptr);

KelObj KelStringFromParsed(KelDoc doc, ObjValue value, KelObjEntry* target); /* defined in strings.cpp */
/* Defined in dictionary.cpp. */
KelObj KelDictFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target);
/* Defined in array.cpp. */
KelObj KelArrayFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target);
/* Defined in stream.cpp. */
KelObj KelStreamFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target);

}  // namespace tovk
