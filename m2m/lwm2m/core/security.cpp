#include "m2m/lwm2m/core/security.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/push/push.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_security_object", TC_LWM2M);

using namespace lwm2m;

namespace {

// The instances of `kVzwResource`.
constexpr int kVzwHoldOff = 0, kVzwIsBootstrapped = 1;

struct Row {
    int id;
    const char* name;
    ResourceType type;
    int minimum;
};
constexpr Row kResources[] = {
    {security::kUri, "LWM2MServerURI", kString, 1},
    {security::kBootstrapServer, "BootstrapServer", kBoolean, 1},
    {security::kMode, "SecurityMode", kInteger, 1},
    {security::kIdentity, "PublicKeyorIDentity", kOpaque, 1},
    {security::kServerKey, "ServerPublicKeyorIDentity", kOpaque, 1},
    {security::kSecretKey, "SecretKey", kOpaque, 1},
    {security::kSmsMode, "SMSSecurityMode", kInteger, 0},
    {security::kSmsKeyParameters, "SMSBindingKeyParameters", kOpaque, 0},
    {security::kSmsSecretKeys, "SMSBindingSecretKeys", kOpaque, 0},
    {security::kSmsNumber, "LWM2MServerSMSNumber", kString, 0},
    {security::kShortServerId, "ShortServerID", kInteger, 0},
    {security::kHoldOff, "ClientHoldOffTime", kInteger, 0},
    {security::kAccountTimeout, "BootstrapServeraccountTimeout", kInteger, 0},
};

bool is_for_vzw() { return brant_lwm2m_appconfig_get_operator_profile() == kForVzw; }

Account* find_instance(const Lwm2mCoreContext* context, int instance) {
    if (context == nullptr) return nullptr;
    return find_entry<Account>(
        context->accounts, [&](const Account& account) { return account.instance == instance; });
}

Account* find_server(const Lwm2mCoreContext* context, int short_server_id) {
    if (context == nullptr) return nullptr;
    const auto find = [&](auto is_it) { return find_entry<Account>(context->accounts, is_it); };
    Account* account = find([=](const Account& one) {
        return short_server_id == kBootstrapServerId
                   ? one.is_bootstrap_server && one.uri[0] != '\0'
                   : one.short_server_id == short_server_id && !one.is_bootstrap_server;
    });
    if (account != nullptr) return account;
    return find([=](const Account& one) { return one.short_server_id == short_server_id; });
}

// What is known stays when the name cannot be found now.
bool look_up(Account* account) {
    if (std::strlen(account->uri) <= 1) return false;
    account->was_looked_up = true;
    Address address;
    if (transport().coap_ResolveUriAddress(account->uri, &address)) {
        account->address = address;
        account->is_resolved = true;
    }
    return account->is_resolved;
}

// ---- Reading

Bytes bytes_in(const Key& key) { return {key.bytes, key.length}; }

Bytes field_of(const Account& account, int resource, int resource_instance) {
    switch (resource) {
        case security::kUri:
            return bytes_of(account.uri, std::strlen(account.uri));
        case security::kBootstrapServer:
            return bytes_of(account.is_bootstrap_server);
        case security::kMode:
            return bytes_of(account.mode);
        case security::kIdentity:
            return bytes_in(account.identity);
        case security::kServerKey:
            return bytes_in(account.server_key);
        case security::kSecretKey:
            return bytes_in(account.secret_key);
        case security::kSmsMode:
            return bytes_of(account.sms_mode);
        case security::kSmsKeyParameters:
            return bytes_in(account.sms_key_parameters);
        case security::kSmsSecretKeys:
            return bytes_in(account.sms_secret_keys);
        case security::kSmsNumber:
            return bytes_of(account.sms_number);
        case security::kShortServerId:
            return bytes_of(account.short_server_id);
        case security::kHoldOff:
            return bytes_of(account.hold_off_seconds);
        case security::kAccountTimeout:
            return bytes_of(account.account_timeout_seconds);
    }
    if (resource == kVzwResource && resource_instance == kVzwHoldOff) {
        AGENT_TRACE(DEBUG, "Reading VZW custom HoldOffTimer\n");
        return bytes_of(account.hold_off_seconds);
    }
    if (resource == kVzwResource && resource_instance == kVzwIsBootstrapped) {
        AGENT_TRACE(DEBUG, "Reading VZW custom IsBootstrapped\n");
        return bytes_of(account.is_bootstrapped);
    }
    return {};
}

int read_handler(Lwm2mCoreContext* context, int, int instance, int resource, int resource_instance,
                 const void** value, std::size_t* length) {
    const Account* account = find_instance(context, instance);
    return hand_out(account != nullptr ? field_of(*account, resource, resource_instance) : Bytes{},
                    value, length);
}

// ---- Writing: each answers the bytes taken, or -1

int refuse_size(const char* name) {
    AGENT_TRACE(ERROR, "Failed to write LWM2M_OBJ_SECURITY_%s - value is too big\n", name);
    return kFailed;
}

int set_uri(Account* account, Bytes value) {
    if (value.size() >= kUriSize) return refuse_size("SERVER_URI");
    std::ranges::fill(account->uri, '\0');
    std::ranges::copy(value, account->uri);
    account->is_resolved = false;
    look_up(account);
    return value.size();
}

int set_key(Key* key, const char* name, Bytes value) {
    if (value.size() > Key::kLimit) return refuse_size(name);
    if (!value.empty()) std::memmove(key->bytes, value.data(), value.size());
    std::fill(key->bytes + value.size(), std::end(key->bytes), 0);
    key->length = value.size();
    return value.size();
}

// Without a key store, the files of this customization hold keys enciphered, which takes whole
// blocks.
bool would_be_lost(const Lwm2mCoreContext* context, std::size_t key_length) {
    return keys().store == nullptr && key_length % kCipherBlock != 0 &&
           (context->writes_to_file || context->status == kBootstrapPending) &&
           brant_lwm2m_appconfig_get_operator_profile() == kForBrant;
}

int take_secret_key(const Lwm2mCoreContext* context, Account* account, Bytes value) {
    const bool is_hex = takes_key_as_hex(context);
    const std::size_t length = is_hex ? value.size() / 2 : value.size();
    if (length > Key::kLimit) return refuse_size("SECRET_KEY");
    if (would_be_lost(context, length)) return kFailed;
    if (!is_hex) return set_key(&account->secret_key, "SECRET_KEY", value);
    Key& key = account->secret_key;
    std::ranges::fill(key.bytes, 0);
    key.length = length;
    for (std::size_t i = 0; i < length; ++i) {
        key.bytes[i] = brant_lwm2m_utils_hex_pair(value[2 * i], value[2 * i + 1]);
    }
    return 2 * length;
}

int set_secret_key(const Lwm2mCoreContext* context, Account* account, Bytes value) {
    const Wiped<Key> before{account->secret_key};
    const int taken = take_secret_key(context, account, value);
    if (!std::ranges::equal(bytes_in(before.value), bytes_in(account->secret_key))) {
        account->key_name[0] = '\0';
    }
    return taken;
}

std::string key_prefix() { return text_of("lwm2m_%s_", brant_lwm2m_agent_name(peek_agent_id())); }

// Texts from a number that no account has any more are not taken.
void drop_sms_number(const Lwm2mCoreContext* context, Account* account) {
    const std::string number = account->sms_number;
    std::ranges::fill(account->sms_number, '\0');
    const auto has_it = [&](const Account& one) { return number == one.sms_number; };
    if (!number.empty() && find_entry<Account>(context->accounts, has_it) == nullptr) {
        brant_lwm2m_sms_push_remove_number(task_push_descriptor(), number.c_str());
    }
}

int set_sms_number(const Lwm2mCoreContext* context, Account* account, Bytes value) {
    const Bytes number(value.begin(), std::ranges::find(value, 0));
    if (number.size() >= sizeof account->sms_number) return kFailed;
    drop_sms_number(context, account);
    std::ranges::copy(number, account->sms_number);
    if (!number.empty() &&
        brant_lwm2m_sms_push_add_number(task_push_descriptor(), account->sms_number) != 0) {
        AGENT_TRACE(ERROR, "Error in whitelisting server SMS number\n");
    }
    return sizeof account->sms_number;
}

int set_vzw_field(Account* account, int resource_instance, Bytes value) {
    if (resource_instance == kVzwIsBootstrapped) return set_byte(&account->is_bootstrapped, value);
    if (resource_instance != kVzwHoldOff) return kFailed;
    AGENT_TRACE(DEBUG, "Reading VZW custom HoldOffTimer\n");
    return set_word(&account->hold_off_seconds, value);
}

int set_field(const Lwm2mCoreContext* context, Account* account, int resource,
              int resource_instance, Bytes value) {
    switch (resource) {
        case security::kUri:
            return set_uri(account, value);
        case security::kBootstrapServer:
            return set_byte(&account->is_bootstrap_server, value);
        case security::kMode:
            return set_byte(&account->mode, value);
        case security::kIdentity:
            return set_key(&account->identity, "PUBLIC_KEY", value);
        case security::kServerKey:
            return set_key(&account->server_key, "SERVER_PUBLIC_KEY", value);
        case security::kSecretKey:
            return set_secret_key(context, account, value);
        case security::kSmsMode:
            return set_word(&account->sms_mode, value);
        case security::kSmsKeyParameters:
            return set_key(&account->sms_key_parameters, "SMS_BINDING_PARAM", value);
        case security::kSmsSecretKeys:
            return set_key(&account->sms_secret_keys, "SMS_BINDING_SECRET_KEY", value);
        case security::kSmsNumber:
            return set_sms_number(context, account, value);
        case security::kShortServerId:
            return set_word(&account->short_server_id, value);
        case security::kHoldOff:
            return set_word(&account->hold_off_seconds, value);
        case security::kAccountTimeout:
            return set_word(&account->account_timeout_seconds, value);
        case kVzwResource:
            return set_vzw_field(account, resource_instance, value);
    }
    AGENT_TRACE(ERROR, "Unhandled write to resource %d\n", resource);
    return kFailed;
}

int write_handler(Lwm2mCoreContext* context, int, int instance, int resource, int resource_instance,
                  const void* value, std::size_t length, bool* changed) {
    Account* account = find_instance(context, instance);
    if (account == nullptr) return kFailed;
    const int taken =
        set_field(context, account, resource, resource_instance, bytes_of(value, length));
    return report_taken(taken, changed);
}

// ---- Instances

int create_instance(Lwm2mCoreContext* context, int, int instance) {
    if (find_instance(context, instance) != nullptr) return instance;
    Account* account = make_secret<Account>().release();
    if (account == nullptr) {
        AGENT_TRACE(ERROR, "Failed to allocate memory for security object (instanceID %d)\n",
                    instance);
        return kFailed;
    }
    account->instance = instance;
    ListHead_AddTail(account, &context->accounts);
    return instance;
}

void remove_account(Lwm2mCoreContext* context, Account* account) {
    AGENT_TRACE(DEBUG, "Calling ObjectStore_Delete for %d/%d", kSecurityObject, account->instance);
    forget_path(context, {kSecurityObject, account->instance});
    ListHead_Remove(account);
    drop_sms_number(context, account);
    FreeSecret()(account);
}

// A resource that is deleted leaves an empty field.
void clear_field(const Lwm2mCoreContext* context, Account* account, int resource) {
    constexpr std::int32_t kZero = 0;
    const ResourceType type =
        definition_get_resource_type(context->definitions, kSecurityObject, resource);
    set_field(context, account, resource, 0,
              type == kString || type == kOpaque ? Bytes{} : bytes_of(kZero));
}

int copy_key(const Account* account, Key Account::*which, std::uint8_t* out, std::size_t size) {
    if (account == nullptr || out == nullptr || (account->*which).length > size) return kFailed;
    std::ranges::copy(bytes_in(account->*which), out);
    return (account->*which).length;
}

// Of the accounts at one address, a later one wins with a higher rank, or the same rank above 0.
int rank_of(const Lwm2mCoreContext* context, const Account& account, int priority) {
    if (priority == kFirstAccount) return 0;
    if (priority == kLastManagementServer) return account.is_bootstrap_server ? -1 : 1;
    if (Lwm2mServer_IsRegistered(context, account.short_server_id)) return 2;
    return account.is_bootstrap_server ? 1 : 0;
}

}  // namespace

