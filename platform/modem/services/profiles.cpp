#include "platform/modem/services/profiles.h"

#include <algorithm>
#include <cctype>
#include <vector>

#include "platform/bytes/bytes.h"
#include "platform/modem/services/store.h"

namespace modem {
namespace {

constexpr std::size_t kLongestApn = 150, kLongestUser = 127, kLongestName = 50;
constexpr std::uint8_t kAuthentications = 4;

using Profiles = std::map<std::uint8_t, Profile>;

void write_text(ByteWriter& out, std::string_view text) {
    out.u8(static_cast<std::uint8_t>(text.size()));
    out.text(text);
}
std::string read_text(ByteReader& in) {
    const auto text = in.bytes(in.u8());
    return {text.begin(), text.end()};
}

bool is_sound(std::uint8_t context, const Profile& profile) {
    return context != 0 && context <= kContexts && profile.pdp_type <= kWdsPdpNonIp &&
           profile.authentication < kAuthentications && profile.apn.size() <= kLongestApn &&
           profile.user.size() <= kLongestUser && profile.password.size() <= kLongestUser &&
           profile.name.size() <= kLongestName;
}

bool save(const Profiles& all) {
    std::vector<std::uint8_t> bytes(kContexts * 512u);
    ByteWriter out{std::span(bytes)};
    for (const auto& [context, profile] : all) {
        out.u8(context);
        out.u8(static_cast<std::uint8_t>(profile.pdp_type));
        out.u8(profile.apn_class);
        out.u8(profile.apn_disabled);
        out.u8(profile.authentication);
        for (const auto* text : {&profile.apn, &profile.user, &profile.password, &profile.name}) {
            write_text(out, *text);
        }
    }
    return keep("profiles", out.written());
}

Profiles load() {
    const auto bytes = kept("profiles");
    if (!bytes) {
        return {{1, {.apn = "internet"}},
                {2, {.apn = "ims"}},
                {3, {.apn = "admin"}},
                {4, {.apn = "app"}},
                {5, {.pdp_type = kWdsPdpNonIp, .apn = "nidd"}}};
    }
    Profiles all;
    ByteReader in{std::span(*bytes)};
    while (in.left() != 0) {
        const std::uint8_t context = in.u8();
        Profile profile;
        profile.pdp_type = in.u8();
        profile.apn_class = in.u8();
        profile.apn_disabled = in.u8() != 0;
        profile.authentication = in.u8();
        for (auto* text : {&profile.apn, &profile.user, &profile.password, &profile.name}) {
            *text = read_text(in);
        }
        if (!in.ok()) break;
        if (is_sound(context, profile)) all[context] = profile;
    }
    return all;
}

Profiles& stored() {
    static Profiles& all = *new Profiles(load());
    return all;
}

bool change_to(Profiles wanted) {
    if (!save(wanted)) return false;
    stored() = std::move(wanted);
    return true;
}

}  // namespace

bool Profile::allows(wds_ip_family family) const {
    switch (family) {
        case kWdsIpv4:
            return pdp_type == kWdsPdpIpv4 || pdp_type == kWdsPdpPpp || pdp_type == kWdsPdpIpv4v6;
        case kWdsIpv6:
            return pdp_type == kWdsPdpIpv6 || pdp_type == kWdsPdpIpv4v6;
        default:
            return pdp_type == kWdsPdpNonIp;
    }
}

const Profiles& profiles() { return stored(); }

bool set_profile(std::uint8_t context, const Profile& profile) {
    const std::uint8_t same = find_profile(profile.pdp_type, profile.apn);
    if (!is_sound(context, profile) || (same != 0 && same != context)) return false;
    Profiles wanted = stored();
    wanted[context] = profile;
    return change_to(std::move(wanted));
}

bool remove_profile(std::uint8_t context) {
    Profiles wanted = stored();
    return wanted.erase(context) == 0 || change_to(std::move(wanted));
}

std::uint8_t find_profile(std::uint32_t pdp_type, std::string_view apn) {
    for (const auto& [context, profile] : stored()) {
        if (profile.pdp_type == pdp_type && same_apn(profile.apn, apn)) return context;
    }
    return 0;
}

std::uint8_t free_context() {
    for (std::uint8_t context = 1; context <= kContexts; ++context) {
        if (!stored().contains(context)) return context;
    }
    return 0;
}

bool same_apn(std::string_view one, std::string_view other) {
    return std::ranges::equal(
        one, other, {}, [](unsigned char letter) { return std::tolower(letter); },
        [](unsigned char letter) { return std::tolower(letter); });
}

}  // namespace modem
