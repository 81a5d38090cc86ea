// The customer module of a vending machine. It has trays in both LwM2M clients, and keeps them in
// /mod/agent.trays and /mod/client.trays. After AT#SELL=CLIENT,1 it changes a value now and
// then, until AT#SELL=CLIENT,0. CLIENT is 0 for the agent and 1 for the platform's client; the
// answer is ERROR until all trays are there. Servers may create more, and delete those.
#include <cstring>

#include "dataservices/iot_app/lwm2m/service/dxi_lwm2m.h"
#include "image/testing/trays.h"
#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"
#include "m2m/sdk/samples/commands.h"

// Two tasks run side by side, one for each LwM2M client, and each has its own book: an array of
// trays in memory with a copy in a file. The agent holds the values itself, so its task gets the
// paths of written or executed items through a queue and then reads the values back. The
// platform's client passes requests on as messages, which the other task answers from its book
// before it notifies observers. Callbacks just queue or signal, and the tasks alone change the
// books. The command sets is_selling, which the tasks look at when no order is waiting.
TRACE_SOURCE("vending", TC_M2M_USER);

namespace {

using namespace testing_image;

constexpr std::uint32_t kTicksPerSecond = 100;

// By client: 0 is the agent.
bool has_begun[2];  // all trays are there
bool is_selling[2];

// Gives 0 to end - 1 from a linear congruential sequence, begun with the tick count at the first
// call. The lowest bits of such a sequence repeat soon, and the very lowest merely alternates, so
// the shift drops eight of them before the remainder is taken. end must not be 0.
std::uint32_t draw(std::uint32_t end) {
    static std::uint32_t state = m2mb_os_getSysTicks();
    state = state * 1103515245 + 12345;
    return (state >> 8) % end;
}

class Book {
  public:
    // Whether there has been one.
    bool open(const char* path) {
        file_ = m2mb_fs_open(path, M2MB_O_CREAT | M2MB_O_RDWR, 0660);
        // A new file or one that is too short counts as none. All slots are then written, so the
        // file has its full size from the first run on.
        if (m2mb_fs_read(file_, trays, sizeof trays) == sizeof trays) return true;
        for (int tray = 0; tray < kMostTrays; ++tray) keep(tray, tray < kTrays ? Tray{} : kNoTray);
        return false;
    }
    // The slot's place is its number times sizeof(Tray), so one tray is rewritten without the
    // others. Whoever changes trays[tray] directly has to call this afterwards, or the file keeps
    // the old content.
    void keep(int tray) const {
        m2mb_fs_lseek(file_, tray * sizeof(Tray), M2MB_SEEK_SET);
        m2mb_fs_write(file_, &trays[tray], sizeof(Tray));
    }
    void keep(int tray, const Tray& content) {
        trays[tray] = content;
        keep(tray);
    }

    Tray trays[kMostTrays];

