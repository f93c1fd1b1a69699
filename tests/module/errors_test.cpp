// Error messages, the per-thread error chain and its records.
#include "core/errors.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include <vorn/error_manager.h>
#include <vorn/error_records.h>

#include "framework/events/event_log.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/registry.h"

namespace vorn {
namespace {

// The manager has no text for this code and answers S_FALSE, while a chain shows it as a signed
// decimal number: 0x80043057 becomes -2147209129.
constexpr HRESULT kUnlisted = static_cast<HRESULT>(0x80043057);

// GetErrorInfo hands over the calling thread's error object and clears it, so the next failure on
// this thread starts a new chain. A second call without a failure in between finds nothing to
// take.
Ref<IErrorCollection> takeChain() {
  Ref<IErrorInfo> info;
  EXPECT_EQ(GetErrorInfo(0, info.out()), S_OK);
  return query<IErrorCollection>(info);
}

// Lists the texts from index 0 upwards, which is the order in which the failures happened. Reading
// leaves the chain as it is, so a test can go on to query the same object.
std::vector<std::u16string> descriptions(const Ref<IErrorCollection>& chain) {
  uint32_t count = 0;
  EXPECT_EQ(chain->get_ErrorCount(&count), S_OK);
  std::vector<std::u16string> result;
  for (uint32_t i = 0; i < count; ++i) {
    BString text;
    EXPECT_EQ(chain->get_ErrorDescription(i, text.out()), S_OK);
    result.push_back(text.str());
  }
  return result;
}

using Texts = std::vector<std::u16string>;

// A host's own error object. It has three records, and reading the second one fails.
class ForeignErrors final : public Implements<ForeignErrors, IErrorInfo, IErrorRecords> {
 public:
  static constexpr ClassInfo about{};
  // The object as a whole describes nothing. Text can be had from it through its records alone, so
  // a chain that asked for GetDescription here would get E_NOTIMPL.
  HRESULT GetGUID(Guid*) noexcept override { return E_NOTIMPL; }
  HRESULT GetSource(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT GetDescription(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT GetHelpFile(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT GetHelpContext(uint32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT AddErrorRecord(const ERRORINFO*, uint32_t, const DISPPARAMS*, IUnknown*, uint32_t) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT GetBasicErrorInfo(uint32_t index, ERRORINFO* info) noexcept override {
    *info = {error::TableNotFound, 0, {}, IClone::iid, 0};
    // The record is filled in before index 1 reports its failure. A reader must therefore go by
    // the result and not by the contents of the structure.
    return index == 1 ? E_FAIL : S_OK;
  }
  HRESULT GetCustomErrorObject(uint32_t, const Guid&, IUnknown**) noexcept override { return E_NOTIMPL; }
  // Builds a new error object for each call. The help context 7 is a marker that the test later
  // finds again in the chain, which shows that more than the text is carried over.
  HRESULT GetErrorInfo(uint32_t index, uint32_t, IErrorInfo** info) noexcept override {
    Ref<ICreateErrorInfo> created;
    RETURN_IF_FAILED(CreateErrorInfo(created.out()));
    static_cast<void>(created->SetDescription(index == 0 ? u"first" : u"third"));
    static_cast<void>(created->SetHelpContext(7));
    return answer(info, query<IErrorInfo>(created));
  }
  HRESULT GetErrorParameters(uint32_t, DISPPARAMS*) noexcept override { return E_NOTIMPL; }
  // Counts the unreadable record too, so a reader has to go on after the failure at index 1 to
  // reach "third".
  HRESULT GetRecordCount(uint32_t* count) noexcept override { return answer(count, 3); }
};

TEST(ErrorsTest, TheManagerReturnsTheMessageOfACode) {
  const auto manager = create<IFDOErrorManager>(CLSID_FdoErrorManager);
  ASSERT_TRUE(manager);
  // Only the first element names std::pair, and the braced ones after it take their type from it.
  // The table covers codes with a text, a code whose text is built from its number (0x80040204 is
  // -2147220988) and codes with an empty text, which still give S_OK.
  for (const auto& [code, message] :
       {std::pair{error::FieldExists, u"The Field already exists."},
        {E_FAIL, u"General function failure"},
        {E_INVALIDARG, u"Invalid function arguments"},
        {E_UNEXPECTED, u"Unexpected operation"},
        {static_cast<HRESULT>(0x80040204), u"FDO error: -2147220988"},  // a known code without a message
        {static_cast<HRESULT>(0x80043201), u""},
        {static_cast<HRESULT>(0x80043206), u""},
        {error::NotOnFeatureServices,
         u"This operation is not supported against input datasets from a feature service."}}) {
    BString text;
    EXPECT_EQ(manager->GetErrorDescription(code, text.out()), S_OK);
    EXPECT_EQ(text.str(), message);
  }
  // The pointer starts out non-null, so the null below shows that the manager resets it even when
  // it has no message.
  BSTR none = BString(u"old");
  EXPECT_EQ(manager->GetErrorDescription(kUnlisted, &none), S_FALSE);
  EXPECT_EQ(none, nullptr);
  EXPECT_EQ(manager->GetErrorDescription(E_FAIL, nullptr), E_POINTER);
}

TEST(ErrorsTest, FailuresChainUntilTheErrorInfoIsTaken) {
  // The counter covers the whole process and other tests raise it too, so the test compares with
  // the value found here instead of with a fixed number.
  const int64_t counted = EventLog::getCounter(u"ChainedError");
  // chainError returns the code it is given, which lets a caller record a failure and return it in
  // one statement.
  EXPECT_EQ(chainError<IClone>(error::FieldExists, u"abc"), error::FieldExists);
  EXPECT_EQ(chainError<IStream>(kUnlisted), kUnlisted);
  EXPECT_EQ(EventLog::getCounter(u"ChainedError"), counted + 2);
  const auto chain = takeChain();
  ASSERT_TRUE(chain);
  // The extra text follows the message in brackets. The second failure had no extra text and its
  // code has no message, so just the number appears.
  EXPECT_EQ(descriptions(chain), (Texts{u"The Field already exists. [abc]", u"FDO error: -2147209129"}));

  // IErrorInfo describes the first failure of the chain.
  const auto info = query<IErrorInfo>(chain);
  BString description, source, helpFile;
  Guid iid;
  // Starts at 1 so that the 0 expected below must have been written by GetHelpContext.
  uint32_t helpContext = 1;
  EXPECT_EQ(info->GetDescription(description.out()), S_OK);
  EXPECT_EQ(info->GetSource(source.out()), S_OK);
  EXPECT_EQ(info->GetHelpFile(helpFile.out()), S_OK);
  EXPECT_EQ(info->GetGUID(&iid), S_OK);
  EXPECT_EQ(info->GetHelpContext(&helpContext), S_OK);
  EXPECT_EQ(description.str(), u"The Field already exists. [abc]");
  EXPECT_EQ(source.str(), u"Vorn DuzIzidudod");
  EXPECT_EQ(helpFile.str(), u"vorn_csDuzIzidudod.hlp");
  EXPECT_EQ(iid, IClone::iid);
  EXPECT_EQ(helpContext, 0u);

  BString text;
  // The chain has two records, so the valid indexes are 0 and 1. The two calls try the nearest
  // index beyond each end.
  EXPECT_EQ(chain->get_ErrorDescription(-1, text.out()), error::IndexOutOfRange);
  EXPECT_EQ(chain->get_ErrorDescription(2, text.out()), error::IndexOutOfRange);

  // The chain above was taken, so this failure begins a new one. If it were added to the old
  // chain, three texts would come back instead of one.
  static_cast<void>(chainError<IClone>(E_FAIL));
  EXPECT_EQ(descriptions(takeChain()), (Texts{u"General function failure"}));
  static_cast<void>(chainError<IClone>(E_FAIL));
  // ClearError drops the thread's pending chain without handing it out, and GetErrorInfo then
  // answers S_FALSE because no error object is set.
  EXPECT_EQ(create<IFDOErrorManager>(CLSID_FdoErrorManager)->ClearError(), S_OK);
  Ref<IErrorInfo> none;
  EXPECT_EQ(GetErrorInfo(0, none.out()), S_FALSE);
}

TEST(ErrorsTest, AChainIncludesForeignErrorInfo) {
  Ref<ICreateErrorInfo> created;
  ASSERT_EQ(CreateErrorInfo(created.out()), S_OK);
  static_cast<void>(created->SetDescription(u"disk full"));
  static_cast<void>(created->SetSource(u"engine"));
  static_cast<void>(created->SetGUID(IStream::iid));
  // Makes the host's object the pending error of this thread. The next chainError finds it there
  // and places its record before its own, because it happened earlier.
  static_cast<void>(SetErrorInfo(0, query<IErrorInfo>(created).get()));
  static_cast<void>(chainError<IClone>(E_FAIL));
  auto chain = takeChain();
  EXPECT_EQ(descriptions(chain), (Texts{u"disk full", u"General function failure"}));
  ERRORINFO record;
  EXPECT_EQ(query<IErrorRecords>(chain)->GetBasicErrorInfo(0, &record), S_OK);
  // A plain IErrorInfo has no error code to offer, so its record gets DatabaseError. The interface
  // id does exist there and is taken from the object.
  EXPECT_EQ(record.code, error::DatabaseError);
  EXPECT_EQ(record.iid, IStream::iid);
  BString source;
  EXPECT_EQ(query<IErrorInfo>(chain)->GetSource(source.out()), S_OK);
  EXPECT_EQ(source.str(), u"engine");

  // This object offers IErrorRecords, so its records are taken over one by one. Index 1 fails and
  // is left out, which turns three records into "first" and "third", followed by the new failure.
  static_cast<void>(SetErrorInfo(0, make<ForeignErrors, IErrorInfo>().get()));
  static_cast<void>(chainError<IClone>(E_FAIL));
  chain = takeChain();
  EXPECT_EQ(descriptions(chain), (Texts{u"first", u"third", u"General function failure"}));
  EXPECT_EQ(query<IErrorRecords>(chain)->GetBasicErrorInfo(0, &record), S_OK);
  // The code now comes from the foreign record itself, unlike the plain object above, where
  // DatabaseError had to stand in.
  EXPECT_EQ(record.code, error::TableNotFound);
  uint32_t helpContext = 0;
  EXPECT_EQ(query<IErrorInfo>(chain)->GetHelpContext(&helpContext), S_OK);
  EXPECT_EQ(helpContext, 7u);
}

TEST(ErrorsTest, ARecordNamesItsLookupService) {
  const auto manager = create<IFDOErrorManager>(CLSID_FdoErrorManager);
  // The second argument ends up as the class id of the record and the fourth as its interface id.
  // Two different ids are passed, so swapping them would be noticed below.
  EXPECT_EQ(manager->ChainErrorEx(E_ABORT, &IClone::iid, BString(u"mine"), IStream::iid, BString(u"stopped")), E_ABORT);
  const auto records = query<IErrorRecords>(takeChain());
  ERRORINFO info;
  ASSERT_EQ(records->GetBasicErrorInfo(0, &info), S_OK);
  EXPECT_EQ(info.code, E_ABORT);
  EXPECT_EQ(info.clsid, IClone::iid);
  EXPECT_EQ(info.iid, IStream::iid);
  EXPECT_EQ(descriptions(query<IErrorCollection>(records)), Texts{u"stopped"}) << "falls back to the given description";

  // The parameters hold the strings from which a lookup service makes its answer: the description
  // at index 0 and the source at index 1.
  DISPPARAMS parameters;
  ASSERT_EQ(records->GetErrorParameters(0, &parameters), S_OK);
  ASSERT_EQ(parameters.count, 2u);
  EXPECT_EQ(view(parameters.arguments[0].bstrVal), u"stopped");
  EXPECT_EQ(view(parameters.arguments[1].bstrVal), u"mine");
  // The caller owns the returned arguments. Each variant has to be cleared before the array is
  // freed, because freeing the array alone would leave the strings allocated.
  for (uint32_t i = 0; i < parameters.count; ++i) static_cast<void>(VariantClear(&parameters.arguments[i]));
  CoTaskMemFree(parameters.arguments);
}

TEST(ErrorsTest, TheLookupServiceReturnsItsArguments) {
  const auto service = create<IErrorLookup>(CLSID_DuzIzidudodELS);
  ASSERT_TRUE(service);
  // One array serves several cases, since the count in DISPPARAMS decides how many of its elements
  // the service may see.
  Variant texts[3]{u"description", u"source", u"more"};
  Variant numbers[2]{1, 2};
  BString source, description;
  // The fields are the arguments, the ids of named arguments, the number of arguments and the
  // number of named ones.
  const DISPPARAMS good{texts, nullptr, 2, 0};
  EXPECT_EQ(service->GetErrorDescription(E_FAIL, 0, &good, 0, source.out(), description.out()), S_OK);
  EXPECT_EQ(source.str(), u"source");
  EXPECT_EQ(description.str(), u"description");
  const DISPPARAMS one{texts, nullptr, 1, 0}, three{texts, nullptr, 3, 0}, noTexts{numbers, nullptr, 2, 0};
  // The service accepts exactly two strings. The cases are no parameters, one too few, one too
  // many, and the right number with the wrong type. The cast gives the list its element type,
  // which nullptr alone could not.
  for (const DISPPARAMS* bad : {static_cast<const DISPPARAMS*>(nullptr), &one, &three, &noTexts}) {
    EXPECT_EQ(service->GetErrorDescription(E_FAIL, 0, bad, 0, source.out(), description.out()),
              static_cast<HRESULT>(0x80040E59));
    EXPECT_EQ(static_cast<BSTR>(source), nullptr);
  }
  uint32_t helpContext = 0;
  // The help context passed in comes straight back, here 7, so the number stored with a record
  // reaches the caller unchanged.
  EXPECT_EQ(service->GetHelpInfo(E_FAIL, 7, 0, source.out(), &helpContext), S_OK);
  EXPECT_EQ(helpContext, 7u);
}

TEST(ErrorsTest, TheChainLengthIsBounded) {
  static_cast<void>(chainError<IClone>(E_FAIL, u"first"));
  // Together with the marked failures around the loop this makes 10002, far more than the 1024
  // records that may be kept.
  for (int i = 0; i < 10000; ++i) static_cast<void>(chainError<IClone>(E_FAIL));
  static_cast<void>(chainError<IClone>(E_FAIL, u"last"));
  const Texts kept = descriptions(takeChain());
  EXPECT_LE(kept.size(), 1024u);
  // Both ends must survive the limit: the first failure tells the cause and the last one what the
  // caller saw. Whatever is dropped has to come from between them.
  EXPECT_EQ(kept.front(), u"General function failure [first]");
  EXPECT_EQ(kept.back(), u"General function failure [last]");
}

TEST(ErrorsTest, RegistrySettingsEnableTheLog) {
  // The log path is the value of VORN_REGISTRY with ".log" added, so that variable must be set
  // when the suite runs.
  const std::string file = std::getenv("VORN_REGISTRY") + std::string(".log");
  // The log is off, on, on and off again. The second 1 shows that a line is appended instead of
  // replacing the file, and the last 0 that switching off takes effect in a running process.
  for (const uint32_t on : {0, 1, 1, 0}) {
    ASSERT_EQ(changeRegistry([&](Registry& registry) {
                constexpr std::u16string_view key = u"HKEY_CURRENT_USER\\Software\\VORN\\Duzizidudod";
                registry.set(key, u"DetailedLogfileOutput", on);
                registry.set(key, u"DebugErrorLogFile", toUtf16(file));
                return S_OK;
              }),
              S_OK);
    // The letters outside ASCII check the conversion from UTF-16 to the UTF-8 line that is
    // compared below.
    static_cast<void>(chainError<IClone>(E_ABORT, u"größe"));
  }
  std::ifstream log(file);
  std::string line;
  for (int lines = 0; lines < 2; ++lines) {
    ASSERT_TRUE(std::getline(log, line));
    // Compares just the end of the line, so the test does not depend on what the log writes before
    // it.
    EXPECT_TRUE(line.ends_with(" [GDB error]: Function aborted [größe]")) << line;
  }
  // Four failures were reported but two of them with the log off, so a third line would mean that
  // a setting was ignored.
  EXPECT_FALSE(std::getline(log, line));
}

TEST(ErrorsTest, EachThreadHasItsOwnChain) {
  // This chain stays pending on the main thread while the others work, and has to be unchanged
  // after they end.
  static_cast<void>(chainError<IClone>(E_FAIL, u"mine"));
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([] {
      for (int i = 0; i < 200; ++i) {
        static_cast<void>(chainError<IClone>(E_ABORT));
        // Exactly one text must come back in each round. A chain shared between threads would show
        // failures of the other workers or the main thread's "mine".
        EXPECT_EQ(descriptions(takeChain()), Texts{u"Function aborted"});
      }
      static_cast<void>(chainError<IClone>(E_ABORT));  // released when the thread exits
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(descriptions(takeChain()), Texts{u"General function failure [mine]"});
}

TEST(ErrorsTest, AChainCanBeContinuedOnAnotherThread) {
  static_cast<void>(chainError<IClone>(E_FAIL));
  Ref<IErrorInfo> chain;
  // Takes the chain away from this thread. From here on the local reference keeps it alive.
  ASSERT_EQ(GetErrorInfo(0, chain.out()), S_OK);
  // The lambda uses the local variable by reference, which is valid because join() waits in the
  // same statement.
  std::thread([&] {
    // Makes the chain the pending error of the new thread, so chainError adds to this very object.
    // The check below sees both texts through the old reference, which it could not if the chain
    // were copied.
    static_cast<void>(SetErrorInfo(0, chain.get()));
    static_cast<void>(chainError<IClone>(E_ABORT));
  }).join();
  EXPECT_EQ(descriptions(query<IErrorCollection>(chain)), (Texts{u"General function failure", u"Function aborted"}));
}

}  // namespace
}  // namespace vorn
