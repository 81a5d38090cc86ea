// What the image holds, by its signatures. Excluded bytes take no part, and what cannot be read has
// changed. An answer counts only when the last error is still 0.
#pragma once

#include <cstdint>
#include <optional>

#include "m2m/fota/installer/plan.h"

namespace installer {

// `buffer` stands for `range`. With `read` it is filled from the device first; no signature then
// means that this has failed.
std::optional<std::uint32_t> kv_old_range_sig(const Section& section, Bytes buffer, Range range,
                                              std::uint32_t seed, bool read);
std::optional<std::uint32_t> kv_new_range_sig(const Section& section, Bytes buffer, Range range,
                                              std::uint32_t seed, bool read);

// `work` has a sector's size.
bool kv_old_image_check(const Section& section, Bytes work);
bool kv_new_image_check(const Section& section, Bytes work);

struct Mismatch {
    std::uint32_t sector, signature;
};
// Among the sectors that the update leaves alone.
std::optional<Mismatch> find_changed_bystander(const Plan& plan);

std::uint32_t kv_old_order_scan(const Plan& plan);  // from this position on, all are old
std::uint32_t kv_new_order_scan(const Plan& plan);  // before this position, all are new

}  // namespace installer
