// Describes a feature class in its metadata, by hand and automatically.
#include <vorn/dataset_services.h>
#include <vorn/metadata.h>
#include <vorn/metadata_sync.h>

#include "town.h"

using namespace vorn;
using host::as, host::check;

static const BString kTitle(u"dataIdInfo/idCitation/resTitle"), kAbstract(u"dataIdInfo/idAbs");

static std::string textAt(const Ref<IXmlPropertySet>& document, const BString& path) {
  BString text;
  check(document->SimpleGetProperty(path, text.out()));
  return host::utf8(text.view());
}

int main() {
  // The metadata of a dataset belongs to its name.
  Ref<IName> name;
  check(as<IDataset>(town::openTable(town::build("build/metadata.db"), u"Trees"))->get_FullName(name.out()));
  const auto metadata = as<IMetadata>(name);

  // Synchronizing writes what the dataset knows about itself: its title, fields, extent and so on.
  check(metadata->SynchronizeMetadata(vornSyncAlways, 0));

  // A person adds the rest. The document is a copy, which takes effect when it is set.
  Ref<IPropertySet> properties;
  check(metadata->GetMetadata(properties.out()));
  const auto document = as<IXmlPropertySet>(properties);
  std::printf("Title: %s\n", textAt(document, kTitle).c_str());
  const Variant title(u"Trees of the town"), abstract(u"Every tree on public ground.");
  check(document->SetPropertyX(kTitle, &title, vornXmlText, vornXmlAddOrReplace, VARIANT_FALSE));
  check(document->SetPropertyX(kAbstract, &abstract, vornXmlText, vornXmlAddOrReplace, VARIANT_FALSE));
  check(metadata->SetMetadata(properties.get()));

  // Later synchronizations keep what a person wrote.
  check(metadata->SynchronizeMetadata(vornSyncAlways, 0));
  check(metadata->GetMetadata(properties.out()));
  const auto stored = as<IXmlPropertySet>(properties);
  std::printf("Title: %s\nAbstract: %s\n", textAt(stored, kTitle).c_str(), textAt(stored, kAbstract).c_str());
  host::expect(textAt(stored, kTitle) == "Trees of the town", "The title should have been kept.");
}
