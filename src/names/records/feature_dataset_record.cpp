// The record of a feature dataset and its members.
#include <vorn/class_ids.h>

#include "names/records/record_values.h"

namespace vorn {

// Holds single values, two lists of numbered texts and a list of entries. The lists can only grow:
// there are methods to append and to read by index, but none to remove.
class FeatureDatasetRecordImpl final
    : public Implements<FeatureDatasetRecordImpl, IFeatureDatasetRecord, IFeatureDatasetRecordEdit,
                        records::ClonedRecord<IFeatureDatasetRecord>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureDatasetRecordImpl, .name = u"FeatureDatasetRecordImpl"};

  void assign(IFeatureDatasetRecord& record) {
    // The changes are made to this copy and moved into values_ at the end, so an exception on the
    // way leaves the record as it was.
    Values copy = records::recordOf<FeatureDatasetRecordImpl>(record).values_;
    copy.linked = cloneOf(copy.linked);
    copy.attached = records::copyOfAttached(copy.attached);
    // Copying the vector copied only the references, so each entry still points to the source's
    // polygon until it is cloned here.
    for (Entry& entry : copy.entries) entry.object = cloneOf(entry.object);
    // This record's own items go before the source's, while the single values are replaced. With
    // member 1 here and members 2 and 3 in the source, the list becomes 1, 2, 3.
    records::prepend(values_.membersA, copy.membersA);
    records::prepend(values_.membersB, copy.membersB);
    records::prepend(values_.entries, copy.entries);
    values_ = std::move(copy);
  }

  HRESULT get_Number(int32_t* number) noexcept override { return answer(number, values_.number); }
  HRESULT put_Number(int32_t number) noexcept override { return store(values_.number, number); }
  HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, values_.text1); }
  HRESULT put_Text1(BSTR text) noexcept override { return keep(values_.text1, text); }
  HRESULT get_Guid(Guid* id) noexcept override { return answer(id, values_.id); }
  HRESULT put_Guid(const Guid& id) noexcept override { return store(values_.id, id); }
  HRESULT get_AttachedObject(IDataElement** element) noexcept override { return answer(element, values_.attached); }
  // Keeps the given object itself, without the clone and the OnAttached call that storeAttached
  // makes in the other records. Later changes by the caller therefore show in this record, but not
  // in copies that assign has already made.
  HRESULT putref_AttachedObject(IDataElement* element) noexcept override {
    values_.attached = element;
    return S_OK;
  }

  // The number is reported only together with an object. After SetLinked(7, null) this gives -1, a
  // null object and S_FALSE.
  HRESULT GetLinked(int32_t* number, ISpatialReference** object) noexcept override {
    RETURN_IF_FAILED(clearOut(number, object));
    *number = values_.linked ? values_.linkedNumber : -1;
    return values_.linked ? answer(object, values_.linked) : S_FALSE;
  }
  // The number is stored even if the object cannot be cloned. The object is null then, so
  // GetLinked does not report the number.
  HRESULT SetLinked(int32_t number, ISpatialReference* object) noexcept override {
    values_.linkedNumber = number;
    return records::storeClone(values_.linked, object);
  }

  HRESULT get_MemberListACount(int32_t* count) noexcept override { return answer(count, values_.membersA.size()); }
  HRESULT GetMemberListAItem(int32_t index, int32_t* number, BSTR* text) noexcept override {
    return getMember(values_.membersA, index, number, text);
  }
  // The id stays zero, and this list has no method that returns it.
  HRESULT AppendToMemberListA(int32_t number, BSTR text) noexcept override {
    return appendMember(values_.membersA, number, text, {});
  }

  HRESULT get_MemberListBCount(int32_t* count) noexcept override { return answer(count, values_.membersB.size()); }
  HRESULT GetMemberListBItem(int32_t index, int32_t* number, BSTR* text) noexcept override {
    return getMember(values_.membersB, index, number, text);
  }
  HRESULT GetMemberListBItemWithGuid(int32_t index, int32_t* number, BSTR* text, Guid* id) noexcept override {
    RETURN_IF_FAILED(clearOut(id));
    // This also checks the index, so it must come before membersB is indexed below.
    RETURN_IF_FAILED(getMember(values_.membersB, index, number, text));
    return answer(id, values_.membersB[index].id);
  }
  // A member added this way reports a zero id from GetMemberListBItemWithGuid.
  HRESULT AppendToMemberListB(int32_t number, BSTR text) noexcept override {
    return appendMember(values_.membersB, number, text, {});
  }
  HRESULT AppendToMemberListBWithGuid(int32_t number, BSTR text, const Guid& id) noexcept override {
    return appendMember(values_.membersB, number, text, id);
  }

  HRESULT get_EntryCount(int32_t* count) noexcept override { return answer(count, values_.entries.size()); }
  HRESULT GetEntry(int32_t index, BSTR* name, double* x, double* y, int32_t* number1, Guid* id, int32_t* number2,
                   int32_t* number3, VARIANT_BOOL* flag, IPolygon** object, BSTR* text) noexcept override {
    // Clears the outputs before anything can fail, so a bad index leaves no stale values behind.
    RETURN_IF_FAILED(clearOut(name, x, y, number1, id, number2, number3, flag, object, text));
    if (!records::hasIndex(values_.entries, index)) return DISP_E_BADINDEX;
    const Entry& entry = values_.entries[index];
    BString nameCopy;  // freed if the second string cannot be copied
    // Copying the two strings can fail, so it comes before the other outputs are filled. The name
    // waits in nameCopy and passes to the caller only when the text has been copied too.
    RETURN_IF_FAILED(answer(nameCopy.out(), entry.name));
    RETURN_IF_FAILED(answer(text, entry.text));
    *name = nameCopy.detach();
    *x = entry.x;
    *y = entry.y;
    *number1 = entry.number1;
    *id = entry.id;
    *number2 = entry.number2;
    *number3 = entry.number3;
    *flag = entry.flag;
    return answer(object, entry.object);
  }
  // The order of the parameters differs from GetEntry: here the coordinates follow number2, and
  // the object comes before number3.
  HRESULT AppendEntry(BSTR name, int32_t number1, const Guid& id, int32_t number2, double x, double y, IPolygon* object,
                      int32_t number3, VARIANT_BOOL flag, BSTR text) noexcept override {
    return guard([&] {
      // The entry is completed before it joins the list, so a failed string copy or clone adds
      // nothing.
      Entry entry{.number1 = number1, .number2 = number2, .number3 = number3, .id = id, .x = x, .y = y, .flag = flag};
      check(keep(entry.name, name));
      check(keep(entry.text, text));
      check(records::storeClone(entry.object, object));
      values_.entries.push_back(std::move(entry));
    });
  }

 private:
  // Inherits the number and text, so that getMember can use NumberedText::get for both lists.
  struct Member : records::NumberedText {
    Guid id;
  };
  // Copying an entry duplicates its strings but shares its polygon, which is why assign clones the
  // polygons. The numbers, coordinates and flag have no initial values, so create an Entry with
  // braces, as AppendEntry does.
  struct Entry {
    BString name, text;
    int32_t number1, number2, number3;
    Guid id;
    double x, y;
    VARIANT_BOOL flag;
    Ref<IPolygon> object;
  };
  struct Values {
    int32_t number = -1;
    int32_t linkedNumber = -1;  // meaningless without `linked`
    Ref<ISpatialReference> linked;
    std::u16string text1;
    std::vector<Member> membersA, membersB;
    Guid id{};
    Ref<IDataElement> attached;
    std::vector<Entry> entries;
  };

  // Returns -1's kind of bad index and one equal to the size alike as DISP_E_BADINDEX, after
  // clearing both outputs.
  static HRESULT getMember(const std::vector<Member>& list, int32_t index, int32_t* number, BSTR* text) noexcept {
    RETURN_IF_FAILED(clearOut(number, text));
    return records::hasIndex(list, index) ? list[index].get(number, text) : DISP_E_BADINDEX;
  }
  static HRESULT appendMember(std::vector<Member>& list, int32_t number, BSTR text, const Guid& id) noexcept {
    // Zero is the lowest number accepted, so -1, the default of NumberedText, cannot enter a list.
    // An empty text is allowed, a null one is not.
    if (number < 0 || !text) return E_INVALIDARG;
    return guard([&] { list.push_back({{number, std::u16string(view(text))}, id}); });
  }

  Values values_;
};

}  // namespace vorn
