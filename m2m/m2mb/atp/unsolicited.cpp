#include "m2m/m2mb/atp/unsolicited.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string_view>

#include "core/kernel/dxi/places.h"
#include "core/kernel/module/serving.h"
#include "m2m/m2mb/atp/collector.h"
#include "m2m/m2mb/atp/power.h"
#include "m2m/m2mb/atp/results.h"
#include "m2m/m2mb/atp/task.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace atp {
namespace {

// A host without DTR may leave half a line behind: what waits for its end is bounded.
constexpr std::uint32_t kMostLines = 100;
// Beside them: ten values in each of an object's 100 instances, which a server may change while one
// command runs. A port's take 75 KB.
constexpr std::uint32_t kMostOnce = 1000;
// Of the first number. A module that never stops talking leaves a place to each of the others.
constexpr dxi::Places kOfModules = {.most = 50, .of_all = 60, .for_newcomers = 10};

struct Line {
    std::uint32_t length;
    bool once;
    std::uint32_t* place;  // in `modules`; null: the firmware's
    std::string_view text() const { return {reinterpret_cast<const char*>(this + 1), length}; }
};

// What waits for an instance, in its order.
struct Queue {
    M2MB_LIST_T* lines;
    std::uint32_t counts[2];  // the second: of those that are told once
    std::array<std::uint32_t, kOfModules.of_all> modules;  // whose lines they are; 0: a free place

    bool has_room_for(std::uint32_t module) const {
        return kOfModules.has_room_for(module, modules, std::identity());
    }
    void give_back(const Line& line) {
        --counts[line.once];
        if (line.place != nullptr) *line.place = 0;
    }
};
std::array<Queue, kAtpInstances> queues;

int compare(const void* a, const void* b) {
    return static_cast<const Line*>(a)->text() != static_cast<const Line*>(b)->text();
}
M2MB_LIST_OPS_T g_operations = {compare, nullptr};

m2mb::Ptr<Line> make_line(const char* text, bool once) {
    const std::size_t length = std::strlen(text);
    m2mb::Ptr<Line> line(static_cast<Line*>(m2mb_os_malloc(sizeof(Line) + length)));
    if (line == nullptr) return line;
    *line = {static_cast<std::uint32_t>(length), once, nullptr};
    std::memcpy(line.get() + 1, text, length);
    return line;
}

int add(std::uint32_t number, const char* text, std::uint32_t not_online, std::uint32_t most,
        bool once = false) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr) return m2mb::kInvalid;
    if (text[0] == '\0') return m2mb::kFailed;
    if (instance->state == State::kOnline && not_online == 1) return m2mb::kDone;
    auto line = make_line(text, once);
    if (line == nullptr) return m2mb::kFailed;
    Queue& queue = queues[number];
    if (once && m2mb_FindItemInList(queue.lines, line.get()) >= 0) return m2mb::kDone;
    const std::uint32_t module = kron_served_module();
    if (queue.counts[once] >= most || !queue.has_room_for(module)) return m2mb::kFailed;
    ++queue.counts[once];  // first: the parser's task may write the line as soon as it is there
    if (module != 0) *(line->place = std::ranges::find(queue.modules, 0u)) = module;
    if (m2mb_AddItemIntoList(queue.lines, line.get()) < 0) {
        queue.give_back(*line);
        return m2mb::kFailed;
    }
    line.release();
    tell(number, M2MB_ATP_COMPLETE_IND);
    return m2mb::kDone;
}

}  // namespace

bool make_unsolicited_queues() {
    for (Queue& queue : queues) queue.lines = m2mb_CreateList(M2MB_LIST_OWNER, &g_operations);
    return std::ranges::count(queues, nullptr, &Queue::lines) == 0;
}

void flush_unsolicited(M2MB_ATP_INSTANCE_T& instance) {
    if (instance.state != State::kIdle || instance.restarts) return;
    pass_on_output(instance);
    const bool has_reader = VSD_TxFreeSpace(instance.user_port) >= 0;
    Queue& queue = queues[instance.number];
    while (const auto* waiting = static_cast<const Line*>(m2mb_GetItemFromList(queue.lines, 0))) {
        // Without room it stays until something has left.
        if (has_reader && !has_room(instance, waiting->length))
            return wait_for_room(instance, false);
        const m2mb::Ptr<Line> line(static_cast<Line*>(m2mb_PullItemFromList(queue.lines, 0)));
        queue.give_back(*line);
        if (!has_reader) continue;
        _m2mb_atp_mu_tx_is_on(instance);
        send_unsolicited(instance, line->text());
    }
}

}  // namespace atp

int m2mb_atp_unsolicited_instance(M2MB_ATP_T*, std::uint32_t instance, const char* text,
                                  std::uint32_t not_online) {
    return m2mb_atp_unsolicited_limited(instance, text, not_online, atp::kMostLines);
}

int m2mb_atp_unsolicited_broadcast(M2MB_ATP_T*, const char* text, std::uint32_t not_online) {
    return m2mb_atp_unsolicited_limited(M2MB_ATP_ALL_INSTANCES, text, not_online, atp::kMostLines);
}

int m2mb_atp_unsolicited_limited(std::uint32_t instance, const char* text, std::uint32_t not_online,
                                 std::uint32_t most) {
    if (text == nullptr) {
        TRACE(ERROR, "%s",
              instance == M2MB_ATP_ALL_INSTANCES ? "m2mb_atp_unsolicited_broadcast Msg Error"
                                                 : "m2mb_atp_unsolicited_add String Error");
        return m2mb::kFailed;
    }
    if (instance != M2MB_ATP_ALL_INSTANCES) return atp::add(instance, text, not_online, most);
    int result = m2mb::kDone;
    for (std::uint32_t one = 0; one < kAtpInstances; ++one) {
        if (atp::add(one, text, not_online, most) != m2mb::kDone) result = m2mb::kFailed;
    }
    return result;
}

void m2mb_atp_unsolicited_once(const char* text) {
    // Customer modules may have taken all of the heap but the reserve, which others need, too.
    const bool is_short = os::heap_free() < os::kHeapReserve / 2;
    for (std::uint32_t one = 0; one < kAtpInstances; ++one) {
        atp::add(one, text, 0, is_short ? atp::kMostLines : atp::kMostOnce, true);
    }
}
