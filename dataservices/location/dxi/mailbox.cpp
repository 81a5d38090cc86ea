#include "dataservices/location/dxi/mailbox.h"

#include <cstring>
#include <new>

#include "core/kernel/dxi/words.h"
#include "core/kernel/module/module.h"
#include "dataservices/location/dxi/clients.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("dxi_location");

namespace dxi_loc {
namespace {

// So many calls wait at a time. One that comes only once finds room behind all that come again.
constexpr std::uint32_t kMostRepeated = 32, kMostCalls = 128;

// The last word tells `returned` whose call it was.
using Callable = void (*)(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                          std::uint32_t serial);

}  // namespace

struct Mailbox::Letter {
    std::uint8_t* report() { return reinterpret_cast<std::uint8_t*>(this + 1); }

    Call call;
    std::uint32_t size;
    Letter* next = nullptr;
};

Mailbox::~Mailbox() { release(first_, nullptr); }

void Mailbox::send(const LocationAPI* api, const Call& call,
                   std::initializer_list<std::span<const std::byte>> pieces) {
    std::uint32_t size = 0;
    for (const auto piece : pieces) size += piece.size();
    loc::Ptr<Letter> letter(static_cast<Letter*>(loc_malloc(sizeof(Letter) + size)));
    if (letter == nullptr) return LOC_LOG(ERROR, "No memory: a report is dropped");
    auto* place = reinterpret_cast<std::byte*>((new (letter.get()) Letter{call, size})->report());
    for (const auto piece : pieces) place = std::ranges::copy(piece, place).out;

    Letter *delivered = nullptr, *kept = nullptr;
    {
        const kernel::InterruptLock masked;
        dxi_loc_client* client =
            find_client([=](const dxi_loc_client& one) { return one.api == api; });
        if (client == nullptr) return;
        Mailbox& box = client->mailbox;
        if (!box.has_room_for(call))
            return LOC_LOG(ERROR, "Client %u is too slow: a report is dropped", client->id);
        Letter** end = &box.first_;
        while (*end != nullptr) end = &(*end)->next;
        *end = letter.release();
        kept = box.waiting_ = box.waiting_ != nullptr ? box.waiting_ : *end;
        delivered = std::exchange(box.first_, kept);
        deliver(*client);
    }
    release(delivered, kept);
}

void Mailbox::returned(const std::uint32_t (&words)[5]) {
    const kernel::InterruptLock masked;
    dxi_loc_client* client =
        find_client([&](const dxi_loc_client& one) { return one.serial == words[4]; });
    if (client == nullptr) return;
    client->mailbox.is_called_ = false;
    deliver(*client);
}

Mailbox::Pause::Pause(std::uint32_t module, std::uint32_t id) {
    const kernel::InterruptLock masked;
    dxi_loc_client* client =
        find_client([=](const auto& one) { return one.id == id && one.module == module; });
    if (client == nullptr) return;
    serial_ = client->serial;
    ++client->mailbox.pauses_;
}

Mailbox::Pause::~Pause() {
    const kernel::InterruptLock masked;
    dxi_loc_client* client = find_client([this](const auto& one) { return one.serial == serial_; });
    if (client == nullptr) return;
    --client->mailbox.pauses_;
    deliver(*client);
}

void Mailbox::release(Letter* first, const Letter* end) {
    while (first != end) loc_free(std::exchange(first, first->next));
}

bool Mailbox::copy(const dxi_loc_client& client, Letter& letter) {
    const Call& call = letter.call;
    if (call.least_buffer == 0) return true;
    if (client.buffer_length < call.least_buffer) {
        LOC_LOG(ERROR, "Client %u needs a buffer of %u bytes: a report is dropped", client.id,
                call.least_buffer);
        return false;
    }
    const std::uint32_t size = std::min(letter.size, client.buffer_length);
    if (call.pointer_at != 0) {
        const std::uint8_t* behind = client.pUserSpaceBuffer + call.record_size;
        std::memcpy(letter.report() + call.pointer_at, &behind, sizeof behind);
    }
    if (call.is_sentence) {
        // The NUL behind the text does not count, and is the first to be left out.
        const std::uint32_t length = std::min(size, letter.size - 1) - call.record_size;
        std::memcpy(letter.report() + offsetof(dxi_loc_nmea, length), &length, sizeof length);
    }
    return kron_copy_to_module(client.module, client.pUserSpaceBuffer, client.buffer_length,
                               letter.report(), size) == 0;
}

void Mailbox::deliver(dxi_loc_client& client) {
    Mailbox& box = client.mailbox;
    while (!box.is_called_ && box.pauses_ == 0 && box.waiting_ != nullptr) {
        Letter& letter = *std::exchange(box.waiting_, box.waiting_->next);
        if (!copy(client, letter)) continue;
        const auto word = [&](std::size_t index) {
            const Argument& argument = letter.call.arguments[index];
            return argument.value +
                   (argument.is_offset ? dxi::to_word(client.pUserSpaceBuffer) : 0);
        };
        box.is_called_ = true;
        reinterpret_cast<Callable>(letter.call.function)(word(0), word(1), word(2), 0,
                                                         client.serial);
    }
}

bool Mailbox::has_room_for(const Call& call) const {
    std::uint32_t calls = 0, repeated = 0;
    for (const Letter* letter = waiting_; letter != nullptr; letter = letter->next) {
        ++calls;
        repeated += letter->call.comes_again;
    }
    return calls < kMostCalls && (!call.comes_again || repeated < kMostRepeated);
}

}  // namespace dxi_loc
