/*
 * Checks how tables of procedures are registered, fetched by name and replaced, and how atoms,
 * objects, buffers, streams and values share or release what they hold. Errors show up in three
 * ways: a call of a missing procedure raises, stream and store methods return a CTAVError that
 * tests true on failure, and other functions latch one until TAVTakePendingError takes it. The
 * registered interfaces and the latched error are not tied to an object of a test, so the tests
 * unregister what they add and take the errors they cause.
 */
#include "platform/tav/interfaces.h"
#include "platform/tav/streams.h"
#include "platform/values/values.h"
#include "raises.h"

using namespace tovk;

namespace {

#define TEST_NUMBER_METHODS(METHOD)              \
  METHOD(Twice, "TestNumberTwiceProc", int, int) \
  METHOD(Half, "TestNumberHalfProc", int, int)
TAV_INTERFACE(TestNumberInterface, TEST_NUMBER_METHODS)

int twice(int number) { return 2 * number; }
// The factor differs from that of twice, so the result tells which procedure ran: 4 gives 80 here
// and 8 there.
int clientsTwice(int number) { return 20 * number; }

// Called once for each method on offer. A null result keeps the present procedure, and the
// question mark in the log stands for a method that has none.
BXProcedure replaceTwice(const char* interfaceName, const char* method, const char*, BXProcedure present,
                         void* offered) {
  if (std::string_view(interfaceName) != "TestNumberInterface") return nullptr;
  *static_cast<std::string*>(offered) += std::string(method) + (present ? " " : "? ");
  return std::string_view(method) == "Twice" ? reinterpret_cast<BXProcedure>(clientsTwice) : nullptr;
}

TEST(Interfaces, AreAnsweredByNameAndCanBeReplaced) {
  EXPECT_EQ(TAVGet<TestNumberInterface>(), nullptr);
  // Half is not named and stays null. Calling it through the fetched table still raises
  // notImplemented and does not jump to a null address.
  TAVRegisterProcs(TestNumberInterface{.Twice = twice});
  const auto* numbers = TAVGet<TestNumberInterface>();
  ASSERT_TRUE(numbers);
  EXPECT_EQ(numbers->Twice(4), 8);
  EXPECT_RAISE(err::notImplemented, numbers->Half(4));

  std::string offered;
  TAVOffer(replaceTwice, &offered);
  EXPECT_EQ(offered, "Half? Twice ");
  EXPECT_EQ(TAVGet<TestNumberInterface>()->Twice(4), 80);
  EXPECT_RAISE(err::notImplemented, numbers->Half(4));

  TAVUnregister<TestNumberInterface>();
  EXPECT_EQ(TAVGet<TestNumberInterface>(), nullptr);
}

TEST(StringAtoms, OfOneTextHaveOneAddress) {
  // The string keeps its own copy of the characters, away from the literal below, so equal
  // addresses prove that the atoms share one stored text.
  std::string text = "Cyan";
  CTAVStringAtom first(text.c_str()), second("Cyan"), other("Magenta");
  EXPECT_EQ(first.text(), second.text());
  EXPECT_NE(first, other);
  first = other;
  EXPECT_STREQ(second.text(), "Cyan");
  EXPECT_EQ(first, other);
  EXPECT_EQ(CTAVStringAtom().text(), nullptr);
}

TEST(PendingError, IsTheFirstUntilItIsTaken) {
  TAVLatchError(CTAVError());
  EXPECT_FALSE(TAVErrorIsLatched());
  // An empty error does not occupy the latch, so this is the first real one. The next error is
  // dropped while this one waits.
  TAVLatchError(CTAVError("one", "GV", 3));
  TAVLatchError(CTAVError("two"));
  const CTAVError error = TAVTakePendingError();
  EXPECT_STREQ(error.what(), "one");
  EXPECT_STREQ(error.GetComponent(), "GV");
  EXPECT_EQ(error.GetID(), 3);
  EXPECT_FALSE(TAVErrorIsLatched());
  EXPECT_STREQ(TAVTakePendingError().what(), "Invalid CTAVError");
}

TEST(Objects, KeepWhatIsAttachedUntilTheLastReferenceGoes) {
  // It is static so that the callback can count without capturing, and it is reset below in case
  // the test runs more than once in a process.
  static int destroyed;
  destroyed = 0;
  int attached = 7;
  {
    CTAVContainer object = TAVMake<TAVObject>();
    object->RegisterInstance("one", &attached, [](void*) { ++destroyed; });
    // Without a callback nothing is called for this instance, so the final count is 1 and not 2.
    object->RegisterInstance("two", &destroyed, nullptr);
    CTAVContainer copy = object;
    object = copy; /* the same object: it stays */
    object = {};
    EXPECT_EQ(copy->NGetInstance("one"), &attached);
    EXPECT_EQ(copy->NGetInstance("three"), nullptr);
    EXPECT_EQ(destroyed, 0);
  }
  EXPECT_EQ(destroyed, 1);
}

TEST(SharedBuffers, GiveTheCallersMemoryBack) {
  static int released;
  released = 0;
  char memory[4] = "abc";
  {
    CTAVSharedBuff buffer(memory, 4, [](void*, void* word) { ++*static_cast<int*>(word); }, &released);
    CTAVSharedBuff copy = buffer;
    buffer = {};
    EXPECT_EQ(copy.data(), reinterpret_cast<uint8_t*>(memory));
    EXPECT_EQ(released, 0);
  }
  EXPECT_EQ(released, 1);
  EXPECT_EQ(CTAVSharedBuff(3).data()[2], 0);
  // A size that cannot be allocated gives an empty buffer that tests false.
  EXPECT_FALSE(CTAVSharedBuff(SIZE_MAX));
}

// Reads on from the number of bytes gathered so far, so blocks may have any size. An empty block
// ends the loop, and so does an error, which the caller does not learn about.
std::string contents(TAVDataStore& store) {
  std::string all;
  for (TAVDataStore::Block block; !store.GetBlock(static_cast<int64_t>(all.size()), block) && block.size;)
    all.append(reinterpret_cast<const char*>(block.data), block.size);
  return all;
}

/* A store that is longer each time it is read, and broken in the end. */
struct Growing : TAVDataStore {
  CTAVError GetBlock(int64_t position, Block& block) override {
    static const uint8_t bytes[] = "0123456789";
    if (position >= limit) return breaks ? CTAVError("broken") : CTAVError();
    block = {bytes + position, 1};
    // Reading position 2 moves the end from 4 to 5, so one pass yields 01234. A copy that first
    // measured the store and then read it would move the end twice.
    limit += position == 2;
    return {};
  }
  int64_t limit = 4;
  bool breaks = false;
};

TEST(DataStores, ReadAStreamAndKeepACopy) {
  TAVRef<TAVPositionableStream> stream = NewPositionableMemoryStream();
  const std::string text(10000, 'x');
  EXPECT_FALSE(stream->Write(text.data(), text.size()));
  // The end is at 10000 and a position beyond it is an error. The store below still reads from the
  // start, wherever the stream stands.
  EXPECT_TRUE(stream->Seek(10001));
  TAVRef<TAVDataStore> store = TAVClientDataStoreNew(stream);
  EXPECT_EQ(contents(*store), text);
  TAVRef<TAVDataStore> copy = TAVPersistDataStoreNew(*store);
  stream->Seek(0);
  stream->Write("y", 1);
  EXPECT_EQ(contents(*copy), text);

  Growing growing;
  // The object lives on the stack. The extra reference keeps the count above zero, so that no
  // release tries to delete it.
  growing.AddRef();
  EXPECT_EQ(contents(*TAVPersistDataStoreNew(growing)), "01234");
  growing.breaks = true;
  EXPECT_FALSE(TAVPersistDataStoreNew(growing));
  EXPECT_STREQ(TAVTakePendingError().what(), "broken");
}

TEST(Values, AreArraysAndDictionariesOrSayThatTheyAreNot) {
  auto dict = TAVMake<VYSDict>();
  dict->Put("Name", TAVMake<VYSString>("first"));
  dict->Put("Name", NewVYSNumber(2));
  EXPECT_EQ(dict->entries.size(), 1u);
  EXPECT_TRUE(dict->Get("Name"));
  EXPECT_TRUE(IsVYSDict(dict));
  // The second argument asks for a quiet test: a mismatch gives null and latches nothing. Without
  // it the same mismatch latches an error, which has to be taken.
  EXPECT_FALSE(IsVYSArray(dict, true));
  EXPECT_FALSE(TAVErrorIsLatched());
  EXPECT_FALSE(IsVYSArray(dict));
  EXPECT_STREQ(TAVTakePendingError().what(), "downcast from CVYSObject to CVYSArray failed");
}

}  // namespace
