// Results of all calls to the power-management chip.
#pragma once

enum pm_err_flag : int {
    kPmOk = 0,
    kPmBadValue = 14,    // for a register
    kPmOutOfRange = 15,  // a parameter
    kPmNullPointer = 16,
    kPmBadRecord = 17,  // no such date or time
    kPmNoDevice = 23,   // no such chip, or its service has not started
    kPmNoDisplayMode = 31,
    kPmNotSettled = 32,  // the count kept changing while it was read
    kPmNotRunning = 34,  // the real-time clock stands
    kPmNullStatus = 115,
};
