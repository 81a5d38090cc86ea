/*
 * Holds the fixed table of USB compositions and looks one up by its stored setting. `row` builds
 * each selectable entry in a constant expression, so the table needs no set-up at run time. The
 * counts in a row must agree with its function list, because the selector recounts the functions
 * and rejects a row that differs. Lookup goes by `nv_value`, which is neither the id nor the
 * product: value 20 selects id 7, while id 20 is selected by value 36.
 */
#include <algorithm>
#include <initializer_list>

#include "core/wiredconnectivity/hsusb/config/tables.h"

namespace hsu {
namespace {

using enum Function;

// How many functions of each class a row claims. The rows with ACM3 count it under `modem`, yet
// the selector gives it no slot, so such a row, like value 29 with two modems, comes out one short
// and is not used.
struct Counts {
    std::uint8_t serial, modem, network;
};

// The order of the functions decides their slot numbers inside each class: in the row for value
// 57, NET1, NET2 and NET10 get slots 0, 1 and 2.
constexpr Composition row(std::uint8_t id, std::uint8_t nv_value, std::uint16_t product,
                          std::uint8_t kind, Counts counts,
                          std::initializer_list<Function> functions) {
    // Index 0 of the counts belongs to no class and stays 0; the three given numbers follow at the
    // indexes of `FunctionClass`. So {2, 1, 3} becomes {0, 2, 1, 3}, and the other five places are
    // zero.
    Composition made = {
        id, nv_value, product, kind, {0, counts.serial, counts.modem, counts.network},
        {}, {},       true};
    // The places after the list keep `kNone`, which is where `listed` stops. More than 30
    // functions would run past the array, which a constant expression does not allow, so the build
    // fails.
    std::ranges::copy(functions, made.functions.begin());
    return made;
}

// clang-format off
constexpr Composition kCompositions[] = {
    row(0, 1, 0x9001, 0, {2, 1, 1}, {DIAG, NMEA, MDM, NET1}),
    row(1, 0, 0x9002, 0, {2, 1, 0}, {DIAG, NMEA, MDM}),
    row(2, 10, 0x9003, 0, {3, 1, 1}, {DIAG, NMEA, SER3, MDM, NET1}),
    {3, 255, 0xF001, 7, {0, 0, 0, 0, 1}, {}, {}, false},
    row(4, 5, 0x9004, 0, {1, 1, 0}, {DIAG, MDM}),
    row(5, 6, 0x9005, 0, {1, 1, 1}, {DIAG, MDM, NET1}),
    row(59, 79, 0x908B, 0, {2, 2, 1}, {DIAG, NMEA, MDM, CSVT, NET1}),
    row(63, 85, 0x90FA, 0, {1, 2, 1}, {DIAG, MDM, CSVT, NET1}),
    row(6, 15, 0x900B, 1, {1, 0, 1}, {DIAG, NET1}),
    row(7, 20, 0x900F, 0, {2, 1, 3}, {DIAG, NMEA, MDM, NET1, NET2, NET3}),
    row(10, 22, 0x9011, 0, {2, 1, 2}, {DIAG, NMEA, MDM, NET1, NET2}),
    row(11, 24, 0x9033, 0, {2, 1, 4}, {DIAG, NMEA, MDM, NET1, NET2, NET3, NET4}),
    row(12, 25, 0x9034, 0, {2, 1, 5}, {DIAG, NMEA, MDM, NET1, NET2, NET3, NET4, NET5}),
    row(13, 27, 0x9043, 5, {2, 1, 1}, {DIAG, NMEA, MDM, NETX1}),
    row(8, 28, 0x9048, 2, {3, 1, 5}, {DIAG, SER3, SER4, MDM, NET1, NET2, NET3, NET4, NET5}),
    row(9, 29, 0x904C, 2, {3, 2, 4}, {DIAG, SER3, SER4, MDM, ACM3, NET1, NET2, NET3, NET4}),
    row(15, 31, 0x904F, 5, {2, 1, 1}, {DIAG, SER3, MDM, NETX1}),
    row(16, 32, 0x9050, 0, {2, 1, 1}, {DIAG, SER3, MDM, NET1}),
    row(17, 33, 0x9051, 5, {3, 1, 1}, {DIAG, SER3, SER4, MDM, NETX1}),
    row(18, 34, 0x9052, 0, {3, 1, 1}, {DIAG, SER3, SER4, MDM, NET1}),
    row(19, 35, 0x9055, 0, {2, 1, 1}, {DIAG, SER4, MDM, NET1}),
    row(14, 30, 0x920B, 6, {2, 1, 5}, {DIAG, NMEA, MDM, NET1, NET2, NET3, NET4, NET5}),
    row(20, 36, 0x905B, 5, {0, 0, 1}, {NETX1}),
    row(21, 37, 0x905D, 5, {1, 0, 1}, {NMEA, NETX1}),
    row(22, 38, 0x905E, 5, {1, 0, 1}, {SER3, NETX1}),
    row(23, 39, 0x905F, 5, {2, 0, 1}, {SER3, SER4, NETX1}),
    row(24, 40, 0x9062, 0, {1, 1, 8}, {DIAG, MDM, NET1, NET2, NET3, NET4, NET5, NET6, NET7, NET8}),
    row(25, 41, 0x9068, 0, {1, 1, 6}, {DIAG, MDM, NET1, NET2, NET3, NET4, NET5, NET6}),
    row(26, 42, 0x9069, 0, {3, 2, 4}, {DIAG, SER5, SER4, MDM, ACM3, NET1, NET2, NET3, NET4}),
    row(27, 43, 0x9070, 2, {2, 2, 2}, {DIAG, SER4, MDM, ACM3, NET1, NET2}),
    row(28, 51, 0x9079, 2, {3, 1, 5}, {DIAG, SER3, SER4, MDM, NET1, NET2, NET3, NET4, NET5}),
    row(29, 52, 0x9080, 2, {3, 2, 4}, {DIAG, SER3, SER4, MDM, ACM3, NET1, NET2, NET3, NET4}),
    row(30, 44, 0x9071, 0, {2, 1, 2}, {DIAG, SER3, MDM, NETX1, NETX2}),
    row(31, 45, 0x9072, 0, {3, 1, 2}, {DIAG, SER3, SER4, MDM, NETX1, NETX2}),
    row(32, 46, 0x9073, 0, {1, 0, 2}, {SER3, NETX1, NETX2}),
    row(33, 47, 0x9074, 0, {2, 0, 2}, {SER3, SER4, NETX1, NETX2}),
    row(34, 48, 0x9075, 2, {3, 2, 2}, {DIAG, SER3, SER4, MDM, ACM3, NET1, NET2}),
    row(35, 50, 0x9077, 0, {2, 1, 4}, {DIAG, SER4, MDM, NET1, NET2, NET3, NET4}),
    row(36, 49, 0x9076, 0, {3, 1, 5}, {DIAG, SER4, DBGSS, MDM, NET1, NET2, NET3, NET4, NET5}),
    row(37, 53, 0x920B, 6, {2, 1, 1}, {DIAG, SER4, MDM, NET1}),
    row(38, 54, 0x908A, 2, {3, 2, 3}, {DIAG, SER3, SER4, MDM, ACM3, NET1, NET2, NET9}),
    row(39, 55, 0x908E, 2, {5, 2, 3}, {DIAG, DCI, SER3, SER4, DBGSS, MDM, ACM3, NET1, NET2, NET9}),
    row(40, 56, 0x908F, 0, {2, 1, 2}, {DIAG, SER4, MDM, NET1, NET2}),
    row(41, 57, 0x9090, 0, {2, 1, 3}, {DIAG, SER4, MDM, NET1, NET2, NET10}),
    row(42, 58, 0x909C, 2, {3, 2, 0}, {DIAG, SER3, SER4, MDM, ACM3}),
    row(43, 59, 0x909D, 2, {3, 2, 1}, {DIAG, SER3, SER4, MDM, ACM3, NET9}),
    row(44, 60, 0x909E, 3, {5, 2, 1}, {DIAG, DCI, SER3, SER4, DBGSS, MDM, ACM3, NET9}),
    row(45, 61, 0x909F, 4, {3, 2, 2}, {DIAG, SER3, SER4, MDM, ACM3, NET1, NET2}),
    row(46, 62, 0x90A0, 4, {3, 2, 3}, {DIAG, SER3, SER4, MDM, ACM3, NET1, NET2, NET9}),
    row(47, 63, 0x90A4, 4, {5, 2, 3}, {DIAG, DCI, SER3, SER4, DBGSS, MDM, ACM3, NET1, NET2, NET9}),
    row(48, 64, 0x90A5, 0, {2, 1, 1}, {DIAG, SER4, MDM, NET1}),
    row(49, 65, 0x90A6, 0, {3, 1, 1}, {DIAG, SER4, DBGSS, MDM, NET1}),
    row(50, 66, 0x90A8, 0, {3, 1, 1}, {DIAG, SER4, DBGSS, MDM, NET1}),
    row(51, 67, 0x90AB, 0, {3, 1, 2}, {DIAG, SER4, DBGSS, MDM, NET1, NET11}),
    row(53, 69, 0x1100, 0, {2, 1, 1}, {DIAG, DBGSS, MDM, NET1}),
    row(54, 71, 0x90C2, 0, {2, 1, 2}, {DIAG, NMEA, MDM, NET1, NET11}),
    row(55, 72, 0x90C3, 0, {2, 1, 2}, {DIAG, SER4, MDM, NET1, NET11}),
    row(56, 76, 0x90C8, 0, {3, 1, 1}, {DIAG, NMEA, DBGSS, MDM, NET1}),
    row(57, 77, 0x90C9, 0, {3, 1, 1}, {DIAG, NMEA, DBGSS, MDM, NET1}),
    row(60, 82, 0x90E1, 0, {3, 1, 1}, {DIAG, SER3, SER5, MDM, NET1}),
    row(62, 84, 0x90E3, 0, {4, 1, 1}, {DIAG, SER3, SER5, SER6, MDM, NET1}),
    row(64, 86, 0x90FB, 0, {4, 1, 0}, {DIAG, SER3, SER5, SER6, MDM}),
    row(61, 128, 0x110A, 0, {1, 2, 1}, {DIAG, MDM, CSVT, NET1}),
    row(65, 131, 0x1102, 0, {1, 2, 1}, {DIAG, MDM, CSVT, NET1}),
};
// clang-format on

}  // namespace

// The result points into the static table, so it stays valid and nobody frees it. The comparison
// is made in 32 bits: an unset setting of 0xFFFFFFFF matches no row instead of being cut to 255.
const Composition* find_composition(std::uint32_t nv_value) {
    for (const Composition& one : kCompositions) {
        // The first match wins, so a new row needs a value that no other selectable row has.
        if (one.is_selectable && one.nv_value == nv_value) return &one;
    }
    return nullptr;
}

}  // namespace hsu
