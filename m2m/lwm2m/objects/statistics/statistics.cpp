#include "m2m/lwm2m/objects/statistics/statistics.h"

#include <algorithm>
#include <cstring>

#include "m2m/lwm2m/objects/statistics/collector.h"
#include "m2m/lwm2m/services/received_sms.h"

using namespace lwm2m::objects;

namespace lwm2m::statistics {
namespace {

enum : int {
    kMessagesSent = 0,
    kMessagesReceived = 1,
    kDataSent = 2,
    kDataReceived = 3,
    kLargestMessage = 4,
    kAverageMessage = 5,
    kStart = 6,
    kStop = 7,
    kPeriod = 8,
};

constexpr Resource kResources[] = {
    {kMessagesSent, "SMS Tx Counter", kInteger, 0, 1, kRead, is_for<kForAtt, kForBrant>},
    {kMessagesReceived, "SMS Rx Counter", kInteger, 0, 1, kRead, is_for<kForAtt, kForBrant>},
    {kDataSent, "Tx Data", kInteger, 0, 1, kRead},
    {kDataReceived, "Rx Data", kInteger, 0, 1, kRead},
    {kLargestMessage, "Max Message Size", kInteger, 0, 1, kRead, is_for<kForAtt>},
    {kAverageMessage, "Average Message Size", kInteger, 0, 1, kRead, is_for<kForAtt>},
    {kStart, "Start", kNone, 1, 1, kExecute},
    {kStop, "Stop", kNone, 1, 1, kExecute},
    {kPeriod, "Collection Period", kInteger, 0, 1, kReadWrite, is_for<kForAtt, kForBrant>},
};

struct Settings {
    std::uint64_t period_seconds;  // of the next Start
};

int serve_count(Call& call, std::optional<std::uint64_t> count, std::uint32_t unit = 1) {
    return count ? call.serve(static_cast<std::int32_t>(*count / unit)) : kInternalError;
}

int read(Call& call) {
    constexpr std::uint32_t kKibibyte = 1024;
    switch (call.resource) {
        case kMessagesSent:
            return serve_count(call, sample_totals().messages_sent);
        case kMessagesReceived:
            return serve_count(call, lwm2m_sms_get_rx_count());
        case kDataSent:
            return serve_count(call, sample_totals().bytes_sent, kKibibyte);
        case kDataReceived:
            return serve_count(call, sample_totals().bytes_received, kKibibyte);
        case kLargestMessage:
        case kAverageMessage:
            return serve_count(call, 0);  // not measured
        case kPeriod:
            return serve_count(call, call.data<Settings>().period_seconds);
    }
    return kInternalError;
}

int write(Call& call) {
    if (call.resource != kPeriod) return kInternalError;
    std::uint64_t& period = call.data<Settings>().period_seconds;
    period = 0;
    std::memcpy(&period, call.value.data(), std::min(call.value.size(), sizeof period));
    return kChanged;
}

int execute(Call& call) {
    if (call.resource == kStop) {
        stop_collecting();
        return kOk;
    }
    if (call.resource != kStart) return kInternalError;
    const std::uint64_t period_s =
        std::min<std::uint64_t>(call.data<Settings>().period_seconds, UINT32_MAX);
    return StartTimerCollector(call.client, period_s * 1000) == 0 ? kOk : kInternalError;
}

constexpr Object kStatistics{
    .id = kObject,
    .name = "Connectivity Statistics",
    .minimum = 0,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_ConnStatsObject_Handler,
    .trace_source = "brant_conn_stats_object",
    .delete_trace = "ConnStats Delete Instance %d Required.",
    .new_data = make_data<Settings>,
    // The collector must not use the agent's handles behind its end.
    .tear_down = [](const Instance&) { abandon_collecting(); },
    .read = read,
    .write = write,
    .execute = execute,
};

}  // namespace
}  // namespace lwm2m::statistics

using lwm2m::statistics::kStatistics;

void Brant_ConnStatsObject_Define(TarnStaticClient* client) {
    if (is_for<lwm2m::kForAtt, lwm2m::kForTmo, lwm2m::kForBrant>()) define<kStatistics>(client);
}
void Brant_ConnStatsObject_Start(TarnStaticClient* client) {
    if (is_for<lwm2m::kForAtt, lwm2m::kForTmo, lwm2m::kForBrant>()) {
        make_instance(client, kStatistics, 0);
    }
}
LWM2M_OBJECT_HANDLER(Brant_ConnStatsObject_Handler, kStatistics)
