/* Files with passwords, enciphered by another program: the user's is "user", the owner's "owner". */
#include "pdf.h"
#include "raises.h"

using namespace tovk;

namespace {

struct Given {
  const char* password;
  bool answerAnyway = false;
};

BXBool give(PDDoc doc, void* data) {
  auto* given = static_cast<Given*>(data);
  if (given->answerAnyway) return true;
  return PDDocAuthorize(doc, 3, given->password) != 0;
}

PDDoc open(const char* name, Given given) {
  BXPathName path = BXPathFromPlatformPath((std::string("data/") + name).c_str());
  PDDoc doc = nullptr;
  BXErrorCode code = attempt([&] { doc = PDDocOpenEx(path, nullptr, give, &given, false); });
  BXFileSysReleasePathName(nullptr, path);
  if (code) BXRaise(code);
  return doc;
}

const char* const files[] = {"rc4-40.pdf", "rc4-128.pdf", "aes-128.pdf"};

TEST(Security, OnlyAPasswordOpensAFile) {
  for (const char* file : files) {
    SCOPED_TRACE(file);
    EXPECT_RAISE(0x40030027, open(file, {"wrong"}));
    EXPECT_RAISE(0x40030027, open(file, {""}));
    EXPECT_RAISE(0x40030027, open(file, {nullptr, true}));
    for (const char* password : {"user", "owner"}) {
      PDDoc doc = open(file, {password});
      char title[20];
      PDDocGetInfo(doc, "Title", title, sizeof title);
      EXPECT_STREQ(title, "A secret");
      AcquiredPDPage page(doc, 0);
      BXStm contents = KelStreamOpenStm(KelDictGet(PDPageGetKelObj(page), atoms::Contents), KelStmModeDecoded);
      char data[16];
      EXPECT_EQ(BXStmRead(data, 1, sizeof data, contents), 16);
      EXPECT_EQ(std::string(data, 16), "0 0 10 10 re f  ");
      BXStmClose(contents);
      page.Release();
      PDDocClose(doc);
    }
  }
}

struct PermissionCase {
  const char* file;
  int object, operation;
  bool user;
};

TEST(Security, TheOwnersPasswordLiftsWhatTheFileForbids) {
  const PermissionCase cases[] = {
      {"rc4-40.pdf", kPDPermObjDocument, kPDPermOprPrintLow, false},
      {"rc4-40.pdf", kPDPermObjDocument, kPDPermOprModify, true},
      {"rc4-128.pdf", kPDPermObjDocument, kPDPermOprPrintLow, true},
      {"rc4-128.pdf", kPDPermObjDocument, kPDPermOprPrintHigh, false},
      {"rc4-128.pdf", kPDPermObjDocument, kPDPermOprCopy, false},
      {"aes-128.pdf", kPDPermObjDocument, kPDPermOprPrintLow, false},
      {"aes-128.pdf", kPDPermObjAnnotation, kPDPermOprCreate, true},
      {"aes-128.pdf", kPDPermObjPage, kPDPermOprReplace, false},
      {"aes-128.pdf", kPDPermObjDocument, kPDPermOprSecure, false},
  };
  for (const PermissionCase& test : cases) {
    SCOPED_TRACE(std::string(test.file) + " " + std::to_string(test.object) + " " + std::to_string(test.operation));
    PDDoc doc = open(test.file, {"user"});
    EXPECT_EQ(PDDocPermRequest(doc, test.object, test.operation, nullptr) == 0, test.user);
    EXPECT_NE(PDDocPermRequest(doc, test.object, test.operation, "wrong"), 0);
    EXPECT_NE(PDDocAuthorize(doc, 3, "owner"), 0u);
    EXPECT_EQ(PDDocPermRequest(doc, test.object, test.operation, nullptr), 0);
    EXPECT_EQ(PDDocAuthorize(doc, 3, "wrong"), 0u);
    EXPECT_EQ(PDDocPermRequest(doc, test.object, test.operation, nullptr), 0);
    PDDocClose(doc);
  }
}

TEST(Security, WhatIsForbiddenIsRefused) {
  PDDoc doc = open("aes-128.pdf", {"user"});
  AcquiredPDPage page(doc, 0);
  EXPECT_RAISE(0x40030028, PDPageRemoveKelContents(page));
  page.Release();
  EXPECT_RAISE(0x40030028, PDDocSetPageMode(doc, kPDPageModeUseThumbs));
  EXPECT_EQ(PDDocPermRequest(doc, 9, 1, nullptr), 1);
  EXPECT_EQ(PDDocPermRequest(doc, 0, 1, nullptr), 1);
  EXPECT_EQ(PDDocPermRequest(doc, 1, 26, nullptr), 2);
  EXPECT_EQ(PDDocPermRequest(doc, 2, 20, nullptr), 3);
  PDDocClose(doc);
}

}  // namespace
