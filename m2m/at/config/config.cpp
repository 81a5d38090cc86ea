#include "m2m/at/config/config.h"

#include "m2m/at/config/commands.h"
#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/info/info.h"

namespace {

using namespace at_task;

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

Answer backup(const Command& command) {
    std::uint8_t is_on = 0;
    switch (command.input.type) {
        case M2MB_ATP_TEST:
            return command.say("#M2MBACKUP: (0,1)");
        case M2MB_ATP_READ:
            if (!ask_backup(m2mb_backup_get, &is_on)) return kNotSupported;
            return command.say("#M2MBACKUP: %d", is_on);
        case M2MB_ATP_SET:
        case M2MB_ATP_SET_EMPTY:
            break;
        default:
            return kNotSupported;
    }
    const auto value = command.choice(0);
    if (!value || command.count() > 1) return kNotSupported;
    return ask_backup(m2mb_backup_set, static_cast<std::uint8_t>(*value));
}

// ---- #TID

bool tid(const Command& command) {
    if (command.input.type != M2MB_ATP_EXECUTE) return command.input.type == M2MB_ATP_TEST;
    char id[36] = "";
    return m2mb_info_get_tid(id) == m2mb::kDone && command.say("#TID: %s", id);
}

// ---- The group

constexpr std::uint16_t kHidden = kAlways | M2MB_ATP_HIDDEN;
constexpr easy_at_cmd kCommands[] = {
    {"#M2MBACKUP", kAlways, serve<backup>},
    {"#TID", kAlways, serve<tid, kNotSupported>},
    {"#MBNMCFG", kHidden, serve<at_config::mbnmcfg, kNotSupported>},
    {"#MBNMCFGLIST", kHidden, serve<at_config::mbnmcfg_list, kNotSupported>},
    {"#MBNMCFGTEST", kHidden, serve<at_config::mbnmcfg_test, kNotSupported>},
};

}  // namespace

void app_init_atm2m(M2MB_ATP_T* parser) {
    at_config::prepare_packages(parser);
    start_group(parser, kCommands);
}