bool lwm2m::takes_key_as_hex(const Lwm2mCoreContext* context) {
    return brant_lwm2m_utils_get_root_mode() && !context->is_bootstrap_required &&
           context->status != kBootstrapPending && context->tree_kind != kNoTree;
}

void Lwm2mSecurity_Define(Lwm2mCoreContext* context) {
    constexpr ObjectHandlers kObject{Lwm2mSecurity_ObjectDeleteHandler, create_instance};
    constexpr ResourceHandlers kResource{write_handler, read_handler, nullptr, accept_resource};
    Lwm2mCore_DefineObject(context, "LWM2MSecurity", kSecurityObject, kAnyNumber, 1, &kObject);
    for (const Row& row : kResources) {
        Lwm2mCore_DefineResource(context, row.name, kSecurityObject, row.id, row.type, 1,
                                 row.minimum, kNoOperations, &kResource);
    }
    if (!is_for_vzw()) return;
    Lwm2mCore_DefineResource(context, "CustomVZWResource", kSecurityObject, kVzwResource, kInteger,
                             kAnyNumber, 0, kNoOperations, &kResource);
}

void Lwm2mSecurity_CreateBootstrapInstance(Lwm2mCoreContext* context, int instance,
                                           const char* uri) {
    static constexpr std::int32_t kZero = 0, kOne = 1, kAccountTimeoutSeconds = 60;
    if (uri == nullptr || Lwm2mCore_CreateObjectInstance(context, kSecurityObject, instance) < 0) {
        return;
    }
    const auto write = [&](int resource, Bytes value, int resource_instance = 0) {
        Lwm2mCore_WriteResourceValue(context, kSecurityObject, instance, resource,
                                     resource_instance, value.data(), value.size());
    };
    for (const Row& row : kResources) {
        write(row.id, row.type == kString || row.type == kOpaque ? Bytes{} : bytes_of(kZero));
    }
    write(security::kUri, bytes_of(uri, std::strlen(uri)));
    write(security::kBootstrapServer, bytes_of(kOne));
    write(security::kAccountTimeout, bytes_of(kAccountTimeoutSeconds));
    if (!is_for_vzw()) return;
    write(kVzwResource, bytes_of(kZero), kVzwHoldOff);
    write(kVzwResource, bytes_of(kOne), kVzwIsBootstrapped);
}

