// How a record reaches a module, and its answer comes back.
#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/pools.h"
#include "m2m/m2mb/os/queues.h"
#include "m2m/m2mb/os/tasks.h"
#include "m2m/m2mb/rm/support.h"
#include "platform/modules/modules.h"
#include "platform/modules/queues.h"

namespace {

using Client = M2MB_RM_CLIENT_T;
using Receiver = M2MB_RM_RECEIVER_T;

constexpr std::uint32_t kOriginator = 0x30000;  // of the error word
constexpr std::uint32_t kNoReceiver = 2;
constexpr std::int32_t kNotPlaced = -1;
constexpr std::int32_t kUnknownDelivery = -3;

// All that the module gets to see, in memory that it may use. Both payloads follow.
struct Parcel {
    M2MB_RM_ENVELOPE_T envelope;
    M2MB_RM_ENVELOPE_T::Queues queues;
    M2MB_RM_DELIVERY_T delivery;
    m2mb_data record;
    M2MB_OS_Q_T reply;
    std::uint32_t reply_area[2];
};

// A request or a response on its way. It may lie in another module's memory, where its size can
// change at any time.
class Payload {
  public:
    explicit Payload(void* original) : original_(static_cast<std::uint8_t*>(original)) {
        if (original_ == nullptr) return;
        std::uint16_t size = 0;
        std::memcpy(&size, original_, sizeof size);
        size_ = std::max<std::uint32_t>(size, sizeof size);
    }

    std::uint32_t room() const { return (size_ + 3) & ~3u; }
    void* pack(std::uint8_t* place) {
        if (original_ == nullptr) return nullptr;
        packed_ = place;
        return std::memcpy(place, original_, size_);
    }
    // What the module sees of it. Null: it is too short for that.
    M2MB_REQUEST_T* begin() const {
        return size_ >= sizeof(M2MB_REQUEST_T) ? reinterpret_cast<M2MB_REQUEST_T*>(packed_)
                                               : nullptr;
    }
    // All but the size.
    void take_back() const {
        if (packed_ != nullptr) std::memcpy(original_ + 2, packed_ + 2, size_ - 2);
    }

  private:
    std::uint8_t* original_;
    std::uint8_t* packed_ = nullptr;
    std::uint32_t size_ = 0;
};

// From the module's pool, or from the heap when that is null.
void* allocate(std::uint32_t module, M2MB_OS_MEMPOOL_T* pool, std::uint32_t size) {
    if (pool == nullptr) return m2mb_os_malloc(size);
    void* block = m2mb_os_memPool_malloc(pool, size);
    // The pool's record lies in the module: its blocks may be smaller than it says.
    if (block != nullptr && !rm::may_use(module, block, size, true)) {
        m2mb_os_memPool_free(pool, block);
        return nullptr;
    }
    return block;
}

// An event in a module's queue, while this lives. The module may close its handle, and open another
// one of that name, before it comes to it.
class Posted {
  public:
    Posted(const Client& client, std::uint32_t family, M2MB_REQUEST_T* begin)
        : client_(client), family_(family), begin_(begin) {
        const m2mb::Lock lock(rm::clients_mutex);
        next_ = std::exchange(first, this);
    }
    Posted(const Posted&) = delete;
    Posted& operator=(const Posted&) = delete;
    ~Posted() {
        const m2mb::Lock lock(rm::clients_mutex);
        Posted** place = &first;
        while (*place != this) place = &(*place)->next_;
        *place = next_;
    }

    // With the mutex. Modules drop what is for nobody.
    static void withdraw(const Client& client, std::uint32_t family, std::uint32_t handle) {
        for (const Posted* one = first; one != nullptr; one = one->next_) {
            if (&one->client_ == &client && one->family_ == family && one->begin_ != nullptr &&
                one->begin_->handle == handle) {
                one->begin_->handle = 0;
            }
        }
    }

  private:
    static inline Posted* first;

    const Client& client_;
    const std::uint32_t family_;
    M2MB_REQUEST_T* const begin_;
    Posted* next_;
};

class Packed {
  public:
    Packed(const m2mb_data& record, std::uint32_t module, M2MB_OS_MEMPOOL_T* pool)
        : pool_(pool), request_(record.request), response_(record.response) {
        const std::uint32_t size = sizeof(Parcel) + request_.room() + response_.room();
        void* block = allocate(module, pool, size);
        if (block == nullptr) return;
        parcel_ = new (block) Parcel{};
        auto* payloads = reinterpret_cast<std::uint8_t*>(parcel_ + 1);
        parcel_->record = record;
        parcel_->record.request = request_.pack(payloads);
        parcel_->record.response = response_.pack(payloads + request_.room());
    }
    Packed(const Packed&) = delete;
    Packed& operator=(const Packed&) = delete;
    ~Packed() {
        if (parcel_ != nullptr) m2mb_os_memPool_free(pool_, parcel_);
    }

    Parcel* get() const { return parcel_; }
    M2MB_REQUEST_T* request() const { return request_.begin(); }
    void take_back() const {
        request_.take_back();
        response_.take_back();
    }
    // The module has ended: its memory is not touched again.
    void abandon() {
        if (pool_ != nullptr) parcel_ = nullptr;
    }

