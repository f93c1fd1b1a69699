// The indexes of a table, in order. A position may be empty.
#pragma once

#include <vector>

#include <vorn/schema.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"

namespace vorn {

// Keeps an ordered list of index references and offers it for reading, searching, editing, cloning
// and comparing, and for saving to a stream or an XML document. Callers address indexes by
// position, and has() is the range check for such positions. All the operations share the one
// vector, so its order is the order that callers see.
class IndexSet final : public Implements<IndexSet, Also<IIndexes, IIndexesEdit>, IIndexesEdit, Cloned, XmlDocumented,
                                         Streamed, Also<IPersist, IPersistStream>, JsonDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Indexes, .name = u"IndexSet", .xmlType = u"Indexes"};
  static const StreamForm<IndexSet> streamForm;
  static const DocumentForm<IndexSet> documentForm;
  HRESULT copyTo(IndexSet& target) noexcept;
  bool isEqual(IndexSet& other) noexcept;

  // Counts positions, not indexes: a list with two indexes and one empty position answers 3.
  HRESULT get_IndexCount(int32_t* count) noexcept override { return answer(count, indexes_.size()); }
  HRESULT get_Index(int32_t position, IIndex** index) noexcept override;
  HRESULT FindIndex(BSTR name, int32_t* position) noexcept override;
  HRESULT FindIndexesByFieldName(BSTR fieldName, IEnumIndex** indexes) noexcept override;

  HRESULT put_IndexCount(int32_t count) noexcept override;
  HRESULT putref_Index(int32_t position, IIndex* index) noexcept override;
  HRESULT AddIndex(IIndex* index) noexcept override;
  HRESULT DeleteIndex(IIndex* index) noexcept override;
  HRESULT DeleteAllIndexes() noexcept override;

 private:
  // Checks only the range; the entry at a valid position may still be null. With three entries, 0
  // to 2 pass, while -1 and 3 fail.
  bool has(int32_t position) const noexcept { return position >= 0 && position < std::ssize(indexes_); }
  HRESULT writeElements(const DocumentPlace& place, const ElementName& name) const noexcept;
  HRESULT readElements(const DocumentPlace& place, const ElementName& name) noexcept;

  std::vector<Ref<IIndex>> indexes_;
};

}  // namespace vorn
