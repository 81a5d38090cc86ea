/*
 * Carries requests to the firmware through one kernel call and brings its events back to the
 * application. The first request, or the static `started`, waits for the firmware, makes the
 * mutex, the pool and two event tasks, and then registers the module for a client number that
 * later requests carry. Each event task takes messages from its queue, finds the listener by
 * number, calls it and sends the message back as the reply. The list of listeners and the `called`
 * fields are shared between tasks and guarded by the one mutex.
 */
#include "m2m/sdk/library/client.h"

#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

namespace {

using module::Listener;

// Serves as the client number in the registration itself and as the word that stays when it is
// refused. Real client numbers are therefore taken to be above 1.
constexpr std::uint32_t kNewClient = 1;
constexpr std::uint32_t kRegistrationKey = 3;

// For all events that can be on their way at a time.
constexpr std::uint32_t kQueueBytes = 8 * sizeof(M2MB_RM_MESSAGE_T);
constexpr std::uint32_t kPoolBytes = 8192;

// The application's callbacks run on this stack too, so it has to hold their needs and not just
// those of `receive`.
constexpr std::uint32_t kStackSize = 8192;
constexpr std::uint32_t kPriority = 200;

// A task that calls the application with events. Timers have one of their own: their callbacks are
// not to wait for a long one.
struct Events {
    const char* name;
    // The firmware gets the address of this with each request, and it points on to `ends`. Both
    // must stay where they are for as long as the module runs.
    M2MB_RM_RECEIVER_T receiver;
    M2MB_RM_RECEIVER_T::Ends ends;
    M2MB_OS_TASK_T* task;
    std::uint32_t called;  // the number of the object whose call is under way; 0: none
};
Events events{"m2mbEvents", {}, {}, nullptr, 0};
Events timers{"m2mbTimers", {}, {}, nullptr, 0};
M2MB_OS_MEMPOOL_T* pool;

std::uint32_t context;  // 0: not started yet; `kNewClient`: refused
M2MB_OS_MTX_T* mutex;   // of the listeners, and who is called
Listener* listeners;

// The choice made here for a request also decides which task runs the callbacks: hardware timers
// go to `timers`, other families to `events`.
M2MB_RM_RECEIVER_T& receiver_of(M2MB_FAMILY family) {
    return (family == M2MB_FAMILY_HWTMR ? timers : events).receiver;
}

M2MB_REQIND_RESULT send(std::uint32_t client, std::uint32_t target, M2MB_FAMILY family,
                        std::uint32_t subfunction, void* request, M2MB_RESPONSE_T& response) {
    // Starts as zeros, so that fields not set below go as 0. It can live on the stack, as can the
    // response, because the answer is read as soon as the call returns.
    m2mb_data record{};
    record.size = sizeof record;
    record.client = client;
    record.target = target;
    record.family = family;
    record.subfunction = static_cast<std::uint16_t>(subfunction);
    record.request = request;
    record.response = &response;
    return static_cast<M2MB_REQIND_RESULT>(module::kernel_call(
        M2MB_REQUEST_ID, M2MB_REQUEST, reinterpret_cast<std::uint32_t>(&receiver_of(family)),
        reinterpret_cast<std::uint32_t>(&record)));
}

class Lock {
  public:
    Lock() { m2mb_os_mtx_lock(mutex, M2MB_OS_WAIT_FOREVER); }
    ~Lock() { m2mb_os_mtx_unlock(mutex); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
};

// With the lock, like the next one.
Listener** place_of(const Listener* listener) {
    // Gives the link that points to the listener, not the listener, so taking out the first one
    // needs no special case. With the list A, B it gives `&listeners` for A and `&A.next` for B;
    // for one that is not there, the last link, which holds null.
    Listener** place = &listeners;
    while (*place != nullptr && *place != listener) place = &(*place)->next;
    return place;
}

// Gives a copy, so that the caller can let go of the lock before using it. When the number is
// unknown the copy is blank, and its null `event` means that there is nobody to call.
Listener find(std::uint32_t number) {
    const Listener* listener = listeners;
    while (listener != nullptr && listener->number != number) listener = listener->next;
    return listener != nullptr ? *listener : Listener{};
}

// The object may go during its call.
void hand_on(Events& own, const M2MB_RM_IND_T& event) {
    Listener listener;
    {
        const Lock lock;
        listener = find(event.handle);
        // Set under the same lock as the search. An `ignore` that comes later sees the call and
        // waits; one that came earlier has already made the search fail.
        own.called = listener.number;
    }
    // Called without the lock, so the callback may itself make, close or look up objects, and
    // other tasks are not held up by a long one.
    if (listener.event != nullptr) listener.event(listener.handle, event);
    const Lock lock;
    own.called = 0;
}

// A call that fails ends its task.
bool has_ended(M2MB_OS_TASK_T* task) {
    // Set beforehand, so a task that cannot be asked about, such as one that was not created,
    // counts as ended and nobody waits for it.
    std::uint32_t state = M2MB_OS_TASK_TERMINATED;
    m2mb_os_taskGetItem(task, M2MB_OS_TASK_SEL_CMD_STATE, &state, 0);
    return state == M2MB_OS_TASK_COMPLETED || state == M2MB_OS_TASK_TERMINATED;
}

bool is_called(const Events& by, std::uint32_t number) {
    const Lock lock;
    // The task's own call does not count: a callback that closes its own object would otherwise
    // wait for itself for ever.
    return by.called == number && by.task != m2mb_os_taskSelf() && !has_ended(by.task);
}

void receive(void* argument) {
    auto& own = *static_cast<Events*>(argument);
    for (;;) {
        M2MB_RM_MESSAGE_T message;
        m2mb_os_q_rx(own.ends.queue, &message, M2MB_OS_WAIT_FOREVER);
        M2MB_RM_DELIVERY_T& delivery = *message.delivery;
        if (delivery.record->request != nullptr) {
            hand_on(own, *static_cast<const M2MB_RM_IND_T*>(delivery.record->request));
        }
        // The result has to be in place before the message goes back, since the sender may use the
        // delivery from then on. A delivery without a request is answered as well.
        delivery.result = M2MB_RESULT_SUCCESS;
        m2mb_os_q_tx(delivery.envelope->queues->reply, &message, M2MB_OS_WAIT_FOREVER, 0);
    }
}

bool make_mutex() {
    M2MB_OS_MTX_ATTR_T* attr = nullptr;
    // The number is that of the selectors; their values follow in the same order, with `nullptr`
    // for the first. The last 1 turns on priority inheritance, so a low task that holds the lock
    // does not keep a higher one waiting behind others.
    m2mb_os_mtx_setAttrItem(&attr, 3, M2MB_OS_MTX_SEL_CMD_CREATE_ATTR, M2MB_OS_MTX_SEL_CMD_NAME,
                            M2MB_OS_MTX_SEL_CMD_INHERIT, nullptr, "m2mbListeners", 1);
    return m2mb_os_mtx_init(&mutex, &attr) == M2MB_OS_SUCCESS;
}

bool make_pool() {
    M2MB_OS_MEMPOOL_ATTR_T* attr = nullptr;
    m2mb_os_memPool_setAttrItem(&attr, 3, M2MB_OS_MEMPOOL_SEL_CMD_CREATE_ATTR,
                                M2MB_OS_MEMPOOL_SEL_CMD_NAME, M2MB_OS_MEMPOOL_SEL_CMD_SIZE, nullptr,
                                "m2mbEvents", kPoolBytes);
    return m2mb_os_memPool_init(&pool, &attr) == M2MB_OS_SUCCESS;
}

bool make_queue(const char* name, M2MB_OS_Q_T** out) {
    M2MB_OS_Q_ATTR_T* attr = nullptr;
    // A message is 2 words long, which must match `M2MB_RM_MESSAGE_T`, because `receive` has room
    // for exactly one of those.
    m2mb_os_q_setAttrItem(&attr, 4, M2MB_OS_Q_SEL_CMD_CREATE_ATTR, M2MB_OS_Q_SEL_CMD_NAME,
                          M2MB_OS_Q_SEL_CMD_MSG_WORDS, M2MB_OS_Q_SEL_CMD_SIZE, nullptr, name, 2,
                          kQueueBytes);
    return m2mb_os_q_init(out, &attr) == M2MB_OS_SUCCESS;
}

void start_events(Events& which) {
    if (!make_queue(which.name, &which.ends.queue)) return;
    // Filled in after the queue is there and before the task starts. If the queue cannot be made,
    // the receiver stays all zeros and there is no task. The pool is shared by both receivers, so
    // it has to be made earlier.
    which.receiver = {0, M2MB_DELIVERY_QUEUE_WITH_POOL, 0, &which.ends, 0, pool};
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    m2mb_os_taskSetAttrItem(&attr, 5, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR, M2MB_OS_TASK_SEL_CMD_NAME,
                            M2MB_OS_TASK_SEL_CMD_STACK_SIZE, M2MB_OS_TASK_SEL_CMD_PRIORITY,
                            M2MB_OS_TASK_SEL_CMD_AUTO_START, nullptr, which.name, kStackSize,
                            kPriority, 1);
    m2mb_os_taskCreate(&which.task, &attr, receive, &which);
}

// Modules that start with the system may be earlier than the module API.
void wait_for_firmware() {
    constexpr std::uint32_t kReadyBit = 1u << 1;
    M2MB_QUERY_RESULT_T result{};
    M2MB_QUERY_T query{sizeof query, 0, 0, &result};
    const auto ask = [&] {
        return module::kernel_call(M2MB_REQUEST_ID, M2MB_REQUEST_QUERY, 0,
                                   reinterpret_cast<std::uint32_t>(&query));
    };
    // Both must hold: the query is served and bit 1 of its value is set. A value of 1 keeps the
    // loop going, 2 or 3 ends it. There is no limit to the wait.
    while (ask() != M2MB_RESULT_SUCCESS || (result.value & kReadyBit) == 0) {
        kernel::thread_sleep(1);
    }
}

// Refused while the firmware has no room for another client. Tasks that ask meanwhile wait for the
// one answer.
void join() {
    const Lock lock;
    // Looked at again under the lock: a task that waited here finds the number another one got and
    // does not register twice.
    if (context > kNewClient) return;
    // The whole record is its own size field, so it holds 2.
    std::uint16_t request = sizeof request;
    M2MB_RESPONSE_T response{};
    response.size = sizeof response;
    response.word = kNewClient;
    send(kNewClient, kRegistrationKey, M2MB_FAMILY_RM, M2MB_RM_REGISTER, &request, response);
    // After a refusal this is still `kNewClient`, so the next request tries again. After an answer
    // of 7, say, it is 7 and later calls return early.
    context = response.word;
}

// What cannot be made leaves the module without events, not without requests.
bool start() {
    // Done once: `join` leaves `context` at `kNewClient` even when refused, so a later try
    // registers again without making the tasks a second time.
    if (context == 0) {
        wait_for_firmware();
        if (make_mutex() && make_pool()) {
            start_events(events);
            start_events(timers);
        }
    }
    if (context <= kNewClient) join();
    return true;
}

// Before `module_main`, while the module has one task; or with the first request, when a static
// object makes it before.
[[maybe_unused]] const bool started = start();

// How much of the response the firmware is told it may fill. Some families get a shorter size,
// though the struct behind it is always the full one.
std::uint16_t response_size(M2MB_FAMILY family) {
    switch (family) {
        case M2MB_FAMILY_PDP:
        case M2MB_FAMILY_SOCKET:
        case M2MB_FAMILY_SSL:
            return 8;
        case M2MB_FAMILY_OS:
        case M2MB_FAMILY_HWTMR:
        case M2MB_FAMILY_APPMNG:
            return 12;
        default:
            return sizeof(M2MB_RESPONSE_T);
    }
}

}  // namespace

namespace module {

M2MB_REQIND_RESULT request(M2MB_FAMILY family, std::uint32_t subfunction, void* record,
                           M2MB_RESPONSE_T& response) {
    start();
    response.size = response_size(family);
    return send(context, 0, family, subfunction, record, response);
}

void listen(Listener& listener) {
    start();
    // Set before the listener is in the list, so an event task cannot find it without a number.
    if (listener.number == 0) listener.number = listener.handle;
    const Lock lock;
    // The object itself is linked in, not a copy, so it must stay in place until `ignore`. It must
    // not be in the list already: added twice in a row, it would point to itself and a search
    // would not end.
    listener.next = listeners;
    listeners = &listener;
}

void ignore(Listener& listener) {
    {
        const Lock lock;
        Listener** place = place_of(&listener);
        if (*place != nullptr) *place = listener.next;
    }
    // Taking it out comes first, so no new call can begin while this waits for the one under way.
    // The lock is free by now, as `hand_on` needs it to clear `called`.
    while (is_called(events, listener.number) || is_called(timers, listener.number)) {
        kernel::thread_sleep(1);
    }
}

std::uint32_t number_of(const Listener* listener) {
    if (listener == nullptr) return 0;
    const Lock lock;
    // The address is compared with those in the list before anything is read through it, so a
    // pointer to an object that has gone is not followed.
    return *place_of(listener) != nullptr ? listener->number : UINT32_MAX;
}

}  // namespace module
