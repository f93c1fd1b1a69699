// The name of a stored relationship class. It is also the name of a table if the class has one.
#include <vorn/class_ids.h>

#include "core/names/relationship_name.h"
#include "names/datasets/name_services.h"

namespace vorn {

class FdbRelationshipClassName final
    : public Implements<FdbRelationshipClassName, RelationshipNameProperties, When<ITableName>,
                        NameStreamed<NameSize::Zero>, Also<IPersist, IPersistStream>, NameMetadata, NameMetadataEdit,
                        OptionalNamePrivileges, NameNativeType, Extends<FdbDatasetName>> {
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

 private:
  bool hasTable() const noexcept { return isAttributed_ || cardinality_ == vornRelCardinalityManyToMany; }

  Ref<IUnknown> open() override {
    Ref<IUnknown> opened;
    check(queryOrThrow<IWorkspaceOpen>(openWorkspace())->OpenRelationshipClass(BString(name_), opened.out()));
    return opened;
  }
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
