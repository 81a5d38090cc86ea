/*
 * Reads and writes the controller's registers, either directly by offset or through numbered
 * operations. call looks its slot up in a table built at compile time, where each row pairs a
 * function with the offset and mask it works on, and runs it. The table grows by revision: each
 * step copies the one before and fills or replaces slots, and the rest stay stubs that fail. The
 * outcome of the last call is kept per core, because a returned 0 can be a value or a failure.
 */
#include "core/wiredconnectivity/hsusb/bus/hal.h"

#include <array>
#include <bit>

#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

namespace hsu::hal {
namespace {

constexpr std::uint32_t kSlots = 112;
constexpr std::uint32_t kUlpiPolls = 10'000;

struct Port {
    std::uint8_t kind;  // 0 and 3 have a ULPI PHY
    std::uint8_t unused;
};

struct Core {
    // init fills in only core 0. For the others call answers 0 and result stays kNotSupported.
    std::uint32_t base = 0;  // 0: absent
    Result result = Result::kNotSupported;
    std::array<Port, 1> ports = {};
};
std::array<Core, kCores> cores;

struct Call {
    std::uint32_t core, a, b, c;
};

// An operation, and the bits that it works on.
struct Row {
    std::uint32_t (*run)(const Row& row, const Call& call);
    std::uint32_t offset = 0;
    std::uint32_t mask = 0;
};

// Overwrites the kOk that call has stored before running the row.
std::uint32_t fail(const Call& call, Result why) {
    cores[call.core].result = why;
    return 0;
}

// ---- The operations

std::uint32_t stub(const Row&, const Call& call) { return fail(call, Result::kNotSupported); }

// Shifts the field down to bit 0: with mask 0xC and a register of 0x8 the answer is 2.
std::uint32_t query(const Row& row, const Call& call) {
    return test(call.core, row.offset, row.mask) >> std::countr_zero(row.mask);
}

std::uint32_t set_flag(const Row& row, const Call& call) {
    write_field(call.core, row.offset, row.mask, call.a != 0 ? row.mask : 0);
    return 0;
}

// The shift binds tighter than the mask, so bits too high for the field are cut off. With mask 0xF
// << 9 a value of 5 is written as 0xA00, and 0x15 gives the same.
std::uint32_t set_field(const Row& row, const Call& call) {
    write_field(call.core, row.offset, row.mask, call.a << std::countr_zero(row.mask) & row.mask);
    return 0;
}

std::uint32_t set_always(const Row& row, const Call& call) {
    return set_flag(row, {call.core, 1, 0, 0});
}

// Stores the whole register without reading it, so the bits outside the mask become 0.
std::uint32_t store_mask(const Row& row, const Call& call) {
    write(call.core, row.offset, row.mask);
    return 0;
}

// (n, flag): the n-th bit from the row's on.
template <auto kOperation>
std::uint32_t nth_bit(const Row& row, const Call& call) {
    // Past 15 the bit would leave its half of the register or the word. With a row mask of 1 <<
    // 16, n = 3 works on bit 19.
    if (call.a >= 16) return fail(call, Result::kNotSupported);
    return kOperation({nullptr, row.offset, row.mask << call.a}, {call.core, call.b, 0, 0});
}

// (n): both fields of the n-th register, where they lie.
std::uint32_t query_pair(const Row& row, const Call& call) {
    return test(call.core, row.offset + 4 * call.a, row.mask);
}

// (n, upper field, lower field)
std::uint32_t set_pair(const Row& row, const Call& call) {
    write_field(call.core, row.offset + 4 * call.a, row.mask,
                (call.b << 16 | (call.c & 0x1F)) & row.mask);
    return 0;
}

// The row's mask tells a write from a read.
std::uint32_t ulpi(const Row& row, const Call& call) {
    const auto& ports = cores[call.core].ports;
    if (call.a >= ports.size()) return fail(call, Result::kNoSuchPort);
    if (ports[call.a].kind != 0 && ports[call.a].kind != 3) return fail(call, Result::kWrongPort);
    const std::uint32_t value = (row.mask & hw::kUlpiWrites) != 0 ? call.c & 0xFF : 0;
    write(call.core, row.offset, call.a << 24 | (call.b & 0xFF) << 16 | value | row.mask);
    for (std::uint32_t polls = 0; polls < kUlpiPolls; ++polls) {
        const std::uint32_t viewport = read(call.core, row.offset);
        if ((viewport & hw::kUsbRuns) == 0) return viewport >> 8 & 0xFF;
        hsu_os_busy_wait_us(1);
    }
    return fail(call, Result::kTimeOut);
}

// ---- The table. Each revision starts from the one before.

struct Table {
    std::uint32_t revision = 0;
    // One more than kSlots, so that a slot number is its index; entry 0 is never run.
    std::array<Row, kSlots + 1> slots = {};

