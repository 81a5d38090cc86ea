// Which servers observe the objects of applications. A server does not ask again as long as its
// registration lasts. That may outlast an application and, with `PER_REGSTATUS_FEAT`, the module's
// restart. So whoever brings an object back is told of them.
#include <algorithm>
#include <cstring>
#include <tuple>
#include <utility>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/service/registry.h"

IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

constexpr std::size_t kRecordSize = 24, kShortIdSize = 2;
constexpr std::size_t kMostOfAll = 1024;  // watchers, also of applications that have ended
constexpr int kMostAtOnce = 10;  // are told: each callback takes a while, in which nobody is served
constexpr std::uint32_t kQuietSeconds = 5;

struct Watcher {
    Watcher* next;
    lwm2m_handle application;    // that knows of it
    bool is_due;                 // to be told
    bool is_put_off;             // as the application had no room
    bool has_ended;              // with its server; the application has yet to hear of that
    std::uint32_t registration;  // in which the server has asked, by number
    // The CoAP message ids of the last ones: more may have left when the first one's reset comes.
    std::uint16_t notifications[4];
    lwm2m_info request;  // without a payload
};
Watcher* watchers;  // the newest first
bool is_loaded, is_unsaved;
std::uint32_t last_change;

using Id = std::span<const std::uint8_t>;

Id id_of(const lwm2m_info& message) { return {message.msg_id, message.msg_id_len}; }

std::uint16_t server_of(Id id) {
    return id.size() < kShortIdSize ? kNoId : ByteReader(id.last(kShortIdSize)).le16();
}

template <class Predicate>
bool drop(Predicate goes) {
    bool has_dropped = false;
    for (Watcher** link = &watchers; *link != nullptr;) {
        if (goes(**link)) {
            lwm2m_free(std::exchange(*link, (*link)->next));
            has_dropped = true;
        } else {
            link = &(*link)->next;
        }
    }
    return has_dropped;
}

Watcher* find(Id id) {
    Watcher* watcher = watchers;
    while (watcher != nullptr && !std::ranges::equal(id_of(watcher->request), id))
        watcher = watcher->next;
    return watcher;
}

// Whose it is, and of what.
auto subject_of(const lwm2m_info& request) {
    return std::tuple(server_of(id_of(request)), request.obj_mask, request.object_id,
                      request.instance_id, request.resource_id, request.resource_instance_id);
}

// By a newer one of the same server for the same path, which has another token.
bool is_replaced(const Watcher& watcher) {
    const Watcher* newest = watchers;
    while (subject_of(newest->request) != subject_of(watcher.request)) newest = newest->next;
    return newest != &watcher;
}

// An observation in another format, or whose end an application had no room to hear of, lasts until
// the server resets a notification.
bool is_over(const Watcher& watcher) {
    return find_application(watcher.application) == nullptr && is_replaced(watcher);
}

// Nobody needs it: its server or its instance has gone, or the server has replaced it.
bool is_idle(const Watcher& watcher) {
    const lwm2m_info& request = watcher.request;
    const bool is_of_all = (request.obj_mask & LWM2M_URI_INSTANCE) == 0;
    bool has_instance = false;
    for (const lwm2m_app_ctx& application : each(applications)) {
        has_instance |=
            is_of_all ? lwm2m_idlist_find(application.objects, request.object_id) != nullptr
                      : is_listed(application.objects, request.object_id, request.instance_id);
    }
    return !has_instance || find_server(server_of(id_of(request))) == nullptr ||
           watcher.has_ended || is_replaced(watcher);
}

// Its server has taken a registration since: it may have forgotten it, or go on with it.
bool is_doubtful(const Watcher& watcher) {
    const lwm2m_server* const server = find_server(server_of(id_of(watcher.request)));
    return server != nullptr && server->registrations != watcher.registration;
}

// Whether the server has answered the update that lists the instance. An application that notified
// a silent one would have to wait, and the others with it.
bool is_up_to_date(const lwm2m_server& server) {
    return server.status == STATE_REGISTERED && server.is_connected() &&
           !server.knows_old_address && (server.changes & kUpdateNeeded) == 0;
}

Watcher* add(Watcher*& place, lwm2m_handle application, const lwm2m_info& request) {
    const lwm2m_server* const server = find_server(server_of(id_of(request)));
    const std::uint32_t registration = server != nullptr ? server->registrations : 0;
    auto* const made = static_cast<Watcher*>(lwm2m_malloc(sizeof(Watcher)));
    if (made == nullptr) return nullptr;
    *made = {place, application, false, false, false, registration, {}, request};
    made->request.payload = nullptr;
    made->request.payload_length = 0;
    return place = made;
}

// ---- The file

void write_record(ByteWriter& out, const lwm2m_info& request) {
    out.u8(request.obj_mask);
    out.u8(request.msg_id_len);
    for (const std::uint16_t value :
         {request.object_id, request.instance_id, request.resource_id, request.resource_instance_id,
          request.coap_message_id, request.content_format}) {
        out.le16(value);
    }
    out.bytes(request.msg_id, sizeof request.msg_id);
}

