// The name of a stored table. The class is registered twice, as TableName and as ObjectClassName.
#include <vorn/class_ids.h>

#include "core/errors.h"
#include "names/datasets/name_services.h"
#include "names/datasets/stored_class_name.h"

namespace vorn {

class FdbTableName final
    : public Implements<FdbTableName, NameStreamed<NameSize::Measured>, Also<IPersist, IPersistStream>, NameMetadata,
                        NameMetadataEdit, OptionalNamePrivileges, NameNativeType, Extends<StoredClassName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TableName,
                                   .name = u"FdbTableName",
                                   .errorSource = u"\"vorn.TableName\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};
  static constexpr NameServices services{};
  static const StreamForm<FdbTableName> streamForm;
  FdbTableName() noexcept : Implements(NameTraits{.type = vornDTTable, .acceptsNullNameString = true}) {}

 private:
  Ref<IUnknown> open() override {
    auto workspace = queryOrThrow<IWorkspaceOpen>(openWorkspace(), E_FAIL);
    Ref<ITable> table;
    const HRESULT result = workspace->OpenTable(BString(name_), table.out());
    if (succeeded(result)) return table;
    throwCalleeFailure(keepingErrorInfo([&] {
      workspace = nullptr;  // closing it may replace the error information
      return result;
    }));
  }
};

const StreamForm<FdbTableName> FdbTableName::streamForm({1}, {&FdbTableName::name_, &FdbTableName::nameString_,
                                                              &FdbTableName::category_, &FdbTableName::workspaceName_});

}  // namespace vorn
