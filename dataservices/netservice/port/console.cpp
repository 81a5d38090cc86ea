/*
 * Sends formatted text to a serial port, if a file in the file system switches that on.
 * net::open_console checks the file, opens the port, sets up the buffer pool and only then sets
 * stream. Until that is set, netcon_printf and netcon_write return at once, so callers need not
 * know whether there is a console. Text goes from netcon_printf in pieces through write to
 * netcon_write, which copies each into an item of the pool and transmits it.
 */
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/buses/sio/sio.h"
#include "core/memory/heap.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "dataservices/netservice/port/port.h"

namespace {

constexpr char kSwitchFile[] = "/datatx/vcon_config";
constexpr std::uint32_t kAreaBytes = 0x40000;
constexpr std::uint32_t kItemBytes = 512;
constexpr std::uint32_t kBothWays = 4;
constexpr std::uint16_t kBitRateCode = 17;

std::int16_t stream = SIO_NO_STREAM_ID;
bool line_is_open;
dsm_pool_mgmt_type pool;
dsm_watermark_type received, to_send;
q_type received_items, items_to_send;

bool is_switched_on() {
    efs_stat_buf status;
    if (efs_stat(kSwitchFile, &status) != 0 || status.size == 0) {
        MSG(kMsgHigh, "CONSOLE_PRINTF: access /datatx/vcon_config failure");
        return false;
    }
    const heap::Ptr<char> text(static_cast<char*>(net_calloc(status.size)));
    if (text == nullptr) {
        MSG(kMsgError, "CONSOLE_PRINTF:  malloc memory failure for read config file!!");
        return false;
    }
    const int file = efs_open(kSwitchFile, kEfsRead);
    if (file < 0) {
        MSG(kMsgError, "CONSOLE_PRINTF: filehandle NULL!!");
        return false;
    }
    efs_read(file, text.get(), static_cast<std::int32_t>(status.size));
    efs_close(file);
    if (*text != '1') MSG(kMsgHigh, "CONSOLE_PRINTF: Config Value not set as 1");
    // Only the first character counts, so a line end behind it does no harm.
    return *text == '1';
}

std::int16_t open_port() {
    dsm_queue_init(&received, kAreaBytes, &received_items);
    dsm_set_hi_wm(&received, kAreaBytes);
    dsm_set_low_wm(&received, kAreaBytes);
    dsm_queue_init(&to_send, kAreaBytes, &items_to_send);
    sio_open_type record;
    record.stream_mode = kBothWays;
    record.rx_queue = &received;
    record.tx_queue = &to_send;
    record.rx_bitrate = record.tx_bitrate = kBitRateCode;
    record.port_id = kSioUart1;
    // Input is not used, but its items must be freed.
    record.rx_func = [](dsm_item_type* ignored) { dsm_free_packet(&ignored); };
    return sio_open(&record);
}

void write(std::string_view text) {
    // An empty piece, as between two line feeds, would otherwise cost an item of the pool.
    if (!text.empty()) netcon_write(text.size(), text.data());
}

}  // namespace

void netcon_printf(const char* format, ...) {
    if (stream == SIO_NO_STREAM_ID) return;
    char buffer[256];
    std::va_list arguments;
    va_start(arguments, format);
    // Cuts longer output to 255 characters.
    std::vsnprintf(buffer, sizeof buffer, format, arguments);
    va_end(arguments);

    // The last call's text did not end in a line feed, so this one starts a new line.
    if (line_is_open) write("\r\n");
    std::string_view text = buffer;
    for (std::size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
        write(text.substr(0, end));
        write("\r\n");
    }
    write(text);
    // What is left stands behind the last line feed. After "a\nb" the line with b stays open;
    // after "a\n" nothing does.
    line_is_open = !text.empty();
}

void netcon_write(std::uint32_t length, const char* text) {
    if (stream == SIO_NO_STREAM_ID) return;
    dsm_item_type* item = dsm_new_buffer(&pool);
    if (item == nullptr) return;
    // One call fills one item at most, and text beyond its size is dropped.
    item->used = static_cast<std::uint16_t>(std::min<std::uint32_t>(length, item->size));
    std::memcpy(item->data_ptr, text, item->used);
    sio_transmit(stream, item);
}

void net::open_console() {
    if (!is_switched_on()) return;
    // Freed again on return if the port does not open; otherwise release hands it to the pool for
    // good.
    heap::Ptr<void> area(heap::malloc(kAreaBytes));
    const std::int16_t opened = area != nullptr ? open_port() : SIO_NO_STREAM_ID;
    if (opened == SIO_NO_STREAM_ID) return MSG(kMsgError, "CONSOLE_PRINTF: Sio Port Open Failed\n");
    MSG(kMsgHigh, "CONSOLE_PRINTF: Initialized\n");
    dsm_init_pool(&pool, area.release(), kAreaBytes, kItemBytes, 0, 0);
    // Comes last, as it lets netcon_write take items from the pool.
    stream = opened;
}
