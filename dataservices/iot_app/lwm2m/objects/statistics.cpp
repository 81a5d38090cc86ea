// Object 7, Connectivity Statistics: what all data calls have moved since a server said "start".
#include <algorithm>
#include <utility>

#include "core/buses/dsr/dsr.h"
#include "core/services/timetick/units.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/iot_dss/iot_dss.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"

IOTAPP_LOG_SOURCE("object_connectivity_stat");

using namespace lwm2m_client;

namespace {

constexpr const char* kDeletedMarker = marker_of(kConnectivityStatisticsObject);
constexpr std::uint64_t kKilobyte = 1024;
constexpr std::uint32_t kWorkPriority = 2;

enum Resource : std::uint16_t {
    kSent = 2,
    kReceived = 3,
    kAverageSize = 5,
    kStart = 6,
    kStop = 7,
    kPeriod = 8,
};
constexpr std::uint16_t kAll[] = {kSent, kReceived, kAverageSize, kStart, kStop, kPeriod};
constexpr std::uint16_t kReadable[] = {kSent, kReceived, kAverageSize, kPeriod};
constexpr std::uint16_t kWritable[] = {kPeriod};

struct Counter {
    // An APN's counters are missing while it has no call, and go on with the next one.
    void advance(std::uint64_t now) {
        if (now > last) total += now - std::exchange(last, now);
    }

