/*
 * Carries requests to the secure monitor in whichever of two conventions it speaks, which the
 * first use finds out and keeps. With ARMv8, a descriptor goes into registers, with a shared
 * buffer for long argument lists, and is issued either under the lock with retries or once as a
 * fast call. With legacy, a command is laid out in one standing buffer that scm_init must have
 * made, or goes as a bare register access. One mutex covers the waiting calls and that buffer; the
 * atomic and unlocked forms pass it by.
 */
#include "core/securemsm/scm/scm.h"

#include <algorithm>
#include <memory>

#include "core/debugtools/err.h"
#include "core/kernel/static_mutex.h"
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "core/securemsm/scm/smc.h"
#include "core/securemsm/support/scm_buffer.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/board.h"

bool scm_enabled = true;

namespace {

constexpr std::uint32_t kArgumentCountMask = 15;
constexpr std::uint32_t kRegisterArguments = 4;
constexpr std::uint32_t kExtraBufferSize = 4096;
// Counts the tries after the first: 68 attempts with 67 pauses, so 67 * 30 = 2010 ms pass before
// kScmBusy is returned.
constexpr int kBusyRetries = 67;
constexpr std::uint64_t kBusyPauseMs = 30;

constexpr std::uint32_t kLegacyRead = 0x01401221;
constexpr std::uint32_t kLegacyWrite = 0x01402222;
constexpr std::uint32_t kLegacyBufferSize = 200;
constexpr std::uint32_t kCommandHeaderSize = 16;
constexpr std::uint32_t kResponseHeaderSize = 12;

constexpr std::uint32_t kBootService = 1;
constexpr std::uint32_t kBootCommandNumber = 9;
constexpr std::uint32_t kBootRequest[] = {1, 0};
constexpr std::uint32_t kBootResponseSize = 4;
// Exactly the boot command: 16 header + 8 request + 12 response header + 4 response = 40.
constexpr std::uint32_t kBootBufferSize = 40;

// This core has no 64-bit registers, so the third convention is never found.
enum class Convention : std::uint8_t { kUnknown, kLegacy, kArmv8 };

// A status without a row here is passed on unchanged, so callers can also see numbers that have no
// kScm name.
constexpr struct {
    int status, result;
} kResults[] = {
    {secure::kBusy, kScmBusy},
    {-5, kScmNoMemory},
    {-3, kScmBadAddress},
    {secure::kBadArgument, kScmBadArgument},
};
// The statuses a legacy caller may see as they are, with 0 for success. Others become kScmError:
// -17 stays, -6 turns into -1.
constexpr int kLegacyResults[] = {0, -2, -3, -4, -5, -15, -16, -17, -18};

constinit StaticMutex g_monitor;
Convention g_convention;
// Both buffers stay null until scm_init has run under the legacy convention, and are then kept for
// good.
scm_buffer* g_command_buffer;
scm_buffer* g_boot_buffer;

int result_of(int status) {
    for (const auto& row : kResults) {
        if (row.status == status) return row.result;
    }
    return status;
}

int legacy_result_of(int status) {
    return std::ranges::count(kLegacyResults, status) != 0 ? status : kScmError;
}

// Asks the convention query about itself. Only success with a nonzero first word means ARMv8; a
// refusal of whatever kind counts as legacy.
Convention detect_convention() {
    constexpr std::uint32_t kQuery = secure::kConventionQuery | secure::kFastCall;
    secure::Registers registers{kQuery, 1, kQuery};
    const bool known = kron_smc_call(registers) == secure::kDone && registers[0] != 0;
    return known ? Convention::kArmv8 : Convention::kLegacy;
}

int call_once(std::uint32_t id, scm_desc& desc, std::uint32_t fifth) {
    // Cleared before the call, so after a failure the caller reads zeros and not the words of an
    // earlier call.
    std::ranges::fill(desc.ret, 0);
    // Drops the upper half of a 64-bit argument.
    const auto low = [&](int i) { return static_cast<std::uint32_t>(desc.args[i]); };
    // The last register holds the fourth argument itself or the physical address of the buffer
    // with the rest; `call` decides which.
    secure::Registers registers{id, desc.arginfo, low(0), low(1), low(2), fifth};
    const int status = kron_smc_call(registers);
    if (status >= 0) std::copy_n(registers.begin(), std::size(desc.ret), desc.ret);
    return status;
}

int call_locked(std::uint32_t id, scm_desc& desc, std::uint32_t fifth) {
    // Held for one attempt, not for the whole retry loop, so other threads get their turn during
    // the pauses.
    const Lock lock(g_monitor);
    return call_once(id, desc, fifth);
}

int call_until_free(std::uint32_t id, scm_desc& desc, std::uint32_t fifth) {
    int status = call_locked(id, desc, fifth);
    for (int retry = 0; status == secure::kBusy && retry < kBusyRetries; ++retry) {
        kron_thread_sleep_ticks_exact(kBusyPauseMs * kKronCountsPerMs);
        status = call_locked(id, desc, fifth);
    }
    return status;
}

int call(std::uint32_t id, scm_desc* desc, int (*issue)(std::uint32_t, scm_desc&, std::uint32_t)) {
    // The order of these checks shows in the results: a disabled monitor answers 0 even for a null
    // descriptor, and a legacy one answers kScmNotSupported before the descriptor is looked at.
    if (!scm_enabled) return 0;
    if (!scm_armv8_check()) return kScmNotSupported;
    if (desc == nullptr) return kScmBadArgument;

    const auto from_fourth = std::span(desc->args).subspan(kRegisterArguments - 1);
    // Up to four arguments fit the registers. What a caller put into `args` beyond the fourth is
    // not sent.
    if ((desc->arginfo & kArgumentCountMask) <= kRegisterArguments) {
        return result_of(issue(id, *desc, from_fourth.front()));
    }
    // With six arguments, the first three stay in registers and the fourth to sixth lie at offsets
    // 0, 4 and 8 here, followed by the unused ones. The buffer must live until `issue` returns,
    // since retries pass the same address.
    scm_buffer extra(kExtraBufferSize);
    if (create_scm_buffer(extra) != 0) return kScmNoMemory;
    ByteWriter out(extra.bytes());
    for (const std::uint64_t argument : from_fourth) out.le32(argument);
    return result_of(issue(id, *desc, extra.physical));
}

// On success the caller owns the descriptor; on failure it is deleted and null comes back.
scm_buffer* make_buffer(std::uint32_t size) {
    auto buffer = std::make_unique<scm_buffer>(size);
    return create_scm_buffer(*buffer) == 0 ? buffer.release() : nullptr;
}

// Returns where the response goes.
std::uint32_t write_command(const scm_buffer& buffer, std::uint32_t service, std::uint32_t command,
                            const void* request, std::uint32_t request_length,
                            std::uint32_t response_length) {
    // The request follows the 16-byte header and the response header follows the request. With 2
    // bytes of request and 1 of response, the offset is 18 and the total 18 + 12 + 1 = 31.
    const std::uint32_t response_offset = kCommandHeaderSize + request_length;
    // Removes the previous command, and so also sets its "complete" word back to 0.
    std::ranges::fill(buffer.bytes(), 0);
    ByteWriter out(buffer.bytes());
    out.le32(response_offset + kResponseHeaderSize + response_length);
    out.le32(kCommandHeaderSize);
    out.le32(response_offset);
    out.le32(service << 10 | command);
    if (request != nullptr) out.bytes(request, request_length);
    return response_offset;
}

// Writes the response header on this side and takes the data from the fixed offset 12, so header
// words left by the monitor do not steer the copy. Without a `response` nothing is copied and the
// "complete" word is 0.
void take_response(std::span<std::uint8_t> place, void* response, std::uint32_t length) {
    ByteWriter header(place);
    header.le32(kResponseHeaderSize + length);
    header.le32(kResponseHeaderSize);
    header.le32(response != nullptr);  // complete
    if (response != nullptr) ByteReader(place.subspan(kResponseHeaderSize)).copy(response, length);
}

using Call = int (*)(std::uint32_t id, scm_desc* desc);

std::uint32_t read_register(Call make, std::uint32_t address) {
    scm_desc desc{.arginfo = 1, .args = {address}};
    // A failed read and a register that holds 0 look the same to the caller.
    return make(secure::kReadRegister, &desc) == 0 ? desc.ret[0] : 0;
}

int write_register(Call make, std::uint32_t address, std::uint32_t value) {
    scm_desc desc{.arginfo = 2, .args = {address, value}};
    return make(secure::kWriteRegister, &desc);
}

// False while calls are disabled too; the register functions then take the ARMv8 path, where
// `call` answers 0.
bool is_legacy() { return scm_enabled && !scm_armv8_check(); }

}  // namespace

