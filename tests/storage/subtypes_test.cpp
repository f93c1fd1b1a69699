// Stored domains and subtypes: how fields use them, and that they survive reopening the workspace.
#include "platform/answer.h"
#include "storage/file_kinds.h"
#include "storage/rows.h"
#include "support/failing_calls.h"

namespace vorn {
namespace {

using namespace stored;

bool holds(const Ref<IDomain>& domain, const Variant& value) {
  VARIANT_BOOL member = VARIANT_FALSE;
  // Any success code will do here, since the answer is in member. VARIANT_TRUE is -1 and converts
  // to true.
  EXPECT_GE(domain->MemberOf(&value, &member), 0);
  return member;
}
// Returns null for a field without a domain.
Ref<IDomain> domainOf(const Ref<IField>& field) {
  Ref<IDomain> domain;
  EXPECT_GE(field->get_Domain(domain.out()), 0);
  return domain;
}
Ref<IDomain> domainOf(const Ref<ITable>& table, int32_t subtype, const char16_t* field) {
  Ref<IDomain> domain;
  // The code and the pointer must agree: S_OK comes with a domain and S_FALSE without one. Callers
  // therefore need to look only at the pointer.
  const HRESULT result = query<IClassSubtypes>(table)->get_Domain(subtype, BString(field), domain.out());
  EXPECT_EQ(result, domain ? S_OK : S_FALSE) << lastError();
  return domain;
}

class StoredDomainsTest : public EachKindTest {};

TEST_P(StoredDomainsTest, FieldsKeepTheirDomains) {
  const Folder folder;
  {
    const auto workspace = newWorkspace(folder.file());
    const auto speed = newField(u"Speed", vornFieldTypeInteger);
    const auto surface = newField(u"Surface", vornFieldTypeString, 20);
    // One domain arrives with a new table and the other through AddField, since both ways have to
    // store it. The second name has both kinds of quotes, which must survive being written and
    // read.
    EXPECT_EQ(speed->putref_Domain(newRange(u"Speeds", 5, 130).get()), S_OK);
    EXPECT_EQ(surface->putref_Domain(newCodes(u"It's \"paved\"", {u"asphalt", u"gravel"}).get()), S_OK);
    const auto table = newTable(workspace, u"Roads", newFields({newField(u"ID", vornFieldTypeOID), speed}));
    EXPECT_EQ(table->AddField(surface.get()), S_OK) << lastError();
  }
  // The first workspace has gone out of scope, so what follows was read from the file.
  const auto workspace = openWorkspace(folder.file());
  const auto roads = openTable(workspace, u"Roads");
  const auto speeds = domainOf(fieldOf(roads, u"Speed"));
  const auto surfaces = domainOf(fieldOf(roads, u"Surface"));
  EXPECT_TRUE(holds(speeds, 130));
  EXPECT_FALSE(holds(speeds, 131));
  EXPECT_TRUE(holds(surfaces, u"gravel"));
  EXPECT_FALSE(holds(surfaces, u"mud"));
  EXPECT_EQ(domainOf(roads, 0, u"SPEED"), speeds) << "a table without subtypes has the fields' own";

  // A domain object that the client already holds reflects the change.
  const auto domains = query<IWorkspaceDomains>(workspace);
  {
    // The write fails, so the domain that the client holds must keep its old range. The block ends
    // the failure before the next attempt, which is meant to succeed.
    const FailingCalls fullDisk(Resource::Write, 0);
    EXPECT_TRUE(failed(domains->AlterDomain(newRange(u"speeds", 5, 200).get())));
  }
  EXPECT_FALSE(holds(speeds, 131));
  // Names are matched without regard to case, so "speeds" alters Speeds.
  EXPECT_EQ(domains->AlterDomain(newRange(u"speeds", 5, 200).get()), S_OK) << lastError();
  EXPECT_TRUE(holds(speeds, 131));
  int32_t id = 0;
  EXPECT_EQ(domains->AddDomain(newRange(u"SPEEDS", 0, 1).get(), &id), error::DatasetExists);
  EXPECT_EQ(domains->AlterDomain(newRange(u"Weights", 0, 1).get()), error::DatasetNotFound);
  // A domain in use cannot be deleted. Once the field Speed is gone, the same call succeeds.
  EXPECT_EQ(domains->DeleteDomain(BString(u"Speeds")), error::LockRefused);
  EXPECT_EQ(lastError(), "Cannot acquire a lock. [The field Roads.Speed uses the domain.]");
  EXPECT_EQ(roads->DeleteField(fieldOf(roads, u"Speed").get()), S_OK);
  EXPECT_EQ(domains->DeleteDomain(BString(u"Speeds")), S_OK);
  Ref<IDomain> none;
  EXPECT_EQ(domains->get_DomainByName(BString(u"Speeds"), none.out()), S_FALSE);
  Ref<IEnumDomain> all;
  EXPECT_EQ(domains->get_Domains(all.out()), S_OK);
  EXPECT_EQ(all->Next(none.out()), S_OK);
  // Only the domain of Surface is left, and the enumeration returns the very object that the field
  // uses.
  EXPECT_EQ(none, surfaces);
  EXPECT_EQ(all->Next(none.out()), S_FALSE);
}

TEST_P(StoredDomainsTest, ADomainCanBeRenamedAndAddedAsAnother) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto speed = newField(u"Speed", vornFieldTypeInteger);
  check(speed->putref_Domain(newRange(u"Speeds", 5, 130).get()));
  const auto roads = newTable(workspace, u"Roads", newFields({speed}));
  const auto domain = domainOf(fieldOf(roads, u"Speed"));
  // The changes are made to the domain object that came from Roads. Adding it under the new name
  // creates a second domain and must not alter the stored Speeds.
  check(domain->put_Name(BString(u"Limits")));
  const Variant highest(50);
  check(query<IRangeDomain>(domain)->put_MaxValue(&highest));
  addDomain(workspace, domain);
  // The fields are taken from Roads after the renaming, yet Lanes must still get the range up to
  // 130.
  newTable(workspace, u"Lanes", ask(*roads, &ITable::get_Fields));
  // The first pass checks the objects in memory, and the second checks what a newly opened
  // workspace reads from the file.
  for (const auto& each : {workspace, openWorkspace(folder.file())}) {
    for (const char16_t* table : {u"Roads", u"Lanes"})
      EXPECT_TRUE(holds(domainOf(fieldOf(openTable(each, table), u"Speed")), 130)) << toUtf8(table);
    Ref<IDomain> limits;
    check(query<IWorkspaceDomains>(each)->get_DomainByName(BString(u"Limits"), limits.out()));
    EXPECT_FALSE(holds(limits, 51));
  }
}

TEST_P(StoredDomainsTest, ADomainOutlivesItsWorkspace) {
  const Folder folder;
  Ref<IDomain> domain;
  {
    const auto workspace = newWorkspace(folder.file());
    addDomain(workspace, newRange(u"Speeds", 5, 130));
    EXPECT_EQ(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(u"Speeds"), domain.out()), S_OK);
    // Declared inside the block so that this reference ends with it. One that lived longer would
    // keep the workspace alive and spoil the last check.
    Ref<IWorkspace> linked;
    EXPECT_EQ(query<IDomainImpl>(domain)->get_Workspace(linked.out()), S_OK);
    EXPECT_EQ(linked, workspace);
  }
  Ref<IWorkspace> linked;
  // The domain does not own its workspace. It reports none once the workspace is gone, with the
  // success code S_FALSE.
  EXPECT_EQ(query<IDomainImpl>(domain)->get_Workspace(linked.out()), S_FALSE);
}

