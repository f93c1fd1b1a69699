/*
 * Opens a join of two tables as a single query that the database runs. canJoinInDatabase tests the
 * settings and the workspace. openDatabaseJoin then turns each table into a Side, merges the two
 * into the tables, condition and columns of one query definition, and opens that through a table
 * query name. A side that is itself a joined table contributes the parts of its own query, so
 * nested joins become one statement. openDatabaseJoin finds further obstacles, such as key types
 * or filters, and throws, so a caller must expect a failure even after canJoinInDatabase has
 * returned true.
 */
#include "joins/table/database_join.h"

#include <fmt/format.h>
#include <fmt/xchar.h>

#include <algorithm>
#include <atomic>

#include <vorn/attachment_tables.h>
#include <vorn/dataset_names.h>
#include <vorn/errors.h>
#include <vorn/joined_tables.h>
#include <vorn/query_classes.h>
#include <vorn/query_definitions.h>
#include <vorn/row_owner.h>
#include <vorn/topologies.h>
#include <vorn/virtual_tables.h>
#include <vorn/workspace.h>
#include <vorn/workspace_dialect.h>

#include "core/relationships/relation_key.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/searches.h"
#include "core/tables/wrappers.h"
#include "core/workspace/workspaces.h"
#include "framework/classes/uid_of.h"
#include "joins/join/field_names.h"
#include "joins/join/join_keys.h"
#include "joins/table/base_tables.h"
#include "platform/or_throw.h"

namespace vorn::joins {
namespace {

// The classes of rows that a join cannot present, because they depend on more than their own record.
constexpr Guid kRowClassesJoinedInMemory[] = {
    Guid{"3FF1675E-4FFB-4D9B-9438-767CE04DE34A"},
    Guid{"8C0ECA0E-F66E-474C-855F-6542701E8009"},
    Guid{"E3676993-C682-11D2-8A2A-006097AFF44E"},
    Guid{"496764FC-E0C9-11D3-80CE-00C04F601565"},
};

// The workspace factory whose workspaces accept JOIN whatever type they report.
constexpr Guid kJoiningWorkspaceFactory{"10BE8ACD-4B84-4958-9231-A9A8B92C2709"};
constexpr int32_t kDialectWithoutJoin = 2;
constexpr int32_t kFirstReleaseWithJoin = 101005;

// Gives an empty Guid if the table names no row class, which matches no entry of
// kRowClassesJoinedInMemory.
Guid rowClassOf(ITable& table) {
  const auto uid = query<IUIDGuid>(ask(table, &ITable::get_CLSID));
  return uid ? guidOf(uid.get()) : Guid{};
}

// Whether the workspace's SQL has JOIN ... ON.
bool hasJoinSyntax(IWorkspace& workspace) {
  if (MerivalUtil::factoryClassOf(&workspace) == kJoiningWorkspaceFactory) return true;
  const vornWorkspaceType type = ask(workspace, &IWorkspace::get_Type);
  // A local database is taken to have the syntax, and any other type that is not a remote database
  // is not. Only remote databases go on to the tests of dialect and release.
  if (type != vornRemoteDatabaseWorkspace) return type == vornLocalDatabaseWorkspace;
  const auto dialect = query<IWorkspaceJoinDialect>(&workspace);
  if (dialect && ask(*dialect, &IWorkspaceJoinDialect::get_Dialect) == kDialectWithoutJoin) return false;
  const auto release = query<IWorkspaceViews>(&workspace);
  // Only `number` is compared; the other three are there because the call fills them. A workspace
  // that cannot tell its release counts as one without JOIN.
  int32_t major, minor, bugfix, number = 0;
  return release && hasValue(release->GetDatabaseRelease(&major, &minor, &bugfix, &number)) &&
         number >= kFirstReleaseWithJoin;
}

// One base table with the flag set, at any depth on either side, rules out JOIN for the whole
// query. An inner join can still be written as a list of tables, but an outer join cannot.
bool canUseJoinSyntax(const JoinSettings& join, IWorkspace& workspace) {
  if (!hasJoinSyntax(workspace)) return false;
  const auto isExcluded = [](const Ref<ITable>& table) {
    const auto flags = query<IDatasetFlags>(table);
    return flags && ask(*flags, &IDatasetFlags::get_Flag);
  };
  return std::ranges::none_of(baseTablesOf(join.source), isExcluded) &&
         std::ranges::none_of(baseTablesOf(join.destination), isExcluded);
}

// One of the two tables, as a part of the query.
struct Side {
  std::u16string tables;
  std::u16string condition;
  // The order must be that of the fields, because openDatabaseJoin picks columns by field
  // position.
  std::vector<std::u16string> columns;  // one for each field of the table
};

// SQL would take the name of a query for that of a stored table.
bool isQuery(ITable& table) {
  // Stays null if the table has no full name to give, and then only the test for IVirtualTable can
  // recognise a query.
  Ref<IName> name;
  if (const auto dataset = query<IDataset>(&table)) static_cast<void>(hasValue(dataset->get_FullName(name.out())));
  return query<IVirtualTable>(&table) || query<IQueryName>(name) || query<IQueryTableName>(name);
}

// For a plain table, the parts come from its name and fields, and each column is qualified with
// the table so that equal field names on both sides stay distinct. For a joined table, they are
// taken from the query definition of its own join, whose list of subfields is split back into
// columns.
Side sideOf(ITable& table) {
  const auto nested = query<IRelQueryTableInfo2>(&table);
  if (!nested) {
    if (isQuery(table)) throw Failure(error::NoDatabaseJoin, u"SQL cannot refer to a query by its name.");
    Side side{.tables = tableInClause(table)};
    const Ref<IFields> fields = ask(table, &ITable::get_Fields);
    for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i)
      side.columns.push_back(side.tables + u'.' +
                             columnInClause(table, ask(*fieldAt(*fields, i), &IField::get_Name).view()));
    return side;
  }

