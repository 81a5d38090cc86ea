#include "core/systemdrivers/clock/image.h"

#include "core/systemdrivers/properties/properties.h"

ClockImageCtxt clock_image;

namespace {

constexpr std::uint32_t kTestLogBytes = 0x10000;

const ClockImageBSPType& read_board(const DalPropHandle& properties) {
    DalPropVar value;
    const int result = DalSys_GetPropertyValue(properties, "ClockImageBSP", 0, &value);
    if (result != kDalOk) {
        clock_note(true, "Unable to get Clock BSP Property: ClockImageBSP.");
        CLOCK_FATAL(result, 0, 0);
    }
    return *static_cast<const ClockImageBSPType*>(value.structure);
}

void choose_levels(const ClockImageBSPType& board) {
    const ChipVersion& chip = clock_driver_context.chip;
    std::uint32_t i = 0;
    while (i < board.config_count && !chip_fits(board.configs[i].chips, chip)) ++i;
    if (i == board.config_count) CLOCK_FATAL(chip.id, chip.version, board.config_count);
    const ClockCpuConfigType& config = board.configs[i];
    clock_image.chips = config.chips;
    clock_image.lowest = config.lowest;
    clock_image.highest = config.highest;
    clock_image.levels = config.levels;
    clock_image.initial = config.initial;
}

void prepare_cpu_source() {
    ClockLock lock;
    ClockSourceNode* source = clock_find_source(kCpuPll);
    if (source == nullptr) return;
    const int result = clock_source_prepare(*source, source->board->frequencies[0]);
    if (result != kClockOk) CLOCK_FATAL(result, source->id, 0);
}

}  // namespace

void clock_image_start(const DalPropHandle& properties) {
    const ClockImageBSPType& board = read_board(properties);
    clock_driver_context.image = &clock_image;
    clock_image.board = &board;
    clock_image.flags = board.scaling ? 0u : std::uint32_t{kCpuScalingDisabled};
    clock_image.test_at_start = board.self_test;
    clock_image.test_log_bytes =
        board.self_test_log_bytes != 0 ? board.self_test_log_bytes : kTestLogBytes;
    choose_levels(board);

    clock_crystal_define();
    prepare_cpu_source();
    clock_remote_define();
    clock_cpu_define();
}
