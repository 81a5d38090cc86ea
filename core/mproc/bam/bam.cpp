#include "core/mproc/bam/bam.h"

#include <array>
#include <span>

#include "core/debugtools/err.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "platform/hw/bam/bam.h"
#include "platform/kernel/kernel.h"

struct bam_pipe {
    bam_device* bam = nullptr;  // null: free
    unsigned number = 0;
    bam_pipe_callback callback = nullptr;
    void* context = nullptr;

    hw::BamPipe& registers() const;
};

struct bam_device {
    const hw::BamEngine* engine = nullptr;  // null: free
    std::uint32_t interrupt = 0;
    bam_notify_callback notify = nullptr;
    std::array<bam_pipe, 16> pipes;

    std::span<bam_pipe> own_pipes() { return std::span(pipes).first(engine->pipes); }
};

hw::BamPipe& bam_pipe::registers() const { return hw::bam_pipe(*bam->engine, number); }

namespace {

static_assert(hw::kUsbBam.pipes <= 16 && hw::kTraceBam.pipes <= 16);

DalDeviceHandle* interrupts;        // null until the driver has started
std::array<bam_device, 2> devices;  // touched with interrupts masked

bool is_open(const bam_device* bam) { return bam != nullptr && bam->engine != nullptr; }
bool is_open(const bam_pipe* pipe) { return pipe != nullptr && pipe->bam != nullptr; }

void serve(void* context) {
    auto& bam = *static_cast<bam_device*>(context);
    if (!is_open(&bam)) return;
    const hw::BamEvents events = hw::bam_take_events(*bam.engine);
    for (bam_pipe& pipe : bam.own_pipes()) {
        if ((events.woken >> pipe.number & 1) == 0 || !is_open(&pipe)) continue;
        if (pipe.callback != nullptr) pipe.callback(pipe.context, kBamPipeWakeUp);
    }
    if (events.failed && bam.notify != nullptr) bam.notify(kBamError);
}

bam_device* free_device(const hw::BamEngine* engine) {
    bam_device* free = nullptr;
    for (bam_device& device : devices) {
        if (device.engine == engine) return nullptr;
        if (!is_open(&device)) free = &device;
    }
    return free;
}

int set_enabled(bam_pipe* pipe, bool enabled) {
    if (!is_open(pipe)) return -1;
    pipe->registers().enabled = enabled;
    return 0;
}

}  // namespace

bam_handle bam_init(bam_device_config* config, bam_notify_callback notify) {
    if (interrupts == nullptr || config == nullptr) return nullptr;
    const hw::BamEngine* engine = hw::bam_engine(config->physical_base);
    if (engine == nullptr) return nullptr;

    kernel::InterruptLock masked;
    bam_device* bam = free_device(engine);
    if (bam == nullptr) return nullptr;
    if (config->interrupt != 0 &&
        dal_call(interrupts, &InterruptControllerInterface::register_handler, config->interrupt,
                 serve, bam, kTriggerRising) != kDalOk) {
        return nullptr;
    }
    if (config->virtual_base == 0) config->virtual_base = config->physical_base;
    *bam = {.engine = engine, .interrupt = config->interrupt, .notify = notify, .pipes = {}};
    return bam;
}

int bam_get_info(bam_handle bam, bam_info* info) {
    if (!is_open(bam) || info == nullptr) return -1;
    info->pipes = bam->engine->pipes;
    return 0;
}

int bam_reset(bam_handle bam) {
    if (!is_open(bam)) return -1;
    kernel::InterruptLock masked;
    for (bam_pipe& pipe : bam->own_pipes()) {
        if (!is_open(&pipe)) continue;
        pipe.registers().enabled = false;
        hw::bam_flush(*bam->engine, pipe.number);
    }
    hw::bam_take_events(*bam->engine);
    return 0;
}

int bam_deinit(bam_handle bam, std::uint32_t) {
    if (bam_reset(bam) != 0) return -1;
    kernel::InterruptLock masked;
    for (bam_pipe& pipe : bam->own_pipes()) bam_pipe_deinit(&pipe);
    if (bam->interrupt != 0) {
        dal_call(interrupts, &InterruptControllerInterface::deregister, bam->interrupt);
    }
    *bam = {};
    return 0;
}

bam_pipe_handle bam_pipe_init(bam_handle bam, std::uint32_t number, const bam_pipe_config* config,
                              int* result) {
    if (result != nullptr) *result = -1;
    if (!is_open(bam) || number >= bam->engine->pipes || config == nullptr) return nullptr;
    if (config->data_fifo == 0 || config->data_fifo_size == 0) return nullptr;

    kernel::InterruptLock masked;
    bam_pipe& pipe = bam->pipes[number];
    if (is_open(&pipe)) return nullptr;
    pipe = {bam, number, config->callback, config->context};
    pipe.registers() = {.fifo = config->data_fifo,
                        .size = config->data_fifo_size,
                        .fills = config->direction == kBamPipeIn};
    hw::bam_flush(*bam->engine, number);
    if (result != nullptr) *result = 0;
    return &pipe;
}

int bam_pipe_deinit(bam_pipe_handle pipe) {
    if (!is_open(pipe)) return -1;
    kernel::InterruptLock masked;
    pipe->registers() = {};
    *pipe = {};
    return 0;
}

int bam_pipe_enable(bam_pipe_handle pipe) { return set_enabled(pipe, true); }

int bam_pipe_disable(bam_pipe_handle pipe) { return set_enabled(pipe, false); }

int bam_pipe_setirqmode(bam_pipe_handle pipe, std::uint32_t on, std::uint32_t options) {
    if (!is_open(pipe) || (on != 0 && options != kBamWakeUpOptions)) return -1;
    pipe->registers().wakes = on != 0;
    return 0;
}

int bam_pipe_isempty(bam_pipe_handle pipe) {
    return !is_open(pipe) || hw::bam_is_empty(*pipe->bam->engine, pipe->number);
}

int bam_drv_init() {
    const int result = DalSys_DeviceAttach(kInterruptControllerId, &interrupts);
    if (result != kDalOk) ERR_FATAL("bam", __LINE__, result, 0, 0);
    return 0;
}