  const Ref<IQueryDefinition> definition = ask(*nested, &IRelQueryTableInfo2::get_JoinQueryDef);
  // A filter that restricts rows has to fail the join, as the combined query would otherwise
  // return rows that the nested table leaves out.
  const auto filter = ask(*queryOrThrow<IRelQueryTableImpl>(&table), &IRelQueryTableImpl::get_SourceQueryFilter);
  // The nested table's own filter is not part of its query.
  if (!definition || (filter && selections::FilterUse(*filter).restrictsRows())) throw Failure(E_FAIL);
  return {.tables = ask(*definition, &IQueryDefinition::get_Tables).str(),
          .condition = ask(*definition, &IQueryDefinition::get_WhereClause).str(),
          .columns = splitSqlList(ask(*definition, &IQueryDefinition::get_SubFields).view())};
}

}  // namespace

bool canJoinInDatabase(const JoinSettings& join) {
  const Ref<IWorkspace> workspace = workspaceOfTable(join.source.get());
  // One query can only reach tables of one workspace, so both sides must belong to the same
  // workspace object.
  if (!workspace || !sameObject(workspace.get(), workspaceOfTable(join.destination.get()).get())) return false;
  // SQL returns a row for every match: a source row with three matching destination rows would
  // appear three times under one ObjectID.
  if (join.hasMany || !joinKeysOf(*join.relationshipClass, join.isForward).areEqual) return false;
  if (ask(*workspace, &IWorkspace::get_IsBooleanOption)) return false;
  // An inner join can fall back on a list of tables with the keys compared in the condition. That
  // form would drop source rows without a match, which a left outer join must keep.
  if (join.isLeftOuter && !canUseJoinSyntax(join, *workspace)) return false;
  return !query<IWorkspaceWithoutRelease>(workspace) &&
         std::ranges::find(kRowClassesJoinedInMemory, rowClassOf(*join.source)) == std::end(kRowClassesJoinedInMemory);
}

