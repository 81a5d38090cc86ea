#include "platform/hw/register_context.h"

#include <ucontext.h>

namespace hw {

Registers read_registers() {
    ucontext_t context;
    if (::getcontext(&context) != 0) return {};
    constexpr int kOrder[] = {REG_EAX, REG_EBX, REG_ECX, REG_EDX, REG_ESI, REG_EDI, REG_EBP};
    Registers registers{};
    for (std::uint32_t i = 0; const int name : kOrder) {
        registers.general[i++] = context.uc_mcontext.gregs[name];
    }
    registers.flags = __builtin_ia32_readeflags_u32();
    return registers;
}

}  // namespace hw
