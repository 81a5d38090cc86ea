// The radio, the network and the clock.
#include <algorithm>
#include <map>
#include <utility>

#include "platform/modem/at/command.h"
#include "platform/modem/services/at_settings.h"
#include "platform/modem/services/clock.h"
#include "platform/modem/services/m2m.h"
#include "platform/modem/services/mode.h"
#include "platform/modem/services/selection.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

// The standard's number for "not known" in both fields of +CSQ. It lies outside the real ranges,
// so it can't be taken for a measurement.
constexpr std::uint32_t kUnknownSignal = 99;

// Numbered as the standard does for +COPS and +CREG, so the values have gaps. Whatever is not
// listed counts as LTE, 7.
unsigned access_technology() {
    switch (state().technology) {
        case Technology::kGsm:
            return 0;
        case Technology::kWcdma:
            return 2;
        case Technology::kLteNb1:
            return 9;
        default:
            return 7;
    }
}

// As +CREG and its sisters number it.
unsigned registration_status(std::string_view name) {
    // The position gives the number that is sent, so the order must stay. kUnknown is not
    // returned, but it keeps kRoaming at 5.
    enum Status { kNotSearching, kHome, kSearching, kDenied, kUnknown, kRoaming };
    if (!state().radio || !state().searching) return kNotSearching;
    if (name == "+CEREG" && !is_lte()) return kNotSearching;
    // +CREG tells of the network as a whole, its sisters of the packet service. A module that is
    // registered but detached thus answers 1 or 5 to +CREG and 0 to +CGREG. Without any service
    // this step is passed, and the sisters also tell of searching or denial.
    if (name != "+CREG" && has_service() && !has_packet_service()) return kNotSearching;
    switch (registration()) {
        case Registration::kHome:
            return kHome;
        case Registration::kRoaming:
            return kRoaming;
        case Registration::kDenied:
            return kDenied;
        default:
            return kSearching;
    }
}

// What follows the name in an unsolicited report, and the setting in an answer to a read.
// network_changed() compares these texts, so whatever is added here also decides when a report
// goes out.
std::string registration_text(std::string_view name) {
    const unsigned status = registration_status(name);
    std::string text = std::to_string(status);
    // The cell is told only at setting 2. The status can be 0 despite service, for +CEREG outside
    // LTE or +CGREG when detached, and then no cell belongs to it.
    if (at_setting(name) != 2 || !has_service() || status == 0) return text;
    char cell[64];
    // Area 0x1A2B and cell 0x12345 on NB1, registered at home, give 1,"1A2B","0012345",9.
    std::snprintf(cell, sizeof cell, ",\"%04X\",\"%07X\",%u", state().area,
                  static_cast<unsigned>(state().cell), access_technology());
    return text + cell;
}

// Formats 0 and 1 give the same name; 2 joins the country and network codes, as "262" and "01" to
// "26201".
std::string operator_name(std::uint32_t format) {
    constexpr std::uint32_t kNumeric = 2;
    return format == kNumeric ? state().mcc + state().mnc : state().network;
}

// Only mode 3 keeps the format. In the other modes it just tells how to read the operator's name
// in this one command.
Result select_operator(const Command& command) {
    enum Mode { kAutomatic, kManual, kDeregister, kFormatOnly, kManualFirst };
    const auto mode = command.number(0, kAutomatic, kManualFirst);
    const auto format = command.number(1, 0, 2, at_setting("+COPS format"));
    if (!mode || !format) return kError;
    if (mode == kFormatOnly) return ok_if_kept(set_at_setting("+COPS format", *format));
    if (mode == kManual || mode == kManualFirst) {
        // The name must equal the one network that is heard, in the format given. If it does not,
        // mode 1 fails before anything has changed, while mode 4 goes on as if the choice were
        // automatic.
        const bool found = hears_network() && command.text(2) == operator_name(*format);
        if (!found && mode == kManual) return cme(kNoNetwork);
    }
    const bool search = mode != kDeregister;
    // Kept before the search begins, so a failure leaves the registration as it was. Mode 4 is
    // kept as 1. Mode 2 is not kept: a read learns of it from `searching`.
    if (search && !set_at_setting("+COPS", mode == kAutomatic ? 0 : 1)) return cme(kMemoryFailure);
    // Listeners hear only of a real change; repeating the same mode announces nothing.
    if (state().searching != search) {
        state().searching = search;
        announce(Change::kNetwork);
    }
    return kOk;
}

