// Decides whether a document is due for synchronization, and turns a dataset into facts for the synchronizers.
#include <cstdio>
#include <ctime>

#include <vorn/geometry.h>
#include <vorn/spatial_reference.h>

#include "framework/files/file_system_path.h"
#include "framework/files/files.h"
#include "framework/text/utf8.h"
#include "metadata/document/date_stamp.h"
#include "metadata/sync/facts.h"
#include "metadata/sync/location.h"
#include "metadata/sync/system_facts.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/locale.h"

namespace vorn {
namespace {

constexpr char16_t kSyncDatePath[] = u"Vorn/SyncDate";
constexpr char16_t kSyncTimePath[] = u"Vorn/SyncTime";
constexpr char16_t kSyncOncePath[] = u"Vorn/SyncOnce";

// Returns an empty string if the path has no match.
std::string textAt(IXmlPropertySet& document, const char16_t* path) {
  BString text;
  check(document.SimpleGetProperty(BString(path), text.out()));
  return toUtf8(text.view());
}

// Returns nothing if a stamp is missing or malformed. The stamps are in local time.
std::optional<std::time_t> lastSynchronization(IXmlPropertySet& document) {
  const std::string date = textAt(document, kSyncDatePath), time = textAt(document, kSyncTimePath);
  std::tm local{};
  if (std::sscanf(date.c_str(), "%4d%2d%2d", &local.tm_year, &local.tm_mon, &local.tm_mday) != 3 ||
      std::sscanf(time.c_str(), "%2d%2d%2d", &local.tm_hour, &local.tm_min, &local.tm_sec) != 3)
    return {};
  local.tm_year -= 1900;
  local.tm_mon -= 1;
  local.tm_isdst = -1;
  return std::mktime(&local);
}

bool isDue(IXmlPropertySet& document, int32_t mode, int32_t minimumAge) {
  const bool isNew = ask(document, &IXmlPropertySet::get_IsDirty);
  if (mode == (isNew ? vornSyncIfNotNew : vornSyncIfNew)) return false;
  if (textAt(document, u"Vorn/Sync") == "FALSE") return false;
  const auto last = lastSynchronization(document);
  const std::time_t now = std::time(nullptr);
  // The stamp may come from another time zone or a wrong clock, and then be later than now.
  return !last || *last > now || now - *last >= minimumAge;
}

std::u16string requireIsoCode(const std::string& code) {
  if (code.empty()) throw Failure(E_FAIL, u"The user's locale has no ISO code for its language or country.");
  return toUtf16(code);
}

}  // namespace

class FGDCSynchronizationHelper final : public Implements<FGDCSynchronizationHelper, ISynchronizationHelper> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FGDCSynchronizationHelper, .name = u"FGDCSynchronizationHelper"};

  HRESULT CanSynchronize(IUnknown* document, int32_t mode, int32_t minimumAge,
                         VARIANT_BOOL* synchronize) noexcept override {
    mode_ = mode;
    RETURN_IF_FAILED(clearOut(synchronize));
    return attempt<ISynchronizationHelper>([&] {
      if (isOverwriting()) {
        const auto flags = documentAs<IXmlPropertySet2>(document);
        savedSyncFlag_ = ask(*flags, &IXmlPropertySet2::get_SyncFlag);
        check(flags->put_SyncFlag(VARIANT_TRUE));
      } else if (mode != vornSyncAlways && !isDue(*documentAs<IXmlPropertySet>(document), mode, minimumAge)) {
        return S_FALSE;
      }
      return answer(synchronize, true);
    });
  }

  HRESULT SetSyncDate(IPropertySet* document) noexcept override {
    return attempt<ISynchronizationHelper>([&] {
      const FactDelivery facts(document);
      const DateStamp now = DateStamp::now();
      const Variant date(now.date), time(now.time);
      check(document->SetProperty(BString(kSyncDatePath), &date));
      check(document->SetProperty(BString(kSyncTimePath), &time));
      check(document->SetProperty(BString(u"Vorn/ModDate"), &date));
      check(document->SetProperty(BString(u"Vorn/ModTime"), &time));
      facts.deliver(u"MetadataDate", date);
      if (isOverwriting()) check(documentAs<IXmlPropertySet2>(document)->put_SyncFlag(savedSyncFlag_));
    });
  }

  HRESULT GetEnvironment(IUnknown* document) noexcept override {
    return attempt<ISynchronizationHelper>([&] {
      const FactDelivery facts(document);
      const std::u16string system = operatingSystemText();
      facts.deliver(u"OperatingSystem", system);
      facts.deliver(u"Software", ProductVersionText);
      facts.deliver(u"Environment", system + u"; " + ProductVersionText);
      const Locale& locale = Locale::of(LOCALE_USER_DEFAULT);
      facts.deliver(u"Language", requireIsoCode(locale.isoLanguage()));
      facts.deliver(u"CountryName", requireIsoCode(locale.isoCountry()));
      facts.deliver(u"MetadataStandard", u"FGDC-STD-001-1998");

      if (textAt(facts.document(), kSyncOncePath) != "TRUE") return S_FALSE;
      facts.deliver(u"Boilerplate", {});
      const Variant done(u"FALSE");
      check(facts.document().SetPropertyX(BString(kSyncOncePath), &done, vornXmlText, vornXmlAddOrReplace,
                                          VARIANT_FALSE));
      return S_OK;
    });
  }

  HRESULT GetSpatialFacts(IGeoDataset* dataset, IUnknown* document) noexcept override {
    return attempt<ISynchronizationHelper>([&] {
      const FactDelivery facts(document);
      if (!dataset) throw Failure(E_POINTER);
      facts.deliver(u"GeometryType", u"Vector");
      const auto extent = ask(*dataset, &IGeoDataset::get_Extent);
      const auto reference = ask(*dataset, &IGeoDataset::get_SpatialReference);
      const bool hasExtent = extent && !ask(*extent, &IGeometry::get_IsEmpty);
      if (hasExtent) facts.deliver(u"NativeExtent", extent);
      if (!reference || query<IUnknownCoordinateSystem>(reference)) return;

      if (const auto projected = query<IProjectedCoordinateSystem>(reference)) {
        const auto geographic = ask(*projected, &IProjectedCoordinateSystem::get_GeographicCoordinateSystem);
        if (hasExtent) check(extent->Project(geographic.get()));
      } else if (!query<IGeographicCoordinateSystem>(reference)) {
        throw Failure(E_FAIL, u"The spatial reference is neither projected nor geographic.");
      }
      if (hasExtent) facts.deliver(u"DDExtent", extent);
      facts.deliver(u"SpatialReference", reference);
    });
  }

  HRESULT GetFeatureClassFacts(IUnknown* featureClass, int32_t index, IUnknown* document) noexcept override {
    return deliverObject("FeatureClass", featureClass, index, document);
  }
  HRESULT GetEntityFacts(IUnknown* table, int32_t index, IUnknown* document) noexcept override {
    return deliverObject("Entity", table, index, document, mode_);
  }
  HRESULT GetRelationshipFacts(IUnknown* relationshipClass, int32_t index, IUnknown* document) noexcept override {
    return deliverObject("Relationship", relationshipClass, index, document);
  }
  HRESULT GetEntityBriefs(IUnknown* table, int32_t index, IUnknown* document) noexcept override {
    return deliverObject("EntityBrief", table, index, document);
  }
  HRESULT GetRelationshipBriefs(IUnknown* relationshipClass, int32_t index, IUnknown* document) noexcept override {
    return deliverObject("RelationshipBrief", relationshipClass, index, document);
  }

  HRESULT GetLocationAndSize(BSTR path, BSTR, IUnknown* document) noexcept override {
    return attempt<ISynchronizationHelper>([&] {
      const FactDelivery facts(document);
      facts.deliver(u"DatasetLocation", GetUNCName(view(path)));
      const uint64_t size = datasetSize(nativePath(view(path)));
      facts.deliver(u"DatasetSize", size <= INT32_MAX ? Variant(int32_t(size)) : Variant(int64_t(size)));
    });
  }

  HRESULT GetConnectionLocation(IDataset* dataset, IUnknown* document) noexcept override {
    return attempt<ISynchronizationHelper>([&] {
      const FactDelivery facts(document);
      if (!dataset) throw Failure(E_POINTER);
      const auto workspace = ask(*dataset, &IDataset::get_Workspace);
      if (!workspace) throw Failure(E_FAIL, u"The dataset has no workspace.");
      const vornWorkspaceType type = ask(*workspace, &IWorkspace::get_Type);
      if (const auto location = locationOf(type, ask(*workspace, &IWorkspace::get_ConnectionProperties).get()))
        facts.deliver(u"DatasetLocation", *location);
    });
  }

 private:
  bool isOverwriting() const noexcept { return mode_ == vornSyncOverwrite || mode_ == vornSyncOverwriteKeepTitle; }

  // Delivers the object as "name[index]". With a mode, it sets the mode of the synchronizers first.
  static HRESULT deliverObject(const char* name, IUnknown* object, int32_t index, IUnknown* document,
                               std::optional<int32_t> mode = {}) noexcept {
    return attempt<ISynchronizationHelper>([&] {
      const FactDelivery facts(document);
      if (mode) facts.setMode(*mode);
      facts.deliver(toUtf16(name + ('[' + std::to_string(index) + ']')), Ref(object));
    });
  }

  VARIANT_BOOL savedSyncFlag_ = VARIANT_FALSE;  // the document's flag before an overwriting mode set it
  int32_t mode_ = vornSyncWhenDue;              // as passed to the last CanSynchronize, whatever its result
};

}  // namespace vorn
