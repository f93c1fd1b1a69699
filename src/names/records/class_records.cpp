// The records of object classes and feature classes.
#include <vorn/class_ids.h>

#include "core/persistence/copies.h"
#include "names/records/query_contents.h"
#include "names/records/record_values.h"
#include "platform/or_throw.h"

namespace vorn {
namespace records {

namespace {

// Throws E_POINTER for a null workspace and E_NOINTERFACE for one that cannot create query
// definitions. The query gives null in both cases, so the pointer itself is tested to tell them
// apart.
Ref<IQueryDefinition> definitionOf(const QueryContents& stored, IWorkspace* workspace) {
  const auto opener = query<IWorkspaceOpen>(workspace);
  if (!opener) throw Failure(workspace ? E_NOINTERFACE : E_POINTER);
  return stored.createIn(*opener);
}

// Copies an object by writing it to a stream and reading it back. Null gives null.
template <class I>
Ref<I> streamCopyOf(const Ref<I>& object) {
  Ref<IUnknown> copy;
  if (object) check(CloneThroughStream(object.get(), copy.out()));
  return query<I>(copy);
}

using TextList = std::vector<std::u16string>;

// The output is cleared before the index is tested, so a bad index does not leave an old pointer
// in *text. In a list of two texts, -1 and 2 both give DISP_E_BADINDEX.
HRESULT getItem(const TextList& list, int32_t index, BSTR* text) noexcept {
  RETURN_IF_FAILED(clearOut(text));
  return hasIndex(list, index) ? answer(text, list[index]) : DISP_E_BADINDEX;
}
// Null adds nothing and still succeeds, so the count may stay the same after a successful call.
HRESULT appendText(TextList& list, BSTR text) noexcept {
  return text ? guard([&] { list.emplace_back(view(text)); }) : S_OK;
}

}  // namespace

// What both kinds of record hold.
struct ClassValues {
  // Flag A counts only while pair A has a number other than -1. If flagA is true and the number is
  // -1, this returns false; once SetPairA stores 5, it returns true, because the stored flag was
  // kept.
  VARIANT_BOOL effectiveFlagA() const noexcept { return pairA.number == -1 ? VARIANT_FALSE : flagA; }

  // Changes nothing if it throws.
  void assign(const ClassValues& source) {
    // This copies the numbers, texts, lists and query by value, but its references still point to
    // the source's objects. The lines below replace them with copies, so that the two records do
    // not share them.
    ClassValues copy = source;
    copy.uid1 = copyOfUid(source.uid1);
    copy.uid2 = copyOfUid(source.uid2);
    copy.properties = streamCopyOf(source.properties);
    copy.fields = streamCopyOf(source.fields);
    // Stores the effective flag, not the raw one. A true flag hidden by a pair A number of -1
    // becomes false in the copy and does not return when a number is set there later.
    copy.flagA = source.effectiveFlagA();
    // The lists are joined while the other values are replaced. If this record holds a and the
    // source holds b, the result is a, b. A record made by Clone starts with empty lists, so it
    // gets just the source's texts.
    prepend(listA, copy.listA);
    prepend(listB, copy.listB);
    copy.attached = copyOfAttached(source.attached);
    *this = std::move(copy);
  }

