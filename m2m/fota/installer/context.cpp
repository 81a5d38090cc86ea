/*
 * Holds the state that a run shares and the helpers for errors, traces, the watchdog and reading
 * the delta. The device's services do the actual work, and their failures go through `check` into
 * `vcmG.last_error`.
 */
#include "m2m/fota/installer/context.h"

#include "m2m/fota/installer/signature.h"

namespace installer {

Context vcmG;
std::uint64_t delta_base;

namespace {

void emit(const char* format, std::va_list values) {
    // Without services a trace is dropped, so `fail` can still record its code.
    if (vcmG.device.services == nullptr) return;
    vcmG.device.services->trace(vcmG.device.user, format, values);
}

}  // namespace

bool fail(Result code) {
    if (ok()) vcmG.last_error = code;
    return false;
}

bool fail(Result code, const char* format, ...) {
    std::va_list values;
    va_start(values, format);
    emit(format, values);
    va_end(values);
    return fail(code);
}

void trace(const char* format, ...) {
    std::va_list values;
    va_start(values, format);
    emit(format, values);
    va_end(values);
}

void trace_if(RunFlag flag, const char* format, ...) {
    if (!is_set(flag)) return;
    std::va_list values;
    va_start(values, format);
    emit(format, values);
    va_end(values);
}

bool kick_watchdog() { return check(vcmG.device.services->watchdog(vcmG.device.user)); }

bool read_delta(std::uint64_t offset, Bytes out) {
    // An empty read does not reach the device, but still reports an earlier failure.
    if (!ok() || out.empty()) return ok();
    offset += delta_base;
    const Device& device = vcmG.device;
    if (!check(device.services->read_delta(device.user, offset, out.data(), out.size()))) {
        return false;
    }
    if (is_set(kTraceDeltaReads)) {
        // The traced offset includes `delta_base` and is printed in two halves of 32 bits.
        trace("Kivra: Read from delta - offset 0x%08x%08x, size 0x%x, sig 0x%x\n",
              std::uint32_t(offset >> 32), std::uint32_t(offset), out.size(), kv_crc(out));
    }
    return true;
}

}  // namespace installer
