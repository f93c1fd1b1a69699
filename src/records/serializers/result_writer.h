// Writes record sets, rows, geometries and errors as docs/record-set-formats.md describes, to JSON or AMF. The methods
// throw on a failure.
#pragma once

#include <span>
#include <vector>

#include <vorn/record_serializers.h>

#include "records/serializers/value_sink.h"

namespace vorn {

// The pointers are non-owning and may be null.
struct ResultParameters {
  bool omitGeometry = false;
  IGeometryResultOptions* geometryOptions = nullptr;
  ISpatialReference* outputReference = nullptr;
};

class ResultWriter {
 public:
  ResultWriter(ValueSink& sink, Ref<IJSONConverterGeometry> converter, ResultParameters parameters = {}) noexcept
      : sink_(sink), converter_(std::move(converter)), parameters_(parameters) {}

  // Returns the number of rows. `members` may be null.
  int32_t writeRecordSet(BSTR name, IRecordSet& records, IJSONObject* members);
  // `indexes` holds the index in the row of each field.
  void writeRow(BSTR name, IRow& row, IFields& fields, std::span<const int32_t> indexes);
  // Writes the elements of the array of fields, which the caller has started.
  void writeFieldElements(IFields& fields);
  void writeGeometry(BSTR name, IGeometry& geometry);
  void writeSpatialReference(BSTR name, ISpatialReference& reference);
  void writeError(BSTR name, int32_t code, BSTR message, IStringArray* details);

 private:
  // A field that is written.
  struct Column {
    int32_t index;  // among all fields
    Ref<IField> field;
    Ref<ISpatialReference> reference;  // of the shapes that the field holds; may be null
  };

  std::vector<Column> columnsOf(IFields& fields) const;
  void writeField(const Column& column);
  void writeValues(BSTR name, std::span<const Column> columns, std::span<const Variant> values);
  void writeValue(const Column& column, const Variant& value);
  Ref<IGeometry> outputShape(const Column& column, const Ref<IGeometry>& shape) const;

  ValueSink& sink_;
  const Ref<IJSONConverterGeometry> converter_;
  const ResultParameters parameters_;
};

}  // namespace vorn
