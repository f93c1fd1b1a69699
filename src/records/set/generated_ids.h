// Keeps a server's table from generating ObjectIDs and GlobalIDs for a scope. Methods throw on a failure.
#pragma once

#include <utility>

#include <vorn/bulk_load.h>
#include <vorn/tables.h>

#include "platform/or_throw.h"

namespace vorn {

class SuspendedIdGeneration {
 public:
  explicit SuspendedIdGeneration(ITable& table) : SuspendedIdGeneration() {  // delegates, so a failure destructs
    objectIdField_ = ask(table, &ITable::get_OIDFieldName);
    if (!objectIdField_.empty()) {
      const auto generation = queryOrThrow<IObjectIdGeneration>(&table);
      check(generation->SuspendObjectIds(objectIdField_));
      objectIds_ = generation;
    }
    const auto described = query<IGlobalIDClass>(&table);
    if (!described || !ask(*described, &IGlobalIDClass::get_HasGlobalID)) return;
    globalIdField_ = ask(*described, &IGlobalIDClass::get_GlobalIDFieldName);
    const auto generation = queryOrThrow<IGlobalIdGeneration>(&table);
    check(generation->SuspendGlobalIds(globalIdField_));
    globalIds_ = generation;
  }
  ~SuspendedIdGeneration() {
    static_cast<void>(guard([&] { resume(); }));
  }
  SuspendedIdGeneration(const SuspendedIdGeneration&) = delete;
  SuspendedIdGeneration& operator=(const SuspendedIdGeneration&) = delete;

  void resume() {
    if (objectIds_) check(std::exchange(objectIds_, nullptr)->ResumeObjectIds(objectIdField_, BString(u"")));
    if (globalIds_) check(std::exchange(globalIds_, nullptr)->ResumeGlobalIds(globalIdField_));
  }

 private:
  SuspendedIdGeneration() = default;

  // Each is null unless that kind of id is suspended.
  Ref<IObjectIdGeneration> objectIds_;
  Ref<IGlobalIdGeneration> globalIds_;
  BString objectIdField_, globalIdField_;
};

}  // namespace vorn