  int32_t number = -1, numberC = 1, numberD = 1;
  std::u16string text1, text2, text3;
  NumberedText pairA, pairB;
  // Read flagA through effectiveFlagA, as the getter and assign do, because the raw value ignores
  // pair A.
  VARIANT_BOOL flagA = VARIANT_FALSE, attributeRulesFlag = VARIANT_FALSE;
  Ref<IUID> uid1, uid2;
  Ref<IPropertySet> properties;
  Ref<IFields> fields;
  // Holds the texts of the definition instead of a reference to it, so that CreateQueryDefinition
  // can build an equal one in whichever workspace the caller passes.
  QueryContents query;
  // The setters can only append to these lists; no method here removes or replaces a text.
  TextList listA, listB;
  Guid id{};
  Ref<IDataElement> attached;
};

// The getters of IObjectClassRecord, for that interface or one that extends it.
template <class I>
struct ClassGetters {
  using Interface = I;
  // Self is the record class that mixes this in. It must have an accessible ClassValues member
  // named `values`, which both record classes inherit from ClassRecord.
  template <class Self>
  struct Body : Face<Self, I> {
    HRESULT get_Number(int32_t* number) noexcept override { return answer(number, own().number); }
    HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, own().text1); }
    HRESULT get_Text2(BSTR* text) noexcept override { return answer(text, own().text2); }
    HRESULT get_Text3(BSTR* text) noexcept override { return answer(text, own().text3); }
    HRESULT get_UID1(IUID** uid) noexcept override { return answer(uid, own().uid1); }
    HRESULT get_UID2(IUID** uid) noexcept override { return answer(uid, own().uid2); }
    HRESULT get_Properties(IPropertySet** properties) noexcept override { return answer(properties, own().properties); }
    HRESULT GetPairB(int32_t* number, BSTR* text) noexcept override { return own().pairB.get(number, text); }
    HRESULT GetPairA(int32_t* number, BSTR* text) noexcept override { return own().pairA.get(number, text); }
    HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, own().fields); }
    // Builds a new definition on each call from the stored texts. The workspace must be given,
    // even if nothing has been stored yet.
    HRESULT CreateQueryDefinition(IWorkspace* workspace, IQueryDefinition** definition) noexcept override {
      return produce(definition, [&] { return definitionOf(own().query, workspace); });
    }
    HRESULT get_TextListACount(int32_t* count) noexcept override { return answer(count, own().listA.size()); }
    HRESULT get_TextListAItem(int32_t index, BSTR* text) noexcept override { return getItem(own().listA, index, text); }
    HRESULT get_TextListBCount(int32_t* count) noexcept override { return answer(count, own().listB.size()); }
    HRESULT get_TextListBItem(int32_t index, BSTR* text) noexcept override { return getItem(own().listB, index, text); }
    HRESULT get_Guid(Guid* id) noexcept override { return answer(id, own().id); }
    HRESULT get_AttachedObject(IDataElement** element) noexcept override { return answer(element, own().attached); }
    HRESULT get_NumberC(int32_t* number) noexcept override { return answer(number, own().numberC); }
    // Can differ from the value last given to put_FlagA, because the number of pair A decides
    // whether the flag counts.
    HRESULT get_FlagA(VARIANT_BOOL* value) noexcept override { return answer(value, own().effectiveFlagA()); }
    HRESULT get_NumberD(int32_t* number) noexcept override { return answer(number, own().numberD); }

   private:
    // Returns a const reference, so a getter cannot change the record by mistake.
    const ClassValues& own() noexcept { return static_cast<Self&>(*this).values; }
  };
};

// The setters of IObjectClassRecordEdit, for that interface or one that extends it.
template <class I>
struct ClassSetters {
  using Interface = I;
  template <class Self>
  struct Body : Face<Self, I> {
    HRESULT put_Number(int32_t number) noexcept override { return store(own().number, number); }
    HRESULT put_Text1(BSTR text) noexcept override { return keep(own().text1, text); }
    HRESULT put_Text2(BSTR text) noexcept override { return keep(own().text2, text); }
    HRESULT put_Text3(BSTR text) noexcept override { return keep(own().text3, text); }
    // Null clears the member and returns S_FALSE, a success code, so callers that compare with
    // S_OK see a difference.
    HRESULT put_UID1(IUID* uid) noexcept override { return storeUid(own().uid1, uid); }
    HRESULT put_UID2(IUID* uid) noexcept override { return storeUid(own().uid2, uid); }
    // Keeps a clone, so later changes to the caller's object do not reach the record. The old
    // value is dropped first and is not restored if cloning fails.
    HRESULT put_Properties(IPropertySet* properties) noexcept override {
      return storeClone(own().properties, properties);
    }
    HRESULT SetPairB(int32_t number, BSTR text) noexcept override { return own().pairB.set(number, text); }
    HRESULT SetPairA(int32_t number, BSTR text) noexcept override { return own().pairA.set(number, text); }
    HRESULT put_Fields(IFields* fields) noexcept override { return storeClone(own().fields, fields); }
    // Null leaves the stored query as it is, unlike the setters that use storeClone, which clear
    // their member. The new contents are read completely before the assignment, so a failed read
    // also keeps the old query.
    HRESULT TakeQueryDefinition(IUnknown* definition) noexcept override {
      return definition ? guard([&] { own().query = QueryContents::of(*definition); }) : S_FALSE;
    }
    HRESULT AppendToTextListA(BSTR text) noexcept override { return appendText(own().listA, text); }
    HRESULT AppendToTextListB(BSTR text) noexcept override { return appendText(own().listB, text); }
    HRESULT put_Guid(const Guid& id) noexcept override { return store(own().id, id); }
    // Besides cloning the element, storeAttached notifies the clone if it implements
    // IAttachedElement.
    HRESULT put_AttachedObject(IDataElement* element) noexcept override {
      return storeAttached(own().attached, element);
    }
    HRESULT put_NumberC(int32_t number) noexcept override { return store(own().numberC, number); }
    // Stores the flag whatever pair A holds, so the flag and the pair can be set in either order.
    HRESULT put_FlagA(VARIANT_BOOL value) noexcept override { return store(own().flagA, value); }
    HRESULT put_NumberD(int32_t number) noexcept override { return store(own().numberD, number); }

   private:
    ClassValues& own() noexcept { return static_cast<Self&>(*this).values; }
  };
};

