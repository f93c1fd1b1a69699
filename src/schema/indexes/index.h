// One index of a table: its name, its fields, and whether it is unique.
#pragma once

#include <string>

#include <vorn/schema.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "resources/texts.h"
#include "schema/gp_value.h"

namespace vorn {

// Holds the index's properties and also acts as a geoprocessing value whose text is the name.
// Reading that text uses get_Name and setting it uses put_Name, so text set this way becomes an
// explicit name.
class Index final : public Implements<Index, Also<IIndex, IIndexEdit>, IIndexEdit, Cloned, XmlDocumented, Streamed,
                                      Also<IPersist, IPersistStream>, GeoprocessingValue, IGPDescribe, JsonDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Index, .name = u"Index", .xmlType = u"Index"};
  // GeoprocessingValue creates the data type from this id. IndexType points back here through its
  // valueClass.
  static constexpr const Guid& dataType = CLSID_IndexType;
  static constexpr uint32_t setTextError = text::IndexNotSetFromText;
  static const StreamForm<Index> streamForm;
  static const DocumentForm<Index> documentForm;
  HRESULT copyTo(Index& target);
  bool isEqual(Index& other);
  // Gives the stored name only, without the derived name that get_Name falls back to.
  std::u16string& valueText() noexcept { return name_; }

  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_IsUnique(VARIANT_BOOL* unique) noexcept override { return answer(unique, isUnique_); }
  HRESULT get_IsAscending(VARIANT_BOOL* ascending) noexcept override { return answer(ascending, isAscending_); }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }

  HRESULT put_Name(BSTR name) noexcept override;
  // Only VARIANT_TRUE, which is -1, counts as true. A caller that passes 1 stores false.
  HRESULT put_IsUnique(VARIANT_BOOL unique) noexcept override { return set(isUnique_, unique == VARIANT_TRUE); }
  HRESULT put_IsAscending(VARIANT_BOOL ascending) noexcept override {
    return set(isAscending_, ascending == VARIANT_TRUE);
  }
  // While no name is set, new fields also change the name that get_Name returns.
  HRESULT putref_Fields(IFields* fields) noexcept override { return set(fields_, fields); }

  HRESULT Describe(BSTR property, VARIANT* value) noexcept override;

 private:
  std::u16string name_;
  bool nameSet_ = false;  // if false, the name is derived from the field names
  Ref<IFields> fields_;
  bool isUnique_ = false, isAscending_ = true;
};

}  // namespace vorn
