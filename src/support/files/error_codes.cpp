/*
 * Translates errno values into the library's error codes by searching a small table, in which
 * several errno values may share one code.
 */
#include "support/files/error_codes.h"

#include <cerrno>

namespace tovk {
namespace {

struct Meaning {
  int error;
  BXErrorCode code;
};

constexpr Meaning meanings[] = {
    {0, 0},
    {ENOENT, err::fileNotFound},
    {ENOTDIR, err::fileNotFound},
    {ELOOP, err::fileNotFound},
    {EACCES, err::fileNoAccess},
    {EPERM, err::fileNoAccess},
    {EROFS, err::diskLocked},
    {EEXIST, err::fileExists},
    {EWOULDBLOCK, err::fileInUse},
    {EBUSY, err::fileBusy},
    {ETXTBSY, err::fileBusy},
    {ENOTEMPTY, err::fileBusy},
    {ENOSPC, err::diskFull},
    {EDQUOT, err::diskFull},
    {EFBIG, err::fileTooBig},
    {EOVERFLOW, err::fileTooBig},
    {EIO, err::fileIO},
    {ENODEV, err::diskMissing},
    {ENXIO, err::diskMissing},
    {ESTALE, err::diskMissing},
    {EISDIR, err::fileOpenFailed},
    {ESPIPE, err::fileOpenFailed},
    {EBADF, err::fileWrite}, /* a write to a file opened for reading */
    {ENOMEM, err::outOfMemory},
    {EMFILE, err::systemTooManyFiles},
    {ENFILE, err::systemTooManyFiles},
};

}  // namespace

BXErrorCode codeForErrno(int error) {
  for (const Meaning& meaning : meanings) {
    // The first match wins, and 0 is an entry of its own, so success stays 0. ESTALE, for example,
    // gives err::diskMissing, while a value that is not in the table, such as EINVAL, falls
    // through to the general err::fileError.
    if (meaning.error == error) return meaning.code;
  }
  return err::fileError;
}

}  // namespace tovk
