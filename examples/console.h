// Console output for the demo: text, tables and a progress bar.
#pragma once

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

namespace console {

inline const bool isTerminal = isatty(STDOUT_FILENO);

inline void say(const std::string& text) { std::puts(text.c_str()); }
inline void title(const std::string& text) {
  std::printf(isTerminal ? "\n\033[1m%s\033[0m\n" : "\n%s\n", text.c_str());
}

// Counts the characters of a UTF-8 string, by skipping continuation bytes.
inline size_t width(std::string_view text) {
  return std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; });
}

// A table whose columns fit their widest cell. Numbers are right-aligned, and only the first few rows are printed.
class Table {
 public:
  explicit Table(std::vector<std::string> head) : rows_{std::move(head)} {}
  void add(std::vector<std::string> row) {
    ++total_;
    if (rows_.size() <= kShown) rows_.push_back(std::move(row));
  }

  void print() const {
    std::vector<size_t> widths(rows_[0].size());
    for (const auto& row : rows_)
      for (size_t i = 0; i < row.size(); ++i) widths[i] = std::max(widths[i], width(row[i]));
    for (size_t i = 0; i < rows_.size(); ++i) {
      std::string line = "  ";
      for (size_t column = 0; column < rows_[i].size(); ++column) {
        const std::string& cell = rows_[i][column];
        const std::string room(widths[column] - width(cell), ' ');
        line += (isNumber(column) ? room + cell : cell + room) + "   ";
      }
      say(line.substr(0, line.find_last_not_of(' ') + 1));
      if (i) continue;
      line.clear();
      for (const size_t each : widths) line += (line.empty() ? "  " : "   ") + std::string(each, '-');
      say(line);
    }
    if (total_ > kShown) say("  ... and " + std::to_string(total_ - kShown) + " more");
  }

 private:
  static constexpr size_t kShown = 6;

  bool isNumber(size_t column) const {
    return rows_.size() > 1 && !rows_[1][column].empty() &&
           rows_[1][column].find_first_not_of("0123456789.-") == std::string::npos;
  }
  std::vector<std::vector<std::string>> rows_;  // the first row is the header
  size_t total_ = 0;
};

// Draws a progress bar, if the output is a terminal.
inline void showProgress(int done, int total) {
  constexpr int kWidth = 40;
  if (!isTerminal || done % (total / kWidth)) return;
  const int filled = kWidth * done / total;
  std::printf("\r  [%s%s] %3d%%%s", std::string(filled, '#').c_str(), std::string(kWidth - filled, ' ').c_str(),
              100 * done / total, done == total ? "\n" : "");
  std::fflush(stdout);
}

}  // namespace console
