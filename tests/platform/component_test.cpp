// Components, class factories and the object map, tested with classes defined here.
#include "platform/component.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/answer.h"
#include "platform/class_factory.h"
#include "support/persisted.h"

namespace vorn {

struct IReader : IUnknown {
  static constexpr Guid iid{"5A9C1D10-0001-4000-8000-000000000001"};
  virtual HRESULT get_Value(int32_t* value) noexcept = 0;
};
struct IEditor : IReader {
  static constexpr Guid iid{"5A9C1D10-0001-4000-8000-000000000002"};
  virtual HRESULT put_Value(int32_t value) noexcept = 0;
};
// Has only the id inherited from IReader. HasOwnId must tell this apart from an id of its own, or
// the type would pass for IReader in a query.
struct IInheritsId : IReader {};
static_assert(HasOwnId<IUnknown> && HasOwnId<IEditor> && !HasOwnId<IInheritsId> && !HasOwnId<Ref<IReader>>);
struct ISecret : IUnknown {
  static constexpr Guid iid{"5A9C1D10-0001-4000-8000-000000000003"};
  virtual HRESULT Open() noexcept = 0;
};

// Shared by all tests here, so a test sets it to 0 before it counts.
static int finalReleases = 0;

// IReader is answered with the IEditor pointer, which works because IEditor derives from IReader.
// ISecret is answered only while offers returns true, which depends on the current value, so it is
// refused at first.
class Counter : public Implements<Counter, Also<IReader, IEditor>, IEditor, When<ISecret>> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid{"5A9C1D10-0000-4000-8000-000000000001"}, .name = u"Counter", .errorSource = u"test.Counter"};
  bool offers(const ISecret*) const noexcept { return value_ > 0; }
  HRESULT get_Value(int32_t* value) noexcept override { return answer(value, value_); }
  HRESULT put_Value(int32_t value) noexcept override {
    value_ = value;
    return S_OK;
  }
  HRESULT Open() noexcept override { return S_OK; }
  void FinalRelease() noexcept override {
    ++finalReleases;
    // Takes and drops a reference while the object is already being released. If that reached zero
    // again in the ordinary way, FinalRelease would run a second time.
    static_cast<void>(query<IReader>(static_cast<IEditor*>(this)));  // must not destroy the object again
  }

 private:
  int32_t value_ = 0;
};

// Adds IClone to what Counter has and takes ISecret away, whatever offers says. Its class
// information gives no errorSource, and the tests expect no ISupportErrorInfo from it, unlike from
// Counter.
class LoudCounter final : public Implements<LoudCounter, Refuse<ISecret>, IClone, Extends<Counter>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"5A9C1D10-0000-4000-8000-000000000002"}, .name = u"LoudCounter"};
  HRESULT Clone(IClone**) noexcept override { return E_NOTIMPL; }
  HRESULT Assign(IClone*) noexcept override { return E_NOTIMPL; }
  HRESULT IsEqual(IClone*, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT IsIdentical(IClone*, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
};

class Throwing final : public Implements<Throwing, IReader> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"5A9C1D10-0000-4000-8000-000000000003"}};
  // Throws an int, which a handler for std::exception alone would miss. The creation must turn it
  // into E_FAIL.
  Throwing() { throw 1; }
  HRESULT get_Value(int32_t*) noexcept override { return E_NOTIMPL; }
};

// Calls canUnload from its constructor, as a host callback might.
class ChecksUnloadInConstructor final : public Implements<ChecksUnloadInConstructor, IReader> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"5A9C1D10-0000-4000-8000-000000000008"},
                                   .name = u"ChecksUnloadInConstructor"};
  // The test must set this before it creates the object, because the constructor uses it at once.
  static inline const ObjectMap* map = nullptr;
  ChecksUnloadInConstructor() { EXPECT_FALSE(map->canUnload()); }
  HRESULT get_Value(int32_t*) noexcept override { return E_NOTIMPL; }
};

class Watchful final : public Implements<Watchful, IUnloadNotify> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"5A9C1D10-0000-4000-8000-000000000009"}, .name = u"Watchful"};
  static inline int checks = 0;
  // Counts the call and returns E_FAIL, which must not keep the library loaded.
  HRESULT OnUnloadCheck() noexcept override { return ++checks, E_FAIL; }
};

