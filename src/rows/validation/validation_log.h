// The text file to which the validation of many rows appends one block: a header, a line for each invalid row, and a
// summary. A log that cannot be written is skipped.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "framework/files/log_file.h"

namespace vorn::validation {

class ValidationLog {
 public:
  // Does nothing if a block is open.
  void beginBlock(std::u16string_view className);
  // Both do nothing unless a block is open.
  void addInvalidRow(int64_t oid, std::u16string_view message);
  void endBlock(int64_t validated, int64_t invalid) noexcept;
  // Closes an open block, and empties the file.
  void reset() noexcept;

 private:
  void writeLines() noexcept;

  std::optional<LogFile> file_;  // set while a block is open
  std::string lines_;            // not written yet; writing each line by itself takes longer than checking its row
};

}  // namespace vorn::validation
