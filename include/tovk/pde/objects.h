/* What all objects of the page content model share: types, reference counts, tags and dumps.
 *
 * These rules hold for every PDE function. "Create" and "Acquire" functions return a reference that the
 * caller gives back with PDERelease; "Get" functions return a borrowed one, unless they say otherwise. A
 * handle may be cast to PDEObject, and that of an element to PDEElement. A NULL handle or one of another type
 * raises kBXErrWrongPDEObjectType; a missing pointer or a bad index raises kBXErrBadParameter.
 *
 * Records are passed with their size in bytes, normally `sizeof` the record. With a smaller size, the last
 * fields are not stored, and count as 0 when the library reads the record.
 *
 * Objects belong to the thread that made them. They outlive their document, and a save that drops what no
 * page uses any more: what they need of it is copied into a scratch document of the library. */
#ifndef TOVK_PDE_OBJECTS_H
#define TOVK_PDE_OBJECTS_H

#include "tovk/pd/types.h"

typedef struct PDEObjectRec* PDEObject;
typedef struct PDEElementRec* PDEElement;
typedef struct PDEContentRec* PDEContent;
typedef struct PDETextRec* PDEText;
typedef struct PDETextItemRec* PDETextItem;
typedef struct PDEPathRec* PDEPath;
typedef struct PDEImageRec* PDEImage;
typedef struct PDEImageFlateRec* PDEImageFlate;
typedef struct PDEImageJPXRec* PDEImageJPX;
typedef struct PDEFormRec* PDEForm;
typedef struct PDEPSRec* PDEPS;
typedef struct PDEXObjectRec* PDEXObject;
typedef struct PDEClipRec* PDEClip;
typedef struct PDEFontRec* PDEFont;
typedef struct PDEColorSpaceRec* PDEColorSpace;
typedef struct PDEExtGStateRec* PDEExtGState;
typedef struct PDEPlaceRec* PDEPlace;
typedef struct PDEContainerRec* PDEContainer;
typedef struct PDEPatternRec* PDEPattern;
typedef struct PDEDeviceNColorsRec* PDEDeviceNColors;
typedef struct PDEShadingRec* PDEShading;
typedef struct PDEGroupRec* PDEGroup;
typedef struct PDEUnknownRec* PDEUnknown;
typedef struct PDEBeginContainerRec* PDEBeginContainer;
typedef struct PDEEndContainerRec* PDEEndContainer;
typedef struct PDEBeginGroupRec* PDEBeginGroup;
typedef struct PDEEndGroupRec* PDEEndGroup;
typedef struct PDEXGroupRec* PDEXGroup;
typedef struct PDESoftMaskRec* PDESoftMask;
typedef struct PDEReaderRec* PDEReader;
typedef struct PDEWriterRec* PDEWriter;
typedef struct JPXColorSpaceRec* JPXColorSpace;
typedef struct JPXPaletteRec* JPXPalette;

typedef enum PDEType {
  kPDEContent,
  kPDEText,
  kPDEPath,
  kPDEImage,
  kPDEForm,
  kPDEPS,
  kPDEXObject,
  kPDEClip,
  kPDEFont,
  kPDEColorSpace,
  kPDEExtGState,
  kPDEPlace,
  kPDEContainer,
  kPDESysFont,
  kPDEPattern,
  kPDEDeviceNColors,
  kPDEShading,
  kPDEGroup,
  kPDEUnknown,
  kPDEBeginContainer,
  kPDEEndContainer,
  kPDEBeginGroup,
  kPDEEndGroup,
  kPDEXGroup,
  kPDESoftMask,
  kPDESysEncoding,
  kPDEDoc,
  kPDEPage,
  kPDEReader,
  kPDEWriter,
  kPDETextItem,
  kPDEImageFlate,
  kPDEImageJPX,
  kPDEColorSpaceJPX,
  kPDEPaletteJPX,
  kPDEKelObj = 36
} PDEType;

/* Returns one of PDEType. */
TOVK_API int32_t PDEObjectGetType(PDEObject object);
/* Adds a reference. */
TOVK_API void PDEAcquire(PDEObject object);
/* Gives a reference back; the last one destroys the object. NULL is ignored. */
TOVK_API void PDERelease(PDEObject object);

