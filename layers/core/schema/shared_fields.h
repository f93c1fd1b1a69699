// A collection of fields that a table shares with its rows, its cursors and its clients.
#pragma once

#include <vorn/ref.h>
#include <vorn/schema.h>

namespace vorn {

// Implemented by CLSID_Fields.
struct IFieldsImpl : IUnknown {
  static constexpr Guid iid{"76AF1070-7127-4153-BCDD-5F81D6BF5807"};
  // From now on, nothing can change the list of fields, or their names and types: whoever holds rows of the table finds
  // its fields by them. Copies of the collection and of the fields can be changed.
  virtual HRESULT FixFields() noexcept = 0;
};

// These functions throw on a failure.

// Calls FixFields and returns the collection.
Ref<IFields> withFixedList(Ref<IFields> fields);
// Whether the fields of `earlier` still have their positions, names and types in `now`, which may have further ones.
bool areKept(IFields& earlier, IFields& now);
// Returns the index of the field with the name and type of this one, or -1.
int32_t indexOfSameField(IFields& fields, IField& field);

// Makes an ObjectID or GlobalID field an ordinary integer or GUID field, which clients can set, and set to null. A
// result shows the ids of other tables in such fields: its copies must not generate ids for them. Other fields stay as
// they are.
void showForeignId(IFieldEdit& field);

}  // namespace vorn
