// List entries that implement what cursors have in common. A class lists the ones that it needs and
// overrides the methods in which it differs.
//
//   ReadingCursor    ICursor for a class that supplies its fields and its next row
//   InsertingCursor  ICursor for a class that supplies its fields and InsertRow
//   FeatureCursor    IFeatureCursor, forwarded to the class's ICursor
//   CursorState      ICursorImpl, through which a table invalidates its open cursors
#pragma once

#include <vorn/errors.h>
#include <vorn/tables.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// The results in which cursor classes differ. A class that departs from the defaults declares a public
//
//   static constexpr CursorResults cursorResults{.unsupported = E_FAIL, .describesErrors = false};
struct CursorResults {
  HRESULT unsupported = error::CursorOperationNotSupported;  // of a method that the cursor does not offer
  HRESULT flush = S_FALSE;                                   // of Flush; a failure code refuses it
  bool describesErrors = true;                               // false: bare codes, without error information
};

namespace cursors {

template <class Self>
constexpr CursorResults resultsOf() noexcept {
  if constexpr (requires { Self::cursorResults; })
    return Self::cursorResults;
  else
    return {};
}

// Returns the result, and sets error information if it is a failure and the class describes its errors.
template <class Self>
HRESULT report(HRESULT result) noexcept {
  return failed(result) && resultsOf<Self>().describesErrors ? refuse<ICursor>(result) : result;
}
template <class Self>
HRESULT unsupported() noexcept {
  return report<Self>(resultsOf<Self>().unsupported);
}

// The methods that ReadingCursor and InsertingCursor share.
template <class Self>
class CommonMethods : public Face<Self, ICursor> {
 public:
  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    IFields* const own = static_cast<Self&>(*this).fields();
    return own ? own->FindField(name, index) : report<Self>(E_FAIL);
  }
  HRESULT get_Fields(IFields** fields) noexcept override {
    RETURN_IF_FAILED(answer(fields, static_cast<Self&>(*this).fields()));
    return *fields ? S_OK : report<Self>(E_FAIL);
  }
  HRESULT UpdateRow(IRow*) noexcept override { return unsupported<Self>(); }
  HRESULT DeleteRow() noexcept override { return unsupported<Self>(); }
  HRESULT Flush() noexcept override { return report<Self>(resultsOf<Self>().flush); }
};

}  // namespace cursors

// A read-only ICursor. An update cursor also overrides UpdateRow and DeleteRow.
//
//   class ThingCursor final : public Implements<ThingCursor, ReadingCursor> {
//    public:
//     IFields* fields() const noexcept;  // non-owning; null makes FindField and get_Fields return E_FAIL
//     Ref<IRow> nextRow();               // null at the end, also when called again; throws on a failure
struct ReadingCursor {
  using Interface = ICursor;
  template <class Self>
  struct Body : cursors::CommonMethods<Self> {
    HRESULT NextRow(IRow** row) noexcept override {
      RETURN_IF_FAILED(clearOut(row));
      const auto fetch = [&] {
        *row = static_cast<Self&>(*this).nextRow().detach();
        return *row ? S_OK : S_FALSE;
      };
      if constexpr (cursors::resultsOf<Self>().describesErrors)
        return attempt<ICursor>(fetch);
      else
        return guard(fetch);
    }
    HRESULT InsertRow(IRowBuffer*, VARIANT*) noexcept override { return cursors::unsupported<Self>(); }
  };
};

// An ICursor that only inserts. A cursor that buffers rows also overrides Flush.
//
//   class ThingLoader final : public Implements<ThingLoader, InsertingCursor> {
//    public:
//     IFields* fields() const noexcept;  // as for ReadingCursor
//     HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override;
struct InsertingCursor {
  using Interface = ICursor;
  template <class Self>
  struct Body : cursors::CommonMethods<Self> {
    HRESULT NextRow(IRow** row) noexcept override {
      RETURN_IF_FAILED(clearOut(row));
      return cursors::unsupported<Self>();
    }
  };
};

// IFeatureCursor, forwarded to the class's ICursor. Under When, it is offered only if the rows are features.
//
//   class ThingCursor final : public Implements<ThingCursor, ReadingCursor, When<FeatureCursor>> {
//    public:
//     explicit ThingCursor(ITable* table) { offerFeaturesOf(table); }
struct FeatureCursor {
  using Interface = IFeatureCursor;
  template <class Self>
  class Body : public Face<Self, IFeatureCursor> {
   public:
    bool offers(const IFeatureCursor*) const noexcept { return offersFeatures_; }

    HRESULT FindField(BSTR name, int32_t* index) noexcept override { return cursor().FindField(name, index); }
    HRESULT get_Fields(IFields** fields) noexcept override { return cursor().get_Fields(fields); }
    // Returns the result of NextRow, even if the row is not a feature.
    HRESULT NextFeature(IFeature** feature) noexcept override {
      RETURN_IF_FAILED(clearOut(feature));
      Ref<IRow> row;
      const HRESULT result = self().NextRow(row.out());
      if (succeeded(result) && row) *feature = query<IFeature>(row).detach();
      return result;
    }
    HRESULT UpdateFeature(IFeature* feature) noexcept override { return self().UpdateRow(query<IRow>(feature).get()); }
    HRESULT DeleteFeature() noexcept override { return self().DeleteRow(); }
    HRESULT InsertFeature(IFeatureBuffer* buffer, VARIANT* oid) noexcept override {
      return self().InsertRow(query<IRowBuffer>(buffer).get(), oid);
    }
    HRESULT Flush() noexcept override { return cursor().Flush(); }

   protected:
    void offerFeatures(bool offer) noexcept { offersFeatures_ = offer; }
    // Offers the interface if the table is a feature class.
    void offerFeaturesOf(ITable* table) noexcept { offerFeatures(query<IFeatureClass>(table) != nullptr); }

   private:
    Self& self() noexcept { return static_cast<Self&>(*this); }
    ICursor& cursor() noexcept { return self(); }  // for the method names that both interfaces have

    bool offersFeatures_ = false;
  };
};

// ICursorImpl. It keeps the first nonzero state that is set. An insert cursor overrides the two inserts.
//
//   class ThingCursor final : public Implements<ThingCursor, ReadingCursor, CursorState> {
//    public:
//     HRESULT DeleteRow() noexcept override {
//       if (isInvalidated()) return refuse<ICursor>(error::CursorInvalidated);
struct CursorState {
  using Interface = ICursorImpl;
  template <class Self>
  class Body : public Face<Self, ICursorImpl> {
   public:
    HRESULT InsertRowWithIDs(IRowBuffer*) noexcept override { return cursors::unsupported<Self>(); }
    HRESULT InsertRowWithGlobalID(IRowBuffer*, VARIANT*) noexcept override { return cursors::unsupported<Self>(); }
    HRESULT StartListener() noexcept override { return S_OK; }
    HRESULT SetState(uint32_t state) noexcept override {
      if (state_ != kValid) return S_FALSE;
      state_ = state;
      return S_OK;
    }

   protected:
    bool isInvalidated() const noexcept { return state_ == kInvalidated; }
    void resetState() noexcept { state_ = kValid; }

   private:
    static constexpr uint32_t kValid = 0, kInvalidated = 1;
    uint32_t state_ = kValid;
  };
};

}  // namespace vorn
