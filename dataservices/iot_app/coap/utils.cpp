#include "dataservices/iot_app/coap/utils.h"

#include <algorithm>
#include <cstdio>

#include "core/kernel/threads.h"

IOTAPP_LOG_SOURCE("coap_utils");

namespace coap {
namespace {

constexpr std::size_t kPlainLineBytes = 21, kNumberedLineBytes = 16;

bool take(kron_mutex_t& mutex, std::uint64_t timeout) {
    return timeout == kKronForever ? kron_pimutex_lock(&mutex) == 0
                                   : kron_pimutex_lock_timed(&mutex, timeout) == 0;
}

unsigned own_id() { return reinterpret_cast<std::uintptr_t>(kron_thread_get_id()); }
int own_priority() { return kron_thread_get_priority(kron_thread_get_id()); }

void log_lines(std::span<const std::uint8_t> bytes, std::size_t each, bool is_numbered) {
    for (std::size_t offset = 0; offset < bytes.size(); offset += each) {
        char line[80];
        int used = is_numbered ? std::snprintf(line, sizeof line, "%07X ", offset) : 0;
        for (const std::uint8_t byte :
             bytes.subspan(offset, std::min(each, bytes.size() - offset))) {
            used += std::snprintf(line + used, sizeof line - used, "%02X ", byte);
        }
        LWM2M_LOG(HIGH, "%s", line);
    }
}

}  // namespace

Locked::Locked(kron_mutex_t& mutex, std::uint64_t timeout, const char* file, int line)
    : mutex_(mutex), file_(file), line_(line), is_held_(take(mutex, timeout)) {
    if (!is_held_) return;
    LWM2M_LOG(HIGH, "[%s,%d] >>>>>> LOCK MUTEX %p SUCCESS for tid: %u with prio: %d", file_, line_,
              &mutex_, own_id(), own_priority());
}

Locked::~Locked() {
    if (!is_held_) return;
    kron_pimutex_unlock(&mutex_);
    LWM2M_LOG(HIGH, "[%s,%d] >>>>>> UNLOCK MUTEX %p SUCCESS for tid: %u with prio: %d", file_,
              line_, &mutex_, own_id(), own_priority());
}

int decimal_text(std::int32_t number, std::span<char> buffer) {
    const int length = std::snprintf(buffer.data(), buffer.size(), "%d", number);
    return length < std::ssize(buffer) ? length : -1;
}

void log_bytes(std::span<const std::uint8_t> bytes) { log_lines(bytes, kPlainLineBytes, false); }

void log_bytes_with_offsets(std::span<const std::uint8_t> bytes) {
    log_lines(bytes, kNumberedLineBytes, true);
}

}  // namespace coap
