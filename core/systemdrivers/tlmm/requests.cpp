#include "core/systemdrivers/tlmm/requests.h"

#include "core/kernel/dxi/block.h"
#include "core/systemdrivers/tlmm/tlmm.h"

namespace {

using namespace dxi::arguments;

int get_id(const std::uint32_t* pin, std::uint16_t* id) {
    const dxi_TLMM_Config config{*pin};
    return dxi_TLMM_Get_Gpio_ID(&config, id);
}

int release_id(const std::uint32_t* pin, std::uint16_t id) {
    const dxi_TLMM_Config config{*pin};
    return dxi_TLMM_Release_Gpio_ID(&config, id);
}

int read(std::uint16_t id, std::uint32_t pin, std::uint32_t* level) {
    const int result = dxi_TLMM_Read_Gpio(id, pin);
    if (result < 0) return result;
    *level = result;
    return 0;
}

constexpr dxi::Owned kPins{[](std::uint32_t id) {
    const std::uint32_t pin = tlmm_pin_of(id);
    release_id(&pin, id);
}};

constexpr dxi::Row kRows[] = {
    dxi::row<get_id>(kDxiTlmmGetId, in, opens(kPins)),
    dxi::row<release_id>(kDxiTlmmReleaseId, in, closes(kPins)),
    dxi::row<dxi_TLMM_Config_Gpio>(kDxiTlmmConfigure, own(kPins), in),
    dxi::row<dxi_TLMM_Drive_Gpio>(kDxiTlmmDrive, own(kPins), value, value).or_else(dxi::kFailed),
    dxi::row<read>(kDxiTlmmRead, value, value, out),
};
constexpr dxi::Block kBlock{.rows = kRows, .refused = dxi::kBadParameter};

std::int32_t serve(const dxi::Request& request) {
    return dxi_tlmm_is_ready() ? kBlock(request) : dxi::kFailed;
}

}  // namespace

const kron_dxi_handler dxi_tlmm_request = dxi::handler<serve>;