TEST_P(StoredDomainsTest, OnlyANewDomainGetsItsIdFromAddDomain) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file()), other = newWorkspace(folder.file("other.db"));
  // A domain added here beforehand shifts the numbering, so that Speeds gets different IDs in the
  // two files.
  addDomain(other, newRange(u"Weights", 0, 40));
  const auto given = newRange(u"Speeds", 5, 130);
  const int32_t id = addDomain(workspace, given);
  EXPECT_EQ(ask(*given, &IDomain::get_DomainID), id);

  Ref<IDomain> stored;
  check(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(u"Speeds"), stored.out()));
  // Adding a stored domain to another workspace returns the ID it has there but leaves the
  // object's own ID as it was.
  EXPECT_NE(addDomain(other, stored), id);
  EXPECT_EQ(ask(*stored, &IDomain::get_DomainID), id) << "the first workspace finds the domain's item by it";
}

TEST_P(StoredDomainsTest, ADomainIsLockedWithAllOfItsTablesOrNone) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto others = openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
  // All three tables use a domain of the same name and range, so they share one stored domain.
  for (const char16_t* name : {u"A", u"B", u"C"}) {
    const auto speed = newField(u"Speed", vornFieldTypeInteger);
    EXPECT_EQ(speed->putref_Domain(newRange(u"Speeds", 5, 130).get()), S_OK);
    newTable(workspace, name, newFields({speed}));
  }
  // A lock is given up by asking for the shared type again, which is how the steps below release
  // theirs.
  const auto lock = [](const Ref<IUnknown>& object, vornSchemaLock type) {
    return query<ISchemaLock>(object)->ChangeSchemaLock(type);
  };
  const auto domain = domainOf(fieldOf(openTable(workspace, u"A"), u"Speed"));
  const auto a = openTable(others, u"A"), c = openTable(others, u"C");
  // The other workspace holds C alone, and that is enough to refuse the domain's lock. Locks on A
  // and B may have been taken by then and have to be released, which the lock on A below proves.
  EXPECT_EQ(lock(c, vornExclusiveSchemaLock), S_OK) << lastError();
  EXPECT_EQ(lock(domain, vornExclusiveSchemaLock), error::LockRefused);
  EXPECT_EQ(lock(a, vornExclusiveSchemaLock), S_OK) << "the domain lets go of the others";
  EXPECT_EQ(lock(a, vornSharedSchemaLock), S_OK);
  EXPECT_EQ(lock(c, vornSharedSchemaLock), S_OK);

  // With C free again, the domain's lock covers its tables: the other workspace can no longer lock
  // A, add a field to it or delete it.
  EXPECT_EQ(lock(domain, vornExclusiveSchemaLock), S_OK) << lastError();
  EXPECT_EQ(lock(a, vornExclusiveSchemaLock), error::LockRefused);
  const auto more = newField(u"More", vornFieldTypeInteger);
  EXPECT_EQ(a->AddField(more.get()), error::LockRefused);
  EXPECT_EQ(query<IDataset>(a)->Delete(), error::LockRefused);
  EXPECT_EQ(openTable(workspace, u"A")->AddField(more.get()), S_OK) << "who has the lock may";
  // Giving up the domain's lock also frees the tables.
  EXPECT_EQ(lock(domain, vornSharedSchemaLock), S_OK);
  EXPECT_EQ(lock(a, vornExclusiveSchemaLock), S_OK);
}

