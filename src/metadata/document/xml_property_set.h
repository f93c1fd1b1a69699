// A metadata document. It consists of entries, one for each concern, which share a MetadataDocument:
//
//   DocumentPersistence   streams and XML serialization      persistence.cpp
//   DocumentProperties    IPropertySet                       properties.cpp
//   DocumentPaths         reading and editing by path        paths.cpp, creation.cpp, rendering.cpp
//   DocumentNodes         reading and editing by node        nodes.cpp
//   DocumentClone         IClone                             clone.cpp
#pragma once

#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/metadata.h>
#include <vorn/serialize.h>

#include "framework/xml_tree/xml_loading.h"
#include "metadata/document/metadata_document.h"
#include "metadata/document/typed_values.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Declared early because the entries name it as a template argument, while the class itself can
// only be defined after them, as it derives from all of them.
class XmlPropertySet;

// In the list, an entry stands for its first interface. A further interface is listed as Also<I, I>.
template <class Entry, class First, class... Others>
class DocumentEntry : public EntryOf<XmlPropertySet, Entry, First>, public Face<XmlPropertySet, Others>... {
 protected:
  // Returns another entry of the same object, or the XmlPropertySet itself.
  template <class Other>
  Other& entry() noexcept {
    // The first cast goes down to the entry, the second down to the whole object, and the return
    // converts up to the base asked for. Nothing is checked at run time: it holds because an entry
    // exists only as a base of XmlPropertySet. The class must be complete where this is
    // instantiated, so methods that use it are defined outside this header.
    return static_cast<XmlPropertySet&>(static_cast<Entry&>(*this));
  }
  // MetadataDocument is a base of the same object, so every entry gets the same document here and
  // sees the changes of the others at once.
  MetadataDocument& document() noexcept { return entry<MetadataDocument>(); }
};

// Keeps no state of its own: the tree and its modified mark belong to the shared document. Load
// and Deserialize replace that tree, so nodes taken from the old one no longer belong to this
// document.
class DocumentPersistence : public DocumentEntry<DocumentPersistence, IPersistStreamInit, IXMLSerialize> {
 public:
  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, CLSID_XmlPropertySet); }
  HRESULT IsDirty() noexcept override;
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override;
  // Answers the exact size of the current XML. It holds only until the next change to the
  // document.
  HRESULT GetSizeMax(uint64_t* size) noexcept override;
  HRESULT InitNew() noexcept override;
  HRESULT Serialize(IXMLSerializeData* data) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;
};

class DocumentProperties : public DocumentEntry<DocumentProperties, IPropertySet> {
 public:
  // Answers 1 whatever the document contains, so it does not tell how many values GetAllProperties
  // returns.
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, 1); }
  HRESULT GetProperty(BSTR name, VARIANT* values) noexcept override;
  HRESULT GetProperties(const VARIANT* names, VARIANT* values) noexcept override;
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) noexcept override;
  // Goes through DocumentPaths::SetPropertyX with the text type, so a change to the rules there
  // applies to this interface as well.
  HRESULT SetProperty(BSTR name, const VARIANT* value) noexcept override;
  HRESULT SetProperties(const VARIANT* names, const VARIANT* values) noexcept override;
  // Answers false without looking at the other set, even if that is this same object.
  HRESULT IsEqual(IPropertySet*, VARIANT_BOOL* equal) noexcept override { return answer(equal, false); }
  HRESULT RemoveProperty(BSTR name) noexcept override;

  // Decides what a child element contributes. For <a>x<b/></a>, Name gives the values "x" and "b"
  // for the node a, and Skip gives only "x".
  enum class ElementChildren { Name, Skip };
  // Stores two arrays, with a path and a value for each child of the nodes. Returns S_FALSE if there are no nodes.
  HRESULT GetNamesAndValues(const std::vector<XmlNode>& nodes, EmbeddedFiles files, ElementChildren elements,
                            VARIANT& names, VARIANT& values);
};

