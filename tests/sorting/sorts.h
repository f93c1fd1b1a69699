// Helpers that set up a TableSort and read its result in tests.
#pragma once

#include <vorn/table_sort.h>

#include "selections/selections.h"

namespace vorn::stored {

// Serves both as the place that a sort is allowed to use and as the place where it is expected to
// have happened.
enum class Place { Database, Memory };

// Database permits the database but does not force it, whereas Memory rules it out. The checks use
// EXPECT because ASSERT cannot stand in a function that returns a value.
inline Ref<ITableSort2> newSort(const Ref<ITable>& table, const char16_t* fields, Place place = Place::Database) {
  const auto sort = create<ITableSort2>(CLSID_TableSort);
  EXPECT_EQ(sort->putref_Table(table.get()), S_OK);
  EXPECT_EQ(sort->put_Fields(BString(fields)), S_OK);
  EXPECT_EQ(query<ITableSortImpl>(sort)->put_AllowDatabaseSort(flag(place == Place::Database)), S_OK);
  return sort;
}
inline Oids idsOf(const Ref<ITableSort2>& sort) { return itemsOf(ask(*sort, &ITableSort::get_IDs)); }
inline Ref<ICursor> rowsOf(const Ref<ITableSort2>& sort) { return ask(*sort, &ITableSort::get_Rows); }

// Sorts, and checks where that happened, because a sort falls back to memory silently.
inline Oids run(const Ref<ITableSort2>& sort, Place expected) {
  // The error text is printed with a failure, since the result code alone rarely tells the cause.
  EXPECT_EQ(sort->Sort(nullptr), S_OK) << lastError();
  EXPECT_EQ(ask(*query<ITableSortImpl>(sort), &ITableSortImpl::get_SortedInDatabase),
            flag(expected == Place::Database));
  return idsOf(sort);
}

// The domain and the field share one name and one type. The domain is added to the workspace
// before the field refers to it.
inline Ref<IFieldEdit> newCodedField(const Ref<IWorkspace>& workspace, const char16_t* name, vornFieldType type,
                                     const std::vector<std::pair<Variant, std::u16string>>& codes) {
  const auto domain = newCodes(name, {}, type);
  for (const auto& [code, description] : codes)
    EXPECT_EQ(query<ICodedValueDomain>(domain)->AddCode(&code, BString(description)), S_OK);
  addDomain(workspace, domain);
  const auto field = newField(name, type);
  EXPECT_EQ(field->putref_Domain(domain.get()), S_OK);
  return field;
}

}  // namespace vorn::stored
