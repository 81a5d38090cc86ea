/*
 * Creates sessions, finds them by id and frees their records. A new record gets a random id and
 * enters a list; lookups return a Held, which counts as a user of the record. Closing marks the
 * session as destroyed and drops its contents, while the record itself is unlinked and freed by
 * the last Held to go.
 */
#include "dataservices/iot_app/coap/session.h"

#include <cmath>
#include <memory>

#include "core/kernel/static_mutex.h"
#include "core/securemsm/random/random.h"
#include "dataservices/iot_app/coap/transaction.h"

IOTAPP_LOG_SOURCE("dxi_coap");

namespace coap {
namespace {

StaticMutex list_mutex;
Session* sessions;  // the newest first

Session* with_id(coap_session_id id) {
    Session* session = sessions;
    while (session != nullptr && session->id != id) session = session->next;
    return session;
}

// RFC 7252, 4.8.2.
std::uint32_t exchange_lifetime_s(const coap_session_config& config) {
    // With a timeout of 2 s, 4 retransmissions, a factor of 1.5 and a latency of 100 s: 15 * 2 *
    // 1.5 = 45, and 45 + 200 + 2 = 247.
    const double timeout = config.ack_timeout_s;
    const double span =
        (std::ldexp(1, config.max_retransmissions) - 1) * timeout * config.ack_random_factor;
    const double lifetime = span + 2.0 * config.max_latency_s + timeout;
    // Bounded first, since converting a double outside the integer's range is undefined.
    const auto seconds = static_cast<unsigned long>(std::fmin(std::fmax(lifetime, 0), UINT32_MAX));
    IOTAPP_LOG(HIGH, "COAP EXCHANGE LIFETIME %lu\n", seconds);
    return seconds;
}

// False when there are no random numbers.
bool enter(Session& session) {
    // Draws again when the id is taken. Zero means failure and stays as the id, which
    // create_session() reports.
    while ((session.id = secure_random_u32()) != 0) {
        const Locked locked(list_mutex);
        if (with_id(session.id) != nullptr) continue;
        session.next = std::exchange(sessions, &session);
        return true;
    }
    return false;
}

void unlink(const Session* session) {
    const Locked locked(list_mutex);
    // Walking the links rather than the sessions spares a special case for the head. A session
    // that is not in the list changes nothing.
    Session** link = &sessions;
    while (*link != nullptr && *link != session) link = &(*link)->next;
    if (*link != nullptr) *link = session->next;
}

}  // namespace

Memory Session::memory() const {
    if (module == 0) return {};
    return {module, net_utils_find_shm_region(id, net::kRegionCoap, module)};
}

Memory Session::memory_to_allocate() const {
    if (module != 0) {
        IOTAPP_LOG(HIGH, "COAP:DAM APPLICATION Allocate Memory from USPACE POOL\n");
    } else {
        IOTAPP_LOG(HIGH, "COAP: Application in Kernel Mode\n");
    }
    return memory();
}

// Holds are counted without a lock, since counting makes no kernel call. Somebody may take one
// while the last is given up: the record is then out of the list, and theirs to free.
Held::~Held() {
    if (session_ == nullptr) return;
    // The hold still counts during the unlinking, so a Held taken meanwhile brings the count to 2
    // and this one then leaves the freeing to it.
    if (session_->holds == 1 && session_->is_destroyed) {
        unlink(session_);
        session_->next = nullptr;
    }
    if (--session_->holds != 0 || !session_->is_destroyed) return;
    kron_pimutex_destroy(&session_->mutex);
    std::destroy_at(session_);
    heap::free(session_);
}

Result create_session(coap_session_id* out, const coap_session_config& config,
                      std::uint32_t module) {
    IOTAPP_LOG(HIGH, "COAP: dxi_Coap_Create_Session\n");
    void* const room = heap::malloc(sizeof(Session));
    if (room == nullptr) {
        IOTAPP_LOG(ERROR, "COAP: dxi_Coap_Create_Session Failed with context as NULL\n");
        return kNoMemory;
    }
    const Held session(std::construct_at(static_cast<Session*>(room)));
    session->module = module;
    session->config = config;
    // Cut to a byte before the lifetime is computed from it: 260 becomes 4.
    session->config.max_retransmissions &= UINT8_MAX;
    session->exchange_lifetime_s = exchange_lifetime_s(session->config);
    LWM2M_LOG(HIGH, "##############COAP REGISTER CLIENT ex value %lu\n",
              static_cast<unsigned long>(session->exchange_lifetime_s));
    kron_pimutex_init(&session->mutex);
    // On failure the mark makes `session` free the record on return. On success the record stays
    // in the list with no holds.
    if (!enter(*session)) session->is_destroyed = true;
    *out = session->id;
    return *out != 0 ? kOk : kFailed;
}

Held find_session(coap_session_id id) {
    Held session = find_record(id);
    return session && !session->is_destroyed ? std::move(session) : Held();
}

Held find_record(coap_session_id id) {
    const Locked locked(list_mutex);
    return Held(with_id(id));
}

Held first_record() { return Held(sessions); }

}  // namespace coap

void coap_close(coap::Session& session) {
    LWM2M_LOG(HIGH, "coap : coap_close() %p\n", &session);
    session.is_destroyed = true;
    coap::drop_transactions(session);
    session.block1 = {};
    session.answers.clear();
    coap::close_connection(session, false);
    if (session.module != 0) net_utils_del_shm_region(session.id, net::kRegionCoap, session.module);
}