lwm2m_info read_record(Id record) {
    ByteReader in(record);
    lwm2m_info request;
    std::memset(&request, 0, sizeof request);  // a module sees the gaps too
    request.msg_type = LWM2M_MSG_OBSERVE;
    request.obj_mask = in.u8();
    request.msg_id_len = std::min<std::uint8_t>(in.u8(), sizeof request.msg_id);
    for (std::uint16_t* const value :
         {&request.object_id, &request.instance_id, &request.resource_id,
          &request.resource_instance_id, &request.coap_message_id, &request.content_format}) {
        *value = in.le16();
    }
    in.copy(request.msg_id, sizeof request.msg_id);
    return request;
}

// A server may observe hundreds of values in a row, and the file is written whole: for the first,
// and behind the last one. Between it is missing, and without it the next start registers anew.
void note_change() {
    if (!cfg_info.per_regstatus_feat) return;
    const std::uint32_t now = lwm2m_gettime();
    const bool is_first = now - std::exchange(last_change, now) > kQuietSeconds;
    const bool was_saved = !std::exchange(is_unsaved, true);
    if (is_first) return save_watchers();
    if (was_saved) efs_unlink(kApplicationWatchersFile);
}

void load() {
    if (std::exchange(is_loaded, true) || !cfg_info.per_regstatus_feat) return;
    File file(kApplicationWatchersFile, kEfsRead);
    std::uint8_t record[kRecordSize];
    Watcher** end = &watchers;
    for (std::size_t count = 0;
         file.is_open() && count < kMostOfAll && file.read(record) == File::Read::kWhole; ++count) {
        if (add(*end, 0, read_record(record)) == nullptr) return;
        end = &(*end)->next;
    }
}

// Tells its application first. False, and nothing, when that has no room to hear of it.
bool end(const Watcher& watcher) {
    lwm2m_info end;
    std::memset(&end, 0, sizeof end);  // a module sees the gaps too
    end.msg_type = LWM2M_MSG_CANCEL_OBSERVE;
    end.msg_id_len = watcher.request.msg_id_len;
    std::ranges::copy(watcher.request.msg_id, end.msg_id);
    lwm2m_app_ctx* const application = find_application(watcher.application);
    if (application != nullptr && deliver(*application, end) == LWM2M_NO_MEMORY) return false;
    drop([&](const Watcher& it) { return std::ranges::equal(id_of(it.request), id_of(end)); });
    return true;
}

void tell_ends() {
    int left = kMostAtOnce;
    for (Watcher* it = watchers; it != nullptr;) {
        const bool is_told = it->has_ended && end(*it);
        if (is_told && --left == 0) return raise(LWM2M_STEP_IND);  // for the others
        it = is_told ? watchers : it->next;
    }
}

}  // namespace

bool lwm2m_service::make_room(lwm2m_handle application, const lwm2m_info& request) {
    load();
    if (find(id_of(request)) != nullptr) return true;  // it takes that one's place
    const auto has_room = [](std::size_t most, auto counts) {
        std::size_t count = 0;
        for (const Watcher& it : each(watchers)) count += counts(it);
        if (count < most) return true;
        const auto end_oldest = [=](bool (*may_go)(const Watcher&)) {
            const Watcher* oldest = nullptr;
            for (const Watcher& it : each(watchers)) {
                if (counts(it) && may_go(it)) oldest = &it;
            }
            return oldest != nullptr && end(*oldest);
        };
        return end_oldest(is_idle) || end_oldest(is_doubtful);
    };
    return has_room(kMostWatchers,
                    [=](const Watcher& it) { return it.application == application; }) &&
           has_room(kMostOfAll, [](const Watcher&) { return true; });
}

void lwm2m_service::note_watcher(lwm2m_handle application, const lwm2m_info& request) {
    load();
    const bool begins = request.msg_type == LWM2M_MSG_OBSERVE;
    const Id id = id_of(request);
    bool has_changed = drop(is_over);
    has_changed |=
        drop([=](const Watcher& it) { return std::ranges::equal(id_of(it.request), id); });
    if (begins) add(watchers, application, request);
    if (begins || has_changed) note_change();
}

void lwm2m_service::end_replaced(lwm2m_handle handle, const lwm2m_info& request) {
    load();
    const auto is_ended = [&](const Watcher& it) {
        return it.application == handle && subject_of(it.request) == subject_of(request) &&
               it.request.content_format == request.content_format &&
               !std::ranges::equal(id_of(it.request), id_of(request));
    };
    for (Watcher* it = watchers; it != nullptr;) {
        const bool has_ended = is_ended(*it) && find_application(handle) != nullptr && end(*it);
        it = has_ended ? watchers : it->next;  // the callback may have changed them
    }
}

void lwm2m_service::note_answer(const lwm2m_app_data& answer, std::uint16_t message_id) {
    Watcher* const watcher = find({answer.msg_id, answer.msg_id_len});
    if (watcher == nullptr) return;
    std::ranges::rotate(watcher->notifications, std::end(watcher->notifications) - 1);
    watcher->notifications[0] = message_id;
    if (answer.code < coap::kBadRequest) return;
    drop([=](const Watcher& it) { return &it == watcher; });
    note_change();
}

