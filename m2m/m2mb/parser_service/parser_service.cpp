#include "m2m/m2mb/parser_service/parser_service.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

#include "core/kernel/start_thread.h"
#include "core/mproc/pcx/csi.h"
#include "m2m/m2mb/parser_service/commands.h"
#include "m2m/m2mb/sim/sim.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("pcx_at_parser", TC_PCX);

namespace {

using Request = pcx_at_parser_req;
using Response = pcx_at_parser_resp;
using at_parser::agent;

constexpr std::uint32_t kRequestSignal = 0x10000;
constexpr std::uint32_t kOpenSignal = 1;
constexpr std::int32_t kNotAnswered = 3;

struct {
    kron_signal_t signal;
    pcx_os_params params;
    bool is_started, is_open;
} g;

// ---- The agent

bool agent_status(const Request&, Response& out) {
    return agent.status != nullptr && agent.status({out.data, sizeof out.data});
}

// Empty: there is none. `number` is room for one.
std::span<const std::uint8_t> value_of(const Request& in, std::int32_t& number) {
    enum : std::int8_t { kInteger, kFloat, kString, kOpaque };
    const std::span of_number(reinterpret_cast<const std::uint8_t*>(&number), sizeof number);
    const std::span of_text(reinterpret_cast<const std::uint8_t*>(in.text), std::strlen(in.text));
    switch (in.param) {
        case kInteger:
            number = in.value16;  // the agent takes no integers of two bytes
            TRACE(DEBUG, "SET:  int (%d)", int{number});
            return of_number;
        case kFloat:
            number = in.value32;
            TRACE(DEBUG, "SET:  float (%f)", double{std::bit_cast<float>(number)});
            return of_number;
        case kString:
            // Not the text itself, which may be a password.
            TRACE(DEBUG, "SET:  string (%s)", of_text.empty() ? "" : "...");
            return of_text;
        case kOpaque:
            return of_text;
        default:
            return {};
    }
}

bool agent_write(const Request& in, Response&) {
    TRACE(DEBUG, "SET:  entering");
    std::int32_t number = 0;
    const auto value = value_of(in, number);
    return !value.empty() && agent.write != nullptr &&
           agent.write({in.param2, in.param3, in.param4, in.param5}, value);
}

// ---- The remote SIM

bool signal_sim(const Request& in, Response&) {
    return m2mb_sim_send_state_ind(in.param) == m2mb::kDone;
}

bool ask_sim(const Request& in, Response& out) {
    std::uint8_t iv[M2MB_CRYPTO_IV_SIZE] = {};
    if (in.param2 != 0) {
        if (in.array1_count != sizeof iv) return false;
        std::copy_n(in.array1, sizeof iv, iv);
    }
    M2MB_CRYPTO_AES_T* key = at_parser::agreed_key();
    std::uint8_t answer[M2MB_SIM_LONGEST_ANSWER], length = 0;
    const int result = m2mb_sim_sendCrypto(at_parser::kTestFile, in.size, key != nullptr, iv, key,
                                           answer, &length);
    if (result != m2mb::kDone || length >= sizeof out.data) return false;
    if (length == 0) length = std::string_view("NULL").copy(reinterpret_cast<char*>(answer), 4);
    out.data[0] = length;
    std::copy_n(answer, length, out.data + 1);
    return true;
}

// ---- The commands

bool nothing(const Request&, Response&) { return true; }

bool tell_mode(const Request& in, Response& out) {
    out.data[0] = in.param != 0 ? UINT8_MAX : 0;
    return true;
}

constexpr std::uint32_t kFailure = 47, kNotSupported = 94, kItsOwn = 0;

constexpr struct Command {
    std::int32_t id;
    bool (*run)(const Request& in, Response& out);
    std::uint32_t error;
    const char* name = nullptr;
} kCommands[] = {
    {1, signal_sim, kNotSupported},
    {4, agent_status, kFailure},
    {5, agent_write, kFailure},
    {6, nothing, kItsOwn},
    {7, tell_mode, kItsOwn, "AT_HASH_SECM_CMD_V01"},
    {8, at_parser::read_item, kFailure},
    {9, at_parser::write_item, kNotSupported},
    {10, at_parser::write_deciphered_item, kNotSupported},
    {11, at_parser::delete_item, kFailure},
    {12, at_parser::agree_on_key, kFailure, "AT_HASH_SECK_CMD_V01"},
    {13, at_parser::check_digest, kFailure, "AT_HASH_SECT_CMD_V01"},
    {14, ask_sim, kNotSupported, "AT_HASH_SECP_CMD_V01"},
    {15, nothing, kItsOwn},
    {16, at_parser::check_sealed_file, kItsOwn, "AT_HASH_SECCK_CMD_V01"},
};

std::int32_t pcx_at_parser_handle_cmd(void*, pcx_request_handle handle, std::uint32_t message,
                                      void* request, std::uint32_t, void*) {
    if (request == nullptr) return kNotAnswered;
    const auto& in = *static_cast<const Request*>(request);
    const Command* command = std::ranges::find(kCommands, in.command, &Command::id);
    if (command == std::end(kCommands)) {
        TRACE(ERROR, "unknown command %d", int{in.command});
        return kNotAnswered;
    }
    if (command->name != nullptr) TRACE(DEBUG, "%s", command->name);

    Response out{};
    out.command = in.command;
    if (!command->run(in, out)) {
        out.result = 1;
        if (command->error != kItsOwn) out.error = command->error;
    }
    const std::int32_t error = pcx_csi_send_resp(handle, message, &out, sizeof out);
    if (error == kPcxOk) return kPcxOk;
    TRACE(ERROR, "pcx_csi_send_resp failed: %d", int{error});
    return kNotAnswered;
}

// ---- The thread. The service keeps nothing for a client.

pcx_service_handle pcx_at_parser_service_register() {
    g.params.signal = &g.signal;
    g.params.event_bits = kRequestSignal;
    pcx_service_handle service = nullptr;
    const std::int32_t error =
        pcx_csi_register_with_options(kAtParserService, nullptr, nullptr, pcx_at_parser_handle_cmd,
                                      nullptr, &g.params, nullptr, &service);
    return error == kPcxOk ? service : nullptr;
}

void pcx_at_parser_service_thread(void*) {
    const pcx_service_handle service = pcx_at_parser_service_register();
    if (service == nullptr) return;
    while (!g.is_open) kron_signal_wait(&g.signal, kOpenSignal, kSignalClear);
    for (;;) {
        kron_signal_wait(&g.signal, kRequestSignal, kSignalClear);
        pcx_csi_handle_event(service, &g.params);
    }
}

}  // namespace

void pcx_at_parser_service_start() {
    kron_signal_init(&g.signal);
    g.is_started = true;
    kron_thread_t thread;
    start_thread(&thread, "PCX_AT_PARSER_SVC", 10, 8192, pcx_at_parser_service_thread);
}

void at_parser::open() {
    g.is_open = true;
    if (g.is_started) kron_signal_set(&g.signal, kOpenSignal);
}
