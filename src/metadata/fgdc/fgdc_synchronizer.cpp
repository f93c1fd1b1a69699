// The synchronizer that writes facts into the FGDC and ISO 19115 elements of a metadata document, and into our own.
#include <algorithm>
#include <cstdlib>

#include <vorn/class_ids.h>

#include "framework/classes/uid_of.h"
#include "framework/text/utf8.h"
#include "metadata/fgdc/writers.h"
#include "platform/component.h"
#include "resources/texts.h"

namespace vorn {
namespace fgdc {
namespace {

// A fact has a writer, or else a path that its value is written to.
struct KnownFact {
  // The type of the second argument picks the constructor: a function sets the writer and a string
  // literal sets the path. Whichever member is not given keeps its null or empty default.
  constexpr KnownFact(std::u16string_view name, void (*writer)(const Fact&)) : name(name), writer(writer) {}
  constexpr KnownFact(std::u16string_view name, std::string_view path) : name(name), path(path) {}

  // The writer takes precedence. A fact with just a path is written as the text of its value,
  // without the checks that Fact::text() makes.
  void write(const Fact& fact) const { writer ? writer(fact) : fact.root().write(path, textOf(fact.value)); }

  std::u16string_view name;
  void (*writer)(const Fact&) = nullptr;
  std::string_view path;
};

// Names are compared exactly, including case, after splitFactName() has cut off the index. A new
// fact needs only a row here, plus a writer if its value does not go unchanged into a single
// element.
constexpr KnownFact kKnownFacts[] = {
    {u"MetadataDate", "mdDateSt"},
    {u"Environment", "dataIdInfo/envirDesc"},
    {u"Language", writeLanguage},
    {u"CountryName", writeCountry},
    {u"MetadataStandard", removeSynchronizedLinks},
    {u"GeometryType", writeGeometryType},
    {u"NativeExtent", writeNativeExtent},
    {u"SpatialReference", writeSpatialReference},
    {u"DDExtent", writeGeographicExtent},
    {u"FeatureClass", writeFeatureClass},
    {u"Entity", writeEntity},
    {u"Relationship", writeRelationship},
    {u"DatasetLocation", writeLocation},
    {u"DatasetSize", writeSize},
    {u"EntityBrief", writeEntityBrief},
    {u"RelationshipBrief", writeRelationshipBrief},
    {u"DatasetName", writeName},
    {u"GeoForm", writePresentationForm},
    {u"NativeForm", writeDatasetKind},
    {u"Server", "Vorn/Server"},
    {u"Service", "Vorn/Service"},
    {u"ServiceType", "Vorn/ServiceType"},
    {u"ServiceFCType", "Vorn/ServiceFCType"},
    {u"ServiceFCName", "Vorn/ServiceFCName"},
};

// Splits "Entity[3]" into "Entity" and 3. An index that is missing or cannot be read is 0.
std::pair<std::u16string_view, int32_t> splitFactName(std::u16string_view name) {
  const size_t bracket = name.find(u'[');
  if (bracket == name.npos) return {name, 0};
  const std::u16string_view rest = name.substr(bracket + 1);
  // For "Entity[3]" the rest is "3]", and dropping its last character leaves "3". With nothing
  // behind the bracket, the length wraps around and substr() yields an empty string, which reads
  // as 0. Clamping keeps the narrowing cast within range.
  const long long index = std::strtoll(toUtf8(rest.substr(0, rest.size() - 1)).c_str(), nullptr, 10);
  return {name.substr(0, bracket), static_cast<int32_t>(std::clamp<long long>(index, INT32_MIN, INT32_MAX))};
}

}  // namespace

// The result points into the string of the fact's value and must not be used after that value is
// gone.
std::u16string_view Fact::text() const {
  if (value.vt != VT_BSTR || view(value.bstrVal).empty())
    throw Failure(E_FAIL, u"The fact needs a string that is not empty.");
  return view(value.bstrVal);
}

}  // namespace fgdc

class FGDCSynchronizer final : public Implements<FGDCSynchronizer, IMetadataSynchronizer, IMetadataSynchronizerImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FGDCSynchronizer, .name = u"FGDCSynchronizer"};

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, loadString(text::FgdcSynchronizerName)); }
  HRESULT get_ClassID(IUID** classId) noexcept override {
    return produce<IMetadataSynchronizer>(classId, [] { return uidOf(about.clsid); });
  }
  HRESULT Update(IXmlPropertySet* document, BSTR name, const VARIANT* value) noexcept override {
    return attempt<IMetadataSynchronizer>([&] {
      const auto [factName, index] = fgdc::splitFactName(view(name));
      const auto* known = std::ranges::find(fgdc::kKnownFacts, factName, &fgdc::KnownFact::name);
      // An unknown fact is not an error: S_FALSE says that nothing was written. This comes before
      // the pointer check, so an unknown name gives S_FALSE even without a document or value.
      if (known == std::end(fgdc::kKnownFacts)) return S_FALSE;
      if (!document || !value) throw Failure(E_POINTER);
      // The fact refers to the current mode, so put_SyncMode() has to be called before the updates
      // that it should govern.
      known->write({SyncWriter(*document), index, *value, mode_});
      return S_OK;
    });
  }

  HRESULT put_SyncMode(int32_t mode) noexcept override { return store(mode_, mode); }
  HRESULT get_SyncMode(int32_t* mode) noexcept override { return answer(mode, mode_); }

 private:
  int32_t mode_ = vornSyncIfNew;
};

}  // namespace vorn
