// The handles of one kind that modules hold. A module can name only its own, and what it still
// holds at its end is given back, over all kinds the newest first.
//
//     constexpr dxi::Owned kFiles{[](std::uint32_t file) { dxi_FS_Close(file); }};
//
// A kind of which there are few has its own places:
//
//     constexpr dxi::Owned kFiles{close, {.most = 48, .of_all = 96, .for_newcomers = 8}};
//
// Rows do the bookkeeping (`opens`, `own` and `closes` in block.h); the calls are for what rows
// cannot say. A handle may be held several times, also by several modules.
#pragma once

#include <cstdint>
#include <optional>

#include "core/kernel/dxi/places.h"

namespace dxi {

struct Owned {
    void (*release)(std::uint32_t handle);  // in the thread that ends the module; it may wait
    Places places = {};

    // ---- For the calling module

    bool has_room() const;
    [[nodiscard]] bool adopt(std::uint32_t handle) const;  // false: no room, or no memory
    bool is_own(std::uint32_t handle) const;
    std::optional<std::uint32_t> newest() const;  // of those that it holds
    bool give_up(std::uint32_t handle) const;     // once, without releasing it; false: not its own

    // ---- From any thread

    std::optional<std::uint32_t> owner(std::uint32_t handle) const;
    void forget(std::uint32_t handle) const;  // the service itself has ended it
};

// Sets one of the calling module's handles aside while a call closes it: the number may be somebody
// else's before that call returns. The module holds it again unless `closed` was called.
class Closing {
  public:
    Closing() = default;
    ~Closing();
    Closing(const Closing&) = delete;
    Closing& operator=(const Closing&) = delete;

    bool begin(const Owned& kind, std::uint32_t handle);  // false: not its own
    void closed();

  private:
    struct Holding* holding_ = nullptr;
};

}  // namespace dxi
