/*
 * Follows the secure world through its log ring and sends what it finds to diagnostics line by
 * line. A thread compares its own place with the writer's, copies the text between them, and
 * pauses only when it has caught up. Places count rounds as well as offsets, which shows when the
 * writer has overtaken the reader. The ring must be set before the driver starts, since the thread
 * reads it without a further check.
 */
#include "core/securemsm/log/log.h"

#include <utility>

#include "core/kernel/start_thread.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/timer.h"
#include "platform/bytes/bytes.h"
#include "platform/secure/protocol/protocol.h"

namespace {

using secure::kLogTextSize;

constexpr int kFailed = -1;
constexpr std::uint16_t kPriority = 170;
constexpr std::uint32_t kStackSize = 8192;
constexpr std::uint32_t kPauseMs = 100;
constexpr std::size_t kLongestLine = 99;

const scm_buffer* g_ring;

struct Place {
    std::uint16_t wraps = 0;
    std::uint16_t offset = 0;

    void step() {
        // The offset stays below kLogTextSize, and going back to 0 begins a new round.
        offset = (offset + 1) % kLogTextSize;
        if (offset == 0) ++wraps;
    }
};

class Reader {
  public:
    // False when there was nothing to read.
    bool read(const scm_buffer& ring) {
        ByteReader in(ring.bytes());
        // Braces evaluate from left to right, so the first number read is the rounds and the
        // second the offset. The remainder keeps any offset inside the text.
        const Place writer{in.le16(), static_cast<std::uint16_t>(in.le16() % kLogTextSize)};
        skip_what_is_lost(writer);
        if (place_.offset == writer.offset) return false;

        if (ring.clean_cache(CacheOperation::kInvalidate) != 0) {
            MSG_TEXT(kMsgError, "[%s]::cache invalidate failed", "trix_log_thread");
        }
        // The size is added first so that the difference is not negative: with 4096 bytes, from
        // 4090 to 7 is 13.
        const int length = (writer.offset + kLogTextSize - place_.offset) % kLogTextSize;
        MSG(kMsgLow, "=== Log start: start_offset: %d, log_len: %d ===", place_.offset, length);
        MSG(kMsgLow, "=== Log end drv_offset: %d, tz_offset: %d===", place_.offset, writer.offset);
        for (const auto text = in.rest(); place_.offset != writer.offset; place_.step()) {
            take(text[place_.offset]);
        }
        // Text without a line end goes out with this pass, so a line written in two passes becomes
        // two messages.
        if (length_ != 0) send_line();
        MSG(kMsgLow, "=== Log end , total msgs logged to Monix: %d===", lines_);
        return true;
    }

  private:
    // A reader that is ahead counts as far behind. A ring that is just full has lost nothing, but
    // would look empty.
    void skip_what_is_lost(Place writer) {
        // Narrowed to 16 bits, the difference survives an overflow of the count: 0 after 65535 is
        // 1.
        const std::uint16_t behind = writer.wraps - place_.wraps;
        // One round behind, the text is intact while the writer has not reached the reader: reader
        // at 4090, writer at 7. With the reader at 5 it is partly overwritten.
        if (behind == 0 || (behind == 1 && place_.offset > writer.offset)) return;
        // Goes on at the oldest text, one round back and one past the writer. That extra step
        // gives up one byte, but keeps the two offsets different.
        place_ = {static_cast<std::uint16_t>(writer.wraps - 1), writer.offset};
        place_.step();
    }

    void take(char c) {
        // Remembered across passes, so a return and newline make one line end even when a pass
        // ends between them.
        const bool after_return = std::exchange(previous_, c) == '\r';
        if (c == '\n' && after_return) return;
        if (c == '\n' || c == '\r') return send_line();
        // A full line waits for the next character, so 99 characters and a newline give one
        // message, not an empty second one.
        if (length_ == kLongestLine) send_line();
        line_[length_++] = c;
    }

    void send_line() {
        line_[std::exchange(length_, 0)] = '\0';
        MSG_TEXT(kMsgHigh, "%s", line_);
        ++lines_;
    }

    Place place_;
    char line_[kLongestLine + 1];
    std::size_t length_ = 0;
    char previous_ = 0;
    int lines_ = 0;
};

void trix_log_thread(void*) {
    constexpr std::uint32_t kLook = 1;
    kron_signal_t signal;
    kron_signal_init(&signal);
    timer_type timer{};
    // Deferrable: the secure world writes only while the processor is awake.
    timer_def_osal(&timer, nullptr, kTimerNotifySignal, &signal, kLook);
    // The reader lives as long as the thread and so keeps its place between passes.
    for (Reader reader;;) {
        if (reader.read(*g_ring)) continue;
        timer_set(&timer, kPauseMs, 0, units::kMilliseconds);
        kron_signal_wait(&signal, kLook, kSignalClear);
    }
}

}  // namespace

void trix_log_set_ring(const scm_buffer* ring) { g_ring = ring; }

int trix_log_driver_init() {
    if (g_ring == nullptr || g_ring->physical == 0) {
        MSG_TEXT(kMsgError, "[%s]:: Trix log buffer not registered", __func__);
        return kFailed;
    }
    if (g_ring->size != secure::kLogRingSize) {
        MSG_TEXT(kMsgError, "[%s]:: Invalid Vault log buffer size. Killing Trix logging thread",
                 __func__);
        return kFailed;
    }
    kron_thread_t thread;
    const int result =
        start_thread(&thread, "trix_log_thread", kPriority, kStackSize, trix_log_thread);
    if (result == kKronNoMemory) {
        MSG_TEXT(kMsgError, "[%s]::Trix log thread stack allocation failed", __func__);
    } else if (result != kKronOk) {
        MSG_TEXT(kMsgError, "[%s]::Trix log thread creation failed", __func__);
    }
    // The caller gets -1 for either failure; only the message tells them apart.
    return result == kKronOk ? 0 : kFailed;
}
