// Vtable slots are part of the binary interface. tests/host calls some of them; this file checks the
// remaining general-purpose interfaces.
#include "support/slots.h"

#include <gtest/gtest.h>

#include <vorn/collection_classes.h>
#include <vorn/collections.h>
#include <vorn/contingent_values.h>
#include <vorn/error_manager.h>
#include <vorn/error_records.h>
#include <vorn/events.h>
#include <vorn/progress.h>
#include <vorn/serialize.h>

#include "framework/collections/enumerators.h"

namespace vorn {

// Checks that the members occupy consecutive vtable slots, the first of them at the given slot.
// For example, expectFrom(3, CreateInstance, LockServer) expects slots 3 and 4. Members must be
// listed in vtable order.
template <class... Members>
static void expectFrom(size_t slot, Members... members) {
  // The lambda is generic because each member pointer has its own type, and it captures slot by
  // reference so that the count carries on. The comma fold below runs from left to right, which
  // keeps members and slots in step. A failure message identifies the member by its pointer type.
  const auto expectNext = [&](auto member) { EXPECT_EQ(slotOf(member), slot++) << typeid(member).name(); };
  (expectNext(members), ...);
}

// Callers compiled earlier call by slot number, so inserting, removing or reordering a virtual
// method would make them call a different one. A failure here means the interface has changed for
// them, even if everything still compiles.
TEST(ModuleSlotsTest, MethodsKeepTheirVtableSlots) {
  // These three fill slots 0 to 2 of every COM interface, which is why the first method after them
  // is at slot 3 below.
  expectFrom(0, &IUnknown::QueryInterface, &IUnknown::AddRef, &IUnknown::Release);
  expectFrom(3, &IClassFactory::CreateInstance, &IClassFactory::LockServer);
  expectFrom(3, &ISingleton::ReleaseIfUnused);
  expectFrom(3, &IVORNInternalUnknown::GetClassName, &IVORNInternalUnknown::Destroy, &IVORNInternalUnknown::GetClassID,
             &IVORNInternalUnknown::FinalRelease);
  expectFrom(3, &IClassID::GetCLSID, &IClassID::GetProgID);
  expectFrom(3, &IClone::Clone, &IClone::Assign, &IClone::IsEqual, &IClone::IsIdentical);
  expectFrom(3, &IStream::Read, &IStream::Write, &IStream::Seek, &IStream::SetSize, &IStream::CopyTo, &IStream::Commit,
             &IStream::Revert, &IStream::LockRegion, &IStream::UnlockRegion, &IStream::Stat, &IStream::Clone);
  // GetClassID is inherited from IPersist and takes slot 3, so this interface's own methods start
  // at 4.
  expectFrom(3, &IPersistStreamInit::GetClassID, &IPersistStreamInit::IsDirty, &IPersistStreamInit::Load,
             &IPersistStreamInit::Save, &IPersistStreamInit::GetSizeMax, &IPersistStreamInit::InitNew);
  expectFrom(3, &IErrorInfo::GetGUID, &IErrorInfo::GetSource, &IErrorInfo::GetDescription, &IErrorInfo::GetHelpFile,
             &IErrorInfo::GetHelpContext);
  expectFrom(3, &ICreateErrorInfo::SetGUID, &ICreateErrorInfo::SetSource, &ICreateErrorInfo::SetDescription,
             &ICreateErrorInfo::SetHelpFile, &ICreateErrorInfo::SetHelpContext);
  expectFrom(3, &IErrorRecords::AddErrorRecord, &IErrorRecords::GetBasicErrorInfo, &IErrorRecords::GetCustomErrorObject,
             &IErrorRecords::GetErrorInfo, &IErrorRecords::GetErrorParameters, &IErrorRecords::GetRecordCount);
  expectFrom(3, &IErrorLookup::GetErrorDescription, &IErrorLookup::GetHelpInfo, &IErrorLookup::ReleaseErrors);
  expectFrom(3, &IDuzIzidudodErrorRecords::get_ErrorCount, &IDuzIzidudodErrorRecords::get_ErrorDescription);
  expectFrom(3, &IDuzIzidudodErrorRecordsImpl::AddRecord, &IDuzIzidudodErrorRecordsImpl::AddRecordEx);
  expectFrom(3, &IXMLSerialize::Serialize, &IXMLSerialize::Deserialize);
  expectFrom(3, &IJSONArraySerialize::ToJSON, &IJSONArraySerialize::FromJSON);
  expectFrom(3, &IDocumentVersionSupport::IsSupportedAtVersion, &IDocumentVersionSupport::ConvertToSupportedObject);
  expectFrom(3, &IXMLObjectArrayImpl::get_Count, &IXMLObjectArrayImpl::get_Object, &IXMLObjectArrayImpl::RemoveObject);
  expectFrom(3, &IEnumBSTR::Next, &IEnumBSTR::Reset);
  expectFrom(3, &IEnumIndex::Next, &IEnumIndex::Reset);
  // Reset comes before Next here, the reverse of the two enumerators above, and must stay so.
  expectFrom(3, &IEnumFieldGroup::Reset, &IEnumFieldGroup::Next);
  // The standard enumerator order, with Skip between Next and Reset. The library's own short
  // enumerators have no such slot.
  expectFrom(3, &IEnumVARIANT::Next, &IEnumVARIANT::Skip, &IEnumVARIANT::Reset, &IEnumVARIANT::Clone);
  expectFrom(3, &IEnumVariantSimple::NextSimple, &IEnumVariantSimple::Reset);
  expectFrom(3, &IConnectionPointContainer::EnumConnectionPoints, &IConnectionPointContainer::FindConnectionPoint);
  expectFrom(3, &IConnectionPoint::GetConnectionInterface, &IConnectionPoint::GetConnectionPointContainer,
             &IConnectionPoint::Advise, &IConnectionPoint::Unadvise, &IConnectionPoint::EnumConnections);
  expectFrom(3, &IEnumConnections::Next, &IEnumConnections::Skip, &IEnumConnections::Reset, &IEnumConnections::Clone);
  expectFrom(3, &IEnumConnectionPoints::Next, &IEnumConnectionPoints::Skip, &IEnumConnectionPoints::Reset,
             &IEnumConnectionPoints::Clone);
  expectFrom(3, &IConnectionHelper::Connect, &IConnectionHelper::Disconnect, &IConnectionHelper::get_Sink,
             &IConnectionHelper::Clear);
  // Only slot 9 is checked, but a method added or removed anywhere before it would shift it as
  // well.
  expectFrom(9, &ITrackCancel::Continue);
  expectFrom(7, &IUID::get_Value, &IUID::put_Value, &IUID::Generate);
  // Generate is at slot 9, so two slots lie between it and Compare and a single run could not
  // cover both.
  expectFrom(12, &IUID::Compare);
}

}  // namespace vorn
