// Short messages, as 3GPP TS 27.005 tells.
#include <algorithm>

#include "platform/modem/at/command.h"
#include "platform/modem/services/at_settings.h"
#include "platform/modem/services/messages.h"
#include "platform/modem/services/state.h"
#include "platform/modem/sms/pdu.h"

namespace modem {
namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::uint32_t kAll = 4;

// In the order of +CMGL's numbers.
constexpr struct {
    wms_tag tag;
    std::string_view text;
} kStates[] = {
    {kWmsNotRead, "REC UNREAD"},
    {kWmsRead, "REC READ"},
    {kWmsNotSent, "STO UNSENT"},
    {kWmsSent, "STO SENT"},
};

std::uint32_t state_number(std::uint8_t tag) {
    const auto row = std::ranges::find(kStates, tag, [](const auto& each) { return each.tag; });
    return static_cast<std::uint32_t>(row - kStates);
}

Result message_kept(bool is_kept) { return is_kept ? kOk : cms(kMessageMemoryFailure); }

bool as_text() { return at_setting("+CMGF") == 1; }

// ---- Storages. The three preferred ones: to read from, to write to, for what arrives.

constexpr std::string_view kStorages[] = {"SM", "ME"};  // by number
constexpr std::string_view kPreferred[] = {"+CPMS read", "+CPMS write"};

std::uint32_t storage(unsigned which) {
    if (which == 2) return arrival_storage() == kWmsSim ? kWmsSim : kWmsNonVolatile;
    // Kept so that nothing set means the non-volatile one.
    return at_setting(kPreferred[which]) == 1 ? kWmsSim : kWmsNonVolatile;
}

MessageStore& store(unsigned which) { return *message_store(storage(which)); }

// A PDU as a host types it; `length` counts what is behind the service-centre address.
std::optional<Bytes> read_pdu(std::string_view digits, std::uint32_t length) {
    Bytes bytes;
    while (digits.ends_with('\r') || digits.ends_with('\n')) digits.remove_suffix(1);
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2) {
        unsigned byte;
        const std::string pair(digits.substr(i, 2));
        if (pair.find_first_not_of("0123456789ABCDEFabcdef") != std::string::npos ||
            std::sscanf(pair.c_str(), "%2x", &byte) != 1) {
            return std::nullopt;
        }
        bytes.push_back(static_cast<std::uint8_t>(byte));
    }
    const auto from = read_centre(bytes);
    const bool fits = digits.size() % 2 == 0 && from && bytes.size() <= 255 &&
                      bytes.size() - from->size == length;
    return fits ? std::optional(bytes) : std::nullopt;
}

std::string quoted_number(const std::string& number) { return "\"" + number + "\""; }

// The head of a listed or read message, and what stands below it.
void show(const Command& command, const std::string& before, const StoredMessage& message) {
    const auto from = read_centre(message.data);
    const std::size_t skip = from ? from->size : 0;
    const auto tpdu = std::span(message.data).subspan(skip);
    const std::uint32_t number = state_number(message.tag);
    if (!as_text()) {
        command.terminal.say(before + std::to_string(number) + ",," + std::to_string(tpdu.size()));
        command.terminal.say(hexadecimal(message.data));
        return;
    }
    const ShortMessage content = read_message(tpdu).value_or(ShortMessage{});
    std::string head = before + quoted_number(std::string(kStates[number].text)) + "," +
                       quoted_number(content.number) + ",";
    if (!content.time.empty()) head += "," + quoted_number(content.time);
    command.terminal.say(head);
    command.terminal.say(content.text);
}

// Whoever has seen a message has read it.
void mark_read(MessageStore& from, std::uint32_t index, const StoredMessage& message) {
    if (message.tag == kWmsNotRead) from.set_tag(index, kWmsRead);
}

// The number of a state, which a host gives in the mode's own way.
std::optional<std::uint32_t> read_state(const Command& command, std::size_t i,
                                        std::uint32_t otherwise) {
    if (!as_text()) return command.number(i, 0, kAll, otherwise);
    if (!command.has(i)) return otherwise;
    const std::string text = command.text(i);
    if (text == "ALL") return kAll;
    const auto row = std::ranges::find(kStates, text, [](const auto& each) { return each.text; });
    if (row == std::end(kStates)) return std::nullopt;
    return static_cast<std::uint32_t>(row - kStates);
}