DatabaseJoin openDatabaseJoin(const JoinSettings& join, std::u16string_view oidField) {
  const Ref<IWorkspace> workspace = workspaceOfTable(join.source.get());
  const JoinKeys keys = joinKeysOf(*join.relationshipClass, join.isForward);
  const Side source = sideOf(*join.source), destination = sideOf(*join.destination);
  // Returns the position and not the name, because the position selects both the KeyField and the
  // column of the Side.
  const auto keyOf = [](ITable& table, std::u16string_view field) {
    const int32_t index = FindFieldUnquoted(table, field);
    if (index < 0) throw Failure(error::FieldNotFound, std::u16string(field));
    return index;
  };
  const int32_t sourceKey = keyOf(*join.source, keys.source);
  const int32_t destinationKey = keyOf(*join.destination, keys.destination);
  const KeyField sourceField(*join.source, sourceKey), destinationField(*join.destination, destinationKey);
  // Stops here because the query would run without an error and silently miss matches.
  if (!sourceField.comparesInSql(destinationField))
    throw Failure(error::NoDatabaseJoin, u"SQL would not find all equal keys of these types.");

  // Holds what the nested joins already require. It goes into the WHERE clause in both forms
  // below, while the comparison of the keys is added to it only without JOIN.
  std::u16string tables, condition = bothClauses(source.condition, destination.condition);
  const std::u16string keysAreEqual = source.columns.at(sourceKey) + u" = " + destination.columns.at(destinationKey);
  if (canUseJoinSyntax(join, *workspace)) {
    // The parentheses keep the joins of a nested destination together.
    const bool isNested = joinedTable(join.destination) != nullptr;
    // A nested source needs no parentheses, because joins are read from left to right: in "a INNER
    // JOIN b ON x INNER JOIN c ON y", a and b are joined first.
    tables = fmt::format(isNested ? u"{} {} ({}) ON {}" : u"{} {} {} ON {}", source.tables,
                         join.isLeftOuter ? u"LEFT OUTER JOIN" : u"INNER JOIN", destination.tables, keysAreEqual);
  } else {
    tables = source.tables + u", " + destination.tables;
    // A list of tables alone pairs every source row with every destination row, so the equal keys
    // must restrict it here.
    condition = bothClauses(condition, keysAreEqual);
  }

  std::u16string columns;
  // Lists the columns in the order of the joined table's fields, so that positions in the result
  // match them. With 4 source fields, an origin of 6 takes column 2 of the destination.
  for (const int32_t origin : join.fields->map) {
    const int32_t first = join.fields->sourceFieldCount;
    addToSqlList(columns, origin < first ? source.columns.at(origin) : destination.columns.at(origin - first));
  }

  DatabaseJoin made;
  made.definition = ask(*queryOrThrow<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  if (!made.definition) throw Failure(E_UNEXPECTED);
  check(made.definition->put_SubFields(BString(columns)));
  check(made.definition->put_Tables(BString(tables)));
  check(made.definition->put_WhereClause(BString(condition)));

  // Shared by all joins of the process and atomic, so joins opened at the same time on different
  // threads get different names, such as DBJoin0 and DBJoin1.
  static std::atomic<int32_t> joinCount{0};
  const auto name = createOrThrow<IQueryName2>(CLSID_TableQueryName);
  check(name->putref_QueryDef(made.definition.get()));
  if (!oidField.empty()) check(name->put_PrimaryKey(BString(oidField)));
  const auto datasetName = queryOrThrow<IDatasetName>(name);
  check(datasetName->put_Name(BString(fmt::format(u"DBJoin{}", joinCount++))));
  const Ref<IName> workspaceName = ask(*queryOrThrow<IDataset>(workspace), &IDataset::get_FullName);
  check(datasetName->putref_WorkspaceName(queryOrThrow<IWorkspaceName>(workspaceName).get()));
  // The query definition, the dataset name and the workspace name must all be set by now, because
  // the name is all that Open has to work from.
  made.table = queryOrThrow<ITable>(ask(*queryOrThrow<IName>(name), &IName::Open), E_UNEXPECTED);
  return made;
}

}  // namespace vorn::joins
