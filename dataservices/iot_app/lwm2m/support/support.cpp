/*
 * Gives the LwM2M client its messages, state line, heap, text and clock helpers, handing most of
 * the work to the platform or the C library. Formatted text passes through fixed buffers, so an
 * overlong message is cut and not refused.
 */
#include "dataservices/iot_app/lwm2m/support/support.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "core/memory/heap.h"
#include "core/services/time/time.h"

namespace {

constexpr std::uint32_t kPrintLine = 171;  // what the host's tools know these messages by

// Zeroed at the start, so lwm2m_state_line gives an empty text, not null, before the first record.
char state_line[256];

}  // namespace

bool lwm2m_client_enabled = false;

void lwm2m_printf(const char* format, ...) {
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // The finished text goes in as an argument, so a percent sign in it is not read as a format
    // again.
    iotapp_log_msg("platform", kPrintLine, IOTAPP_LOG_HIGH, "%s", text);
}

int lwm2m_record_state(const char* format, ...) {
    if (!lwm2m_client_enabled) return 1;
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(state_line, sizeof state_line, format, arguments);
    va_end(arguments);
    return 1;
}

const char* lwm2m_state_line() { return state_line; }

void* lwm2m_malloc(std::size_t size) { return heap::malloc(size); }

void* lwm2m_calloc(std::size_t count, std::size_t size) { return heap::calloc(count, size); }

void lwm2m_free(void* block) { heap::free(block); }

char* lwm2m_strdup(const char* text) {
    if (text == nullptr || *text == '\0') return nullptr;
    const std::size_t size = std::strlen(text) + 1;
    void* copy = lwm2m_malloc(size);
    // memcpy returns its destination, so this is the new copy, which the caller releases with
    // lwm2m_free.
    return copy != nullptr ? static_cast<char*>(std::memcpy(copy, text, size)) : nullptr;
}

int lwm2m_strncmp(const char* a, const char* b, std::size_t most) {
    return a == nullptr || b == nullptr ? -1 : std::strncmp(a, b, most);
}

int lwm2m_isprint(int character) { return character >= ' ' && character <= '~'; }

int lwm2m_isspace(int character) {
    // Tab to carriage return are the codes 9 to 13, which include newline, vertical tab and form
    // feed.
    return character == ' ' || (character >= '\t' && character <= '\r');
}

std::uint32_t lwm2m_gettime() { return time_get_rtc_secs(); }

std::uint32_t lwm2m_stored_time(std::uint32_t time) {
    return time_knows_age(time) ? time : kUnknownTime;
}
