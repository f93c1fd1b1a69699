// A workspace in which tests create small tables and relate them.
#pragma once

#include <set>

#include <vorn/events.h>
#include <vorn/relationship_internals.h>
#include <vorn/row_changes.h>

#include "platform/component.h"
#include "storage/roads.h"

namespace vorn::stored {

// The fields of every table. Code and Ref are strings; Parent and Friend are integers.
enum { kId, kCode, kRef, kParent, kFriend };

struct Relating {
  const char16_t* originKey = u"OBJECTID";
  const char16_t* foreignKey = u"Parent";
  bool isComposite = false;
  // If set, the class has a table with the fields RID, FromKey and ToKey. It is many-to-many unless it is composite.
  const char16_t* destinationKey = nullptr;
  vornRelNotification notification = vornRelNotificationNone;
};

template <class Objects>
Ref<ISet> setOf(const Objects& objects) {
  const auto set = create<ISet>(CLSID_Set);
  for (const auto& object : objects) check(set->Add(object.get()));
  return set;
}

class RelatedTest : public testing::Test {
 protected:
  Ref<ITable> table(const char16_t* name, const Ref<IFieldEdit>& extra = {}, const Guid* rowClass = nullptr) {
    const auto fields = newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 9),
                                   newField(u"Ref", vornFieldTypeString, 9), newField(u"Parent", vornFieldTypeInteger),
                                   newField(u"Friend", vornFieldTypeInteger)});
    if (extra) check(query<IFieldsEdit>(fields)->AddField(extra.get()));
    const auto uid = rowClass ? create<IUID>(CLSID_UID) : nullptr;
    if (uid) check(query<IUIDGuid>(uid)->SetGuid(*rowClass, 0));
    Ref<ITable> created;
    check(query<IWorkspaceOpen>(workspace)->CreateTable(BString(name), fields.get(), uid.get(), nullptr, nullptr,
                                                        created.out()));
    return created;
  }

  static Ref<IRelationshipClass> relate(const char16_t* name, const Ref<ITable>& origin, const Ref<ITable>& destination,
                                        const Relating& how = {}) {
    const bool hasTable = how.destinationKey;
    Ref<IRelationshipClass> created;
    const BString called(name), primary(how.originKey), foreign(hasTable ? u"FromKey" : how.foreignKey);
    const BString destinationPrimary(how.destinationKey), destinationForeign(u"ToKey");
    const RelationshipClassDefinition definition{.name = called,
                                                 .origin = query<IObjectClass>(origin).get(),
                                                 .destination = query<IObjectClass>(destination).get(),
                                                 .originPrimaryKey = primary,
                                                 .originForeignKey = foreign,
                                                 .cardinality = hasTable && !how.isComposite ? 3 : 2,
                                                 .notification = how.notification,
                                                 .isComposite = flag(how.isComposite),
                                                 .isAttributed = flag(hasTable && how.isComposite),
                                                 .destinationPrimaryKey = destinationPrimary,
                                                 .destinationForeignKey = destinationForeign};
    EXPECT_EQ(creationOf(origin.get())->CreateRelationshipClass(nullptr, &definition, created.out()), S_OK)
        << lastError();
    return created;
  }

  static int32_t add(const Ref<ITable>& table, const Variant& parent = {}) {
    return static_cast<int32_t>(insert(table, {{}, {}, {}, parent}));
  }
  static Ref<IObject> object(const Ref<ITable>& table, int64_t id) { return query<IObject>(getRow(table, id)); }
  void execute(const std::u16string& sql) { ASSERT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError(); }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
};

}  // namespace vorn::stored
