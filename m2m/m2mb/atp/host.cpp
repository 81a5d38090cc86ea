#include "m2m/m2mb/atp/host.h"

#include <algorithm>
#include <utility>

#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

namespace atp {
namespace {

// Until the port is quiet: behind much input, the device holds more.
constexpr std::uint32_t kAllInput = UINT32_MAX;

}  // namespace

void lose_host(M2MB_ATP_INSTANCE_T& instance) {
    ++instance.hang_ups;
    instance.lost_host = true;
    const int waiting = VSD_RxPending(instance.user_port);
    const bool may_be_much = awaits_input(instance) || waiting == kHwAscQueueSize;
    instance.left_input = may_be_much ? kAllInput : std::max(waiting, 0);
}

bool has_lost_host(const M2MB_ATP_INSTANCE_T& instance) {
    return instance.runs_line && instance.lost_host;
}

bool awaits_input(const M2MB_ATP_INSTANCE_T& instance) {
    return !instance.is_released && instance.input_mode != M2MB_ATP_INPUT_LINES &&
           instance.input_mode != M2MB_ATP_INPUT_SCRIPT;
}

bool meets_next_host(M2MB_ATP_INSTANCE_T& instance) {
    return instance.left_input == 0 && std::exchange(instance.lost_host, false);
}

bool input_has_ended(const M2MB_ATP_INSTANCE_T& instance) {
    return has_lost_host(instance) && instance.input_mode != M2MB_ATP_INPUT_SCRIPT &&
           (instance.restarts || instance.left_input == 0);
}

int read_input(M2MB_ATP_INSTANCE_T& instance, void* buffer, std::uint32_t size) {
    std::uint32_t& left = instance.left_input;
    if (left == 0 || size == 0) return VSD_Rx(instance.user_port, buffer, size);
    size = std::min(size, left);
    if (left != kAllInput) left -= size;  // first: the next host may hang up meanwhile
    const int count = VSD_Rx(instance.user_port, buffer, size);
    if (count <= 0) left = 0;
    return count;
}

void drop_input(M2MB_ATP_INSTANCE_T& instance) {
    VSD_RxFlush(instance.user_port);
    instance.left_input = 0;
}

bool drop_left_input(const M2MB_ATP_INSTANCE_T& instance) {
    const bool has_some = VSD_RxPending(instance.user_port) > 0;
    VSD_RxFlush(instance.user_port, instance.left_input);
    return has_some && instance.left_input == kAllInput;
}

}  // namespace atp
