// The name of a joined table. It belongs to no workspace, and holds the settings from which the table is opened.
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/selections.h>
#include <vorn/serialize.h>

#include "core/names/dataset_name.h"

namespace vorn {

// Collects the settings one by one and checks none of them when they are set. An unusable
// relationship class shows only in get_Type or open. open passes the settings to the factory, so
// names with equal settings lead to the same table while it is open.
class RelQueryTableName final
    : public Implements<RelQueryTableName, Also<IRelQueryTableName, IRelQueryTableName2>, IRelQueryTableName2,
                        NameStreamed<NameSize::Zero>, Also<IPersist, IPersistStream>, IDocumentVersionSupport,
                        Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelQueryTableName, .name = u"RelQueryTableName"};
  static const StreamForm<RelQueryTableName> streamForm;
  RelQueryTableName() noexcept : Implements(NameTraits{.type = vornDTTable}) {}

  // Opens the relationship class on each call, so it can fail where the other properties do not.
  // The source is chosen as in JoinSetup::Init, because the source decides the kind of the joined
  // table. With a feature class as origin and a plain table as destination, the answer is
  // vornDTFeatureClass forward and vornDTTable backward.
  HRESULT get_Type(vornDatasetType* type) noexcept override {
    return produce<IDatasetName>(type, [&] {
      const auto relationshipClass =
          queryOrThrow<IRelationshipClass>(openNamed(relationshipClassName_, E_FAIL), E_FAIL);
      const Ref<IObjectClass> source = ask(*relationshipClass, isForward_ ? &IRelationshipClass::get_OriginClass
                                                                          : &IRelationshipClass::get_DestinationClass);
      if (!source) throw Failure(E_FAIL);
      return query<IFeatureClass>(source) ? vornDTFeatureClass : vornDTTable;
    });
  }
  HRESULT get_Category(BSTR* category) noexcept override { return clearOut(category); }
  // Ignores the value. S_FALSE is a success code, so code that sets this on names of all kinds can
  // go on. putref_WorkspaceName does the same.
  HRESULT put_Category(BSTR) noexcept override { return S_FALSE; }
  HRESULT get_WorkspaceName(IWorkspaceName** name) noexcept override { return clearOut(name); }
  HRESULT putref_WorkspaceName(IWorkspaceName*) noexcept override { return S_FALSE; }

  HRESULT putref_RelationshipClassName(IName* name) noexcept override { return store(relationshipClassName_, name); }
  HRESULT get_RelationshipClassName(IName** name) noexcept override { return answer(name, relationshipClassName_); }
  HRESULT put_ForwardDirection(VARIANT_BOOL forward) noexcept override { return store(isForward_, forward); }
  HRESULT get_ForwardDirection(VARIANT_BOOL* forward) noexcept override { return answer(forward, isForward_); }
  HRESULT putref_SourceQueryFilter(IQueryFilter* filter) noexcept override { return store(sourceFilter_, filter); }
  HRESULT get_SourceQueryFilter(IQueryFilter** filter) noexcept override { return answer(filter, sourceFilter_); }
  HRESULT putref_SourceSelectionSet(ISelectionSet* selection) noexcept override {
    return store(sourceSelection_, selection);
  }
  HRESULT get_SourceSelectionSet(ISelectionSet** selection) noexcept override {
    return answer(selection, sourceSelection_);
  }
  HRESULT put_TargetColumns(BSTR columns) noexcept override { return keep(targetColumns_, columns); }
  HRESULT get_TargetColumns(BSTR* columns) noexcept override { return answer(columns, targetColumns_); }
  HRESULT put_DoNotPushJoinToDB(VARIANT_BOOL doNotPush) noexcept override { return store(doesNotPush_, doNotPush); }
  HRESULT get_DoNotPushJoinToDB(VARIANT_BOOL* doNotPush) noexcept override { return answer(doNotPush, doesNotPush_); }
  HRESULT put_LeftOuterJoin(VARIANT_BOOL leftOuter) noexcept override { return store(isLeftOuter_, leftOuter); }
  HRESULT get_LeftOuterJoin(VARIANT_BOOL* leftOuter) noexcept override { return answer(leftOuter, isLeftOuter_); }
  HRESULT get_FireEvents(VARIANT_BOOL* fire) noexcept override { return answer(fire, firesEvents_); }
  HRESULT put_FireEvents(VARIANT_BOOL fire) noexcept override { return store(firesEvents_, fire); }

  // Each version is reported as supported, so ConvertToSupportedObject has nothing to convert and
  // returns no object.
  HRESULT IsSupportedAtVersion(int32_t, VARIANT_BOOL* supported) noexcept override { return answer(supported, true); }
  HRESULT ConvertToSupportedObject(int32_t, IUnknown** object) noexcept override { return clearOut(object); }

 private:
  Ref<IUnknown> open() override {
    const auto relationshipClass = queryOrThrow<IRelationshipClass>(openNamed(relationshipClassName_, E_FAIL), E_FAIL);
    const auto factory = createOrThrow<IRelQueryTableFactory>(CLSID_RelQueryTableFactory);
    Ref<IRelQueryTable> table;
    // Open does not insist on a database join. If the database refuses it, the rows are joined in
    // memory and opening still succeeds.
    check(factory->Open(relationshipClass.get(), isForward_, sourceFilter_.get(), sourceSelection_.get(),
                        BString(targetColumns_), doesNotPush_, isLeftOuter_, table.out()));
    // The factory does not compare this setting, so the table may be one that was already open. It
    // is applied to that table too.
    if (const auto settings = query<IRelQueryTableSettings>(table)) check(settings->put_FireEvents(firesEvents_));
    return query<IUnknown>(table);
  }

  // A selection that cannot be saved is left out. The join does not depend on it.
  HRESULT writeSelection(IStream* stream) const noexcept {
    // The call is made for null as well, because the reading side reads this item unconditionally.
    return write(stream, query<IPersistStream>(sourceSelection_));
  }
  // Stream version 1 does not say whether the join may run in the database.
  HRESULT assumeJoinPlace(IStream*) noexcept {
    // A relationship class in memory keeps the join in memory, and any other lets the database be
    // tried. This needs relationshipClassName_, so its item must stand after that one in
    // streamForm.
    doesNotPush_ = flag(query<IMemoryRelationshipClassName>(relationshipClassName_) != nullptr);
    return S_OK;
  }

  Ref<IName> relationshipClassName_;
  Ref<IQueryFilter> sourceFilter_;
  Ref<ISelectionSet> sourceSelection_;
  std::u16string targetColumns_;
  VARIANT_BOOL isForward_ = VARIANT_FALSE, isLeftOuter_ = VARIANT_FALSE, doesNotPush_ = VARIANT_FALSE,
               firesEvents_ = VARIANT_FALSE;
};

