// The messages of the data service that read and change profiles.
#pragma once

#include "platform/modem/idl/wds.h"

namespace modem {

pcx_service_error create_profile(const wds_create_profile_req& in, wds_create_profile_resp& out);
pcx_service_error modify_profile(const wds_modify_profile_req& in, wds_profile_resp& out);
pcx_service_error list_profiles(const wds_list_profiles_req& in, wds_list_profiles_resp& out);
pcx_service_error read_profile(const wds_read_profile_req& in, wds_read_profile_resp& out);
pcx_service_error attach_parameters(wds_attach_parameters_resp& out);
pcx_service_error create_by_apn(const wds_create_by_apn_req& in, wds_profile_resp& out);
pcx_service_error modify_by_apn(const wds_modify_by_apn_req& in, wds_profile_resp& out);
pcx_service_error delete_by_apn(const wds_profile_by_apn_req& in, wds_profile_resp& out);
pcx_service_error read_by_apn(const wds_profile_by_apn_req& in, wds_read_by_apn_resp& out);
pcx_service_error list_contexts(wds_list_contexts_resp& out);

}  // namespace modem
