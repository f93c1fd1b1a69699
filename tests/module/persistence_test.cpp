// Round trips and damaged input for every persistable class of every library.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vorn/schema.h>

#include "framework/cloning/cloning.h"
#include "framework/streams/stream_bytes.h"
#include "framework/text/utf8.h"
#include "support/class_samples.h"
#include "support/failing_memory.h"
#include "support/persisted.h"

namespace vorn {
namespace {

TEST(PersistenceTest, EveryClassRoundTrips) {
  for (const auto& [name, object] : classSamples()) {
    SCOPED_TRACE(name);
    expectEveryFormReadsBack(object.get());
  }
}

// A new object may refuse to be saved, but what it saves must be complete.
TEST(PersistenceTest, WhatANewObjectSavesCanBeLoaded) {
  for (const auto& [name, object] : classSamples()) {
    if (name == "RasterData" || name == "TopologyName") continue;  // useless without a file or a feature dataset
    SCOPED_TRACE(name);
    Guid clsid;
    check(query<IClassID>(object)->GetCLSID(&clsid));
    const auto saved = made<IUnknown>(clsid), loaded = made<IUnknown>(clsid);
    const auto stream = memoryStreamOf("");
    const auto persisted = query<IPersistStream>(saved);
    if (persisted && succeeded(persisted->Save(stream.get(), false))) {
      check(stream->Seek(0, SeekFrom::Start, nullptr));
      EXPECT_EQ(query<IPersistStream>(loaded)->Load(stream.get()), S_OK);
    }
    std::string xml;
    Ref<IUnknown> copy;
    if (query<IXMLSerialize>(saved) && succeeded(saveXml(saved.get(), u"Object", nullptr, xml))) {
      EXPECT_EQ(loadXml(xml, nullptr, copy), S_OK) << xml;
    }
    std::u16string json;
    if (query<IJSONObjectSerialize>(saved) && succeeded(saveJson(saved.get(), nullptr, json))) {
      EXPECT_EQ(loadJson(json, nullptr, loaded.get()), S_OK);
    }
  }
}

// Programs that read the newest documents may not know the namespaces of older ones.
TEST(PersistenceTest, WhatAnOldDocumentHeldIsSavedInTheNamespaceOfTheNewOne) {
  constexpr int32_t kOldVersion = 1;
  const std::string old = toUtf8(XmlNamespaceUtil::MapVersionToNamespace(kOldVersion));
  for (const auto& [name, object] : classSamples())
    if (query<IXMLSerialize>(object)) {
      SCOPED_TRACE(name);
      EXPECT_THAT(savedXml(throughXml(object.get(), kOldVersion).get()), testing::Not(testing::HasSubstr(old)));
    }
}

TEST(PersistenceTest, EveryClassSurvivesDamage) {
  for (const auto& [name, object] : classSamples()) {
    SCOPED_TRACE(name);
    expectDamageIsSurvived(object.get());
  }
}

TEST(PersistenceTest, EveryClassIsCompleteOrFailsWithoutMemory) {
  for (const auto& [name, object] : classSamples()) {
    SCOPED_TRACE(name);
    expectNothingIsMissingWithoutMemory(object.get());
  }
}

// A new object may not be ready to be saved, and has no content then.
std::string contentOf(IUnknown* object) {
  const auto persisted = query<IPersistStream>(object);
  if (!persisted) return savedXml(object);
  const auto stream = memoryStreamOf("");
  if (failed(persisted->Save(stream.get(), false))) return {};
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  return readToEnd(*stream);
}

// The fields and domains of a workspace, for example, are shared by everybody who has them.
TEST(PersistenceTest, AnAssignmentIsCompleteOrChangesNothing) {
  for (const auto& [name, object] : classSamples()) {
    const auto sample = query<IClone>(object);
    if (!sample) continue;
    Guid clsid;
    check(query<IClassID>(object)->GetCLSID(&clsid));
    for (const bool empties : {false, true}) {
      SCOPED_TRACE(name + (empties ? ", emptied" : ", filled"));
      const auto source = empties ? made<IClone>(clsid) : sample;
      if (failed(made<IClone>(clsid)->Assign(source.get()))) continue;  // some classes refuse an empty source
      const auto newTarget = [&] { return empties ? cloneOf(sample) : made<IClone>(clsid); };
      const auto copy = newTarget(), target = newTarget();
      check(copy->Assign(source.get()));
      const std::string copied = contentOf(copy.get());
      const bool completes =  // copies of fields fill in what the original leaves out
          query<IField>(source) || query<IFields>(source) || query<IIndex>(source) || query<IIndexes>(source);
      EXPECT_TRUE(empties || completes || copied == contentOf(source.get()));
      const std::string before = contentOf(target.get());
      bool isShort = true;
      for (int32_t allowed = 0; isShort; allowed += 1 + allowed / 32) {
        HRESULT result = S_OK;
        {
          const FailingMemory memory(allowed);
          result = target->Assign(source.get());
          isShort = memory.refused();
        }
        const bool isWhole = contentOf(target.get()) == (succeeded(result) ? copied : before);
        EXPECT_TRUE(isWhole) << "with " << allowed << " allocations";
        EXPECT_TRUE(succeeded(result) || result == E_OUTOFMEMORY) << std::hex << result;
        if (!isWhole) break;
      }
    }
  }
}

}  // namespace
}  // namespace vorn
