/*
 * Keeps a workspace's domains as rows of vorn_Domains and hands out shared objects for them.
 * Adding, altering and removing run inside a Change, so that the lookup of the name, the check of
 * the fields that use it and the write belong together. Writing a row gives it a new random
 * Version, and a lookup compares this with the version in the cache to decide whether the object
 * that clients hold must be reloaded. The cached objects point back to the workspace without
 * owning it, so they are detached before the cache replaces them and when it is destroyed.
 */
#include "storage/schema/domains.h"

#include <vorn/errors.h>
#include <vorn/workspace.h>

#include "core/schema/field_lookup.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/variant.h"
#include "storage/schema/fields.h"
#include "storage/schema/object_bytes.h"
#include "storage/schema/schema.h"
#include "storage/schema/schema_tables.h"

namespace vorn::storage {
namespace {

std::u16string nameOf(IDomain& domain) {
  const BString name = ask(domain, &IDomain::get_Name);
  if (name.empty()) throw Failure(error::InvalidName, u"A domain needs a name.");
  return name.str();
}

// The result is ignored because the destructor calls this and has nobody to report a failure to.
// An object without IDomainImpl is left as it is.
void detachFromWorkspace(const Ref<IDomain>& domain) noexcept {
  if (const auto link = query<IDomainImpl>(domain)) static_cast<void>(link->putref_Workspace(nullptr));
}

// A domain with no owner, or whose owner cannot be read, counts as not belonging to another
// workspace, so add() may set its id.
bool belongsToAnother(IDomain& domain, IWorkspace& workspace) noexcept {
  Ref<IWorkspace> owner;
  const auto link = query<IDomainImpl>(&domain);
  return link && succeeded(link->get_Workspace(owner.out())) && owner && owner.get() != &workspace;
}

// Binds a bound of the range as a number. A bound that is not set or is not a number or date stays null.
void bindBound(Statement& statement, int index, IRangeDomain& range, decltype(&IRangeDomain::get_MinValue) getter) {
  Variant bound, number;
  if (hasValue((range.*getter)(bound.out())) && !bound.isNull() && hasValue(convertValue(number.out(), &bound, VT_R8)))
    statement.bind(index, number.dblVal);
}

int64_t requireDomain(Connection& connection, std::u16string_view name) {
  const int64_t id = findDomain(connection, name);
  if (!id) throw Failure(error::DatasetNotFound, u"The workspace has no domain " + std::u16string(name) + u".");
  return id;
}

}  // namespace

// The first search uses the index, but ignores the case of ASCII letters only.
int64_t findDomain(Connection& connection, std::u16string_view name) {
  // The second search finds what the first one misses: a domain stored as "É1" does not match "é1"
  // by ASCII rules, but does after ICU case folding.
  return connection
      .prepare(
          "SELECT ID FROM vorn_Domains WHERE DomainName = ?1 UNION ALL "
          "SELECT ID FROM vorn_Domains WHERE DomainName = ?1 COLLATE ICUFOLDCASE",
          name)
      .number();
}

std::vector<DomainUse> usesOfDomain(Connection& connection, std::u16string_view name) {
  std::vector<DomainUse> uses;
  // A field can have the domain as its default, from vorn_FieldInfo, or for a subtype, from the
  // rules. UNION ALL keeps duplicates, so a field that has it in both ways is listed more than
  // once. The callers can bear that: alter() repeats a check, and remove() looks at the first use.
  Statement rows = connection.prepare(
      "SELECT ID, Name, FieldName FROM vorn_ObjectClasses JOIN (SELECT ClassID, FieldName, DefaultDomainName AS "
      "DomainName FROM vorn_FieldInfo UNION ALL SELECT ClassID, FieldName, DomainName FROM vorn_AttributeRules JOIN "
      "vorn_ValidationRules ON ID = RuleID) AS uses ON ID = ClassID WHERE DomainName = ? COLLATE ICUFOLDCASE",
      name);
  while (rows.step())
    if (std::u16string table = rows.text(1); isOwnTable(connection, table))  // another program may have dropped it
      uses.push_back({static_cast<int32_t>(rows.integer(0)), std::move(table), rows.text(2)});
  return uses;
}

// A client may hold a domain after its workspace is destroyed.
Domains::~Domains() {
  for (const auto& [name, cached] : cache_) detachFromWorkspace(cached.domain);
}

Ref<IDomain> Domains::find(std::u16string_view name) {
  Statement row = connection_.prepare("SELECT Version, ID, Definition FROM vorn_Domains WHERE ID = ?",
                                      findDomain(connection_, name));
  if (!row.step()) return {};
  // The entry is made after the row was found, so names without a domain leave nothing in the
  // cache. The keys ignore case, so "Roads" and "ROADS" share one object.
  Cached& cached = cache_[std::u16string(name)];
  if (cached.domain && !FoldCaseEqual()(ask(*cached.domain, &IDomain::get_Name).view(), name)) {
    detachFromWorkspace(cached.domain);  // a client has renamed it, as to add it as another domain
    cached.domain = nullptr;
  }
  if (cached.domain && cached.version == row.integer(0)) return cached.domain;
  const auto stored = objectOf<IDomain>(row.blob(2), u"A stored domain is damaged.");
  // Copies the new definition into the object that clients already hold, so that they see the
  // change without asking again. The stored object takes its place if there is none yet or the
  // copy fails.
  if (!cached.domain || !hasValue(query<IDomainImpl>(stored)->CopyTo(cached.domain.get()))) {
    detachFromWorkspace(cached.domain);  // the name may now belong to a domain of another type
    cached.domain = stored;
  }
  // The id comes from the row, because the stored bytes can hold an older one: add() writes them
  // before it sets the id on the domain.
  check(cached.domain->put_DomainID(static_cast<int32_t>(row.integer(1))));
  check(query<IDomainImpl>(cached.domain)->putref_Workspace(&workspace_));
  // Set after the checks, so that a failed reload of a changed domain leaves the old version
  // behind and the next call tries again.
  cached.version = row.integer(0);
  return cached.domain;
}

Ref<IDomain> Domains::requireNamed(std::u16string_view name, int64_t id) {
  Ref<IDomain> domain = find(name);
  if (!domain) throw DamagedObject(u"The domain with the ID " + toUtf16(std::to_string(id)) + u" has no valid name.");
  return domain;
}

std::vector<Ref<IDomain>> Domains::all() {
  // The list and the lookup of each name must see the same state. Without the snapshot, a domain
  // that another process removes in between would be reported as damaged.
  const Statement snapshot = connection_.readSnapshot();
  std::vector<Ref<IDomain>> domains;
  Statement rows = connection_.prepare("SELECT DomainName, ID FROM vorn_Domains ORDER BY DomainName");
  while (rows.step()) domains.push_back(requireNamed(rows.text(0), rows.integer(1)));
  return domains;
}

int32_t Domains::add(IDomain& domain) {
  const std::u16string name = nameOf(domain);
  Connection::Change change(connection_);
  // Runs inside the Change, so that no other process can add the same name between this check and
  // the insert.
  if (find(name)) throw Failure(error::DatasetExists, u"The workspace already has a domain named " + name + u".");
  // The row starts with its id and name, since write() updates an existing row. A reserved id of 0
  // becomes null, which lets SQLite choose the id; that is why it is read back afterwards.
  connection_.run("INSERT INTO vorn_Domains (ID, DomainName) VALUES (nullif(?, 0), ?)",
                  reserveDatasetId(connection_, "vorn_Domains"), name);
  const int64_t id = sqlite3_last_insert_rowid(connection_.get());
  write(domain, id);
  change.commit();
  // The catalog of another workspace finds its domains by their ids. This one is stored, even if setting the id fails.
  if (!belongsToAnother(domain, workspace_)) static_cast<void>(domain.put_DomainID(static_cast<int32_t>(id)));
  return static_cast<int32_t>(id);
}

void Domains::alter(IDomain& domain) {
  const std::u16string name = nameOf(domain);
  Connection::Change change(connection_);
  // The new definition must suit the fields that already use the domain. For example, turning a
  // domain of coded values into a range fails here if a text field has it. Fields that the table
  // does not contain are skipped.
  for (const DomainUse& use : usesOfDomain(connection_, name)) {
    const TableSchema table = loadTable(connection_, use.className);
    if (const int field = table.find(use.field); field >= 0) requireFittingDomain(domain, table.fields[field]);
  }
  write(domain, requireDomain(connection_, name));
  // This comes before the commit, so that a failed reload throws before the change is made final.
  static_cast<void>(find(name));  // updates the object that clients already hold
  change.commit();
}

void Domains::write(IDomain& domain, int64_t id) {
  BString owner, description;
  vornDomainType type{};
  vornFieldType fieldType{-1};
  vornMergePolicy merge{};
  vornSplitPolicy split{};
  check(domain.get_Owner(owner.out()));
  check(domain.get_Description(description.out()));
  check(domain.get_Type(&type));
  static_cast<void>(domain.get_FieldType(&fieldType));  // fails if the field type is not set
  check(domain.get_MergePolicy(&merge));
  check(domain.get_SplitPolicy(&split));
  const auto bytes = bytesOf(Ref<IDomain>(&domain));
  // ID = ? is the eighth parameter, and WHERE reuses it as ?8. The definition and the two bounds
  // follow as 9, 10 and 11, so a new column before them shifts these numbers and the ones bound
  // below.
  Statement update = connection_.prepare(
      "UPDATE vorn_Domains SET Owner = ?, DomainName = ?, Description = ?, DomainType = ?, FieldType = ?, "
      "MergePolicy = ?, SplitPolicy = ?, Version = random(), ID = ?, Definition = ?, MinValue = ?, MaxValue = ? "
      "WHERE ID = ?8",
      owner.view(), nameOf(domain), description.view(), int32_t{type}, int32_t{fieldType}, int32_t{merge},
      int32_t{split}, id);
  bindBytes(update, 9, *bytes);
  // For other types the bounds stay unbound, which SQLite stores as null. This also clears the
  // bounds of a range domain that is replaced by another type.
  if (const auto range = query<IRangeDomain>(&domain)) {
    bindBound(update, 10, *range, &IRangeDomain::get_MinValue);
    bindBound(update, 11, *range, &IRangeDomain::get_MaxValue);
  }
  update.run();
  connection_.history().announceSchemaChange();
}

void Domains::remove(std::u16string_view name) {
  Connection::Change change(connection_);  // keeps other processes from assigning the domain meanwhile
  const int64_t id = requireDomain(connection_, name);
  if (const auto uses = usesOfDomain(connection_, name); !uses.empty())
    throw Failure(error::LockRefused,
                  u"The field " + uses.front().className + u"." + uses.front().field + u" uses the domain.");
  connection_.run("DELETE FROM vorn_Domains WHERE ID = ?", id);
  change.commit();
}

void Domains::addFrom(IField& field) {
  const auto domain = ask(field, &IField::get_Domain);
  if (!domain) return;
  // The stored domain wins over the field's own one of the same name. Their definitions are not
  // compared, but the field must be able to use the stored one.
  if (const auto stored = find(nameOf(*domain))) return requireFittingDomain(*stored, describeField(field));
  // A domain that has an id may be another workspace's own object, which must keep that id.
  const Ref<IDomain> copy = ask(*domain, &IDomain::get_DomainID) == -1 ? nullptr : cloneOf(domain);
  add(copy ? *copy : *domain);
}

void Domains::addFrom(IFields& fields) {
  const int32_t count = ask(fields, &IFields::get_FieldCount);
  for (int32_t i = 0; i < count; ++i) addFrom(*fieldAt(fields, i));
}

}  // namespace vorn::storage
