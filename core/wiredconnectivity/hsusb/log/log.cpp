/*
 * Makes the text logs and gives out their handles. create_log finds name and size in a table by
 * the number of the log type, stores the handle and adds the size to a total. log_line in the
 * header fetches the handle for each line and writes nothing while it is null.
 */
#include "core/wiredconnectivity/hsusb/log/log.h"

#include <iterator>

namespace hsu {
namespace {

struct Kind {
    const char* name;
    std::uint32_t bytes = 1024;
};
// The order must be that of Log: the network instances take places 0 to 15, and kBam is 16.
constexpr Kind kKinds[] = {
    {"usb_pcx_if_0"},   {"usb_pcx_if_1"},   {"usb_pcx_if_2"},    {"usb_pcx_if_3"},
    {"usb_pcx_if_4"},   {"usb_pcx_if_5"},   {"usb_pcx_if_6"},    {"usb_pcx_if_7"},
    {"usb_pcx_if_8"},   {"usb_pcx_if_9"},   {"usb_pcx_if_10"},   {"usb_pcx_if_11"},
    {"usb_pcx_if_12"},  {"usb_pcx_if_13"},  {"usb_pcx_if_14"},   {"usb_pcx_if_15"},
    {"usb_bam", 2048},  {"usb_bus", 4096},  {"usb_data", 16384}, {"usb_snps_ctrl"},
    {"usb_snps", 2048}, {"usb_ser4"},       {"usb_reg", 16384},  {"usb_audio", 16},
    {"usb_dbg_e"},      {"usb_eng", 16384},
};

ULogHandle handles[std::size(kKinds)];
std::uint32_t total_bytes = 0;

std::uint32_t index_of(Log type) {
    const auto index = static_cast<std::uint32_t>(type);
    HSU_ASSERT(index < std::size(kKinds));
    return index;
}

}  // namespace

// When none of them exists yet, these nine add 60416 bytes to the total.
void start_text_logs() {
    using enum Log;
    for (const Log type :
         {kBam, kBus, kData, kControl, kController, kSer4, kRegisters, kFailures, kEngineering}) {
        create_log(type);
    }
}

void create_log(Log type) {
    const Kind& kind = kKinds[index_of(type)];
    ULogHandle& log = handles[index_of(type)];
    // A second call keeps the log and does not count its size again.
    if (log != nullptr) return;
    HSU_ASSERT(ULogFront_CreateLog(&log, kind.name, kind.bytes, 0, 0) == kULogOk);
    total_bytes += kind.bytes;
    ulog_print(log, "ulog_type %s, total_ulog %u, init_success", kind.name, total_bytes);
}

std::uint32_t log_bytes() { return total_bytes; }

ULogHandle log_handle(Log type) { return handles[index_of(type)]; }

}  // namespace hsu

void hsu_err_fatal() { HSU_LOG(kBus, "%s, ERROR_FATAL"); }