    std::uint64_t last, total;
};

struct Statistics : lwm2m_instance {
    Counter sent, received, messages;
    std::uint32_t period_s;  // 0: no limit
    bool is_collecting;
    timer_type timer;
};

std::optional<dss_statistics> query() {
    dss_statistics now{};
    if (iot_dss_get_pkt_stats(&now) == 0) return now;
    LWM2M_LOG(ERROR, "Failed to get Packet Stats\n");
    return {};
}

// What the calls had counted when a collection ended.
struct {
    dsr_t work;                // asks for it at the end of the period
    std::uint32_t collection;  // the newest; an earlier one's end comes too late
    bool is_stopped;
    std::optional<dss_statistics> last;
} ending;

void take_last(void*, std::uint32_t collection) {
    const auto last = query();  // without an answer the next read asks again
    if (collection != ending.collection || ending.is_stopped) return;
    ending.is_stopped = true;
    ending.last = last;
}

void conn_s_period_expired(std::uint32_t) { dsr_enqueue(ending.work, ending.collection); }

std::uint64_t packets(const dss_statistics& counts) {
    return std::uint64_t{counts.packets_sent} + counts.packets_received;
}

std::uint64_t average_size(const Statistics& figures) {
    const std::uint64_t messages = figures.messages.total;
    return messages != 0 ? (figures.sent.total + figures.received.total) / messages : 0;
}

bool conn_s_reset_counters(Statistics& figures) {
    LWM2M_LOG(HIGH, "Resetting counters\n");
    const auto now = query();
    if (!now) return false;
    LWM2M_LOG(HIGH, "Started to collect pkt stats\n");
    figures.sent = {now->bytes_sent, 0};
    figures.received = {now->bytes_received, 0};
    figures.messages = {packets(*now), 0};
    figures.is_collecting = true;
    return true;
}

bool update(Statistics& figures) {
    if (!figures.is_collecting) return LWM2M_LOG(ERROR, "collectDataStarted is false\n"), true;
    if (ending.is_stopped) LWM2M_LOG(HIGH, "collectDataStopped is true\n");
    const auto now = ending.last ? ending.last : query();
    if (!now) return false;
    if (ending.is_stopped) ending.last = now;
    const auto before = static_cast<long>(figures.messages.last);
    figures.sent.advance(now->bytes_sent);
    figures.received.advance(now->bytes_received);
    figures.messages.advance(packets(*now));
    LWM2M_LOG(HIGH, "txDataByte: %lld,  bytes_tx: %lld\n", figures.sent.total, now->bytes_sent);
    LWM2M_LOG(HIGH, "rxDataByte: %lld   bytes_rx: %lld\n", figures.received.total,
              now->bytes_received);
    LWM2M_LOG(HIGH, "messageCount : %d pkts_rx :%u  pkts_tx: %u  prvMessageCount: %ld\n",
              static_cast<int>(packets(*now)), now->packets_received, now->packets_sent, before);
    LWM2M_LOG(HIGH, "avrMessageSize: %d \n", static_cast<int>(average_size(figures)));
    return true;
}

// For a resource that lacks the operation.
std::uint8_t refusal(std::uint16_t resource) {
    return std::ranges::count(kAll, resource) != 0 ? coap::kMethodNotAllowed : coap::kNotFound;
}

std::uint8_t prv_conn_s_set_value(lwm2m_value& value, Statistics& figures) {
    if (!update(figures)) return coap::kInternalError;
    switch (value.id) {
        case kSent:
            return give_int(figures.sent.total / kKilobyte, value);
        case kReceived:
            return give_int(figures.received.total / kKilobyte, value);
        case kAverageSize:
            return give_int(average_size(figures), value);
        case kPeriod:
            return give_int(figures.period_s, value);
        default:
            return refusal(value.id);
    }
}

std::uint8_t prv_read(std::uint16_t id, int* count, lwm2m_value** values, lwm2m_object* object,
                      std::uint16_t, lwm2m_server*) {
    auto* const figures = object->find<Statistics>(id);
    if (figures == nullptr) return coap::kNotFound;
    return read_each(kReadable, count, values,
                     [=](lwm2m_value& value) { return prv_conn_s_set_value(value, *figures); });
}

std::uint8_t prv_conn_s_discover(std::uint16_t id, int* count, lwm2m_value** values,
                                 lwm2m_object* object, lwm2m_server*) {
    if (object->find(id) == nullptr) return coap::kNotFound;
    return read_each(kAll, count, values, [](lwm2m_value& value) {
        return first_other({&value, 1}, kAll) ? coap::kNotFound : coap::kContent;
    });
}

bool prv_conn_s_check_resources(Values values, bool is_bootstrap) {
    const auto other = is_bootstrap ? std::nullopt : first_other(values, kWritable);
    if (other) LWM2M_LOG(HIGH, "LWM2M_LOG: failed for resource id %d\n", *other);
    return !other;
}

std::uint8_t prv_conn_s_write_resources(Statistics& figures, Values values) {
    return write_each(values, [&](const lwm2m_value& value) {
        if (value.id == kPeriod) return take_int(value, figures.period_s);
        return values.size() == 1 ? refusal(value.id) : std::uint8_t{coap::kChanged};
    });
}

std::uint8_t prv_conn_s_write(std::uint16_t id, int count, lwm2m_value* values,
                              lwm2m_object* object, std::uint16_t, std::uint8_t,
                              bool is_bootstrap) {
    auto* const figures = object->find<Statistics>(id);
    if (figures == nullptr) return coap::kNotFound;
    if (!prv_conn_s_check_resources(Values(values, count), is_bootstrap)) {
        LWM2M_LOG(ERROR, "LWM2M_LOG :Write operation failed due to write on Readable resource. \n");
        return coap::kMethodNotAllowed;
    }
    return prv_conn_s_write_resources(*figures, Values(values, count));
}

bool stop(Statistics& figures) {
    if (ending.is_stopped) return true;
    const auto last = query();
    if (!last) return false;
    timer_clr_64(&figures.timer, units::kSeconds);
    ending.is_stopped = true;
    ending.last = last;
    return true;
}

bool start(Statistics& figures) {
    LWM2M_LOG(HIGH, "Exec start operation\n");
    if (figures.period_s != 0 && ending.work == nullptr &&
        !dsr_create(&ending.work, take_last, nullptr, kWorkPriority, kDsrWorkLoop)) {
        return false;
    }
    if (!conn_s_reset_counters(figures)) return false;
    timer_clr_64(&figures.timer, units::kSeconds);
    ++ending.collection;
    ending.last.reset();
    ending.is_stopped = figures.period_s != 0 && timer_try_set_64(&figures.timer, figures.period_s,
                                                                  0, units::kSeconds) != kTimerOk;
    return !ending.is_stopped;
}

std::uint8_t prv_exec(std::uint16_t id, std::uint16_t resource, const std::uint8_t*, std::size_t,
                      lwm2m_object* object) {
    auto* const figures = object->find<Statistics>(id);
    if (figures == nullptr) return coap::kNotFound;
    if (resource == kStart) return start(*figures) ? coap::kChanged : coap::kInternalError;
    if (resource == kStop) return stop(*figures) ? coap::kChanged : coap::kInternalError;
    return refusal(resource);
}

std::uint8_t conn_s_change(const lwm2m_value* value, lwm2m_object*) {
    const bool is_figure =
        value->id == kSent || value->id == kReceived || value->id == kAverageSize;
    return is_figure ? coap::kChanged : coap::kNotFound;
}

Statistics* add_instance(lwm2m_object* object) {
    auto* const figures = object->add<Statistics>(0);
    if (figures != nullptr)
        timer_def_osal(&figures->timer, &timer_group, kTimerNotifyFunc1, conn_s_period_expired, 0);
    return figures;
}

void clean(lwm2m_object* object) {
    auto* const figures = object->take<Statistics>(0);
    if (figures == nullptr) return;
    LWM2M_LOG(HIGH, "Stop to collect pkt stats and reset\n");
    timer_undef(&figures->timer);
    lwm2m_free(figures);
}

std::uint8_t prv_conn_s_create(std::uint16_t id, int count, lwm2m_value* values,
                               lwm2m_object* object, bool) {
    if (object->instances != nullptr)
        return LWM2M_LOG(ERROR, "Connectivity Statistics object instance exist\n"),
               coap::kBadRequest;
    if (id != 0) return coap::kBadRequest;
    Statistics* const figures = add_instance(object);
    if (figures == nullptr) return coap::kInternalError;
    if (prv_conn_s_write_resources(*figures, Values(values, count)) != coap::kChanged) {
        LWM2M_LOG(ERROR, "LWM2M_LOG :Creating instance failed \n");
        clean(object);
        return coap::kBadRequest;
    }
    efs_unlink(kDeletedMarker);
    return coap::kCreated;
}

std::uint8_t prv_conn_s_delete(std::uint16_t id, lwm2m_object* object) {
    return delete_and_mark(*object, id, kDeletedMarker);
}

}  // namespace

lwm2m_object* get_object_conn_s() {
    lwm2m_object* const object = new_object(kConnectivityStatisticsObject);
    if (object == nullptr) return nullptr;
    object->read = prv_read;
    object->discover = prv_conn_s_discover;
    object->write = prv_conn_s_write;
    object->execute = prv_exec;
    object->create = prv_conn_s_create;
    object->remove = prv_conn_s_delete;
    object->change = conn_s_change;
    object->clean = clean;
    if (file_exists(kDeletedMarker) || add_instance(object) != nullptr) return object;
    free_object(object);
    return nullptr;
}
