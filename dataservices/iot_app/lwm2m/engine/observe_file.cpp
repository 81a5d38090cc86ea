// The observations on flash: a record of 96 bytes for each watcher, also for an inactive one.
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/location/lwm2m/lwm2m.h"

IOTAPP_LOG_SOURCE("observe");

using namespace lwm2m_client;

namespace {

constexpr std::size_t kRecordSize = 96;
constexpr std::uint32_t kAllIds =
    LWM2M_URI_OBJECT | LWM2M_URI_INSTANCE | LWM2M_URI_RESOURCE | LWM2M_URI_RESOURCE_INSTANCE;

void write_attributes(ByteWriter& out, const lwm2m_attributes& attributes) {
    out.u8(attributes.set);
    out.u8(attributes.clear);
    out.fill(0, 2);
    out.le32(attributes.pmin);
    out.le32(attributes.pmax);
    out.fill(0, 4);
    for (const double value : {attributes.greater_than, attributes.less_than, attributes.step}) {
        out.le64(std::bit_cast<std::uint64_t>(value));
    }
}

void write_record(ByteWriter& out, const lwm2m_observed& observed, const lwm2m_watcher& watcher) {
    const lwm2m_uri& path = observed.path;
    write_attributes(out, watcher.attributes != nullptr ? *watcher.attributes : lwm2m_attributes{});
    out.le32(path.flags);
    for (const std::uint16_t id :
         {path.object_id, path.instance_id, path.resource_id, path.resource_instance_id}) {
        out.le16(id);
    }
    // What is on its way when the power goes counts as lost.
    const bool may_be_lost = watcher.awaits_acknowledgement();
    const auto& before = watcher.underway;
    const std::string_view token = watcher.token.view();
    out.text(token);
    out.fill(0, coap::kLongestToken - token.size() + 4);
    // What is held back does not outlast a restart: the value is due again then.
    const std::uint32_t held_s = watcher.stored_count != 0 ? periods_of(observed, watcher).pmin : 0;
    out.le64(may_be_lost ? before.sent_value : watcher.sent_value);
    out.le32(token.size());
    out.le32(may_be_lost ? before.last_time
                         : watcher.last_time - std::min(watcher.last_time, held_s));
    out.le32(watcher.counter);
    out.le16(watcher.last_message_id);
    out.le16(watcher.server->id);
    out.u8(watcher.is_active);
    out.u8(watcher.attributes != nullptr);
    out.le16(watcher.format);
    out.u8(watcher.pmin_wait_count);
    // Nothing else would tell that a text has changed.
    const bool is_marked = watcher.has_changed && !watcher.is_compared;
    out.u8(watcher.stored_count != 0 || may_be_lost || is_marked);
    out.fill(0, 2);
}

lwm2m_attributes read_attributes(ByteReader& in) {
    lwm2m_attributes attributes{};
    attributes.set = in.u8();
    attributes.clear = in.u8();
    in.skip(2);
    attributes.pmin = in.le32();
    attributes.pmax = in.le32();
    in.skip(4);
    for (double* value : {&attributes.greater_than, &attributes.less_than, &attributes.step}) {
        *value = std::bit_cast<double>(in.le64());
    }
    return attributes;
}

struct Record {
    explicit Record(ByteReader in)
        : attributes(read_attributes(in)),
          path{in.le32(), in.le16(), in.le16(), in.le16(), in.le16()} {
        in.copy(watcher.token.bytes, coap::kLongestToken);
        in.skip(4);
        watcher.last_value = watcher.sent_value = in.le64();
        token_length = in.le32();
        watcher.token.length = token_length;
        watcher.last_time = lwm2m_stored_time(in.le32());
        watcher.counter = in.le32();
        watcher.last_message_id = in.le16();
        short_id = in.le16();
        watcher.is_active = in.u8() != 0;
        has_attributes = in.u8() == 1;
        watcher.format = in.le16();
        watcher.pmin_wait_count = in.u8();
        watcher.has_changed = in.u8() == 1;
    }

    // No request could have made any other.
    bool is_sound() const {
        return token_length <= coap::kLongestToken && path.flags != 0 && path.flags <= kAllIds &&
               std::has_single_bit(path.flags + 1) && path.object_id != kSecurityObject;
    }

