#include "core/metadata/plain_metadata.h"

#include <vorn/class_ids.h>
#include <vorn/metadata.h>

#include "framework/documents/document.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

constexpr char16_t kRootName[] = u"MetadataProperties";

}  // namespace

Ref<IPropertySet> documentOfMetadata(IPropertySet& metadata) {
  if (query<IXmlPropertySet2>(&metadata)) return &metadata;
  std::string xml;
  check(saveXml(&metadata, kRootName, nullptr, xml));
  const auto document = createOrThrow<IXmlPropertySet2>(CLSID_XmlPropertySet);
  check(document->LoadFromText(BString(toUtf16(xml))));
  return queryOrThrow<IPropertySet>(document);
}

Ref<IPropertySet> metadataOfDocument(const Ref<IPropertySet>& document) {
  const auto details = query<IXmlPropertySetImpl>(document);
  if (!details || ask(*details, &IXmlPropertySetImpl::get_RootName).view() != kRootName) return document;
  BString xml;
  check(queryOrThrow<IXmlPropertySet2>(document)->RemoveComments(nullptr, xml.out()));
  Ref<IUnknown> metadata;
  check(loadXml(toUtf8(xml.view()), nullptr, metadata));
  return queryOrThrow<IPropertySet>(metadata);
}

}  // namespace vorn
