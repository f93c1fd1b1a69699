// Items and files for the tests of item information.
#pragma once

#include <gmock/gmock.h>

#include <fstream>

#include <vorn/class_ids.h>
#include <vorn/geometry.h>
#include <vorn/item_info.h>
#include <vorn/spatial_reference.h>

#include "core/text/string_arrays.h"
#include "framework/files/private_files.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/byte_array.h"
#include "platform/values/text_literal.h"
#include "support/class_samples.h"
#include "support/persisted.h"

namespace vorn::item_test {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

inline BString wide(const std::string& text) { return toUtf16(text); }

inline void writeTo(const fs::path& path, const std::string& content) {
  fs::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary) << content;
}
inline std::string contentOf(const fs::path& path) { return readSmallFile(path, 1 << 30); }

template <class I, class C>
std::string textOf(I& object, HRESULT (C::*getter)(BSTR*) noexcept) {
  return toUtf8(ask(object, getter).view());
}

inline void putBytes(ILinkedData& data, const std::string& bytes) {
  Variant array = byteArrayOf(bytes);
  check(data.put_EmbeddedData(&array.parray));
}
inline std::string bytesIn(ILinkedData& data) {
  Variant array;
  check(data.get_EmbeddedData(&array.parray));
  // The getter fills in just the array pointer. The type must be set before elementsOf reads the
  // array, since the variant still counts as empty until then.
  array.vt = VT_ARRAY | VT_UI1;
  const auto bytes = elementsOf<char>(array);
  return {bytes.begin(), bytes.end()};
}

// Holds two interfaces of one object. Copies share that object, and const protects the references
// but not the object, so const items can still be changed. The constructor is implicit, so a copy
// read from a stream can be passed where an Item is expected.
struct Item {
  Item(const Ref<IUnknown>& object = made<IUnknown>(CLSID_ItemInfo))
      : info(query<IItemInfo2>(object)), impl(query<IItemInfoImpl>(object)) {}

  Ref<IThumbnailInfo> thumbnail() const { return ask(*info, &IItemInfo::get_ThumbnailInfo); }
  std::string picture() const { return thumbnail() ? bytesIn(*thumbnail()) : ""; }
  std::string pictureUrl() const { return thumbnail() ? textOf(*thumbnail(), &ILinkedData::get_URL) : ""; }
  void setPicture(const std::string& bytes) const {
    // An existing thumbnail is kept, so its URL survives a change of the bytes.
    if (!thumbnail()) check(info->putref_ThumbnailInfo(made<IThumbnailInfo>(CLSID_ThumbnailInfo).get()));
    putBytes(*thumbnail(), bytes);
  }
  std::string text() const {
    BString xml;
    // No path and VARIANT_FALSE: the text is made without writing the picture to a file.
    check(impl->GetItemInformationXml(nullptr, VARIANT_FALSE, xml.out()));
    return toUtf8(xml.view());
  }
  // IsDirty answers S_FALSE for an unchanged object, which a test for success would take as a yes.
  bool isDirty() const { return query<IPersistStream>(info)->IsDirty() == S_OK; }

  Ref<IItemInfo2> info;
  Ref<IItemInfoImpl> impl;
};

inline std::string documentWith(const std::string& children) {
  // The children are inserted as markup, so callers must escape plain text themselves.
  return "<VORN_ItemInformation>" + children + "</VORN_ItemInformation>";
}
inline std::string documentWithThumbnail(const std::string& reference) {
  // The name lets a test see that the rest of the document was read even if the thumbnail was not.
  return documentWith("<name>Trees</name><thumbnail>" + reference + "</thumbnail>");
}

}  // namespace vorn::item_test