int Lwm2mSecurity_ObjectDeleteHandler(Lwm2mCoreContext* context, int object, int instance,
                                      int resource, int) {
    if (context == nullptr || object != kSecurityObject) {
        AGENT_TRACE(ERROR, "Lwm2mSecurity_ObjectDeleteHandler Invalid OIR: %d/%d/%d\n", object,
                    instance, resource);
        return kFailed;
    }
    if (instance < 0) {
        Lwm2mSecurity_DestroyList(context);
        return 0;
    }
    Account* account = find_instance(context, instance);
    if (account == nullptr) return 0;
    if (account->is_bootstrap_server) return kFailed;
    resource < 0 ? remove_account(context, account) : clear_field(context, account, resource);
    return 0;
}

void Lwm2mSecurity_DestroyList(Lwm2mCoreContext* context) {
    if (context == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2mSecurity_DestroyList called with invalid context.");
        return;
    }
    for (Account& account : entries<Account>(context->accounts)) {
        if (!account.is_bootstrap_server) remove_account(context, &account);
    }
}

void Lwm2mSecurity_MakeWay(Lwm2mCoreContext* context, int instance) {
    Account* account = find_instance(context, instance);
    if (account == nullptr || !account->is_bootstrap_server) return;
    const auto is_another = [&](const Account& one) {
        return one.is_bootstrap_server && &one != account;
    };
    const int vacant = Lwm2mCore_FreeInstanceId(context, kSecurityObject, 0);
    if (vacant < 0 || find_entry<Account>(context->accounts, is_another) != nullptr) return;
    account->instance = vacant;  // so the new instance finds it
    Lwm2mCore_CreateObjectInstance(context, kSecurityObject, vacant);
    for (int id = -1;
         (id = Lwm2mCore_NextResourceId(context, kSecurityObject, instance, id)) >= 0;) {
        Lwm2mCore_CreateResource(context, kSecurityObject, vacant, id);
        for (int one = -1; (one = Lwm2mCore_NextResourceInstanceId(context, kSecurityObject,
                                                                   instance, id, one)) >= 0;) {
            object_tree_add_resource_instance(context->tree, kSecurityObject, vacant, id, one);
        }
    }
    forget_path(context, {kSecurityObject, instance});
}

