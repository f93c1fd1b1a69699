// Lists the datasets of a database, saves the name of one in a file, and opens the dataset by that name.
#include <vorn/dataset_names.h>
#include <vorn/persistence.h>
#include <vorn/streams.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make;

static const BString kNameFile(u"build/trees.name");

// Lists the datasets, and saves the name of Trees. The database is closed when this returns.
static void listAndSave() {
  const auto workspace = town::build("build/names_and_listings.db");
  Ref<IEnumDatasetName> names;
  check(workspace->get_DatasetNames(vornDTAny, names.out()));
  for (Ref<IDatasetName> each; fetched(names->Next(each.out()));) {
    BString name, category;
    check(each->get_Name(name.out()));
    check(each->get_Category(category.out()));
    std::printf("%s: %s\n", host::utf8(name.view()).c_str(), host::utf8(category.view()).c_str());
  }

  Ref<IName> name;
  check(as<IDataset>(town::openTable(workspace, u"Trees"))->get_FullName(name.out()));
  const auto stream = make<IFileByteStream>(CLSID_MemoryStream);
  check(SaveObject(name.get(), stream.get(), VARIANT_TRUE));
  check(stream->SaveToFile(kNameFile));
}

int main() {
  listAndSave();

  // A name says where its dataset is, so another process could continue here.
  const auto stream = make<IFileByteStream>(CLSID_MemoryStream);
  void* loaded = nullptr;
  check(stream->LoadFromFile(kNameFile));
  check(LoadObject(&loaded, IName::iid, stream.get()));
  const auto name = Ref<IName>::adopt(static_cast<IName*>(loaded));
  Ref<IUnknown> dataset;
  int64_t count = 0;
  check(name->Open(dataset.out()));
  check(as<ITable>(dataset)->RowCount(nullptr, &count));
  std::printf("The saved name opens a table of %lld rows\n", static_cast<long long>(count));
  host::expect(count == 4, "The table should have four rows.");
}
