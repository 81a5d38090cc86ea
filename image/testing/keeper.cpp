// Gives the login that it is told to each service of the module that takes one:
//
//     AT#LOGIN="password"      a data call, a context, a request's header, a key for HMAC, a table
//     of #LOGIN: 111111           TLS keys, and an item of secure storage
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/netservice/httpc/dxi_httpc.h"
#include "m2m/m2mb/crypto/crypto.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

namespace {

// Shared by all the steps below: log_in fills it before the first of them runs, and strlen needs
// the terminating zero, so a login has at most 31 characters.
char password[32];
M2MB_PDP_T* contexts;

// The chain of && stops at the first call that fails, so the handle is there before the parameters
// are set, and both are set before the call starts.
bool start_call() {
    dss_handle call;
    const dss_value user{"me", 2}, secret{password, std::int32_t(std::strlen(password))};
    return dxi_DSS_Get_Data_Srvc_Hndl([](dss_handle, void*, dss_event, dss_payload*) {}, nullptr,
                                      &call) == 0 &&
           dxi_DSS_Set_Data_Call_Param(call, kDssUserName, &user) == 0 &&
           dxi_DSS_Set_Data_Call_Param(call, kDssPassword, &secret) == 0 &&
           dxi_DSS_Start_Data_Call(call) == 0;
}

// The init has to come first, as it fills the handle that the activation takes.
bool activate_context() {
    return m2mb_pdp_init(
               &contexts, [](M2MB_PDP_T*, std::uint32_t, std::uint8_t, void*) {}, nullptr) ==
               m2mb::kDone &&
           m2mb_pdp_activate(contexts, 4, "other", "me", password, M2MB_PDP_IPV4) == m2mb::kDone;
}

bool fill_header() {
    const httpc_sess session = dxi_Net_HTTPc_New_sess(
        0, 0, [](void*, int, const httpc_response*) {}, nullptr, 64, 64);
    return dxi_Net_HTTPc_Add_Header_Field(session, "Authorization", password) == 0;
}

bool authenticate() {
    std::uint8_t mac[32];
    return m2mb_crypto_hmac(M2MB_CRYPTO_MD_SHA256, password, std::strlen(password), "text", 4,
                            mac) != nullptr;
}

bool store_key() {
    // Two digits for each character, and 8 more for "me:" and the terminating zero: 31 characters
    // take 3 + 62 + 1 = 66 of the 72 bytes.
    char table[2 * sizeof password + 8];
    std::uint32_t used = module::print(table, sizeof table, "me:");
    // Counts what is written so far, so that each pair of digits lands behind the last: "ab" gives
    // "me:6162" and 7.
    for (const char* one = password; *one != '\0'; ++one) {
        used += module::print(table + used, sizeof table - used, "%02X", *one);
    }
    return m2mb_ssl_cert_store(M2MB_SSL_PSK_TABLE, {.psk_table = {table, used}}, "own") == 0;
}

bool keep() {
    M2MB_SECURE_MS_T* item;
    // Writes the whole array, not just the text, so the item's size doesn't depend on the login's
    // length.
    return m2mb_secure_ms_open(&item, 1, 7, M2MB_SECURE_MS_CREATE) == m2mb::kDone &&
           m2mb_secure_ms_write(item, password, sizeof password) == m2mb::kDone &&
           m2mb_secure_ms_close(item) == m2mb::kDone;
}

bool log_in(char** parameters, sample::Line& answer) {
    if (!sample::read_text(parameters[0], password)) return false;
    answer.add("#LOGIN: ");
    // The order here is the order of the digits. A step that fails doesn't keep the later ones
    // from running: 111011 means that only authenticate failed.
    for (const auto step :
         {start_call, activate_context, fill_header, authenticate, store_key, keep}) {
        answer.add("%d", step());
    }
    return true;
}

constexpr sample::Command kCommands[] = {{"#LOGIN", 1, log_in}};

}  // namespace

void module_main() { (void)sample::offer(kCommands); }
