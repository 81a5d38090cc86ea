#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "platform/flash/nand/faults.h"
#include "platform/flash/nand/nand.h"
#include "platform/flash/power_cut.h"

namespace nand {
namespace {

constexpr std::uint8_t kErased = 0xFF;

bool due(unsigned& countdown) { return countdown != 0 && --countdown == 0; }

std::uint64_t page_bit(std::uint32_t page) { return std::uint64_t{1} << page % kBlockPages; }

}  // namespace

bool Partition::programmed(std::uint32_t page) const {
    return (records_[page / kBlockPages].programmed & page_bit(page)) != 0;
}

bool Partition::load(std::uint32_t first_page, std::uint32_t count, std::uint8_t* data) const {
    const ssize_t size = count * kPageSize;
    return ::pread(file_, data, size, off_t{kPageSize} * first_page) == size;
}

// Programs the first `size` bytes of the page.
bool Partition::put(std::uint32_t page, const std::uint8_t* data, std::uint32_t size) {
    std::uint8_t cells[kPageSize];
    if (!programmed(page)) {
        std::memset(cells, kErased, sizeof cells);
    } else if (!load(page, 1, cells)) {
        return false;
    }
    for (std::uint32_t i = 0; i < size; ++i) cells[i] &= data[i];
    if (::pwrite(file_, cells, sizeof cells, off_t{kPageSize} * page) != sizeof cells) return false;
    records_[page / kBlockPages].programmed |= page_bit(page);
    return true;
}

// Erases the first pages of the block. The map alone would do, but it may reach the host's disk
// before the pages of the next write do, and what shows then must not be the old data.
bool Partition::clear(std::uint32_t block, std::uint32_t page_count) {
    static const std::vector<std::uint8_t> erased(kBlockSize, kErased);
    std::uint64_t& map = records_[block].programmed;
    map = page_count == kBlockPages ? 0 : map & ~std::uint64_t{0} << page_count;
    const ssize_t size = page_count * kPageSize;
    return ::pwrite(file_, erased.data(), size, off_t{kBlockSize} * block) == size;
}

Result Partition::save(Result result) const {
    return ::fdatasync(file_) == 0 ? result : Result::kDiskFailed;
}

Result Partition::set_good(std::uint32_t block, bool good) {
    records_[block].bad = !good;
    return save(Result::kDone);
}

Result Partition::erase(std::uint32_t block) {
    if (!good(block) || due(faults.erase)) return Result::kFailed;
    const std::size_t done = flash::power_lasts(kBlockPages);
    const bool cleared = clear(block, done);
    if (done != kBlockPages) flash::power_lost();
    return cleared ? save(Result::kDone) : Result::kDiskFailed;
}

Result Partition::program(std::uint32_t first_page, std::uint32_t count, const void* data) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    for (std::uint32_t page = first_page; page != first_page + count; ++page, bytes += kPageSize) {
        if (!good(page / kBlockPages)) return save(Result::kFailed);
        const bool fails = due(faults.program);
        const std::size_t done = fails ? kPageSize / 2 : flash::power_lasts(kPageSize);
        if (done != 0 && !put(page, bytes, done)) return Result::kDiskFailed;
        if (fails) return save(Result::kFailed);
        if (done != kPageSize) flash::power_lost();
    }
    return save(Result::kDone);
}

Result Partition::read(std::uint32_t first_page, std::uint32_t count, void* data) const {
    auto* out = static_cast<std::uint8_t*>(data);
    while (count != 0) {
        // A run of pages in one block that all are programmed, or all are not.
        const std::uint32_t in_block = first_page % kBlockPages;
        const std::uint64_t map = records_[first_page / kBlockPages].programmed >> in_block;
        const bool filled = (map & 1) != 0;
        const std::uint32_t equal = filled ? std::countr_one(map) : std::countr_zero(map);
        const std::uint32_t run = std::min({equal, kBlockPages - in_block, count});
        if (!filled) {
            std::memset(out, kErased, run * kPageSize);
        } else if (!load(first_page, run, out)) {
            return Result::kDiskFailed;
        }
        first_page += run;
        count -= run;
        out += run * kPageSize;
    }
    return faults.reads ? Result::kCorrected : Result::kDone;
}

}  // namespace nand
