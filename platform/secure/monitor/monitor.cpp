#include "platform/secure/monitor/monitor.h"

#include <algorithm>
#include <map>
#include <utility>

#include "platform/bytes/bytes.h"
#include "platform/hw/clock.h"
#include "platform/hw/pages.h"
#include "platform/hw/registers.h"
#include "platform/kernel/kernel.h"
#include "platform/secure/monitor/process.h"

namespace secure {
namespace {

constexpr std::uint32_t kArgumentCountMask = 15;
constexpr std::uint32_t kRegisterArguments = 4;
constexpr std::uint32_t kLegacyHeaderSize = 16;

// In the registers of an interrupted call, with the call's number behind it.
constexpr std::uint32_t kResume = 0x32FFFFFF;

// Memory of the firmware, for as long as the region lives in which it was found.
struct Range {
    std::uint32_t address = 0;
    std::uint32_t size = 0;
    std::uint32_t region = 0;

    static Range find(std::uint32_t address, std::uint32_t size) {
        return {address, size, hw::pages_identity(address, size)};
    }
    bool lives() const { return region != 0 && hw::pages_identity(address, size) == region; }
    std::span<std::uint8_t> bytes() const {
        return {reinterpret_cast<std::uint8_t*>(address), size};
    }
    bool takes(const Output& output) const {
        const std::uint32_t offset = output.address - address;
        return offset <= size && output.bytes.size() <= size - offset && lives();
    }
};

enum Use { kNoMemory, kIn, kOut, kInOut, kRegistered };

// The calls that go to the world, and which of their arguments name memory.
struct Shape {
    std::uint32_t id;
    Use use = kNoMemory;
    std::uint8_t address = 0, size = 0;
};
constexpr Shape kShapes[] = {
    {kInvoke, kInOut, 0, 1},
    {kRandomBytes, kOut, 0, 1},
    {kFeatureVersion},
    {kLoadApplication, kIn, 2, 1},
    {kUnloadApplication},
    {kFindApplication, kIn, 0, 1},
    {kApplicationRegion},
    {kRegisterLog, kRegistered, 0, 1},
    {kLoadLibrary, kIn, 2, 1},
    {kUnloadLibrary},
    {kRegisterListener, kRegistered, 1, 2},
    {kRegisterListenerOld, kRegistered, 1, 2},
    {kDeregisterListener},
    {kListenerAnswer},
    {kListenerAnswerListed},
    {kContinue},
    {kContinueOld},
    {kModuleMetadata, kIn, 0, 1},
    {kModuleRange, kIn, 0, 1},
    {kModuleVerify},
    {kModuleDone},
};

// The call that the world works on.
struct Outstanding {
    std::uint32_t number;
    std::uint32_t id;
    std::uint32_t first_argument;
    Range output;
};

struct Monitor {
    std::function<std::optional<Scripted>(const Call&)> script;
    std::uint32_t calls = 0;
    std::optional<Outstanding> outstanding;
    Range log;
    std::map<std::uint32_t, Range> listeners;
    std::vector<Range> waiting;  // invocations that end in the answer to a later call
};

Monitor& monitor() {
    static auto& the = *new Monitor;
    return the;
}

std::optional<Call> read_call(const Registers& registers) {
    Call call{.id = registers[0], .arginfo = registers[1]};
    std::copy(registers.begin() + 2, registers.end(), call.args.begin());
    const std::uint32_t count = call.arginfo & kArgumentCountMask;
    if (count <= kRegisterArguments) return call;

    const std::uint32_t first = kRegisterArguments - 1;
    const Range more = Range::find(call.args[first], (count - first) * sizeof(std::uint32_t));
    if (count > kMostCallArguments || !more.lives()) return std::nullopt;
    ByteReader in(more.bytes());
    for (std::uint32_t i = first; i < count; ++i) call.args[i] = in.le32();
    return call;
}

std::optional<Scripted> ask_script(const Call& call) {
    return monitor().script ? monitor().script(call) : std::nullopt;
}

// This board never takes the processor's supply away, so nothing starts at the warm-boot address.
std::optional<Scripted> answer_here(const Call& call) {
    switch (call.id & ~kFastCall) {
        case kConventionQuery:
            return Scripted{kDone, {1}};
        case kReadRegister:
            return Scripted{kDone, {hw::read32(call.args[0])}};
        case kWriteRegister:
            hw::write32(call.args[0], call.args[1]);
            return Scripted{kDone};
        case kWarmBootAddress:
        case kBootCommand:
            return Scripted{kDone};
        default:
            return std::nullopt;
    }
}

void write_output(const Output& output, const Range& of_call) {
    Monitor& m = monitor();
    const auto takes = [&](const Range& range) { return range.takes(output); };
    const bool allowed =
        takes(of_call) || takes(m.log) || std::erase_if(m.waiting, takes) != 0 ||
        std::ranges::any_of(m.listeners, [&](const auto& entry) { return takes(entry.second); });
    if (allowed) std::ranges::copy(output.bytes, reinterpret_cast<std::uint8_t*>(output.address));
}

void note_success(const Outstanding& call, std::uint32_t outcome) {
    Monitor& m = monitor();
    if (call.id == kInvoke && (outcome == kNeedsListener || outcome == kBlocked)) {
        std::erase_if(m.waiting, [](const Range& range) { return !range.lives(); });
        m.waiting.push_back(call.output);
    }
    if (outcome != kSuccess) return;
    if (call.id == kRegisterLog) m.log = call.output;
    if (call.id == kDeregisterListener) m.listeners.erase(call.first_argument);
    if (call.id == kRegisterListener || call.id == kRegisterListenerOld) {
        m.listeners[call.first_argument] = call.output;
    }
}

// With the virtual clock no time passes while the world works.
bool may_sleep() {
    return hw::clock_mode() == hw::ClockMode::kHost && kernel::system_state() == 0 &&
           kernel::interrupts_posture() == kernel::Posture::kOpen;
}

// Takes the answer to the outstanding call, if it has come.
std::int32_t collect(Results* results) {
    Answer answer;
    const process::Wait wait = process::receive(&answer, may_sleep());
    if (wait == process::Wait::kNotYet) return kInterrupted;
    const Outstanding call = *std::exchange(monitor().outstanding, std::nullopt);
    if (wait == process::Wait::kGone) return kFailed;

    for (const Output& output : answer.outputs) write_output(output, call.output);
    if (answer.status == kDone) note_success(call, answer.results[0]);
    *results = answer.results;
    return answer.status <= 0 ? answer.status : kFailed;
}

std::int32_t resume(Registers& registers) {
    const auto& outstanding = monitor().outstanding;
    if (!outstanding || outstanding->number != registers[1]) return kFailed;
    Results results{};
    const std::int32_t status = collect(&results);
    if (status != kInterrupted) std::ranges::copy(results, registers.begin());
    return status;
}

// An answer of a listener brings the listener's buffer along.
Range input_of(const Shape& shape, const Call& call, const Range& named) {
    if (shape.use == kIn || shape.use == kInOut) return named;
    if (shape.id != kListenerAnswer && shape.id != kListenerAnswerListed) return {};
    const auto found = monitor().listeners.find(call.args[0]);
    return found != monitor().listeners.end() && found->second.lives() ? found->second : Range{};
}

std::int32_t ask_world(const Shape& shape, const Call& call, Registers& registers) {
    Range named;
    if (shape.use != kNoMemory) {
        named = Range::find(call.args[shape.address], call.args[shape.size]);
        if (named.region == 0) return kBadArgument;
    }
    if (shape.id == kInvoke && !Range::find(call.args[2], call.args[3]).lives())
        return kBadArgument;

    Request request{
        .id = shape.id, .counter = hw::clock_now(), .input = input_of(shape, call, named).bytes()};
    std::copy_n(call.args.begin(), request.args.size(), request.args.begin());
    if (!process::send(request)) return kFailed;

    Monitor& m = monitor();
    m.outstanding = {++m.calls, shape.id, call.args[0], shape.use == kIn ? Range{} : named};
    registers = {kResume, m.calls};
    return resume(registers);
}

}  // namespace

std::int32_t monitor_call(Registers& registers) {
    if (registers[0] == kResume) return resume(registers);

    const std::optional<Call> call = read_call(registers);
    if (!call) return kBadArgument;
    std::optional<Scripted> answer = ask_script(*call);
    if (!answer) answer = answer_here(*call);
    if (answer) {
        if (answer->status != kInterrupted) std::ranges::copy(answer->results, registers.begin());
        return answer->status;
    }

    const auto* shape = std::ranges::find(kShapes, call->id & ~kFastCall, &Shape::id);
    if (shape == std::end(kShapes)) return kFailed;
    if (auto& abandoned = monitor().outstanding) {
        if ((call->id & kFastCall) != 0) return kBusy;
        abandoned->output = {};
        Results dropped;
        if (collect(&dropped) == kInterrupted) return kInterrupted;
    }
    return ask_world(*shape, *call, registers);
}

std::int32_t legacy_buffer_call(std::uint32_t address) {
    const Range header = Range::find(address, kLegacyHeaderSize);
    if (!header.lives()) return kBadArgument;
    ByteReader in(header.bytes());
    const Range whole = Range::find(address, in.le32());
    in.skip(2 * sizeof(std::uint32_t));  // where request and response begin
    if (!whole.lives()) return kBadArgument;
    const auto answer =
        ask_script({.kind = Call::kLegacyBuffer, .id = in.le32(), .buffer = whole.bytes()});
    return answer ? answer->status : kFailed;
}

std::int32_t legacy_register_call(std::uint32_t id, std::uint32_t* out, std::uint32_t first,
                                  std::uint32_t second) {
    const auto answer = ask_script({.kind = Call::kLegacyRegister, .id = id, .args{first, second}});
    if (!answer) return kFailed;
    if (out != nullptr) *out = answer->results[0];
    return answer->status;
}

void script_monitor(std::function<std::optional<Scripted>(const Call&)> script) {
    monitor().script = std::move(script);
}

}  // namespace secure