// "yy/MM/dd,hh:mm:ss", and the zone in quarter hours.
std::string clock_text() {
    using namespace std::chrono;
    const int zone = module_zone();
    // The module's time is UTC, and the zone is added to show local time. Zone 8 is 120 minutes,
    // so 10:00 UTC is shown as 12:00:00+08.
    const auto local = module_time() + minutes(15 * zone);
    // Rounded down to midnight of the local day, after the zone was added, so that the date
    // changes at local midnight.
    const auto today = floor<days>(local);
    const year_month_day date(today);
    const hh_mm_ss time(local - today);
    char text[64];
    std::snprintf(text, sizeof text, "%02d/%02u/%02u,%02d:%02d:%02d%+03d", int{date.year()} % 100,
                  unsigned{date.month()}, unsigned{date.day()},
                  static_cast<int>(time.hours().count()), static_cast<int>(time.minutes().count()),
                  static_cast<int>(time.seconds().count()), zone);
    return text;
}

Result set_clock(const std::string& text) {
    using namespace std::chrono;
    // The zone starts with the present one, which stays in force when the text has none.
    int year, month, day, hour, minute, second, zone = module_zone();
    char end;
    // Six numbers are a time without a zone, seven one with it. A character behind the zone fills
    // `end` and makes eight, which is refused below.
    const int count = std::sscanf(text.c_str(), "%2d/%2d/%2d,%2d:%2d:%2d%3d%c", &year, &month, &day,
                                  &hour, &minute, &second, &zone, &end);
    constexpr int kMostZone = 56;
    constexpr sys_days kFirstDay = 1980y / January / 6;  // of the firmware
    // Two digits cover 1980 to 2079: 79 is 2079, and 80 is 1980.
    const year_month_day date{std::chrono::year(year < 80 ? 2000 + year : 1900 + year),
                              std::chrono::month(month), std::chrono::day(day)};
    // date.ok() refuses days that the month does not have, such as 30 February. The zone may be 14
    // hours either way, 56 quarters.
    if ((count != 6 && count != 7) || !date.ok() || hour < 0 || hour > 23 || minute < 0 ||
        minute > 59 || second < 0 || second > 59 || std::abs(zone) > kMostZone) {
        return cme(kIncorrectParameters);
    }
    // The reverse of clock_text(): 12:00:00+08 is kept as 10:00 UTC.
    const UtcTime time =
        sys_days(date) + hours(hour) + minutes(minute) + seconds(second) - minutes(15 * zone);
    // Checked in UTC, after the zone is taken off, since that can move a time on the first day to
    // before it.
    if (time < kFirstDay) return cme(kIncorrectParameters);
    return set_module_time(time) && set_module_zone(zone) ? kOk : cme(kMemoryFailure);
}

// A selection with one number.
Result select(const Command& command, std::uint32_t now, bool (*set)(std::uint32_t)) {
    // A copy, since %s needs a closing zero and a string_view need not have one.
    const std::string name(command.name);
    if (command.operation == kAtRead) {
        command.say("%s: %u", name.c_str(), static_cast<unsigned>(now));
        return kOk;
    }
    // Any number up to 255 gets through, and the setter decides which are supported. So 300 gives
    // a plain error, and a number the setter refuses gives "not supported".
    const auto wanted = command.number(0, 0, 255);
    if (command.operation != kAtSet || !wanted) return kError;
    return set(*wanted) ? kOk : cme(kNotSupported);
}

}  // namespace

Result functionality(const Command& command) {
    constexpr std::uint8_t kFull = 1, kPowerSaving = 5;
    constexpr std::uint32_t kLevels[] = {0, kFull, 4, kPowerSaving};
    if (command.operation == kAtTest) {
        command.say("+CFUN: (0,1,4,5),(0,1)");
    } else if (command.operation == kAtRead) {
        command.say("+CFUN: %u", state().level);
    } else {
        const auto level = command.number(0, 0, kPowerSaving);
        const auto reset = command.number(1, 0, 1, 0);
        if (command.operation != kAtSet || !level || !reset) return kError;
        if (*reset == 1) return cme(kNotSupported);  // by the firmware, which has not registered
        // 2 and 3 are within the range above but are no levels here.
        if (std::ranges::count(kLevels, *level) == 0) return cme(kNotSupported);
        // Two levels share each mode, 1 and 5 online, 0 and 4 low power, so the level itself is
        // handed over as well.
        const bool online = level == kFull || level == kPowerSaving;
        set_mode(online ? kDmsOnline : kDmsLowPower, static_cast<std::uint8_t>(*level));
    }
    return kOk;
}

