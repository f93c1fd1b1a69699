// Gives IJSONWriter and IAMFWriter one interface, so that the same code writes both formats.
#pragma once

#include <string>

#include <vorn/amf.h>
#include <vorn/serialize.h>

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/failure.h"

namespace vorn {

// The methods throw on a failure. `name` is null outside an object.
class ValueSink {
 public:
  virtual void startObject(BSTR name) = 0;
  virtual void endObject() = 0;
  virtual void startArray(BSTR name) = 0;
  virtual void endArray() = 0;
  // Takes a plain value, a string, a byte array, an IJSONObject or an IJSONArray.
  virtual void write(BSTR name, const VARIANT& value) = 0;

 protected:
  ~ValueSink() = default;
};

template <class Writer>
class WriterSink final : public ValueSink {
 public:
  explicit WriterSink(Ref<Writer> writer) noexcept : writer_(std::move(writer)) {}

  void startObject(BSTR name) override { check(writer_->StartObject(name)); }
  void endObject() override { check(writer_->EndObject()); }
  void startArray(BSTR name) override { check(writer_->StartArray(name)); }
  void endArray() override { check(writer_->EndArray()); }
  void write(BSTR name, const VARIANT& value) override {
    if (std::is_same_v<Writer, IJSONWriter> && !isFinite(value)) {  // the JSON writer would write null
      std::string text;
      appendValue(text, value);
      return write(name, Variant(toUtf16(text)));
    }
    check(writer_->WriteVariant(name, &value));
  }

 private:
  const Ref<Writer> writer_;
};

}  // namespace vorn
