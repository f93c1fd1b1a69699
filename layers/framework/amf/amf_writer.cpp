// Writes a single AMF3 value, or an AMF0 packet around several of them.
#include <algorithm>

#include <vorn/amf.h>

#include "framework/amf/amf3_encoder.h"
#include "framework/streams/big_endian.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {

// A state machine around the encoder. next_ says which call may come next, and a call out of turn
// returns E_UNEXPECTED without changing anything. A finished message value stays in value_ until
// the next message header moves it into packet_, so the output is always packet_ followed by
// value_.
class AMFWriter final : public Implements<AMFWriter, IAMFWriter> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AMFWriter, .name = u"AMFWriter"};

  HRESULT Init() noexcept override {
    next_ = Next::Version;
    itemsLeft_ = 0;
    packet_.clear();
    value_ = {};
    return S_OK;
  }
  HRESULT GetOutput(SAFEARRAY** bytes) noexcept override {
    RETURN_IF_FAILED(clearOut(bytes));
    // A packet needs all its announced messages, the last with a complete value; one that
    // announced none is ready at once. Reading the output changes no state, so it can be repeated.
    if (!isBetweenMessages() || itemsLeft_) return E_UNEXPECTED;
    return guard([&] {
      Variant output = makeArray(VT_UI1, packet_.size() + value_.bytes().size());
      std::ranges::copy(value_.bytes(), std::ranges::copy(packet_, elementsOf<char>(output).begin()).out);
      *bytes = output.detach().parray;
    });
  }

  HRESULT StartObject(BSTR name) noexcept override {
    return encode([&] { value_.start(view(name), Container::Object); });
  }
  HRESULT EndObject() noexcept override {
    return encode([&] { value_.end(Container::Object); });
  }
  HRESULT StartArray(BSTR name) noexcept override {
    return encode([&] { value_.start(view(name), Container::Array); });
  }
  HRESULT EndArray() noexcept override {
    return encode([&] { value_.end(Container::Array); });
  }
  HRESULT WriteVariant(BSTR name, const VARIANT* value) noexcept override {
    return value ? encode([&] { value_.write(view(name), *value); }) : E_POINTER;
  }

  HRESULT WriteAMF0MessageVersion(int16_t version) noexcept override {
    if (next_ != Next::Version) return E_UNEXPECTED;
    return guard([&] {
      // The state advances only after the append, so that a failed call can be made again.
      packet_ += bigEndian(version);
      next_ = Next::HeaderCount;
    });
  }
  HRESULT WriteAMF0HeaderCount(int16_t count) noexcept override {
    return next_ == Next::HeaderCount ? writeCount(count, Next::Headers) : E_UNEXPECTED;
  }
  HRESULT WriteAMF0Header(BSTR name, VARIANT_BOOL mustUnderstand, const VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    if (next_ != Next::Headers || !itemsLeft_) return E_UNEXPECTED;
    return guard([&] {
      // A header value has its own encoder, and so its own numbering of strings.
      Amf3Encoder content;
      content.write({}, *value);
      // The length includes the marker byte before the value: a null takes one byte, so 2 is
      // written.
      const auto length = static_cast<int32_t>(1 + content.bytes().size());
      // The whole header is built before it is appended, so a string that is refused leaves the
      // packet as it was. The comparison turns VARIANT_TRUE, which is -1, into the byte 1.
      packet_ += shortString(name) + char{mustUnderstand != 0} + bigEndian(length) + kAmf3Follows + content.bytes();
      --itemsLeft_;
    });
  }
  HRESULT WriteAMF0MessageCount(int16_t count) noexcept override {
    return next_ == Next::Headers && !itemsLeft_ ? writeCount(count, Next::Messages) : E_UNEXPECTED;
  }
  HRESULT WriteAMF0MessageHeader(BSTR target, BSTR response, int32_t length) noexcept override {
    if (!isBetweenMessages() || !itemsLeft_) return E_UNEXPECTED;
    return guard([&] {
      // Moves the previous message's value into the packet; before the first message it is empty.
      // The length is written just as the caller gives it.
      packet_ += value_.bytes() + shortString(target) + shortString(response) + bigEndian(length) + kAmf3Follows;
      value_ = {};  // each message has its own table of strings
      next_ = Next::Value;
      --itemsLeft_;
    });
  }

 private:
  using Container = Amf3Encoder::Container;
  // Version -> HeaderCount -> Headers -> Messages -> Value for a packet, and Version -> Value without one.
  enum class Next { Version, HeaderCount, Headers, Messages, Value };
  static constexpr char kAmf3Follows = 0x11;

  // The type of the argument sets the number of bytes, two for an int16_t and four for an int32_t,
  // so the casts at the calls are part of the format.
  template <class T>
  static std::string bigEndian(T number) {
    std::string bytes;
    appendBigEndian<sizeof number>(bytes, number);
    return bytes;
  }
  static std::string shortString(BSTR text) {
    const std::string utf8 = amfUtf8(view(text));
    // The prefix has two bytes and counts UTF-8 bytes, not characters: é is written as 00 02 C3
    // A9.
    if (utf8.size() > UINT16_MAX) throw Failure(E_INVALIDARG, u"The string is too long for an AMF packet.");
    return bigEndian(static_cast<uint16_t>(utf8.size())) + utf8;
  }

  // Also true after a complete value without a packet; there itemsLeft_ is 0, which keeps a
  // message header from following.
  bool isBetweenMessages() const noexcept { return next_ == Next::Messages || value_.isComplete(); }

  HRESULT writeCount(int16_t count, Next items) noexcept {
    if (count < 0) return E_INVALIDARG;
    return guard([&] {
      packet_ += bigEndian(count);
      itemsLeft_ = count;
      next_ = items;
    });
  }
  // Runs a step of the encoder for a value alone or for the current message. The first success
  // leaves the Version state, after which no packet can be started until Init; a failed first step
  // still leaves both ways open. A second value after a complete one is refused by the encoder
  // itself.
  template <class Step>
  HRESULT encode(Step&& step) noexcept {
    if (next_ != Next::Version && next_ != Next::Value) return E_UNEXPECTED;
    RETURN_IF_FAILED(guard(step));
    next_ = Next::Value;
    return S_OK;
  }

  Next next_ = Next::Version;
  int16_t itemsLeft_ = 0;  // the headers or messages that were counted but not yet started
  std::string packet_;     // everything before the current value
  Amf3Encoder value_;
};

}  // namespace vorn
