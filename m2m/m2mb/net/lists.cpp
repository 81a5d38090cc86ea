// The chains of cells and of networks. Their nodes lie in the module layer's heap, where customer
// modules can read them.
#include <algorithm>
#include <span>
#include <utility>

#include "m2m/m2mb/net/answers.h"
#include "m2m/m2mb/os/owned.h"

namespace network {
namespace {

constexpr int kGsmLevelOffset = 110;

// The entries of one of the modem's lists.
template <typename Entry, std::size_t kMost>
std::span<const Entry> first(const Entry (&entries)[kMost], std::uint32_t count) {
    return {entries, std::min<std::size_t>(count, kMost)};
}

template <typename Node>
void free_nodes(M2MB_NET_LIST_T<Node>& list) {
    list.count = 0;
    Node* node = std::exchange(list.first, nullptr);
    while (node != nullptr) m2mb_os_free(std::exchange(node, node->next));
}

// Appends to a list, and remembers when memory was short.
template <typename Node>
class Chain {
  public:
    explicit Chain(M2MB_NET_LIST_T<Node>& list) : list_(list), end_(&list.first) {}

    void add(Node* node) {
        is_whole_ = is_whole_ && node != nullptr;
        if (node == nullptr) return;
        *std::exchange(end_, &node->next) = node;
        ++list_.count;
    }
    bool finish() {
        if (!is_whole_) free_nodes(list_);
        return is_whole_;
    }