// Asks for a message and gives it, with the service-centre address, to `use`.
Result take_message(const Command& command,
                    Result (*use)(Terminal&, const Bytes&, std::uint8_t tag)) {
    constexpr std::uint32_t kMostTpdu = 164;
    const auto state = read_state(command, as_text() ? 2 : 1, state_number(kWmsNotSent));
    if (command.operation != kAtSet || !state || *state == kAll) return kError;
    const std::uint8_t tag = kStates[*state].tag;
    if (as_text()) {
        constexpr std::uint32_t kInternational = 145;
        std::string number = command.text(0);
        if (command.number(1, 0, 255) == kInternational && !number.starts_with('+')) {
            number.insert(0, "+");
        }
        if (!submit_text(number, "")) return cms(kInvalidText);
        command.terminal.prompt([=](Terminal& terminal, const std::string& text) {
            const auto tpdu = submit_text(number, text);
            if (!tpdu) return cms(kInvalidText);
            Bytes message = centre_field(message_centre());
            message.insert(message.end(), tpdu->begin(), tpdu->end());
            return use(terminal, message, tag);
        });
    } else {
        const auto length = command.number(0, 1, kMostTpdu);
        if (!length) return cms(kInvalidPdu);
        command.terminal.prompt([=](Terminal& terminal, const std::string& text) {
            const auto message = read_pdu(text, *length);
            return message ? use(terminal, *message, tag) : cms(kInvalidPdu);
        });
    }
    return kLater;
}

}  // namespace

Result message_format(const Command& command) {
    if (command.operation == kAtTest) {
        command.say("+CMGF: (0,1)");
    } else if (command.operation == kAtRead) {
        command.say("+CMGF: %d", as_text());
    } else {
        const auto format = command.number(0, 0, 1, 0);
        if (command.operation != kAtSet || !format) return kError;
        return message_kept(set_at_setting("+CMGF", *format));
    }
    return kOk;
}

Result centre_address(const Command& command) {
    constexpr std::uint32_t kInternational = 145;
    if (command.operation == kAtTest) return kOk;
    if (command.operation == kAtRead) {
        const std::string number = message_centre();
        command.say("+CSCA: \"%s\",%d", number.c_str(), number.starts_with('+') ? 145 : 129);
        return kOk;
    }
    if (command.operation != kAtSet) return kError;
    std::string number = command.text(0);
    const auto type = command.number(1, 0, 255, 0);
    if (type == kInternational && !number.starts_with('+')) number.insert(0, "+");
    if (!type || centre_field(number).size() == 1) return cms(kInvalidText);
    return message_kept(set_message_centre(number));
}

// Stored messages can be announced with +CMTI; other routes are not supported. The last three
// values are only kept: no cell broadcasts or status reports come.
Result new_message_indications(const Command& command) {
    constexpr std::uint32_t kMost[] = {2, 1, 3, 2, 1};
    constexpr std::string_view kNames[] = {"+CNMI mode", "+CNMI", "+CNMI broadcasts",
                                           "+CNMI reports", "+CNMI buffer"};
    if (command.operation == kAtTest) {
        command.say("+CNMI: (0-2),(0,1),(0-3),(0-2),(0,1)");
    } else if (command.operation == kAtRead) {
        std::string line = "+CNMI: ";
        for (const std::string_view name : kNames) line += std::to_string(at_setting(name)) + ",";
        line.pop_back();
        command.terminal.say(line);
    } else {
        if (command.operation != kAtSet || command.parameters.size() > std::size(kMost)) {
            return kError;
        }
        for (std::size_t i = 0; i < std::size(kMost); ++i) {
            if (!command.number(i, 0, kMost[i], 0)) return cms(kMessageNotSupported);
        }
        AtSettings changes;
        for (std::size_t i = 0; i < std::size(kNames); ++i) {
            if (command.has(i)) changes.emplace_back(kNames[i], *command.number(i, 0, kMost[i]));
        }
        return message_kept(set_at_settings(changes));
    }
    return kOk;
}

