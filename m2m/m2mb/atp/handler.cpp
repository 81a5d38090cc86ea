// What the handler of a command does for its instance. It runs in a task of its own.
#include <algorithm>

#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/atp/collector.h"
#include "m2m/m2mb/atp/host.h"
#include "m2m/m2mb/atp/restart.h"
#include "m2m/m2mb/atp/results.h"
#include "m2m/m2mb/atp/task.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace {

using atp::Answer;
using atp::find_instance;
using atp::M2MB_ATP_INSTANCE_T;

constexpr std::int32_t kAskForCount = -1;

Answer answer_of(std::int32_t result, std::int32_t code) {
    if (result == M2MB_ATP_NO_RESULT) return code == -1 ? Answer::kNext : Answer::kEndWithoutResult;
    return result == M2MB_ATP_OK ? Answer::kNext : Answer::kAbort;
}

}  // namespace

int m2mb_atp_get_input_data(M2MB_ATP_T*, std::uint32_t number, M2MB_ATP_PARAM_T** out) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr || out == nullptr) {
        TRACE(ERROR, "BAD POINTER");
        return m2mb::kInvalid;
    }
    *out = &instance->input;
    return m2mb::kDone;
}

int m2mb_atp_release(M2MB_ATP_T* handle, std::uint32_t number, std::int32_t result,
                     std::int32_t code, const char* text) {
    constexpr std::size_t kLongestText = 60;
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr) return m2mb::kInvalid;
    if (text != nullptr && std::string_view(text).size() > kLongestText) {
        TRACE(ERROR, "optionalErrString parameter is too long");
        return m2mb::kInvalid;
    }
    if (instance->state < atp::State::kRunning) {
        TRACE(ERROR, "m2mb_atp_release: no command runs");
        return m2mb::kFailed;
    }
    // Asking the modem how to show an error takes time, in which no data may pass for a line.
    instance->is_released = true;
    if (result >= M2MB_ATP_ERROR && result <= M2MB_ATP_CMS_ERROR) {
        atp::m2mb_atp_send_message(*instance, result, code, text);
    }
    m2mb_atp_change_input_mode(handle, number, M2MB_ATP_INPUT_LINES);
    instance->is_released = false;
    if (result == M2MB_ATP_NO_RESULT) instance->suppress_final = true;
    atp::ATP_ChangeState(number, answer_of(result, code));
    return m2mb::kDone;
}

int m2mb_atp_change_input_mode(M2MB_ATP_T*, std::uint32_t number, std::uint32_t mode) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr) return m2mb::kInvalid;
    instance->input_mode = mode;
    if (atp::restart_without_host(*instance, atp::awaits_input(*instance))) return m2mb::kDone;
    switch (mode) {
        case M2MB_ATP_INPUT_LINES:
            atp::set_prompt(*instance, false);
            return m2mb::kDone;
        case M2MB_ATP_INPUT_PROMPT:
        case M2MB_ATP_INPUT_PROMPT_TOO:
            atp::m2mb_atp_send_string(*instance, "> ");
            atp::set_prompt(*instance, true);
            return m2mb::kDone;
        case M2MB_ATP_INPUT_SCRIPT:
            atp::m2mb_atp_send_string(*instance, ">>> ");
            return m2mb::kDone;
        case M2MB_ATP_INPUT_ONLINE:
            atp::ATP_ChangeState(number, Answer::kOnline);
            atp::m2mb_atp_send_string(*instance, "CONNECT\r\n");
            return m2mb::kDone;
        case M2MB_ATP_INPUT_ONLINE_QUIET:
            atp::ATP_ChangeState(number, Answer::kOnline);
            atp::m2mb_atp_send_crlf(*instance);
            return m2mb::kDone;
        default:
            return m2mb::kInvalid;
    }
}

int m2mb_atp_rx(M2MB_ATP_T*, std::uint32_t number, void* buffer, std::int32_t size) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr) return m2mb::kInvalid;
    if (buffer != nullptr && size >= 0) {
        if (size != 0 && atp::input_has_ended(*instance)) return -1;
        const int count = atp::read_input(*instance, buffer, size);
        // Only a serial port tells of what is left.
        if (count > 0 && VSD_HasInput(instance->user_port)) atp::tell(number, M2MB_ATP_CHAR_IND);
        return count;
    }
    if (buffer == nullptr && size == kAskForCount) return VSD_RxPending(instance->user_port);
    TRACE(ERROR, "ERROR: Input buffer is NULL");
    return -1;
}

int m2mb_atp_tx(M2MB_ATP_T*, std::uint32_t number, const void* buffer, std::int32_t size) {
    const std::uint32_t port = m2mb_atp_get_user_port(number);
    const bool is_unheard = number < kAtpInstances && atp::instances[number].restarts;
    const int room = atp::room_for_output(port);
    if (buffer != nullptr && size >= 0) {
        if (is_unheard) return size;
        return room < 0 ? room : VSD_Tx(port, buffer, std::min(size, room));
    }
    if (buffer == nullptr && size == kAskForCount) return room;
    TRACE(ERROR, "ERROR: Input buffer is NULL");
    return -1;
}
