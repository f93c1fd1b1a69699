// A workspace in which tests create small tables and relate them.
#pragma once

#include <set>

#include <vorn/events.h>
#include <vorn/row_changes.h>

#include "platform/component.h"
#include "relationships/relations.h"
#include "storage/file_kinds.h"

namespace vorn::stored {

// The fields of every table. Code and Ref are strings; Parent and Friend are integers.
enum { kId, kCode, kRef, kParent, kFriend };

// By default the origin's OBJECTID is held in the destination's Parent field, the class has no
// table and nobody is notified. A test names only what differs.
struct Relating {
  const char16_t* originKey = u"OBJECTID";
  // Has no effect if a destination key is set, since the origin's key is then stored in FromKey.
  const char16_t* foreignKey = u"Parent";
  bool isComposite = false;
  // If set, the class has a table with the fields RID, FromKey and ToKey. It is many-to-many unless it is composite.
  const char16_t* destinationKey = nullptr;
  vornRelNotification notification = vornRelNotificationNone;
};

class RelatedTest : public testing::Test {
 protected:
  explicit RelatedTest(const Guid& factory = CLSID_LocalWorkspaceFactory, Kind file = Kind::Newer)
      : workspace(newWorkspaceOf(file, folder.file(), factory)) {}

  Ref<ITable> table(const char16_t* name, const Ref<IFieldEdit>& extra = {}, const Guid* rowClass = nullptr) {
    const auto fields = newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 9),
                                   newField(u"Ref", vornFieldTypeString, 9), newField(u"Parent", vornFieldTypeInteger),
                                   newField(u"Friend", vornFieldTypeInteger)});
    // Appended after the common fields, so their positions stay valid and this one gets index 5.
    if (extra) check(query<IFieldsEdit>(fields)->AddField(extra.get()));
    // Without a row class the identifier stays null, and the table gets ordinary rows.
    const auto uid = rowClass ? create<IUID>(CLSID_UID) : nullptr;
    if (uid) check(query<IUIDGuid>(uid)->SetGuid(*rowClass, 0));
    Ref<ITable> created;
    check(query<IWorkspaceOpen>(workspace)->CreateTable(BString(name), fields.get(), uid.get(), nullptr, nullptr,
                                                        created.out()));
    return created;
  }

  static Ref<IRelationshipClass> relate(const char16_t* name, const Ref<ITable>& origin, const Ref<ITable>& destination,
                                        const Relating& how = {}) {
    // The destination key decides the form. With one, keys go to FromKey and ToKey, and the class
    // is many-to-many, or one-to-many and attributed if it is composite. Without one it is
    // one-to-many through the destination's own field.
    const bool hasTable = how.destinationKey;
    return newRelation(
        origin, destination,
        {.name = name,
         .cardinality = hasTable && !how.isComposite ? vornRelCardinalityManyToMany : vornRelCardinalityOneToMany,
         .notification = how.notification,
         .isComposite = how.isComposite,
         .isAttributed = hasTable && how.isComposite,
         .originPrimaryKey = how.originKey,
         .destinationPrimaryKey = hasTable ? how.destinationKey : u"",
         .originForeignKey = hasTable ? u"FromKey" : how.foreignKey,
         .destinationForeignKey = u"ToKey"});
  }

  // Leaves Code and Ref empty and sets Parent, the fourth field. The new id is returned as the
  // 32-bit integer that another row's Parent takes, so calls can be nested.
  static int32_t add(const Ref<ITable>& table, const Variant& parent = {}) {
    return static_cast<int32_t>(insert(table, {{}, {}, {}, parent}));
  }
  void execute(const std::u16string& sql) { ASSERT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError(); }

  // Declared before the workspace because the workspace is created inside it. Members are
  // destroyed in reverse order, so the file is closed before its folder goes.
  const Folder folder;
  const Ref<IWorkspace> workspace;
};

}  // namespace vorn::stored