// ---- By short server id

int Lwm2m_GetServerURI(const Lwm2mCoreContext* context, int short_server_id, char* out,
                       std::size_t size) {
    const Account* account = find_server(context, short_server_id);
    if (account == nullptr || out == nullptr) return kFailed;
    AGENT_TRACE(DEBUG, "Lwm2m_GetServerURI: %d %s\n", short_server_id, account->uri);
    return copy_text(account->uri, out, size);
}

int Lwm2m_GetPublicKeyOrIdentity(const Lwm2mCoreContext* context, int short_server_id, char* out,
                                 std::size_t size) {
    const Account* account = find_server(context, short_server_id);
    if (account == nullptr || out == nullptr) return kFailed;
    return copy_text(reinterpret_cast<const char*>(account->identity.bytes), out, size);
}

int Lwm2m_GetServerPublicKey(const Lwm2mCoreContext* context, int short_server_id,
                             std::uint8_t* out, std::size_t size) {
    return copy_key(find_server(context, short_server_id), &Account::server_key, out, size);
}

int Lwm2m_GetSecretKey(const Lwm2mCoreContext* context, int short_server_id, std::uint8_t* out,
                       std::size_t size) {
    Account* account = find_server(context, short_server_id);
    // The store may have failed to give it when the account was loaded.
    if (account != nullptr && account->secret_key.length == 0 && account->key_name[0] != '\0') {
        const std::string key = load_key(std::string(kKeyInStore) + account->key_name);
        set_key(&account->secret_key, "SECRET_KEY", bytes_of(key.data(), key.size()));
    }
    return copy_key(account, &Account::secret_key, out, size);
}

