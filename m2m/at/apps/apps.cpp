#include "m2m/at/apps/apps.h"

#include <algorithm>

#include "m2m/at/apps/commands.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atp_apps", TC_ATI);

namespace at_apps {
namespace {

atptask_ctx* g_group;

// A form without a function is answered ERROR; the test form without a text, OK.
struct Row {
    using Form = Answer (*)(const Command& command);

    const char* name;
    Form set = nullptr;
    Form read = nullptr;
    Form execute = nullptr;
    const char* test = nullptr;
    bool has_own_task = false;
};

constexpr Row kRows[] = {
    {.name = "+M2M", .set = set_M2M, .read = read_M2M, .test = "+M2M: (0,1,4),(0,10-60)"},
    {.name = "#M2MRUN",
     .set = set_M2MRUN,
     .read = read_M2MRUN,
     .test = "#M2MRUN: (0-5),(...),(1-60)"},
    {.name = "#M2MWRITE", .set = start_download},
    {.name = "#M2MCHDIR",
     .set = change_directory,
     .read = tell_directory,
     .execute = tell_directory},
    {.name = "#M2MDEL", .set = delete_file},
    {.name = "#M2MMKDIR", .set = make_directory},
    {.name = "#M2MRMDIR", .set = remove_directory},
    {.name = "#M2MLIST", .set = list_directory, .execute = list_directory, .has_own_task = true},
    {.name = "#M2MREAD", .set = read_file, .has_own_task = true},
    {.name = "#M2MRAM", .execute = tell_memory},
};

Answer run(const Command& command) {
    const Row& row = *std::ranges::find(kRows, std::string_view(command.name), &Row::name);
    const std::uint8_t type = command.input.type;
    if (type == M2MB_ATP_TEST) return row.test == nullptr || command.say_bytes(row.test);
    const Row::Form form = type == M2MB_ATP_SET       ? row.set
                           : type == M2MB_ATP_READ    ? row.read
                           : type == M2MB_ATP_EXECUTE ? row.execute
                                                      : nullptr;
    return form != nullptr ? form(command) : at_task::kError;
}

void on_parser_event(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void*, void*) {
    TRACE(DEBUG, "parser event %u", unsigned(event));
}

}  // namespace

void sleep_ms(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

Answer end_and_restart(const Command& command, std::uint32_t delay_ms) {
    at_task::end(command, at_task::kOk);
    sleep_ms(delay_ms);
    m2mb_power_reboot(nullptr);
    return at_task::kAnswered;
}

}  // namespace at_apps

int init_m2mapps_AT_cmd(std::initializer_list<m2mapps_more_names> more) {
    using namespace at_apps;
    M2MB_ATP_T* parser = nullptr;
    if (m2mb_atp_init(&parser, on_parser_event, nullptr) != m2mb::kDone ||
        atptask_init(&g_group) != 1) {
        TRACE(ERROR, "no group for the applications' commands");
        return 0;
    }
    drop_received_part();
    bool has_all = true;
    for (const Row& row : kRows) {
        const easy_at_cmd command[] = {{row.name, at_task::kAlways, at_task::serve<run>}};
        has_all &=
            at_task::start_group(parser, command, row.has_own_task ? nullptr : g_group) != nullptr;
    }
    for (const m2mapps_more_names add : more) {
        has_all &= add(parser, g_group, at_task::kAlways) == 1;
    }
    if (!has_all) TRACE(ERROR, "not all of the applications' commands are registered");
    return has_all;
}

const atptask_ctx* m2mapps_group() { return at_apps::g_group; }