static constexpr Guid kPerThread{"5A9C1D10-0000-4000-8000-000000000004"};
static constexpr Guid kPerProcess{"5A9C1D10-0000-4000-8000-000000000005"};
static constexpr Guid kRow{"5A9C1D10-0000-4000-8000-000000000006"};
// The order matters. The last row repeats the id of the first, and the lookup test takes its rows
// from the end, so Row must stay among the last five.
static constexpr ClassRow kRows[] = {
    {u"Counter", Counter::about.clsid, classMaker<Counter>},
    {u"LoudCounter", LoudCounter::about.clsid, classMaker<LoudCounter>},
    {u"Throwing", Throwing::about.clsid, classMaker<Throwing>},
    {u"PerThread", kPerThread, classMaker<Counter>, FactoryKind::PerThread},
    {u"PerProcess", kPerProcess, classMaker<Counter>, FactoryKind::PerProcess},
    {u"Row", kRow, classMaker<Counter>, FactoryKind::Row},
    {u"Second", Counter::about.clsid, classMaker<LoudCounter>},
};

class ComponentTest : public testing::Test {
 protected:
  // Has to exist before a test creates anything, since create takes no map and finds the classes
  // through the tables in use.
  const ObjectMap map{kRows};
};

TEST_F(ComponentTest, AnObjectImplementsItsListedInterfaces) {
  const auto editor = create<IEditor>(Counter::about.clsid);
  ASSERT_TRUE(editor);
  EXPECT_EQ(query<IReader>(editor).get(), editor.get());  // one pointer serves both
  EXPECT_TRUE(sameObject(query<IReader>(editor).get(), editor.get()));
  // The value is still 0, so ISecret is refused. After put_Value(3) the same query succeeds, which
  // means the answer is worked out anew at each request.
  EXPECT_FALSE(query<ISecret>(editor));
  EXPECT_EQ(editor->put_Value(3), S_OK);
  EXPECT_TRUE(query<ISecret>(editor));
  EXPECT_EQ(editor->get_Value(nullptr), E_POINTER);
  // Counter does not implement IClone, yet the answer is S_OK: the object reports errors for
  // whatever interface it is asked about.
  EXPECT_EQ(query<ISupportErrorInfo>(editor)->InterfaceSupportsErrorInfo(IClone::iid), S_OK);
  Guid clsid;
  EXPECT_EQ(query<IClassID>(editor)->GetCLSID(&clsid), S_OK);
  EXPECT_EQ(clsid, Counter::about.clsid);
  // Starts out non-null to prove that a refused query clears the output.
  void* nothing = editor.get();
  EXPECT_EQ(editor->QueryInterface(IClone::iid, &nothing), E_NOINTERFACE);
  EXPECT_EQ(nothing, nullptr);
}

TEST_F(ComponentTest, ADerivedClassInheritsOrRefusesBaseInterfaces) {
  const auto loud = create<IClone>(LoudCounter::about.clsid);
  ASSERT_TRUE(loud);
  const auto editor = query<IEditor>(loud);
  ASSERT_TRUE(editor);
  // With the value 3 a plain Counter would offer ISecret, so the refusal below is due to Refuse
  // alone.
  EXPECT_EQ(editor->put_Value(3), S_OK);
  EXPECT_FALSE(query<ISecret>(loud));
  EXPECT_FALSE(query<ISupportErrorInfo>(loud));
}

TEST_F(ComponentTest, AnAggregatedObjectDelegatesToItsOuterObject) {
  const auto outer = create<IUnknown>(LoudCounter::about.clsid);
  void* inner = nullptr;
  // An aggregated object must be created through IUnknown. The pointer returned is the inner
  // object's own one, whose count is separate from that of the outer object.
  ASSERT_EQ(QxCreateInstance(Counter::about.clsid, outer.get(), kAnyContext, IUnknown::iid, &inner), S_OK);
  const auto own = Ref<IUnknown>::adopt(static_cast<IUnknown*>(inner));
  const auto reader = query<IReader>(own);
  // AddRef followed by Release reads the current count without changing it.
  const uint32_t before = (outer->AddRef(), outer->Release());
  // The reference taken through reader counts on the outer object, which is why its count rises by
  // one. The inner object's own count stays at 1, for own alone.
  reader->AddRef();
  EXPECT_EQ((outer->AddRef(), outer->Release()), before + 1);
  reader->Release();
  EXPECT_TRUE(query<IClone>(reader));  // the outer object's interface
  EXPECT_EQ((own->AddRef(), own->Release()), 1u);

  // Counter could be aggregated above, so it is refused here for asking for IReader instead of
  // IUnknown. The other three kinds of factory refuse an outer object too, Row with a different
  // error.
  for (const auto& [clsid, refusal] : {std::pair{Counter::about.clsid, CLASS_E_NOAGGREGATION},
                                       {kRow, E_INVALIDARG},
                                       {kPerThread, CLASS_E_NOAGGREGATION},
                                       {kPerProcess, CLASS_E_NOAGGREGATION}})
    EXPECT_EQ(QxCreateInstance(clsid, outer.get(), kAnyContext, IReader::iid, &inner), refusal);
}

