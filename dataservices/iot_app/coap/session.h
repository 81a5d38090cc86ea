// The sessions and their list.
//
// The order of locks is the list's, then a session's. Nobody waits while holding the list's, and a
// callback runs with neither.
#pragma once

#include <cstdint>
#include <utility>

#include "core/memory/heap.h"
#include "core/memory/reserve.h"
#include "dataservices/iot_app/coap/block1.h"
#include "dataservices/iot_app/coap/connection.h"
#include "dataservices/iot_app/coap/dxi_coap.h"
#include "dataservices/iot_app/coap/utils.h"
#include "platform/coap/answers.h"

namespace coap {

struct Transaction;

using AnswerMemory = coap_kit::AnswerMemory<heap::malloc_spare, heap::free>;

struct Session {
    Memory memory() const;
    Memory memory_to_allocate() const;  // the same, and it logs which it is

    Session* next = nullptr;
    coap_session_id id = 0;
    std::uint32_t module = 0;  // that owns it; 0: the firmware
    coap_session_config config{};
    std::uint32_t exchange_lifetime_s = 0;
    std::uint16_t next_message_id = 0;
    std::uint32_t holds = 0;  // the record stays in the list as long as it has any

    kron_mutex_t mutex{};  // for what follows
    bool is_destroyed = false;
    Connection connection;
    Transaction* transactions = nullptr;
    Block1State block1;
    AnswerMemory answers;
    // The ids of those last messages that were responses by themselves, each in its id's place.
    std::array<std::uint16_t, 64> responses{};
};

// Keeps a session's record, also past its destruction. It must outlive the lock on that session.
class Held {
  public:
    explicit Held(Session* session = nullptr) : session_(session) {
        if (session_ != nullptr) ++session_->holds;
    }
    Held(Held&& other) : session_(std::exchange(other.session_, nullptr)) {}
    Held& operator=(Held&& other) {
        std::swap(session_, other.session_);
        return *this;
    }
    ~Held();

    explicit operator bool() const { return session_ != nullptr; }
    Session& operator*() const { return *session_; }
    Session* operator->() const { return session_; }

  private:
    Session* session_;
};

// `config` holds a callback that the firmware can call.
Result create_session(coap_session_id* out, const coap_session_config& config,
                      std::uint32_t module);

Held find_session(coap_session_id id);
Held find_record(coap_session_id id);  // also that of a destroyed session
Held first_record();

void wake_task();  // a session has got a connection

}  // namespace coap

void coap_close(coap::Session& session);
