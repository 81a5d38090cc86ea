/*
 * Connects one client with the debugger that the transport reports. Incoming bytes pass through
 * the reader; a good packet is acknowledged and handed to the client, a bad one is refused.
 * Outgoing packets are framed into a buffer that is kept, so that a refusal can be met by sending
 * the same bytes again. Nothing works before `rspcom_init`, which makes the lock.
 */
#include "core/mproc/rspcom/rspcom.h"

#include "core/kernel/mutexes.h"
#include "core/mproc/rspcom/link.h"
#include "core/mproc/rspcom/packet.h"

namespace rspcom {
namespace {

constexpr rspcom_handle kClient = 1;

bool started = false;
rspcom_client user;
bool has_user = false;

// Used without the lock: only `connected` and `received` touch it, and both belong to the
// transport's task.
PacketReader reader;

// Guards what is sent, which comes from several tasks.
kron_mutex_t lock;
Send send = nullptr;  // null: no debugger
Framed last;          // sent, and sent again when the debugger refuses it
std::size_t last_size = 0;

bool send_byte(std::uint8_t byte) {
    const Lock guard(lock);
    return send != nullptr && send({&byte, 1});
}

void send_again() {
    const Lock guard(lock);
    if (send != nullptr && last_size != 0) send({last.data(), last_size});
}

// Forgetting the last packet keeps a new debugger's '-' from fetching a reply meant for the one
// before.
void set_debugger(Send to) {
    const Lock guard(lock);
    send = to;
    last_size = 0;
}

// The lock is not held here, so the client may call `rspcom_send` from its callback. The packet
// lies in the reader's own buffer, which the next packet overwrites.
void deliver(std::span<const std::uint8_t> packet) {
    if (!has_user || user.received == nullptr) return;
    user.received(kClient, 0, packet.data(), static_cast<std::uint32_t>(packet.size()));
}

}  // namespace

void connected(Send to) {
    reader = {};
    // Before the callback, so that the client can already send from it.
    set_debugger(to);
    if (has_user && user.connected != nullptr) user.connected();
}

void disconnected() { set_debugger(nullptr); }

void received(std::span<const std::uint8_t> bytes) {
    for (const std::uint8_t byte : bytes) {
        switch (reader.take(byte)) {
            case PacketReader::Found::kNothing:
                break;
            case PacketReader::Found::kPacket:
                // The acknowledgement must precede the reply that the client may send from within
                // `deliver`.
                send_byte(kAccepted);
                deliver(reader.packet());
                break;
            case PacketReader::Found::kBadPacket:
                send_byte(kRefused);
                break;
            case PacketReader::Found::kRefusal:
                send_again();
                break;
        }
    }
}

}  // namespace rspcom

int rspcom_register_client(const rspcom_client* client, rspcom_handle* out) {
    using namespace rspcom;
    if (!started || has_user || client == nullptr || out == nullptr) return -1;
    // A copy, so the caller's structure may go away after the call.
    user = *client;
    has_user = true;
    *out = kClient;
    if (send != nullptr && client->connected != nullptr) client->connected();
    return 0;
}

int rspcom_send(rspcom_handle client, std::uint32_t, const void* data, std::uint32_t length) {
    using namespace rspcom;
    if (!has_user || client != kClient || length > kRspcomLongestPacket) return -1;
    if (data == nullptr && length != 0) return -1;
    const Lock guard(lock);
    if (send == nullptr) return -1;
    // Replaces the packet kept for repetition: only the newest can be sent again.
    last_size = frame({static_cast<const std::uint8_t*>(data), length}, last);
    return send({last.data(), last_size}) ? 0 : -1;
}

void rspcom_init() {
    if (!kRspcomEnabled) return;
    kron_pimutex_init(&rspcom::lock);
    rspcom::started = true;
}
