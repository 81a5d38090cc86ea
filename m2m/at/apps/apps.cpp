#include "m2m/at/apps/apps.h"

#include <algorithm>

#include "m2m/at/apps/commands.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atp_apps", TC_ATI);

namespace at_apps {
namespace {

constexpr std::uint32_t kFlags = 7;  // also without a SIM or its PIN
constexpr std::uint32_t kRestartDelayMs = 1000;

atptask_ctx* g_group;

using Form = bool (*)(const Call& call);
enum class AfterSet { kAnswer, kAnswerAndRestart, kAnswersLater };

// A form without a function is answered ERROR; the test form without a text, OK.
struct Command {
    const char* name;
    Form set = nullptr;
    Form read = nullptr;
    Form execute = nullptr;
    const char* test = nullptr;
    AfterSet after_set = AfterSet::kAnswer;
};

constexpr Command kCommands[] = {
    {.name = "+M2M",
     .set = set_M2M,
     .read = read_M2M,
     .test = "+M2M: (0,1,4),(0,10-60)",
     .after_set = AfterSet::kAnswerAndRestart},
    {.name = "#M2MRUN",
     .set = set_M2MRUN,
     .read = read_M2MRUN,
     .test = "#M2MRUN: (0-5),(...),(1-60)"},
    {.name = "#M2MWRITE", .set = start_download, .after_set = AfterSet::kAnswersLater},
    {.name = "#M2MCHDIR",
     .set = change_directory,
     .read = tell_directory,
     .execute = tell_directory},
    {.name = "#M2MDEL", .set = delete_file},
    {.name = "#M2MMKDIR", .set = make_directory},
    {.name = "#M2MRMDIR", .set = remove_directory},
    {.name = "#M2MLIST", .set = list_directory, .execute = list_directory},
    {.name = "#M2MREAD", .set = read_file},
    {.name = "#M2MRAM", .execute = tell_memory},
};

bool run(const Command& command, std::uint8_t type, const Call& call) {
    if (type == M2MB_ATP_TEST) return command.test == nullptr || send_line(call, command.test);
    const Form form = type == M2MB_ATP_SET       ? command.set
                      : type == M2MB_ATP_READ    ? command.read
                      : type == M2MB_ATP_EXECUTE ? command.execute
                                                 : nullptr;
    return form != nullptr && form(call);
}

void on_command(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return;
    const auto command =
        std::ranges::find(kCommands, std::string_view(input->command), &Command::name);
    // A channel of the multiplexer has started the instance anew: its command is somebody else's.
    if (command == std::end(kCommands)) return;
    const std::uint8_t type = input->type;
    const bool success = run(*command, type, {parser, instance, {input->parameters, input->count}});
    const AfterSet next = success && type == M2MB_ATP_SET ? command->after_set : AfterSet::kAnswer;
    if (next != AfterSet::kAnswersLater) finish(parser, instance, success);
    if (next == AfterSet::kAnswerAndRestart) {
        sleep_ms(kRestartDelayMs);
        m2mb_power_reboot(nullptr);
    }
}

void on_parser_event(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void*, void*) {
    TRACE(DEBUG, "parser event %u", unsigned(event));
}

}  // namespace
}  // namespace at_apps

int init_m2mapps_AT_cmd(std::initializer_list<m2mapps_more_names> more) {
    using namespace at_apps;
    M2MB_ATP_T* parser = nullptr;
    if (m2mb_atp_init(&parser, on_parser_event, nullptr) != m2mb::kDone ||
        atptask_init(&g_group) != 1) {
        TRACE(ERROR, "no group for the applications' commands");
        return 0;
    }
    bool has_all = true;
    for (const Command& command : kCommands) {
        has_all &=
            atptask_cmd_register(parser, command.name, kFlags, on_command, nullptr, g_group) == 1;
    }
    for (const m2mapps_more_names add : more) has_all &= add(parser, g_group, kFlags) == 1;
    if (!has_all) TRACE(ERROR, "not all of the applications' commands are registered");
    return has_all;
}

const atptask_ctx* m2mapps_group() { return at_apps::g_group; }