// The names of the codes, in order.
std::u16string codeNames(const Ref<IDomain>& domain) {
  // Names are joined without a separator, which stays readable because the tests use one letter
  // for each code.
  const auto codes = query<ICodedValueDomain>(domain);
  std::u16string names;
  for (int32_t i = 0; i < ask(*codes, &ICodedValueDomain::get_CodeCount); ++i) {
    BString name;
    EXPECT_EQ(codes->get_Name(i, name.out()), S_OK);
    names += name.view();
  }
  return names;
}

TEST_P(StoredDomainsTest, OnlyACatalogAllowsSortingTheCodes) {
  const Folder folder;
  const auto stored = [](const Ref<IWorkspace>& workspace) {
    Ref<IDomain> domain;
    EXPECT_EQ(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(u"Sizes"), domain.out()), S_OK);
    return domain;
  };
  // Files of the older kind cannot record an order of codes. There both sorts are refused and the
  // order must stay as it was.
  const bool hasCatalog = GetParam() != Kind::Older;
  {
    const auto workspace = newWorkspace(folder.file());
    const auto domains = query<IWorkspaceDomains>(workspace);
    // The codes 3, 1 and 2 are named A, B and C. Sorted by ascending value they read B, C, A, and
    // by descending name C, B, A.
    addDomain(workspace, newCodes(u"Sizes", {3, 1, 2}, vornFieldTypeInteger));
    const auto sizes = stored(workspace);
    const auto sorted = query<ICodedValueDomain2>(sizes);
    EXPECT_EQ(sorted->SortByValue(VARIANT_FALSE), hasCatalog ? S_OK : error::NeedsNewerRelease);
    EXPECT_EQ(codeNames(sizes), hasCatalog ? u"BCA" : u"ABC");
    EXPECT_EQ(sorted->SortByName(VARIANT_TRUE), hasCatalog ? S_OK : error::NeedsNewerRelease);
    // Sorting changes the client's object, and this call writes the result to the file. It
    // succeeds for the older kind too, where nothing was sorted.
    EXPECT_EQ(domains->AlterDomain(sizes.get()), S_OK) << lastError();
  }
  EXPECT_EQ(codeNames(stored(openWorkspace(folder.file()))), hasCatalog ? u"CBA" : u"ABC");
}

