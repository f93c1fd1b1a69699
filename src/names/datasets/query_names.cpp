// The names of tables and feature classes that queries define.
#include <vorn/class_ids.h>
#include <vorn/containers.h>
#include <vorn/errors.h>
#include <vorn/query_definitions.h>
#include <vorn/workspace.h>
#include <vorn/workspace_connections.h>

#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/sql/sql.h"
#include "core/sql/time_limit.h"
#include "framework/cloning/cloning.h"
#include "names/records/query_contents.h"

namespace vorn {
namespace {

// Returns the position after DISTINCT or ALL at the start of a list of fields, or 0.
size_t endOfPrefix(std::u16string_view fields) noexcept {
  const SqlToken first = SqlTokenizer(fields).next();
  if (!first.isWord(u"DISTINCT") && !first.isWord(u"ALL")) return 0;
  return first.text.data() + first.text.size() - fields.data();
}

// Returns the position of the GROUP BY, ORDER BY or LIMIT that follows a condition, or the length of the text.
size_t endOfCondition(std::u16string_view text) noexcept {
  int depth = 0;
  SqlTokenizer tokenizer(text);
  for (SqlToken token = tokenizer.next(); token.kind != SqlToken::End; token = tokenizer.next()) {
    depth += token.isSymbol(u'(') - token.isSymbol(u')');
    if (depth == 0 && (token.isWord(u"GROUP") || token.isWord(u"ORDER") || token.isWord(u"LIMIT")))
      return token.text.data() - text.data();
  }
  return text.size();
}

}  // namespace

// What both kinds of query name share. The query is the definition if there is one, and otherwise the texts, which
// Load reads and from which the definition is built on demand. The definition keeps its workspace open.
class QueryNameBase : public Implements<QueryNameBase, Also<IQueryName, IQueryName2>, IQueryName2,
                                        INameChangeVersionImpl, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.name = u"QueryNameBase"};
  explicit QueryNameBase(vornDatasetType type) noexcept : Implements(NameTraits{.type = type}) {}

  HRESULT get_QueryDef(IQueryDefinition** definition) noexcept override {
    return produce(definition, [&] { return currentDefinition(); });
  }
  HRESULT putref_QueryDef(IQueryDefinition* definition) noexcept override {
    return guard([&] {
      definition_ = definition ? cloneOfDefinition(definition) : nullptr;
      if (definition_) texts_ = {};  // otherwise the loaded query would return when this one is removed
    });
  }
  HRESULT put_CopyLocally(VARIANT_BOOL copy) noexcept override { return store(copyLocally_, copy); }
  HRESULT get_CopyLocally(VARIANT_BOOL* copy) noexcept override { return answer(copy, copyLocally_); }
  HRESULT put_PrimaryKey(BSTR fields) noexcept override { return keep(primaryKey_, fields); }
  HRESULT get_PrimaryKey(BSTR* fields) noexcept override { return answer(fields, primaryKey_); }

  HRESULT ChangeVersion(IUnknown* oldWorkspace, IUnknown* newWorkspace) noexcept override {
    if (!oldWorkspace || !newWorkspace) return E_POINTER;
    if (!workspaceName_) return error::QueryNotReady;
    const auto changed = query<INameChangeVersionImpl>(workspaceName_);
    if (!changed) return E_NOINTERFACE;
    RETURN_IF_FAILED(changed->ChangeVersion(oldWorkspace, newWorkspace));
    const HRESULT moved = guard([&] { moveDefinition(); });
    // The definition still runs in the old workspace, so the name must stay there, too.
    if (failed(moved))
      static_cast<void>(keepingErrorInfo([&] { return changed->ChangeVersion(newWorkspace, oldWorkspace); }));
    return moved;
  }

 protected:
  // The stream format of the class Self, whose own members follow the shared ones.
  template <class Self, class... Members>
  static StreamForm<Self> formWith(Members... members) {
    using Item = typename StreamForm<Self>::Item;
    const Item workspaceName(
        [](const QueryNameBase& self, IStream* stream) { return write(stream, self.workspaceName_, true); },
        [](QueryNameBase& self, IStream* stream) { return read(stream, self.workspaceName_); });
    return StreamForm<Self>(
        2, {&QueryNameBase::name_, &QueryNameBase::nameString_, &QueryNameBase::category_, workspaceName,
            Item(&QueryNameBase::writeTexts, &QueryNameBase::readTexts), Item(&QueryNameBase::primaryKey_).since(2),
            Item(&QueryNameBase::copyLocally_).since(2), members...});
  }

 private:
  // The stream has three texts. The prefix is saved in front of the sub-fields, and the postfix behind the where
  // clause, as in a SELECT statement. Clauses that could not be told apart again are refused.
  HRESULT writeTexts(IStream* stream) const noexcept {
    return guard([&] {
      QueryContents texts = definition_ ? QueryContents::of(*definition_) : texts_;
      if (!isBlankClause(texts.prefix)) {
        if (!endOfPrefix(texts.prefix)) throw Failure(error::InvalidSql, texts.prefix);
        texts.subFields = texts.prefix + u' ' + texts.subFields;
      }
      if (const SqlToken first = SqlTokenizer(texts.postfix).next(); first.kind != SqlToken::End) {
        texts.whereClause += u' ';
        const size_t start = texts.whereClause.size() + (first.text.data() - texts.postfix.data());
        texts.whereClause += texts.postfix;
        if (endOfCondition(texts.whereClause) != start) throw Failure(error::InvalidSql, texts.postfix);
      }
      for (const auto* text : {&texts.subFields, &texts.tables, &texts.whereClause}) check(write(stream, *text));
    });
  }
  HRESULT readTexts(IStream* stream) noexcept {
    return guard([&] {
      QueryContents texts{.timeLimit = kLoadedClauseLimit};
      for (auto* text : {&texts.subFields, &texts.tables, &texts.whereClause}) check(read(stream, *text));
      if (const size_t end = endOfPrefix(texts.subFields)) {
        texts.prefix = texts.subFields.substr(0, end);
        texts.subFields.erase(0, end + (texts.subFields.substr(end, 1) == u" "));
      }
      if (const size_t end = endOfCondition(texts.whereClause); end < texts.whereClause.size()) {
        texts.postfix = texts.whereClause.substr(end);
        texts.whereClause.erase(end);
        if (texts.whereClause.ends_with(u' ')) texts.whereClause.pop_back();
      }
      texts_ = std::move(texts);
      definition_ = nullptr;
    });
  }

  static Ref<IQueryDefinition> cloneOfDefinition(const Ref<IQueryDefinition>& definition) {
    return queryOrThrow<IQueryDefinition>(ask(*queryOrThrow<IClone>(definition), &IClone::Clone), E_FAIL);
  }

  // A definition runs in the workspace that has created it, so the name needs a new one when its workspace changes.
  void moveDefinition() {
    const auto opener = definition_ ? query<IWorkspaceOpen>(openWorkspace()) : nullptr;
    if (opener) definition_ = QueryContents::of(*definition_).createIn(*opener);
  }

  // Returns null if there is no workspace that can create a definition. Throws if the definition refuses a text.
  const Ref<IQueryDefinition>& currentDefinition() {
    if (definition_) return definition_;
    Ref<IUnknown> workspace;
    if (const auto name = query<IName>(workspaceName_)) tolerate(name->Open(workspace.out()));
    Ref<IQueryDefinition> built;
    const auto opener = query<IWorkspaceOpen>(workspace);
    if (!opener || !hasValue(opener->CreateQueryDefinition(built.out())) || !built) return definition_;
    texts_.copyTo(*built);
    return definition_ = std::move(built);
  }

  // Returns null unless the workspace opens the query as exactly one class.
  Ref<IUnknown> openInWorkspace() {
    const Ref<IUnknown> workspace = openWorkspace();
    if (!workspace) throw Failure(E_FAIL);
    Ref<IUnknown> result;
    if (!hasValue(queryOrThrow<IWorkspaceOpen>(workspace)->OpenQuery(BString(name_), definition_.get(), result.out())))
      return nullptr;
    const auto container = query<IClassContainer>(result);
    if (!container || ask(*container, &IClassContainer::get_ClassCount) != 1) return nullptr;
    Ref<IClass> only;
    check(container->get_Class(0, only.out()));
    return only;
  }

  Ref<IUnknown> open() override {
    if (!workspaceName_ || !currentDefinition()) throw Failure(error::QueryNotReady);
    Ref<IUnknown> table = primaryKey_.empty() && !copyLocally_ ? openInWorkspace() : nullptr;
    if (table) return table;
    Ref<IQueryTableFactory> factory;
    check(create(CLSID_QueryTableFactory, factory));
    check(factory->Open(this, table.out()));
    return table;
  }

  Ref<IQueryDefinition> definition_;
  QueryContents texts_;
  std::u16string primaryKey_;
  VARIANT_BOOL copyLocally_ = VARIANT_FALSE;
};

