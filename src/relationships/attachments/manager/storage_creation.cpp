/*
 * Gives a class storage for attachments: a new table, and a composite one-to-many relationship
 * class that leads from the class to it. createAttachmentStorage tests the workspace and the owner
 * before it changes anything. Inside an AtomicChange it then creates the table, relates it to the
 * owner, opens the result and carries settings over, and it commits last. The names of the table
 * and the relationship class are chosen as a pair while the table is created, though the second is
 * used only later. Errors travel as exceptions to one catch block, which deletes the table where
 * the change is not atomic.
 */
#include "relationships/attachments/manager/storage_creation.h"

#include <fmt/format.h>

#include <vorn/attachment_manager.h>
#include <vorn/attachment_tables.h>
#include <vorn/catalog.h>
#include <vorn/dataset_registration.h>
#include <vorn/dataset_services.h>
#include <vorn/errors.h>
#include <vorn/versions.h>

#include "core/catalog/catalog.h"
#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/relationships/relationship_description.h"
#include "core/schema/required_fields.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/schema_access.h"
#include "framework/classes/uid_of.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "relationships/attachments/manager/attachment_filters.h"

namespace vorn {
namespace {

// --- Preconditions ---------------------------------------------------------------------------------

// The property counts even if it is not marked as supported, unlike those that workspacePropertyValue returns.
bool supportsAttachments(IWorkspace& workspace) {
  constexpr int32_t kGeneralGroup = 1, kAttachmentsProperty = 7;
  const auto properties = query<IWorkspaceProperties>(&workspace);
  Ref<IWorkspaceProperty> property;
  if (properties) check(properties->GetProperty(kGeneralGroup, kAttachmentsProperty, property.out()));
  // Without the interface or the property the Variant stays empty, so the answer is false, as it
  // is for a value of any type but VT_BOOL.
  const Variant value = property ? ask(*property, &IWorkspaceProperty::get_PropertyValue) : Variant();
  return value.vt == VT_BOOL && value.boolVal == VARIANT_TRUE;
}

// Returns false for an object that does not implement the getter's interface.
template <class I>
bool hasFlag(IUnknown& object, HRESULT (I::*getter)(VARIANT_BOOL*) noexcept) {
  const auto flags = query<I>(&object);
  return flags && ask(*flags, getter);
}

bool isRegisteredAsVersioned(ITable& owner) { return hasFlag(owner, &IVersionedObject::get_IsRegisteredAsVersioned); }

// A versioned class needs all three privileges, any other class at least one.
bool mayEdit(IWorkspace& workspace, ITable& owner) {
  constexpr int32_t kEditing = vornUpdatePrivilege | vornInsertPrivilege | vornDeletePrivilege;
  const auto privileges = query<IWorkspaceSQLPrivilege>(&workspace);
  // With no interface to ask for privileges, editing counts as allowed.
  if (!privileges) return true;
  const auto name = query<IDatasetName>(ask(*query<IDataset>(&owner), &IDataset::get_FullName));
  int32_t granted = 0;
  check(privileges->GetPrivileges(name.get(), &granted));
  // A user with insert and update but not delete is turned away from a versioned owner and
  // accepted for any other.
  return isRegisteredAsVersioned(owner) ? (granted & kEditing) == kEditing : (granted & kEditing) != 0;
}

// The first test that fails decides the error: a view without an ObjectID field gives NoOidField,
// not NotOnViews.
void requireSuitableOwner(IWorkspace& workspace, ITable& owner, const BString& name) {
  ask(owner, &ITable::CreateRowBuffer);  // fails if the table was dropped, whose name another one may have now
  if (!ask(owner, &ITable::get_HasOID)) throw Failure(error::NoOidField);
  requireOwnership(FdaCoreUtil::UserIsOwner(&workspace, name.view()));
  VARIANT_BOOL isView = VARIANT_FALSE;
  if (const auto views = query<IWorkspaceViews>(&workspace)) check(views->IsView(name, &isView));
  if (isView) throw Failure(error::NotOnViews);
  if (!mayEdit(workspace, owner)) throw Failure(error::NoPermission);
}

// --- The table -------------------------------------------------------------------------------------

Ref<IFields> requiredAttachmentFields(const AttachmentField& parentKey) {
  // The parent key is the one field that varies, so the caller passes it in. It keeps the default
  // isNullable = false, which leaves the data blob as the only field that may be null.
  const AttachmentField layout[] = {
      {.name = c_fnAttachmentTableID, .type = vornFieldTypeOID},
      parentKey,
      {.name = c_fnAttachmentTableContentType, .type = vornFieldTypeString, .length = 150},
      {.name = c_fnAttachmentTableName, .type = vornFieldTypeString, .length = 250},
      {.name = c_fnAttachmentTableSize, .type = vornFieldTypeInteger},
      {.name = c_fnAttachmentTableData, .type = vornFieldTypeBlob, .isNullable = true},
  };
  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const AttachmentField& field : layout) check(fields->AddField(field.create().get()));
  return fields;
}

// Cuts the name so that it is no longer than before once `ending` and a suffix of four characters are appended. A name
// that is too short for that stays whole.
std::u16string shortenedStem(std::u16string_view name, std::u16string_view ending) {
  // The four characters are "__AT" or "__AR". With the ending "12" the cut is 6: a name of 30
  // characters keeps 24, and 24 + 2 + 4 is 30 again. A name of 6 characters or fewer is not cut
  // and grows.
  const size_t cut = ending.size() + 4;
  if (name.size() > cut) {
    // Tests the first character to be removed. If it is a low surrogate, its high half would be
    // left alone at the end of the stem, so one more character goes. The name is longer than the
    // cut, so that character exists.
    const bool splitsSurrogatePair = (name[name.size() - cut] & 0xFC00) == 0xDC00;
    name.remove_suffix(cut + splitsSurrogatePair);
  }
  return std::u16string(name).append(ending);
}

struct NewAttachmentTable {
  Ref<ITable> table;
  std::u16string relationshipName;
};

// Tries up to three pairs of names and stops at the first that is not refused. For an owner
// "Roads" with registration id 12 the tables are "Roads__ATTACH", then "R__AT", then
// "Roads12__AT", since five characters are too few to cut six.
NewAttachmentTable createAttachmentTable(IWorkspace& workspace, ITable& owner, std::u16string_view ownerName,
                                         IFields& fields) {
  const auto tables = queryOrThrow<IWorkspaceOpen>(&workspace);
  const Ref<IUID> rowClass = uidOf(CLSID_Object);

  NewAttachmentTable created;
  HRESULT result = S_OK;
  // Returns true if the name was refused. Another name would not cure any other failure.
  const auto isRefused = [&](const std::u16string& stem, const char16_t* table, const char16_t* relationship) {
    // Drops the error object of the refused attempt, so that it is not taken for that of a later
    // one.
    if (failed(result)) static_cast<void>(SetErrorInfo(0, nullptr));
    // Set anew on each attempt, so that it matches the table name that is accepted in the end.
    created.relationshipName = stem + relationship;
    result = tables->CreateTable(BString(stem + table), &fields, rowClass.get(), nullptr, nullptr, created.table.out());
    return result == error::TableExists || result == error::DatasetExists || result == error::InvalidName;
  };
  if (isRefused(std::u16string(ownerName), u"__ATTACH", u"__ATTACHREL") &&
      isRefused(shortenedStem(ownerName, u""), u"__AT", u"__AR")) {
    // If the owner offers no registration, the refusal of the second name is passed on as the
    // error.
    const int32_t number =
        ask(*queryOrThrow<IDatasetRegistration>(&owner, result), &IDatasetRegistration::get_RegistrationID);
    isRefused(shortenedStem(ownerName, toUtf16(fmt::to_string(number))), u"__AT", u"__AR");
  }
  // Holds the outcome of the last attempt made, so it throws for a third refusal as well as for
  // another failure of the first attempt.
  check(result);
  return created;
}

// --- The relationship class ------------------------------------------------------------------------

// Returns the null id for a workspace without a catalog.
Guid rootFolderIdOf(IWorkspace& workspace) {
  const auto catalogs = query<IWorkspaceCatalog>(&workspace);
  if (!catalogs) return {};
  Ref<IUnknown> catalog;
  // NeedsNewerRelease is let through and treated like a missing catalog.
  checkExcept<error::NeedsNewerRelease>(catalogs->GetCatalogDataset(catalog.out()));
  if (!catalog) return {};
  return ask(*ask(*queryOrThrow<ICatalogSearch>(catalog), &ICatalogSearch::GetRootFolder), &ICatalogItem::get_UUID);
}

Ref<IRelationshipClass> createRelationshipClass(IWorkspace& workspace, const RelationshipClassArguments& arguments) {
  const Guid folder = rootFolderIdOf(workspace);
  Ref<IDataElement> description;
  check(MerivalUtil::DERelationshipClassFromArgumentList(GdbCatalogUtil::GetRootFolderPath(), arguments,
                                                         description.out()));
  constexpr int32_t kNoFeatureDataset = -1;
  Ref<IRelationshipClass> created;
  check(queryOrThrow<IWorkspaceDescribedDatasets>(&workspace)
            ->CreateDescribedRelationshipClass(description.get(), BString(arguments.name), kNoFeatureDataset, folder,
                                               created.out()));
  return created;
}

// A versioned owner passes nothing on. For any other, a setting that is on must also be available
// on the new table, or the whole creation fails.
void inheritSettings(ITable& owner, ITable& table) {
  if (isRegisteredAsVersioned(owner)) return;
  if (hasFlag(owner, &IArchivableObject::get_IsArchiving))
    check(queryOrThrow<IArchivableObject>(&table)->EnableArchiving(nullptr, Variant(), VARIANT_TRUE));
  if (hasFlag(owner, &IInheritedClassSetting::get_IsEnabled))
    check(queryOrThrow<IInheritedClassSetting>(&table)->Enable(0));
}

}  // namespace

