// Updates the identity, the location and the copy history in the metadata of a copy.
#include <vorn/dataset_names.h>

#include "framework/files/file_system_path.h"
#include "framework/text/display_text.h"
#include "framework/text/prefix.h"
#include "metadata/document/date_stamp.h"
#include "metadata/sync/copied_metadata.h"
#include "metadata/sync/facts.h"
#include "metadata/sync/location.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {

class MetadataCopyHelper final : public Implements<MetadataCopyHelper, ICopyHelper> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_MetadataCopyHelper, .name = u"MetadataCopyHelper"};

  HRESULT UpdateAfterCopy(IName* source, IName* target, VARIANT_BOOL keepIdentity) noexcept override {
    return attempt<ICopyHelper>([&] {
      const CopiedMetadata copy = openCopiedMetadata(source, target);
      if (!copy.document) return S_FALSE;
      const auto document = documentAs<IXmlPropertySet2>(copy.document.get());
      if (!keepIdentity) {
        // A new identity brings a format stamp, but a copy must not claim a format that its source did not have.
        const BString formatPath(u"Vorn/TavlinFormat");
        Variant format;
        const bool hadFormat =
            hasValue(copy.document->GetProperty(formatPath, format.out())) && !ValueText(format).empty();
        renewIdentity(*document);
        if (!hadFormat) check(document->DeletePropertyX(formatPath));
      }
      const std::u16string destination = FileSystemPath(copy.targetPath).GetUNCPath();
      deliverLocation(*document, destination);
      recordCopy(*document, copy.sourcePath, destination);
      return copy.store(*copy.document);
    });
  }

  HRESULT UpdateIdentity(IUnknown* metadata, IUnknown*, IDatasetName* name) noexcept override {
    return attempt<ICopyHelper>([&] {
      const auto document = documentAs<IXmlPropertySet2>(metadata);
      renewIdentity(*document);
      if (name) deliverLocation(*document, GetDatasetLocation(*name));
    });
  }

 private:
  static void renewIdentity(IXmlPropertySet& document) {
    check(document.DeletePropertyX(BString(u"Vorn/MetaID")));
    check(document.DeletePropertyX(BString(u"Vorn/PublishedDocID")));
    check(document.InitExisting());
  }

  // The location is optional, so a failure is ignored.
  static void deliverLocation(IXmlPropertySet& document, const BString& location) noexcept {
    static_cast<void>(guard([&] { FactDelivery(&document).deliver(u"DatasetLocation", location); }));
  }

  // If the history has several entries, all of them are overwritten.
  static void recordCopy(IXmlPropertySet& document, const std::u16string& source, const std::u16string& destination) {
    const auto write = [&](const BString& attribute, const Variant& value) {
      check(document.SetAttribute(BString(u"Vorn/DataProperties/copyHistory/copy"), attribute, &value,
                                  vornXmlAddOrReplace));
    };
    const DateStamp now = DateStamp::now();
    write(u"source", source);
    write(u"dest", destination);
    write(u"date", now.date);
    write(u"time", now.time);
  }

  // Returns null if the workspace has no location, or if it cannot be determined.
  static BString GetDatasetLocation(IDatasetName& name) noexcept {
    BString text;
    static_cast<void>(guard([&] {
      const auto workspace = ask(name, &IDatasetName::get_WorkspaceName);
      if (!workspace) return;
      const vornWorkspaceType type = ask(*workspace, &IWorkspaceName::get_Type);
      if (const auto location = locationOf(type, ask(*workspace, &IWorkspaceName::get_ConnectionProperties).get()))
        text = *location;
    }));
    return text;
  }

  // Joins the values of a property. A template's placeholder, such as "REQUIRED: a title", gives an empty string.
  static std::u16string ValueText(const VARIANT& value) {
    std::u16string text(value.vt == VT_BSTR ? view(value.bstrVal) : u"");
    const auto elements = elementsOf<VARIANT>(value);
    for (size_t i = 0; i < elements.size(); ++i) text.append(i ? u", " : u"").append(VariantToString(elements[i]));
    return startsWithIgnoringCase(text, u"REQUIRED:") ? u"" : text;
  }
};

}  // namespace vorn
