/*
 * Builds TLS client objects that trust one file's authorities, and sets the name that a server's
 * certificate must carry. The file is read, stored under a name and loaded into the object from
 * there, and a failure on the way frees the object.
 */
#include "dataservices/location/net/trust.h"

#include "dataservices/location/net/net.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/task/log.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

IOTAPP_LOG_SOURCE("LocTrust");

namespace loc {
namespace {

bool load_authorities(ssl_obj_hndl object, const char* file, const char* name) {
    List<char> list;
    if (const int result = loc_util_read_file(file, &list); result != 0) {
        LOC_LOG(ERROR, "loc_util_ssl_store_read_from_EFS_file failed: ret %d", result);
        return false;
    }
    // The order matters, since the load finds the list by the name it was stored under. The last
    // check asks the object itself whether it now holds a list.
    if (!list.empty() &&
        dxi_Net_SSL_Cert_Store(name, ssl::kCaList, list.begin(), list.size()) == ssl::kOk &&
        dxi_Net_SSL_Cert_Load(object, ssl::kCaList, name) == ssl::kOk &&
        dxi_Net_SSL_Obj_Holds(object, ssl::kCaList)) {
        return true;
    }
    LOC_LOG(ERROR, "Unable to load the SSL CA list");
    return false;
}

}  // namespace

ssl_obj_hndl make_trusting_object(const char* file, const char* name) {
    const ssl_obj_hndl object = dxi_Net_SSL_Obj_New(ssl::kClient);
    if (object == 0 || load_authorities(object, file, name)) return object;
    dxi_Net_SSL_Obj_Free(object);
    return 0;
}

bool expect_host(ssl_config& config, const char* host) {
    const std::string_view name = host;
    // Checked before anything is written, so a name that is too long leaves the config unchanged.
    if (name.size() > sizeof config.verify.match_name) return false;
    config.verify.checks_name = 1;
    name.copy(config.verify.match_name, name.size());
    return true;
}

}  // namespace loc
