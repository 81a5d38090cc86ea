// The core's accounts know a server's address, whether it is secure, and its credentials for good;
// the network layer only while something is under way.
#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/coap/engine.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/push/push.h"

TRACE_SOURCE("coap_abstraction", TC_LWM2M);

namespace lwm2m {
namespace {

void store_credentials(CoapLayer& layer, NetworkAddress* peer, int short_server_id) {
    Wiped<Key> identity, key;
    char* const text = reinterpret_cast<char*>(identity.value.bytes);
    int length = 0;
    // For a peer without security, or if the look-up returns anything but 0, the peer keeps what
    // it had.
    if (peer->is_secure() &&
        Lwm2m_GetAllPSKInfo(layer.context, short_server_id, text, key.value.bytes, &length) == 0) {
        NetworkAddress_StorePSK(peer, text, std::span(key.value.bytes).first(length));
    }
}

template <typename Test>
const Account* find_account(const CoapLayer& layer, Test is_it) {
    return layer.context != nullptr ? find_entry<Account>(layer.context->accounts, is_it) : nullptr;
}

AddressPtr peer_of_server(CoapLayer& layer, int short_server_id) {
    char uri[kUriSize];
    if (Lwm2m_GetServerURI(layer.context, short_server_id, uri, sizeof uri) <= 0) return nullptr;
    return peer_of_uri(layer, uri, short_server_id);
}

}  // namespace

// The account's address counts, not a new look-up: by that one the core knows its server.
AddressPtr peer_of_uri(CoapLayer& layer, std::string_view uri, int short_server_id) {
    const Account* named = Lwm2mSecurity_FindAccount(layer.context, short_server_id);
    // With an id, only the account of that id will do; with kNoId, the first resolved one with the
    // same authority. An unresolved account is passed over, since its address cannot be used yet.
    const Account* account = find_account(layer, [&](const Account& one) {
        return one.is_resolved && authority_of(one.uri) == authority_of(uri) &&
               (short_server_id == kNoId || &one == named);
    });
    AddressPtr peer =
        account != nullptr ? address_of(account->address) : NetworkAddress_Resolve(uri);
    if (peer == nullptr) return nullptr;
    // An id says whose credentials to use. Without one they are looked for by address, and only if
    // the peer is secure and has none.
    if (short_server_id != kNoId) {
        store_credentials(layer, peer.get(), short_server_id);
    } else if (peer->is_secure() && !peer->has_psk()) {
        identify_sender(&layer, peer.get());
    }
    return peer;
}

// The owner must be the CoapLayer, because the cast is unchecked. A sender whose address belongs
// to no account is left as it is.
void identify_sender(void* owner, NetworkAddress* sender) {
    CoapLayer& layer = *static_cast<CoapLayer*>(owner);
    if (layer.context == nullptr) return;
    const Account* account =
        Lwm2mSecurity_FindByAddress(layer.context, &sender->address, kPreferRegistered);
    if (account == nullptr) return;
    // Before the credentials: store_credentials does nothing for a peer that is not secure.
    sender->address.secure = account->address.secure;
    store_credentials(layer, sender, account->short_server_id);
}

// Of servers that share a number, a management server.
AddressPtr peer_of_number(CoapLayer& layer, std::string_view number) {
    // The first round skips bootstrap servers, the second takes them too. If a bootstrap account
    // stands first in the list and a management account has the same number, the first round still
    // finds the latter.
    for (const bool takes_bootstrap_server : {false, true}) {
        const Account* account = find_account(layer, [&](const Account& one) {
            return are_same_number(one.sms_number, number) &&
                   (takes_bootstrap_server || !one.is_bootstrap_server);
        });
        if (account != nullptr) return peer_of_server(layer, account->short_server_id);
    }
    return nullptr;
}

// The result says whether the number belongs to this server, not whether an address was found:
// with a matching number but no peer it is true, and source stays as it was.
bool coap_SetSmsServerAddress(CoapLayer& layer, AddressPtr* source, int server_instance,
                              std::string_view number) {
    const int short_server_id = Lwm2mServer_GetShortServerId(layer.context, server_instance);
    const Account* account =
        short_server_id >= 0 ? Lwm2mSecurity_FindAccount(layer.context, short_server_id) : nullptr;
    if (account == nullptr || !are_same_number(account->sms_number, number)) return false;
    if (AddressPtr server = peer_of_server(layer, short_server_id)) *source = std::move(server);
    return true;
}

void coap_UpdateWakeUp(CoapLayer& layer, int server_instance) {
    if (Lwm2mServer_SetWakeUpTime(layer.context, server_instance, Lwm2mCore_GetTickCountMs()) < 0) {
        AGENT_TRACE(ERROR, "Failed update SMS WakeUP timestamp for ServerInstance %d.",
                    server_instance);
    }
}

}  // namespace lwm2m
