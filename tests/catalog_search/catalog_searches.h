// Helpers for tests that search a catalog.
#pragma once

#include <fmt/format.h>

#include <functional>

#include "catalog_edits/catalogs.h"
#include "platform/values/guid_text.h"
#include "support/enumerated.h"

namespace vorn::stored {

using Texts = std::vector<std::string>;

// These helpers turn the results of catalog searches into plain strings and numbers that a test
// can compare, and supply a fixture that adds items and switches the schema cache. Result portions
// pass through one uuidsIn template, which the overloads call with the getters for their kind of
// element. The fixture's withAndWithoutCache runs one test body against both ways of reading the
// catalog.
inline std::string textOf(const Guid& id) { return toUtf8(FormatGuidString(id)); }
inline std::string codeOf(HRESULT result) { return fmt::format("{:08X}", static_cast<uint32_t>(result)); }

// A null portion gives an empty list, so a test can compare the outcome of a search that returned
// nothing without checking the pointer first.
template <class Portion, class List, class Element>
Texts uuidsIn(const Ref<Portion>& portion, HRESULT (Portion::*getList)(List**) noexcept,
              HRESULT (Element::*getUuid)(Guid*) noexcept) {
  Texts uuids;
  for (const auto& element : elementsOf(portion ? ask(*portion, getList) : nullptr))
    uuids.push_back(textOf(ask(*element, getUuid)));
  return uuids;
}
inline Texts uuidsIn(const Ref<ICatalogItemsResultPortion>& portion) {
  return uuidsIn(portion, &ICatalogItemsResultPortion::get_CatalogItems, &ICatalogItem::get_UUID);
}
inline Texts uuidsIn(const Ref<ICatalogItemTypesResultPortion>& portion) {
  return uuidsIn(portion, &ICatalogItemTypesResultPortion::get_CatalogItemTypes, &ICatalogItemType::get_UUID);
}
inline Texts uuidsIn(const Ref<ICatalogRelationshipsResultPortion>& portion) {
  return uuidsIn(portion, &ICatalogRelationshipsResultPortion::get_CatalogRelationships,
                 &ICatalogRelationship::get_UUID);
}

// The vector gets its size from the array's count, or zero for a null array, and is then filled by
// index.
inline std::vector<int32_t> numbersIn(const Ref<ILongArray>& array) {
  std::vector<int32_t> numbers(array ? ask(*array, &ILongArray::get_Count) : 0);
  for (size_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(array->get_Element(static_cast<int32_t>(i), &numbers[i]), S_OK);
  return numbers;
}

inline Ref<IResultPortionInfo> newPage(int32_t start, int32_t count) {
  const auto info = create<IResultPortionInfo>(CLSID_ResultPortionInfo);
  EXPECT_EQ(info->put_Start(start), S_OK);
  EXPECT_EQ(info->put_Count(count), S_OK);
  return info;
}

class CatalogSearch : public CatalogTest {
 protected:
  // A failed addition is recorded but does not stop the test; the zero Guid is returned in that
  // case. The default container is a zero Guid as well.
  Guid addItem(const Guid& type, std::u16string_view name, const Guid& container = {}, bool isVisible = true) {
    const auto item = newItem(type, name);
    EXPECT_EQ(item->put_Visible(flag(isVisible)), S_OK);
    Ref<ICatalogItem> added;
    EXPECT_EQ(edit_->AddItem(item.get(), container, added.out()), S_OK) << lastError();
    return added ? ask(*added, &ICatalogItem::get_UUID) : Guid{};
  }
  void enableCache(bool enable) {
    const auto cache = query<ICatalogDatasetSchemaCache>(catalog_);
    EXPECT_EQ(enable ? cache->EnableCache() : cache->DisableCache(), S_OK) << lastError();
  }
  // Runs the test with and without the cache.
  template <class Test>
  void withAndWithoutCache(Test&& test) {
    // The body runs twice on the same catalog, so it must leave behind a state in which it can run
    // again. An ASSERT inside it ends just that run, and the cache is switched off afterwards.
    for (const bool isCached : {false, true}) {
      SCOPED_TRACE(isCached ? "from the cache" : "from the tables");
      enableCache(isCached);
      test();
    }
    enableCache(false);
  }
};

}  // namespace vorn::stored
