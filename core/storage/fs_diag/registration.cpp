#include <algorithm>
#include <array>

#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/task/diag.h"
#include "core/storage/fs_diag/fs_diag.h"

namespace {

constexpr std::size_t kHeaderSize = 4;

void* serve(const void* packet, std::uint16_t length) {
    const std::uint16_t code = diagpkt_subsys_get_cmd_code(packet);
    const fs_diag_row* row = std::find_if(std::begin(kFsDiagRows), std::end(kFsDiagRows),
                                          [=](const fs_diag_row& one) { return one.code == code; });
    const fs_diag_request whole(static_cast<const std::uint8_t*>(packet), length);
    std::array<std::uint8_t, kFsDiagLongestAnswer> answer;
    const std::size_t size = row->handler(whole.subspan(kHeaderSize), answer);

    auto* response = static_cast<std::uint8_t*>(
        diagpkt_subsys_alloc(kFsDiagSubsystem, code, kHeaderSize + size));
    if (response != nullptr) std::copy_n(answer.begin(), size, response + kHeaderSize);
    return response;
}

std::array<diagpkt_user_tbl_entry, std::size(kFsDiagRows)> g_rows;
constexpr diagpkt_master_tbl kTable{
    .subsys_id = kFsDiagSubsystem, .count = g_rows.size(), .table = g_rows.data()};

}  // namespace

void efs_rcinit_group_3_func() {
    std::transform(std::begin(kFsDiagRows), std::end(kFsDiagRows), g_rows.begin(),
                   [](const fs_diag_row& row) -> diagpkt_user_tbl_entry {
                       return {row.code, row.code, row.handler == nullptr ? nullptr : serve};
                   });
    fs_diag_set_lock(diag_is_security_locked);
    diag_on_host_left(fs_diag_close_all);
    diagpkt_tbl_reg(&kTable);
}