  private:
    M2MB_NET_LIST_T<Node>& list_;
    Node** end_;
    bool is_whole_ = true;
};

// ---- Cells

using Cells = Chain<M2MB_NET_CELL_T>;

// Node and record are one block.
template <typename Record>
void add(Cells& cells, M2MB_NET_RAT rat, M2MB_NET_CELL_TYPE type, const Record& record,
         std::uint8_t is_idle = 0) {
    struct Block {
        M2MB_NET_CELL_T node;
        Record record;
    };
    Block* block = m2mb::make<Block>().release();
    if (block == nullptr) return cells.add(nullptr);
    block->node = {type != M2MB_NET_SERVING, rat,     type,   sizeof record,
                   &block->record,           nullptr, is_idle};
    block->record = record;
    cells.add(&block->node);
}

struct Plmn {
    std::uint16_t mcc, mnc;
};

// As in 3GPP TS 24.008: two digits a byte, the first in its low half.
Plmn decode(const std::uint8_t (&bytes)[3]) {
    constexpr int kFiller = 0xF;
    const auto digit = [&](int at) { return bytes[at / 2] >> at % 2 * 4 & 0xF; };
    const int mnc = digit(4) * 10 + digit(5);
    return {std::uint16_t(digit(0) * 100 + digit(1) * 10 + digit(2)),
            std::uint16_t(digit(3) == kFiller ? mnc : mnc * 10 + digit(3))};
}

std::int16_t whole(std::int16_t tenths) { return tenths / 10; }

M2MB_NET_EUTRAN_LEVELS_T levels_of(const nas_lte_measured& cell) {
    return {whole(cell.rsrq), whole(cell.rsrp), whole(cell.rssi), cell.srxlev};
}

void add_cells(Cells& cells, const nas_gsm_cell& in) {
    const auto dbm = [](std::uint16_t level) { return std::int16_t(level - kGsmLevelOffset); };
    const auto [mcc, mnc] = decode(in.plmn);
    add(cells, M2MB_NET_GSM, M2MB_NET_SERVING,
        M2MB_NET_GSM_CELL_T{in.cell, mcc, mnc, in.lac, in.arfcn, in.bsic, in.timing_advance,
                            dbm(in.level)});
    for (const auto& one : first(in.neighbours, in.neighbours_count)) {
        add(cells, M2MB_NET_GSM, M2MB_NET_NEIGHBOUR,
            M2MB_NET_GSM_NEIGHBOUR_T{one.cell, one.lac, one.arfcn, one.bsic, dbm(one.level)});
    }
}

void add_cells(Cells& cells, const nas_utran_cell& in) {
    const auto [mcc, mnc] = decode(in.plmn);
    add(cells, M2MB_NET_UTRAN, M2MB_NET_SERVING,
        M2MB_NET_UTRAN_CELL_T{in.cell, mcc, mnc, in.lac, in.uarfcn, in.psc, in.rscp, in.ec_io});
    for (const auto& one : first(in.neighbours, in.neighbours_count)) {
        add(cells, M2MB_NET_UTRAN, M2MB_NET_NEIGHBOUR,
            M2MB_NET_UTRAN_NEIGHBOUR_T{one.uarfcn, one.psc, one.rscp, one.ec_io});
    }
    for (const auto& one : first(in.gsm, in.gsm_count)) {
        add(cells, M2MB_NET_GSM, M2MB_NET_GSM_NEIGHBOUR,
            M2MB_NET_MEASURED_GSM_T{one.arfcn, std::uint16_t(one.ncc * 8 + one.bcc), one.rssi});
    }
}

void add_cells(Cells& cells, const nas_lte_cell& in) {
    const auto measured = first(in.cells, in.cells_count);
    const auto own = std::ranges::find(measured, in.serving_pci, &nas_lte_measured::pci);
    const auto levels = own != measured.end() ? levels_of(*own) : M2MB_NET_EUTRAN_LEVELS_T{};
    const auto [mcc, mnc] = decode(in.plmn);
    add(cells, M2MB_NET_EUTRAN, M2MB_NET_SERVING,
        M2MB_NET_EUTRAN_CELL_T{M2MB_NET_OWN_CELL, in.cell, mcc, mnc, in.tac, in.earfcn,
                               in.serving_pci, levels});
    for (const auto& one : measured) {
        if (one.pci == in.serving_pci) continue;
        add(cells, M2MB_NET_EUTRAN, M2MB_NET_NEIGHBOUR,
            M2MB_NET_EUTRAN_NEIGHBOUR_T{M2MB_NET_SAME_FREQUENCY, in.earfcn, one.pci,
                                        levels_of(one)},
            in.idle);
    }
}

void add_cells(Cells& cells, const nas_lte_frequencies& in) {
    for (const auto& frequency : first(in.frequencies, in.frequencies_count)) {
        for (const auto& one : first(frequency.cells, frequency.cells_count)) {
            add(cells, M2MB_NET_EUTRAN, M2MB_NET_NEIGHBOUR,
                M2MB_NET_EUTRAN_NEIGHBOUR_T{M2MB_NET_OTHER_FREQUENCY, frequency.earfcn, one.pci,
                                            levels_of(one)},
                in.idle);
        }
    }
}

void add_cells(Cells& cells, const nas_lte_gsm& in) {
    for (const auto& frequency : first(in.frequencies, in.frequencies_count)) {
        for (const auto& one : first(frequency.cells, frequency.cells_count)) {
            add(cells, M2MB_NET_GSM, M2MB_NET_GSM_NEIGHBOUR,
                M2MB_NET_MEASURED_GSM_T{one.arfcn, one.bsic, whole(one.rssi), one.srxlev}, in.idle);
        }
    }
}

void add_cells(Cells& cells, const nas_lte_utran& in) {
    for (const auto& frequency : first(in.frequencies, in.frequencies_count)) {
        for (const auto& one : first(frequency.cells, frequency.cells_count)) {
            add(cells, M2MB_NET_UTRAN, M2MB_NET_NEIGHBOUR,
                M2MB_NET_UTRAN_NEIGHBOUR_T{frequency.uarfcn, one.psc, whole(one.rscp),
                                           whole(one.ec_io), one.srxlev},
                in.idle);
        }
    }
}

// ---- Networks

M2MB_NET_AVAILABILITY availability_of(std::uint8_t status) {
    constexpr M2MB_NET_AVAILABILITY kByUse[] = {M2MB_NET_NOT_KNOWN, M2MB_NET_CURRENT,
                                                M2MB_NET_AVAILABLE, M2MB_NET_NOT_KNOWN};
    const bool is_forbidden = (status >> 4 & 3) == 1;
    return is_forbidden ? M2MB_NET_FORBIDDEN : kByUse[status & 3];
}

// An operator is listed once for each of its radios, in the same order in both lists.
M2MB_NET_RAT rat_of(const nas_found_network& found, const nas_network_scan_resp& answer) {
    const auto is_same = [&](const auto& entry) {
        return entry.mcc == found.mcc && entry.mnc == found.mnc;
    };
    auto before = std::count_if(answer.networks, &found, is_same);
    M2MB_NET_RAT rat = M2MB_NET_NO_RAT;
    for (const auto& entry : first(answer.radios, answer.radios_count)) {
        if (!is_same(entry)) continue;
        if (entry.radio == kRadioGsm) rat = M2MB_NET_GSM;
        if (entry.radio == kRadioUtran) rat = M2MB_NET_UTRAN;
        if (entry.radio == kRadioEutran) rat = M2MB_NET_EUTRAN;
        if (before-- == 0) break;
    }
    return rat;
}

}  // namespace

bool fill(M2MB_NET_CELLS_T& list, const nas_cell_location_resp& answer) {
    Cells cells(list);
    if (answer.gsm_present) add_cells(cells, answer.gsm);
    if (answer.utran_present) add_cells(cells, answer.utran);
    if (answer.lte_present) add_cells(cells, answer.lte);
    if (answer.other_lte_present) add_cells(cells, answer.other_lte);
    if (answer.lte_gsm_present) add_cells(cells, answer.lte_gsm);
    if (answer.lte_utran_present) add_cells(cells, answer.lte_utran);
    return cells.finish();
}

bool fill(M2MB_NET_NETWORKS_T& list, const nas_network_scan_resp& answer) {
    Chain<M2MB_NET_NETWORK_T> networks(list);
    for (const auto& found : first(answer.networks, answer.networks_count)) {
        auto node = m2mb::make<M2MB_NET_NETWORK_T>();
        if (node != nullptr) {
            *node = {found.mcc, found.mnc, availability_of(found.status), rat_of(found, answer),
                     nullptr};
        }
        networks.add(node.release());
    }
    return networks.finish();
}

void clear(M2MB_NET_CELLS_T& list) { free_nodes(list); }
void clear(M2MB_NET_NETWORKS_T& list) { free_nodes(list); }

}  // namespace network
