// The commands of the diagnostic service itself.
#include <iterator>

#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/log/log.h"
#include "core/services/diag/msg_service/msg_service.h"
#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/task.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint16_t kOwnSubsystem = 18;

void* echo(const void* request, std::uint16_t length) {
    void* response = diagpkt_alloc(0, length);
    if (response != nullptr) ByteWriter(response, length).bytes(request, length);
    return response;
}

constexpr diagpkt_user_tbl_entry kMaskRows[] = {
    {125, 125, msg_config_command},
    {115, 115, log_mask_command},
    {96, 96, event_report_command},
    {129, 130, event_mask_command},
};
constexpr diagpkt_user_tbl_entry kStreamMaskRows[] = {
    {96, 96, event_stream_mask_command},
    {98, 98, log_stream_mask_command},
    {97, 97, msg_stream_config_command},
};
constexpr diagpkt_user_tbl_entry kRows[] = {
    {520, 520, msg_built_masks_command},
    {522, 522, msg_ranges_command},
    {2054, 2054, msg_built_masks_command},
    {2056, 2056, msg_ranges_command},
    {3591, 3591, msg_built_masks_command},
    {3593, 3593, msg_ranges_command},
    {5138, 5138, msg_built_masks_command},
    {5140, 5140, msg_ranges_command},
    {526, 526, diag::start_thread_command},
    {536, 536, echo},  // the framing changes when the answer has left
};

constexpr diagpkt_master_tbl kTables[] = {
    {.count = std::size(kMaskRows), .proc_id = kDiagEverywhere, .table = kMaskRows},
    {.subsys_id = kOwnSubsystem,
     .count = std::size(kStreamMaskRows),
     .proc_id = kDiagEverywhere,
     .table = kStreamMaskRows},
    {.subsys_id = kOwnSubsystem, .count = std::size(kRows), .table = kRows},
};

}  // namespace

void diag::commands_register() {
    for (const diagpkt_master_tbl& table : kTables) diagpkt_tbl_reg(&table);
}
