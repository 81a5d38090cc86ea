// What a locked device still answers.
#include <algorithm>

#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/task.h"
#include "core/systemdrivers/properties/properties.h"

namespace {

constexpr std::uint8_t kAlways[] = {0, 12, 28, 29, 96, 99, 115, 124, 125, 129, 130};

struct SubsystemCommand {
    std::uint8_t subsystem;
    std::uint16_t code;
};
constexpr SubsystemCommand kOfSubsystems[] = {
    {4, 0},  {4, 15},   {8, 0},  {8, 1},  {19, 0}, {19, 1},  {9, 0},   {15, 0},
    {12, 2}, {12, 256}, {18, 0}, {18, 6}, {18, 7}, {18, 96}, {18, 97}, {18, 98},
};

bool locked = false;

}  // namespace

void diag::security_lock_init() {
    DalPropHandle settings;
    DalPropVar code;
    if (DalSys_GetPropertyHandleByName("diag", &settings) != kDalOk ||
        DalSys_GetPropertyValue(settings, "diag_security_code", 0, &code) != kDalOk) {
        return;
    }
    const std::span bytes(code.bytes, code.size - 1);
    locked = std::ranges::any_of(bytes, [](std::uint8_t byte) { return byte != 0xFF; });
}

bool diag_cmd_allowed_when_locked(const void* request) {
    const std::uint8_t command = *static_cast<const std::uint8_t*>(request);
    if (command != kDiagSubsystem) return std::ranges::find(kAlways, command) != std::end(kAlways);
    const std::uint8_t subsystem = diagpkt_subsys_get_id(request);
    const std::uint16_t code = diagpkt_subsys_get_cmd_code(request);
    return std::ranges::any_of(kOfSubsystems, [=](const SubsystemCommand& allowed) {
        return allowed.subsystem == subsystem && allowed.code == code;
    });
}

bool diag_is_security_locked() { return locked; }
int diag_set_security_locked(bool lock) {
    locked = lock;
    return 1;
}
