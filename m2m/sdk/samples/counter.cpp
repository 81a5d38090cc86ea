// An application to try the debugger on: it counts up to a limit and adds, again and again.
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("counter", TC_M2M_USER);

int limit = 10;
int sum = 0;

int add(int a, int b) {
    const int both = a + b;
    return both;
}

void module_main() {
    for (;;) {
        sum = 0;
        for (int i = 0; i < limit; ++i) {
            sum = add(sum, i);
            m2mb_os_taskSleep(m2mb_os_ms2ticks(100));
        }
        TRACE(LOG, "the sum below %d is %d", limit, sum);
    }
}
