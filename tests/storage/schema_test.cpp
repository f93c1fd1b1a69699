// A table reports the schema that it was created with, also after it is reopened.
#include <functional>

#include <vorn/attachment_tables.h>
#include <vorn/events.h>

#include "geometry/shapes.h"
#include "platform/component.h"
#include "platform/failure.h"
#include "relationships/relations.h"
#include "schema/samples.h"
#include "storage/file_kinds.h"

namespace vorn {
namespace {

using namespace stored;

// Returns one field of every type, with varied properties.
Ref<IFields> everyField() {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto add = [&](const Ref<IFieldEdit>& field) { EXPECT_EQ(fields->AddField(field.get()), S_OK); };
  add(newField(u"OBJECTID", vornFieldTypeOID));

  const auto shape = newShapeField(u"Shape", vornGeometryPolygon, reference(kUtm32));
  Ref<IGeometryDef> definition;
  EXPECT_EQ(shape->get_GeometryDef(definition.out()), S_OK);
  // The geometry definition is edited through the object that the field returned, so the changes
  // reach the field that is added below.
  const auto edit = query<IGeometryDefEdit>(definition);
  EXPECT_EQ(edit->put_HasZ(VARIANT_TRUE), S_OK);
  EXPECT_EQ(edit->put_GridCount(1), S_OK);
  EXPECT_EQ(edit->put_GridSize(0, 125.5), S_OK);
  add(shape);

  const struct {
    vornFieldType type;
    const char16_t* name;
    int32_t length;
    Variant value;
    // The default lets the entries for fields without a domain leave it out.
    Ref<IDomain> domain = {};
  } plain[] = {
      {vornFieldTypeSmallInteger, u"Lanes", 2, int16_t{2},
       newCodes(u"Lanes", {int16_t{2}, int16_t{4}}, vornFieldType{-1})},
      {vornFieldTypeInteger, u"Number", 4, Variant::null()},
      {vornFieldTypeBigInteger, u"Count64", 8, int64_t{1} << 40},
      {vornFieldTypeSingle, u"Width", 4, 2.5f},
      {vornFieldTypeDouble, u"Height", 8, -0.1, newRange(u"Heights", -0.1, 1e300, vornFieldTypeDouble)},
      {vornFieldTypeString, u"Größe", 255, u"it's \"so\"; -- /* 道 */",
       newCodes(u"It's 道", {u"it's \"so\"; -- /* 道 */", u" "})},
      {vornFieldTypeDate, u"Built", 8, Variant::ofDate(45000.25)},
      {vornFieldTypeDateOnly, u"Opened", 8, Variant::ofDate(-3)},
      {vornFieldTypeTimeOnly, u"Closes", 8, Variant::ofDate(0.75)},
      {vornFieldTypeTimestampOffset, u"Changed", 0, Variant::null()},
      {vornFieldTypeGUID, u"Owner", 38, u"{52353152-891A-11D0-BEC6-00805F7C4268}"},
      {vornFieldTypeGlobalID, u"GlobalID", 38, Variant::null()},
      {vornFieldTypeBlob, u"Photo", 0, Variant::null()},
  };
  for (const auto& [type, name, length, value, domain] : plain) {
    const auto field = newField(name, type, length);
    // A field without a domain gets a null here, which must be accepted like a domain.
    EXPECT_EQ(field->putref_Domain(domain.get()), S_OK);
    // A null value in the list means that the field has no default, and put_DefaultValue is then
    // not called at all.
    EXPECT_EQ(value.isNull() ? S_OK : field->put_DefaultValue(&value), S_OK);
    add(field);
  }
  // This field carries the properties that the list above leaves alone. They are set away from
  // what a plain field has, so that a property lost in storage makes a difference.
  const auto strict = newField(u"Code", vornFieldTypeString, 8);
  EXPECT_EQ(strict->put_IsNullable(VARIANT_FALSE), S_OK);
  EXPECT_EQ(strict->put_AliasName(BString(u"The code's \"alias\"")), S_OK);
  EXPECT_EQ(query<IModelInfo>(strict)->put_ModelName(BString(u"CODE")), S_OK);
  EXPECT_EQ(strict->put_Precision(7), S_OK);
  EXPECT_EQ(strict->put_Scale(3), S_OK);
  EXPECT_EQ(strict->put_Required(VARIANT_TRUE), S_OK);
  EXPECT_EQ(strict->put_Editable(VARIANT_FALSE), S_OK);
  add(strict);
  return fields;
}

// Each TEST_P on this class runs once for every kind of storage that the instantiation at the end
// supplies, so an expectation here must hold for all of those kinds.
class StoredSchemaTest : public EachKindTest {};

TEST_P(StoredSchemaTest, FieldsRoundTrip) {
  const Folder folder;
  const auto fields = everyField();
  // The first pass creates the table and reads it through the same workspace, where the schema
  // might still come from memory. The second opens the file again, after the first pass has
  // released its references.
  for (const bool again : {false, true}) {
    const auto workspace = again ? openWorkspace(folder.file()) : newWorkspace(folder.file());
    // The table is created in the first pass alone: when again is true, the right side is not
    // evaluated.
    EXPECT_TRUE(again || newFeatureClass(workspace, u"Lots", fields));
    const auto table = openTable(workspace, u"Lots");
    const auto given = elementsOf(fields), stored = elementsOf(fieldsOf(table));
    // The loop below pairs the fields by position, so the sizes must agree before it indexes into
    // both lists.
    ASSERT_EQ(stored.size(), given.size());
    for (size_t i = 0; i < given.size(); ++i) {
      EXPECT_TRUE(equal(given[i].get(), stored[i].get())) << i;
      Ref<IDomain> domain, readDomain;
      // The two results are compared with each other and not with S_OK, so a field without a
      // domain must answer after storage just as it did before.
      EXPECT_EQ(given[i]->get_Domain(domain.out()), stored[i]->get_Domain(readDomain.out())) << i;
      EXPECT_TRUE(!domain || equal(domain.get(), readDomain.get())) << i;
    }
    const auto code = fieldOf(table, u"CODE");
    // Both variables start with the opposite of what is expected, so a getter that returned S_OK
    // without setting anything would fail the test.
    VARIANT_BOOL editable = VARIANT_TRUE, required = VARIANT_FALSE;
    EXPECT_EQ(code->get_Editable(&editable), S_OK);
    EXPECT_EQ(code->get_Required(&required), S_OK);
    EXPECT_FALSE(editable);
    EXPECT_TRUE(required);
    Ref<ISpatialReference> reference;
    EXPECT_EQ(query<IGeoDataset>(table)->get_SpatialReference(reference.out()), S_OK);
    EXPECT_TRUE(reference);
  }
}

TEST_P(StoredSchemaTest, InvalidTableDefinitionsAreRejected) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto open = query<IWorkspaceOpen>(workspace);
  const auto id = newField(u"ID", vornFieldTypeOID);
  const auto text = newField(u"Text", vornFieldTypeString);
  newTable(workspace, u"Taken", newFields({id}));
  // A geometry field made by newField has no geometry definition, unlike one made by
  // newShapeField, and that is what the case with this field is refused for.
  const auto shapeless = newField(u"Shape", vornFieldTypeGeometry);
  // The length of 3 is needed, as the text would otherwise end at the zero and become the valid
  // name "a".
  std::u16string zero(u"a\0b", 3);
  // Names are compared without regard to case, so "taken" collides with "Taken" and "TEXT" with
  // "Text". A table name is also refused for a reserved prefix or for being an SQL keyword. The
  // last case is refused because of its shape: tables with plain fields alone can do without an
  // ObjectID, but a table with a shape needs one.
  const struct {
    std::u16string table;
    Ref<IFields> fields;
    HRESULT result;
  } cases[] = {
      {u"taken", newFields({id}), error::TableExists},
      {u"", newFields({id}), error::InvalidName},
      {u"A B", newFields({id}), error::InvalidName},
      {u"A;DROP TABLE Taken", newFields({id}), error::InvalidName},
      {u"A\"", newFields({id}), error::InvalidName},
      {u"A--", newFields({id}), error::InvalidName},
      {zero, newFields({id}), error::InvalidName},
      {u"vorn_New", newFields({id}), error::InvalidName},
      {u"SQLITE_New", newFields({id}), error::InvalidName},
      {u"Select", newFields({id}), error::InvalidName},
      {u"T", create<IFields>(CLSID_Fields), error::FieldError},
      {u"T", newFields({text, newField(u"TEXT", vornFieldTypeInteger)}), error::FieldExists},
      {u"T", newFields({newField(u"order", vornFieldTypeInteger)}), error::FieldNameIsKeyword},
      {u"T", newFields({newField(u"a) ; --", vornFieldTypeInteger)}), error::InvalidFieldName},
      {u"T", newFields({id, shapeless}), error::NoGeometryDef},
      {u"T", newFields({newShapeField(u"Shape", vornGeometryPoint)}), error::NoOidField},
  };
  for (const auto& [name, fields, result] : cases) {
    Ref<ITable> table;
    EXPECT_EQ(open->CreateTable(BString(name), fields.get(), nullptr, nullptr, nullptr, table.out()), result)
        << std::filesystem::path(name) << lastError();
    EXPECT_FALSE(table);
  }
  // The table must have outlived the name that carried a DROP TABLE for it.
  EXPECT_TRUE(openTable(workspace, u"Taken"));
  Ref<ITable> none;
  // Several of the refused definitions were for a table T, and none of them may have left one
  // behind.
  EXPECT_EQ(open->OpenTable(BString(u"T"), none.out()), error::TableNotFound);
  EXPECT_EQ(open->OpenTable(nullptr, none.out()), error::TableNotFound);
}

// Records a table's schema events.
class SchemaListener final : public Implements<SchemaListener, IObjectClassSchemaEvents> {
 public:
  static constexpr ClassInfo about{.name = u"SchemaListener"};
  // The events are written into one string, with a mark before the name, so that a single
  // comparison covers their kind, number and order. Adding a field Weight gives "+Weight" and then
  // ".".
  HRESULT OnAddField(BSTR name) noexcept override { return note(u"+", name); }
  HRESULT OnDeleteField(BSTR name) noexcept override { return note(u"-", name); }
  HRESULT OnSchemaChanged() noexcept override { return note(u".", nullptr); }
  std::u16string received;
  Ref<ITable> released;  // by the next event

