// A start thread and a task that make a turn each tick, and a callback that makes one.
#include "dataservices/iot_app/debug/testing/workers.h"

#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

extern "C" [[gnu::visibility("hidden")]] std::uint32_t echo(std::uint32_t value);
asm(R"(
.pushsection .text
echo:
    jmp 1f
    ud2
1:  movd 4(%esp), %xmm3
    nop
    movd %xmm3, %eax
    ret
.popsection
)");

namespace {

volatile workers::Memory memory;
kernel::Thread task;
char stack[4096];

void turn(std::uint32_t who) {
    memory.turns[who] = memory.turns[who] + 1;
    const std::uint32_t value = memory.calls[who];
    memory.calls[who] = 0;
    if (value != 0) memory.results[who] = echo(value);
}

void work(std::uint32_t who) {
    for (;;) {
        turn(who);
        kernel::thread_sleep(1);
    }
}

}  // namespace

void module_main() {
    memory.callback = reinterpret_cast<std::uint32_t>(turn);
    memory.echo = reinterpret_cast<std::uint32_t>(echo);
    module::kernel_call(workers::kHandOver, reinterpret_cast<std::uint32_t>(&memory), 0, 0);
    kernel::ThreadSetup setup;
    setup.entry = work;
    setup.input = workers::kTask;
    setup.stack = stack;
    setup.stack_size = sizeof stack;
    setup.priority = setup.threshold = 241;
    kernel::thread_create(&task, setup, sizeof task);
    work(workers::kStartThread);
}
