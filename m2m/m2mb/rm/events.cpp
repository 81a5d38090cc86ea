// From a service's thread to the list of events that wait, and from a support task to the module.
#include <cstring>

#include "m2m/m2mb/os/pools.h"
#include "m2m/m2mb/rm/places.h"
#include "m2m/m2mb/rm/support.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_rm", TC_GENERIC);

namespace {

using Client = M2MB_RM_CLIENT_T;
using rm::Event;

m2mb::Ptr<Event> make_event(std::uint32_t family, const M2MB_RM_SUPP_MESSAGE_T& message,
                            std::uint32_t data_room = 0) {
    const std::uint32_t room = sizeof(Event) + data_room;
    // Out of the firmware's reserve also where a module's own call brings the event: the call has
    // been answered with success, and the module may wait for it. `send` keeps them few.
    m2mb::Ptr<Event> event(static_cast<Event*>(m2mb_os_memPool_calloc(os::heap, room)));
    if (event == nullptr) {
        TRACE(ERROR, "event %u is dropped: there is no memory", unsigned(message.event));
        return event;
    }
    event->message = message;
    event->family = family;
    event->room = room;
    return event;
}

// With zeros behind the record and its target: a service may tell a number's address and less than
// its size, and a text is ended.
bool send_event(std::uint32_t family, std::uint32_t internal, std::uint32_t number,
                std::uint32_t size, const void* data, void* client,
                const M2MB_RM_TARGET_T* target = nullptr) {
    constexpr std::uint32_t kZeros = 4;
    if (data == nullptr) size = 0;
    const std::uint32_t record_room = (size + 3) / 4 * 4 + kZeros;
    const std::uint32_t target_room = target != nullptr ? target->size + kZeros : 0;
    m2mb::Ptr<Event> event =
        make_event(family, {internal, number, size, 0, static_cast<Client*>(client), nullptr},
                   record_room + target_room);
    if (event == nullptr) return false;
    auto* record = static_cast<std::uint8_t*>(event->data());
    if (record != nullptr) std::memcpy(record, data, size);
    if (record != nullptr && target != nullptr) {
        event->run = target->run;
        event->is_kept = true;
        void* bytes = nullptr;
        if (target->offset != 0) std::memcpy(&bytes, record + target->offset, sizeof bytes);
        if (bytes != nullptr) {
            bytes = std::memcpy(record + record_room, bytes, target->size);
            std::memcpy(record + target->offset, &bytes, sizeof bytes);
        }
    }
    return rm::send(std::move(event));
}

}  // namespace

void m2mb_rm_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                   std::uint32_t size, const void* data, void* client) {
    send_event(family, internal, event, size, data, client);
}

bool m2mb_rm_kept_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                        std::uint32_t size, const void* data, M2MB_RM_TARGET_T target,
                        void* client) {
    return send_event(family, internal, event, size, data, client, &target);
}

int m2mb_defer_to_client(const M2MB_RM_SUPP_MESSAGE_T* message) {
    if (message == nullptr || message->function == nullptr) return 0;
    if (m2mb::Ptr<Event> event = make_event(M2MB_FAMILIES, *message)) rm::send(std::move(event));
    return 0;
}

namespace rm {

void indicate(std::uint32_t family, std::uint32_t internal, std::uint32_t event, std::uint32_t size,
              void* data, Client* client, std::uint16_t run) {
    M2MB_RM_IND_T payload{};
    payload.run = run;
    payload.handle = m2mb_rm_handle_get(client, family, M2MB_RM_TO_USER, internal);
    payload.event = static_cast<std::uint8_t>(event);
    payload.data_size = static_cast<std::uint16_t>(size);
    payload.data = data;
    payload.client = reinterpret_cast<std::uint32_t>(client);
    m2mb_rm_ind(family, event, &payload, sizeof payload, nullptr, 0, client);
}

}  // namespace rm

std::int32_t m2mb_rm_ind(std::uint32_t family, std::uint32_t subfunction, void* request,
                         std::uint32_t request_size, void* response, std::uint32_t response_size,
                         M2MB_RM_CLIENT_T* client) {
    constexpr std::uint32_t kIndication = 3;
    TRACE(LOG, "m2mb_rm_ind");
    if (client == nullptr) {
        TRACE(ERROR, "id_receiver is NULL");
        return M2MB_REQIND_NO_CLIENT;
    }
    const auto set_size = [](void* record, std::uint32_t size) {
        if (record != nullptr)
            *static_cast<std::uint16_t*>(record) = static_cast<std::uint16_t>(size);
    };
    set_size(request, request_size);
    set_size(response, response_size);
    m2mb_data record{};
    record.size = sizeof record;
    record.client = kIndication;
    record.target = reinterpret_cast<std::uint32_t>(client);
    record.family = static_cast<std::uint16_t>(family);
    record.subfunction = static_cast<std::uint16_t>(subfunction);
    record.request = request;
    record.response = response;
    const bool has_receiver = client->families[family].receiver != 0;
    const std::int32_t result = has_receiver ? _m2mb_rm_indSend(record) : M2MB_REQIND_NO_CLIENT;
    const bool is_lost = !has_receiver || result == M2MB_REQIND_FAILED;
    if (is_lost && rm::owner_of(client) != 0) {  // else the module has ended
        TRACE(ERROR, "event %u of family %u did not reach its module", unsigned(subfunction),
              unsigned(family));
    }
    return result;
}
