/*
 * Sends commands to the file-system service through a real client and checks both the result in
 * the response and the arguments the callback got. It starts without a callback, then registers
 * one and goes through a table of accepted, refused and malformed commands.
 */
#include "core/mproc/pcx_fs_svc/fs_svc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/testing.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "platform/modem/idl/fs.h"

namespace {

std::string called;

// Notes its four arguments as one string, and fails for instance 4 so that a refusal by the
// callback itself can be told from a command that never reached it.
int note_profile(int restore, int instance, int profile, int full) {
    called = std::to_string(restore) + std::to_string(instance) + std::to_string(profile) +
             std::to_string(full);
    return instance == 4 ? 0 : 1;
}

TEST(FileSystemService, PassesProfileCommandsOn) {
    testing_kernel::run([] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        ipc_router_init();
        pcx_fw_init();
        pcx_fs_service_start();
        pcx_client_handle client = nullptr;
        const auto object = kFsService;
        ASSERT_EQ(kPcxOk, pcx_client_init_instance(object, kPcxAnyInstance, nullptr, nullptr,
                                                   nullptr, 1000, &client));
        const auto send = [&](const char* text) {
            fs_command_req request{};
            // The request is zeroed and its last byte left alone, so the text always ends in a
            // null.
            std::strncpy(request.command, text, sizeof request.command - 1);
            pcx_result_resp response;
            // Emptied before each command, so that an empty string afterwards proves the callback
            // did not run.
            called.clear();
            EXPECT_EQ(kPcxOk, pcx_client_send_msg_sync(client, 0x20, &request, sizeof request,
                                                       &response, sizeof response, 1000));
            return response.result;
        };
        EXPECT_EQ(1u, send("restore profile_00")) << "nobody registered";

        pcx_fs_register_profile_cb(note_profile);
        // "1201" reads as restore 1, instance 2, profile 0, full 1. Where `call` is empty, the
        // text was rejected before the callback; "0400" with result 1 was passed on and refused
        // there.
        const struct {
            const char* text;
            const char* call;
            std::uint32_t result;
        } kCases[] = {
            {"restore profile_20", "1200", 0},
            {"restore profile_21", "1201", 0},
            {"soft-reset profile_11", "0110", 0},
            {"ext-reset profile_01", "0011", 0},
            {"soft-reset profile_40", "0400", 1},
            {"soft-reset profile_1", "", 1},
            {"soft-reset profile_111", "", 1},
            {"restore profile_x0", "", 1},
            {"format", "", 1},
        };
        for (const auto& c : kCases) {
            EXPECT_EQ(c.result, send(c.text)) << c.text;
            EXPECT_EQ(c.call, called) << c.text;
        }
    });
}

}  // namespace
