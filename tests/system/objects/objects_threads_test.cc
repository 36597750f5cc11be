/*
 * Exercises object identity, creation by class identifier, reference counting across threads, the
 * critical section and the error records. Sample counts its living instances in g_alive, and the
 * Objects fixture requires zero after each of its tests, so a leaked or doubly released object
 * fails a test that checks nothing else. The error tests share one global manager, so they first
 * clear it or flood it with records.
 */
#include <gtest/gtest.h>

#include <thread>

#include "platform/debug_output.h"
#include "system/critical_section.h"
#include "system/objects/class_registry.h"
#include "system/objects/error_manager.h"
#include "system/text/bstr.h"

namespace tabrinx {
namespace {

struct IFirst : IUnknown {
  TABRINX_INTERFACE(IFirst, IUnknown);
};
struct IFirst2 : IFirst {
  TABRINX_INTERFACE(IFirst2, IFirst);
};
struct ISecond : IUnknown {
  TABRINX_INTERFACE(ISecond, IUnknown);
};

std::atomic<int> g_alive;

class Sample final : public Implements<IFirst2, ISecond> {
 public:
  TABRINX_CLASS(Sample);
  explicit Sample(IUnknown* outer = nullptr) : Implements(outer) { ++g_alive; }
  ~Sample() override { --g_alive; }
};

class Objects : public testing::Test {
  void TearDown() override { EXPECT_EQ(g_alive, 0); }
};

TEST_F(Objects, AnswerAsOneThroughEveryInterface) {
  InterfacePtr<ISecond> second = MakeObject<Sample>();
  InterfacePtr<IFirst> first = second;
  ASSERT_NE(first, nullptr);
  EXPECT_TRUE(IsSameObject(first.Get(), second.Get()));
  EXPECT_EQ(InterfacePtr<IStream>(first), nullptr);
  EXPECT_EQ(InterfacePtr<ISupportErrorInfo>(first), nullptr);

  first.Release();
  second = InterfacePtr<Sample>(second).Get();  // the last reference, replaced by itself
  // Once `second` lets go, this pointer alone must keep the object alive.
  const InterfacePtr<IClassID> tearOff = second;
  second.Release();
  CLSID classId{};
  EXPECT_EQ(tearOff->get_CLSID(&classId), S_OK);
  EXPECT_EQ(classId, Sample::kCLSID);
}

TEST_F(Objects, AreMadeByClassIdentifier) {
  // Static, so that the lambda can reach it without a capture.
  static std::string trace;
  SetDebugSink([](std::string_view text) { trace += text; });
  InterfacePtr<IFirst> first;
  EXPECT_EQ(first.CreateInstance(Sample::kCLSID), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(trace,
            "CreateInstance of " + ToUtf8(GuidToText(Sample::kCLSID)) + " failed: 80040111\n");
  SetDebugSink(nullptr);

  // Has to follow the failed attempt above, which needs the identifier to be unknown.
  RegisterClass<Sample>(u"Sample");
  EXPECT_EQ(InterfacePtr<IStream>().CreateInstance(Sample::kCLSID), E_NOINTERFACE);
  ASSERT_EQ(first.CreateInstance(Sample::kCLSID), S_OK);
  // A count of 1 also shows that the object made for the unsupported IStream request was
  // destroyed.
  EXPECT_EQ(g_alive, 1);

  // Under COM rules an aggregated object may only be requested as IUnknown. The inner object then
  // answers for other interfaces with the identity of its outer one.
  EXPECT_EQ(InterfacePtr<ISecond>().CreateInstance(Sample::kCLSID, first), CLASS_E_NOAGGREGATION);
  const InterfacePtr<IUnknown> inner(Sample::kCLSID, first);
  EXPECT_TRUE(IsSameObject(InterfacePtr<ISecond>(inner).Get(), first.Get()));
}

TEST_F(Objects, DieOnceWhenThreadsLetGoTogether) {
  for (int round = 0; round < 200; ++round) {
    InterfacePtr<IFirst> object = MakeObject<Sample>();
    String text = u"shared";
    // The captures are copied before the thread starts, so each side owns one reference and one
    // string. The jthread joins at the end of each round.
    const std::jthread other([object, text]() mutable {
      object.Release();
      text += u'1';
    });
    object.Release();
    text += u'2';
    ASSERT_TRUE(text == u"shared2");
  }
}

std::string RecordText(int index) {
  HRESULT code = S_OK;
  Bstr text;
  VymErrorManager::Global().GetErrorRecord(index, &code, &text);
  return ToUtf8(text.View());
}

TEST(CriticalSectionTest, KeepsOthersOutUntilItsHolderHasLeftAsOftenAsEntered) {
  CriticalSection section;
  const auto isFreeForOthers = [&] {
    bool entered = false;
    // The section lets its holder in again, so only another thread can tell whether it is taken.
    // The temporary lock is released at once.
    std::thread([&] {
      entered = std::unique_lock(section.Get(), std::try_to_lock).owns_lock();
    }).join();
    return entered;
  };
  section.Enter();
  section.Enter();
  section.Leave();
  EXPECT_FALSE(isFreeForOthers());
  section.Leave();
  EXPECT_TRUE(isFreeForOthers());
}

TEST(ErrorRecords, JoinStandardTextAndDetail) {
  VymErrorManager::Global().ClearErrors();
  EXPECT_EQ(ReportError(kErrTableNotFound, u"Roads"), kErrTableNotFound);
  {
    // Silenced errors still return their code but leave no record, so index 1 below is the next
    // report.
    const ErrorSilencer silencer;
    EXPECT_EQ(ReportError(E_FAIL), E_FAIL);
  }
  ReportError(kErrTableNotFound);
  // This code has no standard text. An empty detail still gets its brackets, while a detail left
  // out gets none.
  ReportError(CLASS_E_NOAGGREGATION, String());
  EXPECT_EQ(RecordText(0), "The table was not found. [Roads]");
  EXPECT_EQ(RecordText(1), "The table was not found.");
  EXPECT_EQ(RecordText(2), " []");
  EXPECT_EQ(RecordText(3), "");
}

TEST(ErrorRecords, KeepTheNewestWhenThreadsFloodThem) {
  const auto flood = [] {
    for (size_t i = 0; i < VymErrorManager::kMaxRecords; ++i) ReportError(E_FAIL);
  };
  std::thread other(flood);
  flood();
  other.join();
  // Two floods report twice the capacity, so older records must give way for this one to come
  // last.
  ReportError(E_POINTER);
  int32_t count = 0;
  VymErrorManager::Global().GetErrorRecordCount(&count);
  EXPECT_EQ(count, VymErrorManager::kMaxRecords);
  EXPECT_EQ(RecordText(count - 1), "Invalid pointer function parameter.");
}

}  // namespace
}  // namespace tabrinx
