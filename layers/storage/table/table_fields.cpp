/*
 * Describes a table's fields, indexes and class ids, and changes its fields and indexes. Every
 * change runs inside changeSchema, and a change of fields is announced to the sinks after that.
 * Two things are cached here: the index list, until the schema is read again, and the class
 * extension, once created.
 */
#include "storage/table/table_fields.h"

#include <vorn/class_extensions.h>

#include "framework/classes/uid_of.h"
#include "storage/schema/fields.h"
#include "storage/table/table.h"

namespace vorn::storage {

Ref<IUID> uidOrNull(const Guid& id) { return id == Guid{} ? nullptr : uidOf(id); }

HRESULT TableFields::FindField(BSTR name, int32_t* index) noexcept {
  return answerLatest(index, [&](const TableSchema& table) { return table.find(view(name)); });
}
HRESULT TableFields::get_Fields(IFields** fields) noexcept { return answerLatest(fields, &TableSchema::fieldObjects); }
HRESULT TableFields::get_HasOID(VARIANT_BOOL* has) noexcept {
  return answerLatest(has, [](const TableSchema& table) { return table.key >= 0; });
}
HRESULT TableFields::get_OIDFieldName(BSTR* name) noexcept {
  return answerLatest(name, [](const TableSchema& table) { return table.nameOf(table.key); });
}

HRESULT TableFields::AddField(IField* field) noexcept {
  if (!field) return E_POINTER;
  return attempt<IClass>([&] {
    const FieldSchema added = describeField(*field);
    // Made before the change, so that a failed allocation here leaves the table as it was. The
    // sinks get this name afterwards.
    const BString name(added.name);
    table().changeSchema(ClassChange::Fields, [&] {
      // Skipped for a table with a negative id. Otherwise the field's domain is added first,
      // within the same schema change as the field.
      if (schema()->id >= 0) table().workspace().domains().addFrom(*field);
      addField(connection(), *schema(), added);
      indexForAttachments(connection(), *schema());
    });
    // Stays outside changeSchema, so that an exception from the change skips the event. It must
    // also stay last, because the table may be gone when it returns.
    table().notifySchemaChanged(&IObjectClassSchemaEvents::OnAddField, name);
  });
}

HRESULT TableFields::DeleteField(IField* field) noexcept {
  if (!field) return E_POINTER;
  return attempt<IClass>([&] {
    // Read before the deletion because it is needed twice: to find the field in the schema, and to
    // tell the sinks which field went.
    const BString name = ask(*field, &IField::get_Name);
    table().changeSchema(ClassChange::Fields, [&] {
      deleteField(connection(), *schema(), table().requireField(name.view()));
      indexForAttachments(connection(), *schema());
    });
    table().notifySchemaChanged(&IObjectClassSchemaEvents::OnDeleteField, name);
  });
}

HRESULT TableFields::get_Indexes(IIndexes** indexes) noexcept {
  return produce<IClass>(indexes, [&] {
    const TableSchema& latest = *table().latestSchema();
    // The list is reused while the schema mark equals the one it was loaded at. The mark is stored
    // only after loadIndexes has returned, so a load that throws is tried again on the next call.
    if (indexesReadAt_ != table().schemaReadAt()) {
      indexes_ = loadIndexes(connection(), latest);
      indexesReadAt_ = table().schemaReadAt();
    }
    // Only the descriptions are cached. The index objects are built from them on each call.
    return indexObjects(indexes_, latest);
  });
}
HRESULT TableFields::AddIndex(IIndex* index) noexcept {
  if (!index) return E_POINTER;
  // Index changes count as Settings and, unlike field changes, fire no schema event from here.
  return attempt<IClass>(
      [&] { table().changeSchema(ClassChange::Settings, [&] { addIndex(connection(), *schema(), *index); }); });
}
HRESULT TableFields::DeleteIndex(IIndex* index) noexcept {
  if (!index) return E_POINTER;
  return attempt<IClass>(
      [&] { table().changeSchema(ClassChange::Settings, [&] { deleteIndex(connection(), *schema(), *index); }); });
}

HRESULT TableFields::get_CLSID(IUID** clsid) noexcept {
  return answerLatest(clsid, [](const TableSchema& table) { return uidOrNull(table.rowClass); });
}
HRESULT TableFields::get_EXTCLSID(IUID** clsid) noexcept {
  return answerLatest(clsid, [](const TableSchema& table) { return uidOrNull(table.extension); });
}
HRESULT TableFields::get_Extension(IUnknown** extension) noexcept {
  return produce<IClass>(extension, [&] {
    // A zero id means that the table has no extension, and the caller gets null without an error.
    // Only an id that is set but cannot be created throws. Once created, the same object is
    // returned to every caller.
    if (!extension_ && schema()->extension != Guid{} && !hasValue(create(schema()->extension, extension_)))
      throw Failure(error::ClassExtensionNotLoaded,
                    u"The class extension of " + schema()->name + u" cannot be created.");
    return extension_;
  });
}
HRESULT TableFields::get_ExtensionProperties(IPropertySet** properties) noexcept { return clearOut(properties); }

}  // namespace vorn::storage
