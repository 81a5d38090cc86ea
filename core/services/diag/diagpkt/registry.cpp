/*
 * Keeps two fixed lists, one of command tables and one of command rows that the peer serves, and
 * looks addresses up in both. find() walks the tables in the order of their registration and
 * returns the first row that holds the code, so an earlier table hides a later one. Each list has
 * 128 places and drops further entries without a report.
 */
#include "core/services/diag/diagpkt/registry.h"

#include <algorithm>
#include <array>
#include <span>

#include "core/services/diag/diagpkt/dispatch.h"
#include "platform/kernel/kernel.h"

namespace {

std::array<const diagpkt_master_tbl*, 128> tables;
std::size_t table_count = 0;

struct PeerRow {
    std::uint16_t kind, subsystem, first, last;
};
std::array<PeerRow, 128> peer_rows;
std::size_t peer_row_count = 0;

// A table with another proc_id takes up a place but never matches.
bool serves(const diagpkt_master_tbl& table, const diagpkt::Address& address) {
    return table.subsys_id == address.subsystem && table.cmd_code == address.kind &&
           (table.proc_id == kDiagHere || table.proc_id == kDiagEverywhere);
}

}  // namespace

// Start-up rows register before the diagnostic task exists, so no lock of its own is taken.
void diagpkt_tbl_reg(const diagpkt_master_tbl* table) {
    if (table == nullptr || table->count == 0) return;
    const kernel::InterruptLock lock;
    if (table_count < tables.size()) tables[table_count++] = table;
}

void diagpkt_tbl_reg_dflt(diagpkt_master_tbl* table) {
    // Has to come before any lookup, since serves() passes over a table still marked kDiagNone.
    if (table != nullptr && table->proc_id == kDiagNone) table->proc_id = kDiagHere;
    diagpkt_tbl_reg(table);
}

void diagpkt_peer_reg(std::uint16_t kind, std::uint16_t subsystem, std::uint16_t first,
                      std::uint16_t last) {
    if (peer_row_count < peer_rows.size())
        peer_rows[peer_row_count++] = {kind, subsystem, first, last};
}
// The old rows stay in the array; peer_serves() looks no further than the count.
void diagpkt_peer_forget() { peer_row_count = 0; }

bool diagpkt::peer_serves(const Address& address) {
    return std::ranges::any_of(std::span(peer_rows).first(peer_row_count), [&](const PeerRow& row) {
        return row.kind == address.kind && row.subsystem == address.subsystem &&
               row.first <= address.code && address.code <= row.last;
    });
}

diagpkt::Match diagpkt::find(const Address& address) {
    for (std::size_t i = 0; i < table_count; ++i) {
        if (!serves(*tables[i], address)) continue;
        for (std::size_t row = 0; row < tables[i]->count; ++row) {
            const diagpkt_user_tbl_entry& entry = tables[i]->table[row];
            // Both ends belong to the row, so a single command has equal bounds.
            if (entry.cmd_code_lo <= address.code && address.code <= entry.cmd_code_hi) {
                return {tables[i], entry.handler};
            }
        }
    }
    return {};
}
