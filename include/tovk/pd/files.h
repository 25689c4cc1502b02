/* File specifications: the files that a document names or embeds.
 *
 * Attachments have no functions of their own. They are the values of the name tree EmbeddedFiles
 * (PDDocGetNameTree) and the FS entries of FileAttachment annotations. Their data is read like that of any
 * stream:
 *
 *     KelObj stream = KelDictGetKeyString(KelDictGetKeyString(spec, "EF"), "F");
 *     BXStm data = KelStreamOpenStm(stream, KelStmModeDecodedOwnData);
 */
#ifndef TOVK_PD_FILES_H
#define TOVK_PD_FILES_H

#include "tovk/pd/types.h"

/* Takes over the conversion between file specifications and paths for the file systems of a client. */
typedef struct PDFileSpecHandlerRec {
  uint32_t size; /* sizeof(PDFileSpecHandlerRec) */
  /* Returns a file specification for `path`, relative to the file `relativeTo` unless that is NULL; the
   * null object when there can be none. */
  KelObj (*newFromPath)(void* clientData, PDDoc doc, BXPathName path, BXPathName relativeTo);
  /* Returns the path of a file specification, which the caller releases; NULL: the library converts it
   * itself. */
  BXPathName (*acquirePath)(void* clientData, PDFileSpec spec, BXPathName relativeTo);
  void* reserved;
  BXFileSys fileSys; /* what PDFileSpecGetFileSys returns for this handler's specifications */
} PDFileSpecHandlerRec;

/* As PDRegisterFileSpecHandlerByName, with the name of `fileSys`. */
TOVK_API void PDRegisterFileSpecHandler(BXFileSys fileSys, const PDFileSpecHandlerRec* handler,
                                        void* clientData);
/* Registers a handler, in place of an earlier one, for specifications that name `fileSysName` in documents on
 * `fileSys` (NULL: the default one). The record must live until the library stops. Raises kBXErrBadParameter
 * for a NULL record or a wrong size. */
TOVK_API void PDRegisterFileSpecHandlerByName(BXAtom fileSysName, BXFileSys fileSys,
                                              const PDFileSpecHandlerRec* handler, void* clientData);
/* Whether the file specification is a string or a dictionary. */
TOVK_API BXBool PDFileSpecIsValid(PDFileSpec spec);
/* Returns the object as a file specification. Raises kBXErrBadFileSpec unless it is a string or a dictionary,
 * as do the other functions below. */
TOVK_API PDFileSpec PDFileSpecFromKelObj(KelObj obj);
/* The object itself. Raises nothing: it may be the null object of an action without a file. */
TOVK_API KelObj PDFileSpecGetKelObj(PDFileSpec spec);
/* The document that holds the file specification, without a new reference. */
TOVK_API PDDoc PDFileSpecGetDoc(PDFileSpec spec);
/* The FS entry, or else the name of the file system of the document's file. */
TOVK_API BXAtom PDFileSpecGetFileSysName(PDFileSpec spec);
/* The file system that PDFileSpecGetFileSysName names. NULL for URL, and for another name than that of the
 * document's own file system when no handler is registered for it. */
TOVK_API BXFileSys PDFileSpecGetFileSys(PDFileSpec spec);
/* Copies the path as the document has it, cut to `size` bytes with a terminator, and returns its whole
 * length. `buffer` may be NULL. */
TOVK_API int32_t PDFileSpecGetDIPath(PDFileSpec spec, char* buffer, int32_t size);
/* Returns the path, to be released with BXFileSysReleasePathName; NULL when there is no such file. A relative
 * path starts in the folder of the file `relativeTo`. The path comes from the document and may name any file,
 * so check it before opening the file. */
TOVK_API BXPathName PDFileSpecAcquireBXPath(PDFileSpec spec, BXPathName relativeTo);
/* Returns a new specification for `path`, relative to the file `relativeTo` unless that is NULL; the null
 * object when the path cannot be written as a file specification. Raises kBXErrNotPermitted. */
TOVK_API PDFileSpec PDFileSpecNewFromBXPath(PDDoc doc, BXFileSys fileSys, BXPathName path,
                                            BXPathName relativeTo);

#endif
