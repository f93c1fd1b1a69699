// The descriptive record of a catalog item.
#include <vorn/class_ids.h>

#include "core/persistence/copies.h"
#include "framework/cloning/cloning.h"
#include "framework/files/files.h"
#include "metadata/items/item_forms.h"
#include "metadata/items/thumbnail_files.h"

namespace vorn {

// The item is its own Members, so the methods pass *this to the functions of vorn::items, which
// read or fill the fields directly. Those functions throw, while the COM methods are noexcept, so
// calls that can throw run inside guard, attempt or produce. An exception that got past them would
// end the process. The setters differ in what they accept: some reject null, some also reject an
// empty string, and some take null as it is.
class ItemInfo final
    : public Implements<ItemInfo, IItemInfo2, Also<IItemInfo, IItemInfo2>, IItemInfoImpl, XmlDocumented, Streamed,
                        Also<IPersist, IPersistStream>, SinceDocumentVersion<4>, SinceXmlNamespace<3>>,
      public items::Members {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ItemInfo, .name = u"ItemInfo", .xmlType = u"ItemInfo"};
  // Both forms are static, so they are built once for the class and shared by its objects.
  static inline const auto streamForm = items::streamForm();
  static inline const auto documentForm = items::xmlForm();

  // The stream form writes into the item itself and not into an Exchange, so old content has to go
  // first. A null stream skips the reset: the call then leaves the content alone, and the base
  // deals with the null pointer. Nothing here brings the old content back if loading fails after
  // the reset.
  HRESULT Load(IStream* stream) noexcept override {
    if (stream) items::reset(*this);
    return Streamed::Body<ItemInfo>::Load(stream);
  }
  // Follows the same order as Load: reset only when there is data to read, then let the base fill
  // the item.
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (data) items::reset(*this);
    return XmlDocumented::Body<ItemInfo>::Deserialize(data);
  }

  // --- IItemInfo2 ---------------------------------------------------------------------------------

  HRESULT get_Name(BSTR* value) noexcept override { return answer(value, name); }
  HRESULT put_Name(BSTR value) noexcept override { return setText(name, value); }
  HRESULT get_GUID(BSTR* value) noexcept override { return answer(value, guid); }
  HRESULT put_GUID(BSTR value) noexcept override { return setText(guid, value); }
  HRESULT get_Type(BSTR* value) noexcept override { return answer(value, type); }
  HRESULT put_Type(BSTR value) noexcept override { return setText(type, value); }
  HRESULT get_TypeKeywords(IStringArray** value) noexcept override { return answer(value, typeKeywords); }
  // The array is passed on without cloning, unlike in put_TypeInfo. Null is refused, so this
  // setter cannot remove the keywords.
  HRESULT putref_TypeKeywords(IStringArray* value) noexcept override {
    return value ? set(typeKeywords, value) : E_POINTER;
  }
  HRESULT get_TypeInfo(IStringArray** value) noexcept override { return answer(value, typeInfo); }
  HRESULT put_TypeInfo(IStringArray* value) noexcept override {
    if (!value) return E_POINTER;
    Ref<IUnknown> copy;
    // The item gets its own copy, made by writing the array to a stream and reading it back, so
    // later changes to the caller's array do not reach it. The result of the cloning is discarded,
    // and the member is then set from whatever the copy holds.
    static_cast<void>(CloneThroughStream(value, copy.out()));
    return set(typeInfo, query<IStringArray>(copy));
  }
  HRESULT get_CatalogPath(BSTR* value) noexcept override { return answer(value, catalogPath); }
  HRESULT put_CatalogPath(BSTR value) noexcept override { return setText(catalogPath, value); }
  // The answer may be a text that nobody has put: titleOf falls back on the name, or on its last
  // part, while the title is empty. The member itself stays empty, so a later change of the name
  // shows in the title too.
  HRESULT get_Title(BSTR* value) noexcept override { return answer(value, items::titleOf(*this)); }
  HRESULT put_Title(BSTR value) noexcept override { return setText(title, value); }
  HRESULT get_Description(BSTR* value) noexcept override { return answer(value, description); }
  HRESULT put_Description(BSTR value) noexcept override { return setText(description, value); }
  HRESULT get_Tags(IStringArray** value) noexcept override { return answer(value, tags); }
  HRESULT putref_Tags(IStringArray* value) noexcept override { return value ? set(tags, value) : E_POINTER; }
  HRESULT get_Snippet(BSTR* value) noexcept override { return answer(value, snippet); }
  HRESULT put_Snippet(BSTR value) noexcept override { return setText(snippet, value); }
  HRESULT get_Url(BSTR* value) noexcept override { return answer(value, url); }
  HRESULT put_Url(BSTR value) noexcept override { return setText(url, value); }
  HRESULT get_DataLastModifiedTime(VARIANT* value) noexcept override { return answer(value, modified); }
  HRESULT put_DataLastModifiedTime(const VARIANT* value) noexcept override { return setTime(modified, value); }
  HRESULT get_Extent(IEnvelope** value) noexcept override {
    // The caller gets a clone. Changing it has no effect on the item until it is passed to
    // put_Extent.
    return produce(value, [&] { return cloneOf(extent); });
  }
  HRESULT put_Extent(IEnvelope* value) noexcept override {
    // Clones on the way in as well, so the item shares its envelope with neither the caller who
    // put it nor one who gets it. Cloning can throw, hence the guard.
    return value ? guard([&] { return set(extent, cloneOf<IEnvelope>(value)); }) : E_POINTER;
  }
  HRESULT get_SpatialReference(ISpatialReference** value) noexcept override { return answer(value, spatialReference); }
  // Null is not turned away here, nor in the setters of the thumbnail and the item properties. The
  // setters of the keywords, tags and documentation refuse it with E_POINTER.
  HRESULT putref_SpatialReference(ISpatialReference* value) noexcept override { return store(spatialReference, value); }
  HRESULT get_ThumbnailInfo(IThumbnailInfo** value) noexcept override { return answer(value, thumbnail); }
  HRESULT putref_ThumbnailInfo(IThumbnailInfo* value) noexcept override { return set(thumbnail, value); }
  HRESULT get_DocumentationInfo(IDocumentationInfo** value) noexcept override { return answer(value, documentation); }
  HRESULT putref_DocumentationInfo(IDocumentationInfo* value) noexcept override {
    return value ? set(documentation, value) : E_POINTER;
  }
  HRESULT get_AccessInformation(BSTR* value) noexcept override { return answer(value, accessInformation); }
  HRESULT put_AccessInformation(BSTR value) noexcept override { return setText(accessInformation, value); }
  HRESULT get_ItemProperties(IPropertySet** value) noexcept override { return answer(value, properties); }
  HRESULT putref_ItemProperties(IPropertySet* value) noexcept override { return set(properties, value); }
  HRESULT get_Credits(BSTR* value) noexcept override { return answer(value, credits); }
  HRESULT put_Credits(BSTR value) noexcept override { return value ? keep(credits, value) : E_INVALIDARG; }
  HRESULT get_MinScale(double* value) noexcept override { return answer(value, minScale); }
  HRESULT put_MinScale(double value) noexcept override { return set(minScale, value); }
  HRESULT get_MaxScale(double* value) noexcept override { return answer(value, maxScale); }
  HRESULT put_MaxScale(double value) noexcept override { return set(maxScale, value); }
  HRESULT get_SpatialReferenceText(BSTR* value) noexcept override {
    // A text of the item's own wins over the name of the spatial reference. The name is only
    // passed through and not stored, so it follows the object. A null pointer skips this branch
    // and is left to answer.
    if (value && spatialReferenceText.empty() && spatialReference) return spatialReference->get_Name(value);
    return answer(value, spatialReferenceText);
  }

  // --- IItemInfoImpl ------------------------------------------------------------------------------

  HRESULT SetFromRecord(const ItemInfoRecord* record) noexcept override {
    if (!record) return E_INVALIDARG;
    // readRecord leaves the thumbnail alone, so its reference is applied in a second step, after
    // the other fields have been read.
    return attempt<IItemInfoImpl>([&] {
      items::readRecord(*this, *record);
      // The reference is not opened: GetRecord may have taken it from an untrusted catalog.
      items::keepThumbnailReference(*this, view(record->thumbnail));
    });
  }
  HRESULT GetRecord(ItemInfoRecord* record) noexcept override {
    if (!record) return E_INVALIDARG;
    *record = {};
    return attempt<IItemInfoImpl>([&] {
      // Fills in the culture in the item itself, not just in the record. It has to come before
      // recordOf, which takes the item as const.
      items::completeCulture(*this);
      // S_FALSE tells the caller that the record is filled but its property lists are incomplete.
      // A property with the value "1,5" causes this, because of its comma. If anything here
      // throws, the record stays in the cleared state set above.
      const HRESULT result = items::canListAllProperties(*this) ? S_OK : S_FALSE;
      *record = items::recordOf(*this);
      return result;
    });
  }

  HRESULT LoadItemInformationFile(BSTR path) noexcept override {
    return attempt<IItemInfoImpl>([&] {
      // The reference comes from the document and is resolved in the next step, which needs the
      // path of the document as well.
      const std::u16string reference = readDocument(&IXMLStream::LoadFromFile, path);
      // The item already has the content of the document at this point. The result for the picture
      // becomes the result of the method, but does not undo what was read.
      return items::importThumbnailBeside(*this, nativePath(view(path)), reference);
    });
  }
  HRESULT SaveItemInformationFile(BSTR path) noexcept override {
    return attempt<IItemInfoImpl>([&] {
      const std::filesystem::path file = nativePath(view(path));
      // The picture is fetched into memory before anything is written, so an exception here leaves
      // the files on disk as they were.
      const std::string picture = items::thumbnailBytesOf(*this);
      // The description in the document prefers this text to the object's own name. Refreshing it
      // first keeps the name in step with the spatial reference that is saved. Without a spatial
      // reference the text stays as it is.
      if (spatialReference) spatialReferenceText = items::spatialReferenceNameOf(*this);
      // The folder has to exist before the document can be saved into it.
      items::createFolderOf(file);
      // The document comes first, so that a failed save leaves the old document with its old picture.
      check(items::fileDocumentOf(*this, picture.empty() ? u"" : items::kThumbnailFile)->SaveToFile(path));
      // Without a picture the document alone is a complete save. A picture file from an earlier
      // save is not removed here.
      if (picture.empty()) return S_OK;
      // By now the document is on disk and names the picture, so a failure to write the picture is
      // reported as S_FALSE, not as an error.
      return succeeded(guard([&] { items::writeThumbnailBeside(file, picture); })) ? S_OK : S_FALSE;
    });
  }
  HRESULT LoadItemInformationXml(BSTR text, VARIANT_BOOL keepReference) noexcept override {
    return attempt<IItemInfoImpl>([&] {
      const std::u16string reference = readDocument(&IXMLStream::LoadFromText, text);
      // Only VARIANT_TRUE, which is -1, keeps the reference unopened. Any other value, 1 included,
      // imports the picture, and the result of the import is returned after the text has been
      // read.
      if (keepReference != VARIANT_TRUE) return items::importThumbnail(*this, reference);
      items::keepThumbnailReference(*this, reference);
      return S_OK;
    });
  }
  HRESULT GetItemInformationXml(BSTR thumbnailPath, VARIANT_BOOL saveThumbnail, BSTR* text) noexcept override {
    // Runs before everything else, so that the caller's string is cleared even if a later step
    // fails.
    RETURN_IF_FAILED(clearOut(text));
    return attempt<IItemInfoImpl>([&] {
      // Any value but 0 counts as true here. The result is ignored because the text is what the
      // caller asked for, and it is produced even if the picture cannot be saved. The path then
      // goes into the text as the thumbnail reference; an empty one leaves the item's own URL
      // there.
      if (saveThumbnail) static_cast<void>(SaveThumbnail(thumbnailPath));
      check(items::textDocumentOf(*this, view(thumbnailPath))->get_Text(text));
    });
  }

  // readJson works on a copy and moves it back at the end, so JSON that fails to read leaves the
  // item unchanged.
  HRESULT ReadFromJSON(IJSONObject* json) noexcept override {
    return json ? attempt<IItemInfoImpl>([&] { items::readJson(*this, *json); }) : E_POINTER;
  }
  HRESULT WriteToJSON(IJSONObject** json) noexcept override {
    return produce<IItemInfoImpl>(json, [&] {
      // Both gaps are filled in the item before jsonOf, which takes it as const. JSON holds just
      // the name of the spatial reference, so without the next step an item whose text is empty
      // would lose even that.
      items::completeCulture(*this);
      if (spatialReferenceText.empty()) spatialReferenceText = items::spatialReferenceNameOf(*this);
      return items::jsonOf(*this);
    });
  }

  HRESULT LoadThumbnail(BSTR reference) noexcept override {
    return attempt<IItemInfoImpl>([&] { return items::importThumbnail(*this, view(reference)); });
  }
  HRESULT SaveThumbnail(BSTR path) noexcept override {
    return attempt<IItemInfoImpl>([&] { return items::exportThumbnail(*this, view(path)); });
  }

  HRESULT get_WorkspaceID(BSTR* value) noexcept override { return answer(value, workspaceId); }
  HRESULT put_WorkspaceID(BSTR value) noexcept override { return keepNonEmpty(workspaceId, value); }
  HRESULT get_IsContainer(VARIANT_BOOL* value) noexcept override { return answer(value, isContainer); }
  HRESULT put_IsContainer(VARIANT_BOOL value) noexcept override { return store(isContainer, value); }
  HRESULT get_TypeID(BSTR* value) noexcept override { return answer(value, typeId); }
  HRESULT put_TypeID(BSTR value) noexcept override { return keepNonEmpty(typeId, value); }
  HRESULT get_PhysicalPath(BSTR* value) noexcept override { return answer(value, physicalPath); }
  HRESULT put_PhysicalPath(BSTR value) noexcept override { return keepNonEmpty(physicalPath, value); }
  HRESULT get_BrowseDialogOnly(VARIANT_BOOL* value) noexcept override { return answer(value, browseDialogOnly); }
  HRESULT put_BrowseDialogOnly(VARIANT_BOOL value) noexcept override { return store(browseDialogOnly, value); }
  HRESULT get_Culture(BSTR* value) noexcept override {
    // Checked before the culture is completed, so a call with a null pointer does not change the
    // item.
    if (!value) return E_FAIL;
    // The first call on an item without a culture stores the user's. Later calls find it set, so a
    // change of the user's locale no longer affects this item.
    RETURN_IF_FAILED(guard([&] { items::completeCulture(*this); }));
    return answer(value, culture);
  }
  HRESULT put_Culture(BSTR value) noexcept override { return keepNonEmpty(culture, value); }
  HRESULT get_Size(int64_t* value) noexcept override { return answer(value, size); }
  HRESULT put_Size(int64_t value) noexcept override { return set(size, value); }
  HRESULT get_DataCreationTime(VARIANT* value) noexcept override { return answer(value, created); }
  HRESULT put_DataCreationTime(const VARIANT* value) noexcept override { return setTime(created, value); }

 private:
  // A null BSTR, which COM code often uses for an empty string, is refused. To clear a text, a
  // caller passes a BSTR of length zero.
  HRESULT setText(std::u16string& member, BSTR value) noexcept { return value ? set(member, value) : E_INVALIDARG; }
  HRESULT setTime(Variant& member, const VARIANT* value) noexcept {
    // An empty variant is refused too, so a time that has been set can be replaced but not removed
    // through the setters.
    if (!value || value->vt == VT_EMPTY) return E_INVALIDARG;
    RETURN_IF_FAILED(VariantCopy(&member, value));
    // VariantCopy writes straight into the member, so the change has to be flagged by hand. A
    // failed copy returns before this line.
    return store(dirty_, true);
  }
  // Null and zero length are treated alike, so the members set this way cannot be emptied through
  // their setters. The error is E_FAIL, unlike the E_INVALIDARG of setText.
  static HRESULT keepNonEmpty(std::u16string& member, BSTR value) noexcept {
    return view(value).empty() ? E_FAIL : keep(member, value);
  }

  // Returns the document's thumbnail reference.
  std::u16string readDocument(HRESULT (IXMLStream::*load)(BSTR) noexcept, BSTR source) {
    Ref<IXMLStream> document;
    check(create(CLSID_XMLStream, document));
    // The pointer to member picks LoadFromFile or LoadFromText, which have the same signature. A
    // source that cannot be loaded throws before the item is touched. Callers have to be inside
    // attempt, as this function is not noexcept.
    check((*document.*load)(source));
    return items::readDocument(*this, *document);
  }
};

}  // namespace vorn
