#include <nlohmann/json.hpp>

#include <istream>

#include <vorn/json_reader.h>

#include "framework/documents/document.h"
#include "framework/documents/document_error.h"
#include "framework/json/json_tree.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {
namespace {

constexpr size_t kLongestJsonReason = 300;
// The limit on values beside a handler's array. In the tree, a value can take sixty times the size of its text.
constexpr size_t kMostKeptValues = 500'000;

// Builds the tree from the parser's events. Each handler returns whether parsing should continue.
class TreeBuilder {
 public:
  TreeBuilder(JsonValue& root, IJSONElementHandler* handler) : root_(root), handler_(handler) {
    if (handler) handledName_ = toUtf8(ask(*handler, &IJSONElementHandler::get_ArrayName).view());
  }

  // Describes why parsing stopped.
  const std::string& reason() const noexcept { return reason_; }

  bool null() { return add({}); }
  bool boolean(bool value) { return add(value); }
  bool number_integer(int64_t value) { return add(value); }
  bool number_unsigned(uint64_t value) {
    return std::in_range<int64_t>(value) ? add(static_cast<int64_t>(value)) : add(static_cast<double>(value));
  }
  bool number_float(double value, const std::string&) { return add(value); }
  bool string(std::string& value) { return add(std::move(value)); }
  bool binary(std::vector<uint8_t>&) { return false; }  // never occurs in JSON text
  bool key(std::string& name) {
    open_.back().name = std::move(name);
    return true;
  }
  bool start_object(size_t) { return open({newJsonObject(), nullptr, {}}); }
  bool start_array(size_t) { return open({nullptr, newJsonArray(), {}}); }
  bool end_object() { return close(); }
  bool end_array() { return close(); }
  bool parse_error(size_t, const std::string&, const nlohmann::json::exception& error) {
    std::string_view reason = error.what();  // "[json.exception.parse_error.101] parse error at line 1, ..."
    // The parser quotes the input since the last string or number, which can be most of the document.
    reason = reason.substr(0, kLongestJsonReason);
    return stopParsing(reason.substr(std::min(reason.find("] ") + 2, reason.size())));
  }

 private:
  struct Container {
    Ref<IJSONTreeObject> object;
    Ref<IJSONTreeArray> array;
    std::string name;  // of the member that comes next
  };

  bool add(JsonValue value) {
    const bool isHandled = isInHandledArray();
    if (handler_ && !isHandled && ++keptValues_ > kMostKeptValues)
      return stopParsing("there are too many values outside \"" + handledName_ + '"');
    if (open_.empty())
      root_ = std::move(value);
    else if (isHandled && open_.size() == 2)
      handOver(value);
    else if (Container& parent = open_.back(); parent.object)
      parent.object->put(std::move(parent.name), std::move(value));
    else
      parent.array->add(std::move(value));
    return true;
  }
  bool isInHandledArray() const noexcept {
    return handler_ && open_.size() >= 2 && open_[0].object && open_[1].array && open_[0].name == handledName_;
  }
  void handOver(const JsonValue& value) const {
    Variant element;
    check(get(value, element.out()));
    check(handler_->OnElement(open_[0].object.get(), &element));
  }
  bool open(Container container) {
    if (open_.size() == kDeepestNesting) return stopParsing("the values are nested too deeply");
    open_.push_back(std::move(container));
    return true;
  }
  bool close() {
    const Container done = std::move(open_.back());
    open_.pop_back();
    return done.object ? add(done.object) : add(done.array);
  }
  bool stopParsing(std::string_view reason) {
    reason_ = reason;
    return false;
  }

  JsonValue& root_;
  IJSONElementHandler* const handler_;  // may be null
  std::string handledName_;
  size_t keptValues_ = 0;
  std::vector<Container> open_;
  std::string reason_;
};

template <class Input>
HRESULT parseInput(Input&& input, IJSONElementHandler* handler, JsonValue& value) {
  TreeBuilder builder(value, handler);
  if (nlohmann::json::sax_parse(input, &builder)) return S_OK;
  return explain(E_INVALIDARG, IJSONObject::iid, "JSON: " + builder.reason());
}

}  // namespace

HRESULT parseJson(std::u16string_view text, JsonValue& value) noexcept {
  return guard([&] { return parseInput(toUtf8(text), nullptr, value); });
}

HRESULT parseJson(std::streambuf& source, IJSONElementHandler* handler, JsonValue& value) noexcept {
  return guard([&] { return parseInput(std::istream(&source), handler, value); });
}

}  // namespace vorn