class DocumentPaths : public DocumentEntry<DocumentPaths, IXmlPropertySet2> {
 public:
  HRESULT CountX(BSTR path, int32_t* count) noexcept override;
  HRESULT GetXAttr(BSTR attribute, BSTR value, VARIANT_BOOL pathOnly, VARIANT* names,
                   VARIANT* values) noexcept override;
  // DocumentProperties::SetProperty ends up here too, with vornXmlAddOrReplace and without the
  // sync mark.
  HRESULT SetPropertyX(BSTR path, const VARIANT* value, int32_t type, int32_t mode,
                       VARIANT_BOOL markSync) noexcept override;
  HRESULT DeletePropertyX(BSTR path) noexcept override;
  HRESULT DeletePropertyXAttr(BSTR attribute, BSTR value, VARIANT_BOOL removeParent) noexcept override;
  HRESULT SimpleGetProperty(BSTR path, BSTR* text) noexcept override;
  // The file name is both input and output. If the root element is "html", in any case of letters,
  // the extension becomes htm, the caller's string is freed and a new one takes its place. It must
  // therefore be an allocated BSTR and not a literal.
  HRESULT TransformToHtml(BSTR styleSheet, BSTR prefix, VARIANT_BOOL narrow, BSTR* fileName) noexcept override;
  // Answers the flag kept in this class, whereas DocumentPersistence::IsDirty asks the tree. Code
  // that changes one of the two states must consider the other.
  HRESULT get_IsDirty(VARIANT_BOOL* isDirty) noexcept override { return answer(isDirty, isDirty_); }
  // DocumentNodes has a method of the same name with other parameters. A call on the whole object
  // would be ambiguous, so take the entry first.
  HRESULT SetAttribute(BSTR path, BSTR attribute, const VARIANT* value, int32_t mode) noexcept override;
  // Changes the document: each picture is replaced by an img element that links to its new file.
  // An empty base path yields temporary files; otherwise the files are numbered, so that
  // "page.htm" leads to names such as "page0.jpg".
  HRESULT SaveAttachments(BSTR basePath, VARIANT* paths) noexcept override;
  HRESULT InitExisting() noexcept override;
  HRESULT CreateDocument(BSTR rootName) noexcept override;
  HRESULT RemoveComments(BSTR path, BSTR* xml) noexcept override;
  HRESULT LoadFromText(BSTR xml) noexcept override;
  HRESULT DeleteAttributeMatch(BSTR path, BSTR attribute, BSTR value, VARIANT_BOOL removeParent) noexcept override;
  HRESULT GetAttributeValues(BSTR path, BSTR attribute, VARIANT* values) noexcept override;
  HRESULT put_SyncFlag(VARIANT_BOOL overwriteAll) noexcept override {
    // Only VARIANT_TRUE, which is -1, sets the flag. A caller that passes 1 stores false.
    return store(syncFlag_, overwriteAll == VARIANT_TRUE);
  }
  HRESULT get_SyncFlag(VARIANT_BOOL* overwriteAll) noexcept override { return answer(overwriteAll, syncFlag_); }

  // Not part of the interface, but public so that code outside this class can set the flag that
  // get_IsDirty answers.
  void setDirty(bool isDirty) noexcept { isDirty_ = isDirty; }

 private:
  bool isDirty_ = false;
  bool syncFlag_ = false;
};

// Callers hold nodes as IUnknown handles, which have to be turned back into an XmlNode before the
// tree can be used.
class DocumentNodes : public DocumentEntry<DocumentNodes, IXmlPropertySetImpl> {
 public:
  HRESULT CountNodes(IUnknown* context, BSTR path, int32_t* count) noexcept override;
  HRESULT GetNodeAt(IUnknown* context, BSTR path, int32_t index, IUnknown** node) noexcept override;
  HRESULT SelectSingleNode(IUnknown* context, BSTR expression, IUnknown** node) noexcept override;
  HRESULT get_Document(IUnknown** document) noexcept override;
  HRESULT GetNode(BSTR path, IUnknown** node) noexcept override;
  HRESULT GetNodeName(IUnknown* node, BSTR* name) noexcept override;
  HRESULT GetChildCount(IUnknown* node, int32_t* count) noexcept override;
  HRESULT GetChild(IUnknown* node, int32_t index, IUnknown** child) noexcept override;
  HRESULT GetChildByName(IUnknown* node, BSTR name, IUnknown** child) noexcept override;
  HRESULT GetParent(IUnknown* node, IUnknown** parent) noexcept override;
  HRESULT GetNodeValue(IUnknown* node, VARIANT* value) noexcept override;
  HRESULT GetNodeText(IUnknown* node, BSTR* text) noexcept override;
  HRESULT SetNodeValue(IUnknown* node, const VARIANT* value) noexcept override;
  HRESULT CreateChild(IUnknown* parent, BSTR name, int32_t index, IUnknown** child) noexcept override;
  HRESULT MoveChild(IUnknown* parent, int32_t from, int32_t to, IUnknown** moved) noexcept override;
  HRESULT MoveNode(IUnknown* node, int32_t offset, IUnknown** moved) noexcept override;
  HRESULT RemoveChild(IUnknown* parent, int32_t index) noexcept override;
  HRESULT RemoveNode(IUnknown* node) noexcept override;
  HRESULT RemoveAllChildren(IUnknown* node) noexcept override;
  HRESULT GetAttribute(IUnknown* node, BSTR name, VARIANT* value) noexcept override;
  HRESULT GetAttributeText(IUnknown* node, BSTR name, BSTR* text) noexcept override;
  HRESULT SetAttribute(IUnknown* node, BSTR name, const VARIANT* value) noexcept override;
  HRESULT RemoveAttribute(IUnknown* node, BSTR name) noexcept override;
  HRESULT GetPropertyType(IUnknown* node, int32_t* type) noexcept override;
  HRESULT SetPropertyType(IUnknown* node, int32_t type) noexcept override;
  HRESULT SimpleGetAttribute(BSTR path, BSTR name, BSTR* text) noexcept override;
  HRESULT AddProcessingInstruction(BSTR target, BSTR data) noexcept override;
  HRESULT IndexOfChild(IUnknown* parent, IUnknown* child, int32_t* index) noexcept override;
  HRESULT IndexInParent(IUnknown* node, int32_t* index) noexcept override;
  HRESULT GetChildByAttribute(IUnknown* parent, BSTR attribute, BSTR value, IUnknown** child) noexcept override;
  HRESULT FindChildByAttribute(IUnknown* parent, BSTR attribute, BSTR value, int32_t* index) noexcept override;
  HRESULT FindChildByName(IUnknown* parent, BSTR name, int32_t* index) noexcept override;
  HRESULT GetRootNode(IUnknown** root) noexcept override;
  HRESULT InsertBefore(IUnknown* newChild, IUnknown* parent, IUnknown* reference,
                       IUnknown** inserted) noexcept override;
  HRESULT get_RootName(BSTR* name) noexcept override;
  // The reserved values can only be read through the interface. They are set by setReserved, which
  // callers of the interface cannot reach.
  HRESULT get_ReservedFlag(VARIANT_BOOL* reserved) noexcept override { return answer(reserved, reservedFlag_); }
  HRESULT get_ReservedText(BSTR* reserved) noexcept override { return answer(reserved, reservedText_.view()); }
  // The matching getter is get_IsDirty in DocumentPaths, which is also where the flag is kept.
  HRESULT put_IsDirty(VARIANT_BOOL isDirty) noexcept override;