/* Attaches a value of the client to an object. A key may have several values; the new one goes last. A NULL
 * `value` removes the first value under the key instead. The library never looks at the values. */
TOVK_API void PDEAddTag(PDEObject object, BXExtension client, uintptr_t key, void* value);
/* Returns the first value under the key, or NULL. */
TOVK_API void* PDEGetTag(PDEObject object, BXExtension client, uintptr_t key);
/* Removes the first value under the key, if there is one. */
TOVK_API void PDERemoveTag(PDEObject object, BXExtension client, uintptr_t key);

/* Makes the library forget which PDE objects stand for objects of the document. Those that are still
 * referenced stay usable, but new ones are made for the same document objects from now on. NULL is ignored.
 */
TOVK_API void PDEPurgeCache(PDDoc doc);

/* Stores a preference of the thread: 0 when it is off, as at first, and any other value when it is on.
 * Returns false for an unknown key or a NULL `value`. These are the keys:
 *
 * OptimizeForSpeed: content is written without temporary files, and is compressed faster but less.
 *
 * RepairContent: where the parser would raise, it goes on as viewers do. It skips damaged operators, which
 * are lost when the content is written, and reads malformed tokens as far as they make sense. Content with
 * both kinds of damage counts as corrupt, and still raises. */
TOVK_API BXBool PDEPrefGet(BXAtom key, uint16_t* value);
/* Sets one of the preferences of PDEPrefGet. Returns false for an unknown key or a NULL `value`. */
TOVK_API BXBool PDEPrefSet(BXAtom key, const uint16_t* value);

/* ---- Debugging ---- */

/* Receives a piece of text about `object`, valid during the call. */
typedef void (*PDEObjectDumpProc)(PDEObject object, const char* text, void* clientData);
/* `record` is a PDEGraphicState of `size` bytes, valid during the call. `references` tells how often elements
 * and text runs use it. */
typedef void (*PDEAttrEnumProc)(const void* record, uint32_t references, uint16_t size, void* clientData);

/* Describes an object and what it holds, down to `depth` levels; the object itself is the first level. */
TOVK_API void PDEObjectDump(PDEObject object, int32_t depth, PDEObjectDumpProc procedure, void* clientData);
/* Describes every living object of the thread: a way to find leaks. */
TOVK_API void PDELogDump(PDEObjectDumpProc procedure, void* clientData);
/* Lists the distinct PDEGraphicState records that the thread's elements share. */
TOVK_API void PDEAttrEnumTable(PDEAttrEnumProc procedure, void* clientData);
/* Does nothing: the library keeps no debug flags. */
TOVK_API void PEDebugSetFlags(uint32_t flags);
/* Does nothing: the library keeps no debug flags. */
TOVK_API void PEDebugClearFlags(uint32_t flags);
/* Returns 0: the library keeps no debug flags. */
TOVK_API uint32_t PEDebugGetFlags(void);

/* ---- Objects of documents ---- */

/* Returns a copy of `source` in the document `target`, with copies of everything that it refers to.
 * `indirect` tells whether the copy is an indirect object; a stream always is. References to objects that
 * already belong to `target` are kept, and a stream that belongs to `target` is returned as it is. */
TOVK_API KelObj PDEKelCopyRecursive(KelDoc target, KelObj source, BXBool indirect);

/* The image filters must be told the size of what they encode; otherwise they raise.
 *
 *     DCTDecode       encodeParms: Columns, Rows, Colors; QFactor if wanted
 *     JPXDecode       encodeParms: Width, Height, Colors; Quality or EncodeLosslessly if wanted
 *     JBIG2Decode     encodeParms: Width, Height
 *     CCITTFaxDecode  decodeParms: Columns; K and the other entries of the PDF standard if wanted
 */
typedef struct PDEFilterSpec {
  KelObj decodeParms; /* a dictionary, or the null object */
  /* Parameters for encoding, which are not stored in the file. If they are the null object, `decodeParms` are
   * used for encoding too. */
  KelObj encodeParms;
  BXAtom name;
  int32_t padding;
} PDEFilterSpec;

/* The filters of a stream in the order of its Filter entry. Allocate room for `numFilters` entries. */
typedef struct PDEFilterArray {
  int32_t numFilters;
  PDEFilterSpec spec[1];
} PDEFilterArray;

#endif