 private:
  // The reference goes first, before anything is recorded, so the table's code has to carry on
  // without it once the event returns. Appending can run out of memory, and since the callers are
  // noexcept, guard must turn that into a result.
  HRESULT note(const char16_t* what, BSTR name) noexcept {
    released = nullptr;
    return guard([&] { received.append(what).append(view(name)); });
  }
};

TEST_P(StoredSchemaTest, FieldsAreAddedAndDeleted) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto table = newTable(
      workspace, u"Notes", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString, 20)}));
  const auto listener = Ref<SchemaListener>::adopt(new SchemaListener);
  Ref<IConnectionPoint> events;
  uint32_t cookie = 0;
  ASSERT_EQ(query<IConnectionPointContainer>(table)->FindConnectionPoint(IObjectClassSchemaEvents::iid, events.out()),
            S_OK);
  ASSERT_EQ(events->Advise(static_cast<IObjectClassSchemaEvents*>(listener.get()), &cookie), S_OK);

  const auto weight = newField(u"Weight", vornFieldTypeDouble);
  EXPECT_EQ(table->AddField(weight.get()), S_OK);
  // The field is looked up in lower case, so the search must ignore case, and what it finds must
  // equal the definition that was passed in.
  EXPECT_TRUE(equal(fieldOf(table, u"weight").get(), weight.get()));
  EXPECT_EQ(table->AddField(weight.get()), error::FieldExists);
  EXPECT_EQ(table->AddField(newField(u"Other", vornFieldTypeOID).get()), error::SeveralOidFields);

  // An index on the field must not prevent its deletion.
  EXPECT_EQ(table->AddIndex(sample::index(nullptr, {u"Weight"}).get()), S_OK);
  EXPECT_EQ(table->DeleteField(fieldOf(table, u"Weight").get()), S_OK);
  EXPECT_FALSE(fieldOf(table, u"Weight"));
  // The object weight still describes the field, but the table no longer has one of that name.
  EXPECT_EQ(table->DeleteField(weight.get()), error::FieldNotFound);
  // The ObjectID field cannot be deleted, although it exists.
  EXPECT_EQ(table->DeleteField(fieldOf(table, u"ID").get()), error::FieldError);
  // Two changes took effect, and just those are reported. The refused additions and deletions and
  // the new index must not appear.
  EXPECT_EQ(listener->received, u"+Weight.-Weight.");
  EXPECT_EQ(events->Unadvise(cookie), S_OK);
}

