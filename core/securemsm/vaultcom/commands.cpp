/*
 * Turns a command record into a call to the secure world and its answer into a `scm_resp`. Where
 * the newer calling convention is missing, the record goes out whole through the legacy call.
 * Otherwise its first word picks a row of the table, which gives the call's id and argument
 * description, and the remaining words become the arguments. The returned status tells whether the
 * call got through; what the secure world decided is in the response.
 */
#include <algorithm>
#include <span>

#include "core/securemsm/vaultcom/driver.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace vaultcom {
namespace {

// 4 + 2 + 4 bytes: result, type and data, with no padding between them.
constexpr std::uint32_t kLegacyResponseSize = 10;

struct Row {
    std::uint32_t command;
    std::uint32_t id;
    // The lowest digit is the number of arguments: a look-up sends an address and a length, and
    // has 0x22.
    std::uint32_t arginfo;
};
constexpr Row kFeatureQuery{0, secure::kFeatureVersion, 1};
constexpr Row kCommands[] = {
    {kLoadApp, secure::kLoadApplication, 3},
    {kUnloadApp, secure::kUnloadApplication, 1},
    {kLookUpApp, secure::kFindApplication, 0x22},
    {kRegisterListener, secure::kRegisterListener, 0x83},
    {kDeregisterListener, secure::kDeregisterListener, 1},
    {kListenerResponse, secure::kListenerAnswer, 2},
    {kLoadServices, secure::kLoadLibrary, 3},
    {kUnloadServices, secure::kUnloadLibrary, 0},
    {kAppRegion, secure::kApplicationRegion, 0x22},
    {kRegisterLog, secure::kRegisterLog, 0x22},
    {kContinueBlocked, secure::kContinue, 1},
    {kListenerResponseListed, secure::kListenerAnswerListed, 0x204},
};

int send_legacy(std::uint32_t service, std::uint32_t command, std::span<const std::uint32_t> record,
                scm_resp* response) {
    std::uint8_t bytes[kLegacyResponseSize] = {};
    const int status =
        tz_syscall(service, command, record.data(), record.size_bytes(), bytes, sizeof bytes);
    // The reads below happen in the order written, because a braced list is evaluated from left to
    // right.
    ByteReader in(bytes, sizeof bytes);
    *response = {in.le32(), in.le16(), in.le32()};
    return status;
}

// Two commands have an older id for a secure world that does not know the newer one.
int call(const Row& row, scm_desc* desc, std::uint32_t* id) {
    *id =
        row.command == kContinueBlocked && !driver.newer_listeners ? secure::kContinueOld : row.id;
    // For a registration this is a trial of the newer id. Its outcome is kept in
    // `newer_listeners`, which later decides the id for kContinueBlocked.
    const int status = scm_call2(*id, desc);
    if (row.command != kRegisterListener) return status;
    driver.newer_listeners = status == 0;
    // `*id` is changed too, so that the log names the id that was used last.
    return status == 0 ? 0 : scm_call2(*id = secure::kRegisterListenerOld, desc);
}

}  // namespace

int vaultcom_scm_send(std::uint32_t service, std::uint32_t command,
                      std::initializer_list<std::uint32_t> record, scm_resp* response) {
    // The record of a vault command must not be empty, as its first word is read as the command.
    std::span<const std::uint32_t> arguments(record);
    if (!scm_armv8_check()) return send_legacy(service, command, arguments, response);

    const Row* row = &kFeatureQuery;
    if (service == kVaultService) {
        row = std::ranges::find(kCommands, arguments.front(), &Row::command);
        if (row == std::end(kCommands)) {
            MSG_ERROR("vaultos_cmd_id %d is not supported by armv8 scm_call2.\n",
                      arguments.front());
            return kVaultcomFailure;
        }
        // The id now stands for the command, so its word is dropped: {kUnloadApp, id} leaves one
        // argument, as the row's 1 says.
        arguments = arguments.subspan(1);
    } else if (service != kInfoService || command != kFeatureCommand) {
        MSG_ERROR("svc_id 0x%x is not supported by armv8 scm_call2.\n", service);
        return kVaultcomFailure;
    }

    scm_desc desc{.arginfo = row->arginfo};
    std::ranges::copy(arguments, desc.args);
    std::uint32_t id;
    const int status = call(*row, &desc, &id);
    // Keeps the low 32 bits of each returned register.
    const auto word = [&](int i) { return static_cast<std::uint32_t>(desc.ret[i]); };
    *response = {word(0), word(1), word(2)};
    MSG(kMsgLow,
        "svc_id = 0x%x, tz_cmd_id = 0x%x, vaultos_cmd_id = 0x%x, smc_id = 0x%x, param_id = 0x%x\n",
        service, command, row->command, id, row->arginfo);
    MSG(kMsgLow, "scm_resp->result = 0x%x, scm_resp->resp_type = 0x%x, scm_resp->data = 0x%x\n",
        response->result, response->resp_type, response->data);
    return status;
}

}  // namespace vaultcom
