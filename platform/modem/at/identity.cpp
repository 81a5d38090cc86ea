// Who the module and its card are.
#include "platform/modem/at/command.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

// Commands that only tell something: by their name alone, or whether they exist.
Result tell(const Command& command, const std::string& value) {
    if (command.operation == kAtTest) return kOk;
    if (command.operation != kAtNameOnly) return kError;
    command.terminal.say(value);
    return kOk;
}

Result card_fault() { return state().sim == Sim::kAbsent ? cme(kNoSim) : cme(kPinRequired); }

}  // namespace

Result manufacturer(const Command& command) { return tell(command, state().manufacturer); }
Result model(const Command& command) { return tell(command, state().model); }
Result revision(const Command& command) { return tell(command, state().firmware); }
Result serial_number(const Command& command) { return tell(command, state().imei); }

Result subscriber(const Command& command) {
    if (command.operation == kAtNameOnly && state().sim != Sim::kReady) return card_fault();
    return tell(command, state().imsi);
}

Result own_number(const Command& command) {
    if (command.operation == kAtNameOnly && state().sim != Sim::kReady) return card_fault();
    if (state().msisdn.empty()) return kOk;
    return tell(command, "+CNUM: ,\"" + state().msisdn + "\",129");
}

Result information(const Command& command) {
    if (command.operation != kAtNameOnly) return kError;
    command.terminal.say(state().manufacturer);
    command.terminal.say(state().model);
    command.terminal.say(state().firmware);
    return kOk;
}

Result pin(const Command& command) {
    constexpr char kPin[] = "1234";
    if (command.operation == kAtTest) return kOk;
    if (state().sim == Sim::kAbsent) return cme(kNoSim);
    if (command.operation == kAtRead) {
        command.say("+CPIN: %s", state().sim == Sim::kReady ? "READY" : "SIM PIN");
        return kOk;
    }
    if (command.operation != kAtSet || !command.has(0)) return kError;
    if (state().sim == Sim::kReady) return cme(kNotAllowed);
    if (command.text(0) != kPin) return cme(kWrongPassword);
    state().sim = Sim::kReady;
    announce(Change::kSim);
    announce(Change::kNetwork);
    return kOk;
}

}  // namespace modem
