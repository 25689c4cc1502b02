/* Limits that keep damaged and hostile files from taking all time or memory. Each lies far above what
 * sound files need. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk::limits {

inline constexpr int nesting = 256;                /* arrays and dictionaries inside each other */
inline constexpr uint32_t loading = 32;            /* objects whose loading needs another object, nested */
inline constexpr int filterChain = 32;             /* filters of one stream */
inline constexpr uint64_t filterInput = 1 << 28;   /* bytes that the filters of a chain make for each other */
inline constexpr int64_t sampleRowBytes = 1 << 23; /* one row of an image with a predictor */
inline constexpr int progressiveScans = 1000;
inline constexpr uint64_t dctBlocks = 1 << 29;     /* visited in all scans of one JPEG image */
inline constexpr uint64_t dctBlocksKept = 1 << 24; /* of one JPEG image, 128 bytes each, for all its scans */
inline constexpr uint32_t faxColumns = 0x20000;    /* pixels in a row */
inline constexpr uint64_t bitmapPixels = uint64_t{1} << 31; /* of one black and white image */
inline constexpr uint32_t jbig2Symbols = 1 << 20;           /* that one text region can choose from */
inline constexpr int64_t bitmapBytes = 0x7FFFFFFD;          /* one decoded bitmap */
inline constexpr uint64_t wastedBytes = 1 << 28;            /* bytes read for damaged objects */
inline constexpr int purgeRounds = 1000;                    /* how often caches are asked for one request */
inline constexpr uint64_t xrefRecords = 1 << 28;   /* bytes in all cross-reference streams of a file */
inline constexpr size_t xrefSections = 1 << 14;    /* of one file: one for each time it was saved */
inline constexpr uint32_t objectNumber = 0x7FFFFF; /* the highest object number */
inline constexpr size_t metadataBytes = 1 << 26;   /* of one XMP packet */
inline constexpr size_t cmapRanges = 1 << 20;      /* of one CMap, after large ones are split */
inline constexpr size_t codeSpaceRanges = 1000;
inline constexpr size_t cidWidths = 1 << 22;         /* numbers in the W or W2 array of one font */
inline constexpr uint64_t fontProgram = 1 << 28;     /* bytes of one embedded font */
inline constexpr uint64_t fontTexts = 1 << 24;       /* bytes in all names and texts of one font */
inline constexpr uint16_t fontTables = 1000;         /* in one TrueType or OpenType font */
inline constexpr uint16_t fontCmaps = 64;            /* tables of codes in one TrueType font */
inline constexpr int charstringNesting = 32;         /* subroutines inside each other */
inline constexpr uint32_t charstringSteps = 1 << 20; /* numbers and operators that one glyph executes */
inline constexpr uint64_t fontSteps = 1 << 25;       /* and all glyphs of a font */
inline constexpr uint64_t charstrings = 1 << 26;     /* bytes of those that a written font can have */
inline constexpr size_t parsedContentBytes = size_t{3}
                                             << 29; /* in the elements of one content stream, roughly */
inline constexpr size_t parsedSaveLevels = 1 << 16; /* q without Q in content that is taken apart */
inline constexpr int32_t skippedOperators = 10000;  /* damaged ones there, when it is repaired */
inline constexpr size_t parsedOperands = 1 << 20;   /* of one operator there, with the elements of arrays */
inline constexpr size_t evaluatedText = 1 << 22;    /* units in a value that an expression computes */
inline constexpr int nestedContent = 64; /* forms, glyphs, patterns, masks and resources inside each other */
inline constexpr size_t savedStates = 4096;             /* q operators that are open at once */
inline constexpr size_t contentOperands = 1 << 16;      /* that wait for their operator */
inline constexpr size_t compiledContent = 1 << 30;      /* bytes of one compiled content stream */
inline constexpr uint64_t contentBytes = 1 << 30;       /* decoded bytes of one content stream */
inline constexpr size_t shownBytes = 1 << 20;           /* in the strings of one text-showing operator */
inline constexpr size_t clippingGlyphs = 1 << 14;       /* in the clip of one text object */
inline constexpr double repeatedWork = 1 << 29;         /* of one page, in the units of a RunBudget */
inline constexpr size_t pageCharacters = 1 << 21;       /* that a word finder takes from one page */
inline constexpr uint64_t iccProfile = 1 << 26;         /* bytes of one embedded color profile */
inline constexpr uint64_t meshData = 1 << 28;           /* bytes of one mesh shading */
inline constexpr uint64_t halftoneThresholds = 1 << 24; /* bytes of one threshold array */
inline constexpr uint64_t mergedStructure = 1 << 24;    /* items of a structure tree that one merge reads */
inline constexpr uint64_t fieldNameBytes = 1 << 26;     /* in the index of a form, with 64 for each name */

inline constexpr int visibilityNodes = 1 << 12;      /* operators and groups in one visibility expression */
inline constexpr uint32_t visibilityTries = 1 << 16; /* combinations of states tried to show some content */
inline constexpr int layerOrderNesting = 64;         /* arrays inside each other in a copied Order */
inline constexpr uint32_t walkedElements = 1 << 24;  /* of one walk through page content and its forms */
inline constexpr int32_t markedContentID = 1 << 20;  /* the highest MCID: it is an index into an array */
inline constexpr size_t heldPostScript = 1
                                         << 29; /* bytes in the open forms, cells and glyphs of a print job */
inline constexpr int postScriptBodies = 64;     /* those, and functions, inside each other */

}  // namespace tovk::limits