TEST_F(ComponentTest, FailedCreationsLeakNothing) {
  finalReleases = 0;
  Ref<IClone> clone;
  EXPECT_EQ(create(Counter::about.clsid, clone), E_NOINTERFACE);
  // No caller received the Counter, so the refused creation must not run FinalRelease.
  EXPECT_EQ(finalReleases, 0);
  EXPECT_EQ(create(Throwing::about.clsid, clone), E_FAIL);
  EXPECT_EQ(create(kPerThread, clone), E_NOINTERFACE);
  // Starts the count again, so that whatever the singleton did above does not disturb the last
  // check.
  finalReleases = 0;
  EXPECT_EQ(create(IClone::iid, clone), REGDB_E_CLASSNOTREG) << "not in any class table";
  void* factory = nullptr;
  EXPECT_EQ(map.getClassObject(IClone::iid, IClassFactory::iid, &factory), CLASS_E_CLASSNOTAVAILABLE);
  // Would be false if one of the failed creations had left an object or a singleton in use.
  EXPECT_TRUE(map.canUnload());
  static_cast<void>(create<IReader>(Counter::about.clsid));
  EXPECT_EQ(finalReleases, 1);
}

TEST_F(ComponentTest, SingletonsLiveWhileTheyAreUsed) {
  auto mine = create<IReader>(kPerThread);
  auto everybodys = create<IReader>(kPerProcess);
  EXPECT_EQ(create<IReader>(kPerThread), mine);
  // Taken while both singletons exist. The other thread adds a singleton of its own, and the count
  // must be back at this value once that thread has ended.
  const int32_t alive = ModuleLockCount;
  std::thread([&] {
    EXPECT_NE(create<IReader>(kPerThread), mine);
    EXPECT_EQ(create<IReader>(kPerProcess), everybodys);
    EXPECT_FALSE(map.canUnload());
  }).join();
  EXPECT_EQ(ModuleLockCount, alive) << "a thread's singletons are released when it exits";
  EXPECT_FALSE(map.canUnload());
  mine = everybodys = nullptr;
  // Dropping the last outside references does not destroy the singletons, so the count is
  // unchanged. Only the canUnload call below releases them, and the count is 0 after it.
  EXPECT_EQ(ModuleLockCount, alive);
  EXPECT_TRUE(map.canUnload());
  EXPECT_EQ(ModuleLockCount, 0);
}

TEST(SingletonTest, PreventsUnloadingDuringConstruction) {
  for (const FactoryKind kind : {FactoryKind::PerThread, FactoryKind::PerProcess}) {
    const ClassRow rows[] = {{u"ChecksUnloadInConstructor", ChecksUnloadInConstructor::about.clsid,
                              classMaker<ChecksUnloadInConstructor>, kind}};
    const ObjectMap map(rows);
    ChecksUnloadInConstructor::map = &map;
    const auto first = create<IReader>(ChecksUnloadInConstructor::about.clsid);
    ASSERT_TRUE(first);
    // The canUnload call inside the constructor must not have discarded the half-made singleton,
    // so a second request gets the same object.
    EXPECT_EQ(create<IReader>(ChecksUnloadInConstructor::about.clsid), first);
  }
}

TEST(SingletonTest, AProcessSingletonIsNotifiedOfEveryUnloadCheck) {
  const ClassRow rows[] = {{u"Watchful", Watchful::about.clsid, classMaker<Watchful>, FactoryKind::PerProcess}};
  const ObjectMap map(rows);
  Watchful::checks = 0;
  auto watchful = create<IUnknown>(Watchful::about.clsid);
  EXPECT_FALSE(map.canUnload());
  watchful = nullptr;
  EXPECT_TRUE(map.canUnload());
  EXPECT_TRUE(map.canUnload());
  // Three checks but two notifications: the first check finds the object in use, the second also
  // releases it, and the third has no singleton left to notify.
  EXPECT_EQ(Watchful::checks, 2);
}