Result operators(const Command& command) {
    const std::uint32_t format = at_setting("+COPS format");
    if (command.operation == kAtTest) {
        const bool denied = state().offered == Registration::kDenied;
        // As the standard numbers operators: 2 is the current one, 3 forbidden, 1 available.
        const unsigned status = has_service() ? 2 : denied ? 3 : 1;
        std::string found;
        if (hears_network()) {
            found = "(" + std::to_string(status) + ",\"" + operator_name(0) + "\",\"" +
                    operator_name(1) + "\",\"" + operator_name(2) + "\"," +
                    std::to_string(access_technology()) + ")";
        }
        // When nothing is heard the list is empty, and the answer still ends with the modes and
        // formats.
        command.say("+COPS: %s,,(0-4),(0-2)", found.c_str());
        return kOk;
    }
    if (command.operation == kAtRead) {
        constexpr unsigned kDeregistered = 2;
        // select_operator() does not store deregistration, so it is derived here. The stored mode
        // shows again once the search is on.
        const unsigned mode = state().searching ? at_setting("+COPS") : kDeregistered;
        if (has_service()) {
            command.say("+COPS: %u,%u,\"%s\",%u", mode, static_cast<unsigned>(format),
                        operator_name(format).c_str(), access_technology());
        } else {
            command.say("+COPS: %u", mode);
        }
        return kOk;
    }
    return command.operation == kAtSet ? select_operator(command) : kError;
}

// Serves +CREG, +CGREG and +CEREG. The name is also the key of the setting, so each has its own.
Result registered(const Command& command) {
    const std::string name(command.name);
    if (command.operation == kAtTest) {
        command.say("%s: (0-2)", name.c_str());
    } else if (command.operation == kAtRead) {
        command.say("%s: %u,%s", name.c_str(), static_cast<unsigned>(at_setting(name)),
                    registration_text(name).c_str());
    } else {
        const auto reports = command.number(0, 0, 2, 0);
        if (command.operation != kAtSet || !reports) return kError;
        return ok_if_kept(set_at_setting(name, *reports));
    }
    return kOk;
}

// Called on each network change that is announced. Lines go out just for those of the three whose
// text differs from the last one seen here.
void network_changed() {
    static std::map<std::string, std::string> told;
    for (const char* name : {"+CREG", "+CGREG", "+CEREG"}) {
        const std::string now = registration_text(name);
        // The exchange comes first, so the text is remembered even while reports are off.
        // Otherwise, turning them on later would bring up a change that is long past. The first
        // call finds an empty text, which counts as a change.
        if (std::exchange(told[name], now) == now || at_setting(name) == 0) continue;
        broadcast(std::string(name) + ": " + now);
    }
}

Result signal_quality(const Command& command) {
    if (command.operation == kAtTest) {
        command.say("+CSQ: (0-31,99),(0-7,99)");
        return kOk;
    }
    if (command.operation != kAtNameOnly) return kError;
    constexpr int kWeakest = -113, kMost = 31;
    const bool heard = registration() != Registration::kNone;
    // Steps of 2 dBm from -113: -75 gives 19, -51 and stronger give 31, and anything weaker than
    // -113 gives 0.
    const std::uint32_t quality =
        heard ? std::clamp((state().rssi - kWeakest) / 2, 0, kMost) : kUnknownSignal;
    command.say("+CSQ: %u,%u", static_cast<unsigned>(quality),
                static_cast<unsigned>(kUnknownSignal));
    return kOk;
}

Result attachment(const Command& command) {
    if (command.operation == kAtTest) {
        command.say("+CGATT: (0,1)");
    } else if (command.operation == kAtRead) {
        command.say("+CGATT: %d", has_packet_service());
    } else {
        const auto wanted = command.number(0, 0, 1);
        if (command.operation != kAtSet || !wanted) return kError;
        // Only attaching needs a network; detaching is accepted without one.
        if (*wanted == 1 && !has_service()) return cme(kNoNetwork);
        attach(*wanted == 1);
    }
    return kOk;
}

Result clock(const Command& command) {
    if (command.operation == kAtTest) return kOk;
    // A set without a text falls through to the error below.
    if (command.operation == kAtSet && command.has(0)) return set_clock(command.text(0));
    if (command.operation != kAtRead) return kError;
    command.say("+CCLK: \"%s\"", clock_text().c_str());
    return kOk;
}

Result technologies(const Command& command) {
    if (command.operation == kAtTest) {
        command.say("+WS46: (12,22,25,28-31)");
        return kOk;
    }
    // The list above is only shown; what is accepted is up to set_ws46().
    return select(command, ws46(), set_ws46);
}

Result lte_modes(const Command& command) {
    if (command.operation == kAtTest) {
        command.say("#WS46: (0-2)");
        return kOk;
    }
    return select(command, lte_mode(), set_lte_mode);
}

}  // namespace modem
