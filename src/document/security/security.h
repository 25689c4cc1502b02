/* The encryption state of a document: a security handler and that handler's data. There is one such set
 * for the open file and one for the next full save.
 *
 * A handler is a record of procedures, registered under a name; the built-in one is "Standard". */
#pragma once

#include "support/atoms.h"
#include "support/memory.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/security.h"

namespace tovk {

struct RegisteredCryptHandler {
  BXAtom name;
  const PDCryptHandlerRec* record; /* owned by the client */
  void* clientData;
  BXExtension owner; /* the plug-in that registered it */
};

/* A security handler and its data for one document. The current set and the next save's set may share the
 * data. */
struct SecuritySet {
  BXAtom handler = BXAtomNull;
  void* clientData = nullptr;
  void* data = nullptr;
};

struct DocumentSecurity {
  SecuritySet current;
  SecuritySet next;
  SecuritySet offered; /* handed out by PDDocNewSecurityData for the client to fill in */
  /* The file's permission bits, with kPDPermOpen and kPDPermOwner for the passwords that were accepted. */
  uint32_t permissionWord = 0;
};

/* Returns the handler registered under `name`, or null. */
const RegisteredCryptHandler* findCryptHandler(BXAtom name);

/* A callback of a handler, or null if the handler's struct is too short to have it. */
#define TOVK_CRYPT_PROC(record, procedure) (TOVK_HAS_FIELD(record, procedure) ? (record)->procedure : nullptr)

/* Called while opening a document: finds the security handler, asks for a password if one is needed, and
 * passes the key to the object layer. Raises if the document may not be opened. */
void PDDocSetupSecurityOnOpen(PDDoc doc, PDAuthProc authorize, void* clientData);

/* Wipes and frees the document's security data. */
void releaseSecurity(PDDocRec& doc);

/* Makes the security settings for the next save the current ones. Called when the document adopts the file
 * that a save has written. */
void commitSecurity(PDDocRec& doc);

/* Holds the key that a security handler returns; the destructor wipes and frees it. */
class HandlerKey : NotCopied {
 public:
  HandlerKey(PDDoc doc, const PDCryptHandlerRec& handler, int32_t defaultVersion);
  ~HandlerKey();

  uint8_t* bytes = nullptr;
  int32_t length = 0;
  int32_t version = 0;

 private:
  PDDoc doc_;
  const PDCryptHandlerRec& handler_;
};

/* Whether the file's trailer has an encryption dictionary. */
bool KelDocIsEncrypted(KelDoc doc);

/* Whether every crypt filter of the document may be used. */
bool PDDocMayUseCryptFilters(PDDoc doc);

/* These add and remove the stream filter named Crypt for the calling thread. */
void registerCryptFilter();
void unregisterCryptFilter();

}  // namespace tovk
