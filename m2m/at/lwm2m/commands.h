// Inside the group: what its commands share.
#pragma once

#include "m2m/at/lwm2m/link.h"
#include "m2m/at/task/command.h"

namespace at_lwm2m {

using at_task::kNotAllowed, at_task::kNotSupported, at_task::kOk;
using Outcome = at_task::Answer;
constexpr Outcome ok_if(bool success) { return success ? kOk : kNotAllowed; }

struct Command : at_task::Command {
    Link& link;

    // In place. Null: a quote or an escape is not whole.
    char* unquoted(unsigned index) const;
    Outcome unserved() const;  // a form that the command does not have
};

void serve_modem_commands();

}  // namespace at_lwm2m

at_lwm2m::Outcome atlwm2mENACallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mACKCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mSTATCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mSTSCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mMONCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mNEWINSTCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mREADCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mWRITECallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mEXECCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mSETCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mGETCallback(const at_lwm2m::Command& command);
