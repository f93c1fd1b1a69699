// Compares reading and writing a row's value with copying the same VARIANT.
#include <vorn/ref.h>
#include <vorn/rows.h>
#include <vorn/streams.h>

#include "pairs.h"

namespace vorn {
namespace {

// Times get_Value and put_Value on a row with one field, each against a plain VariantCopy of the
// same value. The row is set up over a memory stream that holds a single value slot, before the
// timed loop starts. Text and numbers are measured apart, because copying a string allocates
// memory and copying a double doesn't.
Ref<IRowBuffer> rowWith(vornFieldType type) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto values = create<IByteBufferStream>(CLSID_MemoryStream);
  const auto row = create<IRowSetup>(CLSID_Row);
  auto* slot = new (CoTaskMemAlloc(sizeof(RowValueSlot))) RowValueSlot{};
  static_cast<void>(field->put_Name(BString(u"Value")));
  static_cast<void>(field->put_Type(type));
  static_cast<void>(fields->AddField(field.get()));
  static_cast<void>(values->PutBuffer(slot, sizeof *slot, false));
  static_cast<void>(row->Setup(nullptr, -1, values.get(), fields.get()));
  return query<IRowBuffer>(row);
}

// Every type except string gets the double 12.5, so another field type may need a case of its own
// here.
template <vornFieldType type>
const Variant value = type == vornFieldTypeString ? Variant(u"12 Harbour Road, Lower Town") : Variant(12.5);

template <vornFieldType type>
void read(benchmark::State& state) {
  const auto row = rowWith(type);
  // Fills the slot before the timing, so that the loop reads a real value.
  static_cast<void>(row->put_Value(0, &value<type>));
  for (auto _ : state) {
    Variant read;
    benchmark::DoNotOptimize(row->get_Value(0, &read));
  }
}
template <vornFieldType type>
void write(benchmark::State& state) {
  const auto row = rowWith(type);
  for (auto _ : state) benchmark::DoNotOptimize(row->put_Value(0, &value<type>));
}
template <vornFieldType type>
void copy(benchmark::State& state) {
  for (auto _ : state) {
    // A new Variant for each pass, as in the read benchmark, so that both loops include its setup
    // and release.
    Variant copied;
    benchmark::DoNotOptimize(VariantCopy(&copied, &value<type>));
  }
}

constexpr auto kText = vornFieldTypeString, kNumber = vornFieldTypeDouble;
const Pair readText("read text value", read<kText>, copy<kText>);
const Pair writeText("write text value", write<kText>, copy<kText>);
const Pair readNumber("read number value", read<kNumber>, copy<kNumber>);
const Pair writeNumber("write number value", write<kNumber>, copy<kNumber>);

}  // namespace
}  // namespace vorn
