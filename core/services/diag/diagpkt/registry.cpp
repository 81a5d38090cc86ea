#include "core/services/diag/diagpkt/registry.h"

#include <array>

#include "platform/kernel/kernel.h"

namespace {

std::array<const diagpkt_master_tbl*, 128> tables;
std::size_t table_count = 0;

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
    if (table != nullptr && table->proc_id == kDiagNone) table->proc_id = kDiagHere;
    diagpkt_tbl_reg(table);
}

diagpkt_handler diagpkt::find_handler(const Address& address) {
    for (std::size_t i = 0; i < table_count; ++i) {
        if (!serves(*tables[i], address)) continue;
        for (std::size_t row = 0; row < tables[i]->count; ++row) {
            const diagpkt_user_tbl_entry& entry = tables[i]->table[row];
            if (entry.cmd_code_lo <= address.code && address.code <= entry.cmd_code_hi) {
                return entry.handler;
            }
        }
    }
    return nullptr;
}
