// Properties that a class only stores, as a table. One row declares the member and the methods that read and write it:
//
//   class ReplicaDataset final : public Implements<ReplicaDataset, IReplicaDataset2, IReplicaDatasetEdit, ...> {
//    public:
//     //            type     name         member       initially
//     VORN_PROPERTY(int32_t, DatasetID,   datasetId_,  -1)  // get_DatasetID and put_DatasetID
//     VORN_READABLE(int32_t, Value8,      value8_,     0)   // get_Value8
//     VORN_WRITABLE(BString, Text,        text_,       {})  // put_Text
//     VORN_OBJECT(IUnknown,  ObjectValue, object_)          // get_ObjectValue and putref_ObjectValue
//
// The two methods may belong to different interfaces of the class. A setter that does more than store its value is
// written out, beside a VORN_READABLE row. A type is a number, an enum, Guid, BString, Variant or Ref.
//
// copyProperties fills members from the getters of another object.
#pragma once

#include <functional>
#include <initializer_list>
#include <type_traits>

#include "platform/answer.h"

namespace vorn::members {

template <class T>
struct Parameters {
  using In = T;
  using Out = T*;
};
template <>
struct Parameters<BString> : Parameters<BSTR> {};
template <>
struct Parameters<Guid> {
  using In = const Guid&;
  using Out = Guid*;
};
template <>
struct Parameters<Variant> {
  using In = const VARIANT*;
  using Out = VARIANT*;
};
template <class I>
struct Parameters<Ref<I>> : Parameters<I*> {};

// The parameter of a setter, and of a getter, for a member of type T.
template <class T>
using In = typename Parameters<T>::In;
template <class T>
using Out = typename Parameters<T>::Out;

template <class T>
HRESULT set(T& member, In<T> value) noexcept {
  if constexpr (std::is_same_v<T, BString>) {
    return keep(member, value);
  } else if constexpr (std::is_same_v<T, Variant>) {
    if (!value) return E_POINTER;
    Variant copy;
    RETURN_IF_FAILED(VariantCopy(&copy, value));
    member = std::move(copy);
    return S_OK;
  } else {
    return store(member, value);
  }
}

// A row for copyProperties: a getter of the source, and the member that takes its value.
template <class I, class Self>
class Copied {
 public:
  template <class Source, class Value, class Holder, class Member>
  Copied(HRESULT (Source::*getter)(Value*) noexcept, Member Holder::*member)
      : copy_([getter, member](I& source, Self& self) { self.*member = ask(source, getter); }) {}

  void operator()(I& source, Self& self) const { copy_(source, self); }

 private:
  std::function<void(I&, Self&)> copy_;
};

// Copies the properties that the source reports. A member keeps its value if its getter fails, and all of them do if
// the source does not implement I. Throws if memory ran out.
//
//   copyProperties<IReplica>(*this, source, {{&IReplica::get_Name, &Replica::name_}, ...});
template <class I, class Self>
void copyProperties(Self& self, IUnknown* source, std::initializer_list<std::type_identity_t<Copied<I, Self>>> rows) {
  const Ref<I> given = query<I>(source);
  if (!given) return;
  for (const auto& copy : rows) tolerate(guard([&] { copy(*given, self); }));
}

}  // namespace vorn::members

// After each row, the class continues in its public section.
#define VORN_READABLE(type, name, member, initially) \
 private:                                            \
  type member = initially;                           \
                                                     \
 public:                                             \
  HRESULT get_##name(::vorn::members::Out<type> value) noexcept override { return ::vorn::answer(value, member); }
#define VORN_WRITABLE(type, name, member, initially) \
 private:                                            \
  type member = initially;                           \
                                                     \
 public:                                             \
  HRESULT put_##name(::vorn::members::In<type> value) noexcept override { return ::vorn::members::set(member, value); }
#define VORN_PROPERTY(type, name, member, initially) \
  VORN_READABLE(type, name, member, initially)       \
  HRESULT put_##name(::vorn::members::In<type> value) noexcept override { return ::vorn::members::set(member, value); }
#define VORN_OBJECT(interface, name, member)                   \
  VORN_READABLE(::vorn::Ref<interface>, name, member, nullptr) \
  HRESULT putref_##name(interface* value) noexcept override { return ::vorn::store(member, value); }
