// Encodes one AMF3 value. Objects are anonymous and dynamic, and arrays are dense. A member name that was written
// before is written as a reference; nothing else is.
//
// The methods throw on a failure, and then leave the encoder unchanged. IAMFWriter describes names and values.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include <vorn/serialize.h>

namespace vorn {

class Amf3Encoder {
 public:
  enum class Container { Object, Array };

  void start(std::u16string_view name, Container kind);
  void end(Container kind);
  void write(std::u16string_view name, const VARIANT& value);

  bool isComplete() const noexcept { return open_.empty() && !bytes_.empty(); }
  const std::string& bytes() const noexcept { return bytes_; }

 private:
  struct Open {
    Container kind;
    size_t contentAt;    // the offset after the marker, where an array's count is inserted when it ends
    uint32_t count = 0;  // of the values in it
  };

  template <class Write>
  void add(std::u16string_view name, Write&& write);
  void open(Container kind);
  void appendName(std::u16string_view name);
  void appendVariant(const VARIANT& value);
  void appendTree(IUnknown* tree);
  template <class T>
  void appendNumber(T number);
  void appendString(std::string_view utf8);
  void appendSized(std::string_view content);

  std::string bytes_;
  std::vector<Open> open_;
  // A reader numbers every non-empty string that is written out, whether it is a name or a value.
  uint32_t stringCount_ = 0;
  std::unordered_map<std::u16string, uint32_t> nameNumbers_;
};

// Throws if the string contains an unpaired surrogate.
std::string amfUtf8(std::u16string_view text);

}  // namespace vorn
