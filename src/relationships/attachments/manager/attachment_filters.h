// Builds the query filters that find attachments and their parents. Functions throw Failure.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/collections.h>
#include <vorn/ref.h>
#include <vorn/relationships.h>
#include <vorn/tables.h>

namespace vorn {

// Throws error::NoGlobalIdField if the table has none.
BString globalIdFieldOf(ITable& table);

// Returns the where clause that selects the rows with one of these GlobalIDs, which may be any strings. There must be
// at least one. Throws error::NoGlobalIdField.
std::u16string globalIdCondition(ITable& table, std::span<const std::u16string> globalIds);

// Returns the sub-fields that identify a parent: the ObjectID and the key of the relationship class.
std::u16string parentKeyFields(IRelationshipClass& relationshipClass);

namespace MerivalUtil {

// The conditions of IAttachmentManagerImpl::QueryAttachments, which describes them. The parents' GlobalIDs are not
// among them, because the caller searches for those in batches.
struct AttachmentConditions {
  IFIDSet& parentIds;
  std::u16string_view parentWhere, attachmentWhere;
  IStringArray& contentTypes;
  std::u16string_view sizeRange, keywords, globalIds;
  int32_t sizeField, contentTypeField, keywordsField;  // indexes in the attachment table, or -1
};

// Both fetch the ObjectID and the key of the relationship class.
struct AttachmentFilters {
  Ref<IQueryFilter> parents, attachments;
};

AttachmentFilters BuildQueryAttachmentsFilters(IRelationshipClass& relationshipClass,
                                               const AttachmentConditions& conditions);

}  // namespace MerivalUtil
}  // namespace vorn
