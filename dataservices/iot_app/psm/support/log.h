// Power saving's debug messages: the function's name, a colon and the text, 100 bytes at most.
#pragma once

#include <utility>

#define PSM_LOG(...) psm::log(__func__, __VA_ARGS__)

namespace psm {

[[gnu::format(printf, 2, 3)]] void log(const char* function, const char* format, ...);

// Logs the entry of the function that holds it, and how that ends.
class Call {
  public:
    explicit Call(const char* function = __builtin_FUNCTION()) : function_(function) {
        log(function_, "function entry");
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;
    ~Call() {
        if (function_ != nullptr) log(function_, "function return");
    }

    template <typename Result>
    Result ends(Result result) {
        log(std::exchange(function_, nullptr), "Exit with return value %d", int(result));
        return result;
    }

  private:
    const char* function_;
};

}  // namespace psm
