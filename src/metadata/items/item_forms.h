// Writes and reads the forms of an item; see docs/item-information.md. The functions throw on a failure.
#pragma once

#include <vorn/serialize.h>
#include <vorn/xml_streams.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "metadata/items/item_members.h"

namespace vorn::items {

// These two replace the item's content, so `reset` comes before loading. It keeps the scales.
StreamForm<Members> streamForm();
DocumentForm<Members> xmlForm();
void reset(Members& item) noexcept;

// A thumbnail reference that is not empty replaces the thumbnail's URL.
Ref<IXMLStream> fileDocumentOf(const Members& item, std::u16string_view thumbnailReference);
Ref<IXMLStream> textDocumentOf(const Members& item, std::u16string_view thumbnailReference);
// Reads either document, and returns its thumbnail reference.
std::u16string readDocument(Members& item, IXMLStream& document);

Ref<IJSONObject> jsonOf(const Members& item);
void readJson(Members& item, IJSONObject& json);

ItemInfoRecord recordOf(const Members& item);
void readRecord(Members& item, const ItemInfoRecord& record);  // ignores the thumbnail

}  // namespace vorn::items
