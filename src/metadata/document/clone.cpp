#include "framework/text/utf8.h"
#include "metadata/document/xml_property_set.h"

namespace vorn {
namespace {

// Gives `target` a tree, and everything else that `source` holds.
void takeOver(XmlPropertySet& target, std::shared_ptr<XmlTree> tree, IUnknown* source) {
  const auto paths = query<IXmlPropertySet2>(source);
  const auto nodes = query<IXmlPropertySetImpl>(source);
  if (!paths || !nodes) throw Failure(E_NOINTERFACE);
  const bool isDirty = ask(*paths, &IXmlPropertySet2::get_IsDirty);
  const VARIANT_BOOL syncFlag = ask(*paths, &IXmlPropertySet2::get_SyncFlag);
  const bool reservedFlag = ask(*nodes, &IXmlPropertySetImpl::get_ReservedFlag);
  BString reservedText = ask(*nodes, &IXmlPropertySetImpl::get_ReservedText);
  target.adopt(std::move(tree), toUtf8(ask(*nodes, &IXmlPropertySetImpl::get_RootName).view()));
  target.setReserved(reservedFlag, std::move(reservedText));
  target.setDirty(isDirty);
  target.put_SyncFlag(syncFlag);
}

}  // namespace

HRESULT DocumentClone::Clone(IClone** clone) noexcept {
  return produce<IClone>(clone, [&] {
    const auto copy = make<XmlPropertySet, XmlPropertySet>();
    takeOver(*copy, document().tree().copy(), this);
    return Ref<IClone>(copy);
  });
}

HRESULT DocumentClone::Assign(IClone* source) noexcept {
  return attempt<IClone>([&] {
    if (!query<IXmlPropertySet2>(source) || !query<IXmlPropertySetImpl>(source))
      throw Failure(E_FAIL, u"The source is not a metadata document.");
    const Ref<IClone> copy = ask(*source, &IClone::Clone);
    const auto nodes = query<IXmlPropertySetImpl>(copy);
    const Ref<IUnknown> handle = nodes ? ask(*nodes, &IXmlPropertySetImpl::get_Document) : nullptr;
    const XmlNode top = XmlNode::ofHandle(handle.get());
    if (!top) throw Failure(E_NOINTERFACE);
    takeOver(entry<XmlPropertySet>(), top.tree().shared_from_this(), copy.get());
  });
}

HRESULT DocumentClone::IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept {
  RETURN_IF_FAILED(answer(identical, other == this));
  return *identical ? S_OK : S_FALSE;
}

}  // namespace vorn
