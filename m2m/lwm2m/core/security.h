// The Security object: one account for each server, and which of them a peer is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "m2m/lwm2m/base/address.h"
#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/tasks.h"

namespace lwm2m {

namespace security {
enum Resource : int {
    kUri = 0,
    kBootstrapServer = 1,
    kMode = 2,
    kIdentity = 3,
    kServerKey = 4,
    // Written as hexadecimal text, as the files have it, unless a bootstrap is required or under
    // way, or there is no tree of files. Always read as bytes.
    kSecretKey = 5,
    kSmsMode = 6,
    kSmsKeyParameters = 7,
    kSmsSecretKeys = 8,
    kSmsNumber = 9,
    kShortServerId = 10,
    kHoldOff = 11,
    kAccountTimeout = 12,
};
}  // namespace security

inline constexpr int kVzwResource = 30000;  // in the Security and the Server object
inline constexpr int kNoServer = 0xFFFF;    // as a short server id
// Stands for the bootstrap server, whatever number its account has been given.
inline constexpr int kBootstrapServerId = 0;
constexpr bool is_server_id(int short_id) { return short_id > 0 && short_id < kNoServer; }
inline constexpr std::size_t kUriSize = 256;

struct Key {
    static constexpr std::size_t kLimit = 64;
    std::uint8_t bytes[kLimit + 1] = {};  // zeros follow them
    std::size_t length = 0;
};

struct Account : ListHead {
    char uri[kUriSize] = "";
    Address address;
    bool is_resolved = false;
    bool was_looked_up = false;  // with or without success
    std::uint8_t is_bootstrap_server = 0;
    std::uint8_t mode = 0;
    Key identity;
    Key server_key;
    Key secret_key;
    char key_name[48] = "";  // of that key in the key store; empty: it is not there
    std::int32_t sms_mode = 0;
    Key sms_key_parameters;
    Key sms_secret_keys;
    char sms_number[30] = "";
    std::int32_t short_server_id = 0;
    std::int32_t hold_off_seconds = 0;
    std::int32_t account_timeout_seconds = 0;
    std::uint8_t is_bootstrapped = 0;
    int instance = 0;
};

// Which of the accounts at one address is meant.
enum Priority : int {
    kPreferRegistered = 0,  // then the bootstrap server's, then the first
    kLastManagementServer = 1,
    kFirstAccount = 2,
};

}  // namespace lwm2m

void Lwm2mSecurity_Define(Lwm2mCoreContext* context);
// The account with which a client starts that has to bootstrap.
void Lwm2mSecurity_CreateBootstrapInstance(Lwm2mCoreContext* context, int instance,
                                           const char* uri);

// The bootstrap server's account is never deleted: alone it is refused with -1, with instance -1
// and by the second call it is passed over.
int Lwm2mSecurity_ObjectDeleteHandler(Lwm2mCoreContext* context, int object, int instance,
                                      int resource = -1, int resource_instance = -1);
void Lwm2mSecurity_DestroyList(Lwm2mCoreContext* context);
// Another account is to have this number. That of the only bootstrap server takes a free one.
void Lwm2mSecurity_MakeWay(Lwm2mCoreContext* context, int instance);

// ---- By short server id: the length, or -1 without such an account. Texts are cut to fit.

int Lwm2m_GetServerURI(const Lwm2mCoreContext* context, int short_server_id, char* out,
                       std::size_t size);
int Lwm2m_GetPublicKeyOrIdentity(const Lwm2mCoreContext* context, int short_server_id, char* out,
                                 std::size_t size);
// Keys are not: -1 also when one does not fit.
int Lwm2m_GetServerPublicKey(const Lwm2mCoreContext* context, int short_server_id,
                             std::uint8_t* out, std::size_t size);
int Lwm2m_GetSecretKey(const Lwm2mCoreContext* context, int short_server_id, std::uint8_t* out,
                       std::size_t size);
int Lwm2m_GetClientHoldOffTime(const Lwm2mCoreContext* context, int short_server_id);  // seconds
// 0, or -1 also for an empty key. `identity` has room for 65 bytes and `key` for 64.
int Lwm2m_GetAllPSKInfo(const Lwm2mCoreContext* context, int short_server_id, char* identity,
                        std::uint8_t* key, int* key_length);
// Before the next call: whether the name server has yet to answer.
bool Lwm2mSecurity_IsLookingUp(const Lwm2mCoreContext* context, int short_server_id);
// Before a registration or a bootstrap: looks the name up. Where that fails, the address that was
// found before still counts.
bool IsNetworkAddressRevolved(Lwm2mCoreContext* context, int short_server_id);
const lwm2m::Account* Lwm2mSecurity_FindAccount(const Lwm2mCoreContext* context,
                                                int short_server_id);

// ---- By instance

int Lwm2mSecurity_GetShortServerId(const Lwm2mCoreContext* context,
                                   int instance);  // or `kNoServer`
bool Lwm2mSecurity_IsBootstrapAccount(const Lwm2mCoreContext* context, int instance,
                                      bool* is_found = nullptr);

// ---- Secret keys in the key store. A file has this text and the name.

namespace lwm2m {

inline constexpr char kKeyInStore[] = "key:";

// Before the account goes to its file. False: the key could not be stored.
[[nodiscard]] bool store_key(Lwm2mCoreContext* context, int instance);
// The key of such a text; "" for another one.
std::string load_key(std::string_view text);
// The account has just been given the key of that text.
void note_key(Lwm2mCoreContext* context, int instance, std::string_view text);
// Of keys that no account has any more.
void drop_unused_keys(const Lwm2mCoreContext* context);

}  // namespace lwm2m

// ---- By a peer's address. A host that could not be found is not looked up again here, since every
// packet and every notification asks; `IsNetworkAddressRevolved` does that, before each request.

const lwm2m::Account* Lwm2mSecurity_FindByAddress(Lwm2mCoreContext* context,
                                                  const lwm2m::Address* address, int priority);
int Lwm2mSecurity_GetShortServerIdByAddress(Lwm2mCoreContext* context,
                                            const lwm2m::Address* address, int priority);  // or -1
// Not while the agent is registered with that account's server.
bool Lwm2mSecurity_IsBootstrapServer(Lwm2mCoreContext* context, const lwm2m::Address* address);

// 0; -1, without the call, when something is missing or an id is 0xFFFF.
int MGMTData_CallInitFunction(TarnStaticClient* client, lwm2m::InitFn function, int object,
                              int instance);
