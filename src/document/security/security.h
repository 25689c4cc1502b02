/* How a document is protected: the handler that its encryption dictionary names, what that handler read from
 * it, and the same for the next full save.
 *
 * Handlers are records of procedures, registered under a name; the built-in one is "Standard". */
#pragma once

#include "support/atoms.h"
#include "support/memory.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/security.h"

namespace tovk {

struct RegisteredCryptHandler {
  BXAtom name;
  const PDCryptHandlerRec* record; /* the client's */
  void* clientData;
};

/* A handler, and what it knows of a document. The data may be shared by the current set and the next one. */
struct SecuritySet {
  BXAtom handler = BXAtomNull;
  void* clientData = nullptr;
  void* data = nullptr;
};

struct DocumentSecurity {
  SecuritySet current;
  SecuritySet next;
  SecuritySet offered;         /* made for a client that fills it in */
  uint32_t permissionWord = 0; /* who was authenticated, and what the file allows */
};

/* The record registered under a name; null for none. */
const RegisteredCryptHandler* findCryptHandler(BXAtom name);

/* The procedure of a handler if its record reaches that far, else null. */
#define TOVK_CRYPT_PROC(record, procedure) (TOVK_HAS_FIELD(record, procedure) ? (record)->procedure : nullptr)

/* The step of opening a document: finds the handler, asks for a password when one is needed, and hands the
 * key to the objects. Raises when the document may not be opened. */
void PDDocSetupSecurityOnOpen(PDDoc doc, PDAuthProc authorize, void* clientData);

/* Frees what the handlers read, and wipes it. */
void releaseSecurity(PDDocRec& doc);

/* After a save that the document goes on with: the next set is in force. */
void commitSecurity(PDDocRec& doc);

/* The key that the handler of the next save gives; wiped and freed with the holder. */
class HandlerKey {
 public:
  HandlerKey(PDDoc doc, const PDCryptHandlerRec& handler, int32_t defaultVersion);
  ~HandlerKey();
  HandlerKey(const HandlerKey&) = delete;
  HandlerKey& operator=(const HandlerKey&) = delete;

  uint8_t* bytes = nullptr;
  int32_t length = 0;
  int32_t version = 0;

 private:
  PDDoc doc_;
  const PDCryptHandlerRec& handler_;
};

bool KelDocIsEncrypted(KelDoc doc);

/* Whether every crypt filter of the document may be used. */
bool PDDocMayUseCryptFilters(PDDoc doc);

void registerCryptFilter();
void unregisterCryptFilter();

}  // namespace tovk
