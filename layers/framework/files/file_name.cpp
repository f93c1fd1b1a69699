// The name object of a file.
#include <vorn/file_name.h>
#include <vorn/names.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class FileName final : public Implements<FileName, IFileName, IName> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FileName, .name = u"FileName"};

  HRESULT put_Path(BSTR path) noexcept override { return keep(path_, path); }
  HRESULT get_Path(BSTR* path) noexcept override { return answer(path, path_); }

  HRESULT put_NameString(BSTR name) noexcept override { return put_Path(name); }
  HRESULT get_NameString(BSTR* name) noexcept override { return get_Path(name); }
  HRESULT Open(IUnknown** object) noexcept override { return refuse<IName>(object, E_NOTIMPL); }

 private:
  std::u16string path_;
};

}  // namespace vorn
