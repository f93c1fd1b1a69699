// The members of an ItemInfo, and the one table that places them in all of its forms. The functions throw on a failure.
#pragma once

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

#include <vorn/collections.h>
#include <vorn/geometry.h>
#include <vorn/item_info.h>
#include <vorn/ref.h>
#include <vorn/spatial_reference.h>

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"

namespace vorn::items {

struct Members {
  std::u16string name, guid, type, typeId, catalogPath, physicalPath, title, description, snippet, url;
  std::u16string accessInformation, credits, spatialReferenceText, culture, workspaceId;
  int64_t size = 0;
  double minScale = 0, maxScale = 0;
  VARIANT_BOOL isContainer = VARIANT_FALSE, browseDialogOnly = VARIANT_FALSE;  // the forms take only -1 for true
  Variant modified, created;
  Ref<IStringArray> typeKeywords, typeInfo, tags;
  Ref<IEnvelope> extent;
  Ref<ISpatialReference> spatialReference;
  Ref<IThumbnailInfo> thumbnail;
  Ref<IDocumentationInfo> documentation;
  Ref<IPropertySet> properties;
};

// A copy of an item, with the strings that stand for its objects in the two documents, JSON and the record. Those forms
// are written from an Exchange and read into one, so that a failed read leaves the item unchanged.
struct Exchange : Members {
  std::u16string summary, thumbnailReference, documentationText, referenceDescription, propertyNames, propertyValues,
      objects;
};

struct Row {
  enum Option {
    // The forms that use the key.
    Json = 1,
    File = 2,
    Text = 4,
    Documents = File | Text,
    All = Json | Documents,
    IfSet = 8,          // not written to XML or documents while it is empty
    NotInXml10 = 16,    // not written in the XML namespace of release 10.0
    OrLowerCase = 32,   // JSON may also spell the key in lower case
    Nested = 64,        // in documents, each string of the array is an element
    IfPortalItem = 128  // the text document has it only for the items of a portal
  };

