// Copies a table into a new table of any workspace.
#include <string>

#include <vorn/bulk_load.h>
#include <vorn/dataset_names.h>
#include <vorn/names.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/tables/row_pump.h"
#include "core/workspace/atomic_change.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

template <class I>
Ref<I> openNamed(IUnknown* nameObject) {
  const auto name = query<IName>(nameObject);
  const Ref<I> opened = name ? query<I>(ask(*name, &IName::Open)) : nullptr;
  if (!opened) throw Failure(E_INVALIDARG, u"A name object is missing, or names another kind of object.");
  return opened;
}

// If the fields have no ObjectID field, returns a copy to which one is appended under a free name.
Ref<IFields> withObjectIdField(const Ref<IFields>& fields) {
  for (int32_t index = 0, count = ask(*fields, &IFields::get_FieldCount); index < count; ++index)
    if (ask(*fieldAt(*fields, index), &IField::get_Type) == vornFieldTypeOID) return fields;
  std::u16string name = u"OBJECTID";
  while (fieldIndexOf(*fields, name) >= 0) name += u"_1";
  Ref<IFieldEdit> key;
  check(create(CLSID_Field, key));
  check(key->put_Name(BString(name)));
  check(key->put_Type(vornFieldTypeOID));
  const auto extended = query<IFieldsEdit>(cloneOf(fields));
  if (!extended) throw Failure(E_INVALIDARG, u"The fields cannot be copied.");
  check(extended->AddField(key.get()));
  return extended;
}

// `createTable` is called with the target's workspace, its name and its fields, and returns the new table.
template <class Create>
void convertInto(ITable& source, IQueryFilter* filter, IUnknown* target, Ref<IFields> fields, Create&& createTable) {
  const auto name = query<IDatasetName>(target);
  if (!name) throw Failure(E_INVALIDARG, u"The target is not a dataset name.");
  const Ref<IFields> sourceFields = ask(source, &ITable::get_Fields);
  if (!fields) fields = sourceFields;
  FieldMap map;
  check(FdaCoreUtil::SetupIdentityFieldMap(sourceFields.get(), map));
  if (ask(*fields, &IFields::get_FieldCount) != std::ssize(map))
    throw Failure(E_INVALIDARG, u"The new table needs one field for each field of the source.");

  const auto workspace = openNamed<IWorkspaceOpen>(ask(*name, &IDatasetName::get_WorkspaceName).get());
  AtomicChange change(workspace.get());
  const Ref<ITable> table = createTable(*workspace, ask(*name, &IDatasetName::get_Name), fields);
  try {
    Ref<ICursor> rows, insert;
    check(source.Search(filter, VARIANT_TRUE, rows.out()));
    check(table->Insert(VARIANT_TRUE, insert.out()));
    RowPump pump(map, *insert, *ask(*table, &ITable::CreateRowBuffer), RowPump::Ids::New);
    pump.pushAll(*rows);
    pump.flush();
  } catch (...) {
    if (const auto dataset = query<IDataset>(table); dataset && !change.isAtomic())
      static_cast<void>(dataset->Delete());
    throw;
  }
  change.commit();
}

}  // namespace

class DataConverter final : public Implements<DataConverter, IDataConverter> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DataConverter, .name = u"DataConverter"};

  HRESULT ConvertFeatureClass(IUnknown* source, IQueryFilter* filter, IUnknown* featureDataset, IUnknown* target,
                              IGeometryDef* geometryDef, IFields* fields, BSTR configuration, int32_t, int32_t,
                              IUnknown** rejectedRows) noexcept override {
    if (rejectedRows) *rejectedRows = nullptr;
    if (!source || !target) return E_POINTER;
    if (featureDataset || geometryDef) return refuse<IDataConverter>(E_NOTIMPL);
    return attempt<IDataConverter>([&] {
      const auto features = openNamed<IFeatureClass>(source);
      const auto rows = query<ITable>(features);
      if (!rows) throw Failure(E_NOINTERFACE, u"The source cannot be read as a table.");
      const int32_t featureType = ask(*features, &IFeatureClass::get_FeatureType);
      convertInto(*rows, filter, target, fields, [&](IWorkspaceOpen& workspace, BSTR name, const Ref<IFields>& all) {
        Ref<IFeatureClass> created;
        check(workspace.CreateFeatureClass(name, withObjectIdField(all).get(), nullptr, nullptr, featureType, nullptr,
                                           configuration, created.out()));
        return query<ITable>(created);
      });
    });
  }

  HRESULT ConvertTable(IUnknown* source, IQueryFilter* filter, IUnknown* target, IFields* fields, BSTR configuration,
                       int32_t, int32_t, IUnknown** rejectedRows) noexcept override {
    if (rejectedRows) *rejectedRows = nullptr;
    if (!source || !target) return E_POINTER;
    return attempt<IDataConverter>([&] {
      convertInto(*openNamed<ITable>(source), filter, target, fields,
                  [&](IWorkspaceOpen& workspace, BSTR name, const Ref<IFields>& all) {
                    Ref<ITable> created;
                    check(workspace.CreateTable(name, all.get(), nullptr, nullptr, configuration, created.out()));
                    return created;
                  });
    });
  }
};

}  // namespace vorn