    // A query and, in the next slot, its setter.
    constexpr void flag(std::uint32_t slot, std::uint32_t offset, unsigned bit) {
        slots[slot] = {query, offset, 1u << bit};
        slots[slot + 1] = {set_flag, offset, 1u << bit};
    }
    constexpr void field(std::uint32_t slot, std::uint32_t offset, std::uint32_t mask) {
        slots[slot] = {query, offset, mask};
        slots[slot + 1] = {set_field, offset, mask};
    }
};

constexpr Table ulpi_layer() {
    Table table;
    // Every slot starts as a stub, so call never meets a null function.
    table.slots.fill({stub});
    table.slots[1] = {store_mask, hw::kUsbPortControl, 2};
    table.slots[kUlpiRead] = {ulpi, hw::kUsbUlpiViewport, hw::kUsbRuns};
    table.slots[kUlpiWrite] = {ulpi, hw::kUsbUlpiViewport, hw::kUsbRuns | hw::kUlpiWrites};
    return table;
}

constexpr Table revision_2() {
    Table table = ulpi_layer();
    table.revision = 2;
    table.field(4, 0x090, 0x7);
    table.flag(6, hw::kUsbPortControl, 28);
    table.flag(8, hw::kUsbPortControl, 27);
    table.flag(10, 0x098, 0);
    table.flag(14, 0x098, 1);
    // The query of this pair reads another register than its setter writes.
    table.slots[14].offset = 0x094;
    table.field(16, 0x098, 0xC);
    table.field(24, 0x09C, 0xF);
    table.flag(32, 0x09C, 8);
    table.flag(34, 0x09C, 9);
    return table;
}

constexpr Table revision_4() {  // 3 has brought no operation
    Table table = revision_2();
    table.revision = 4;
    table.flag(26, 0x09C, 5);
    return table;
}

constexpr Table revision_5() {
    Table table = revision_4();
    table.revision = 5;
    table.flag(18, 0x098, 4);
    table.flag(kGetBypass, 0x098, 31);
    table.flag(22, 0x09C, 4);
    table.flag(28, 0x09C, 6);
    table.flag(30, 0x09C, 7);
    table.flag(36, 0x09C, 10);
    table.flag(38, 0x09C, 11);
    return table;
}

constexpr Table revision_6() {
    Table table = revision_5();
    table.revision = 6;
    // Replaces the pair from revision 2: the query now gives the whole register, and the setter
    // covers bits 0 to 3 and bit 14. Its mask starts at bit 0, so the value is given with its bits
    // in place.
    table.slots[24] = {query, 0x09C, ~0u};
    table.slots[25] = {set_field, 0x09C, 0x400F};
    table.flag(40, 0x09C, 12);
    // Started one slot lower, so that the setter lands on kSetBamDisabled.
    table.flag(kSetBamDisabled - 1, 0x09C, 13);
    table.slots[44] = {query_pair, 0x1FC, 0x1F001F};
    table.slots[45] = {set_pair, 0x1FC, 0x1F001F};
    return table;
}

constexpr Table revision_8() {
    Table table = revision_6();
    table.revision = 8;
    table.slots[72] = {nth_bit<query>, 0x250, 1 << 16};
    table.slots[73] = {nth_bit<set_flag>, 0x250, 1 << 16};
    table.slots[74] = {nth_bit<query>, 0x250, 1};
    table.slots[75] = {nth_bit<set_flag>, 0x250, 1};
    // Slots 76 to 91 walk down from bit 11 to bit 4, a query and a setter for each.
    for (unsigned i = 0; i < 8; ++i) table.flag(76 + 2 * i, 0x254, 11 - i);
    table.field(92, 0x254, 0xF);
    table.slots[94] = {query, 0x258, 0xFFFF0000};
    table.slots[95] = {query, 0x258, 0xFFFF};
    table.slots[96] = {store_mask, 0x258, 0};
    table.field(97, 0x25C, 0xF << 9);
    table.flag(99, 0x25C, 8);
    std::uint32_t slot = 101;
    // Fills slots 101 to 107 with queries only; bit 4 has none.
    for (const unsigned bit : {7, 6, 5, 3, 2, 1, 0})
        table.slots[slot++] = {query, 0x25C, 1u << bit};
    table.slots[108] = {set_always, 0x25C, 1};
    table.flag(109, 0x260, 4);
    // The setter takes slot 112, the last one; another pair needs a larger kSlots.
    table.field(111, 0x260, 0xF);
    return table;
}

constexpr Table kTable = revision_8();

// The gate for direct access: an absent core, an odd size, a misaligned offset or one outside the
// window is fatal.
std::uint32_t address_of(std::uint32_t core, std::uint32_t offset, std::uint32_t bytes) {
    HSU_ASSERT(core < kCores && cores[core].base != 0);
    HSU_ASSERT((bytes == 1 || bytes == 2 || bytes == 4) && offset % bytes == 0);
    HSU_ASSERT(offset < hw::kUsbWindowSize);
    return cores[core].base + offset;
}

// 1 gives 0xFF, 2 gives 0xFFFF and 4 all bits. A size of 0 would shift by 32, which is undefined;
// address_of rejects it.
std::uint32_t mask_of(std::uint32_t bytes) { return ~0u >> (32 - 8 * bytes); }

}  // namespace

void init() {
    if (cores[0].base == 0) cores[0] = {hw::kUsbWindow, Result::kOk};
}

std::uint32_t revision() { return kTable.revision; }

std::uint32_t call(std::uint32_t slot, std::uint32_t core, std::uint32_t a, std::uint32_t b,
                   std::uint32_t c) {
    HSU_ASSERT(slot != 0 && slot <= kSlots && core < kCores);
    // An absent core is no error here, unlike in read and write, where it is fatal.
    if (cores[core].base == 0) return 0;
    cores[core].result = Result::kOk;
    const Row& row = kTable.slots[slot];
    return row.run(row, {core, a, b, c});
}

Result result(std::uint32_t core) {
    return core < kCores ? cores[core].result : Result::kNotSupported;
}

std::uint32_t read(std::uint32_t core, std::uint32_t offset, std::uint32_t bytes) {
    return hw::read32(address_of(core, offset, bytes)) >> offset % 4 * 8 & mask_of(bytes);
}

void write(std::uint32_t core, std::uint32_t offset, std::uint32_t value, std::uint32_t bytes) {
    const std::uint32_t address = address_of(core, offset, bytes);
    if (bytes == 4) return hw::write32(address, value);
    // Narrow writes go byte by byte, the low byte first, and leave the neighbouring bytes alone.
    for (std::uint32_t i = 0; i < bytes; ++i) hw::write8(address + i, value >> 8 * i);
}

std::uint32_t test(std::uint32_t core, std::uint32_t offset, std::uint32_t mask) {
    return read(core, offset) & mask;
}

void set_bits(std::uint32_t core, std::uint32_t offset, std::uint32_t mask) {
    write_field(core, offset, mask, mask);
}

void clear_bits(std::uint32_t core, std::uint32_t offset, std::uint32_t mask) {
    write_field(core, offset, mask, 0);
}

// The lock keeps the read and the write together, so a change made in between is not lost. The
// value is not masked here: it must already lie within the mask, or it sets foreign bits.
void write_field(std::uint32_t core, std::uint32_t offset, std::uint32_t mask,
                 std::uint32_t value) {
    const BusLock lock;
    write(core, offset, (read(core, offset) & ~mask) | value);
}

}  // namespace hsu::hal
