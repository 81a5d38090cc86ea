#include "dataservices/netmgr/calls/bearers.h"

#include "core/services/msg/msg.h"

namespace netmgr {
namespace {

enum : std::uint32_t { k3gpp = 0, k3gpp2 = 1 };

// The first row counts that has the technology and RAT, and all of whose service options are there.
constexpr struct {
    std::uint32_t technology, rat;
    std::uint64_t options;
    std::uint32_t number;
} kExtended[] = {
    {k3gpp, 1, 0x8, 15},   {k3gpp, 1, 0x10, 16}, {k3gpp, 1, 0x20, 18},  {k3gpp, 1, 0x40, 17},
    {k3gpp, 1, 0x6, 17},   {k3gpp, 1, 0x4, 12},  {k3gpp, 1, 0x2, 11},   {k3gpp, 1, 0, 9},
    {k3gpp, 2, 0x100, 13}, {k3gpp, 2, 0x80, 10}, {k3gpp, 2, 0x200, 20}, {k3gpp, 2, 0, 0},
    {k3gpp, 3, 0, 14},     {k3gpp, 4, 0, 19},    {k3gpp, 5, 0, 21},     {k3gpp2, 101, 0, 1},
    {k3gpp2, 102, 0, 7},   {k3gpp2, 103, 0, 5},  {k3gpp2, 104, 0, 8},
};

// Of 3GPP2 networks. Here the service options must be equal, where a row has any.
constexpr struct {
    std::uint32_t rat_mask, options, number;
} kPlain[] = {
    {1, 0, 1},  {2, 0, 2}, {4, 8, 5},  {4, 0, 3},  {8, 8, 5},
    {8, 32, 5}, {8, 0, 4}, {16, 0, 5}, {32, 0, 6},
};

}  // namespace

std::uint32_t bearer_number(const wds_extended_bearer& bearer) {
    for (const auto& row : kExtended) {
        if (row.technology == bearer.technology && row.rat == bearer.rat &&
            (bearer.so_mask & row.options) == row.options) {
            return row.number;
        }
    }
    if (bearer.technology == k3gpp) MSG(kMsgError, "Unknown 3GPP RAT mask[0x%x]", bearer.rat);
    if (bearer.technology == k3gpp2) MSG(kMsgError, "Unknown 3GPP2 RAT mask[0x%x]", bearer.rat);
    return 0;
}

std::uint32_t bearer_number(const wds_current_bearer& bearer) {
    if (bearer.network != k3gpp2) return 0;
    for (const auto& row : kPlain) {
        if (row.rat_mask == bearer.rat_mask &&
            (row.options == 0 || row.options == bearer.so_mask)) {
            return row.number;
        }
    }
    MSG(kMsgError, "Unknown CDMA RAT mask[0x%x]", bearer.rat_mask);
    return 0;
}

}  // namespace netmgr
