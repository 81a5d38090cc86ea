#include "m2m/lwm2m/base/primitives.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>

#include "m2m/lwm2m/base/kept.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/locks.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/tasks.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_primitives", TC_LWM2M);

using namespace lwm2m;

namespace {

struct Message {
    Primitive code;
    void* record;
    std::uint32_t unused[3];
};
static_assert(sizeof(Message) == 20);

struct News : ListHead {
    Primitive code;
    std::uint8_t size;
    std::uint8_t record[kLongestNews];
};

constexpr int kPlaces = 25;
constexpr std::uint32_t kQueueBytes = kPlaces * sizeof(Message);
// A request that comes behind so many is refused. It has 1 KB, so it brings less than 400 more.
constexpr int kMostNews = 256;
constexpr std::size_t kNewsRoom = 400 * 2 * sizeof(News);
constexpr std::uint32_t kReceiveBytes = 80;
constexpr std::uint32_t kPauseAfterEnableMs = 400;

// Made, used and deleted under the mutex of the task table.
struct Queue {
    const char* label;
    M2MB_OS_Q_T* handle = nullptr;
    std::uint16_t users = 0;
    std::uint32_t signals = 0;  // the bits of the messages that are in it
    ListHead news = {};         // the oldest first
    char name[16] = "";
} g_queues[] = {{"BRANT"}, {"OPER"}};

constexpr const char* kControlNames[] = {"MSG_NONE",        "ENABLE_REQ", "DISABLE_REQ",
                                         "ENABLE_READ_REQ", "ACK_REQ",    "GET_STAT_REQ"};
constexpr const char* kRequestNames[] = {"READ_REQ", "WRITE_REQ",    "EXEC_REQ",
                                         "STS REQ",  "SET_REQ",      "GET_REQ",
                                         "MON_REQ",  "NEW_INST_REQ", "GET_TYPE"};
constexpr const char* kAnswerNames[] = {"ENABLE_RES", "DISABLE_RES",  "READ_RES",
                                        "WRITE_RES",  "EXEC_RES",     "SET_RES",
                                        "GET_RES",    "GET_STAT_RES", "STS_RES"};
constexpr const char* kIndicationNames[] = {"REGISTERING_IND", "REGISTERED_IND", "UPDATE_REG_IND",
                                            "SMS_PUSH_IND",    "NOTIFY_IND",     "DEREGISTERED_IND",
                                            "RESET_TOUT_IND",  "INFO_IND",       "SRV_INFO_IND",
                                            "MONITOR_IND",     "ERROR_IND"};
constexpr const char* kLastNames[] = {"RING_IND", "SESSION_END_IND", "PRIMS_MAX"};
constexpr struct {
    Primitive first;
    std::span<const char* const> names;
} kNameBlocks[] = {
    {kMsgNone, kControlNames},           {kReadReq, kRequestNames}, {kEnableRes, kAnswerNames},
    {kRegisteringInd, kIndicationNames}, {kRingInd, kLastNames},
};

Queue* queue_of(int agent) {
    const int index = brant_lwm2m_primitive_queue_index(agent);
    return index >= 0 ? &g_queues[index] : nullptr;
}

std::uint32_t wake_bits(Primitive code) {
    if (code == kEnableReq || code == kEnableReadReq) return kWakeForEnable;
    const bool is_request =
        (code >= kDisableReq && code <= kGetStatReq) || (code >= kReadReq && code <= kGetTypeReq);
    return is_request || code == kMonitorInd ? kWakeForRequest : 0;
}

// 0 for most; where one waits already, a second one would say nothing new.
std::uint32_t signal_of(Primitive code) {
    return code == kResetToutInd ? 1 : code == kNotifyInd ? 2 : 0;
}

void remove(News& news) {
    ListHead_Remove(&news);
    heap::free(&news);
}

void destroy(Queue& queue) {
    for (Message left; m2mb_os_q_rx(queue.handle, &left, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS;) {
        m2mb_os_free(left.record);
    }
    m2mb_os_q_deinit(queue.handle);
    queue.handle = nullptr;
    queue.signals = 0;
    for (News& left : entries<News>(queue.news)) remove(left);
}

bool post(Queue& queue, const Message& message) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard) return false;
    const std::uint32_t signal = signal_of(message.code);
    if ((queue.signals & signal) != 0) return true;
    if (m2mb_os_q_tx(queue.handle, &message, M2MB_OS_NO_WAIT, 0) != M2MB_OS_SUCCESS) return false;
    queue.signals |= signal;
    return true;
}

bool fetch(Queue& queue, Message* message) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard || m2mb_os_q_rx(queue.handle, message, M2MB_OS_NO_WAIT) != M2MB_OS_SUCCESS) {
        return false;
    }
    queue.signals &= ~signal_of(message->code);
    return true;
}

bool is_waiting(const Queue& queue, Primitive code, std::span<const std::uint8_t> record) {
    return find_entry<News>(queue.news, [&](const News& one) {
               return one.code == code &&
                      std::ranges::equal(record, std::span(one.record, one.size));
           }) != nullptr;
}

}  // namespace

