// Records how long relationship operations, difference queries and edits took.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Each report appends one XML element to a file of its own, on a line of its own. The files are in the root directory,
// unless the setting "TimingReportFolder" of HKEY_CURRENT_USER\Software\VORN\Duzizidudod gives the full path of
// another folder. They are accessible only to the user, and links are not followed.
//
// Reports always return S_OK: if the file cannot be written, the record is dropped. Null strings, negative counts and
// negative times are omitted, except the execution time. All times are in seconds.
struct IReporterImpl : IUnknown {
  static constexpr Guid iid{"70FE6A80-400B-4014-9567-C4136E4A5DD7"};
  // Writes to RelationshipOperationsReport.dat. `joinQuerySucceeded` matters only if a join query was attempted.
  virtual HRESULT ReportRelationshipOperation(BSTR name, double getKeysetTableTime, double getKeysetIdTime,
                                              double executionTime, double removeKeysetTime, int32_t inputCount,
                                              VARIANT_BOOL joinQueryAttempted,
                                              VARIANT_BOOL joinQuerySucceeded) noexcept = 0;
  // Writes to RelationshipOperationsReport2.dat.
  virtual HRESULT ReportRelatedOperation(BSTR relationshipName, BSTR operationName, double getKeysetTableTime,
                                         double getKeysetIdTime, double executionTime, double removeKeysetTime,
                                         int32_t inputCount, BSTR queryType, BSTR attemptType,
                                         BSTR queryResult) noexcept = 0;
  // Writes to DifferenceQueryReport.dat.
  virtual HRESULT ReportDifferenceQuery(BSTR tableName, VARIANT_BOOL usePredefinedQuery, double predefinedQueryTime,
                                        double differenceQueryTime, BSTR user, BSTR differenceType) noexcept = 0;
  // Writes to TablesAndIds.txt. The last five parameters are lists of ids, which are written as they are.
  virtual HRESULT ReportEditTable(BSTR name, int32_t stateId, VARIANT_BOOL usePredefinedQuery, BSTR insertNoChangeIds,
                                  BSTR updateNoChangeIds, BSTR deleteNoChangeIds, BSTR copyIds,
                                  BSTR deleteIds) noexcept = 0;
  // `start` is an earlier value of the tick count: the milliseconds of std::chrono::steady_clock, modulo 2^32. The
  // result is correct for up to 49 days.
  virtual HRESULT GetElapsedSeconds(uint32_t start, double* seconds) noexcept = 0;
};

}  // namespace vorn
