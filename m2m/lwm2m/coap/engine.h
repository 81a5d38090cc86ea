// Inside `coap`: the layer, and what its files ask of each other.
#pragma once

#include <array>

#include "core/memory/heap.h"
#include "core/memory/reserve.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/coap/coap.h"
#include "m2m/lwm2m/net/net.h"
#include "platform/bytes/bytes.h"
#include "platform/coap/answers.h"
#include "platform/coap/coap.h"
#include "platform/hw/entropy.h"

namespace lwm2m {

using coap_kit::kExchangeLifetimeS, coap_kit::Message;

inline constexpr std::size_t kLongestMessage = 1024;  // that is taken
inline constexpr std::uint16_t kBlockSize = 512;      // of what is sent

// A message of ours, until it has left or has been answered. Times are whole seconds.
struct Transaction : ListHead {
    coap_kit::Type type = coap_kit::kConfirmable;
    std::uint16_t id = 0;
    coap_kit::Token token;
    AddressPtr peer;
    SecretBytes bytes;
    std::size_t room = 0, length = 0;

    bool is_notification = false;
    bool is_sent = false;
    bool is_acknowledged = false;  // its answer will come by itself
    std::uint32_t expiry = 0;      // 0: the timer does not run
    std::uint32_t interval_ms = 0;
    std::uint8_t retransmissions = 0;
    std::uint8_t send_failures = 0;
    std::uint32_t last_failure = 0;

    // Of a request
    AnswerCallback callback = nullptr;
    int short_server_id = 0;
    m2mb::Ptr<char[]> path;
};

// For what holds an address, and so needs its destructor.
struct Destroy {
    template <typename Record>
    void operator()(Record* record) const {
        ListHead_Remove(record);
        record->~Record();
        m2mb_os_free(record);
    }
};
using TransactionPtr = std::unique_ptr<Transaction, Destroy>;

// What a server has been answered.
struct Answered {
    Address server;
    std::uint32_t used_s = 0;
    coap_kit::AnswerMemory<heap::malloc_spare, heap::free> answers;
};

struct CoapLayer {
    std::uint16_t next_id() {
        if (++last_id == 0) ++last_id;  // to the core, 0 means a failure
        return last_id;
    }

    NetworkSocket* socket = nullptr;
    Lwm2mCoreContext* context = nullptr;  // null once the core is gone
    RequestHandler callback = nullptr;

    std::uint16_t last_id = 0;
    ListHead transactions;  // the oldest first
    std::array<Answered, 8> answered;

    std::uint8_t received[2 * kLongestMessage];  // enough to see that one is too long
    std::uint8_t answer[kAnswerSize];
};

// ---- engine.cpp

bool coap_receive(CoapLayer* layer);  // one message; false when there was none
Answered* answered_of(CoapLayer& layer, const Address& peer);  // null for a stranger

// ---- blocks.cpp. All blocks of a content are from the same moment. A notification has a request
// with its path alone.

std::uint32_t content_of(const Message& request);  // as `AnswerMemory` knows it
// False unless it is for a later block of what that server has got the first one of.
bool take_whole(const Answered* known, const Message& request, Message* response);
// Leaves the block that was asked for, or the first one of what is too long for one message.
void cut_block(Answered* known, const Message& request, Message* response);

// ---- transactions.cpp

// With room for so many bytes; null without memory. It is listed when it is sent.
TransactionPtr make_transaction(NetworkAddress& peer, std::size_t room);
[[nodiscard]] bool encode(Transaction& transaction, const Message& message);
void er_coap_send_trans(CoapLayer& layer, TransactionPtr transaction);
int er_coap_net_send(CoapLayer& layer, NetworkAddress* peer, coap_kit::Bytes bytes);
// An acknowledgement, a reset or a response. False: it belongs to nothing.
bool take_answer(CoapLayer& layer, const NetworkAddress& peer, const Message& answer);
void er_coap_expire_trans(CoapLayer& layer);
void clear_transactions(CoapLayer& layer);

// ---- adapter.cpp

// The response's texts and payload lie in the layer's `answer`.
void coap_HandleRequest(CoapLayer& layer, const NetworkAddress& peer, const Message& request,
                        Message* response);
// The notification will not reach its server.
void report_loss(CoapLayer& layer, const Transaction& notification);
// `response` is null after a time-out.
void report_answer(CoapLayer& layer, const Transaction& request, const Message* response);
int coap_ResetObserveByMid(CoapLayer& layer, const NetworkAddress& peer, int message_id);

// ---- peers.cpp

// With the credentials of that server, else of whichever has the address.
AddressPtr peer_of_uri(CoapLayer& layer, std::string_view uri, int short_server_id = kNoId);
void identify_sender(void* layer, NetworkAddress* sender);
AddressPtr peer_of_number(CoapLayer& layer, std::string_view number);
// An SMS for a Server instance: false, with the source as it is, unless it comes from that server.
bool coap_SetSmsServerAddress(CoapLayer& layer, AddressPtr* source, int server_instance,
                              std::string_view number);
void coap_UpdateWakeUp(CoapLayer& layer, int server_instance);

inline std::uint32_t random_word() { return ByteReader(hw::random_bytes(4)).le32(); }

inline coap_kit::Bytes bytes_of_text(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

}  // namespace lwm2m
