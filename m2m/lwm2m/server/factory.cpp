// The account that the agent's start brings along, beside those of its files.
#include <cstring>

#include "m2m/lwm2m/server/requests.h"
#include "m2m/lwm2m/server/server.h"

TRACE_SOURCE("lwm2m_bootstrap_config", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kVzwIsRegistered = 0, kVzwHoldOff = 1;  // instances of `kVzwResource`
constexpr std::int32_t kVzwHoldOffS = 30;

struct Instance {
    void bytes(int resource, const void* value, std::size_t length, int element = 0) const {
        Lwm2mCore_WriteResourceValue(context, object, id, resource, element, value, length);
    }
    void text(int resource, const char* value) const { bytes(resource, value, std::strlen(value)); }
    template <typename Number>
    void number(int resource, Number value, int element = 0) const {
        bytes(resource, &value, sizeof value, element);
    }

    Lwm2mCoreContext* context;
    int object, id;
};

// A bootstrap server's identity is not replaced by the factory's.
bool keeps_identity(const Instance& account, const BootstrapInformation& information) {
    const TreeKind tree = Lwm2mCore_GetCurrentWorkingDir(account.context);
    if (!brant_lwm2m_utils_get_root_mode() || (tree != kCurrentTree && tree != kBootstrapTree) ||
        information.identity[0] == '\0') {
        return false;
    }
    const void* value = nullptr;
    std::size_t length = 0;
    return Lwm2mCore_Read(account.context, account.object, account.id, security::kIdentity, 0,
                          &value, &length) > 0;
}

void complete_account(const Instance& account, const BootstrapInformation& information) {
    if (keeps_identity(account, information)) {
        AGENT_TRACE(LOG, "skipping saving the LWM2M_OBJ_SECURITY_PUBLIC_KEY");
    } else {
        account.text(security::kIdentity, information.identity);
    }
    if (is_for(kForVzw)) {
        char key[kPskSize] = "";
        getPskForSpecificOperator(key);
        account.text(security::kSecretKey, key);
    }
}

// The file stays when the bootstrap server that it names has given the accounts.
void switch_server(Lwm2mCoreContext* context) {
    char uri[kUriSize] = "";
    bool is_bootstrap_server = false;
    if (Lwm2mCore_ReadStsFile(context, uri, &is_bootstrap_server) != 0 || is_bootstrap_server) {
        return;
    }
    const auto* account = find_entry<Account>(
        context->accounts, [](const Account& one) { return !one.is_bootstrap_server; });
    if (account != nullptr) {
        Instance{context, kSecurityObject, account->instance}.text(security::kUri, uri);
    }
}

bool is_filled(const Instance& account) {
    return find_entry<Account>(account.context->accounts, [&](const Account& one) {
               return one.instance == account.id && one.uri[0] != '\0';
           }) != nullptr;
}

void fill_account(const Instance& account, const BootstrapInformation& information) {
    account.text(security::kUri, information.uri);
    account.number<std::uint8_t>(security::kBootstrapServer, information.is_bootstrap_server);
    account.number(security::kMode, information.security_mode);
    account.text(security::kIdentity, information.identity);
    account.bytes(security::kSecretKey, information.secret_key, information.secret_key_length);
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (config != nullptr && config->dm_server_sms_num[0] != '\0') {
        AGENT_TRACE(LOG, "SMS number configured: %s", config->dm_server_sms_num);
        account.text(security::kSmsNumber, config->dm_server_sms_num);
    }
    account.number(security::kShortServerId, information.server_id);
    account.number(security::kHoldOff, information.hold_off_seconds);
}

void make_server(const Instance& instance, const BootstrapInformation& information) {
    Lwm2mCore_CreateObjectInstance(instance.context, instance.object, instance.id);
    instance.number(server::kShortServerId, information.short_server_id);
    instance.number(server::kLifetime, information.lifetime);
    instance.number(server::kDefaultMinPeriod, information.default_min_period);
    instance.number(server::kDefaultMaxPeriod, information.default_max_period);
    instance.number(server::kDisableTimeout, information.disable_timeout);
    instance.number(server::kNotificationStoring, information.notification_storing);
    instance.text(server::kBinding, information.binding);
    Lwm2mCore_SetBootstrapServerFlag(instance.context, information.is_bootstrap_server);
    if (is_for(kForVzw)) {
        Lwm2mCore_CreateResource(instance.context, instance.object, instance.id, kVzwResource);
        instance.number<std::int32_t>(kVzwResource, 0, kVzwIsRegistered);
        instance.number(kVzwResource, kVzwHoldOffS, kVzwHoldOff);
    }
    Lwm2mServer_SetRegistrationState(instance.context, instance.id, State::kRegister);
}

}  // namespace

int BootstrapInformation_Apply(Lwm2mCoreContext* context, const BootstrapInformation* information,
                               ListHead* failures) {
    AGENT_TRACE(LOG, "BootstrapInformation_Apply");
    if (context == nullptr || information == nullptr) return 0;
    const int id = Lwm2mCore_FreeInstanceId(context, kSecurityObject, 1);
    if (id < 0 || Lwm2mCore_CreateObjectInstance(context, kSecurityObject, id) < 0) return 0;
    for (const int resource :
         {security::kSmsNumber, security::kShortServerId, security::kHoldOff}) {
        Lwm2mCore_CreateResource(context, kSecurityObject, id, resource);
    }
    const Instance account{context, kSecurityObject, id};
    if (Lwm2mCore_CheckDirectoryStructure(context, Lwm2mCore_GetWorkingDir(context), failures)) {
        // Without a file of its own it is nobody's account, and would be taken for a server's.
        if (is_filled(account)) {
            complete_account(account, *information);
        } else {
            Lwm2mCore_Delete(context, kInternal, kSecurityObject, id, -1, -1, true);
        }
        switch_server(context);
    } else {
        fill_account(account, *information);
        make_server({context, kServerObject, id}, *information);
    }
    return 0;
}
