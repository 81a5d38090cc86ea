#include "platform/hw/registers.h"

#include <sys/mman.h>

#include <array>
#include <cstdlib>
#include <set>
#include <unordered_map>
#include <vector>

#include "platform/hw/board.h"
#include "platform/log/log.h"

namespace hw {
namespace {

constexpr std::uint32_t kPage = 4096;

struct Range {
    std::uint32_t address;
    std::uint32_t size;
    Device* device;
};

// Never destroyed, like the devices: threads may still run when the process ends.
std::vector<Range>& ranges() {
    static auto& all = *new std::vector<Range>;
    return all;
}

// Every page with a claimed register is reserved in this process's address space. So no memory can
// ever lie there, and a register that is used as a pointer faults at once.
void reserve(std::uint32_t address, std::uint32_t size) {
    static std::set<std::uint32_t> reserved;
    const std::uint32_t last = (address + (size - 1)) / kPage;
    for (std::uint32_t page = address / kPage; page <= last; ++page) {
        if (!reserved.insert(page).second) continue;
        void* wanted = reinterpret_cast<void*>(page * kPage);
        void* got =
            ::mmap(wanted, kPage, PROT_NONE,
                   MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0);
        if (got == wanted) continue;
        log_line("registers: 0x%08X to 0x%08X overlap this process's memory", address,
                 address + (size - 1));
        std::exit(EXIT_FAILURE);
    }
}

const Range* find(std::uint32_t address) {
    [[maybe_unused]] static const bool board_claimed = (claim_board(), true);
    for (const Range& range : ranges()) {
        if (address - range.address < range.size) return &range;
    }
    return nullptr;
}

std::uint32_t& plain_word(std::uint32_t address) {
    static std::unordered_map<std::uint32_t, std::array<std::uint32_t, kPage / 4>> pages;
    const auto [page, is_new] = pages.try_emplace(address / kPage);
    if (is_new) log_line("registers: no device at 0x%08X, plain memory from here on", address);
    return page->second[address % kPage / 4];
}

}  // namespace

void claim(std::uint32_t address, std::uint32_t size, Device& device) {
    reserve(address, size);
    ranges().push_back({address, size, &device});
}

std::uint32_t read32(std::uint32_t address) {
    address &= ~3u;
    const Range* range = find(address);
    return range != nullptr ? range->device->read(address - range->address) : plain_word(address);
}

void write32(std::uint32_t address, std::uint32_t value) {
    address &= ~3u;
    if (const Range* range = find(address)) {
        range->device->write(address - range->address, value);
    } else {
        plain_word(address) = value;
    }
}

std::uint8_t read8(std::uint32_t address) {
    return static_cast<std::uint8_t>(read32(address) >> (address % 4 * 8));
}

void write8(std::uint32_t address, std::uint8_t value) {
    const unsigned shift = address % 4 * 8;
    write32(address, (read32(address) & ~(0xFFu << shift)) | std::uint32_t{value} << shift);
}

}  // namespace hw
