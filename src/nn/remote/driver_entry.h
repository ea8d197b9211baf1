// One function of a vendor's library, looked up at run time and called like the
// function itself. Where the library lacks it, nothing is called, and the result is
// -1, null or none.
#pragma once

#include <type_traits>

template <typename Signature>
class driver_entry;

template <typename Result, typename... Parameters>
class driver_entry<Result(Parameters...)> {
 public:
  // `address` as dlsym gives it, null when the library lacks the function.
  void set(void* address) { function_ = reinterpret_cast<Result (*)(Parameters...)>(address); }
  explicit operator bool() const { return function_ != nullptr; }

  Result operator()(Parameters... parameters) const {
    if (function_) return function_(parameters...);
    if constexpr (std::is_same_v<Result, int>) {
      return -1;
    } else {
      return Result();
    }
  }

 private:
  Result (*function_)(Parameters...) = nullptr;
};
