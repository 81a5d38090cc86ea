/*
 * Turns text commands from clients into calls of the registered profile callback. The service's
 * own thread registers with the framework and then waits for events; each request goes through
 * `process` to `run`, and is answered before the next is taken.
 */
#include "core/mproc/pcx_fs_svc/fs_svc.h"

#include <string_view>

#include "core/kernel/start_thread.h"
#include "core/mproc/pcx/csi.h"
#include "core/services/msg/msg.h"
#include "platform/modem/idl/fs.h"

namespace {

pcx_fs_profile_cb g_profile;
pcx_os_params g_params;

struct Command {
    std::string_view name;
    // From the second digit.
    int (*apply)(int instance, int digit);
};

// The first digit is the instance; the second is a profile, or for `restore` a flag for `full`. So
// "restore profile_15" calls back with 1, 1, 0, 1 and "ext-reset profile_12" with 0, 1, 2, 1.
constexpr Command kCommands[] = {
    {"restore profile_",
     [](int instance, int flag) { return g_profile(1, instance, 0, flag != 0 ? 1 : 0); }},
    {"soft-reset profile_",
     [](int instance, int profile) { return g_profile(0, instance, profile, 0); }},
    {"ext-reset profile_",
     [](int instance, int profile) { return g_profile(0, instance, profile, 1); }},
};

bool is_digit(char c) { return c >= '0' && c <= '9'; }

pcx_result_resp run(std::string_view text) {
    for (const Command& command : kCommands) {
        if (!text.starts_with(command.name)) continue;
        const std::string_view digits = text.substr(command.name.size());
        // Exactly two digits must follow the name, or the command is a bad argument, like an
        // unknown one.
        if (digits.size() != 2 || !is_digit(digits[0]) || !is_digit(digits[1])) break;
        // Without a callback nothing is applied, and the command is refused just as when the
        // callback answers 0.
        const bool done =
            g_profile != nullptr && command.apply(digits[0] - '0', digits[1] - '0') != 0;
        return done ? pcx_result_resp{0, kPcxErrorNone} : pcx_result_resp{1, kPcxErrorRefused};
    }
    return {1, kPcxErrorBadArgument};
}

std::int32_t process(void*, pcx_request_handle handle, std::uint32_t message, void* request,
                     std::uint32_t, void*) {
    const pcx_result_resp response = run(static_cast<const fs_command_req*>(request)->command);
    return pcx_csi_send_resp(handle, message, &response, sizeof response);
}

void serve(void*) {
    pcx_service_handle service = nullptr;
    if (pcx_csi_register_with_options(kFsService, nullptr, nullptr, process, nullptr, &g_params,
                                      nullptr, &service) != kPcxOk) {
        return MSG_ERROR("the service cannot be registered");
    }
    for (;;) {
        pcx_os_signal_wait(&g_params, 0);
        // Cleared before the inbox is emptied, so that a datagram arriving during the handling
        // raises the signal again and is not left lying.
        pcx_os_signal_clear(&g_params);
        pcx_csi_handle_event(service, &g_params);
    }
}

}  // namespace

void pcx_fs_register_profile_cb(pcx_fs_profile_cb callback) { g_profile = callback; }

void pcx_fs_service_start() {
    kron_thread_t thread;
    if (start_thread(&thread, "PCX_FS_SVC", 10, 8192, serve) != 0) MSG_ERROR("no thread");
}
