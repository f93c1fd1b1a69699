// The objects that a factory has made and that are still alive, so that it can return one of them again.
#pragma once

#include <variant>
#include <vector>

#include <vorn/ref.h>

namespace vorn {

// The list is non-owning. Each object must own its factory, and must be removed in its FinalRelease. The factory
// may attach a Note to each object.
template <class I, class Note = std::monostate>
class OpenObjects {
 public:
  void add(I* object, Note note = {}) { entries_.push_back({object, std::move(note)}); }
  // Returns false if the object is not registered.
  bool remove(const I* object) noexcept {
    return std::erase_if(entries_, [&](const Entry& entry) { return entry.object == object; }) != 0;
  }

  // Returns the objects for which `matches(object, note)` is true, oldest first. `matches` may call other objects.
  template <class Predicate>
  std::vector<Ref<I>> findAll(Predicate&& matches) const {
    std::vector<std::pair<Ref<I>, Note>> alive;
    for (const Entry& entry : entries_) alive.emplace_back(entry.object, entry.note);
    std::vector<Ref<I>> found;
    for (const auto& [object, note] : alive)
      if (matches(*object, note)) found.push_back(object);
    return found;
  }

 private:
  struct Entry {
    I* object;
    Note note;
  };
  std::vector<Entry> entries_;
};

}  // namespace vorn
