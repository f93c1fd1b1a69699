// The name of a table or feature class that the text of an SQL query defines.
#include <vorn/class_ids.h>
#include <vorn/errors.h>
#include <vorn/query_classes.h>
#include <vorn/records.h>
#include <vorn/workspace.h>

#include "core/names/dataset_name.h"
#include "core/workspace/connection_properties.h"

namespace vorn {

// Names a table or feature class by a query, held as text or as a description, and opens it
// through the workspace. get_QueryDescription has the workspace describe the text when there is no
// description yet; once there is one, it answers for the query text and the shape, and put_Query
// fails. Opening needs a description, so a name that has only text must be asked for it first.
// setDescription also records whether the query is spatial, which decides the dataset type and
// whether IFeatureClassName is offered. Documents store the description, and names can be
// converted for version 4.
class QueryTableName final : public Implements<QueryTableName, IQueryTableName, NameStreamed<NameSize::Measured>,
                                               Also<IPersist, IPersistStream>, ITableName, IDocumentVersionSupportGEN,
                                               When<IFeatureClassName>, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_QueryTableName, .name = u"QueryTableName", .errorSource = u"\"vorn.QueryTableName\""};
  static const StreamForm<QueryTableName> streamForm;
  QueryTableName() noexcept : Implements(NameTraits{.type = vornDTTable}) {}
  bool offers(const IFeatureClassName*) const noexcept { return isSpatial_; }

  // IQueryTableName
  HRESULT putref_QueryDescription(ISqlQueryDescription* description) noexcept override {
    // Null is refused here, although setDescription accepts it for a description read from a
    // stream.
    return description ? setDescription(description) : E_POINTER;
  }
  HRESULT get_QueryDescription(ISqlQueryDescription** description) noexcept override {
    return produce<IQueryTableName>(description, [&] {
      // The result is kept, so the workspace is asked once. If describe() throws, nothing is
      // stored and the next call tries again.
      if (!description_) description_ = describe();
      return description_;
    });
  }
  HRESULT put_Query(BSTR query) noexcept override { return description_ ? E_FAIL : keep(query_, query); }
  HRESULT get_Query(BSTR* query) noexcept override {
    return description_ ? description_->get_Query(query) : answer(query, query_);
  }

  HRESULT get_Type(vornDatasetType* type) noexcept override {
    return answer(type, isSpatial_ ? vornDTFeatureClass : vornDTTable);
  }

  // IFeatureClassName
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override {
    // The output is cleared first, so the caller finds a defined value even if there is no
    // description and the call fails.
    RETURN_IF_FAILED(clearOut(type));
    return description_ ? description_->get_ShapeType(type) : E_FAIL;
  }
  HRESULT put_ShapeType(vornGeometryType type) noexcept override {
    return description_ ? description_->put_ShapeType(type) : E_FAIL;
  }
  // Succeeds with null, as a query class is in no feature dataset.
  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return clearOut(name); }
  HRESULT put_FeatureDatasetName(IDatasetName*) noexcept override { return error::NotSupported; }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, kSimpleFeatureType); }
  HRESULT put_FeatureType(int32_t) noexcept override { return error::NotSupported; }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override {
    RETURN_IF_FAILED(clearOut(name));
    return description_ ? description_->get_ShapeFieldName(name) : E_FAIL;
  }
  HRESULT put_ShapeFieldName(BSTR) noexcept override { return error::NotSupported; }

  // IDocumentVersionSupportGEN. Documents of version 4 know only workspaces with a database client.
  HRESULT IsSupportedAtVersion(int32_t version, VARIANT_BOOL* supported) noexcept override {
    return produce(supported, [&] {
      // Older versions are answered before the workspace is needed. From version 4 on, a name
      // without a workspace fails with E_FAIL.
      if (version < 4) return VARIANT_FALSE;
      const auto properties = connectionProperties(E_FAIL);
      Variant client;
      const bool hasClient =
          properties && hasValue(properties->GetProperty(BString(kDatabaseClientProperty), client.out()));
      return flag(hasClient || version >= 5);
    });
  }
  HRESULT ConvertToSupportedObject(int32_t version, VARIANT* object) noexcept override {
    return produce(object, [&] {
      if (version != 4) throw Failure(E_NOTIMPL);
      const auto properties = connectionProperties(E_NOTIMPL);
      if (!properties) throw Failure(E_FAIL);
      Ref<IWorkspaceFactory> factory;
      Ref<IWorkspaceNameImpl> workspace;
      if (!hasValue(create(CLSID_SqlWorkspaceFactory, factory)) || !hasValue(create(CLSID_WorkspaceName, workspace)))
        throw Failure(E_NOTIMPL);
      // The converted name gets a workspace name of its own, with translated connection
      // properties, so the one in this object stays as it is.
      check(workspace->Init(nullptr, MerivalUtil::ToSqlConnectionProperty(*properties).get(), factory.get()));

      const auto converted = Ref<QueryTableName>::adopt(new QueryTableName);
      // This must come before the text is copied, because setDescription clears query_. Both names
      // then refer to the same description object.
      if (description_) check(converted->setDescription(description_));
      converted->query_ = query_;
      converted->name_ = name_;
      converted->category_ = category_;
      converted->workspaceName_ = query<IWorkspaceName>(workspace);
      return Variant(Ref<IQueryTableName>(converted.get()));
    });
  }

 private:
  HRESULT setDescription(const Ref<ISqlQueryDescription>& description) noexcept {
    VARIANT_BOOL isSpatial = VARIANT_FALSE;
    // Asked before any member changes, so a failure leaves the previous description, flag and text
    // in place.
    if (description) RETURN_IF_FAILED(description->get_IsSpatial(&isSpatial));
    description_ = description;
    isSpatial_ = isSpatial == VARIANT_TRUE;
    query_.clear();
    return S_OK;
  }

  Ref<ISqlQueryDescription> describe() const {
    // The text is checked before the workspace name, so a name with neither reports the missing
    // query.
    if (query_.empty()) throw Failure(error::MissingQuery);
    if (!workspaceName_) throw Failure(error::MissingWorkspace);
    Ref<ISqlQueryDescription> description;
    check(queryOrThrow<IWorkspaceQueryClass>(openWorkspace())->DescribeQuery(BString(query_), description.out()));
    return description;
  }

  // Throws `missing` without a workspace name.
  Ref<IPropertySet> connectionProperties(HRESULT missing) const {
    if (!workspaceName_) throw Failure(missing);
    // The result may be null even with a workspace name, so callers must check it.
    return ask(*workspaceName_, &IWorkspaceName::get_ConnectionProperties);
  }

  // If the workspace refuses the name, the class is opened with a similar one, which then becomes this object's name.
  Ref<IUnknown> open() override {
    const auto workspace = queryOrThrow<IWorkspaceQueryClass>(openWorkspace());
    if (!description_) throw Failure(E_FAIL);
    Ref<ITable> opened;
    const HRESULT refusal = workspace->OpenQueryClass(BString(name_), description_.get(), opened.out());
    // Only these two refusals concern the name and are worth a second attempt with another one.
    // Any other failure is thrown by the check below.
    if (refusal != error::FeatureClassExists && refusal != error::InvalidQueryClassName) {
      check(refusal);
      return opened;
    }
    // The first failure is being handled, so its error information must not remain for the caller
    // to find after a success.
    SetErrorInfo(0, nullptr);
    BString valid;
    check(workspace->MakeValidName(BString(name_), description_.get(), valid.out()));
    check(workspace->OpenQueryClass(valid, description_.get(), opened.out()));
    // The name changes only after the second attempt has succeeded, so a failure leaves the old
    // one.
    const std::u16string wanted = std::exchange(name_, valid.str());
    // If "my roads" was refused as invalid and opened as "my_roads", the wanted text lives on as
    // the alias. If the name was refused because it exists, no alias is set.
    const auto alias = refusal == error::InvalidQueryClassName ? query<IQueryClassAlias>(opened) : nullptr;
    if (alias) check(alias->put_AliasName(BString(wanted)));
    return opened;
  }

  HRESULT readDescription(IStream* stream) noexcept {
    // Read into a local first, so a broken stream does not touch the current description.
    // setDescription then derives isSpatial_, which is not stored itself.
    Ref<ISqlQueryDescription> description;
    RETURN_IF_FAILED(read(stream, description));
    return setDescription(description);
  }

  std::u16string query_;  // empty while there is a description
  Ref<ISqlQueryDescription> description_;
  bool isSpatial_ = false;
};

// The order of these members is the order in the stream, so moving one would break the reading of
// stored documents. The description has its own reader because more than one member depends on it.
const StreamForm<QueryTableName> QueryTableName::streamForm(
    {{.fromDocument = 4, .version = 1}, {.fromDocument = 5, .version = 2}},
    {&QueryTableName::name_, &QueryTableName::nameString_, &QueryTableName::category_, &QueryTableName::workspaceName_,
     StreamForm<QueryTableName>::Item(&QueryTableName::description_).reading(&QueryTableName::readDescription)},
    1);

}  // namespace vorn
