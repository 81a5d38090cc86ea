// A service of the modem, as scripts and the other services know it. One file each:
//
//     class Dms : public NamedService {
//       public:
//         Dms() : NamedService("dms", kDmsService) {
//             on(kDmsSetOperatingMode, [](const dms_set_operating_mode_req& in) { ... });
//             step("psm", [this](Words& words) -> Action { ... });
//             setting("imei", &State::imei);
//         }
//
//       private:
//         void changed(Change change) override { ... }
//     };
//
//     NamedService& dms_service() {
//         static Dms& service = *new Dms;  // never destroyed: others use it to the end
//         return service;
//     }
//
// and one line in `list.h`, which makes it part of the modem. How requests are answered and
// indications sent stands in `platform/modem/node/service.h`. What other parts of the modem ask of
// a service has a header of its own (`sms.h`, `calls.h` ...).
#pragma once

#include <functional>
#include <limits>
#include <optional>
#include <string_view>
#include <type_traits>

#include "platform/modem/node/service.h"
#include "platform/modem/script/script.h"
#include "platform/modem/services/state.h"

namespace modem {

// Something in `state.h` has changed.
enum class Change {
    kMode,     // the operating mode
    kNetwork,  // registration, cell, technology or the packet domain
    kSignal,   // its strength
    kSim,      // the card
};

class NamedService : public Service {
  public:
    NamedService(const char* name, pcx_service_object object, std::uint32_t instance = 0)
        : Service(object, instance), name_(name) {}

    std::string_view name() const { return name_; }

    virtual void changed(Change) {}

  protected:
    // A step of scripts, and the name in `set NAME VALUE`. `read` runs when a script is loaded and
    // gives what the step does.
    void step(std::string_view name, ReadStep read) { add_step(name, std::move(read)); }
    void setting(std::string_view name, ReadStep read) { add_setting(name, std::move(read)); }
    // One text or number of `state()`; `change` is announced.
    template <class Value>
    void setting(std::string_view name, Value State::*member, std::optional<Change> change = {});
    void digits_setting(std::string_view name, std::string State::*member, std::size_t least,
                        std::size_t most, std::optional<Change> change = {});

  private:
    const std::string_view name_;
};

// Tells every service, then the listeners. What it causes leaves after the response to the request
// that caused it.
void announce(Change change);
void listen(std::function<void(Change)> listener);

// Makes every service of `list.h` and makes it known to the firmware.
void services_start();

// Copies as much as fits into a text of a message's structure.
template <std::size_t Size>
void put_text(char (&to)[Size], std::string_view text) {
    to[text.copy(to, Size - 1)] = '\0';
}

template <class Value>
void NamedService::setting(std::string_view name, Value State::*member,
                           std::optional<Change> change) {
    setting(name, [=](Words& words) -> Action {
        Value value;
        if constexpr (std::is_integral_v<Value>) {
            using Limits = std::numeric_limits<Value>;
            value = static_cast<Value>(words.number(Limits::min(), Limits::max()));
        } else {
            value = words.rest();
        }
        return [=] {
            state().*member = value;
            if (change) announce(*change);
        };
    });
}

}  // namespace modem
