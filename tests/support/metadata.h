/*
 * Loads XML text into a new property set. Text that does not load fails the test and is shown in
 * the message, but the object is still returned.
 */
#pragma once

#include <gtest/gtest.h>

#include <string_view>

#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/metadata.h>

#include "framework/text/utf8.h"

namespace vorn {

inline Ref<IPropertySet> newMetadata(std::string_view xml) {
  const auto document = create<IXmlPropertySet2>(CLSID_XmlPropertySet);
  EXPECT_EQ(document->LoadFromText(BString(toUtf16(xml))), S_OK) << xml;
  return query<IPropertySet>(document);
}

}  // namespace vorn
