// The field names of an attachment table.
#pragma once

namespace vorn {

inline constexpr char16_t c_fnAttachmentTableID[] = u"AttachmentID";
// A table has one of these two, depending on how it refers to parents.
inline constexpr char16_t c_fnAttachmentTableParentGlobalId[] = u"ParentGlobalID";
inline constexpr char16_t c_fnAttachmentTableParentObjectId[] = u"ParentObjectID";
inline constexpr char16_t c_fnAttachmentTableContentType[] = u"ContentType";
inline constexpr char16_t c_fnAttachmentTableName[] = u"Name";
inline constexpr char16_t c_fnAttachmentTableSize[] = u"Size";
inline constexpr char16_t c_fnAttachmentTableData[] = u"Data";
// These are optional.
inline constexpr char16_t c_fnAttachmentTableGlobalId[] = u"GlobalID";
inline constexpr char16_t c_fnAttachmentTableKeywords[] = u"Keywords";
inline constexpr char16_t c_fnAttachmentTableExifInfo[] = u"ExifInfo";

}  // namespace vorn
