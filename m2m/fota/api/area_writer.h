// Stores a package as it arrives, from the beginning of the package area. Each block is erased
// before its first page. What was checked before counts as checked no longer. Of two that store at
// once, the one that has begun later goes on; the other fails at its next page.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/api/breaks.h"
#include "m2m/fota/base.h"

namespace fota {

class AreaWriter {
  public:
    // Both of the last also mean that the area is full, and the last that somebody else has written
    // there. After a fault nothing more is written.
    enum class [[nodiscard]] Result{kDone, kNoBuffer, kNotErased, kNotWritten};

    AreaWriter();

    bool ok() const { return page_ != nullptr; }  // false: no area, or no memory
    bool is_displaced() const;                    // somebody else has written since
    Result write(std::span<const std::uint8_t> data);
    void begin_again();  // the next byte is the package's first
    Result finish();     // the last page, filled up with 0xFF

  private:
    Result write_page();

    const Partition area_{kPackageArea};
    Buffer page_;
    std::uint32_t used_ = 0;    // of the page
    std::uint32_t offset_ = 0;  // of the page in the area
    std::uint32_t writes_ = 0;  // to the area, when the last page was written; 0: none was
    Breaks breaks_;
    Result result_;
};

}  // namespace fota