// Prepares Roads with the subtypes Street and Footpath and checks on the way what the setters
// refuse. Only subtype 1 gets a default value and a domain, so that tests can compare it with
// subtype 2.
class SubtypesTest : public EachKindTest {
 protected:
  SubtypesTest() {
    const auto table =
        newTable(workspace, u"Roads",
                 newFields({newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                            newField(u"Speed", vornFieldTypeInteger), newField(u"Name", vornFieldTypeString, 20)}));
    const auto subtypes = query<IClassSubtypes>(table);
    const Variant text(u"30");
    // Subtypes need their field first, and it must be an integer field, so the order of these
    // calls matters.
    EXPECT_EQ(subtypes->AddSubtype(1, BString(u"Early")), error::FieldNotFound);
    EXPECT_EQ(subtypes->put_SubtypeFieldName(BString(u"Name")), error::SubtypeCodeNotInteger);
    EXPECT_EQ(subtypes->put_SubtypeFieldName(BString(u"KIND")), S_OK) << lastError();
    EXPECT_EQ(subtypes->AddSubtype(1, BString(u"Street")), S_OK) << lastError();
    EXPECT_EQ(subtypes->AddSubtype(2, BString(u"Path")), S_OK);
    // Adding a code that exists renames the subtype instead of failing or making a duplicate.
    EXPECT_EQ(subtypes->AddSubtype(2, BString(u"Footpath")), S_OK);
    EXPECT_EQ(subtypes->put_DefaultSubtypeCode(1), S_OK);
    // The text "30" is converted to the field's type: a later test reads it back as the integer
    // 30.
    EXPECT_EQ(subtypes->put_DefaultValue(1, BString(u"speed"), &text), S_OK) << lastError();
    addDomain(workspace, newRange(u"Speeds", 5, 130));
    // Only the name of the given domain counts. Others was not added to the workspace, so it is
    // not found. The Speeds passed next has the range 0 to 1, but the stored one, 5 to 130, is
    // used.
    EXPECT_EQ(subtypes->putref_Domain(1, BString(u"Speed"), newRange(u"Others", 0, 1).get()), error::DatasetNotFound);
    EXPECT_EQ(subtypes->putref_Domain(1, BString(u"Speed"), newRange(u"Speeds", 0, 1).get()), S_OK) << lastError();
  }