Result preferred_storage(const Command& command) {
    constexpr unsigned kCount = 3;
    if (command.operation == kAtTest) {
        command.say(R"(+CPMS: ("SM","ME"),("SM","ME"),("SM","ME"))");
        return kOk;
    }
    const bool read = command.operation == kAtRead;
    if (!read) {
        if (command.operation != kAtSet || !command.has(0) || command.parameters.size() > kCount) {
            return kError;
        }
        for (unsigned i = 0; i < command.parameters.size(); ++i) {
            if (command.has(i) && std::ranges::count(kStorages, command.text(i)) == 0) {
                return cms(kMessageNotSupported);
            }
        }
        for (unsigned i = 0; i < command.parameters.size(); ++i) {
            if (!command.has(i)) continue;
            const bool sim = command.text(i) == kStorages[kWmsSim];
            const bool is_kept = i == 2 ? set_arrival_storage(sim ? kWmsSim : kWmsNonVolatile)
                                        : set_at_setting(kPreferred[i], sim);
            if (!is_kept) return cms(kMessageMemoryFailure);
        }
    }
    std::string line = "+CPMS: ";
    for (unsigned i = 0; i < kCount; ++i) {
        if (i != 0) line += ",";
        if (read) line += quoted_number(std::string(kStorages[storage(i)])) + ",";
        line += std::to_string(kMessagePlaces - store(i).free_places()) + "," +
                std::to_string(kMessagePlaces);
    }
    command.terminal.say(line);
    return kOk;
}

Result list_messages(const Command& command) {
    if (command.operation == kAtTest) {
        command.say(as_text() ? R"(+CMGL: ("REC UNREAD","REC READ","STO UNSENT","STO SENT","ALL"))"
                              : "+CMGL: (0-4)");
        return kOk;
    }
    const auto wanted = read_state(command, 0, state_number(kWmsNotRead));
    if (command.operation == kAtRead || !wanted) return kError;
    for (std::uint32_t index = 0; index < kMessagePlaces; ++index) {
        const StoredMessage* message = store(0).find(index);
        if (message == nullptr) continue;
        if (*wanted != kAll && state_number(message->tag) != *wanted) continue;
        show(command, "+CMGL: " + std::to_string(index) + ",", *message);
        mark_read(store(0), index, *message);
    }
    return kOk;
}

Result read_stored(const Command& command) {
    if (command.operation == kAtTest) return kOk;
    if (command.operation != kAtSet) return kError;
    const auto index = command.number(0, 0, kMessagePlaces - 1);
    const StoredMessage* message = index ? store(0).find(*index) : nullptr;
    if (message == nullptr) return cms(kInvalidMessageIndex);
    show(command, "+CMGR: ", *message);
    mark_read(store(0), *index, *message);
    return kOk;
}

Result delete_messages(const Command& command) {
    if (command.operation == kAtTest) {
        std::string used;
        for (std::uint32_t index = 0; index < kMessagePlaces; ++index) {
            if (store(0).find(index) == nullptr) continue;
            used += (used.empty() ? "" : ",") + std::to_string(index);
        }
        command.say("+CMGD: (%s),(0-4)", used.c_str());
        return kOk;
    }
    const auto index = command.number(0, 0, kMessagePlaces - 1);
    const auto which = command.number(1, 0, kAll, 0);
    if (command.operation != kAtSet || !which) return kError;
    if (*which == 0) {
        if (!index || store(0).find(*index) == nullptr) return cms(kInvalidMessageIndex);
        return message_kept(store(0).remove(*index));
    }
    // Each number adds a kind to those before it.
    constexpr std::uint8_t kTags[] = {kWmsRead, kWmsSent, kWmsNotSent, kWmsNotRead};
    for (std::uint32_t i = 0; i < *which; ++i) {
        if (!store(0).remove_all(kTags[i])) return cms(kMessageMemoryFailure);
    }
    return kOk;
}

Result write_stored(const Command& command) {
    if (command.operation == kAtTest) return kOk;
    return take_message(command, [](Terminal& terminal, const Bytes& message, std::uint8_t tag) {
        const auto index = store(1).write({tag, kWmsFormat3gpp, message});
        if (!index) return cms(kMemoryFull);
        terminal.say("+CMGW: " + std::to_string(*index));
        return kOk;
    });
}

Result send_short_message(const Command& command) {
    if (command.operation == kAtTest) return kOk;
    return take_message(command, [](Terminal& terminal, const Bytes& message, std::uint8_t) {
        const auto reference = send_message(message);
        if (!reference) return cms(kNoNetworkForMessages);
        terminal.say("+CMGS: " + std::to_string(*reference));
        return kOk;
    });
}

}  // namespace modem