int Lwm2m_GetClientHoldOffTime(const Lwm2mCoreContext* context, int short_server_id) {
    const Account* account = find_server(context, short_server_id);
    return account != nullptr ? account->hold_off_seconds : kFailed;
}

int Lwm2m_GetAllPSKInfo(const Lwm2mCoreContext* context, int short_server_id, char* identity,
                        std::uint8_t* key, int* key_length) {
    if (context == nullptr || identity == nullptr || key == nullptr || key_length == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2m_GetAllPSKInfo: failure due to wrong params!");
        return kFailed;
    }
    if (Lwm2m_GetPublicKeyOrIdentity(context, short_server_id, identity, Key::kLimit + 1) < 0) {
        AGENT_TRACE(ERROR, "Lwm2m_GetAllPSKInfo: fail in retreiving PSK identity!");
        return kFailed;
    }
    *key_length = Lwm2m_GetSecretKey(context, short_server_id, key, Key::kLimit);
    if (*key_length > 0) return 0;
    AGENT_TRACE(ERROR, "Lwm2m_GetAllPSKInfo: fail in retreiving PSK secret!");
    std::memset(identity, 0, Key::kLimit + 1);
    *key_length = 0;
    return kFailed;
}

bool Lwm2mSecurity_IsLookingUp(const Lwm2mCoreContext* context, int short_server_id) {
    const Account* account = find_server(context, short_server_id);
    return account != nullptr && transport().coap_IsResolving(account->uri);
}

bool IsNetworkAddressRevolved(Lwm2mCoreContext* context, int short_server_id) {
    Account* account = find_server(context, short_server_id);
    if (account == nullptr) {
        AGENT_TRACE(ERROR, "IsNetworkAddressRevolved failed for SHSID %d. NULL PTR",
                    short_server_id);
        return false;
    }
    AGENT_TRACE(DEBUG, "IsNetworkAddressRevolved? %s", account->uri);
    const Address before = account->address;
    const bool was_resolved = account->is_resolved;
    if (!look_up(account)) return false;
    if (was_resolved && before != account->address) {
        Lwm2m_MoveObservers(context, before, account->address);
    }
    return true;
}

const Account* Lwm2mSecurity_FindAccount(const Lwm2mCoreContext* context, int short_server_id) {
    return find_server(context, short_server_id);
}

// ---- By instance

int Lwm2mSecurity_GetShortServerId(const Lwm2mCoreContext* context, int instance) {
    const Account* account = find_instance(context, instance);
    if (account == nullptr || account->short_server_id < 0) return kNoServer;
    return std::min<int>(account->short_server_id, kNoServer);
}