  const Folder folder;
  Ref<IWorkspace> workspace = newWorkspace(folder.file());
};

TEST_P(SubtypesTest, SubtypesSelectDefaultsAndDomains) {
  // Releasing the old workspace first makes the next one read from the file. A single assignment
  // would open the new one while the old one was still alive.
  workspace = nullptr;
  workspace = openWorkspace(folder.file());
  const auto table = openTable(workspace, u"Roads");
  const auto subtypes = query<IClassSubtypes>(table);
  int32_t index = -1, code = 0;
  EXPECT_EQ(subtypes->get_SubtypeFieldIndex(&index), S_OK);
  EXPECT_EQ(index, 1);
  EXPECT_EQ(subtypes->get_DefaultSubtypeCode(&code), S_OK);
  EXPECT_EQ(code, 1);

  Ref<IUnknown> list;
  std::u16string listed;
  BString name;
  EXPECT_EQ(subtypes->get_Subtypes(list.out()), S_OK);
  while (fetched(query<IEnumSubtype>(list)->Next(&code, name.out()))) listed += name.str() + u" ";
  EXPECT_EQ(listed, u"Street Footpath ");
  // An unknown code is answered with S_FALSE, not with an error.
  EXPECT_EQ(subtypes->get_SubtypeName(3, name.out()), S_FALSE);

  Variant value;
  EXPECT_EQ(subtypes->get_DefaultValue(1, BString(u"SPEED"), value.out()), S_OK);
  EXPECT_EQ(value.vt, VT_I4);
  EXPECT_EQ(value.lVal, 30);
  // Subtype 2 was given no default, and it does not inherit that of subtype 1.
  EXPECT_EQ(subtypes->get_DefaultValue(2, BString(u"Speed"), value.out()), S_FALSE);
  EXPECT_TRUE(holds(domainOf(table, 1, u"Speed"), 130));
  EXPECT_FALSE(domainOf(table, 2, u"Speed"));

  // The field that holds the subtype codes cannot be deleted while the table has subtypes.
  EXPECT_EQ(table->DeleteField(fieldOf(table, u"Kind").get()), error::FieldError);
  // Deleting a subtype takes its default value and its use of the domain with it. That is why
  // Speeds can be deleted at the end, where a remaining use would refuse it.
  EXPECT_EQ(subtypes->DeleteSubtype(1), S_OK) << lastError();
  EXPECT_EQ(subtypes->DeleteSubtype(1), E_INVALIDARG);
  EXPECT_FALSE(domainOf(table, 1, u"Speed"));
  EXPECT_EQ(subtypes->get_DefaultValue(1, BString(u"Speed"), value.out()), S_FALSE);
  EXPECT_EQ(query<IWorkspaceDomains>(workspace)->DeleteDomain(BString(u"Speeds")), S_OK) << lastError();
}

TEST_P(SubtypesTest, DeletingATableDeletesItsSubtypes) {
  EXPECT_EQ(query<IDataset>(openTable(workspace, u"Roads"))->Delete(), S_OK) << lastError();
  // A new file is the measure, rather than a count of 0, because such tables may have rows from
  // the start.
  const auto empty = newWorkspace(folder.file("empty.db"));
  for (const char16_t* table : {u"vorn_Subtypes", u"vorn_DefaultValues", u"vorn_ValidationRules",
                                u"vorn_AttributeRules", u"vorn_FieldInfo", u"vorn_ObjectClasses"})
    EXPECT_EQ(count(openTable(workspace, table)), count(openTable(empty, table))) << toUtf8(table);
}

// TEST_P only defines the tests. These lines make them run, once for each kind of file.
INSTANTIATE_FOR_EACH_KIND(StoredDomainsTest);
INSTANTIATE_FOR_EACH_KIND(SubtypesTest);

}  // namespace
}  // namespace vorn
