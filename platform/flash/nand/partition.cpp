/*
 * Acts as raw flash on top of a host file that holds the pages, with a record for each block: a
 * map of its programmed pages and a bad mark. Programming and erasing first ask how long the power
 * lasts, change the pages and the map that far, and then either flush or end the process. Reading
 * checks the list of torn pages first and then lets the map decide between the file and 0xFF.
 */
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <fstream>
#include <utility>
#include <vector>

#include "platform/flash/nand/faults.h"
#include "platform/flash/nand/nand.h"
#include "platform/flash/power_cut.h"

namespace nand {
namespace {

constexpr std::uint8_t kErased = 0xFF;

// Zero means switched off. A countdown of 3 is true at the third call, and false from then on
// because it stays at zero.
bool due(unsigned& countdown) { return countdown != 0 && --countdown == 0; }

// The map has 64 bits, so a block can have at most 64 pages. With 64, page 65 is page 1 of its
// block and gives the bit 2.
std::uint64_t page_bit(std::uint32_t page) {
    return std::uint64_t{1} << page % geometry.block_pages;
}

}  // namespace

Partition::Partition(int file, BlockRecord* records, std::uint32_t blocks, std::string torn_list)
    : file_(file), records_(records), blocks_(blocks), torn_list_(std::move(torn_list)) {
    std::ifstream list(torn_list_);
    for (std::uint32_t page; list >> page;) torn_.push_back(page);
}

bool Partition::programmed(std::uint32_t page) const {
    return (records_[page / geometry.block_pages].programmed & page_bit(page)) != 0;
}

bool Partition::load(std::uint32_t first_page, std::uint32_t count, std::uint8_t* data) const {
    const ssize_t size = count * geometry.page_size;
    return ::pread(file_, data, size, static_cast<off_t>(geometry.page_size) * first_page) == size;
}

// Programs the first `size` bytes of the page.
bool Partition::put(std::uint32_t page, const std::uint8_t* data, std::uint32_t size) {
    std::uint8_t cells[kLargestPage];
    if (!programmed(page)) {
        // What the file holds for an unprogrammed page does not count, so the page starts from
        // 0xFF and not from old bytes.
        std::memset(cells, kErased, geometry.page_size);
    } else if (!load(page, 1, cells)) {
        return false;
    }
    for (std::uint32_t i = 0; i < size; ++i) cells[i] &= data[i];
    const ssize_t whole = geometry.page_size;
    if (::pwrite(file_, cells, whole, static_cast<off_t>(geometry.page_size) * page) != whole)
        return false;
    // Marked only after the write, so that a failed one leaves a fresh page erased.
    records_[page / geometry.block_pages].programmed |= page_bit(page);
    return true;
}

// Erases the first pages of the block. The map alone would do, but it may reach the host's disk
// before the pages of the next write do, and what shows then must not be the old data.
bool Partition::clear(std::uint32_t block, std::uint32_t page_count) {
    static const std::vector<std::uint8_t> erased(geometry.block_size(), kErased);
    std::uint64_t& map = records_[block].programmed;
    // The whole block is a case of its own because shifting 64 bits by 64 is undefined. A cut
    // after 32 pages keeps the bits 32 to 63, and one after 0 pages keeps the map as it was.
    map = page_count == geometry.block_pages ? 0 : map & ~std::uint64_t{0} << page_count;
    const ssize_t size = page_count * geometry.page_size;
    return ::pwrite(file_, erased.data(), size,
                    static_cast<off_t>(geometry.block_size()) * block) == size;
}

Result Partition::save(Result result) const {
    return ::fdatasync(file_) == 0 ? result : Result::kDiskFailed;
}

// Does not return. The list has to be saved before the power goes, as the process ends without any
// cleanup.
void Partition::tear(std::uint32_t first_page, std::uint32_t count) {
    if (flash::tears_unreadably()) {
        for (std::uint32_t i = 0; i < count; ++i) torn_.push_back(first_page + i);
        save_torn_list();
    }
    flash::power_lost();
}

void Partition::save_torn_list() const {
    std::ofstream list(torn_list_);
    for (const std::uint32_t page : torn_) list << page << '\n';
}

Result Partition::set_good(std::uint32_t block, bool good) {
    records_[block].bad = !good;
    return save(Result::kDone);
}

Result Partition::erase(std::uint32_t block) {
    // The bad mark is tested first, so an erase of a bad block does not use up the fault
    // countdown.
    if (!good(block) || due(faults.erase)) return Result::kFailed;
    const std::size_t done = flash::power_lasts(geometry.block_pages);
    const bool cleared = clear(block, done);
    // Nothing below runs after a cut: torn pages leave the list only when the whole block was
    // erased.
    if (done != geometry.block_pages) tear(block * geometry.block_pages, geometry.block_pages);
    const auto is_in_block = [=](std::uint32_t page) {
        return page / geometry.block_pages == block;
    };
    if (std::erase_if(torn_, is_in_block) != 0) save_torn_list();
    return cleared ? save(Result::kDone) : Result::kDiskFailed;
}

Result Partition::program(std::uint32_t first_page, std::uint32_t count, const void* data) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    for (std::uint32_t page = first_page; page != first_page + count;
         ++page, bytes += geometry.page_size) {
        if (!good(page / geometry.block_pages)) return save(Result::kFailed);
        const bool fails = due(faults.program);
        // A faulty page is programmed by half without asking for power, so it does not count as a
        // write for the cut.
        const std::size_t done =
            fails ? geometry.page_size / 2 : flash::power_lasts(geometry.page_size);
        if (done != 0 && !put(page, bytes, done)) return Result::kDiskFailed;
        if (fails) return save(Result::kFailed);
        if (done != geometry.page_size) tear(page, 1);
    }
    return save(Result::kDone);
}

Result Partition::read(std::uint32_t first_page, std::uint32_t count, void* data) const {
    // One comparison covers both ends, because a page before the first wraps to a huge number:
    // with first_page 4, page 3 gives 4294967295.
    const auto is_wanted = [=](std::uint32_t page) { return page - first_page < count; };
    if (std::ranges::any_of(torn_, is_wanted)) return Result::kFailed;
    auto* out = static_cast<std::uint8_t*>(data);
    while (count != 0) {
        // A run of pages in one block that all are programmed, or all are not.
        const std::uint32_t in_block = first_page % geometry.block_pages;
        const std::uint64_t map =
            records_[first_page / geometry.block_pages].programmed >> in_block;
        const bool filled = (map & 1) != 0;
        const std::uint32_t equal = filled ? std::countr_one(map) : std::countr_zero(map);
        // Shifting brings zeros in from above, so the run must also stop at the end of the block.
        // With map 6, three pages read from page 0 take two runs: page 0 erased, then pages 1 and
        // 2 from the file.
        const std::uint32_t run = std::min({equal, geometry.block_pages - in_block, count});
        if (!filled) {
            std::memset(out, kErased, run * geometry.page_size);
        } else if (!load(first_page, run, out)) {
            return Result::kDiskFailed;
        }
        first_page += run;
        count -= run;
        out += run * geometry.page_size;
    }
    return faults.reads ? Result::kCorrected : Result::kDone;
}

}  // namespace nand
