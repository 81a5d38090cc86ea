// The way into an agent's task: a code and a record on the heap, through a queue of 25 places. The
// module maker's agent has one queue, and the operators' agents share another.
//
// News are the messages that a server has had its answer for: what it has executed and written goes
// on to the host and customer modules. They wait beside the queue, however many there are, so that
// no other message can take their places.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "m2m/lwm2m/base/result.h"
#include "m2m/m2mb/os/owned.h"

namespace lwm2m {

enum Primitive : std::uint8_t {
    kMsgNone = 0,
    kEnableReq = 1,
    kDisableReq = 2,
    kEnableReadReq = 3,
    kAckReq = 4,
    kGetStatReq = 5,
    kReadReq = 20,
    kWriteReq = 21,
    kExecReq = 22,
    kStsReq = 23,
    kSetReq = 24,
    kGetReq = 25,
    kMonReq = 26,
    kNewInstReq = 27,
    kGetTypeReq = 28,
    // Answers are never queued; they have codes for their names' sake.
    kEnableRes = 40,
    kDisableRes = 41,
    kReadRes = 42,
    kWriteRes = 43,
    kExecRes = 44,
    kSetRes = 45,
    kGetRes = 46,
    kGetStatRes = 47,
    kStsRes = 48,
    kRegisteringInd = 60,
    kRegisteredInd = 61,
    kUpdateRegInd = 62,
    kSmsPushInd = 63,
    kNotifyInd = 64,
    kDeregisteredInd = 65,
    kResetToutInd = 66,
    kInfoInd = 67,
    kSrvInfoInd = 68,
    kMonitorInd = 69,
    kErrorInd = 70,
    // Names only
    kRingInd = 90,
    kSessionEndInd = 91,
    kPrimsMax = 92,
};

// What a send raises in `kWakeSlot` of every agent. Other codes wait for the agent's next turn.
inline constexpr std::uint32_t kWakeForRequest = 0x10000;  // the other requests, and `kMonitorInd`
inline constexpr std::uint32_t kWakeForEnable = 0x20000;   // `kEnableReq`, `kEnableReadReq`

}  // namespace lwm2m

// A queue counts its users. What is still in it when the last one leaves is freed.
int brant_lwm2m_primitive_queue_init(int agent);
int brant_lwm2m_primitive_queue_deinit(int agent);  // always 0
bool brant_lwm2m_primitive_queue_ready(int agent);
int brant_lwm2m_primitive_queue_index(int agent);  // 0, 1, or -1 for no agent

// Never waits for room, but sleeps 400 ms behind a `kEnableReq`. The record, which may be null, is
// the receiver's to free; after a failure it is still the caller's. A second `kResetToutInd` takes
// no place.
int brant_lwm2m_primitive_send(int agent, lwm2m::Primitive code, void* record);
// Never waits: an empty queue fails. News come when nothing else is there.
int brant_lwm2m_primitive_get(int agent, lwm2m::Primitive* code, void** record);

// `send_news` adds some in any case. Who can still refuse its server asks first.
bool brant_lwm2m_news_have_room(int agent);
int brant_lwm2m_news_get(int agent, lwm2m::Primitive* code, void** record);  // as above

const char* brant_lwm2m_primitive_name(int code);  // "ENABLE_REQ"; "" for a code between the named

namespace lwm2m {

// Sends a copy of the record. 0, `kOutOfMemory` or -1.
template <typename Record>
int send_copy(int agent, Primitive code, const Record& record) {
    m2mb::Ptr<Record> copy = m2mb::make<Record>();
    if (copy == nullptr) return kOutOfMemory;
    *copy = record;
    if (brant_lwm2m_primitive_send(agent, code, copy.get()) != 0) return kFailed;
    copy.release();
    return 0;
}

inline constexpr std::size_t kLongestNews = 20;
// A change that waits already is not told twice: who hears of it reads the newest value. 0,
// `kOutOfMemory` or -1.
int send_news(int agent, Primitive code, std::span<const std::uint8_t> record);
template <typename Record>
int send_news(int agent, Primitive code, const Record& record) {
    static_assert(sizeof record <= kLongestNews);
    return send_news(agent, code, {reinterpret_cast<const std::uint8_t*>(&record), sizeof record});
}

}  // namespace lwm2m
