// Asks for a reset as soon as secure_computer.cpp has begun, and only once.
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/sdk/library/module.h"

void module_main() {
    if (m2mb_fs_open("/mod/rebooted", M2MB_O_CREAT | M2MB_O_EXCL | M2MB_O_WRONLY) < 0) return;
    while (m2mb_fs_unlink("/mod/began") != 0) m2mb_os_taskSleep(10);
    M2MB_POWER_T* power = nullptr;
    m2mb_power_init(&power, nullptr, nullptr);
    m2mb_power_turn_off(power, M2MB_POWER_REBOOT);
}