// Holds the values that object class and feature class records have in common. The getters and
// setters for them are mixed in by the derived classes, because each needs them on a different
// interface. Only the attribute rules flag is served here, as its interfaces are the same for
// both.
class ClassRecord
    : public Implements<ClassRecord, IObjectClassRecordForAttributeRules, IObjectClassRecordEditForAttributeRules> {
 public:
  static constexpr ClassInfo about{.name = u"ClassRecord"};

  HRESULT get_AttributeRulesFlag(VARIANT_BOOL* value) noexcept override {
    return answer(value, values.attributeRulesFlag);
  }
  HRESULT put_AttributeRulesFlag(VARIANT_BOOL value) noexcept override {
    return store(values.attributeRulesFlag, value);
  }

  // Public because the mixed-in bodies reach it through Self and ObjectClassRecordImpl::assign
  // reads it from a feature class record.
  ClassValues values;
};

}  // namespace records

// Adds the feature values to the shared ones. Assign answers E_NOINTERFACE for a source that is
// not a feature class record, such as an ObjectClassRecordImpl, where the object class record
// keeps the default E_POINTER.
class FeatureClassRecordImpl final
    : public Implements<FeatureClassRecordImpl, Also<IObjectClassRecord, IFeatureClassRecord>,
                        Also<IObjectClassRecordEdit, IFeatureClassRecordEdit>,
                        records::ClassGetters<IFeatureClassRecord>, records::ClassSetters<IFeatureClassRecordEdit>,
                        records::ClonedRecord<IFeatureClassRecord, E_NOINTERFACE>, Extends<records::ClassRecord>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureClassRecordImpl, .name = u"FeatureClassRecordImpl"};

  void assign(IFeatureClassRecord& record) {
    const auto& source = records::recordOf<FeatureClassRecordImpl>(record);
    // Copied before the shared values change, because copying the texts can throw. After
    // values.assign has succeeded only a move remains, so a failure does not leave a record with
    // new shared values and old feature values.
    auto own = source.own_;
    values.assign(source.values);
    own_ = std::move(own);
  }

  HRESULT get_FeatureNumber1(int32_t* number) noexcept override { return answer(number, own_.number1); }
  HRESULT get_FeatureNumber2(int32_t* number) noexcept override { return answer(number, own_.number2); }
  HRESULT GetFeaturePair1(int32_t* number, BSTR* text) noexcept override { return own_.pair1.get(number, text); }
  HRESULT GetFeaturePair2(int32_t* number, BSTR* text) noexcept override { return own_.pair2.get(number, text); }
  HRESULT GetFeaturePair3(int32_t* number, BSTR* text) noexcept override { return own_.pair3.get(number, text); }
  HRESULT get_FeatureNumber3(int32_t* number) noexcept override { return answer(number, own_.number3); }
  HRESULT get_FeatureNumber4(int32_t* number) noexcept override { return answer(number, own_.number4); }
  // An alias of NumberC, not a separate value: after put_FeatureNumberC(3), get_NumberC also
  // returns 3.
  HRESULT get_FeatureNumberC(int32_t* number) noexcept override { return get_NumberC(number); }

  HRESULT put_FeatureNumber1(int32_t number) noexcept override { return store(own_.number1, number); }
  HRESULT put_FeatureNumber2(int32_t number) noexcept override { return store(own_.number2, number); }
  HRESULT SetFeaturePair1(int32_t number, BSTR text) noexcept override { return own_.pair1.set(number, text); }
  HRESULT SetFeaturePair2(int32_t number, BSTR text) noexcept override { return own_.pair2.set(number, text); }
  HRESULT SetFeaturePair3(int32_t number, BSTR text) noexcept override { return own_.pair3.set(number, text); }
  HRESULT put_FeatureNumber3(int32_t number) noexcept override { return store(own_.number3, number); }
  HRESULT put_FeatureNumber4(int32_t number) noexcept override { return store(own_.number4, number); }
  HRESULT put_FeatureNumberC(int32_t number) noexcept override { return put_NumberC(number); }

 private:
  // Holds only numbers and texts, so a plain copy is already independent of its source. A
  // reference added here would need its own copying step in assign.
  struct {
    int32_t number1 = 1, number2 = 0, number3 = -1, number4 = -1;
    records::NumberedText pair1, pair2, pair3;
  } own_;
};

class ObjectClassRecordImpl final
    : public Implements<ObjectClassRecordImpl, records::ClassGetters<IObjectClassRecord>,
                        records::ClassSetters<IObjectClassRecordEdit>, records::ClonedRecord<IObjectClassRecord>,
                        Extends<records::ClassRecord>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassRecordImpl, .name = u"ObjectClassRecordImpl"};

  // Also accepts a feature class record, from which it takes the shared values and drops the
  // feature values. The opposite direction fails.
  void assign(IObjectClassRecord& record) {
    // Null here means that the source is not a FeatureClassRecordImpl. recordOf then throws unless
    // it is an ObjectClassRecordImpl.
    const auto* features = implementationOf<FeatureClassRecordImpl>(&record);
    values.assign(features ? features->values : records::recordOf<ObjectClassRecordImpl>(record).values);
  }
};

}  // namespace vorn