TEST_P(StoredSchemaTest, ASinkMayReleaseTheTableWhoseFieldsChange) {
  const BString added(u"Added");
  // Each entry pairs a change with the events it must raise. DeleteField gets a newly made field
  // here, so it has to find the table's own field by name.
  const std::pair<std::function<HRESULT(ITable*)>, std::u16string> cases[] = {
      {[&](ITable* table) { return table->AddField(newField(u"Added", vornFieldTypeDouble).get()); }, u"+Added."},
      {[&](ITable* table) { return query<IClassGlobalIDEdit>(table)->AddGlobalID(added); }, u"+Added."},
      {[&](ITable* table) { return table->DeleteField(newField(u"Text", vornFieldTypeString).get()); }, u"-Text."}};
  for (const auto& [change, events] : cases) {
    const Folder folder;
    const auto listener = Ref<SchemaListener>::adopt(new SchemaListener);
    listener->released =
        newTable(newWorkspace(folder.file()), u"Notes",
                 newFields({newField(u"ID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString, 20)}));
    // The raw pointer adds no reference. The one in the listener is thus all that the test holds,
    // and the first event drops it while the change is still running.
    ITable* const table = listener->released.get();
    Ref<IConnectionPoint> point;
    uint32_t cookie = 0;
    check(query<IConnectionPointContainer>(table)->FindConnectionPoint(IObjectClassSchemaEvents::iid, point.out()));
    check(point->Advise(static_cast<IObjectClassSchemaEvents*>(listener.get()), &cookie));
    // The connection point is released before the change, as it might otherwise keep the table
    // alive and hide the case under test.
    point = nullptr;
    // The call must still finish and report success, although the reference has gone in the middle
    // of it.
    EXPECT_EQ(change(table), S_OK);
    EXPECT_EQ(listener->received, events);
  }
}

TEST_P(StoredSchemaTest, IndexesRoundTrip) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto a = newField(u"A", vornFieldTypeInteger);
  const auto b = newField(u"B", vornFieldTypeString, 10);
  const auto fields = newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint), a, b});
  const auto table = query<ITable>(newFeatureClass(workspace, u"T", fields));
  newFeatureClass(workspace, u"Other", fields);

  const auto index = create<IIndexEdit>(CLSID_Index);
  EXPECT_EQ(index->put_Name(BString(u"It's \"A\"; DROP TABLE T --")), S_OK);
  // The order b, a is the reverse of that in the table, so an index that came back with its fields
  // in table order would not be equal.
  EXPECT_EQ(index->putref_Fields(newFields({b, a}).get()), S_OK);
  EXPECT_EQ(index->put_IsUnique(VARIANT_TRUE), S_OK);
  EXPECT_EQ(index->put_IsAscending(VARIANT_FALSE), S_OK);
  EXPECT_EQ(table->AddIndex(index.get()), S_OK);
  EXPECT_EQ(openTable(workspace, u"Other")->AddIndex(index.get()), S_OK) << "index names are unique per table";
  // A negative HRESULT is a failure. The test does not fix which one it is.
  EXPECT_LT(table->AddIndex(index.get()), 0);

  Ref<IIndexes> indexes;
  ASSERT_EQ(table->get_Indexes(indexes.out()), S_OK);
  int32_t count = 0;
  EXPECT_EQ(indexes->get_IndexCount(&count), S_OK);
  // One index comes with the shape field, the other is the one just added, which get_Index finds
  // at position 1.
  ASSERT_EQ(count, 2);
  Ref<IIndex> shapes, read;
  Ref<IEnumIndex> found;
  EXPECT_EQ(indexes->FindIndexesByFieldName(BString(u"Shape"), found.out()), S_OK);
  EXPECT_EQ(found->Next(shapes.out()), S_OK);
  EXPECT_EQ(indexes->get_Index(1, read.out()), S_OK);
  EXPECT_TRUE(equal(read.get(), index.get()));

  // The index of the shape belongs to the table and cannot be deleted like one that was added.
  EXPECT_EQ(table->DeleteIndex(shapes.get()), error::NotSupported);
  EXPECT_EQ(table->DeleteIndex(read.get()), S_OK);
  EXPECT_LT(table->DeleteIndex(read.get()), 0);
}

