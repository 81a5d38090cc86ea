#include "m2m/fota/installer/verify.h"

#include "m2m/fota/installer/progress.h"
#include "m2m/fota/installer/signature.h"
#include "m2m/fota/installer/storage.h"

namespace installer {
namespace {

using Reader = bool (*)(const Section&, std::uint32_t, Bytes);

std::optional<std::uint32_t> range_sig(const Section& section, Bytes buffer, Range range,
                                       std::uint32_t seed, Reader read) {
    const bool is_read = section.excluded.each_outside(range, [&](Range part) {
        const Bytes bytes = slice(buffer, range.begin, part);
        if (read != nullptr && !read(section, part.begin, bytes)) return false;
        seed = kv_signature(bytes, seed);
        return true;
    });
    return is_read ? std::optional(seed) : std::nullopt;
}

bool image_check(const Section& section, Bytes work, std::uint32_t size, std::uint32_t expected) {
    std::optional<std::uint32_t> sig = 0;
    for (std::uint32_t sector = 0; sector < pieces(size, section.sector_size); ++sector) {
        const Range bytes = section.bytes_of(sector) & Range{0, size};
        sig = range_sig(section, work, bytes, *sig, read_source);
        if (!sig) {
            trace("Kivra: Read from image failed\n");
            return false;
        }
        if (!count_verified_sector()) {
            trace("Kivra: Progress bar failed\n");
            return false;
        }
    }
    return sig == expected;
}

bool sector_matches(const Plan& plan, std::uint32_t position, bool as_old) {
    const Section& section = plan.section;
    const std::uint32_t sector = plan.sector_by_order[position];
    const Range bytes = as_old ? section.old_bytes_of(sector) : section.new_bytes_of(sector);
    if (bytes.empty()) return true;
    const auto sig = range_sig(section, plan.work, bytes, 0, as_old ? read_source : read_target);
    const std::uint32_t expected = (as_old ? plan.old_sigs : plan.new_sigs)[sector];
    trace_if(kTraceSectorChecks,
             "Kivra: signature for pos 0x%x sector id 0x%x order 0x%x calculated sig 0x%x expected "
             "sig 0x%x is_a %d\n",
             bytes.begin, sector, position, sig.value_or(0), expected, as_old);
    if (sig == expected) return true;
    trace_if(kTraceSectorChecks,
             "Kivra: signature failure for pos 0x%08x sector id 0x%08x order 0x%08x calculated sig "
             "val 0x%08x expected sig val 0x%08x %c\n",
             bytes.begin, sector, position, sig.value_or(0), expected, as_old ? 'a' : 'b');
    return false;
}

}  // namespace

std::optional<std::uint32_t> kv_old_range_sig(const Section& section, Bytes buffer, Range range,
                                              std::uint32_t seed, bool read) {
    return range_sig(section, buffer, range, seed, read ? read_source : nullptr);
}

std::optional<std::uint32_t> kv_new_range_sig(const Section& section, Bytes buffer, Range range,
                                              std::uint32_t seed, bool read) {
    return range_sig(section, buffer, range, seed, read ? read_target : nullptr);
}

bool kv_old_image_check(const Section& section, Bytes work) {
    const std::uint32_t verified = progress.now.sectors_verified;
    if (image_check(section, work, section.old_size, section.expected_old_sig)) return true;
    progress.now.sectors_verified = verified;  // the scans will count them again
    return false;
}

bool kv_new_image_check(const Section& section, Bytes work) {
    return image_check(section, work, section.new_size, section.expected_new_sig);
}

std::optional<Mismatch> find_changed_bystander(const Plan& plan) {
    const Section& section = plan.section;
    trace_if(kVerbose, "Kivra: %s", "Kivra: Start verifying unchanged sectors\n");
    for (const std::uint32_t sector : plan.sector_by_order.subspan(plan.count)) {
        if (sector >= section.old_sectors()) continue;
        const auto sig =
            kv_old_range_sig(section, plan.work, section.old_bytes_of(sector), 0, true);
        if (sig != plan.old_sigs[sector]) return Mismatch{sector, sig.value_or(0)};
        trace_if(kTraceSectorChecks, "Kivra: Verify sector %d. Sector status: same\n", sector);
        if (!count_verified_sector()) return {};
    }
    trace_if(kTraceSectorChecks, "Kivra: End verifying unchanged sectors\n");
    return {};
}

std::uint32_t kv_old_order_scan(const Plan& plan) {
    std::uint32_t position = plan.count;
    while (position != 0 && sector_matches(plan, position - 1, true) && count_verified_sector()) {
        --position;
    }
    return position;
}

std::uint32_t kv_new_order_scan(const Plan& plan) {
    std::uint32_t position = 0;
    while (position < plan.count && sector_matches(plan, position, false) &&
           count_verified_sector()) {
        ++position;
    }
    return position;
}

}  // namespace installer
