// Combines lambdas into one overloaded function, as for std::visit.
#pragma once

namespace vorn {

template <class... Cases>
struct Overloaded : Cases... {
  using Cases::operator()...;
};
template <class... Cases>
Overloaded(Cases...) -> Overloaded<Cases...>;

}  // namespace vorn
