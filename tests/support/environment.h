#pragma once

#include <cstdlib>
#include <optional>
#include <string>

namespace vorn {

// Sets a variable of the process's environment for as long as this object exists.
class EnvironmentVariable {
 public:
  EnvironmentVariable(const char* name, const std::string& value) : name_(name) {
    if (const char* former = std::getenv(name)) former_ = former;
    setenv(name, value.c_str(), 1);
  }
  ~EnvironmentVariable() { former_ ? setenv(name_, former_->c_str(), 1) : unsetenv(name_); }
  EnvironmentVariable(const EnvironmentVariable&) = delete;
  EnvironmentVariable& operator=(const EnvironmentVariable&) = delete;

 private:
  const char* const name_;
  std::optional<std::string> former_;
};

}  // namespace vorn
