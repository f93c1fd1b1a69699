// The entries of Table that concern relationship classes.
#pragma once

#include <memory>

#include <vorn/ref.h>

#include "storage/catalog/dataset_items.h"
#include "storage/relationships/relationship_entries.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

// The relationship classes of which the table is an end.
class TableRelationshipClasses : public TableEntry<TableRelationshipClasses, IObjectClassRelationshipsImpl> {
 public:
  // `role` is a vornRelRole. Throws E_INVALIDARG for any other value.
  Ref<IEnumRelationshipClass> enumerateRelationshipClasses(int32_t role);

  HRESULT GetRelationshipClassCount(int32_t role, int32_t* count) noexcept override;
  HRESULT GetRelationshipClass(int32_t role, int32_t index, IRelationshipClass** relationshipClass) noexcept override;
};

// Makes a relationship table the object of its relationship class too. Other tables do not offer this entry.
class TableAsRelationshipClass : public TableEntry<TableAsRelationshipClass, IAttributedRelationshipClassImpl> {
 public:
  HRESULT GetForeignKeyFields(BSTR* originName, BSTR* destinationName, int32_t* originIndex,
                              int32_t* destinationIndex) noexcept override;
  // The table must be a relationship table.
  Relation& loadedRelation() noexcept { return *relation_; }

 protected:
  TableAsRelationshipClass();
  ~TableAsRelationshipClass();
  // Does nothing unless the table is a relationship table. Table's constructor calls it.
  void loadRelation();

 private:
  std::unique_ptr<Relation> relation_;
};

class TableRegistration : public TableEntry<TableRegistration, IDatasetRegistration> {
 public:
  HRESULT get_IsHidden(VARIANT_BOOL* hidden) noexcept override;
  HRESULT get_RegistrationID(int32_t* id) noexcept override;
  HRESULT get_ItemUUID(Guid* uuid) noexcept override;
  HRESULT put_ItemUUID(const Guid& uuid) noexcept override;
  HRESULT get_Description(IUnknown** description) noexcept override;

 private:
  ItemOwner itemOwner();
};

}  // namespace vorn::storage
