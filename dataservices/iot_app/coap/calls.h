// How each call of dxi_coap.h begins.
#pragma once

#include "dataservices/iot_app/coap/session.h"

namespace coap {

Result invalid_parameters();  // these two log
Result unknown_session(coap_session_id id);

template <typename Work>
int with_session(coap_session_id id, Work work) {
    if (id == 0) return invalid_parameters();
    const Held session = find_session(id);
    return session ? work(*session) : unknown_session(id);
}

template <typename Work>
int with_locked_session(coap_session_id id, Work work) {
    return with_session(id, [&](Session& session) -> int {
        const Locked locked(session.mutex);
        return session.is_destroyed ? unknown_session(id) : work(session);
    });
}

// `work` gets a copy of the record, and where the message lies.
template <typename Work>
int with_message(const Session& session, const coap_message* message, Work work) {
    const Memory memory = session.memory();
    if (!memory.is_there()) return kUnknownSession;
    auto copy = memory.read(message);
    return copy ? work(*copy, memory) : invalid_parameters();
}

template <typename Value>
Result put(const Memory& memory, void* to, const Value& value) {
    return memory.write(to, &value, sizeof value) ? kOk : invalid_parameters();
}

}  // namespace coap
