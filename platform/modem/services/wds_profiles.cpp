#include "platform/modem/services/wds_profiles.h"

#include "platform/modem/services/profiles.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

constexpr std::uint8_t k3gpp = 0;

template <class Response>
pcx_service_error no_such_profile(Response& out) {
    constexpr std::uint16_t kMissing = 5;
    out.extended_error_present = 1;
    out.extended_error = kMissing;
    return kPcxErrorNoSuchProfile;
}

pcx_service_error store(std::uint8_t context, const Profile& profile) {
    return set_profile(context, profile) ? kPcxErrorNone : kPcxErrorBadArgument;
}

const Profile* find(const wds_profile_id& id) {
    const auto found = profiles().find(id.index);
    return id.type != k3gpp || found == profiles().end() ? nullptr : &found->second;
}

}  // namespace

pcx_service_error create_profile(const wds_create_profile_req& in, wds_create_profile_resp& out) {
    const std::uint8_t context = in.context_present ? in.context : free_context();
    const bool differ = in.context_too_present && in.context_too != context;
    if (in.type != k3gpp || differ || profiles().contains(context)) return kPcxErrorBadArgument;
    out.profile = {k3gpp, context};
    return store(context, {});
}

pcx_service_error modify_profile(const wds_modify_profile_req& in, wds_profile_resp& out) {
    const Profile* found = find(in.profile);
    if (found == nullptr) return no_such_profile(out);
    Profile changed = *found;
    if (in.apn_present) changed.apn = in.apn;
    return store(in.profile.index, changed);
}

pcx_service_error list_profiles(const wds_list_profiles_req& in, wds_list_profiles_resp& out) {
    if (in.type_present && in.type != k3gpp) return kPcxErrorBadArgument;
    for (const auto& [context, profile] : profiles()) {
        wds_listed_profile& listed = out.profiles[out.profiles_count++];
        listed.type = k3gpp;
        listed.index = context;
        put_text(listed.name, profile.name);
    }
    return kPcxErrorNone;
}

pcx_service_error read_profile(const wds_read_profile_req& in, wds_read_profile_resp& out) {
    const Profile* found = find(in.profile);
    if (found == nullptr) return no_such_profile(out);
    out.context_present = out.apn_class_present = out.name_present = 1;
    out.pdp_type_present = out.apn_present = 1;
    out.context = in.profile.index;
    out.apn_class = found->apn_class;
    put_text(out.name, found->name);
    out.pdp_type = found->pdp_type;
    put_text(out.apn, found->apn);
    return kPcxErrorNone;
}

pcx_service_error attach_parameters(wds_attach_parameters_resp& out) {
    const Profile* attached = find({k3gpp, 1});
    if (attached == nullptr) return kPcxErrorNone;
    out.apn_present = 1;
    put_text(out.apn, attached->apn);
    return kPcxErrorNone;
}

pcx_service_error create_by_apn(const wds_create_by_apn_req& in, wds_profile_resp&) {
    Profile profile;
    profile.pdp_type = in.pdp_type;
    profile.apn = in.apn;
    profile.user = in.user;
    profile.password = in.password;
    profile.authentication = in.authentication;
    profile.apn_disabled = in.apn_disabled != 0;
    return store(free_context(), profile);
}

pcx_service_error modify_by_apn(const wds_modify_by_apn_req& in, wds_profile_resp& out) {
    const std::uint8_t context = find_profile(in.pdp_type, in.apn);
    if (context == 0) return no_such_profile(out);
    Profile changed = profiles().at(context);
    if (in.single_family_present && in.single_family != 0) changed.pdp_type = kWdsPdpIpv4v6;
    if (in.new_pdp_type_present) changed.pdp_type = in.new_pdp_type;
    if (in.new_apn_present) changed.apn = in.new_apn;
    if (in.apn_class_present) changed.apn_class = in.apn_class;
    if (in.apn_disabled_present) changed.apn_disabled = in.apn_disabled != 0;
    if (in.user_present) changed.user = in.user;
    if (in.password_present) changed.password = in.password;
    if (in.authentication_present) changed.authentication = in.authentication;
    return store(context, changed);
}

pcx_service_error delete_by_apn(const wds_profile_by_apn_req& in, wds_profile_resp& out) {
    const std::uint8_t context = find_profile(in.pdp_type, in.apn);
    if (context == 0) return no_such_profile(out);
    return remove_profile(context) ? kPcxErrorNone : kPcxErrorRefused;
}

pcx_service_error read_by_apn(const wds_profile_by_apn_req& in, wds_read_by_apn_resp& out) {
    const std::uint8_t context = find_profile(in.pdp_type, in.apn);
    if (context == 0) return no_such_profile(out);
    const Profile& found = profiles().at(context);
    out.apn_disabled_present = out.pdp_type_present = out.apn_present = out.apn_class_present = 1;
    out.user_present = out.authentication_present = 1;
    out.apn_disabled = found.apn_disabled;
    out.pdp_type = found.pdp_type;
    put_text(out.apn, found.apn);
    out.apn_class = found.apn_class;
    put_text(out.user, found.user);
    out.authentication = found.authentication;
    return kPcxErrorNone;
}

// A context in between that does not exist has an empty entry.
pcx_service_error list_contexts(wds_list_contexts_resp& out) {
    out.contexts_present = 1;
    for (const auto& [context, profile] : profiles()) {
        wds_context& listed = out.contexts[context - 1];
        listed.pdp_type = profile.pdp_type;
        put_text(listed.apn, profile.apn);
        out.contexts_count = context;
    }
    return kPcxErrorNone;
}

}  // namespace modem