// May be repeated: a buffer that exists is kept, so a run that failed halfway can be taken up
// again.
int scm_init() {
    if (!is_legacy()) return 0;
    if (g_command_buffer == nullptr) g_command_buffer = make_buffer(kLegacyBufferSize);
    if (g_command_buffer == nullptr) return kScmNoMemory;
    if (g_boot_buffer == nullptr) g_boot_buffer = make_buffer(kBootBufferSize);
    if (g_boot_buffer == nullptr) return kScmNoMemory;
    // Laid out ahead of time, so that tz_boot_command has nothing to allocate or fill and needs no
    // lock.
    write_command(*g_boot_buffer, kBootService, kBootCommandNumber, kBootRequest,
                  sizeof kBootRequest, kBootResponseSize);
    return 0;
}

bool scm_armv8_check() {
    if (!scm_enabled) return false;
    if (g_convention == Convention::kUnknown) g_convention = detect_convention();
    return g_convention == Convention::kArmv8;
}

int scm_call2(std::uint32_t id, scm_desc* desc) { return call(id, desc, call_until_free); }

int scm_call2_atomic(std::uint32_t id, scm_desc* desc) {
    return call(id | secure::kFastCall, desc, call_once);
}

int tz_set_warm_boot_addr(std::uint32_t entry, std::uint32_t flags) {
    constexpr std::uint64_t kAll = ~std::uint64_t{0};
    // Six arguments, so the last three, two masks and `flags`, travel in a buffer even though this
    // is a fast call.
    scm_desc desc{.arginfo = 6, .args = {entry, kAll, kAll, kAll, kAll, flags}};
    return scm_call2_atomic(secure::kWarmBootAddress, &desc);
}