    lwm2m_attributes attributes;
    lwm2m_uri path;
    lwm2m_watcher watcher{};
    std::uint32_t token_length;
    std::uint16_t short_id;
    bool has_attributes;
};

bool restore(lwm2m_context* context, lwm2m_server* server, const Record& record) {
    if (!record.is_sound()) return false;
    heap::Ptr<lwm2m_attributes> attributes;
    if (record.has_attributes) {
        attributes.reset(static_cast<lwm2m_attributes*>(lwm2m_malloc(sizeof *attributes)));
        if (attributes == nullptr) return false;
        *attributes = record.attributes;
    }
    lwm2m_watcher* const watcher = prv_getWatcher(context, &record.path, server);
    if (watcher == nullptr) return false;
    const lwm2m_watcher before = std::exchange(*watcher, record.watcher);
    lwm2m_free(before.attributes);
    watcher->next = before.next;
    watcher->server = server;
    watcher->attributes = attributes.release();
    return true;
}

std::size_t count_watchers(const lwm2m_context& context) {
    std::size_t count = 0;
    for (const lwm2m_observed& observed : each(context.observed)) {
        for (const lwm2m_watcher* one = observed.watchers; one != nullptr; one = one->next) ++count;
    }
    return count;
}

// ---- The last position, which what observers were told is compared with at the next start

constexpr std::size_t kPositionSize = 48;

void store_position(lwm2m_context& context) {
    dxi_loc_fix fix;
    get_m2m_gps_data(&fix, nullptr, nullptr);
    if (fix.timestamp == context.stored_position_time) return;
    std::uint8_t bytes[kPositionSize];
    ByteWriter out(bytes);
    out.le64(fix.timestamp);
    for (const double value : {fix.latitude, fix.longitude, fix.altitude})
        out.le64(std::bit_cast<std::uint64_t>(value));
    for (const float value : {fix.accuracy, fix.speed, fix.bearing, fix.speed_accuracy})
        out.le32(std::bit_cast<std::uint32_t>(value));
    if (!replace_file(kPositionFile, bytes)) return LWM2M_LOG(ERROR, "Failed to store position");
    context.stored_position_time = fix.timestamp;
}

void restore_position(lwm2m_context& context) {
    std::uint8_t bytes[kPositionSize];
    if (File(kPositionFile, kEfsRead).read(bytes) != File::Read::kWhole) return;
    ByteReader in(bytes);
    dxi_loc_fix fix;
    fix.timestamp = context.stored_position_time = in.le64();
    for (double* value : {&fix.latitude, &fix.longitude, &fix.altitude})
        *value = std::bit_cast<double>(in.le64());
    for (float* value : {&fix.accuracy, &fix.speed, &fix.bearing, &fix.speed_accuracy})
        *value = std::bit_cast<float>(in.le32());
    // No fix would ever differ from a damaged number, and replace it.
    if (std::isnan(fix.latitude + fix.longitude + fix.altitude + fix.accuracy)) return;
    m2m_location_restore(fix);
}

int fail_to_store(const lwm2m_context& context) {
    LWM2M_LOG(ERROR, "Failed to open observation persistent storage");
    for (const lwm2m_observed& observed : each(context.observed)) {
        for (const lwm2m_watcher& watcher : each(observed.watchers)) {
            LWM2M_LOG(ERROR, "failed to sync observation of %hu on %s", watcher.server->id,
                      PathText(&observed.path).text);
        }
    }
    return -1;
}

}  // namespace

int observe_store_persistent(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), -1;
    const std::size_t size = count_watchers(*context) * kRecordSize;
    heap::Ptr<std::uint8_t> bytes(static_cast<std::uint8_t*>(lwm2m_malloc(size)));
    if (bytes == nullptr && size != 0) return fail_to_store(*context);
    ByteWriter out(bytes.get(), size);
    for (const lwm2m_observed& observed : each(context->observed)) {
        for (const lwm2m_watcher& watcher : each(observed.watchers)) {
            write_record(out, observed, watcher);
        }
    }

    auto& stored = context->stored_observations;
    if (stored.is_known && std::ranges::equal(out.written(), std::span(stored.bytes, stored.size)))
        return 0;
    store_position(*context);  // first: it must not be older than what they were told
    if (!replace_observers(kObservationFile, out.written())) return fail_to_store(*context);
    lwm2m_free(std::exchange(stored, {true, bytes.release(), size}).bytes);
    return 0;
}

int observe_restore_persistent(lwm2m_context* context) {
    if (context == nullptr || context->servers == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), -1;
    restore_position(*context);
    File file(kObservationFile, kEfsRead);
    if (!file.is_open())
        return LWM2M_LOG(ERROR, "failed to open observation persistent storage"), -1;
    for (std::uint8_t bytes[kRecordSize]; file.read(bytes) == File::Read::kWhole;) {
        const Record record{ByteReader(bytes)};
        lwm2m_server* const server = lwm2m_idlist_find(context->servers, record.short_id);
        if (server != nullptr && !restore(context, server, record))
            LWM2M_LOG(ERROR, "failed to restore a observation by %hu", record.short_id);
    }
    return 0;
}

void lwm2m_client::persist_observations(lwm2m_context* context) {
    if (cfg_info.per_regstatus_feat) observe_store_persistent(context);
}
