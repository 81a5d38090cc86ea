// When code moves, the branches and pointers in it change. This filter foresees that in copied
// bytes, from tables that say how far each stretch of the old image has moved.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "m2m/fota/installer/stream.h"

namespace installer {

class Fixups {
  public:
    struct Shift {
        std::uint32_t shift, start, end;
    };
    struct Region {
        std::uint8_t kind;
        std::uint32_t start, end;
        std::span<std::span<Shift>> tables;

        // `reach` is 1 where a record's end belongs to it.
        std::optional<std::uint32_t> shift_at(std::uint32_t position, std::uint32_t reach) const;
    };

    [[nodiscard]] bool kv_fixup_tables_load(Stream& in);  // into the arena

    // `bytes` were copied from `old_position`, and now lie `moved` bytes further on.
    void kv_branch_fixup(Bytes bytes, std::uint32_t old_position, std::uint32_t moved) const;

  private:
    std::span<Region> regions_;
};

}  // namespace installer