// A thread without references does not keep the library loaded, so its exit can race with the unloading.
TEST(SingletonTest, AThreadMayExitWhileTheLibraryUnloads) {
  // The two events overlap only by chance, so the test repeats them many times.
  for (int round = 0; round < 200; ++round) {
    auto map = std::make_unique<ObjectMap>(kRows);
    std::atomic<bool> done = false;
    std::jthread thread([&] {
      EXPECT_TRUE(create<IReader>(kPerThread));
      EXPECT_TRUE(map->canUnload());
      done = true;
    });
    while (!done) std::this_thread::yield();
    // The thread has set done but may still be releasing its singleton as it exits. It is joined
    // at the end of the round, after the map is gone.
    map = nullptr;
  }
}

TEST_F(ComponentTest, ErrorInformationNamesTheObjectsSource) {
  const auto counter = make<Counter, Counter>();
  EXPECT_EQ(counter->RaiseComError(E_ABORT, 0, u"stopped", IEditor::iid), E_ABORT);
  Ref<IErrorInfo> info;
  // GetErrorInfo also clears the thread's error object, so the next check cannot see this one by
  // mistake.
  ASSERT_EQ(GetErrorInfo(0, info.out()), S_OK);
  EXPECT_EQ(ask(*info, &IErrorInfo::GetDescription).view(), u"stopped");
  EXPECT_EQ(ask(*info, &IErrorInfo::GetSource).view(), u"test.Counter");
  EXPECT_EQ(ask(*info, &IErrorInfo::GetGUID), IEditor::iid);

  // Without a text of its own the error takes the message that belongs to the number, here 723.
  // Number 1 has none, so the result code is still returned but no error object is left.
  EXPECT_EQ(counter->RaiseComError(E_FAIL, 723, nullptr, IEditor::iid), E_FAIL);
  EXPECT_EQ(takeErrorText(), u"The Field already exists.");
  EXPECT_EQ(counter->RaiseComError(E_FAIL, 1, nullptr, IEditor::iid), E_FAIL);
  EXPECT_EQ(GetErrorInfo(0, info.out()), S_FALSE) << "no message has this number";
}

TEST_F(ComponentTest, ANewThreadDoesNotInheritAnExitedThreadsSingleton) {
  // Keeps the first thread's singleton alive after that thread has ended. If singletons were found
  // by thread id alone, a later thread with the same id would get this object.
  Ref<IReader> left;
  std::thread([&] { left = create<IReader>(kPerThread); }).join();
  for (int i = 0; i < 3; ++i)  // thread ids are reused immediately
    std::thread([&] { EXPECT_NE(create<IReader>(kPerThread), left); }).join();
  EXPECT_FALSE(map.canUnload());
  left = nullptr;
  EXPECT_TRUE(map.canUnload());
}

TEST_F(ComponentTest, LockServerKeepsTheLibraryLoaded) {
  void* out = nullptr;
  ASSERT_EQ(map.getClassObject(Counter::about.clsid, IClassFactory::iid, &out), S_OK);
  // The pointer from getClassObject already carries a reference, and adopt takes it over without
  // adding another.
  const auto factory = Ref<IClassFactory>::adopt(static_cast<IClassFactory*>(out));
  EXPECT_TRUE(map.canUnload()) << "a factory alone does not keep the library loaded";
  EXPECT_EQ(factory->LockServer(1), S_OK);
  EXPECT_FALSE(map.canUnload());
  EXPECT_EQ(factory->LockServer(0), S_OK);
  EXPECT_TRUE(map.canUnload());
}

TEST(ObjectMapTest, FindsTheFirstRowOfAnIdWithAndWithoutAnIndex) {
  // These ids share their first 32 bits, so they collide in the hash index.
  for (const auto& [rows, capacity] : {std::pair{5, 0}, {6, 16}, {7, 16}}) {
    // Takes the last rows of the table: 5 of the 7 start at Throwing and get no index, while 6 or
    // 7 get one with 16 places. Row is among them in all three cases.
    const ObjectMap map(std::span<const ClassRow>(kRows).subspan(std::size(kRows) - rows));
    EXPECT_EQ(map.capacity(), capacity);
    EXPECT_TRUE(map.find(kRow));
    // This id shares the first 32 bits with the rows but is not among them, so the search has to
    // compare whole ids and still come to an end.
    EXPECT_FALSE(map.find(IReader::iid));
  }
  const ObjectMap map(kRows);
  Ref<IUnknown> object;
  ASSERT_EQ(
      map.find(Counter::about.clsid)->CreateInstance(nullptr, IUnknown::iid, reinterpret_cast<void**>(object.out())),
      S_OK);
  // Counter has no IClone but LoudCounter does, so a refusal shows that the first row was used.
  EXPECT_FALSE(query<IClone>(object)) << "the first of two rows with the same id is used";
}

}  // namespace vorn
