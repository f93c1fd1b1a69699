// Plain records with which hosts describe the items of a workspace to each other. The library neither creates nor reads
// them, and their owner decides what the strings, numbers and GUIDs mean.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Strings that were never set, and objects that are not set, read as null with S_OK.
struct IWorkspaceItem : IUnknown {
  static constexpr Guid iid{"EE94AB1C-C9BC-4BC5-8E6F-954577EB916E"};
  virtual HRESULT get_ID(Guid* id) noexcept = 0;
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT get_Object(IUnknown** object) noexcept = 0;
  virtual HRESULT putref_Object(IUnknown* object) noexcept = 0;
  virtual HRESULT get_Text3(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text3(BSTR text) noexcept = 0;
  virtual HRESULT get_Number2(int32_t* number) noexcept = 0;
  virtual HRESULT put_Number2(int32_t number) noexcept = 0;
  virtual HRESULT get_Text4(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text4(BSTR text) noexcept = 0;
  virtual HRESULT get_Number1(int32_t* number) noexcept = 0;
  virtual HRESULT get_Visible(VARIANT_BOOL* visible) noexcept = 0;
  virtual HRESULT put_Visible(VARIANT_BOOL visible) noexcept = 0;  // error::ItemVisibilityFixed once the id is set
};
struct IWorkspaceItemImpl : IUnknown {
  static constexpr Guid iid{"62C09B77-D213-439F-BE77-093F0299D2A7"};
  virtual HRESULT put_ID(const Guid& id) noexcept = 0;
  virtual HRESULT put_Number1(int32_t number) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
};

struct IWorkspaceItemRelationship : IUnknown {
  static constexpr Guid iid{"5E41A8FD-8994-4539-B44C-BF8F8903ED60"};
  virtual HRESULT get_ID(Guid* id) noexcept = 0;
  virtual HRESULT get_Guid1(Guid* guid) noexcept = 0;
  virtual HRESULT put_Guid1(const Guid& guid) noexcept = 0;
  virtual HRESULT get_Guid2(Guid* guid) noexcept = 0;
  virtual HRESULT put_Guid2(const Guid& guid) noexcept = 0;
  virtual HRESULT get_Number(int32_t* number) noexcept = 0;
  virtual HRESULT put_Number(int32_t number) noexcept = 0;
  virtual HRESULT get_Object(IUnknown** object) noexcept = 0;
  virtual HRESULT putref_Object(IUnknown* object) noexcept = 0;
  virtual HRESULT get_Visible(VARIANT_BOOL* visible) noexcept = 0;
  virtual HRESULT put_Visible(VARIANT_BOOL visible) noexcept = 0;  // error::ItemVisibilityFixed once the id is set
};
struct IWorkspaceItemRelationshipImpl : IUnknown {
  static constexpr Guid iid{"62C09B77-D213-439F-BE77-093F0299D2A8"};
  virtual HRESULT put_ID(const Guid& id) noexcept = 0;
};

struct IEnumWorkspaceItem : IUnknown {
  static constexpr Guid iid{"4EEEEDE3-36C0-4C70-A2F2-9A569620AAC9"};
  virtual HRESULT Next(IWorkspaceItem** item) noexcept = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumWorkspaceItemImpl : IUnknown {
  static constexpr Guid iid{"DA250A18-BDAA-4D54-8F30-ADE5FA0472E9"};
  virtual HRESULT Add(IWorkspaceItem* item) noexcept = 0;
};

}  // namespace vorn