TEST_P(StoredSchemaTest, ATableThatAnotherToolDroppedBlocksNoChange) {
  enum { ChangeDomain, RenameTable, CreateTable, kChanges };
  // Each change gets a folder of its own, since the table has to be dropped afresh for each of
  // them.
  for (int change = 0; change < kChanges; ++change) {
    SCOPED_TRACE(change);
    const Folder folder;
    const auto workspace = newWorkspace(folder.file());
    const auto speed = newField(u"Speed", vornFieldTypeInteger);
    check(speed->putref_Domain(newRange(u"Speeds", 5, 130).get()));
    const auto roads = newTable(workspace, u"Roads", newFields({newField(u"ID", vornFieldTypeOID), speed}));
    const auto lanes = newTable(
        workspace, u"Lanes", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Road", vornFieldTypeInteger)}));
    // The dropped table is tied to others in two ways, by the domain of its field and by this
    // relationship class, so that each change below meets something that still refers to it.
    newRelation(roads, lanes, {.name = u"RoadLanes", .originPrimaryKey = u"ID", .originForeignKey = u"Road"});
    runAsOtherTool(folder.file(), "DROP TABLE Roads");
    const auto domains = query<IWorkspaceDomains>(workspace);
    switch (change) {
      case ChangeDomain:
        EXPECT_EQ(domains->AlterDomain(newRange(u"Speeds", 5, 200).get()), S_OK) << lastError();
        EXPECT_EQ(domains->DeleteDomain(BString(u"Speeds")), S_OK) << lastError();
        break;
      case RenameTable:
        // The name of the dropped table must be free again for another one.
        EXPECT_EQ(query<IDataset>(lanes)->Rename(BString(u"Roads")), S_OK) << lastError();
        break;
      case CreateTable:  // its relationship class is gone too
        newTable(workspace, u"RoadLanes", newFields({newField(u"ID", vornFieldTypeOID)}));
    }
  }
}

TEST_P(StoredSchemaTest, ATableThatAnotherToolReplacedOrRenamedIsANewTable) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto trees = query<ITable>(newFeatureClass(
      workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)})));
  // The row gives the DELETE below something to remove, from a table that has a shape and has
  // changed its name.
  insert(trees, {{}, point(1, 2)});
  newTable(workspace, u"Roads", newFields({newField(u"ID", vornFieldTypeOID)}));
  runAsOtherTool(folder.file(),
                 "ALTER TABLE Trees RENAME TO Woods;"
                 "CREATE TABLE Copy AS SELECT * FROM Roads; DROP TABLE Roads; ALTER TABLE Copy RENAME TO Roads");
  // Creating a table must still work after the changes made outside the library.
  newTable(workspace, u"Notes", newFields({newField(u"ID", vornFieldTypeOID)}));
  EXPECT_EQ(workspace->ExecuteSQL(BString(u"DELETE FROM Woods")), S_OK) << lastError();
  // CREATE TABLE AS does not copy the primary key, so the new table has no ObjectIDs.
  EXPECT_EQ(ask(*openTable(workspace, u"Roads"), &ITable::get_HasOID), VARIANT_FALSE);
}

