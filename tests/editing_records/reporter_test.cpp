/*
 * Checks the text files to which the reporter adds one XML element per call, and its conversion of
 * tick counts to seconds. The fixture points a registry value at a temporary folder and sets a
 * German locale; a test then calls the reporter and compares the lines of the file, with the time
 * masked. The registry, locale, time zone and clock hook outlive a single test, so whatever
 * changes one of them must also set it back.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <regex>

#include <vorn/class_ids.h>
#include <vorn/ref.h>
#include <vorn/reports.h>

#include "framework/files/log_file.h"
#include "framework/files/private_files.h"
#include "framework/text/utf8.h"
#include "platform/system/locale.h"
#include "platform/system/registry.h"
#include "platform/system/steady_clock.h"
#include "support/environment.h"

namespace vorn {

using testing::ElementsAre;

class ReporterTest : public testing::Test {
 protected:
  // German formatting would write 0,5, while the expected records contain 0.5. The locale thus
  // shows that numbers ignore it although the date follows the pattern with dots.
  ReporterTest() {
    setFolder(toUtf16(folder_.path().native()));
    setUserLocale("de_DE");
  }
  // The body runs before the members are destroyed, so the setting stops naming the temporary
  // folder before that folder goes away.
  ~ReporterTest() override {
    setFolder(u"");
    setUserLocale({});
  }
  static void setFolder(const std::u16string& folder) {
    EXPECT_EQ(changeRegistry([&](Registry& registry) {
                const std::u16string_view key = u"HKEY_CURRENT_USER\\Software\\VORN\\Duzizidudod";
                registry.set(key, u"TimingReportFolder", folder);
                return S_OK;
              }),
              S_OK);
  }

  // Returns the file's records, with NOW in place of the time.
  std::vector<std::string> records(const char* file) const {
    // The year may have two or four digits: both 06.05.24 10:20:30 and 06.05.2024 10:20:30 become
    // NOW.
    static const std::regex time(R"(\d\d\.\d\d\.(\d\d)?\d\d \d\d:\d\d:\d\d)");
    std::vector<std::string> lines;
    // A file that cannot be opened gives an empty list, which then fails the caller's matcher.
    std::ifstream input(folder_.path() / file);
    for (std::string line; std::getline(input, line);) lines.push_back(std::regex_replace(line, time, "NOW"));
    return lines;
  }

  const TemporaryDirectory folder_;
  // Members are built before the constructor's body calls setFolder, so the tests rely on the
  // folder being looked up for each report and not when the reporter is created.
  const Ref<IReporterImpl> reporter_ = create<IReporterImpl>(CLSID_ReporterImpl);
};

TEST_F(ReporterTest, RecordsHaveTheirAttributesInOrder) {
  const BString a(u"A"), b(u"B"), c(u"C"), d(u"D"), e(u"E"), f(u"F");
  // The arguments do not come in the order of the attributes: 1.25 is the execution time, 2 the
  // removal time and 0 the input count. A count of 0 is written, unlike -1.
  ASSERT_EQ(reporter_->ReportRelationshipOperation(a, 0.5, 1, 1.25, 2, 0, VARIANT_TRUE, VARIANT_FALSE), S_OK);
  // A null name and times or counts of -1 drop their attributes, except for ExecutionTime, which
  // is written as -1. JoinQuerySucceeded is also dropped, although true is passed, because no join
  // query was attempted.
  ASSERT_EQ(reporter_->ReportRelationshipOperation(nullptr, -1, -1, -1, -1, -1, VARIANT_FALSE, VARIANT_TRUE), S_OK);
  EXPECT_THAT(records("RelationshipOperationsReport.dat"),
              ElementsAre(R"(<Method Name="A" Completed="NOW" JoinQueryAttempted="true" JoinQuerySucceeded="false" )"
                          R"(GetKeysetTableTime="0.5" GetKeysetIdTime="1" InputCount="0" ExecutionTime="1.25" )"
                          R"(RemoveKeysetTime="2" Unit="Second"/>)",
                          R"(<Method Completed="NOW" JoinQueryAttempted="false" ExecutionTime="-1" Unit="Second"/>)"));

  ASSERT_EQ(reporter_->ReportRelatedOperation(a, b, 0.5, 1, 1.25, 2, 7, c, d, e), S_OK);
  ASSERT_EQ(reporter_->ReportRelatedOperation(nullptr, nullptr, -1, -1, 3, -1, -1, nullptr, nullptr, nullptr), S_OK);
  EXPECT_THAT(records("RelationshipOperationsReport2.dat"),
              ElementsAre(R"(<RelatedOperation Time="NOW" RelName="A" OpName="B" InputCount="7" QueryType="C" )"
                          R"(AttemptType="D" QueryResult="E" GetKeysetTableTime="0.5" GetKeysetIdTime="1" )"
                          R"(ExecutionTime="1.25" RemoveKeysetTime="2" Unit="Second"/>)",
                          R"(<RelatedOperation Time="NOW" ExecutionTime="3" Unit="Second"/>)"));

  ASSERT_EQ(reporter_->ReportDifferenceQuery(a, VARIANT_TRUE, 0.5, 1, b, c), S_OK);
  ASSERT_EQ(reporter_->ReportDifferenceQuery(nullptr, VARIANT_FALSE, -1, -1, nullptr, nullptr), S_OK);
  EXPECT_THAT(records("DifferenceQueryReport.dat"),
              ElementsAre(R"(<DifferenceQuery TableName="A" User="B" DifferenceType="C" Completed="NOW" UsePdq="true" )"
                          R"(PredefinedQueryTime="0.5" DifferenceQueryTime="1" Unit="Second"/>)",
                          R"(<DifferenceQuery Completed="NOW" UsePdq="false" Unit="Second"/>)"));

  ASSERT_EQ(reporter_->ReportEditTable(a, -5, VARIANT_TRUE, b, c, d, e, f), S_OK);
  // The state has no value that means absent: both -5 and 0 are written.
  ASSERT_EQ(reporter_->ReportEditTable(nullptr, 0, VARIANT_FALSE, nullptr, nullptr, nullptr, nullptr, nullptr), S_OK);
  EXPECT_THAT(records("TablesAndIds.txt"),
              ElementsAre(R"(<EditTable UsePdq="true" Name="A" Completed="NOW" InsertNoChange="B" UpdateNoChange="C" )"
                          R"(DeleteNoChange="D" CopyIDs="E" DeleteIds="F" StateID="-5"/>)",
                          R"(<EditTable UsePdq="false" Completed="NOW" StateID="0"/>)"));
}

TEST_F(ReporterTest, StringsCannotBreakTheRecord) {
  // XML 1.0 cannot express U+0001 even as a character reference, so its whole attribute is
  // omitted. The line feed becomes &#10;, which keeps the record on the single line that records()
  // expects.
  const BString markup(u"<\"Größe\" & more>\n"), invalid(u"\x01");
  ASSERT_EQ(reporter_->ReportEditTable(markup, 0, VARIANT_FALSE, invalid, nullptr, nullptr, nullptr, nullptr), S_OK);
  EXPECT_THAT(
      records("TablesAndIds.txt"),
      ElementsAre(R"(<EditTable UsePdq="false" Name="&lt;&quot;Größe&quot; &amp; more&gt;&#10;" Completed="NOW" )"
                  R"(StateID="0"/>)"));
}

TEST_F(ReporterTest, TheTimeIsLocal) {
  // POSIX offsets count westwards, so this zone is 5 hours 30 minutes ahead of UTC. The half hour
  // makes even the minutes differ from UTC.
  std::optional<EnvironmentVariable> zone(std::in_place, "TZ", "IST-5:30");
  // The C library reads TZ again only when told to, hence a call after the change and another
  // after the restoration.
  tzset();
  // The second may change during the report, so the time just before and the time just after are
  // both accepted.
  const std::string start = localTimeOfDay();
  ASSERT_EQ(reporter_->ReportEditTable(nullptr, 0, VARIANT_FALSE, nullptr, nullptr, nullptr, nullptr, nullptr), S_OK);
  const std::string end = localTimeOfDay();
  zone.reset();
  tzset();
  // The file is read directly because records() would replace the very time that is tested.
  const std::string record = readSmallFile(folder_.path() / "TablesAndIds.txt", 1000);
  EXPECT_TRUE(record.find(' ' + start + '"') != record.npos || record.find(' ' + end + '"') != record.npos) << record;
}

TEST_F(ReporterTest, ReportsSucceedWithoutAFileAndFollowNoLink) {
  const auto target = folder_.path() / "target";
  // The temporary stream closes at the end of the statement, so the text is in the file before the
  // report runs.
  std::ofstream(target) << "kept";
  std::filesystem::create_symlink(target, folder_.path() / "TablesAndIds.txt");
  const auto report = [&] {
    return reporter_->ReportEditTable(nullptr, 0, VARIANT_FALSE, nullptr, nullptr, nullptr, nullptr, nullptr);
  };
  EXPECT_EQ(report(), S_OK);
  EXPECT_EQ(readSmallFile(target, 100), "kept");
  setFolder(toUtf16((folder_.path() / "missing").native()));
  EXPECT_EQ(report(), S_OK);
}

TEST_F(ReporterTest, ElapsedTimeSurvivesOneWrapOfTheTickCount) {
  using namespace std::chrono_literals;
  // This is 2^32 + 500 milliseconds, so a 32-bit tick count has wrapped once and stands at 500.
  setSteadyClockHook([]() noexcept -> SteadyTime { return 4'294'967'296ms + 500ms; });
  double seconds = 0;
  // 500 - 100 gives 400 ms, or 0.4 s.
  EXPECT_EQ(reporter_->GetElapsedSeconds(100, &seconds), S_OK);
  EXPECT_DOUBLE_EQ(seconds, 0.4);
  // The start is 2^32 - 1000, that is 1000 ms before the wrap. Unsigned subtraction gives 500 +
  // 1000 = 1500 ms.
  EXPECT_EQ(reporter_->GetElapsedSeconds(UINT32_MAX - 999, &seconds), S_OK);
  EXPECT_DOUBLE_EQ(seconds, 1.5);
  // Without this, later tests in the same process would still see the fixed time.
  setSteadyClockHook(nullptr);
}

}  // namespace vorn
