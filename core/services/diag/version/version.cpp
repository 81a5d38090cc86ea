#include "core/services/diag/version/version.h"

#include "core/services/diag/diagpkt/diagpkt.h"

namespace {

constexpr diagpkt_user_tbl_entry kRows[] = {{0, 0, nullptr}};
constexpr diagpkt_master_tbl kTable{.subsys_id = 99, .count = 1, .proc_id = 128, .table = kRows};

}  // namespace

void version_diagpkt_init() { diagpkt_tbl_reg(&kTable); }
