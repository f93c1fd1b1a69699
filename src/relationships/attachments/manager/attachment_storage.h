// The attachment table of a class, its relationship class, and the positions of its fields. Functions that are not
// noexcept throw Failure.
#pragma once

#include <array>
#include <memory>
#include <string>

#include <vorn/attachments.h>
#include <vorn/integer_map.h>
#include <vorn/ref.h>
#include <vorn/relationships.h>
#include <vorn/workspace.h>

namespace vorn {

class AttachmentStorage {
 public:
  // Returns the storage of the first relationship class whose destination has the fields of an attachment table, or
  // null if there is none.
  static std::shared_ptr<AttachmentStorage> find(IObjectClass& owner);
  // Returns null unless the destination of the relationship class has the fields of an attachment table.
  static std::shared_ptr<AttachmentStorage> open(ITable& owner, IRelationshipClass& relationshipClass);

  IWorkspace& workspace() const { return *workspace_; }
  ITable& owner() const { return *owner_; }
  IRelationshipClass& relationshipClass() const { return *relationshipClass_; }
  ITable& table() const { return *table_; }

  // Looks the fields up again if the table's schema has changed, for example through another manager or process.
  void refresh();

  // Returns the index of the role's field, or -1.
  int32_t field(AttachmentFieldRole role) const noexcept { return indexes_[role]; }
  AttachmentFieldRole parentRole() const noexcept {
    return parentKeyIsGlobalId_ ? vornAttachmentParentGlobalID : vornAttachmentParentID;
  }
  bool parentKeyIsGlobalId() const noexcept { return parentKeyIsGlobalId_; }
  IIntegerMap& fieldRoles() const { return *fieldRoles_; }
  // All fields except the data, as the sub-fields of a filter.
  const std::u16string& infoFields() const noexcept { return infoFields_; }

  // Opens a cursor over the matching attachments of these parents. Ids without a row are skipped.
  Ref<ICursor> searchOfParents(IFIDSet& parentIds, IQueryFilter& filter, VARIANT_BOOL recycling) const;

  // Returns a new attachment with the values of a row of the table.
  Ref<IAttachmentImpl> attachmentOf(IRow& row) const;

 private:
  AttachmentStorage(ITable& owner, IRelationshipClass& relationshipClass, ITable& table);
  // Returns false, and changes nothing, if a required field is missing.
  bool locateFields();

  const Ref<IWorkspace> workspace_;
  const Ref<ITable> owner_;
  const Ref<IRelationshipClass> relationshipClass_;
  const Ref<ITable> table_;
  const bool parentKeyIsGlobalId_;

  Ref<IFields> fields_;  // the members below were derived from these
  std::array<int32_t, vornAttachmentExifInfo + 1> indexes_{};
  Ref<IIntegerMap> fieldRoles_;
  std::u16string infoFields_;
};

Ref<IWorkspace> workspaceOfClass(IUnknown& objectClass);
// Opens a read-only cursor.
Ref<ICursor> searchTable(ITable& table, const Ref<IQueryFilter>& filter, VARIANT_BOOL recycling = VARIANT_FALSE);

}  // namespace vorn
