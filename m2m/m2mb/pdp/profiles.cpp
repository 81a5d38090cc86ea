#include "m2m/m2mb/pdp/profiles.h"

#include <cstring>

#include "core/mproc/pcx/lasting.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_pdp", TC_PDP);

namespace {

constexpr std::uint32_t kServiceWaitMs = 2000, kAnswerWaitMs = 5000;
constexpr std::uint8_t k3gpp = 0;
constexpr std::uint8_t kLastIndex = 20;

constexpr int kFailed = -1;
constexpr int kRefused = -2;
constexpr int kBadArgument = -5;

// Of the list of contexts.
constexpr int kListNotSent = -2;
constexpr int kListRefused = -3;
constexpr int kNoList = -4;

// False: there was no answer.
template <typename... Arguments>
bool ask(std::uint32_t message, const Arguments&... request_and_response) {
    static pcx::LastingClient& wds = *new pcx::LastingClient;
    static m2mb::StaticMutex opening;
    {
        const ::Lock lock(opening);
        if (!wds.is_open() && wds.open(kWdsService, {}) != kPcxOk) return false;
    }
    return wds.wait_until_up(kServiceWaitMs) &&
           wds.ask(message, request_and_response..., kAnswerWaitMs) == kPcxOk;
}

template <typename Response>
void trace_refusal(const char* function, const Response& response) {
    TRACE(ERROR, "%s: result %u error %u", function, unsigned(response.result),
          unsigned(response.error));
    if (response.extended_error_present) {
        TRACE(ERROR, "%s: extended error %d", function, response.extended_error);
    }
}

// A text that is there, and fits.
template <std::size_t kSize>
void put(std::uint8_t& present, char (&field)[kSize], const char* text) {
    present = text != nullptr;
    if (present) std::memcpy(field, text, std::strlen(text) + 1);
}

template <typename Value>
void put(std::uint8_t& present, Value& field, std::optional<Value> value) {
    present = value.has_value();
    field = value.value_or(0);
}

// The type that has the IP families of both.
std::uint32_t joined(std::uint32_t type, std::uint32_t added) {
    const bool has_ip = type == kWdsPdpIpv4 || type == kWdsPdpIpv6 || type == kWdsPdpIpv4v6;
    return has_ip && type != added ? std::uint32_t{kWdsPdpIpv4v6} : added;
}

// The modem knows a profile by its type and APN.
template <typename Request>
Request about(const wds_context& entry) {
    Request request{};
    request.pdp_type = entry.pdp_type;
    put(request.apn_present, request.apn, entry.apn);
    return request;
}

}  // namespace

namespace pdp {

bool Changes::fit() const {
    const auto fits = [](const char* text, std::uint32_t longest) {
        return text == nullptr || std::strlen(text) <= longest;
    };
    return fits(apn, kLongestApn) && fits(user, kLongestCredential) &&
           fits(password, kLongestCredential);
}

int read_profile(std::uint8_t index, wds_read_profile_resp* out) {
    if (!ask(kWdsReadProfile, wds_read_profile_req{{k3gpp, index}}, out)) return kFailed;
    if (out->result == 0) return 0;
    return out->error == kPcxErrorNoSuchProfile ? kNoSuchContext : kRefused;
}

}  // namespace pdp

int _m2mb_cid2APNIP(std::uint8_t cid, wds_context* out) {
    const auto list = m2mb::make<wds_list_contexts_resp>();
    if (list == nullptr || !ask(kWdsListContexts, wds_list_contexts_req{}, list.get())) {
        return kListNotSent;
    }
    if (list->result != 0 || !list->contexts_present) {
        trace_refusal(__func__, *list);
        return list->result != 0 ? kListRefused : kNoList;
    }
    if (cid == 0 || cid > list->contexts_count) {
        TRACE(ERROR, "_m2mb_cid2APNIP: out of range cid %d profile list len %d \r\n", cid,
              int(list->contexts_count));
        return pdp::kNoSuchContext;
    }
    const wds_context& entry = list->contexts[cid - 1];
    // The list has such entries also for contexts that do not exist. Type and APN would then name
    // the profile of another one.
    if (entry.pdp_type == kWdsPdpIpv4 && entry.apn[0] == '\0') {
        if (const int profile = _m2mb_pdp_cid2profile(cid); profile < 0) return profile;
    }
    *out = entry;
    return 0;
}

int _m2mb_pdp_getProfileSetting(std::uint8_t cid, pdp::Settings* out) {
    *out = {};
    wds_context entry;
    pdp::Settings settings;
    if (const int error = _m2mb_cid2APNIP(cid, &entry)) return error;
    if (!ask(kWdsReadByApn, about<wds_profile_by_apn_req>(entry), &settings)) return kFailed;
    if (settings.result != 0) {
        trace_refusal(__func__, settings);
        return kFailed;
    }
    if (!settings.pdp_type_present) {
        put(settings.pdp_type_present, settings.pdp_type, std::optional(entry.pdp_type));
    }
    if (!settings.apn_present) put(settings.apn_present, settings.apn, entry.apn);
    TRACE(DEBUG, "%s: cid %d type %u APN %s class %d authentication %d", __func__, cid,
          unsigned(settings.pdp_type), settings.apn, settings.apn_class, settings.authentication);
    *out = settings;
    return 0;
}

int _m2mb_pdp_setProfileSetting(std::uint8_t cid, const pdp::Changes& changes) {
    if (!changes.fit()) return kBadArgument;
    wds_context entry;
    if (const int error = _m2mb_cid2APNIP(cid, &entry)) return error;

    auto request = about<wds_modify_by_apn_req>(entry);
    const auto type =
        changes.added_type ? joined(entry.pdp_type, *changes.added_type) : changes.type;
    if (type != entry.pdp_type) put(request.new_pdp_type_present, request.new_pdp_type, type);
    if (changes.apn != nullptr && std::strcmp(changes.apn, entry.apn) != 0) {
        put(request.new_apn_present, request.new_apn, changes.apn);
    }
    put(request.user_present, request.user, changes.user);
    put(request.password_present, request.password, changes.password);
    put(request.authentication_present, request.authentication, changes.authentication);

    wds_profile_resp response;
    if (!ask(kWdsModifyByApn, request, &response)) return kFailed;
    if (response.result == 0) return 0;
    trace_refusal(__func__, response);
    return kRefused;
}

int _m2mb_pdp_getAttachParams(wds_attach_parameters_resp* out) {
    if (!ask(kWdsGetAttachParameters, out)) return kFailed;
    return out->result == 0 ? 0 : kRefused;
}

int _m2mb_pdp_createProfileSetting_cid(std::uint8_t cid) {
    const wds_create_profile_req request{k3gpp, 1, cid, 1, cid};
    wds_create_profile_resp response;
    if (!ask(kWdsCreateProfile, request, &response)) return kFailed;
    if (response.result == 0) return response.profile.index;
    trace_refusal(__func__, response);
    return kRefused;
}

int _m2mb_pdp_cid2profile(std::uint8_t cid) {
    for (std::uint8_t index = 1; index <= kLastIndex; ++index) {
        wds_read_profile_resp profile;
        const int error = pdp::read_profile(index, &profile);
        if (error == 0 && profile.context_present && profile.context == cid) return index;
        if (error != 0 && error != pdp::kNoSuchContext) return error;
    }
    TRACE(ERROR, "_m2mb_pdp_cid2profile: profile NOT FOUND for cid %d \r\n", cid);
    return pdp::kNoSuchContext;
}
