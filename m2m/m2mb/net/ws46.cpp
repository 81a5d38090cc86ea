// Which radio technologies the modem may select.
#include <algorithm>
#include <cstdio>
#include <initializer_list>
#include <optional>

#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/net/net.h"

namespace {

std::optional<std::uint8_t> ask(const char* command, const char* format,
                                std::initializer_list<int> known) {
    char answer[64] = "";
    int value = 0;
    if (m2m_pcx_at_send_cmd(command, answer, sizeof answer - 1) != 0) return std::nullopt;
    if (std::sscanf(answer, format, &value) != 1) return std::nullopt;
    if (std::ranges::count(known, value) == 0) return std::nullopt;
    return value;
}

}  // namespace

int _m2mb_net_query_ws46(M2MB_NET_T*, std::uint8_t* out) {
    if (out == nullptr) return m2mb::kInvalid;
    const auto category = ask("at#ws46?", " #WS46: %d", {0, 1, 2});
    if (!category) return m2mb::kFailed;
    out[1] = *category;
    const auto selection = ask("at+ws46?", " +WS46: %d", {12, 22, 25, 28, 29, 30, 31});
    if (!selection) return m2mb::kFailed;
    out[0] = *selection;
    return m2mb::kDone;
}
