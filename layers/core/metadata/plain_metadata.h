// Metadata that is a plain property set. Catalogs store only XML documents, so they get its XML form.
#pragma once

#include <vorn/collections.h>
#include <vorn/ref.h>

namespace vorn {

// Returns the metadata itself if it is an XML document. Both functions throw on a failure.
Ref<IPropertySet> documentOfMetadata(IPropertySet& metadata);
// Returns the property set that the document was made from, or else the document itself.
Ref<IPropertySet> metadataOfDocument(const Ref<IPropertySet>& document);

}  // namespace vorn
