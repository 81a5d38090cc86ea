#include "m2m/at/config/config.h"

#include <cstdio>

#include "m2m/at/base/group.h"
#include "m2m/at/config/commands.h"
#include "m2m/at/param/param.h"
#include "m2m/at/task/atptask.h"
#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/sys/sys.h"

namespace {

using at_config::Command;

// ---- #M2MBACKUP

template <typename Call, typename Argument>
bool ask_backup(Call call, Argument argument) {
    static char own;  // handles differ by their user data
    M2MB_BACKUP_T* backup = nullptr;
    if (m2mb_backup_init(&backup, nullptr, &own) != m2mb::kDone) return false;
    const bool is_done = call(backup, argument) == m2mb::kDone;
    m2mb_backup_deinit(backup);
    return is_done;
}

// 0 or 1; -1: refused.
int read_switch(const M2MB_ATP_PARAM_T& input) {
    if (input.type == M2MB_ATP_SET_EMPTY) return 0;
    if (input.type != M2MB_ATP_SET || input.count != 1) return -1;
    const char* text = input.parameters[0];
    if (!at_param_is_present(text)) return 0;
    return at_param_is_digit_or_empty(text) && text[0] <= '1' ? text[0] - '0' : -1;
}

bool show_backup(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) {
        command.say("#M2MBACKUP: (0,1)");
        return true;
    }
    std::uint8_t is_on = 0;
    if (command.input.type != M2MB_ATP_READ || !ask_backup(m2mb_backup_get, &is_on)) return false;
    char line[20];
    std::snprintf(line, sizeof line, "#M2MBACKUP: %d", is_on);
    command.say(line);
    return true;
}

void on_backup(M2MB_ATP_T* parser, std::uint16_t instance) {
    const M2MB_ATP_PARAM_T* input = at_base::input_of(parser, instance);
    if (input == nullptr) return;
    const int value = read_switch(*input);
    if (value == -1) {
        return at_base::finish(parser, instance, show_backup({parser, instance, *input}));
    }
    const bool is_set = ask_backup(m2mb_backup_set, static_cast<std::uint8_t>(value));
    m2mb_atp_release(parser, instance, is_set ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

// ---- #TID

bool tid(const Command& command) {
    if (command.input.type != M2MB_ATP_EXECUTE) return command.input.type == M2MB_ATP_TEST;
    char id[36] = "";
    if (m2mb_info_get_tid(id) != m2mb::kDone) return false;
    char line[48];
    std::snprintf(line, sizeof line, "#TID: %s", id);
    command.say(line);
    return true;
}

// ---- The group

template <bool (*kHandler)(const Command&)>
void serve(M2MB_ATP_T* parser, std::uint16_t instance) {
    const M2MB_ATP_PARAM_T* input = at_base::input_of(parser, instance);
    if (input != nullptr) at_base::finish(parser, instance, kHandler({parser, instance, *input}));
}

constexpr std::uint32_t kAlways = 0x07;  // M2MB_ATP_WITHOUT_PIN and M2MB_ATP_WITHOUT_SIM among them

constexpr struct {
    const char* name;
    std::uint32_t flags;
    atptask_command run;
} kCommands[] = {
    {"#M2MBACKUP", kAlways, on_backup},
    {"#TID", kAlways, serve<tid>},
    {"#MBNMCFG", kAlways | M2MB_ATP_HIDDEN, serve<at_config::mbnmcfg>},
    {"#MBNMCFGLIST", kAlways | M2MB_ATP_HIDDEN, serve<at_config::mbnmcfg_list>},
    {"#MBNMCFGTEST", kAlways | M2MB_ATP_HIDDEN, serve<at_config::mbnmcfg_test>},
};

}  // namespace

void app_init_atm2m(M2MB_ATP_T* parser) {
    at_config::prepare_packages(parser);
    atptask_ctx* group = nullptr;
    if (atptask_init(&group) != m2mb::kDone) return;
    for (const auto& command : kCommands) {
        atptask_cmd_register(parser, command.name, command.flags, command.run, nullptr, group);
    }
}