using JoinNameItem = StreamForm<RelQueryTableName>::Item;
// The order of the items is the layout of the stream, so moving one would make saved names
// unreadable. New items belong at the end, with since() and a higher version. Documents from
// version 1 on get stream version 3, earlier ones version 2, which lacks firesEvents_. The item
// for versions below 2 takes nothing from the stream and only sets doesNotPush_.
const StreamForm<RelQueryTableName> RelQueryTableName::streamForm(
    {{.fromDocument = 0, .version = 2}, {.fromDocument = 1, .version = 3}},
    {
        &RelQueryTableName::name_,
        &RelQueryTableName::nameString_,
        &RelQueryTableName::relationshipClassName_,
        &RelQueryTableName::isForward_,
        &RelQueryTableName::sourceFilter_,
        JoinNameItem(&RelQueryTableName::writeSelection,
                     [](RelQueryTableName& name, IStream* stream) { return read(stream, name.sourceSelection_); }),
        &RelQueryTableName::targetColumns_,
        &RelQueryTableName::isLeftOuter_,
        JoinNameItem([](const RelQueryTableName&, IStream*) { return S_OK; }, &RelQueryTableName::assumeJoinPlace)
            .in([](int16_t version) { return version < 2; }),
        JoinNameItem(&RelQueryTableName::doesNotPush_).since(2),
        JoinNameItem(&RelQueryTableName::firesEvents_).since(3),
    });

}  // namespace vorn