  private:
    int file_ = -1;
};

// ---- In the agent

namespace agent {

Book book;
m2mb_lwm2m_handle* handle;
M2MB_OS_Q_T* orders;       // paths of what has been written or executed
M2MB_OS_SEM_T* responses;  // to the request under way
// Stored before the semaphore is put, so ask may read it once it has got that.
std::uint8_t response;

// What record points to depends on the event. Below M2MB_LWM2M_RING_IND it is the result of a
// request, for which ask is waiting; an execution has its path inside an info record, and a write
// is the path itself. The requests that follow from an order can't be made here, since ask needs
// this callback for its response.
void on_event(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void* record, void*) {
    const auto* path = static_cast<const m2mb_lwm2m_uri*>(record);
    if (event < M2MB_LWM2M_RING_IND) {
        response = *static_cast<const std::uint8_t*>(record);
        m2mb_os_sem_put(responses);
        return;
    }
    if (event == M2MB_LWM2M_INFO_IND) {
        const auto& info = *static_cast<const M2MB_LWM2M_INFO_IND_T*>(record);
        if (info.type != M2MB_LWM2M_INFO_EXECUTED) return;
        path = static_cast<const m2mb_lwm2m_uri*>(info.payload);
    } else if (event != M2MB_LWM2M_MON_INFO_IND) {
        return;
    }
    if (path->object != kModulesByAgent || path->resource < kFirstOrdered) return;
    // Tray 2 and item 5 become 0x00020005, which serve takes apart again.
    const std::uint32_t order = path->instance << 16 | path->resource;
    if (m2mb_os_q_tx(orders, &order, M2MB_OS_NO_WAIT, 0) != M2MB_OS_SUCCESS) {
        TRACE(ERROR, "an order is lost");
    }
}

// The agent's result.
template <typename Request>
std::uint8_t ask(Request request) {
    // A response that comes after its request was given up would pass for that of the next one, so
    // leftovers are taken from the semaphore first. After 60 seconds without a response the
    // request is made again, so it may be carried out more than once.
    for (;; m2mb_os_taskSleep(kTicksPerSecond)) {
        while (m2mb_os_sem_get(responses, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS) continue;
        if (request() == m2mb::kDone &&
            m2mb_os_sem_get(responses, 60 * kTicksPerSecond) == M2MB_OS_SUCCESS)
            return response;
    }
}
// For steps that the module can't go on without: the task stays here for as long as the agent
// refuses.
template <typename Request>
void insist(Request request) {
    while (ask(request) != M2MB_LWM2M_DONE) m2mb_os_taskSleep(kTicksPerSecond);
}

m2mb_lwm2m_uri path_of(int tray, int item) {
    return {M2MB_LWM2M_RESOURCE, kModulesByAgent, std::uint16_t(tray), std::uint16_t(item), 0};
}

// Whether the tray is there, as those of the module always are.
bool fetch(int tray, int item) {
    // Being static, it outlives the call, so a read that is answered after ask has given it up
    // still has a place to write to.
    static std::int64_t value;
    const m2mb_lwm2m_uri path = path_of(tray, item);
    const auto read = [&] { return m2mb_lwm2m_read(handle, &path, &value, sizeof value); };
    if (tray < kTrays) {
        // For the module's own trays a refusal can't mean deletion, so the read is repeated. For
        // higher numbers it is taken to mean that the tray is gone, and the book follows.
        insist(read);
    } else if (ask(read) != M2MB_LWM2M_DONE) {
        book.keep(tray, kNoTray);
        return false;
    }
    book.trays[tray].values[item] = value;
    book.keep(tray);
    return true;
}
// The book changes after the agent has accepted the value, not before. When the agent refuses,
// fetch tells a deleted tray, for which the change is dropped, from one still there, for which it
// is tried again.
void change(int tray, int item, std::int32_t value) {
    const m2mb_lwm2m_uri path = path_of(tray, item);
    const auto set = [&] { return m2mb_lwm2m_set(handle, &path, &value, sizeof value); };
    while (ask(set) != M2MB_LWM2M_DONE) {
        if (!fetch(tray, item)) return;
    }
    book.trays[tray].values[item] = value;
    book.keep(tray);
}
// Nobody tells which trays a server has created or deleted. Those that the module knows have a
// first value, so one without it is new, though its number may be that of a deleted one.
bool look_for(int tray) {
    if (tray < kTrays) return true;
    if (!fetch(tray, 0)) return false;
    if (book.trays[tray].values[0] != 0) return true;
    // The slot starts afresh, without the content of an earlier tray of that number. The 1 in item
    // 0 is the mark by which later calls know the tray.
    book.keep(tray, {});
    change(tray, 0, 1);
    for (int item = 1; item < kFirstOrdered; ++item) {  // changed already, if the module was late
        if (!fetch(tray, item)) return false;
    }
    return true;
}

void sell() {
    // Item 0 is left out, because a 0 there would make look_for take the tray for a new one.
    const int tray = draw(kMostTrays), item = 1 + draw(kFirstOrdered - 1);
    if (book.trays[tray].is_there())
        change(tray, item, draw(2) == 0 ? draw(100) : draw(1'000'000'000));
}
// An order names a place but no value, so the present value is read; after two quick writes to one
// item, both orders may fetch the later value. From kItems on it is an execution, and each order
// taken from the queue counts once.
void obey(int tray, int item) {
    if (item < kItems) {
        if (look_for(tray)) fetch(tray, item);
    } else if (book.trays[tray].is_there()) {
        ++book.trays[tray].dispensed;
        book.keep(tray);
    }
}

void serve(void*) {
    constexpr M2MB_LWM2M_MON_REQ_T kWatch{M2MB_LWM2M_MON_SET, 1};
    const m2mb_lwm2m_uri object{0, kModulesByAgent, 0, 0, 0};
    const bool is_old = book.open("/mod/agent.trays");
    while (m2mb_lwm2m_init(&handle, on_event, nullptr) != m2mb::kDone) {
        m2mb_os_taskSleep(kTicksPerSecond);
    }
    // Watching starts before the trays are created or fetched, so that a write during those steps
    // is queued and gets fetched afterwards.
    insist([&] { return m2mb_lwm2m_mon(handle, &object, &kWatch); });
    for (int tray = 0; !is_old && tray < kTrays; ++tray) {
        const std::uint16_t own = 0;
        const m2mb_lwm2m_uri path = path_of(tray, 0);
        insist([&] { return m2mb_lwm2m_newinst(handle, &path, &own); });
    }
    // What servers wrote while the module was not running is in no queue, so all ordered items are
    // fetched. On the way look_for notices trays created or deleted in that time. Executions are
    // not made up for, as the inner loop ends before kItems.
    for (int tray = 0; is_old && tray < kMostTrays; ++tray) {
        for (int item = kFirstOrdered; item < kItems; ++item) obey(tray, item);
    }
    has_begun[0] = true;
    int looked_for = kTrays;
    for (std::uint32_t order;;) {
        // Orders go first; a sale and a look at one further tray need 3 seconds without any. The
        // looks go round the numbers from kTrays to kMostTrays - 1, one for each pause, and so
        // find trays that were deleted or replaced.
        if (m2mb_os_q_rx(orders, &order, 3 * kTicksPerSecond) == M2MB_OS_SUCCESS) {
            obey(order >> 16, order & 0xFFFF);
            continue;
        }
        if (is_selling[0]) sell();
        if (++looked_for == kMostTrays) looked_for = kTrays;
        if (book.trays[looked_for].is_there()) look_for(looked_for);
    }
}

}  // namespace agent

// ---- In the platform's client

namespace client {

struct Observer {
    // A copy of the struct alone: serve releases payload and attributes after obey, so those two
    // pointers must not be used later.
    lwm2m_info request;
    std::uint32_t number;  // of the last notification
    // Several changes before the next notify lead to one notification, with the latest value.
    bool is_due;
};

Book book;
module::Region<65536> pool;
lwm2m_handle handle;
M2MB_OS_Q_T* messages;
Observer observers[256];
int observer_count;

// Without a resource in its mask, a request is about the whole tray and so matches any item.
bool is_about(const lwm2m_info& request, int tray, int item) {
    return request.instance_id == tray &&
           ((request.obj_mask & LWM2M_URI_RESOURCE) == 0 || request.resource_id == item);
}
// Reads are answered from the book, so storing the value there is enough. Observers are just
// marked here, and notify does the sending.
void change(int tray, int item, std::int32_t value) {
    book.trays[tray].values[item] = value;
    book.keep(tray);
    for (int i = 0; i < observer_count; ++i) {
        observers[i].is_due |= is_about(observers[i].request, tray, item);
    }
}

void tell_again(int tray) {
    for (int i = 0; i < observer_count; ++i) {
        observers[i].is_due |= observers[i].request.instance_id == tray;
    }
}

// A number other than 0 makes it a notification, so observers must not get 0. False means that
// encoding or sending failed: notify keeps its observer due then, while obey goes on without
// another try.
bool answer(const lwm2m_info& request, std::uint8_t code, std::uint32_t number = 0) {
    const lwm2m_obj_info path{request.obj_mask, request.object_id, request.instance_id,
                              request.resource_id, 0};
    lwm2m_app_data data{};
    data.msg_type = number != 0              ? LWM2M_APP_NOTIFICATION
                    : code == coap::kCreated ? LWM2M_APP_CREATED
                                             : LWM2M_APP_RESPONSE;
    data.obj_mask = request.obj_mask;
    data.object_id = request.object_id;
    data.instance_id = request.instance_id;
    data.resource_id = request.resource_id;
    data.code = code;
    data.is_confirmable = 1;
    data.msg_id_len = request.msg_id_len;
    std::memcpy(data.msg_id, request.msg_id, sizeof data.msg_id);
    data.observe_number = number;
    std::uint8_t* payload = nullptr;
    if (code == coap::kContent) {
        lwm2m_value values[kItems]{};
        int count = 0;
        for (int item = 0; item < kItems; ++item) {
            if (!is_about(request, request.instance_id, item)) continue;
            values[count].type = LWM2M_TYPE_INTEGER;
            values[count].id = item;
            values[count++].value.integer = book.trays[request.instance_id].values[item];
        }
        data.content_format = request.content_format;
        if (dxi_Net_LWM2M_Encode_Data(handle, &path, values, count, nullptr, data.content_format,
                                      &payload, &data.payload_length) != 0) {
            return false;
        }
        data.payload = payload;
    }
    const int result = dxi_Net_LWM2M_Send_Message(handle, &data);
    // The encoder has allocated the payload, and it is released whether or not the message could
    // be sent.
    if (payload != nullptr) kernel::byte_release(payload);
    if (result != 0) TRACE(LOG, "answer %d: %d", code, result);
    return result == 0;
}

// A number as text, or some in TLV.
void take(const lwm2m_info& request) {
    const std::uint8_t *at = request.payload, *const end = at + request.payload_length;
    // The text 305 is built up as 3, 30 and 305.
    if ((request.obj_mask & LWM2M_URI_RESOURCE) != 0) {
        std::uint32_t value = 0;
        while (at < end) value = value * 10 + (*at++ - '0');
        return change(request.instance_id, request.resource_id, value);
    }
    while (end - at > 2) {  // with short ids and lengths
        // In C4 03 00 00 01 00 the low three bits of C4 give the length 4, 03 is the item, and the
        // other bytes, highest first, make 256.
        const int length = *at++ & 7, item = *at++;
        std::uint32_t value = 0;
        for (int i = 0; i < length; ++i) value = value << 8 | *at++;
        change(request.instance_id, item, value);
    }
}

void create(int tray) {
    lwm2m_instance_info instance{nullptr, std::uint16_t(tray), 0, nullptr};
    const lwm2m_data object{nullptr, kModulesByClient, 1, &instance};
    const int result = dxi_Net_LWM2M_Create_Object_Instance_new(handle, &object);
    if (result != 0) TRACE(ERROR, "tray %d: %d", tray, result);
}

// Also runs after a restart or factory reset of the client, so it drops all observers and creates
// the trays of the book anew. The callback hands over the bare pointer, which serve has to
// release; when the queue is full it returns 1 instead.
void begin() {
    observer_count = 0;
    const auto keep = [](lwm2m_handle, lwm2m_info* message, void*) -> int {
        return m2mb_os_q_tx(messages, &message, M2MB_OS_NO_WAIT, 0) != M2MB_OS_SUCCESS;
    };
    while (dxi_Net_LWM2M_Register_App_Cb(&handle, nullptr, keep) != 0) {
        m2mb_os_taskSleep(kTicksPerSecond);
    }
    pool.offer(handle, net::kRegionLwm2m);
    for (int tray = 0; tray < kMostTrays; ++tray) {
        if (book.trays[tray].is_there()) create(tray);
    }
}

bool is_same(const lwm2m_info& one, const lwm2m_info& other) {
    return one.msg_id_len == other.msg_id_len &&
           std::memcmp(one.msg_id, other.msg_id, one.msg_id_len) == 0;
}
void forget(const lwm2m_info& request) {
    for (int i = 0; i < observer_count; ++i) {
        // The last observer fills the gap, and i steps back so that this one is examined too. With
        // three observers and a match at 0, number 2 moves to 0, two are left, and the loop looks
        // at 0 again.
        if (is_same(observers[i].request, request)) observers[i--] = observers[--observer_count];
    }
}

// For a server, which has left the number to the module.
void add(lwm2m_info request) {
    int tray = kTrays;
    while (tray < kMostTrays && book.trays[tray].is_there()) ++tray;
    if (tray == kMostTrays) return void(answer(request, coap::kMethodNotAllowed));
    // The slot is cleared before take fills it. Both take and answer go by instance_id, so the
    // number has to be in the request before they are called.
    book.keep(tray, {});
    create(tray);
    request.instance_id = tray;
    take(request);
    answer(request, coap::kCreated);
}
void remove(const lwm2m_info& request) {
    const int tray = request.instance_id;
    // Observers of the tray go as well, or notify could later send them the values of a new tray
    // with the same number.
    for (int i = 0; i < observer_count; ++i) {
        if (observers[i].request.instance_id == tray) observers[i--] = observers[--observer_count];
    }
    const lwm2m_id_info path{nullptr, LWM2M_URI_INSTANCE, kModulesByClient, request.instance_id, 0};
    const lwm2m_observe_info one{1, &path};
    const int result = dxi_Net_LWM2M_Delete_Object_Instance_new(handle, &one);
    if (result != 0) TRACE(ERROR, "tray %d stays: %d", tray, result);
    book.keep(tray, kNoTray);
    answer(request, coap::kDeleted);
}

void obey(const lwm2m_info& request) {
    // This relies on the order of the message types: those up to LWM2M_MSG_OBSERVE need a tray
    // that is there if they name one, while cancellations and events pass.
    const bool is_for_a_tray =
        (request.obj_mask & LWM2M_URI_INSTANCE) != 0 && request.msg_type <= LWM2M_MSG_OBSERVE;
    if (is_for_a_tray && !book.trays[request.instance_id].is_there()) {
        answer(request, coap::kNotFound);  // it has been deleted meanwhile
        return;
    }
    switch (request.msg_type) {
        case LWM2M_MSG_READ:
            answer(request, coap::kContent);
            break;
        case LWM2M_MSG_WRITE:
        case LWM2M_MSG_PARTIAL_WRITE:
            // Stored before the answer goes out, so a server that hears of success finds the value
            // in the book.
            take(request);
            answer(request, coap::kChanged);
            break;
        case LWM2M_MSG_EXECUTE:
            ++book.trays[request.instance_id].dispensed;
            book.keep(request.instance_id);
            answer(request, coap::kChanged);
            break;
        case LWM2M_MSG_CREATE:
            add(request);
            break;
        case LWM2M_MSG_DELETE:
            remove(request);
            break;
        case LWM2M_MSG_OBSERVE:
            // A repeated request with the same message id thus replaces the earlier one. It gets
            // no answer here: the new observer is due at once, and notify sends it the present
            // value.
            forget(request);
            if (observer_count == std::ssize(observers)) {
                TRACE(ERROR, "an observer is lost");
                break;
            }
            // Higher than before its last start.
            observers[observer_count++] = {request, m2mb_os_getSysTicks() / kTicksPerSecond, true};
            break;
        case LWM2M_MSG_CANCEL_OBSERVE:
            forget(request);
            break;
        case LWM2M_MSG_EVENT:
            if (request.event == LWM2M_EVENT_RESTART || request.event == LWM2M_EVENT_FACTORY_RESET)
                begin();
            if (request.event == LWM2M_EVENT_MESSAGE_LOST) tell_again(request.instance_id);
    }
}

void notify() {
    for (int i = 0; i < observer_count; ++i) {
        Observer& one = observers[i];
        if (!one.is_due) continue;
        // A failed attempt uses up a number too, but observers need rising numbers and not
        // consecutive ones. The observer stays due and the round ends; serve starts another after
        // its next message, or after a second without one.
        if (!answer(one.request, coap::kContent, ++one.number)) {
            dxi_Net_LWM2M_Wakeup(handle, one.request.msg_id, one.request.msg_id_len);
            return;
        }
        one.is_due = false;
    }
}

void serve(void*) {
    book.open("/mod/client.trays");
    begin();
    has_begun[1] = true;
    for (lwm2m_info* message;;) {
        if (m2mb_os_q_rx(messages, &message, kTicksPerSecond) == M2MB_OS_SUCCESS) {
            obey(*message);
            if (message->payload != nullptr) kernel::byte_release(message->payload);
            if (message->attributes != nullptr) kernel::byte_release(message->attributes);
            kernel::byte_release(message);
        } else if (is_selling[1] && draw(3) == 0) {
            // Item 0 may be drawn here, unlike in the agent, because creations arrive as messages
            // and need no mark.
            const int tray = draw(kMostTrays);
            if (book.trays[tray].is_there()) change(tray, draw(kFirstOrdered), draw(1'000'000'000));
        }
        notify();
    }
}

}  // namespace client

bool sell(char** parameters, sample::Line&) {
    std::uint32_t client, is_on;
    // The range is tested before client is used as an index, so the order of these conditions
    // matters.
    if (!sample::read_number(parameters[0], client) || client > 1 || !has_begun[client] ||
        !sample::read_number(parameters[1], is_on)) {
        return false;
    }
    is_selling[client] = is_on != 0;
    return true;
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 8192;
    static constexpr sample::Command kCommands[] = {{"#SELL", 2, sell}};
    // Queues and semaphore have to exist before the tasks, whose callbacks use them. There is room
    // for 1000 orders and 200 messages.
    agent::orders = m2mb::make_queue("orders", 1, 1000 * sizeof(std::uint32_t));
    agent::responses = m2mb::make_semaphore("responses");
    client::messages = m2mb::make_queue("messages", 1, 200 * sizeof(void*));
    m2mb::make_task("agent", kPriority, kStackSize, agent::serve, nullptr);
    m2mb::make_task("client", kPriority, kStackSize, client::serve, nullptr);
    while (!sample::offer(kCommands)) m2mb_os_taskSleep(kTicksPerSecond);
}
