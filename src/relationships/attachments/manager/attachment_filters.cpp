/*
 * Turns the conditions of an attachment query into two filters, one for the parents and one for
 * the attachments. Small helpers each build one SQL condition, and the builder joins those that
 * the client gave onto the client's own clause, so an attachment must meet them all. Conditions
 * that were left empty add nothing. The GlobalID helpers also serve the lookups of single rows for
 * editing.
 */
#include "relationships/attachments/manager/attachment_filters.h"

#include <fmt/format.h>

#include <vorn/errors.h>
#include <vorn/id_sets.h>

#include "core/relationships/relationship_ends.h"
#include "core/schema/guid_braces.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/text/string_arrays.h"
#include "core/workspace/workspaces.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Splits at every comma, and returns the trimmed items that are not empty. Quotes have no special meaning.
std::vector<std::u16string> commaSeparated(std::u16string_view list) {
  std::vector<std::u16string> items;
  // Starting past commas and spaces drops empty items: " a, ,b c " gives "a" and "b c". The last
  // item has no comma after it, so its end is the end of the list.
  for (size_t start = 0, end; (start = list.find_first_not_of(u", ", start)) != list.npos; start = end) {
    end = std::min(list.find(u',', start), list.size());
    items.emplace_back(list.substr(start, list.find_last_not_of(u' ', end - 1) + 1 - start));
  }
  return items;
}

std::u16string oneOfCondition(const KeyField& field, std::span<const std::u16string> values) {
  std::vector<RelationKey> keys;
  for (const std::u16string& value : values)
    if (const auto key = field.keyOf(Variant(value))) keys.push_back(*key);
  // Values that cannot be a key of this field are skipped. If none is left, the condition must
  // match nothing, since leaving it out would match every row.
  return keys.empty() ? u"1 = 0" : field.condition(keys);
}

// Starts at -1 and refuses negative results, so "-5" fails like text that is no number.
int64_t parsedSize(std::u16string_view text) {
  int64_t size = -1;
  if (failed(readValue(toUtf8(text), size)) || size < 0)
    throw Failure(E_INVALIDARG, u"A size range must be one number, or two separated by a comma.");
  return size;
}

std::u16string sizeCondition(const KeyField& field, std::u16string_view range) {
  const size_t comma = range.find(u',');
  // A single number is a lower limit: "100" gives BETWEEN 100 AND the largest int64_t, and
  // "100,2000" gives BETWEEN 100 AND 2000. Both ends are included.
  const int64_t least = parsedSize(range.substr(0, comma));
  const int64_t most = comma == range.npos ? INT64_MAX : parsedSize(range.substr(comma + 1));
  return columnInClause(field.table(), field.name()) + toUtf16(fmt::format(" BETWEEN {} AND {}", least, most));
}

// Matches rows that contain at least one of the keywords, in any case. The parts are joined by OR
// without outer parentheses, so the result must go through bothClauses before it meets another
// condition.
std::u16string keywordCondition(const KeyField& field, std::span<const std::u16string> keywords) {
  std::u16string condition;
  for (const std::u16string& keyword : keywords) {
    std::u16string pattern = u"%";
    for (const char16_t c : keyword) {
      // Escapes the wildcards and the escape character itself, so that they match literally: 50%_a
      // becomes %50!%!_a%.
      if (c == u'%' || c == u'_' || c == u'!') pattern += u'!';
      pattern += c;
    }
    if (!condition.empty()) condition += u" OR ";
    condition += u"UPPER(" + columnInClause(field.table(), field.name()) + u") LIKE UPPER(" + sqlText(pattern + u'%') +
                 u") ESCAPE '!'";
  }
  return condition;
}

}  // namespace

BString globalIdFieldOf(ITable& table) {
  const auto globalIds = query<IGlobalIDClass>(&table);
  // A table without the interface and one with an empty field name end in the same error.
  BString name = globalIds ? ask(*globalIds, &IGlobalIDClass::get_GlobalIDFieldName) : BString();
  if (name.empty()) throw Failure(error::NoGlobalIdField);
  return name;
}

std::u16string globalIdCondition(ITable& table, std::span<const std::u16string> globalIds) {
  std::vector<std::u16string> braced(globalIds.size());
  std::ranges::transform(globalIds, braced.begin(), GDBReplicationUtil::EnsureGuidBraces);
  return oneOfCondition(KeyField(table, globalIdFieldOf(table).view()), braced);
}

std::u16string parentKeyFields(IRelationshipClass& relationshipClass) {
  return keyFieldAt(relationshipClass, vornRelRoleOrigin).idAndKeyColumns();
}

// bothClauses validates each side, so a client's clause cannot escape from its parentheses.
MerivalUtil::AttachmentFilters MerivalUtil::BuildQueryAttachmentsFilters(IRelationshipClass& relationshipClass,
                                                                         const AttachmentConditions& conditions) {
  const Ref<ITable> table = tableAt(relationshipClass, vornRelRoleDestination);
  std::u16string where(conditions.attachmentWhere);
  if (const auto types = stringsOf(&conditions.contentTypes); !types.empty())
    where = bothClauses(where, oneOfCondition(KeyField(*table, conditions.contentTypeField), types));
  if (!conditions.sizeRange.empty())
    where = bothClauses(where, sizeCondition(KeyField(*table, conditions.sizeField), conditions.sizeRange));
  if (const auto keywords = commaSeparated(conditions.keywords); !keywords.empty()) {
    // Fails instead of ignoring the keywords, which would return attachments that do not match. A
    // list of only commas and spaces has no items and does not get here.
    if (conditions.keywordsField < 0) throw Failure(error::FieldNotFound, u"The attachments have no keywords field.");
    where = bothClauses(where, keywordCondition(KeyField(*table, conditions.keywordsField), keywords));
  }
  // The index by parent spares SQLite reading the rows with their data.
  if (const auto globalIds = commaSeparated(conditions.globalIds); !globalIds.empty())
    where = bothClauses(where, std::u16string(withoutIndex(*table)).append(globalIdCondition(*table, globalIds)));

  // An empty set means that the client gave no parent ids, so null is passed in its place.
  IFIDSet* parentIds = ask(conditions.parentIds, &IFIDSet::Count) ? &conditions.parentIds : nullptr;
  // The key columns let findAttachments pair each attachment with its parent. The fields for the
  // result are requested later, by infosOf, for the chosen page.
  return {.parents = newFilter(parentKeyFields(relationshipClass), conditions.parentWhere, parentIds),
          .attachments = newFilter(keyFieldAt(relationshipClass, vornRelRoleDestination).idAndKeyColumns(), where)};
}

}  // namespace vorn
