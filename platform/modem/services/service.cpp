#include "platform/modem/services/service.h"

#include <algorithm>

#include "platform/modem/idl/at_parser.h"
#include "platform/modem/idl/fs.h"
#include "platform/modem/idl/rtc.h"
#include "platform/modem/node/caller.h"

#define MODEM_SERVICE(name) NamedService& name##_service();
namespace modem {
#include "platform/modem/services/list.h"
}  // namespace modem
#undef MODEM_SERVICE

namespace modem {
namespace {

std::vector<NamedService*>& services() {
    static std::vector<NamedService*> all;
    return all;
}

std::vector<std::function<void(Change)>>& listeners() {
    static std::vector<std::function<void(Change)>> all;
    return all;
}

NamedService* read_service(Words& words) {
    const std::string_view name = words.word();
    const auto found = std::ranges::find(services(), name, &NamedService::name);
    return found == services().end() ? nullptr : *found;
}

std::uint16_t read_message(Words& words) {
    return static_cast<std::uint16_t>(words.number(0, 0xFFFF));
}

Action read_up(Words& words) {
    NamedService* service = read_service(words);
    if (service == nullptr) return nullptr;
    return [service] { service->up(); };
}

Action read_down(Words& words) {
    NamedService* service = read_service(words);
    if (service == nullptr) return nullptr;
    return [service] { service->down(); };
}

// What happens to the next answer.
template <Mishap::Kind Kind>
Action read_mishap(Words& words) {
    NamedService* service = read_service(words);
    const std::uint16_t message = read_message(words);
    Mishap mishap{Kind};
    if (Kind != Mishap::kLost)
        mishap.value = static_cast<std::uint32_t>(words.number(1, 86'400'000));
    if (service == nullptr) return nullptr;
    return [=] { service->next_answer(message, mishap); };
}

Action read_send(Words& words) {
    NamedService* service = read_service(words);
    const std::uint16_t message = read_message(words);
    const Bytes elements = words.at_end() ? Bytes{} : words.hex();
    if (service == nullptr) return nullptr;
    return [=] { service->indicate_raw(message, elements); };
}

// The services that the firmware offers.
struct FirmwareService {
    const char* name;
    pcx_service_object object;
    std::unique_ptr<Caller> caller = std::make_unique<Caller>(object);
};

Action read_request(Words& words) {
    static FirmwareService offered[] = {
        {"at_parser", kAtParserService},
        {"rtc", kRtcService},
        {"fs", kFsService},
    };
    const std::string_view name = words.word();
    const std::uint16_t message = read_message(words);
    const Bytes elements = words.at_end() ? Bytes{} : words.hex();
    for (FirmwareService& service : offered) {
        if (service.name != name) continue;
        return [=, caller = service.caller.get()] {
            caller->request_raw(message, elements, [](const std::span<const std::uint8_t>*) {});
        };
    }
    return nullptr;
}

}  // namespace

void NamedService::digits_setting(std::string_view name, std::string State::*member,
                                  std::size_t least, std::size_t most,
                                  std::optional<Change> change) {
    setting(name, [=](Words& words) -> Action {
        const std::string digits(words.word());
        const bool only_digits = digits.find_first_not_of("0123456789") == std::string::npos;
        if (!only_digits || digits.size() < least || digits.size() > most) return nullptr;
        return [=] {
            state().*member = digits;
            if (change) announce(*change);
        };
    });
}

void announce(Change change) {
    for (NamedService* service : services()) service->changed(change);
    for (const auto& listener : listeners()) listener(change);
}

void listen(std::function<void(Change)> listener) { listeners().push_back(std::move(listener)); }

void services_start() {
#define MODEM_SERVICE(name) services().push_back(&name##_service());
#include "platform/modem/services/list.h"
#undef MODEM_SERVICE
    add_step("up", read_up);
    add_step("down", read_down);
    add_step("lose", read_mishap<Mishap::kLost>);
    add_step("fail", read_mishap<Mishap::kRefused>);
    add_step("late", read_mishap<Mishap::kLate>);
    add_step("send", read_send);
    add_step("request", read_request);
    for (NamedService* service : services()) service->up();
}

}  // namespace modem
