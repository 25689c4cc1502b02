/* Limits that keep damaged and hostile files from taking all time or memory. Each lies far above what
 * sound files need. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk::limits {

/* A limit that grows with the size of the document, since a few kilobytes need no gigabyte.
 * KelDocLimit (objects/document.h) computes it. */
struct Growing {
  double least, perStoredByte, most;
};

inline constexpr int nesting = 256;                /* arrays and dictionaries inside each other */
inline constexpr size_t parsedValues = 1 << 22;    /* values in one object */
inline constexpr uint32_t loading = 32;            /* nested loads: an object needs another to load */
inline constexpr int filterChain = 32;             /* filters of one stream */
inline constexpr uint64_t filterInput = 1 << 28;   /* bytes passed between the filters of a chain */
inline constexpr int64_t sampleRowBytes = 1 << 23; /* one row of an image with a predictor */
inline constexpr int progressiveScans = 1000;      /* scans of one JPEG image */
inline constexpr uint64_t dctBlocks = 1 << 29;     /* block visits in all scans of one JPEG image */
/* Blocks of one JPEG image, 128 bytes each, that are kept in memory between its scans. Without further
 * compression, a byte of the file holds 8 of them at most. */
inline constexpr Growing dctBlocksKept = {1 << 20, 8, 1 << 24};
/* Samples in one tile of a JPEG 2000 image, which take 4 bytes each while they are decoded. */
inline constexpr Growing jpxTileSamples = {1 << 27, 1 << 9, 1 << 28};
inline constexpr uint32_t faxColumns = 0x20000;             /* pixels in a row of a CCITT fax image */
inline constexpr uint64_t bitmapPixels = uint64_t{1} << 31; /* pixels of one bilevel image */
inline constexpr uint32_t jbig2Symbols = 1 << 20;           /* symbols available to one text region */
inline constexpr int64_t bitmapBytes = 0x7FFFFFFD;          /* bytes of one decoded bitmap */
inline constexpr uint64_t wastedBytes = 1 << 28;            /* bytes read for damaged objects */
inline constexpr int purgeRounds = 1000;                    /* cache purges for one failed allocation */
inline constexpr uint64_t xrefRecords = 1 << 28; /* bytes in all cross-reference streams of a file */
inline constexpr size_t xrefSections = 1 << 14;  /* cross-reference sections of one file */
/* Bytes in the trailers of all cross-reference sections of a file, and in the white space before them. */
inline constexpr uint64_t trailerBytes = 1 << 26;
inline constexpr uint64_t hiddenEntries = 1 << 24; /* entries in the XRefStm of all tables of a hybrid file */
inline constexpr uint32_t objectNumber = 0x7FFFFF; /* the highest object number */
/* The most objects that an incremental save parses in search of dangling references. */
inline constexpr uint32_t danglingSearch = 100'000;
/* Uses of shared objects by pages that the hint tables of one linearized file list. */
inline constexpr size_t sharedReferences = 1 << 26;
inline constexpr size_t metadataBytes = 1 << 26; /* bytes of one XMP packet */
/* Bytes of all names in an XMP packet, each counted with its namespace. */
inline constexpr size_t metadataNames = 1 << 28;
inline constexpr uint64_t programText = 1 << 26;     /* bytes of one CMap or calculator function */
inline constexpr size_t cmapRanges = 1 << 20;        /* ranges of one CMap, after splitting large ones */
inline constexpr size_t codeSpaceRanges = 1000;      /* codespace ranges of one CMap */
inline constexpr int32_t encodingDifferences = 4096; /* elements that are read of one Differences array */
inline constexpr size_t glyphClasses = 64;   /* entries that are read of a font descriptor's FD dictionary */
inline constexpr size_t cidWidths = 1 << 22; /* numbers in the W or W2 array of one font */
inline constexpr uint64_t fontProgram = 1 << 28;     /* bytes of one embedded font */
inline constexpr uint64_t fontTexts = 1 << 24;       /* bytes in all names and texts of one font */
inline constexpr uint16_t fontTables = 1000;         /* tables of one TrueType or OpenType font */
inline constexpr uint16_t fontCmaps = 64;            /* cmap subtables of one TrueType font */
inline constexpr int charstringNesting = 32;         /* subroutines inside each other */
inline constexpr uint32_t charstringSteps = 1 << 20; /* numbers and operators that one glyph executes */
inline constexpr uint64_t fontSteps = 1 << 25;       /* numbers and operators, for all glyphs of a font */
inline constexpr uint64_t charstrings = 1 << 26;     /* charstring bytes of one written CFF font */
/* Approximate bytes of the elements that are parsed from one content stream. */
inline constexpr Growing parsedContentBytes = {1 << 27, 1 << 12, size_t{3} << 29};
inline constexpr size_t parsedSaveLevels = 1 << 16; /* open q operators while parsing elements */
/* Damaged operators that are skipped while content is parsed into elements. */
inline constexpr int32_t skippedOperators = 10000;
/* Operands of one operator, or items of one array, while content is parsed into elements. */
inline constexpr size_t parsedOperands = 1 << 20;
inline constexpr size_t evaluatedText = 1 << 22; /* UTF-16 units of one value in BXTextEval */
inline constexpr int nestedCallbacks = 16;       /* cancel callbacks that draw a page, inside each other */
inline constexpr int nestedContent = 64; /* forms, glyphs, patterns, masks and resources inside each other */
inline constexpr size_t savedStates = 4096;        /* open q operators in the interpreter */
inline constexpr size_t contentOperands = 1 << 16; /* operands waiting for their operator */
/* Bytes of one content stream, compiled and decoded. The second holds for object streams too. */
inline constexpr Growing compiledContent = {1 << 27, 1 << 9, 1 << 30},
                         contentBytes = {1 << 28, 1 << 10, 1 << 30};