  // The text is taken by value and moved. A copy, which could fail, is thus made by the caller
  // before this noexcept function starts.
  void setReserved(bool flag, BString text) noexcept {
    reservedFlag_ = flag;
    reservedText_ = std::move(text);
  }

 private:
  // May throw, unlike the interface methods. These are noexcept, so they must call it inside a
  // guard such as attempt, or the exception ends the process.
  XmlNode contextOf(IUnknown* handle);

  // Only copies carry these along.
  bool reservedFlag_ = false;
  BString reservedText_;
};

class DocumentClone : public DocumentEntry<DocumentClone, IClone> {
 public:
  HRESULT Clone(IClone** clone) noexcept override;
  HRESULT Assign(IClone* source) noexcept override;
  // Refuses the question with E_NOTIMPL, whereas the method of the same name in DocumentProperties
  // succeeds and answers false.
  HRESULT IsEqual(IClone*, VARIANT_BOOL* equal) noexcept override { return refuse<IClone>(equal, E_NOTIMPL); }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override;
};

// Joins the entries into one object. An interface that others derive from, such as IPersist, is
// reached through the derived one, here IPersistStreamInit. MetadataDocument stands apart from the
// list because it is shared state and not an interface. A new entry must be added to this list, or
// the casts in DocumentEntry::entry do not compile for it.
class XmlPropertySet final : public Implements<XmlPropertySet, DocumentPersistence, Also<IPersist, IPersistStreamInit>,
                                               Also<IPersistStream, IPersistStreamInit>, DocumentProperties,
                                               Also<IXmlPropertySet, IXmlPropertySet2>, DocumentPaths, DocumentClone,
                                               DocumentNodes, Also<IXMLSerialize, IXMLSerialize>>,
                             public MetadataDocument {
 public:
  // DocumentPersistence::Serialize writes xmlType as the type name, so changing it changes the
  // stored form and not only a label.
  static constexpr ClassInfo about{.clsid = CLSID_XmlPropertySet,
                                   .name = u"XmlPropertySet",
                                   .errorSource = u"\"vorn.XmlPropertySet\"",
                                   .helpFile = u"\"Quellorbin.hlp\"",
                                   .xmlType = u"XmlPropertySet"};

  // Like attempt, for code that parses XML. A syntax error is described with its position.
  template <class I, class Action>
  HRESULT attemptParsing(Action&& action) noexcept {
    // The outer attempt deals with all other exceptions, including one thrown while describe
    // builds its message. The inner try turns only a syntax error into a result.
    return attempt<I>([&] {
      try {
        action();
        return S_OK;
      } catch (const XmlSyntaxError& error) {
        return describe(error);
      }
    });
  }

 private:
  HRESULT describe(const XmlSyntaxError& error);
};

// Moves the values into a new array of VARIANT.
Variant arrayOfValues(std::vector<Variant> values);

}  // namespace vorn
