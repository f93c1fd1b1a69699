// The name of a stored relationship class. It is also the name of a table if the class has one.
#include <vorn/class_ids.h>

#include "names/datasets/name_services.h"

namespace vorn {

class FdbRelationshipClassName final
    : public Implements<FdbRelationshipClassName, IRelationshipClassName, When<ITableName>,
                        NameStreamed<NameSize::Unwritten>, Also<IPersist, IPersistStream>, NameMetadata,
                        NameMetadataEdit, OptionalNamePrivileges, NameNativeType, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelationshipClassName, .name = u"FdbRelationshipClassName"};
  static constexpr NameServices services{.putsMetadataByObjectAlone = false};
  static const StreamForm<FdbRelationshipClassName> streamForm;
  FdbRelationshipClassName() noexcept : Implements(NameTraits{.type = vornDTRelationshipClass}) {}

  bool offers(const ITableName*) const noexcept { return hasTable(); }
  bool hasPrivileges() const noexcept {
    return hasTable() && succeeded(guard([&] { queryOrThrow<IWorkspaceSQLPrivilege>(openWorkspace()); }));
  }

  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return answer(name, featureDatasetName_); }
  HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept override { return setFeatureDatasetName(name); }
  HRESULT get_Cardinality(int32_t* cardinality) noexcept override { return answer(cardinality, cardinality_); }
  HRESULT put_Cardinality(int32_t cardinality) noexcept override { return store(cardinality_, cardinality); }
  HRESULT get_Notification(int32_t* notification) noexcept override { return answer(notification, notification_); }
  HRESULT put_Notification(int32_t notification) noexcept override { return store(notification_, notification); }
  HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept override { return answer(composite, isComposite_); }
  HRESULT put_IsComposite(VARIANT_BOOL composite) noexcept override { return store(isComposite_, composite); }
  HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept override { return answer(attributed, isAttributed_); }
  HRESULT put_IsAttributed(VARIANT_BOOL attributed) noexcept override { return store(isAttributed_, attributed); }

 private:
  static constexpr int32_t kOneToMany = 2, kManyToMany = 3;

  bool hasTable() const noexcept { return isAttributed_ || cardinality_ == kManyToMany; }

  Ref<IUnknown> open() override {
    Ref<IUnknown> opened;
    check(queryOrThrow<IWorkspaceOpen>(openWorkspace())->OpenRelationshipClass(BString(name_), opened.out()));
    return opened;
  }

  int32_t cardinality_ = kOneToMany, notification_ = 1;
  VARIANT_BOOL isComposite_ = VARIANT_FALSE, isAttributed_ = VARIANT_FALSE;
};

const StreamForm<FdbRelationshipClassName> FdbRelationshipClassName::streamForm(
    {1}, {
             &FdbRelationshipClassName::name_,
             &FdbRelationshipClassName::nameString_,
             &FdbRelationshipClassName::category_,
             &FdbRelationshipClassName::cardinality_,
             &FdbRelationshipClassName::notification_,
             &FdbRelationshipClassName::isComposite_,
             &FdbRelationshipClassName::isAttributed_,
             {&FdbRelationshipClassName::writeHolder, &FdbRelationshipClassName::readHolder},
         });

}  // namespace vorn
