/* Permissions of a protected document. Every operation that can be forbidden calls PDDocPermRequest, which
 * asks the security handler, then the permission handlers that the document names, then the thread's usage
 * rights handler. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/security.h"

namespace tovk {

struct RegisteredPermHandler {
  BXAtom name;
  const PDPermHandlerRec* record; /* owned by the client */
  BXExtension owner;              /* the plug-in that registered it */
};

struct DocumentPermissions {
  struct Grant {
    int32_t object, operation, count;
  };
  Vector<Grant> grants;                     /* operations that a PermissionScope allows at present */
  Vector<const PDPermHandlerRec*> handlers; /* those that apply to the document, in asking order */
  Vector<BXAtom> appliedNames;              /* the names under which `handlers` were registered */
  Vector<const PDPermHandlerRec*> running;  /* handlers whose request callback is running */
  bool announced = false; /* listeners were told that the document's permissions are known */
};

/* Raises unless the document allows the operation. */
void PDDocRequirePerm(PDDoc doc, int32_t object, int32_t operation);

/* While this object lives, requests for the operation are granted without asking a handler. */
class PermissionScope : NotCopied {
 public:
  PermissionScope(PDDoc doc, int32_t object, int32_t operation);
  ~PermissionScope();

 private:
  PDDoc doc_;
  int32_t object_, operation_;
};

/* Decides a request from the permission bits alone. Returns one of the results of PDDocPermRequest. */
int32_t judgePermission(uint32_t permissionWord, int32_t revision, int32_t object, int32_t operation);
/* Whether `operation` (a kPDPermOpr value) exists for `object` (a kPDPermObj value). */
bool permissionPairIsValid(int32_t object, int32_t operation);

/* Registers a handler for documents whose Perms dictionary has the key `name`. */
extern "C" void PDRegisterPermHandler(const char* name, const PDPermHandlerRec* handler);
extern "C" void PDRegisterUsageRightsHandler(const PDPermHandlerRec* handler); /* one for each thread */

/* The second and third stages of PDDocPermRequest. Each grants the request if it has no handler to ask. */
int32_t askPermHandlers(PDDocRec& doc, int32_t object, int32_t operation, const void* authData);
int32_t askUsageRightsHandler(PDDocRec& doc, int32_t object, int32_t operation, const void* authData);
/* Returns the entry UR3 of the catalog's Perms dictionary, or else the older entry UR. */
KelObj usageRightsEntry(PDDocRec& doc);

/* Adds to `doc.permissions.handlers` each registered handler that the catalog's Perms names and that says it
 * applies. */
void applyPermHandlers(PDDocRec& doc);
/* Tells the document's permission handlers that it closes, and forgets them. */
void releasePermissions(PDDocRec& doc);

}  // namespace tovk
