// The contingent values of one layer, by ascending id. The set stores copies of the values it is given.
#pragma once

#include <vector>

#include "schema/contingent/contingent_value.h"

namespace ContingentValueBuffer {
class ContingentValueSet;
}

namespace vorn {

class ContingentValueSet final : public Implements<ContingentValueSet, IContingentValueSet> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ContingentValueSet, .name = u"ContingentValueSet"};
  using Values = std::vector<Ref<IContingentValue>>;  // every element is a ContingentValue

  HRESULT Add(IContingentValue* value) noexcept override;
  HRESULT Update(IContingentValue* value) noexcept override;
  HRESULT Remove(int32_t id) noexcept override;
  HRESULT get_ContingentValues(IEnumContingentValue** values) noexcept override;

  HRESULT InsertField(BSTR fieldGroupName, int32_t index) noexcept override;
  HRESULT RemoveField(BSTR fieldGroupName, int32_t index) noexcept override;
  HRESULT ReorderFields(BSTR fieldGroupName, IEnumBSTR* oldFieldNames, IEnumBSTR* newFieldNames) noexcept override;
  HRESULT DeleteFieldGroup(BSTR fieldGroupName) noexcept override;
  HRESULT RenameFieldGroup(BSTR oldName, BSTR newName) noexcept override;

  HRESULT Import(IByteBufferStream* buffer) noexcept override;
  HRESULT Export(IByteBufferStream* buffer) noexcept override;
  HRESULT IsEqualToBuffer(IByteBufferStream* buffer) noexcept override;
  HRESULT ReadFromCollection(int32_t layerId,
                             const ContingentValueBuffer::ContingentValueCollection* message) noexcept override;
  HRESULT WriteToCollection(int32_t layerId,
                            ContingentValueBuffer::ContingentValueCollection* message) noexcept override;

  HRESULT get_IsEmpty(VARIANT_BOOL* empty) noexcept override { return answer(empty, values_.empty()); }
  HRESULT Clear() noexcept override;

 private:
  static ContingentValue& own(const Ref<IContingentValue>& value) noexcept {
    return static_cast<ContingentValue&>(*value);
  }
  static int32_t idOf(const Ref<IContingentValue>& value) noexcept { return own(value).combination.id; }
  Values::iterator find(int32_t id) noexcept;  // end() if there is none
  template <class Change>
  HRESULT changeGroup(BSTR name, Change change) noexcept;
  // Adds the message's values. If it throws, the set is unchanged.
  void load(const ContingentValueBuffer::ContingentValueSet& message);
  void store(ContingentValueBuffer::ContingentValueSet& message) const;

  Values values_;
  int32_t lastId_ = 0;  // the highest id assigned so far, even if that value was removed
};

}  // namespace vorn