int brant_lwm2m_primitive_queue_init(int agent) {
    Queue* queue = queue_of(agent);
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (queue == nullptr || !guard) return kFailed;
    if (queue->handle == nullptr) {
        std::snprintf(queue->name, sizeof queue->name, "LWM2M_Queue%d", queue != g_queues);
        queue->handle = m2mb::make_queue(queue->name, sizeof(Message) / 4, kQueueBytes);
        if (queue->handle == nullptr) return kFailed;
    }
    ++queue->users;
    AGENT_TRACE(LOG, "Successfully initialized #%d instance of %s queue", queue->users,
                queue->label);
    return 0;
}

int brant_lwm2m_primitive_queue_deinit(int agent) {
    Queue* queue = queue_of(agent);
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (queue == nullptr || !guard || queue->users == 0) return 0;
    if (--queue->users == 0) destroy(*queue);
    AGENT_TRACE(LOG, "#%d instances remaining on %s queue", queue->users, queue->label);
    return 0;
}

bool brant_lwm2m_primitive_queue_ready(int agent) {
    const Queue* queue = queue_of(agent);
    return queue != nullptr && queue->users != 0 && queue->handle != nullptr;
}

int brant_lwm2m_primitive_queue_index(int agent) {
    if (!is_agent(agent)) return kFailed;
    return agent == kAgentBrn ? 0 : 1;
}

int brant_lwm2m_primitive_send(int agent, Primitive code, void* record) {
    Queue* queue = queue_of(agent);
    if (queue == nullptr) {
        AGENT_TRACE(ERROR, "PRIM Sent failed. INVALID ARGS ");
        return kFailed;
    }
    if (queue->handle == nullptr) {
        AGENT_TRACE(ERROR, "PRIM Sent failed. INVALID HANDLE ");
        return kFailed;
    }
    AGENT_TRACE(LOG, "PRIM Send to %s agent: 0x%08X", queue->label, word(record));
    if (!post(*queue, {code, record, {}})) {
        AGENT_TRACE(ERROR, "PRIM Sent failed.");
        return kFailed;
    }
    if (const std::uint32_t bits = wake_bits(code)) brant_lwm2m_signal_all_tasks(bits);
    if (code == kEnableReq) m2mb_os_taskSleep(m2mb_os_ms2ticks(kPauseAfterEnableMs));
    return 0;
}

int brant_lwm2m_primitive_get(int agent, Primitive* code, void** record) {
    if (record != nullptr) *record = nullptr;
    Queue* queue = queue_of(agent);
    if (queue == nullptr || queue->handle == nullptr || code == nullptr || record == nullptr) {
        return kFailed;
    }
    const m2mb::Ptr<Message> message(static_cast<Message*>(m2mb_os_calloc(kReceiveBytes)));
    if (message == nullptr) {
        AGENT_TRACE(ERROR, "PRIM Get fails. HEAP ERR");
        return kFailed;
    }
    if (!fetch(*queue, message.get())) return brant_lwm2m_news_get(agent, code, record);
    *code = message->code;
    *record = message->record;
    AGENT_TRACE(LOG, "PRIM Get on %s agent: 0x%08X", queue->label, word(*record));
    return 0;
}

bool brant_lwm2m_news_have_room(int agent) {
    const Queue* queue = queue_of(agent);
    const Guard guard(brant_lwm2m_task_table_mutex());
    return queue != nullptr && guard && ListHead_Count(&queue->news) < kMostNews &&
           heap::spares_reserve(kNewsRoom);
}

int lwm2m::send_news(int agent, Primitive code, std::span<const std::uint8_t> record) {
    Queue* queue = queue_of(agent);
    {
        const Guard guard(brant_lwm2m_task_table_mutex());
        if (queue == nullptr || !guard || queue->handle == nullptr) return kFailed;
        if (code == kMonitorInd && is_waiting(*queue, code, record)) return 0;
        News* news = keep_record<News>();
        if (news == nullptr) return kOutOfMemory;
        news->code = code;
        news->size = static_cast<std::uint8_t>(record.size());
        std::ranges::copy(record, news->record);
        ListHead_AddTail(news, &queue->news);
    }
    if (const std::uint32_t bits = wake_bits(code)) brant_lwm2m_signal_all_tasks(bits);
    return 0;
}

int brant_lwm2m_news_get(int agent, Primitive* code, void** record) {
    Queue* queue = queue_of(agent);
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (queue == nullptr || !guard || queue->news.empty()) return kFailed;
    News& news = *static_cast<News*>(queue->news.next);
    void* copy = m2mb_os_malloc(news.size);
    if (copy == nullptr) return kFailed;  // it stays
    *record = std::memcpy(copy, news.record, news.size);
    *code = news.code;
    remove(news);
    return 0;
}

const char* brant_lwm2m_primitive_name(int code) {
    code = std::min<int>(code, kPrimsMax);
    for (const auto& block : kNameBlocks) {
        const auto index = static_cast<std::size_t>(code - block.first);
        if (index < block.names.size()) return block.names[index];
    }
    return "";
}
