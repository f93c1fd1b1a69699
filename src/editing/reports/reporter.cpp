#include <ctime>
#include <initializer_list>
#include <variant>

#include <vorn/class_ids.h>
#include <vorn/reports.h>

#include "framework/files/files.h"
#include "framework/files/log_file.h"
#include "framework/text/value_text.h"
#include "framework/xml/xml_text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/overloaded.h"
#include "platform/system/locale.h"
#include "platform/system/registry.h"
#include "platform/system/steady_clock.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

struct Omitted {};
struct CurrentTime {};
using AttributeValue = std::variant<Omitted, CurrentTime, std::u16string_view, bool, int32_t, double>;
struct Attribute {
  std::string_view name;
  AttributeValue value;
};

AttributeValue unlessNull(BSTR text) noexcept { return text ? AttributeValue(view(text)) : Omitted(); }
template <class T>
AttributeValue unlessNegative(T number) noexcept {
  return number < 0 ? AttributeValue(Omitted()) : number;
}

// Returns the local date and time in the user's format.
std::u16string currentTime() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  const double date = fromUnixTime((now + local.tm_gmtoff) * 1000);
  const Locale& locale = Locale::of(LOCALE_USER_DEFAULT);
  return locale.formatDate(date) + u" " + locale.formatTime(date);
}

void appendAttribute(std::string& xml, const Attribute& attribute) {
  ((xml += ' ') += attribute.name) += '=';
  std::visit(Overloaded{
                 [&](std::u16string_view text) { appendXmlAttributeValue(xml, text); },
                 [&](CurrentTime) { appendXmlAttributeValue(xml, currentTime()); },
                 [](Omitted) {},
                 [&](auto number) { appendValue(xml += '"', number), xml += '"'; },
             },
             attribute.value);
}

std::string elementOf(std::string_view name, std::initializer_list<Attribute> attributes) {
  std::string xml = "<";
  xml += name;
  for (const Attribute& attribute : attributes) {
    if (std::holds_alternative<Omitted>(attribute.value)) continue;
    // Without a text that XML cannot represent, the record is still useful.
    const size_t start = xml.size();
    if (failed(guard([&] { appendAttribute(xml, attribute); }))) xml.resize(start);
  }
  return xml + "/>\n";
}

// Appends the record with a single write, so that records of different processes do not interleave.
HRESULT report(const char* file, std::string_view element, std::initializer_list<Attribute> attributes) noexcept {
  static_cast<void>(guard([&] {
    const std::u16string folder = GetRegString(HKEY_CURRENT_USER, kSettingsKey, u"TimingReportFolder", u"/");
    LogFile((nativePath(folder) / file).c_str()).write(elementOf(element, attributes));
  }));
  return S_OK;
}

}  // namespace

class ReporterImpl final : public Implements<ReporterImpl, IReporterImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ReporterImpl, .name = u"ReporterImpl"};

  HRESULT ReportRelationshipOperation(BSTR name, double getKeysetTableTime, double getKeysetIdTime,
                                      double executionTime, double removeKeysetTime, int32_t inputCount,
                                      VARIANT_BOOL joinQueryAttempted,
                                      VARIANT_BOOL joinQuerySucceeded) noexcept override {
    return report(
        "RelationshipOperationsReport.dat", "Method",
        {{"Name", unlessNull(name)},
         {"Completed", CurrentTime()},
         {"JoinQueryAttempted", joinQueryAttempted != VARIANT_FALSE},
         {"JoinQuerySucceeded",
          joinQueryAttempted == VARIANT_TRUE ? AttributeValue(joinQuerySucceeded != VARIANT_FALSE) : Omitted()},
         {"GetKeysetTableTime", unlessNegative(getKeysetTableTime)},
         {"GetKeysetIdTime", unlessNegative(getKeysetIdTime)},
         {"InputCount", unlessNegative(inputCount)},
         {"ExecutionTime", executionTime},
         {"RemoveKeysetTime", unlessNegative(removeKeysetTime)},
         {"Unit", u"Second"}});
  }

  HRESULT ReportRelatedOperation(BSTR relationshipName, BSTR operationName, double getKeysetTableTime,
                                 double getKeysetIdTime, double executionTime, double removeKeysetTime,
                                 int32_t inputCount, BSTR queryType, BSTR attemptType,
                                 BSTR queryResult) noexcept override {
    return report("RelationshipOperationsReport2.dat", "RelatedOperation",
                  {{"Time", CurrentTime()},
                   {"RelName", unlessNull(relationshipName)},
                   {"OpName", unlessNull(operationName)},
                   {"InputCount", unlessNegative(inputCount)},
                   {"QueryType", unlessNull(queryType)},
                   {"AttemptType", unlessNull(attemptType)},
                   {"QueryResult", unlessNull(queryResult)},
                   {"GetKeysetTableTime", unlessNegative(getKeysetTableTime)},
                   {"GetKeysetIdTime", unlessNegative(getKeysetIdTime)},
                   {"ExecutionTime", executionTime},
                   {"RemoveKeysetTime", unlessNegative(removeKeysetTime)},
                   {"Unit", u"Second"}});
  }

  HRESULT ReportDifferenceQuery(BSTR tableName, VARIANT_BOOL usePredefinedQuery, double predefinedQueryTime,
                                double differenceQueryTime, BSTR user, BSTR differenceType) noexcept override {
    return report("DifferenceQueryReport.dat", "DifferenceQuery",
                  {{"TableName", unlessNull(tableName)},
                   {"User", unlessNull(user)},
                   {"DifferenceType", unlessNull(differenceType)},
                   {"Completed", CurrentTime()},
                   {"UsePdq", usePredefinedQuery != VARIANT_FALSE},
                   {"PredefinedQueryTime", unlessNegative(predefinedQueryTime)},
                   {"DifferenceQueryTime", unlessNegative(differenceQueryTime)},
                   {"Unit", u"Second"}});
  }

  HRESULT ReportEditTable(BSTR name, int32_t stateId, VARIANT_BOOL usePredefinedQuery, BSTR insertNoChangeIds,
                          BSTR updateNoChangeIds, BSTR deleteNoChangeIds, BSTR copyIds,
                          BSTR deleteIds) noexcept override {
    return report("TablesAndIds.txt", "EditTable",
                  {{"UsePdq", usePredefinedQuery != VARIANT_FALSE},
                   {"Name", unlessNull(name)},
                   {"Completed", CurrentTime()},
                   {"InsertNoChange", unlessNull(insertNoChangeIds)},
                   {"UpdateNoChange", unlessNull(updateNoChangeIds)},
                   {"DeleteNoChange", unlessNull(deleteNoChangeIds)},
                   {"CopyIDs", unlessNull(copyIds)},
                   {"DeleteIds", unlessNull(deleteIds)},
                   {"StateID", stateId}});
  }

  HRESULT GetElapsedSeconds(uint32_t start, double* seconds) noexcept override {
    const int64_t now = std::chrono::duration_cast<std::chrono::milliseconds>(steadyNow()).count();
    return answer(seconds, 0.001 * (static_cast<uint32_t>(now) - start));
  }
};

}  // namespace vorn
