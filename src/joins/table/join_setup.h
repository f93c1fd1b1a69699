// Sets a joined table up, and decides whether the database or the memory joins its rows.
#pragma once

#include <vorn/joined_tables.h>
#include <vorn/selections.h>

#include "core/tables/searches.h"
#include "joins/table/database_join.h"
#include "joins/table/join_entry.h"
#include "platform/answer.h"

namespace vorn {

class JoinSetup : public JoinEntry<JoinSetup, IRelQueryTableImpl> {
 public:
  const joins::JoinSettings& settings() const noexcept { return settings_; }
  // The same, after taking over changes of the fields that no event has reported. Throws before Init and on a failure.
  const joins::JoinSettings& currentSettings();
  // Both are null if the rows are joined in memory.
  const joins::DatabaseJoin& databaseJoin() const noexcept { return databaseJoin_; }
  bool mustJoinInMemory() const noexcept { return mustJoinInMemory_; }
  const Ref<ISelectionSet>& sourceSelection() const noexcept { return sourceSelection_; }

  enum class Database : uint8_t { Never, IfPossible, Always };
  // Puts other tables, another relationship class or other fields into effect, and chooses the kind of join again. The
  // caller sets the relationship class and the two tables; the rest follows from them. After a failure, which is
  // thrown, nothing has changed.
  void apply(joins::JoinSettings settings, Database database);
  // Like apply, but an in-memory join remains one.
  void applyInSameWay(joins::JoinSettings settings) {
    apply(std::move(settings), databaseJoin_.table ? Database::IfPossible : Database::Never);
  }
  // Takes over changed fields of the two tables.
  void reload() { applyInSameWay(settings_); }

  HRESULT Init(IRelationshipClass* relationshipClass, VARIANT_BOOL forward, IQueryFilter* sourceFilter,
               ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL doNotPushJoinToDB,
               VARIANT_BOOL mustUseDatabaseJoin, VARIANT_BOOL leftOuterJoin) noexcept override;
  HRESULT get_SourceQueryFilter(IQueryFilter** filter) noexcept override {
    return answer(filter, settings_.sourceFilter);
  }
  HRESULT putref_SourceQueryFilter(IQueryFilter* filter) noexcept override {
    return guard([&] { settings_.sourceFilter = selections::keptFilter(filter); });
  }
  HRESULT GetSourceRelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept override;
  HRESULT putref_Factory(IRelQueryTableFactoryImpl* factory) noexcept override {
    if (factory_ != Ref(factory)) leaveFactory();
    factory_ = Ref<IRelQueryTableFactoryImpl>(factory);
    return S_OK;
  }
  HRESULT SearchSourceSelection(ISelectionSet* selection, IQueryFilter* filter, VARIANT_BOOL recycling,
                                ICursor** cursor) noexcept override;
  HRESULT SelectSourceSelection(ISelectionSet* selection, IQueryFilter* filter, vornSelectionType type,
                                vornSelectionOption option, IWorkspace* container,
                                ISelectionSet** result) noexcept override;
  HRESULT get_SourceWorkspace(IWorkspace** workspace) noexcept override;
  HRESULT get_DestinationWorkspace(IWorkspace** workspace) noexcept override;
  HRESULT get_IsDatabaseJoin(VARIANT_BOOL* inDatabase) noexcept override {
    return answer(inDatabase, databaseJoin_.table != nullptr);
  }
  // Defined beside the other questions about fields, in join_info.cpp.
  HRESULT FindFieldOwner(BSTR fieldName, VARIANT_BOOL* ambiguous, ITable** table) noexcept override;

 protected:
  // Removes the table from the list of its factory.
  void leaveFactory() noexcept;

 private:
  joins::JoinSettings settings_;
  joins::DatabaseJoin databaseJoin_;
  bool mustJoinInMemory_ = false;
  Ref<ISelectionSet> sourceSelection_;  // may be null
  Ref<IRelQueryTableFactoryImpl> factory_;
};

}  // namespace vorn
