#include "platform/modem/services/service.h"

#include <algorithm>

#include "platform/log/log.h"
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

using Elements = std::span<const std::uint8_t>;

void log_elements(std::string_view service, const char* verb, std::uint16_t message,
                  Elements elements) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string hex;
    for (const std::uint8_t byte : elements) hex += {kDigits[byte >> 4], kDigits[byte & 15]};
    log_line("modem: %s %s 0x%02x: %s", service.data(), verb, message, hex.c_str());
}

void request(const FirmwareService& service, std::uint16_t message, Elements elements) {
    const std::string_view name = service.name;
    service.caller->indicated = [=](std::uint16_t indication, Elements told) {
        log_elements(name, "indicates", indication, told);
    };
    service.caller->request_raw(message, elements, [=](const Elements* answer) {
        if (answer != nullptr) return log_elements(name, "answers", message, *answer);
        log_line("modem: %s does not answer 0x%02x", name.data(), message);
    });
}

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
        return [=, to = &service] { request(*to, message, elements); };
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
