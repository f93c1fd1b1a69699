#include "framework/json/json_text.h"

#include <fmt/format.h>

#include "framework/documents/document.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

void JsonText::start(char bracket) {
  if (open_.size() == kDeepestNesting) throw Failure(E_FAIL, u"The JSON values are nested too deeply.");
  item() += bracket;
  open_ += bracket;
  first_ = true;
}

void JsonText::end() {
  const char bracket = open_.back();
  open_.pop_back();
  if (!first_) newLine();
  text_ += bracket == '{' ? '}' : ']';
  first_ = false;
}

void JsonText::name(std::string_view name) {
  appendQuoted(item(), name);
  text_ += formatted_ ? ": " : ":";
  named_ = true;
}

std::string& JsonText::item() {
  if (!named_) {
    if (!first_) text_ += ',';
    if (!open_.empty()) newLine();
  }
  named_ = first_ = false;
  return text_;
}

void JsonText::newLine() {
  if (formatted_) text_.append(1, '\n').append(2 * open_.size(), ' ');
}

void JsonText::appendQuoted(std::string& target, std::string_view text) {
  if (!isWellFormed(text)) throw Failure(E_INVALIDARG, u"A string contains an unpaired surrogate.");
  target += '"';
  for (size_t i = 0; i < text.size(); ++i) {
    const size_t start = i;
    while (i < text.size() && static_cast<uint8_t>(text[i]) >= ' ' && text[i] != '"' && text[i] != '\\') ++i;
    target.append(text, start, i - start);
    if (i == text.size()) break;
    if (text[i] == '"' || text[i] == '\\')
      (target += '\\') += text[i];
    else if (text[i] == '\n')
      target += "\\n";
    else
      fmt::format_to(std::back_inserter(target), "\\u{:04x}", static_cast<uint8_t>(text[i]));
  }
  target += '"';
}

}  // namespace vorn