class FdbTableQueryName final : public Implements<FdbTableQueryName, NameStreamed<NameSize::Measured>,
                                                  Also<IPersist, IPersistStream>, Extends<QueryNameBase>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TableQueryName, .name = u"FdbTableQueryName"};
  static const StreamForm<FdbTableQueryName> streamForm;
  FdbTableQueryName() noexcept : Implements(vornDTTable) {}
};

const StreamForm<FdbTableQueryName> FdbTableQueryName::streamForm = formWith<FdbTableQueryName>();

class FdbFeatureQueryName final
    : public Implements<FdbFeatureQueryName, IFeatureClassName, NameStreamed<NameSize::Measured>,
                        Also<IPersist, IPersistStream>, Extends<QueryNameBase>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureQueryName, .name = u"FdbFeatureQueryName"};
  static const StreamForm<FdbFeatureQueryName> streamForm;
  FdbFeatureQueryName() noexcept : Implements(vornDTFeatureClass) {}

  HRESULT get_ShapeType(vornGeometryType* type) noexcept override { return answer(type, shapeType_); }
  HRESULT put_ShapeType(vornGeometryType type) noexcept override { return store(shapeType_, type); }
  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return clearOut(name); }
  HRESULT put_FeatureDatasetName(IDatasetName*) noexcept override { return error::NotSupported; }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, featureType_); }
  HRESULT put_FeatureType(int32_t type) noexcept override { return store(featureType_, type); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, shapeFieldName_); }
  HRESULT put_ShapeFieldName(BSTR name) noexcept override { return keep(shapeFieldName_, name); }

 private:
  std::u16string shapeFieldName_;
  vornGeometryType shapeType_ = vornGeometryNull;
  int32_t featureType_ = 1;
};

const StreamForm<FdbFeatureQueryName> FdbFeatureQueryName::streamForm = formWith<FdbFeatureQueryName>(
    &FdbFeatureQueryName::shapeFieldName_, &FdbFeatureQueryName::shapeType_, &FdbFeatureQueryName::featureType_);

}  // namespace vorn
