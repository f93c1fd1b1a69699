// Moves the bytes of an item's thumbnail to and from files. IItemInfoImpl describes the results. The functions may
// throw.
#pragma once

#include <filesystem>

#include "metadata/items/item_members.h"

namespace vorn::items {

// Where the picture is saved, relative to the document.
inline constexpr char16_t kThumbnailFile[] = u"thumbnail/thumbnail.png";

// Makes a reference that is not empty the thumbnail's URL, and opens nothing.
void keepThumbnailReference(Members& item, std::u16string_view reference);

// Reads the picture that a document file refers to. The reference is untrusted, so it cannot leave the folder.
HRESULT importThumbnailBeside(Members& item, const std::filesystem::path& document, std::u16string_view reference);

// Reads any regular file or web link, so the reference must come from the caller.
HRESULT importThumbnail(Members& item, std::u16string_view reference);

// Returns the thumbnail's bytes, or an empty string if it has none or the item has no thumbnail.
std::string thumbnailBytesOf(const Members& item);
void writeThumbnailBeside(const std::filesystem::path& document, std::string_view bytes);
HRESULT exportThumbnail(const Members& item, std::u16string_view path);

// Creates the folder of a file if it is missing, but not that folder's parents. Writing the file reports a failure.
void createFolderOf(const std::filesystem::path& file);

}  // namespace vorn::items