void lwm2m_service::end_watcher(lwm2m_info& reset) {
    if (reset.coap_message_id == 0) return;  // the server could not read a message
    const std::uint16_t server = server_of(id_of(reset));
    const bool is_known = drop([&](const Watcher& it) {
        if (std::ranges::count(it.notifications, reset.coap_message_id) == 0 ||
            server_of(id_of(it.request)) != server) {
            return false;
        }
        reset.msg_id_len = it.request.msg_id_len;
        std::ranges::copy(it.request.msg_id, reset.msg_id);
        return true;
    });
    if (is_known) note_change();
}

// Here a bootstrap server waits for its answer, and each callback takes a while: the applications
// hear of it in the client's steps.
void lwm2m_service::end_watchers_of(std::uint16_t server) {
    load();
    const auto is_its = [=](const Watcher& it) { return server_of(id_of(it.request)) == server; };
    // An application that has yet to hear of an observation need not hear of its end.
    bool has_any =
        drop([=](const Watcher& it) { return (it.is_due || it.is_put_off) && is_its(it); });
    for (Watcher& it : each(watchers)) {
        if (is_its(it)) it.has_ended = has_any = true;
    }
    if (!has_any) return;
    note_change();
    raise(LWM2M_STEP_IND);
}

void lwm2m_service::tell_watchers(lwm2m_handle handle, std::uint16_t object_id,
                                  std::uint16_t instance_id) {
    load();
    drop(is_over);
    for (Watcher& it : each(watchers)) {
        const lwm2m_info& request = it.request;
        const bool is_new = (request.obj_mask & LWM2M_URI_INSTANCE) != 0
                                ? request.instance_id == instance_id
                                : it.application != handle;
        lwm2m_server* const server = find_server(server_of(id_of(request)));
        if (request.object_id != object_id || !is_new || it.has_ended || is_replaced(it) ||
            server == nullptr || !may_know_client(*server)) {
            continue;
        }
        it.application = handle;
        it.is_due = true;
        // A known instance asks for none itself while the client waits for objects.
        if (!is_up_to_date(*server)) want_update(*server, kUpdateNeeded);
    }
    tell_due_watchers();
}

void lwm2m_service::tell_due_watchers() {
    int left = kMostAtOnce;
    // A callback may end observations, and applications.
    for (Watcher* it = watchers; it != nullptr;) {
        const lwm2m_server* const server = find_server(server_of(id_of(it->request)));
        // A server that has restarted observes anew, and may do so before another answers.
        if (!it->is_due || server == nullptr || !is_up_to_date(*server) || is_replaced(*it)) {
            it = it->next;
            continue;
        }
        it->is_due = false;
        it->is_put_off = left == 0;
        lwm2m_app_ctx* const application = find_application(it->application);
        if (it->is_put_off || application == nullptr) continue;
        lwm2m_info request = it->request;
        request.event = LWM2M_OBSERVE_GOES_ON;
        const bool has_room = deliver(*application, request) != LWM2M_NO_MEMORY;
        it = find(id_of(request));
        if (it != nullptr) it->is_put_off = !has_room;
        it = watchers;
        if (has_room && --left == 0) raise(LWM2M_STEP_IND);  // for those that are put off
    }
}

void lwm2m_service::tell_again() {
    tell_ends();
    bool has_any = false;
    for (Watcher& it : each(watchers)) {
        it.is_due |= it.is_put_off;
        has_any |= std::exchange(it.is_put_off, false);
    }
    if (has_any) tell_due_watchers();
}

void lwm2m_service::save_watchers() {
    if (!std::exchange(is_unsaved, false)) return;
    std::size_t size = 1;
    for (const Watcher* it = watchers; it != nullptr; it = it->next) size += kRecordSize;
    const heap::Ptr<std::uint8_t> bytes(static_cast<std::uint8_t*>(lwm2m_malloc(size)));
    ByteWriter out(bytes.get(), bytes != nullptr ? size : 0);
    for (const Watcher& watcher : each(watchers)) {
        if (!watcher.has_ended && !is_replaced(watcher)) write_record(out, watcher.request);
    }
    out.u8(0);  // so that its size is never `kCutWatchersSize`
    if (out.ok() && replace_observers(kApplicationWatchersFile, out.written())) return;
    SERVICE_LOG(ERROR, "Failed to persist the observations of application objects");
    efs_unlink(kApplicationWatchersFile);
}

void lwm2m_service::save_quiet_watchers() {
    // The client may sleep after `ack_timeout`.
    const std::uint32_t quiet_s = std::min(kQuietSeconds, cfg_info.ack_timeout);
    if (lwm2m_gettime() - last_change >= quiet_s) save_watchers();
}

void lwm2m_service::forget_watchers() {
    save_watchers();
    drop([](const Watcher&) { return true; });
    is_loaded = false;
}
