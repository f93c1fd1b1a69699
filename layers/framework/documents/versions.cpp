// Maps document versions to XML namespaces and to stream versions.
#include <algorithm>

#include "framework/documents/document.h"
#include "framework/streams/stream.h"
#include "framework/text/text.h"

namespace vorn {
namespace {

struct Namespace {
  int32_t documentVersion;  // the oldest version that uses the namespace
  std::u16string_view uri;
};
constexpr Namespace kNamespaces[] = {{0, c_xml_ns_vorn_90},  {2, c_xml_ns_vorn_92},
                                     {3, c_xml_ns_vorn_93},  {4, c_xml_ns_vorn_10},
                                     {5, c_xml_ns_vorn_101}, {kNewestDocumentVersion, c_xml_ns_vorn}};

// Returns the position of a document version in a class's table of stream versions. Versions up to 10 are
// consecutive; higher ones are grouped into ranges.
size_t tableIndex(int32_t documentVersion) {
  if (documentVersion <= 10) return std::max(documentVersion, 0);
  if (documentVersion < 300) return 6;
  if (documentVersion < 310) return 7;
  return documentVersion < kNewestDocumentVersion ? 8 : 10;
}

}  // namespace

std::u16string_view XmlNamespaceUtil::MapVersionToNamespace(int32_t documentVersion) noexcept {
  const auto next =
      std::ranges::upper_bound(kNamespaces, std::max(documentVersion, 0), {}, &Namespace::documentVersion);
  return std::prev(next)->uri;
}

int32_t XmlNamespaceUtil::MapNamespaceToVersion(std::u16string_view uri) noexcept {
  const auto found = std::ranges::find_if(
      kNamespaces, [&](const Namespace& each) { return MerivalUtil::CompareFoldCase(each.uri, uri) == 0; });
  return found != std::end(kNamespaces) ? found->documentVersion : kNewestDocumentVersion;
}

int16_t QxStreamGetSaveVersion(int32_t documentVersion, std::span<const int16_t> versions) noexcept {
  return versions.empty() ? -1 : versions[std::min(tableIndex(documentVersion), versions.size() - 1)];
}

}  // namespace vorn