  std::variant<std::u16string Members::*, std::u16string Exchange::*, int64_t Members::*, double Members::*,
               VARIANT_BOOL Members::*, Variant Members::*, Ref<IStringArray> Members::*, Ref<IEnvelope> Members::*,
               Ref<ISpatialReference> Members::*, Ref<IThumbnailInfo> Members::*, Ref<IDocumentationInfo> Members::*,
               Ref<IPropertySet> Members::*>
      member;
  const char16_t* element;  // in XML, which has the order of the table
  int elementOptions;
  int streamPlace;  // the stream version that introduced the member, times 100, plus its position
  int keyPlace;
  const char16_t* key;  // in the documents and JSON
  int keyOptions;
  std::variant<std::monostate, BString ItemInfoRecord::*, double ItemInfoRecord::*, int64_t ItemInfoRecord::*> field;
};

// A place of 0 or a null name leaves the member out of that form. The documents have the culture as an attribute, and
// the record has four fields for the extent.
// clang-format off
using enum Row::Option;
using Flat = ItemInfoRecord;
inline constexpr Row kRows[] = {
  // member                          XML                                        stream  documents and JSON                                   record
  {&Members::name,                   u"Name",                 0,                  101,   2, u"name",                 All,                    &Flat::name},
  {&Members::guid,                   u"GUID",                 0,                  102,   3, u"guid",                 All | IfPortalItem,     &Flat::guid},
  {&Members::type,                   u"Type",                 0,                  103,  10, u"type",                 All,                    &Flat::type},
  {&Members::typeId,                 u"TypeID",               0,                  301,  24, u"typeID",               Text,                   &Flat::typeID},
  {&Members::typeKeywords,           u"TypeKeywords",         0,                  104,  11, u"typeKeywords",         All | IfSet | Nested,   &Flat::typeKeywords},
  {&Members::typeInfo,               u"TypeInfo",             IfSet,              105,   0, nullptr,                 0,                      &Flat::typeInfo},
  {&Members::catalogPath,            u"CatalogPath",          0,                  106,   4, u"catalogPath",          All,                    &Flat::catalogPath},
  {&Members::physicalPath,           u"physicalPath",         0,                  304,  27, u"physicalPath",         Text | IfSet,           &Flat::physicalPath},
  {&Members::title,                  u"Title",                0,                  107,   8, u"title",                All,                    &Flat::title},
  {&Members::description,            u"Description",          0,                  108,   6, u"description",          All,                    &Flat::description},
  {&Members::tags,                   u"Tags",                 IfSet,              109,   9, u"tags",                 All,                    &Flat::tags},
  {&Members::snippet,                u"Snippet",              0,                  110,   5, u"snippet",              All,                    &Flat::snippet},
  {&Members::url,                    u"Url",                  IfSet,              111,  14, u"url",                  All,                    &Flat::url},
  {&Members::modified,               u"DataLastModifiedTime", 0,                  112,  15, u"datalastModifiedTime", Text,                   &Flat::dataLastModifiedTime},
  {&Members::created,                u"dataCreationTime",     0,                  402,  16, u"dataCreationTime",     Text,                   &Flat::dataCreationTime},
  {&Members::extent,                 u"Extent",               IfSet,              113,  17, u"extent",               All,                    {}},
  {&Members::spatialReference,       u"SpatialReference",     IfSet,              114,   0, nullptr,                 0,                      {}},
  {&Members::thumbnail,              u"ThumbnailInfo",        IfSet,              115,   0, nullptr,                 0,                      {}},
  {&Members::documentation,          u"DocumentationInfo",    IfSet,              116,   0, nullptr,                 0,                      {}},
  {&Members::accessInformation,      u"AccessInformation",    0,                  117,  23, u"licenseInfo",          All | OrLowerCase,      &Flat::accessInformation},
  {&Members::properties,             u"ItemProperties",       IfSet,              118,   0, nullptr,                 0,                      {}},
  {&Members::minScale,               u"MinScale",             NotInXml10,         201,  18, u"minScale",             All,                    &Flat::minScale},
  {&Members::maxScale,               u"MaxScale",             NotInXml10,         202,  19, u"maxScale",             All,                    &Flat::maxScale},
  {&Members::credits,                u"Credits",              NotInXml10,         302,  22, u"accessInformation",    All | OrLowerCase,      &Flat::credits},
  {&Members::spatialReferenceText,   u"spatialReference",     NotInXml10,           0,  20, u"spatialReference",     Json | OrLowerCase,     {}},
  {&Members::size,                   u"size",                 NotInXml10 | IfSet, 401,  31, u"size",                 Text | IfSet,           &Flat::size},
  {&Members::isContainer,            nullptr,                 0,                  303,  25, u"isContainer",          Text,                   &Flat::isContainer},
  {&Members::browseDialogOnly,       nullptr,                 0,                  305,  28, u"browseDialogOnly",     Text,                   &Flat::browseDialogOnly},
  {&Members::culture,                nullptr,                 0,                    0,   1, u"culture",              Json,                   &Flat::culture},
  {&Members::workspaceId,            nullptr,                 0,                    0,  26, u"workspaceID",          Text | IfSet,           &Flat::workspaceID},
  {&Exchange::summary,               nullptr,                 0,                    0,   7, u"summary",              All,                    {}},
  {&Exchange::thumbnailReference,    nullptr,                 0,                    0,  12, u"thumbnail",            All | IfSet,            &Flat::thumbnail},
  {&Exchange::documentationText,     nullptr,                 0,                    0,  13, u"documentation",        File,                   {}},
  {&Exchange::referenceDescription,  nullptr,                 0,                    0,  21, u"spatialReference",     Documents,              &Flat::spatialReference},
  {&Exchange::propertyNames,         nullptr,                 0,                    0,  29, u"propNames",            Text,                   &Flat::propNames},
  {&Exchange::propertyValues,        nullptr,                 0,                    0,  30, u"propValues",           Text,                   &Flat::propValues},
  {&Exchange::objects,               nullptr,                 0,                    0,  32, u"objects",              Text | IfSet,           {}},
};
// clang-format on

// Returns the rows that have a key in one of the forms, in the order of their keys.
std::vector<Row> rowsWithKey(Row::Option forms);

// Calls `action` with the row's member of the item. The action needs to accept only the types that its form has.
template <class Item, class Action>
void withMember(Item& item, const Row& row, Action&& action) {
  std::visit(
      [&](auto member) {
        if constexpr (requires { action(item.*member); })
          action(item.*member);
        else
          throw std::logic_error("The form cannot hold the member.");
      },
      row.member);
}

// Any string but "true", in any case, is false.
VARIANT_BOOL flagOf(std::u16string_view text) noexcept;
// Reads the number that the string starts with, or 0. Unlike atof, it ignores the process's locale.
template <class T>
T leadingNumber(std::u16string_view text) {
  const std::string utf8 = toUtf8(text);
  std::string_view digits = trimmed(utf8);
  if (digits.starts_with('+')) digits.remove_prefix(1);
  T number = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return number;
}

std::u16string_view titleOf(const Members& item) noexcept;
// Gives an item without a culture the user's.
void completeCulture(Members& item);
// Returns an empty string without a spatial reference.
std::u16string spatialReferenceNameOf(const Members& item);

// Returns nothing for a null or empty envelope.
std::optional<WKSEnvelope> boundsOf(const Ref<IEnvelope>& extent);
// Replaces the extent with a new envelope, unless the bounds are invalid.
void setBounds(Ref<IEnvelope>& extent, const WKSEnvelope& bounds);

// Copies the item, and fills in its summary and its thumbnail's URL.
Exchange exchangeOf(const Members& item);
// Moves the members back. If the item has a thumbnail, a reference that is not empty becomes its URL.
void takeMembers(Members& item, Exchange&& content);
// Convert the spatial reference and the properties to and from their strings. Empty or invalid strings are ignored.
void describeObjects(Exchange& item);
void restoreObjects(Exchange& item);
// Convert what these strings cannot hold to and from XML, for the text document. An object without an XML form throws.
void describeWholeObjects(Exchange& item);
void restoreWholeObjects(Exchange& item);
// False if `describeObjects` leaves out a property because its name or value contains a comma.
bool canListAllProperties(const Members& item);

}  // namespace vorn::items
