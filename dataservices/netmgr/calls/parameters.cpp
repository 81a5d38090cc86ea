// What a client says about its call before it starts it.
#include <cstring>

#include "dataservices/netmgr/calls/state.h"

using namespace netmgr;

namespace {

// Answers true in every case, so that callers can return it directly. The cast narrows without a
// check: a value with a limited range is tested before, as the authentication is.
template <class Field, class Value>
bool set(std::uint8_t& present, Field& field, Value value) {
    present = 1;
    field = static_cast<Field>(value);
    return true;
}

template <std::size_t Size>
bool set_text(std::uint8_t& present, char (&field)[Size], const dss_value& value) {
    // The length may count the text's zero.
    if (value.text == nullptr || value.number <= 0 || value.number > int{Size}) return false;
    // The text must leave room for its zero. In a field of 128 bytes, a length of 128 passes when
    // the zero is the last byte counted, as `strnlen` then gives 127; without a zero it gives 128
    // and the text is refused.
    const std::size_t length = strnlen(value.text, value.number);
    if (length == Size) return false;
    // Clears the rest of a longer earlier text and supplies the closing zero. It comes after the
    // checks, so a refused text leaves the former one in place.
    std::memset(field, 0, Size);
    std::memcpy(field, value.text, length);
    present = 1;
    return true;
}

// An unknown technology is no error. For 2 the field is present with 2; for 0 or 7 it is marked
// absent, which also withdraws an earlier choice, and the answer is still true.
bool set_technology(wds_start_req& start, int technology) {
    constexpr struct {
        int client;
        std::uint8_t modem;
    } kTechnologies[] = {{1, 1}, {2, 2}};
    for (const auto& row : kTechnologies) {
        if (row.client != technology) continue;
        return set(start.technology_present, start.technology, row.modem);
    }
    start.technology_present = 0;
    MSG(kMsgHigh,
        "Received technology [%d] that doesn't match with valid PCX tech (using default tech)",
        technology);
    return true;
}

// Choosing a family withdraws an earlier non-IP choice, which stands in the extended technology.
// `kDssNonIp` is refused here: that choice is made with `kDssExtendedTechnology` or
// `kDssMoException`.
bool set_family(wds_start_req& start, int version) {
    if (version != kDssIpv4 && version != kDssIpv6 && version != kDssDualStack) return false;
    start.extended_technology_present = 0;
    return set(start.family_present, start.family,
               version == kDssDualStack ? int{kWdsBothFamilies} : version);
}

bool set_non_ip(wds_start_req& start) {
    return set(start.extended_technology_present, start.extended_technology, kWdsNonIpTechnology);
}

bool set_exception(netmgr_hndl& handle, int type) {
    if (type < kDssNoException || type > kDssNonIpException) return false;
    handle.exception = type;
    // Both kinds of exception look the same to the modem: types 1 and 2 set the two fields to 1,
    // type 0 sets them to 0. Type 2 differs in that it also makes the call non-IP.
    handle.start.mo_exception_present = handle.start.mo_exception = type != kDssNoException;
    return type != kDssNonIpException || set_non_ip(handle.start);
}

bool set_parameter(netmgr_hndl& handle, unsigned parameter, const dss_value& value) {
    constexpr int kLastAuthentication = 3;
    wds_start_req& start = handle.start;
    const int number = value.number;
    switch (parameter) {
        case kDssProfile:
            return set(start.profile_present, start.profile, number);
        case kDssApn:
            // Counts belong to an APN, so what was noted for the former one must not be applied to
            // those of the next.
            handle.at_reset = {};
            if (set_text(start.apn_present, start.apn, value)) return true;
            MSG(kMsgError, "Cannot set APN, invalid length [%d]", number);
            return false;
        case kDssUserName:
            if (set_text(start.user_present, start.user, value)) return true;
            MSG(kMsgError, "Cannot set user name, invalid length[%d]", number);
            return false;
        case kDssPassword:
            if (set_text(start.password_present, start.password, value)) return true;
            // Only the length is logged, so that the password itself stays out of the log.
            MSG(kMsgError, "Cannot set Password, invalid length[%d]", number);
            return false;
        case kDssAuthentication:
            if (number >= 0 && number <= kLastAuthentication) {
                return set(start.authentication_present, start.authentication, number);
            }
            MSG(kMsgError, "Invalid authentication type specified [%d]", number);
            return false;
        case kDssProfile3gpp2:
            return set(start.profile_3gpp2_present, start.profile_3gpp2, number);
        case kDssTechnology:
            return set_technology(start, number);
        case kDssIpVersion:
            if (set_family(start, number)) return true;
            MSG(kMsgError, "Invalid IP family specified [%d]", number);
            return false;
        case kDssExtendedTechnology:
            if (number == kDssNonIpTechnology) return set_non_ip(start);
            MSG(kMsgError, "Invalid extended technology preference specified [%d]", number);
            return false;
        case kDssMoException:
            if (set_exception(handle, number)) return true;
            MSG(kMsgError, "Invalid MO exception type identifier[%d] not supported", number);
            return false;
        default:
            MSG(kMsgError, "Cannot set, identifier[%d] not supported", parameter);
            return false;
    }
}

}  // namespace

// The values gather in the handle's start request and nothing is sent to the modem here. A null
// `value` fails for every parameter.
int netmgr_service_set_data_call_param(dss_handle handle, unsigned parameter,
                                       const dss_value* value) {
    return with_handle(handle, [=](netmgr_hndl& found) {
        return value != nullptr && set_parameter(found, parameter, *value) ? 0 : -1;
    });
}
