/*
 * Serves the trace requests of customer modules: it opens and closes the output port, switches
 * classes and prints lines. Requests enter through m2mb_trace_dispatcher_req_priv, which the
 * resource manager gets in kFamily, along with the release function for what a client leaves open.
 * Each client's openings are packed into one number in its own handle map and are tied to the
 * opening of the device that was current then. g_opening is held across the device call and the
 * change of that number, so the two stay in step.
 */
#include "m2m/m2mb/trace/family/family.h"

#include <bit>
#include <cstdio>
#include <cstring>

#include "core/kernel/module/module.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/trace/family/records.h"
#include "m2m/m2mb/trace/trace.h"

namespace {

constexpr std::uint32_t kLog = 0;
constexpr std::uint32_t kLastPort = 3;
// Fits the 14 bits of `count`, which hold up to 16383.
constexpr std::uint32_t kMostOpenings = 1000;

m2mb::StaticMutex g_opening;  // or closing a port, which takes a while

bool is_port(std::uint32_t port) { return port != kLog && port <= kLastPort; }

// How often the client has the port open, in its map under the port's number, so that the port is
// given back when the module ends. It counts only for the opening of the device that it was for.
struct Openings {
    // 2, 14 and 16 bits fill one 32-bit word, so the whole record can be kept as a handle. Two
    // bits are enough for ports up to kLastPort, 3.
    std::uint32_t port : 2;
    std::uint32_t count : 14;
    std::uint32_t opening : 16;
};

Openings openings_of(M2MB_RM_CLIENT_T* client, std::uint32_t port) {
    const std::uint32_t kept =
        m2mb_rm_handle_get(client, M2MB_FAMILY_TRACE, M2MB_RM_TO_INTERNAL, port);
    return std::bit_cast<Openings>(kept);
}

void keep(M2MB_RM_CLIENT_T* client, std::uint32_t port, std::uint32_t count) {
    // The kept value holds the count itself, so a new count means a new entry in place of the old
    // one. With count 0 no entry is left.
    m2mb_rm_handle_remove(client, M2MB_FAMILY_TRACE, M2MB_RM_BY_USER, port);
    if (count == 0) return;
    // Read after the port was opened, so it is the number of the new opening when the device was
    // closed before.
    const Openings openings{port, count, m2mb_trace_opening()};
    m2mb_rm_handle_add(client, M2MB_FAMILY_TRACE, std::bit_cast<std::uint32_t>(openings), port);
}

std::int8_t open_port(std::uint32_t port, M2MB_RM_CLIENT_T* client) {
    const ::Lock lock(g_opening);
    const Openings before = openings_of(client, port);
    // A record of an earlier opening counts for nothing. With count 2 for opening 5, when the port
    // is now at opening 6, the next success keeps count 1 for opening 6.
    const bool is_current = before.opening == m2mb_trace_opening();
    // Refused before the port is opened, or the port would count an opening that the record does
    // not.
    if (is_current && before.count == kMostOpenings) return m2mb::kFailed;
    const int result = _m2mb_trace_openPort(port);
    if (result == m2mb::kDone) keep(client, port, is_current ? before.count + 1 : 1);
    return static_cast<std::int8_t>(result);
}

// Anybody may close what somebody else has opened.
std::int8_t close_port(std::uint32_t port, M2MB_RM_CLIENT_T* client) {
    const ::Lock lock(g_opening);
    const Openings before = openings_of(client, port);
    // Has to be found before the close, since the last close sets the current opening back to 0.
    const bool is_own = before.count != 0 && before.opening == m2mb_trace_opening();
    const int result = _m2mb_trace_closePort(port);
    if (result == m2mb::kDone && is_own) keep(client, port, before.count - 1);
    return static_cast<std::int8_t>(result);
}

void release(std::uint32_t kept) {
    const ::Lock lock(g_opening);
    const auto openings = std::bit_cast<Openings>(kept);
    for (std::uint32_t i = 0; i < openings.count; ++i) {
        // Asked again on each turn, because a close may end this opening. Openings left over from
        // an earlier one are skipped, so they are not taken from others who use the port now.
        if (openings.opening == m2mb_trace_opening()) _m2mb_trace_closePort(openings.port);
    }
}

// The module leaves room for the prefix, which tells whose line it is.
std::int32_t print(const M2MB_TRACE_PRINT_T& request, const M2MB_RM_CLIENT_T* client,
                   std::int8_t& result) {
    // "PF[" and "]:" with eight hex digits make 13 characters, M2MB_TRACE_PREFIX, and one more is
    // for the terminator.
    char prefix[M2MB_TRACE_PREFIX + 1];
    std::snprintf(prefix, sizeof prefix, "PF[%08X]:", reinterpret_cast<unsigned>(client));
    // Written without the terminator, so that prefix and text read as one string when they are
    // copied below.
    if (kron_copy_to_user(request.text, M2MB_TRACE_PREFIX, prefix, M2MB_TRACE_PREFIX) != 0) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    const m2mb::Ptr<char[]> text(m2mb_rm_copy_text(request.text));
    if (text == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;

    const char* file = request.file != nullptr ? request.file : "";
    int printed = 0;
    if (request.port == kLog) {
        // The text goes in as an argument, so percent signs in it are printed as they are.
        printed = m2mb_trace_printf(file, request.line, request.trace_class, request.level, "%s",
                                    text.get());
    } else if (is_port(request.port)) {
        printed = _m2mb_trace_toPort(file, request.line, request.trace_class, request.level,
                                     request.port, text.get());
    }
    result = static_cast<std::int8_t>(printed);
    return M2MB_RESULT_SUCCESS;
}

std::int32_t m2mb_trace_dispatcher_req_priv(std::uint32_t subfunction, void* request,
                                            void* response, M2MB_RM_CLIENT_T* client) {
    if (subfunction > M2MB_TRACE_PRINT) return M2MB_REQIND_NOT_SERVED;
    if (response == nullptr) return M2MB_REQIND_NO_RESPONSE;
    std::int8_t& result = static_cast<M2MB_RESPONSE_T*>(response)->byte;
    // Done before the check for a request, so a start without one still enables the classes. A
    // request that names a port replaces this result with that of the opening.
    if (subfunction == M2MB_TRACE_INIT) result = static_cast<std::int8_t>(m2mb_trace_enableAll());
    if (request == nullptr) return M2MB_RESULT_SUCCESS;

    const auto& given = *static_cast<const M2MB_TRACE_CLASS_T*>(request);
    switch (subfunction) {
        case M2MB_TRACE_INIT:
            if (is_port(given.port)) result = open_port(given.port, client);
            return M2MB_RESULT_SUCCESS;
        case M2MB_TRACE_DEINIT:
            if (is_port(given.port)) result = close_port(given.port, client);
            return M2MB_RESULT_SUCCESS;
        case M2MB_TRACE_ENABLE:
            result = static_cast<std::int8_t>(m2mb_trace_enable(given.trace_class));
            return M2MB_RESULT_SUCCESS;
        case M2MB_TRACE_DISABLE:
            result = static_cast<std::int8_t>(m2mb_trace_disable(given.trace_class));
            return M2MB_RESULT_SUCCESS;
        // Just M2MB_TRACE_PRINT gets here: higher numbers were refused above and the lower ones
        // have their cases.
        default:
            return print(*static_cast<const M2MB_TRACE_PRINT_T*>(request), client, result);
    }
}

// By subfunction: four times M2MB_TRACE_CLASS_T, then M2MB_TRACE_PRINT_T.
constexpr std::uint16_t kSizes[] = {12, 12, 12, 12, 32};
// `text` is not listed, because print() first writes the prefix into it and then copies it itself.
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_TRACE_PRINT, offsetof(M2MB_TRACE_PRINT_T, file), M2MB_RM_TEXT},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .pointers = kPointers,
    .dispatch = m2mb_trace_dispatcher_req_priv,
    .release = release,
};

}  // namespace

void m2mb_trace_register() { m2mb_rm_register_family(M2MB_FAMILY_TRACE, kFamily); }