Ref<IFieldEdit> AttachmentField::create() const {
  auto field = newField(name, type);
  // A length of 0 means that none is set, as for the ObjectID, integer, GUID and blob fields.
  if (length) check(field->put_Length(length));
  check(field->put_IsNullable(flag(isNullable)));
  return field;
}

// The class's own answer wins if it implements IClassAttachments. Otherwise storage is searched
// for, and an object that is no IObjectClass has none.
bool hasAttachmentStorage(IUnknown& objectClass) {
  if (const auto attachments = query<IClassAttachments>(&objectClass))
    return ask(*attachments, &IClassAttachments::get_HasAttachments);
  const auto owner = query<IObjectClass>(&objectClass);
  return owner && AttachmentStorage::find(*owner);
}

void requireOwnership(HRESULT userIsOwner) {
  check(userIsOwner);
  // S_FALSE is a success code, which check lets pass.
  if (userIsOwner != S_OK) throw Failure(error::NotOwner);
}

std::shared_ptr<AttachmentStorage> createAttachmentStorage(ITable& owner) {
  const Ref<IWorkspace> workspace = workspaceOfClass(owner);
  if (!supportsAttachments(*workspace))
    throw Failure(error::AttachmentsNotSupported,
                  u"The workspace lacks property 7 of group 1 in IWorkspaceProperties.");
  // Comes before the tests of the owner, so that a class with storage gives null even to a user
  // who could not create it.
  if (hasAttachmentStorage(owner)) return nullptr;
  const BString ownerName = ask(*query<IDataset>(&owner), &IDataset::get_Name);
  requireSuitableOwner(*workspace, owner, ownerName);
  // Without these, the storage could not be opened.
  static_cast<void>(queryOrThrow<IObjectClass>(&owner));
  static_cast<void>(queryOrThrow<ISQLSyntax>(workspace));

  AtomicChange change(workspace.get());
  if (hasAttachmentStorage(owner)) return nullptr;  // another connection was faster
  // Decides three things that must agree: the name and type of the parent key, whether the table
  // gets a GlobalID field of its own, and which field of the owner is the origin primary key.
  const bool byGlobalId = hasFlag(owner, &IGlobalIDClass::get_HasGlobalID);
  const AttachmentField parentKey = byGlobalId
                                        ? AttachmentField{c_fnAttachmentTableParentGlobalId, vornFieldTypeGUID}
                                        : AttachmentField{c_fnAttachmentTableParentObjectId, vornFieldTypeInteger};
  const auto [table, relationshipName] =
      createAttachmentTable(*workspace, owner, ownerName.view(), *requiredAttachmentFields(parentKey));
  // Fetched ahead of the try block because the catch block needs it to delete the table.
  const auto dataset = queryOrThrow<IDataset>(table);
  try {
    if (byGlobalId) check(queryOrThrow<IClassGlobalIDEdit>(table)->AddGlobalID(BString(c_fnAttachmentTableGlobalId)));
    // Read back from the table, since createAttachmentTable does not return which of its names was
    // accepted.
    const BString tableName = ask(*dataset, &IDataset::get_Name);
    if (const auto privileges = query<IWorkspaceSQLPrivilege>(workspace))
      static_cast<void>(privileges->CopyPrivileges(ownerName, tableName));  // the owner can use the table regardless
    const Ref<IRelationshipClass> relationshipClass = createRelationshipClass(
        *workspace,
        {.name = relationshipName,
         .originClass = ownerName.str(),
         .destinationClass = tableName.str(),
         .forwardLabel = u"attachment",
         .backwardLabel = u"object",
         .cardinality = vornRelCardinalityOneToMany,
         .notification = vornRelNotificationNone,
         .isComposite = true,
         .relatesAttachments = true,
         .originPrimaryKey = (byGlobalId ? globalIdFieldOf(owner) : ask(owner, &ITable::get_OIDFieldName)).str(),
         .originForeignKey = parentKey.name});
    auto storage = AttachmentStorage::open(owner, *relationshipClass);
    if (!storage) throw Failure(error::FieldNotFound, tableName.str());
    inheritSettings(owner, *table);
    // Follows the last step that can fail, so that an exception from any step above leaves the
    // change uncommitted.
    change.commit();
    return storage;
  } catch (...) {
    // Without atomicity the table would outlast the failure. The result of Delete is ignored so
    // that the caller gets the original exception.
    if (!change.isAtomic()) static_cast<void>(dataset->Delete());
    throw;
  }
}

}  // namespace vorn
