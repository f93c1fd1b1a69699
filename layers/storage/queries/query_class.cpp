/*
 * Makes read-only tables out of SELECT statements. describeQueryClass analyses the text and
 * returns a description that can be stored in a stream; openQueryClass takes the text and time
 * limit back out of a description and builds a QueryResult from them. validQueryClassName proposes
 * a name that openQueryClass would accept at that moment.
 */
#include "storage/queries/query_class.h"

#include <fmt/format.h>

#include <vorn/errors.h>
#include <vorn/workspace.h>

#include "core/persistence/stream_form.h"
#include "core/sql/time_limit.h"
#include "framework/text/utf8.h"
#include "storage/datasets/dataset_rows.h"
#include "storage/queries/query_result.h"

namespace vorn::storage {

// Keeps the query as text, with what was found out about its shape. It holds no connection, so it
// can be saved and loaded apart from a workspace.
class SqlQueryDescription final : public Implements<SqlQueryDescription, ISqlQueryDescription, Streamed,
                                                    Also<IPersist, IPersistStream>, IClauseTimeLimit> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SqlQueryDescription, .name = u"SqlQueryDescription"};
  static const StreamForm<SqlQueryDescription> streamForm;

  SqlQueryDescription() = default;  // for Load
  SqlQueryDescription(std::u16string_view query, const QuerySchema& result) : query_(query) {
    // A result without a shape keeps the defaults: not spatial, vornGeometryNull and no field
    // name.
    if (result.shape < 0) return;
    isSpatial_ = VARIANT_TRUE;
    shapeType_ = result.geometryType;
    shapeFieldName_ = result.fields[result.shape].name;
  }

  // Changes the type alone; whether the query counts as spatial stays as the constructor or the
  // stream set it.
  HRESULT put_ShapeType(vornGeometryType type) noexcept override { return set(shapeType_, type); }
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override { return answer(type, shapeType_); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, shapeFieldName_); }
  HRESULT get_Query(BSTR* query) noexcept override { return answer(query, query_); }
  HRESULT get_TimeLimit(int32_t* milliseconds) noexcept override { return answer(milliseconds, timeLimit_); }
  HRESULT put_TimeLimit(int32_t milliseconds) noexcept override { return store(timeLimit_, milliseconds); }
  HRESULT get_IsSpatial(VARIANT_BOOL* isSpatial) noexcept override { return answer(isSpatial, isSpatial_); }

 private:
  std::u16string query_, shapeFieldName_;
  vornGeometryType shapeType_ = vornGeometryNull;
  VARIANT_BOOL isSpatial_ = VARIANT_FALSE;
  int32_t timeLimit_ = 0;
};

// The order of the items is the layout of the stream, so changing it makes saved descriptions
// unreadable. The time limit is not among them.
const StreamForm<SqlQueryDescription> SqlQueryDescription::streamForm(
    {1}, {StreamForm<SqlQueryDescription>::Item(&SqlQueryDescription::query_)
              .reading([](SqlQueryDescription& self, IStream* stream) {
                // As the stream has no limit, a loaded query gets this one in place of the default
                // 0.
                self.timeLimit_ = kLoadedClauseLimit;
                return read(stream, self.query_);
              }),
          &SqlQueryDescription::isSpatial_, &SqlQueryDescription::shapeType_, &SqlQueryDescription::shapeFieldName_});

namespace {

bool canNameTable(std::u16string_view name) noexcept {
  // Turns the exception into an answer; any failure counts as no.
  return succeeded(guard([&] { requireTableName(name); }));
}

}  // namespace

Ref<ISqlQueryDescription> describeQueryClass(Workspace& workspace, std::u16string_view query) {
  // A query that cannot be described throws here, before a description exists.
  const QuerySchema result = describeQuery(workspace.connection(), workspace.domains(), queryTextOf(query));
  return make<SqlQueryDescription, ISqlQueryDescription>(query, result);
}

Ref<ITable> openQueryClass(Workspace& workspace, std::u16string_view name, ISqlQueryDescription& description) {
  if (!canNameTable(name)) throw Failure(error::InvalidQueryClassName, std::u16string(name));
  if (isNameTaken(workspace.connection(), name)) throw Failure(error::FeatureClassExists, std::u16string(name));
  QueryText text = queryTextOf(ask(description, &ISqlQueryDescription::get_Query).view());
  // queryTextOf sees only the text, so the limit has to be carried over separately.
  text.timeLimit = timeLimitOf(&description);
  return make<QueryResult, ITable>(workspace, name, text, &description);
}

std::u16string validQueryClassName(Workspace& workspace, std::u16string_view name) {
  std::u16string valid(name);
  // Each character is tested behind a Q, so one that is merely forbidden in first place is kept.
  // The whole name is tested afterwards.
  for (char16_t& character : valid)
    if (!canNameTable(std::u16string{u'Q', character})) character = u'_';
  if (!canNameTable(valid)) valid = u"Query_" + valid;  // it may be empty, a keyword or a reserved name
  std::u16string free = valid;
  // The number is always added to the valid name, so the attempts run Roads, Roads_1, Roads_2.
  // Nothing reserves the result: openQueryClass checks again.
  for (int number = 1; isNameTaken(workspace.connection(), free); ++number)
    free = valid + toUtf16(fmt::format("_{}", number));
  return free;
}

}  // namespace vorn::storage