inline constexpr size_t shownBytes = 1 << 20;     /* bytes shown by one text operator */
inline constexpr size_t clippingGlyphs = 1 << 14; /* glyphs in the clip of one text object */
/* Work for one page, in the cost units of graphics/interpreter/run_budget.h. */
inline constexpr Growing pageWork = {1 << 30, 1 << 14, 1e15};
inline constexpr size_t pageCharacters = 1 << 21;       /* characters extracted from one page */
inline constexpr uint64_t iccProfile = 1 << 26;         /* bytes of one embedded color profile */
inline constexpr uint64_t meshData = 1 << 28;           /* bytes of one mesh shading */
inline constexpr uint64_t halftoneThresholds = 1 << 24; /* bytes of one threshold array */
inline constexpr uint64_t mergedStructure = 1 << 24;    /* items of a structure tree that one merge reads */
/* Direct objects that one merge copies again because the page tree lists their page more than once. */
inline constexpr uint64_t repeatedPageItems = 1 << 22;
/* Bytes of all field names in the index of an interactive form, counting 64 extra for each name. */
inline constexpr uint64_t fieldNameBytes = 1 << 26;

inline constexpr int visibilityNodes = 1 << 12; /* operators and groups in one visibility expression */
/* Combinations of optional content states that are tried in order to make some content visible. */
inline constexpr uint32_t visibilityTries = 1 << 16;
inline constexpr int layerOrderNesting = 64;        /* arrays inside each other in a copied Order */
inline constexpr uint32_t walkedElements = 1 << 24; /* elements in one walk of a page and its forms */
inline constexpr int32_t markedContentID = 1 << 20; /* the highest MCID: it is an index into an array */
/* Bytes that a print job buffers for unfinished bodies: forms, pattern cells and Type 3 glyphs. */
inline constexpr size_t heldPostScript = 1 << 29;
inline constexpr int postScriptBodies = 64; /* nested bodies and functions in a print job */

}  // namespace tovk::limits
