// Threads that the host starts, to see that they can be started: they end at once.
#include <algorithm>
#include <atomic>
#include <new>

#include "core/memory/heap.h"
#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/task.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint16_t kRequestSize = 76;
constexpr std::uint32_t kAnswerWord = 64;
constexpr std::uint32_t kLowestPriority = 254;  // that of the idle thread is next
constexpr std::uint32_t kRelative = 1;          // in the flag word
constexpr std::uint32_t kStackSize = 128;

struct Started {
    osal_thread thread{};
    std::atomic<bool> ended = false;
    Started* next = nullptr;
};
Started* first = nullptr;

void run(void* argument) {
    auto* self = static_cast<Started*>(argument);
    osal_wait_start_sig(&self->thread);
    self->ended = true;
}

void free_ended(std::uint32_t) {
    for (Started** place = &first; *place != nullptr;) {
        Started* one = *place;
        if (!one->ended) {
            place = &one->next;
            continue;
        }
        *place = one->next;
        osal_delete_thread(&one->thread);
        heap::free(one);
    }
    if (first == nullptr) diag_idle_processing_unregister(free_ended, 0);
}

// Counted from this task's own priority, but always more urgent than the thread that sleeps.
std::uint32_t relative_priority(std::int32_t offset) {
    const std::int64_t wanted = std::int64_t{osal_get_task_pri()} + offset;
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(wanted, 0, kLowestPriority));
}

bool start_thread(std::uint32_t priority) {
    if (priority > kLowestPriority || !diag_idle_processing_register(free_ended, 0)) return false;
    void* memory = heap::malloc(sizeof(Started));
    if (memory == nullptr) return false;
    auto* one = new (memory) Started;
    const osal_thread_params parameters{.stack_size = kStackSize,
                                        .entry = run,
                                        .argument = one,
                                        .name = "diag_cmd_req_task_startup",
                                        .priority = priority,
                                        .task_name = "DIAG_CMD",
                                        .reserved = {}};
    if (osal_create_thread(&one->thread, &parameters) != 0) {
        heap::free(one);
        return false;
    }
    one->next = first;
    first = one;
    return true;
}

}  // namespace

void* diag::start_thread_command(const void* request, std::uint16_t length) {
    if (length != kRequestSize) return diagpkt_err_rsp(kDiagBadLength, request, length);
    ByteReader in(request, length);
    const auto head = in.bytes(4);
    in.skip(4);
    const std::uint32_t priority = in.le32();
    const std::uint32_t flag = in.le32();
    if (!start_thread(flag == kRelative ? relative_priority(priority) : priority)) {
        return diagpkt_err_rsp(kDiagBadParameters, request, length);
    }

    void* response = diagpkt_alloc(0, length);
    if (response == nullptr) return nullptr;
    ByteWriter out(response, length);
    out.bytes(head);
    out.le32(kAnswerWord);
    out.le32(priority);
    out.le32(flag);
    out.bytes(in.rest());
    return response;
}