bool Lwm2mSecurity_IsBootstrapAccount(const Lwm2mCoreContext* context, int instance,
                                      bool* is_found) {
    const Account* account = find_instance(context, instance);
    if (is_found != nullptr) *is_found = account != nullptr;
    return account != nullptr && account->is_bootstrap_server;
}

// ---- Secret keys in the key store

namespace lwm2m {

bool store_key(Lwm2mCoreContext* context, int instance) {
    Account* account = find_instance(context, instance);
    if (account == nullptr || account->secret_key.length == 0 || account->key_name[0] != '\0' ||
        keys().store == nullptr) {
        return true;
    }
    const std::string name = keys().store(key_prefix(), bytes_in(account->secret_key));
    if (name.empty() || name.size() >= sizeof account->key_name) {
        AGENT_TRACE(ERROR, "The key of account %d cannot be stored\n", instance);
        return false;
    }
    copy_text(name, account->key_name, sizeof account->key_name);
    return true;
}

// A file must not lead to other keys of the store.
std::string load_key(std::string_view text) {
    if (!take(&text, kKeyInStore) || !text.starts_with(key_prefix())) return "";
    return keys().load(std::string(text));
}

void note_key(Lwm2mCoreContext* context, int instance, std::string_view text) {
    Account* account = find_instance(context, instance);
    if (account == nullptr || !take(&text, kKeyInStore)) return;
    copy_text(text, account->key_name, sizeof account->key_name);
}

void drop_unused_keys(const Lwm2mCoreContext* context) {
    std::vector<std::string> names;
    for (const Account& account : entries<Account>(context->accounts)) {
        names.push_back(account.key_name);
    }
    keys().keep_only(key_prefix(), names);
}

}  // namespace lwm2m

// ---- By a peer's address

const Account* Lwm2mSecurity_FindByAddress(Lwm2mCoreContext* context, const Address* address,
                                           int priority) {
    const char* fault = context == nullptr   ? "context is NULL"
                        : address == nullptr ? "address is NULL"
                        : priority < kPreferRegistered || priority > kFirstAccount
                            ? "wrong priority argument"
                            : nullptr;
    if (fault != nullptr) {
        AGENT_TRACE(ERROR, "%s", fault);
        return nullptr;
    }
    const Account* asked = Lwm2mCore_IsBootstrapping(context) &&
                                   Lwm2mCore_AddressOrder(&context->bootstrap_peer, address) == 0
                               ? find_server(context, kBootstrapServerId)
                               : nullptr;
    const Account* best = nullptr;
    int best_rank = -1;
    for (Account& account : entries<Account>(context->accounts)) {
        const bool is_known = account.was_looked_up ? account.is_resolved : look_up(&account);
        if (&account != asked &&
            (!is_known || Lwm2mCore_AddressOrder(&account.address, address) != 0)) {
            continue;
        }
        const int rank = rank_of(context, account, priority);
        if (rank < best_rank || (rank == best_rank && rank <= 0)) continue;
        best = &account;
        best_rank = rank;
    }
    return best;
}

int Lwm2mSecurity_GetShortServerIdByAddress(Lwm2mCoreContext* context, const Address* address,
                                            int priority) {
    const Account* account = Lwm2mSecurity_FindByAddress(context, address, priority);
    return account != nullptr ? account->short_server_id : kFailed;
}

bool Lwm2mSecurity_IsBootstrapServer(Lwm2mCoreContext* context, const Address* address) {
    const Account* account = Lwm2mSecurity_FindByAddress(context, address, kPreferRegistered);
    if (account != nullptr) {
        return account->is_bootstrap_server &&
               !Lwm2mServer_IsRegistered(context, account->short_server_id);
    }
    if (address != nullptr) {
        AGENT_TRACE(DEBUG, "No security object matches address: %s\n",
                    transport().Lwm2mCore_FormatAddressText(address));
    }
    return false;
}

int MGMTData_CallInitFunction(TarnStaticClient* client, InitFn function, int object, int instance) {
    if (client == nullptr || function == nullptr || object == kNoId || instance == kNoId) {
        return kFailed;
    }
    function(client, object, instance);
    return 0;
}
