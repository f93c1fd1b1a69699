// Builds JSON text. All separators, indentation and escaping are handled here.
#pragma once

#include <string>
#include <string_view>

#include "framework/text/value_text.h"

namespace vorn {

class JsonText {
 public:
  void setFormatted(bool formatted) noexcept { formatted_ = formatted; }
  const std::string& str() const noexcept { return text_; }

  void start(char bracket);  // '{' or '['
  void end();
  char innermost() const noexcept { return open_.empty() ? '\0' : open_.back(); }
  void name(std::string_view name);

  // Calls `write`, which writes one value. If it throws, its output is rolled back.
  template <class Write>
  void atomically(Write&& write) {
    const size_t length = text_.size(), depth = open_.size();
    const bool first = first_;
    try {
      write();
    } catch (...) {
      text_.resize(length);
      open_.resize(depth);
      first_ = first;
      named_ = false;
      throw;
    }
  }

  void null() { item() += "null"; }
  void value(std::string_view text) { appendQuoted(item(), text); }
  template <class T>
  requires std::is_arithmetic_v<T>
  void value(T value) {
    if constexpr (std::is_floating_point_v<T>)
      if (!std::isfinite(value)) return null();  // JSON has no NaN or infinity
    appendValue(item(), value);
  }

 private:
  static void appendQuoted(std::string& target, std::string_view text);
  std::string& item();
  void newLine();

  std::string text_;
  std::string open_;  // the brackets that are still open
  bool formatted_ = false;
  bool first_ = true;
  bool named_ = false;
};

}  // namespace vorn
