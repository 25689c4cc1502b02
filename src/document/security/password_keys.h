/* How keys come from passwords in encrypted PDF files (ISO 32000-1, 7.6.3). */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "support/memory.h"

namespace tovk {

using PaddedPassword = std::array<uint8_t, 32>;

/* Truncates or pads a password to 32 bytes. */
PaddedPassword padPassword(std::string_view password);

struct DocumentKey {
  std::array<uint8_t, 16> bytes = {};
  ~DocumentKey() { wipe(bytes.data(), bytes.size()); }
};

/* What an encryption dictionary says about its passwords. */
struct PasswordEntries {
  int32_t revision = 3; /* 2 to 4 */
  int32_t keyLength = 16;
  std::array<uint8_t, 32> ownerEntry = {}; /* O */
  std::array<uint8_t, 32> userEntry = {};  /* U */
  uint32_t permissions = 0;                /* P */
  bool encryptMetadata = true;
  String fileID;

  /* A key of less than 16 bytes is filled up with zeros. */
  DocumentKey makeKey(const PaddedPassword& user) const;
  void setOwnerEntry(const PaddedPassword& owner, const PaddedPassword& user);
  void setUserEntry(const DocumentKey& key);

  /* Returns the document's key if `user` is the user password, else nullopt. */
  std::optional<DocumentKey> tryUser(const PaddedPassword& user) const;
  /* Returns the user password if `owner` is the owner password, else nullopt. */
  std::optional<PaddedPassword> tryOwner(const PaddedPassword& owner) const;

 private:
  std::array<uint8_t, 32> expectedUserEntry(const DocumentKey& key) const;
  DocumentKey makeOwnerKey(const PaddedPassword& owner) const;
};

}  // namespace tovk
