// #MBNMCFG, #MBNMCFGLIST and #MBNMCFGTEST.
#include <algorithm>
#include <cstdio>

#include "m2m/at/config/commands.h"
#include "m2m/at/param/param.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdc/pdc.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atm2m", TC_ATI);

namespace at_config {
namespace {

enum : std::uint32_t { kSucceeded = 1, kFailed = 2, kEither = kSucceeded | kFailed };
constexpr std::uint32_t kTimeoutTicks = 3000;
constexpr std::uint32_t kLongestId = 64;

struct {
    M2MB_ATP_T* parser;
    M2MB_OS_EV_T* answer;
    const M2MB_PDC_LIST_T* list;  // the latest; any request may bring another
} g;

std::uint32_t count() { return g.list != nullptr ? g.list->count : 0; }

bool is_chosen(std::uint32_t index) {
    return g.list->entries[index].is_active || g.list->entries[index].is_pending;
}

// ---- Lines

using Line = char[448];

const char* description_of(const M2MB_PDC_ENTRY_T& entry) {
    return entry.description != nullptr ? entry.description : "";
}

const char* list_line(Line& line, int index, const M2MB_PDC_ENTRY_T& entry) {
    char id[2 * kLongestId + 1];
    at_bytes_to_hex(id, entry.id, std::min(entry.id_length, kLongestId));
    std::snprintf(line, sizeof line, "#MBNMCFGLIST: %d,%d,%d,%s,0x%08X,%s", index, entry.is_active,
                  entry.is_pending, description_of(entry), unsigned(entry.version), id);
    return line;
}

const char* short_line(Line& line, int index, const M2MB_PDC_ENTRY_T& entry) {
    std::snprintf(line, sizeof line, "#MBNMCFG: %d,%d,%d,%s", index, entry.is_active,
                  entry.is_pending, description_of(entry));
    return line;
}

bool show(const Command& command, decltype(list_line) make, std::uint32_t index) {
    Line line;
    return index >= count() || command.say_bytes(make(line, int(index), g.list->entries[index]));
}

bool show_all(const Command& command, decltype(list_line) make) {
    for (std::uint32_t i = 0; i < count(); ++i) {
        if (!show(command, make, i)) return false;
    }
    return true;
}

// ---- Asking the modem

void answer(bool success) {
    m2mb_os_ev_set(g.answer, success ? kSucceeded : kFailed, M2MB_OS_EV_SET);
}

void atm2m_MBNMCFGCallback(M2MB_PDC_T*, std::uint32_t event, std::uint16_t error, const void* data,
                           void*) {
    const auto* list = static_cast<const M2MB_PDC_LIST_T*>(data);
    switch (event) {
        case M2MB_PDC_RESET:
        case M2MB_PDC_SUPPORTED_MSGS:
        case M2MB_PDC_REGISTERED:
        case M2MB_PDC_GOT_DEFAULT:
            return answer(error == 0);
        case M2MB_PDC_CHANGED: {
            Line line;
            list_line(line, -1, static_cast<const M2MB_PDC_CHANGE_T*>(data)->entry);
            m2mb_atp_msgout(g.parser, 0, line);
            return;
        }
        case M2MB_PDC_LISTED:
            g.list = list;
            return answer(list != nullptr);
        case M2MB_PDC_GOT_SELECTED:
        case M2MB_PDC_SELECTED:
        case M2MB_PDC_GOT_INFO:
        case M2MB_PDC_DEACTIVATED:
            if (list != nullptr) g.list = list;
            return answer(list != nullptr);
    }
}

bool wait_for_answer() {
    std::uint32_t flags = 0;
    return m2mb_os_ev_get(g.answer, kEither, M2MB_OS_EV_GET_ANY_AND_CLEAR, &flags, kTimeoutTicks) ==
               M2MB_OS_SUCCESS &&
           (flags & kFailed) == 0;
}

// One round trip, on a handle of its own.
template <typename... Arguments>
bool ask(int (*operation)(M2MB_PDC_T*, Arguments...), Arguments... arguments) {
    M2MB_PDC_T* pdc = nullptr;
    if (m2mb_pdc_init(&pdc, atm2m_MBNMCFGCallback, nullptr) != m2mb::kDone) return false;
    m2mb_os_ev_set(g.answer, kEither, M2MB_OS_EV_CLEAR);  // of an answer that came too late
    const bool success = operation(pdc, arguments...) == m2mb::kDone && wait_for_answer();
    m2mb_pdc_deinit(pdc);
    return success;
}

// False also when there is no package.
bool refresh() {
    if (!ask(m2mb_pdc_list_configs) || count() == 0) return false;
    if (!ask(m2mb_pdc_get_selected_config)) return false;
    for (std::uint32_t i = 0; i < count(); ++i) {
        if (!ask(m2mb_pdc_get_config_info, i)) return false;
    }
    return count() != 0;
}

// ---- Commands

bool refuse(const char* why) {
    TRACE(ERROR, "%s", why);
    return false;
}

bool read_index(const Command& command, unsigned parameter, std::uint32_t* out) {
    const auto index = command.number(parameter);
    if (!index) return false;
    *out = *index;
    return *index < count() || refuse("The MBN MCFG index is out of range!");
}

bool activate(std::uint32_t index) {
    for (std::uint32_t other = 0; other < count(); ++other) {
        if (other == index || !is_chosen(other)) continue;
        TRACE(LOG, "Since another mbn was active, it will be deactivated implicitly");
        if (!ask(m2mb_pdc_deactivate_config)) return false;
        break;
    }
    return ask(m2mb_pdc_set_selected_config, index);
}

bool deactivate(std::uint32_t index) {
    if (is_chosen(index)) return ask(m2mb_pdc_deactivate_config);
    TRACE(ERROR, "mbn %d is not active, nor pending.", int(index));
    return false;
}

bool choose(const Command& command) {
    std::uint32_t index = 0;
    if (command.count() != 2 || !read_index(command, 0, &index)) return false;
    const auto is_on = command.number(1, 1);
    if (!is_on) return refuse("Only 0 and 1 are available for activate param!");
    return *is_on == 1 ? activate(index) : deactivate(index);
}

bool show_range(const Command& command) {
    if (count() == 1) return command.say("#MBNMCFG: (0),(0,1)");
    if (count() == 2) return command.say("#MBNMCFG: (0,1),(0,1)");
    return command.say("#MBNMCFG: (0-%d),(0,1)", int(count() - 1));
}

bool test_selection(const Command& command) {
    if (command.count() < 2) return ask(m2mb_pdc_get_selected_config);
    if (count() == 0) return refuse("The MBN list is empty!");
    std::uint32_t index = 0;
    return read_index(command, 1, &index) && ask(m2mb_pdc_set_selected_config, index);
}

bool test_information(const Command& command) {
    if (count() == 0) return refuse("Missing MBN or empty cfg list!");
    for (std::uint32_t i = 0; i < count(); ++i) {
        if (!ask(m2mb_pdc_get_config_info, i) || !show(command, list_line, i)) return false;
    }
    return true;
}

enum class Action : std::uint8_t {
    kReset = 0,
    kSupportedMessages = 1,
    kRegister = 3,
    kSelection = 5,
    kList = 6,
    kInformation = 10,
    kDefault = 12,
    kDeactivate = 13,
};

}  // namespace

void prepare_packages(M2MB_ATP_T* parser) {
    g.parser = parser;
    if (g.answer == nullptr) g.answer = m2mb::make_events("atm2m");
}

bool mbnmcfg(const Command& command) {
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return refresh() && choose(command);
        case M2MB_ATP_READ:
            return refresh() && show_all(command, short_line);
        case M2MB_ATP_TEST:
            return refresh() && show_range(command);
        default:
            return false;
    }
}

bool mbnmcfg_list(const Command& command) {
    if (command.input.type != M2MB_ATP_EXECUTE) return command.input.type == M2MB_ATP_TEST;
    return refresh() && show_all(command, list_line);
}

bool mbnmcfg_test(const Command& command) {
    if (command.input.type != M2MB_ATP_SET) return command.input.type == M2MB_ATP_TEST;
    const auto action = command.number(0);
    if (!action) return false;
    switch (static_cast<Action>(*action & 0xFF)) {
        case Action::kReset:
            return ask(m2mb_pdc_reset);
        case Action::kSupportedMessages:
            return ask(m2mb_pdc_get_supported_msgs);
        case Action::kRegister:
            return ask(m2mb_pdc_register_indications);
        case Action::kSelection:
            return test_selection(command);
        case Action::kList:
            return ask(m2mb_pdc_list_configs) && show_all(command, list_line);
        case Action::kInformation:
            return test_information(command);
        case Action::kDefault:
            return ask(m2mb_pdc_get_default_config_info);
        case Action::kDeactivate:
            return ask(m2mb_pdc_deactivate_config);
    }
    return false;
}

}  // namespace at_config