TEST_P(StoredSchemaTest, AnOpenTableListsItsCurrentIndexes) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto table =
      newTable(workspace, u"T", newFields({newField(u"ID", vornFieldTypeOID), newField(u"A", vornFieldTypeInteger)}));
  // The indexes are asked for anew on each call, but through the same open table, so a list kept
  // since the table was opened would give an old number.
  const auto count = [&] {
    Ref<IIndexes> indexes;
    int32_t found = -1;
    check(table->get_Indexes(indexes.out()));
    check(indexes->get_IndexCount(&found));
    return found;
  };
  EXPECT_EQ(count(), 0);
  runAsOtherTool(folder.file(), "CREATE INDEX ByA ON T (A)");
  EXPECT_EQ(count(), 1);
  const auto transactions = query<ITransactions>(workspace);
  check(transactions->StartTransaction());
  check(workspace->ExecuteSQL(BString(u"DROP INDEX ByA")));
  EXPECT_EQ(count(), 0);
  // Aborting brings the index back, so the table must follow a rollback as well as the DROP INDEX
  // itself.
  check(transactions->AbortTransaction());
  EXPECT_EQ(count(), 1);
  // The index is deleted by a description made here, with its name and field, and not by an object
  // that the table handed out.
  EXPECT_EQ(table->DeleteIndex(sample::index(u"ByA", {u"A"}).get()), S_OK) << lastError();
  EXPECT_EQ(count(), 0);
}

// Without the instantiation, none of the TEST_P bodies above would run.
INSTANTIATE_FOR_EACH_KIND(StoredSchemaTest);

}  // namespace
}  // namespace vorn
