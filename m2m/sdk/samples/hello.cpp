// The smallest application: a command of its own, which tells how many parameters it got, and the
// last of them.
//
//     AT#HELLO=1,"a,b"
//     #HELLO: 2,"a,b"
//     OK
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("hello", TC_M2M_USER);

namespace {

// Each command ends with one `m2mb_atp_release`, now or later.
void on_hello(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data, void*) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone ||
        input->type != M2MB_ATP_SET) {
        m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0);
        return;
    }
    char answer[200];
    module::print(answer, sizeof answer, "#HELLO: %u,%s", input->count,
                  input->parameters[input->count - 1]);
    m2mb_atp_msgout(parser, instance, answer);
    m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
}

}  // namespace

// When it returns, the command goes on being served.
void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    M2MB_ATP_T* parser = nullptr;
    if (m2mb_atp_init(&parser, nullptr, nullptr) != m2mb::kDone ||
        m2mb_atp_register(parser, "#HELLO", kAlways, on_hello, nullptr) != m2mb::kDone) {
        TRACE(ERROR, "no command #HELLO");
    }
}
