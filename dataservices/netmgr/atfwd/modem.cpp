// Requests to the modem's AT service. The daemon waits for each answer.
#include <algorithm>
#include <array>

#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "dataservices/netmgr/atfwd/internal.h"

namespace atfwd {
namespace {

constexpr std::uint32_t kTimeOutMs = 10'000, kPauseMs = 500;
constexpr int kMostAttempts = 10;
constexpr std::string_view kBreak = "\n\r";

pcx::LastingClient& client() {
    static auto& one = *new pcx::LastingClient;
    return one;
}

at_register_req registration_of(Names names, bool wants_extended) {
    at_register_req request{};
    for (const std::string_view name : names) {
        name.copy(request.names[request.names_count++].name, kLongestName);
    }
    request.extended_present = 1;
    request.extended = wants_extended;
    return request;
}

// A text that is given in pieces, and read in records that each leave room for a zero.
class Records {
  public:
    explicit Records(std::array<std::string_view, 5> pieces) : pieces_(pieces) {}

    bool is_done() const { return std::ranges::all_of(pieces_, &std::string_view::empty); }

    // Fills the record's text and returns its length.
    std::uint32_t take(std::span<std::uint8_t> text) {
        std::uint32_t count = 0;
        for (std::string_view& piece : pieces_) {
            const std::string_view taken = piece.substr(0, text.size() - 1 - count);
            std::ranges::copy(taken, text.begin() + count);
            count += taken.size();
            piece.remove_prefix(taken.size());
        }
        ++taken_;
        return count;
    }
    at_part part() const {  // of the last one taken
        if (taken_ == 1) return is_done() ? kAtWhole : kAtFirst;
        return is_done() ? kAtLast : kAtMiddle;
    }

  private:
    std::array<std::string_view, 5> pieces_;
    int taken_ = 0;
};

// The host waits for it, and its port with it. A service that has just come may not be ready.
int ask_until_ready(const at_answer_req& request, pcx_result_resp* response) {
    for (int attempt = 1;; ++attempt) {
        const int error = client().ask(kAtAnswer, request, response, kTimeOutMs);
        const bool is_ready = error != kPcxOk || !pcx::is_refused_for_now(0, response->error);
        if (is_ready || attempt == kMostAttempts) return error;
        kron_thread_sleep_ticks(kPauseMs * kKronCountsPerMs);
    }
}

Outcome send(const at_answer_req& request) {
    pcx_result_resp response{};
    if (const int error = ask_until_ready(request, &response)) {
        MSG_ERROR("send resp fail, pcx_err %d", error);
        if (error == kPcxTimeout) return kDone;  // the modem has it, and passes it on
    } else if (response.result != 0) {
        MSG_ERROR("send resp fail, resp.error %d", response.error);
    } else {
        MSG(kMsgMedium, "send PCX_AT_FWD_RESP_AT_CMD_RESP_V01 succ");
        return kDone;
    }
    MSG_ERROR("send resp err %d", kModemFailed);
    return kModemFailed;
}

}  // namespace

void open_client(const pcx::LastingOwner& owner) {
    const int error = client().open(kAtService, owner);
    if (error != kPcxOk) MSG_ERROR("Fail init PCX AT Client, err %d ", error);
}

Outcome ask_to_register(Names names, bool wants_extended) {
    at_register_resp response{};
    const int error =
        client().ask(kAtRegister, registration_of(names, wants_extended), &response, kTimeOutMs);
    if (error != kPcxOk) {
        MSG_ERROR("Cmd reg fail,  pcx err %d ", error);
        return kNotNow;
    }
    if (response.result == 0) {
        MSG(kMsgMedium, "Cmd reg succ");
        return kDone;
    }
    MSG_ERROR("Cmd reg fail, resp_err %d", response.error);
    return pcx::is_refused_for_now(response.result, response.error) ? kNotNow : kModemFailed;
}

void insist_on(Names names, bool wants_extended, std::uint32_t key) {
    client().insist<at_register_resp>(kAtRegister, registration_of(names, wants_extended), nullptr,
                                      key);
}

bool is_insisted_on(std::uint32_t key) { return client().insists(kAtRegister, key); }

void forget_names(std::uint32_t key) { client().forget(kAtRegister, key); }

Outcome ask_to_deregister(Names names) {
    at_deregister_req request{};
    for (const std::string_view name : names) {
        name.copy(request.names[request.names_count++].text, kLongestName);
    }
    pcx_result_resp response{};
    const int error = client().ask(kAtDeregister, request, &response, kTimeOutMs);
    if (error != kPcxOk || response.result != 0) {
        MSG_ERROR("Cmd dereg fail,resp_err %d", error != kPcxOk ? error : int(response.error));
        return kModemFailed;
    }
    MSG(kMsgMedium, "Cmd dereg succ");
    return kDone;
}

Outcome send_record(std::uint32_t at_handle, std::uint32_t result, at_part part) {
    at_answer_req request{};
    request.answer.handle = at_handle;
    request.answer.success = result;
    request.answer.part = part;
    return send(request);
}

Outcome send_response(std::uint32_t at_handle, std::uint32_t result, const char* text,
                      bool* is_whole) {
    const bool is_error = result == kAtfwdError;
    const bool has_text = text != nullptr && *text != '\0';
    Records records = has_text ? Records({kBreak, text, is_error ? kBreak : ""}) : Records({});
    Outcome outcome;
    do {
        at_answer_req request{};
        request.answer.handle = at_handle;
        request.answer.success = result;
        request.answer.text_count = records.take(request.answer.text);
        request.answer.part = is_error ? kAtWhole : records.part();
        *is_whole = request.answer.part == kAtWhole;
        outcome = send(request);
    } while (outcome == kDone && !is_error && !records.is_done());
    return outcome;
}

Outcome send_urc(const char* name, const char* text) {
    for (Records records({kBreak, name, ":", text, kBreak}); !records.is_done();) {
        at_line_req request{};
        request.line.text_count = records.take(request.line.text);
        request.line.part = records.part();
        pcx_result_resp response{};
        const int error = client().ask(kAtSendLine, request, &response, kTimeOutMs);
        if (error != kPcxOk || response.result != 0) {
            MSG_ERROR("send URC fail, resp.error %d",
                      error != kPcxOk ? error : int(response.error));
            return kModemFailed;
        }
        MSG(kMsgMedium, "send PCX_AT_SEND_AT_URC_RESP_V01 succ");
    }
    return kDone;
}

}  // namespace atfwd
