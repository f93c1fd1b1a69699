// Data elements as values: copies, XML and their two forms.
#include <vorn/dataset_services.h>

#include "core/elements/table_infos.h"
#include "elements/described.h"
#include "framework/cloning/cloning.h"
#include "support/class_samples.h"
#include "support/element_samples.h"

namespace vorn {
namespace {

using namespace stored;

TEST(DataElementTest, ACopyIsEqualAndIndependent) {
  int elements = 0;
  for (const auto& [name, object] : classSamples()) {
    const auto element = query<IDataElement>(object);
    // The samples cover other classes too; those that are not data elements are passed over.
    if (!element) continue;
    SCOPED_TRACE(name);
    ++elements;
    const auto copy = cloneOf(element);
    ASSERT_TRUE(copy);
    EXPECT_TRUE(equal(copy.get(), element.get()));
    EXPECT_TRUE(equal(throughXml(element.get()).get(), element.get()));

    // The arrays of the copy are its own.
    ASSERT_EQ(ask(*copy, &IDataElement::get_Children)->RemoveAll(), S_OK);
    EXPECT_FALSE(equal(copy.get(), element.get()));
    EXPECT_EQ(ask(*ask(*element, &IDataElement::get_Children), &IArray::get_Count), 1);
  }
  // Guards against a loop that passes because it found nothing to test. The number must change
  // whenever the samples gain or lose a data element class.
  EXPECT_EQ(elements, 13);
}

TEST(DataElementTest, ADefinitionForACatalogHasNoChildrenAndNoMetadata) {
  const auto element = query<IDataElement>(elementSample(CLSID_FeatureDatasetDataElement));
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  const Variant isSet(true);
  // The property is what selects the catalog form; it is handed to saveXml, and loading needs no
  // counterpart.
  check(properties->SetProperty(BString(u"DuzizidudodCatalog"), &isSet));
  std::string xml;
  ASSERT_EQ(saveXml(element.get(), u"Definition", properties.get(), xml), S_OK);
  Ref<IUnknown> loaded;
  ASSERT_EQ(loadXml(xml, nullptr, loaded), S_OK);
  const auto definition = query<IDataElement>(loaded);
  EXPECT_EQ(textOf(definition, &IDataElement::get_CatalogPath), "\\Town\\Straße");
  // The array is null after loading, not merely empty.
  EXPECT_FALSE(ask(*definition, &IDataElement::get_Children));
  EXPECT_FALSE(ask(*definition, &IDataElement::get_ChildrenExpanded));
  EXPECT_FALSE(ask(*query<IMetadata>(definition), &IMetadata::GetMetadata));
}

TEST(DataElementTest, TheTypeOfMixedShapesSurvivesADocument) {
  const auto element = create<IFeatureClassElement>(CLSID_FeatureClassDataElement);
  check(element->put_ShapeType(vornGeometryAny));
  const auto read = query<IFeatureClassElement>(throughXml(element.get()));
  EXPECT_EQ(ask(*read, &IFeatureClassElement::get_ShapeType), vornGeometryAny);
}

TEST(DataElementTest, OnlyARelationshipClassWithATableHasTheInterfacesOfATable) {
  // The same class answers differently depending on its contents: the sample has a table, a newly
  // created object does not.
  EXPECT_TRUE(query<IDETable>(elementSample(CLSID_RelationshipClassDataElement)));
  const auto simple = create<IDataElement>(CLSID_RelationshipClassDataElement);
  EXPECT_FALSE(query<IDETable>(simple));
  EXPECT_FALSE(query<IClassElement>(simple));
  Ref<IDataElement> info;
  EXPECT_EQ(MerivalUtil::DataElementInfoFromDataElement(simple.get(), info.out()), S_OK);
  // Without a table there is nothing to shorten, so the very same object comes back and not a
  // copy.
  EXPECT_EQ(info, simple);
}

}  // namespace
}  // namespace vorn
