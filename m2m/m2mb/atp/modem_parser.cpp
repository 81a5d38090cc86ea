#include "m2m/m2mb/atp/modem_parser.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "core/buses/vsd/vsd.h"
#include "core/mproc/pcx_fs_svc/fs_svc.h"
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "m2m/m2mb/atp/line.h"
#include "m2m/m2mb/atp/results.h"
#include "m2m/m2mb/atp/task.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/lines.h"
#include "platform/modem/idl/m2m.h"

TRACE_SOURCE("m2mb_extatp", TC_ATI);

static_assert(kVsdDevices == kAtpInstances);

namespace atp {
namespace {

constexpr std::uint32_t kNobody = 255;
constexpr std::string_view kOk = "\r\nOK\r\n";

// What the modem's parser does for an instance, as far as it has told.
struct Channel {
    bool is_open;
    bool asked;  // a command was sent, and it has not told yet that it runs
    bool running;
    bool online;
    bool prompt_open;
    bool leaves_data;  // it has told that data has ended, and not yet that it is idle
};
std::array<Channel, kAtpInstances> channels;
std::uint32_t multiplexed = kNobody;  // the instance whose channel carries a multiplexer

void post(std::uint32_t instance, std::uint32_t state, bool failed = false) {
    m2m_send_message_to_ATP({.kind = M2MB_ATP_EXT_ATP_IND,
                             .flag = failed,
                             .value = static_cast<std::uint16_t>(state),
                             .instance = instance});
}

void mark(std::uint32_t instance, bool& what, bool now, std::uint32_t state) {
    if (what == now) return;
    what = now;
    post(instance, state);
}

// Data and text still pass; the service tells how they have ended when it is back.
void give_up(std::uint32_t instance) {
    Channel& channel = channels[instance];
    if (channel.online || channel.prompt_open || !(channel.asked || channel.running)) return;
    channel.asked = channel.running = false;
    post(instance, M2M_PCX_AT_GONE);
}

void _extatp_new_state_cb(std::uint32_t device, std::uint32_t state, std::uint32_t result) {
    if (device >= kAtpInstances) return;
    if (device == multiplexed && state != kM2mNoMultiplexer) {
        TRACE(WARNING, "CMUX MODE in progress, event discarded");
        return;
    }
    Channel& channel = channels[device];
    switch (state) {
        case kM2mIdle:
            if (std::exchange(channel.running, false)) post(device, kM2mIdle, result != 0);
            return mark(device, channel.leaves_data, false, kModemTakesLines);
        case kM2mRunning:
            channel.asked = false;
            return mark(device, channel.running, true, kM2mRunning);
        case kM2mPromptOpen:
            return mark(device, channel.prompt_open, true, kM2mPromptOpen);
        case kM2mPromptClosed:
            return mark(device, channel.prompt_open, false, kM2mPromptClosed);
        case kM2mMultiplexer:
            multiplexed = device;
            [[fallthrough]];
        case kM2mOnline:
            return mark(device, channel.online, true, kM2mOnline);
        case kM2mNoMultiplexer:
            multiplexed = kNobody;
            return mark(device, channel.online, false, kM2mCommand);
        case kM2mCommand:
            if (channel.online) mark(device, channel.leaves_data, true, kModemLeavesData);
            return mark(device, channel.online, false, kM2mCommand);
        case M2M_PCX_AT_GONE:
            give_up(device);
            return mark(device, channel.leaves_data, false, kModemTakesLines);
        default:
            TRACE(ERROR, "_extatp_new_state_cb: invalid status [%u]", unsigned(state));
    }
}

void _extatp_new_data_cb(std::uint32_t device) { tell(device, M2MB_ATP_OUTPUT_IND); }

void open_channel(std::uint32_t device) {
    channels[device].is_open = true;
    m2m_vsd_register_tx_cb(device, _extatp_new_data_cb);
    m2m_pcx_at_cb_register(M2M_PCX_AT_PARSER + device, _extatp_new_state_cb);
}

// The modem sets the rate of a UART through the device.
void link_port(const M2MB_ATP_INSTANCE_T& instance) {
    std::uint32_t lower_port;
    m2mb_atp_get_port_map(nullptr, instance.number, nullptr, &lower_port);
    if (!VSD_IsSerial(lower_port)) return;
    m2m_vsd_link_phy_dev(instance.number, serial::sio_port_of(lower_port),
                         reinterpret_cast<void*>(VSD_GetDevHandle(instance.user_port)));
}

// The host has not listened for long: it gets what is new. False: there is still no room.
bool discard_old_output(std::uint32_t port, std::uint32_t count) {
    if (VSD_TxFlush(port) < 0) TRACE(ERROR, "_extatp_tx_data: VSD_TxFlush ERROR");
    if (static_cast<int>(count) <= room_for_output(port)) return true;
    TRACE(ERROR, "_extatp_tx_data: unable to free TX cirular buffer");
    return false;
}

// The host reads one result for a line: while more of it follows, a command's own OK does not pass.
// When the command has ended it is the last one that the modem has said, with no more than
// unsolicited lines behind it.
bool hides_result(const M2MB_ATP_INSTANCE_T& instance) {
    return instance.state == State::kRunning && has_next_command(instance) &&
           instance.after_output != Answer::kEndWithoutResult;
}

// How much of the modem's output may pass now.
std::uint32_t find_result(const M2MB_ATP_INSTANCE_T& instance, std::span<char> space) {
    const std::uint32_t count = m2m_vsd_peek_usr_data(instance.number, space.data(), space.size());
    const std::string_view output(space.data(), count);
    const std::size_t result = output.rfind(kOk);
    if (result == 0 && count == space.size()) return kOk.size();  // a text in a long answer
    if (result == 0 && instance.after_output) {
        m2m_vsd_tx_usr_data(instance.number, space.data(), kOk.size());
        return count - kOk.size();
    }
    if (result != output.npos) return result;
    if (instance.after_output && count < space.size()) return count;
    std::size_t begun = kOk.size() - 1;
    while (!output.ends_with(kOk.substr(0, begun))) --begun;
    return count - begun;
}

}  // namespace

bool forward_command(std::uint32_t instance, std::string_view text) {
    if (instance >= kAtpInstances || !channels[instance].is_open || !m2m_pcx_at_is_up()) {
        return false;
    }
    if (std::uint32_t port; m2m_vsd_vsd2smd(instance, &port) == 0) return false;  // no bridge
    const std::uint32_t size = static_cast<std::uint32_t>(text.size()) + 3;
    const m2mb::Ptr<char> line(static_cast<char*>(m2mb_os_malloc(size)));
    if (line == nullptr) {
        TRACE(ERROR, "fwd_buf is NULL");
        return false;
    }
    std::memcpy(line.get(), "AT", 2);
    std::memcpy(line.get() + 2, text.data(), text.size());
    line.get()[size - 1] = '\r';
    // Half a line would be the beginning of the next one.
    const bool fits = m2m_vsd_get_pool_free_size(instance) >= size;
    channels[instance].asked = fits;
    const std::uint32_t taken = fits ? m2m_vsd_rx_usr_data(instance, line.get(), size) : 0;
    if (taken == size) return true;
    channels[instance].asked = false;
    TRACE(ERROR, "out_bytes (%u) != in_bytes (%u)", unsigned(taken), unsigned(size));
    return false;
}

bool modem_has_room(std::uint32_t instance) {
    return m2m_vsd_get_pool_free_size(instance) >= kLargestPiece;
}

void forward_data(std::uint32_t instance, std::string_view data) {
    m2m_vsd_rx_usr_data(instance, data.data(), static_cast<std::uint32_t>(data.size()));
}

bool _extatp_tx_data(M2MB_ATP_INSTANCE_T& instance) {
    static std::array<char, 1024> buffer;  // the parser's task relays for all
    const std::uint32_t port = instance.user_port;
    const bool has_reader = !instance.restarts && VSD_TxFreeSpace(port) >= 0;
    std::uint32_t is_held = 0;
    if (has_reader) VSD_TxIsSuspended(port, &is_held);
    for (;;) {
        const int room = has_reader ? room_for_output(port) : static_cast<int>(buffer.size());
        const std::uint32_t wanted =
            is_held != 0 ? buffer.size() : std::clamp<int>(room, 0, buffer.size());
        if (wanted == 0) return false;
        const std::uint32_t passes =
            has_reader && hides_result(instance) ? find_result(instance, buffer) : wanted;
        const std::uint32_t count =
            m2m_vsd_tx_usr_data(instance.number, buffer.data(), std::min(wanted, passes));
        if (count == 0) return true;
        if (!has_reader) continue;
        if (static_cast<int>(count) > room && !discard_old_output(port, count)) return true;
        const int written = VSD_TxCompletion(port, buffer.data(), count);
        if (written == static_cast<int>(count)) continue;
        TRACE(ERROR, "_extatp_tx_data: VSD_TxCompletion ERROR: tx [%d] instead of [%u] Bytes",
              written, unsigned(count));
        return true;
    }
}

bool is_multiplexed(std::uint32_t instance) { return instance == multiplexed; }

bool modem_runs_command(std::uint32_t instance) {
    return channels[instance].asked || channels[instance].running;
}

void set_modem_flow_control(const M2MB_ATP_INSTANCE_T& instance) {
    m2m_vsd_set_flowctrl(instance.number, instance.flow_control);
}

}  // namespace atp

void m2mb_extatp_start(M2MB_ATP_T* handle) {
    if (handle == nullptr) return;
    pcx_fs_register_profile_cb(_extatp_profile_cb);
    m2m_pcx_at_open();
    for (std::uint32_t number = 0; number < kAtpInstances; ++number) {
        atp::open_channel(number);
        const auto& instance = atp::instances[number];
        atp::link_port(instance);
        atp::set_modem_flow_control(instance);
    }
}

int m2mb_atp_forward_parser(M2MB_ATP_T*, std::uint32_t number, const char* text) {
    const auto* instance = atp::find_instance(number);
    if (instance == nullptr) return m2mb::kFailed;
    // While the modem starts, it refuses the rate, and the caller would not hear of that.
    constexpr char kRate[] = "+IPR";
    const bool sets_rate = text != nullptr && std::string_view(text).starts_with(kRate);
    if (sets_rate && !atfwd_is_handed_over(kRate)) return m2mb::kFailed;
    return atp::forward_command(number, text != nullptr ? text : instance->current_line())
               ? 1
               : m2mb::kFailed;
}
