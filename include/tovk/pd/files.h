/* Files that a document names or embeds. */
#ifndef TOVK_PD_FILES_H
#define TOVK_PD_FILES_H

#include "tovk/pd/types.h"

/* Takes over the conversion between file specifications and paths for the file systems of a client. */
typedef struct PDFileSpecHandlerRec {
  uint32_t size; /* sizeof(PDFileSpecHandlerRec) */
  KelObj (*newFromPath)(void* clientData, PDDoc doc, BXPathName path, BXPathName relativeTo);
  BXPathName (*acquirePath)(void* clientData, PDFileSpec spec, BXPathName relativeTo);
  void* reserved;
  BXFileSys fileSys; /* of specifications that name this handler's file system */
} PDFileSpecHandlerRec;

TOVK_API void PDRegisterFileSpecHandler(BXFileSys fileSys, const PDFileSpecHandlerRec* handler,
                                        void* clientData);
TOVK_API void PDRegisterFileSpecHandlerByName(BXAtom fileSysName, BXFileSys fileSys,
                                              const PDFileSpecHandlerRec* handler, void* clientData);
TOVK_API BXBool PDFileSpecIsValid(PDFileSpec spec);
TOVK_API PDFileSpec PDFileSpecFromKelObj(KelObj obj);
TOVK_API KelObj PDFileSpecGetKelObj(PDFileSpec spec);
TOVK_API PDDoc PDFileSpecGetDoc(PDFileSpec spec);
TOVK_API BXAtom PDFileSpecGetFileSysName(PDFileSpec spec);
TOVK_API BXFileSys PDFileSpecGetFileSys(PDFileSpec spec); /* NULL: a file system that nobody registered */
/* The path as the document has it. Answers its length; at most `size` - 1 bytes are copied. */
TOVK_API int32_t PDFileSpecGetDIPath(PDFileSpec spec, char* buffer, int32_t size);
TOVK_API BXPathName PDFileSpecAcquireBXPath(PDFileSpec spec,
                                            BXPathName relativeTo); /* release it; may be NULL */
TOVK_API PDFileSpec PDFileSpecNewFromBXPath(PDDoc doc, BXFileSys fileSys, BXPathName path,
                                            BXPathName relativeTo);

#endif