int tz_syscall(std::uint32_t service, std::uint32_t command, const void* request,
               std::uint32_t request_length, void* response, std::uint32_t response_length) {
    if (!scm_enabled) return 0;
    const Lock lock(g_monitor);
    return tz_syscall_unlocked(service, command, request, request_length, response,
                               response_length);
}

int tz_syscall_unlocked(std::uint32_t service, std::uint32_t command, const void* request,
                        std::uint32_t request_length, void* response,
                        std::uint32_t response_length) {
    if (!scm_enabled) return 0;
    if (scm_armv8_check()) return kScmNotLegacy;
    // Added in 64 bits, because two large 32-bit lengths could wrap to a small total and pass the
    // check below.
    const std::uint64_t total =
        std::uint64_t{request_length} + response_length + kCommandHeaderSize + kResponseHeaderSize;
    // The total must stay below 200: 170 + 1 + 28 = 199 passes, 171 + 1 + 28 = 200 does not.
    if (g_command_buffer == nullptr || total >= kLegacyBufferSize) return kScmNoMemory;

    const std::uint32_t response_offset = write_command(*g_command_buffer, service, command,
                                                        request, request_length, response_length);
    // After a failure the caller's `response` is left as it was.
    if (const int status = kron_smc_legacy_buffer(g_command_buffer->physical)) {
        return legacy_result_of(status);
    }
    take_response(g_command_buffer->bytes().subspan(response_offset), response, response_length);
    return 0;
}

std::uint32_t tz_io_read(std::uint32_t address) {
    if (!is_legacy()) return read_register(scm_call2, address);
    // Taken for the legacy path alone; with ARMv8 the lock is taken inside scm_call2, once for
    // each attempt.
    const Lock lock(g_monitor);
    return tz_io_read_atomic(address);
}

std::uint32_t tz_io_read_atomic(std::uint32_t address) {
    if (!is_legacy()) return read_register(scm_call2_atomic, address);
    std::uint32_t value = 0;
    return kron_smc_legacy_register(kLegacyRead, &value, address, 0) == 0 ? value : 0;
}

int tz_io_write(std::uint32_t address, std::uint32_t value) {
    if (!is_legacy()) return write_register(scm_call2, address, value);
    const Lock lock(g_monitor);
    return tz_io_write_atomic(address, value);
}

int tz_io_write_atomic(std::uint32_t address, std::uint32_t value) {
    if (!is_legacy()) return write_register(scm_call2_atomic, address, value);
    return legacy_result_of(kron_smc_legacy_register(kLegacyWrite, nullptr, address, value));
}

int tz_set_dload_mode(std::uint32_t value) {
    const int result = tz_io_write(hw::kDownloadCookie, value);
    if (result != 0) ERR_FATAL("scm", __LINE__, result, 0, 0);
    return result;
}

int tz_boot_command() {
    if (!is_legacy()) {
        scm_desc desc{.arginfo = 2, .args = {kBootRequest[0], kBootRequest[1]}};
        return scm_call2_atomic(secure::kBootCommand, &desc);
    }
    // Null until scm_init has run.
    if (g_boot_buffer == nullptr) return kScmNoMemory;
    return legacy_result_of(kron_smc_legacy_buffer(g_boot_buffer->physical));
}
