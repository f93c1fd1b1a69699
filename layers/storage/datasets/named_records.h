// The records that refer to a dataset by its name: its metadata in an older file, stored selections, and replicas.
#pragma once

#include <string_view>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

// Call these inside the Change that renames or deletes the dataset. Names are spelled as they are stored.
void renameInRecords(Connection& connection, std::u16string_view dataset, std::u16string_view newName);
// The record of a replica keeps the deleted dataset, which is listed by its id.
void deleteRecordsOf(Connection& connection, std::u16string_view dataset);

}  // namespace vorn::storage