  private:
    M2MB_OS_MEMPOOL_T* pool_;
    Payload request_;
    Payload response_;
    Parcel* parcel_ = nullptr;
};

struct Target {
    Client& client;
    std::uint32_t receiver;  // address of the module's record
    Receiver how;
    Receiver::Ends ends;
};

std::int32_t call(const Target& to, const m2mb_data& record) {
    Packed packed(record, to.client.module, nullptr);
    if (packed.get() == nullptr) return kNotPlaced;
    m2mb_data* given = &packed.get()->record;
    std::uint32_t result = 0;
    rm::let_next_begin();
    if (to.client.module == 0) {
        result = to.ends.function(0, reinterpret_cast<Receiver*>(to.receiver), given);
    } else if (!modules::call(to.client.module, reinterpret_cast<std::uint32_t>(to.ends.function),
                              {0, to.receiver, reinterpret_cast<std::uint32_t>(given), 0, 0},
                              &result)) {
        return M2MB_REQIND_FAILED;
    }
    packed.take_back();
    return static_cast<std::int32_t>(result);
}

bool make_reply_queue(Parcel& parcel, std::uint32_t module) {
    M2MB_OS_Q_T& reply = parcel.reply;
    reply.label = "QsuppReply";
    reply.area = parcel.reply_area;
    reply.size = sizeof parcel.reply_area;
    reply.message_words = 2;
    if (modules::create_queue(module, &reply.queue, reply.label, reply.message_words, reply.area,
                              reply.size) != kernel::kSuccess) {
        return false;
    }
    reply.tag = M2MB_OS_Q_T::kTag;
    return true;
}

// Posts the parcel and waits for the reply. False: the module has ended, or has spoilt a queue.
bool exchange(const Target& to, Parcel& parcel) {
    // Of either queue the module may have made one with longer messages.
    constexpr std::uint32_t kLongestMessage = 64;
    std::uint32_t message[kLongestMessage] = {0, reinterpret_cast<std::uint32_t>(&parcel.delivery)};
    std::uint32_t answer[kLongestMessage];
    {
        const kernel::InterruptLock masked;  // the next event comes behind this one
        rm::let_next_begin();
        if (m2mb_os_q_tx(to.ends.queue, message, M2MB_OS_WAIT_FOREVER, 0) != M2MB_OS_SUCCESS) {
            return false;
        }
    }
    return kernel::queue_receive(&parcel.reply.queue, answer, kernel::kForever) == kernel::kSuccess;
}

std::int32_t post(const Target& to, const m2mb_data& record) {
    const std::uint32_t module = to.client.module;
    M2MB_OS_MEMPOOL_T* pool =
        to.how.delivery == M2MB_DELIVERY_QUEUE_WITH_POOL ? to.how.pool : nullptr;
    if (!rm::may_use(module, to.ends.queue, sizeof(M2MB_OS_Q_T), true) ||
        (pool != nullptr && !rm::may_use(module, pool, sizeof(M2MB_OS_MEMPOOL_T), true))) {
        return kNotPlaced;
    }
    Packed packed(record, module, pool);
    Parcel* parcel = packed.get();
    if (parcel == nullptr || !make_reply_queue(*parcel, module)) return kNotPlaced;
    parcel->envelope = {to.how.word_0, to.how.delivery, to.how.word_2, &parcel->queues, {}};
    parcel->queues = {to.ends.queue, &parcel->reply};
    parcel->delivery = {&parcel->envelope, &parcel->record, 0};

    // The module can change what the parcel says of its places.
    const Posted posted(to.client, record.family, packed.request());
    const bool done = exchange(to, *parcel);
    modules::delete_queue(module, &parcel->reply.queue);
    if (to.client.ended) packed.abandon();
    if (!done || to.client.ended) return kNotPlaced;
    packed.take_back();
    return static_cast<std::int32_t>(parcel->delivery.result);
}

// The module's memory may hold anything, and may change at any time.
std::int32_t m2mb_rm_deliver(Client& client, std::uint32_t receiver, const m2mb_data& record) {
    if (receiver == 0) {
        m2mb_os_taskSetErrno(kOriginator, kNoReceiver);
        return kNoReceiver;
    }
    const auto* how = reinterpret_cast<const Receiver*>(receiver);
    if (!rm::may_use(client.module, how, sizeof *how, false)) return kNotPlaced;
    Target to{client, receiver, *how, {}};
    if (!rm::may_use(client.module, to.how.ends, sizeof to.ends, false)) return kNotPlaced;
    to.ends = *to.how.ends;
    switch (to.how.delivery) {
        case M2MB_DELIVERY_CALL:
            return call(to, record);
        case M2MB_DELIVERY_QUEUE:
        case M2MB_DELIVERY_QUEUE_WITH_POOL:
            return post(to, record);
        default:
            return kUnknownDelivery;
    }
}

}  // namespace

void rm::withdraw_posted(const Client& client, std::uint32_t family, std::uint32_t handle) {
    Posted::withdraw(client, family, handle);
}

std::int32_t _m2mb_rm_indSend(const m2mb_data& record) {
    auto* client = reinterpret_cast<Client*>(record.target);
    if (!rm::hold(client, &Client::events)) return M2MB_REQIND_NO_CLIENT;
    const std::int32_t result =
        m2mb_rm_deliver(*client, client->families[record.family].receiver, record);
    rm::let_go(client, &Client::events);
    // One number for all failures on the way.
    return result < 0 || result >= 254 ? M2MB_REQIND_FAILED : result;
}
