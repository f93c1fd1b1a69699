// The name of a memory relationship class. It belongs to no workspace, and holds the names of its two classes.
#include <optional>

#include <vorn/memory_relationships.h>
#include <vorn/tables.h>

#include "core/names/relationship_name.h"
#include "platform/nesting.h"
#include "platform/or_throw.h"

namespace vorn {

// Holds what is needed to open a memory relationship class again: the names of both classes, the
// labels and key fields, and the general properties of a relationship name. The setters only store
// values, so the classes and fields are not checked until Open(). That opens both ends and passes
// everything to the factory, which looks for an equal open class before it makes one. streamForm
// describes how the same values are saved and loaded.
class MemoryRelationshipClassName final
    : public Implements<MemoryRelationshipClassName, RelationshipNameProperties, IMemoryRelationshipClassName,
                        NameStreamed<NameSize::Zero>, Also<IPersist, IPersistStream>, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_MemoryRelationshipClassName, .name = u"MemoryRelationshipClassName"};
  static const StreamForm<MemoryRelationshipClassName> streamForm;
  MemoryRelationshipClassName() noexcept : Implements(NameTraits{.type = vornDTRelationshipClass}) {}

  HRESULT Open(IUnknown** dataset) noexcept override {
    if (!dataset) return E_POINTER;
    // Without both ends there is nothing to open, which is answered with S_FALSE and not with an
    // error. open() relies on this test, because it dereferences both names.
    if (!originName_ || !destinationName_) return S_FALSE;
    return produce(dataset, [&]() -> std::optional<Ref<IUnknown>> {
      const Nesting nesting;
      // tryToOpen() calls Open on whatever names it was given, and that may lead back to this
      // method. The check therefore has to pass before either end is opened, and `nesting` lives
      // until open() has returned.
      check(nesting.check());
      // An end that does not open arrives here as null and becomes an empty result. A failure in
      // the factory is different: it is thrown from open().
      if (Ref<IUnknown> opened = open()) return opened;
      return std::nullopt;
    });
  }

  // This name has no workspace or feature dataset to set. S_FALSE is a success code, so code that
  // sets up dataset names in general can make the call without failing.
  HRESULT putref_WorkspaceName(IWorkspaceName*) noexcept override { return S_FALSE; }
  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return clearOut(name); }
  HRESULT put_FeatureDatasetName(IDatasetName*) noexcept override { return S_FALSE; }

  HRESULT get_OriginClassName(IName** name) noexcept override { return answer(name, originName_); }
  HRESULT putref_OriginClassName(IName* name) noexcept override { return store(originName_, name); }
  HRESULT get_DestinationClassName(IName** name) noexcept override { return answer(name, destinationName_); }
  HRESULT putref_DestinationClassName(IName* name) noexcept override { return store(destinationName_, name); }
  HRESULT get_ForwardPathLabel(BSTR* label) noexcept override { return answer(label, forwardLabel_); }
  HRESULT put_ForwardPathLabel(BSTR label) noexcept override { return keep(forwardLabel_, label); }
  HRESULT get_BackwardPathLabel(BSTR* label) noexcept override { return answer(label, backwardLabel_); }
  HRESULT put_BackwardPathLabel(BSTR label) noexcept override { return keep(backwardLabel_, label); }
  HRESULT get_OriginPrimaryKey(BSTR* field) noexcept override { return answer(field, originKey_); }
  HRESULT put_OriginPrimaryKey(BSTR field) noexcept override { return keep(originKey_, field); }
  // The foreign key of the origin is a field of the destination class, hence the name of the
  // member. open() passes it on as the destination key.
  HRESULT get_OriginForeignKey(BSTR* field) noexcept override { return answer(field, destinationKey_); }
  HRESULT put_OriginForeignKey(BSTR field) noexcept override { return keep(destinationKey_, field); }

 private:
  // Null stands for two cases: the name does not open, or it opens something that is not an object
  // class. The reason for the failure is not kept.
  static Ref<IObjectClass> tryToOpen(IName& name) {
    Ref<IUnknown> opened;
    return hasValue(name.Open(opened.out())) ? query<IObjectClass>(opened) : nullptr;
  }

  // Returns null if either class does not open.
  Ref<IUnknown> open() override {
    const Ref<IObjectClass> origin = tryToOpen(*originName_);
    // The destination is not opened if the origin has failed. It is then null as well, so the
    // single test below covers both ends.
    const Ref<IObjectClass> destination = origin ? tryToOpen(*destinationName_) : nullptr;
    if (!destination) return nullptr;
    const auto factory = createOrThrow<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory);
    Ref<IRelationshipClass> opened;
    // Uses Open() and not OpenEx(), so a class that is made here is not listed by the factory.
    check(factory->Open(BString(name_), origin.get(), BString(originKey_), destination.get(), BString(destinationKey_),
                        BString(forwardLabel_), BString(backwardLabel_), static_cast<vornRelCardinality>(cardinality_),
                        opened.out()));
    return query<IUnknown>(opened);
  }

  // Nothing in these calls marks which name is which, so readClassNames() has to read the origin
  // first, as it is written here.
  HRESULT writeClassNames(IStream* stream) const noexcept {
    RETURN_IF_FAILED(write(stream, originName_, true));
    return write(stream, destinationName_, true);
  }
  HRESULT readClassNames(IStream* stream) noexcept {
    RETURN_IF_FAILED(read(stream, originName_));
    return read(stream, destinationName_);
  }

  Ref<IName> originName_, destinationName_;
  std::u16string forwardLabel_, backwardLabel_, originKey_, destinationKey_;
};

// Values are read back in the order in which they were written, so the order and number of the
// entries belong to the saved form. Changing them would make names that were saved earlier be
// misread. The two class names form one entry, with its own pair of functions.
const StreamForm<MemoryRelationshipClassName> MemoryRelationshipClassName::streamForm(
    {1}, {
             &MemoryRelationshipClassName::name_,
             &MemoryRelationshipClassName::nameString_,
             &MemoryRelationshipClassName::category_,
             &MemoryRelationshipClassName::cardinality_,
             &MemoryRelationshipClassName::notification_,
             &MemoryRelationshipClassName::isComposite_,
             &MemoryRelationshipClassName::isAttributed_,
             {&MemoryRelationshipClassName::writeClassNames, &MemoryRelationshipClassName::readClassNames},
             &MemoryRelationshipClassName::forwardLabel_,
             &MemoryRelationshipClassName::backwardLabel_,
             &MemoryRelationshipClassName::originKey_,
             &MemoryRelationshipClassName::destinationKey_,
         });

}  // namespace vorn
