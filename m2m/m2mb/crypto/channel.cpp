#include "m2m/m2mb/crypto/channel.h"

#include <algorithm>
#include <string_view>

#include "core/securemsm/trix/trix.h"
#include "core/securemsm/vaultcom/vaultcom.h"
#include "m2m/m2mb/crypto/secret.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"
#include "platform/secure/icrypto/icrypto.h"

TRACE_SOURCE("m2mb_crypto", TC_GENERIC);

namespace {

constexpr char kImageFolder[] = "/firmware/image";
constexpr char kSender[] = "send_cmd_to_tz";
constexpr std::uint32_t kLogResponseSize = icrypto::kResponseHeader + icrypto::kLogSize + 4;

// Both are kept for good once the channel is open.
struct {
    m2mb::StaticMutex opening;
    VaultCom_handle* application;
    trix_object service;
} g;

bool is_open() { return !trix_is_null(g.service); }

int open_service(trix_object* service) {
    trix_object opened;
    if (const int error = dxi_TRIXInvoke_GetOpener(&opened)) {
        TRACE(ERROR,
              "Function : init_crypto_lib.  Result [ FAIL ] Error: dxi_TRIXInvoke_GetOpener  "
              "failed with err with %d",
              error);
        return error;
    }
    const trix::Ref opener(opened);
    const int error = IOpener_open(opener.get(), icrypto::kService, service);
    if (error != 0) {
        TRACE(ERROR,
              "Function : init_crypto_lib.  Result [ FAIL ] Error: dxi_IOpener_open  failed with "
              "err with %d",
              error);
    }
    return error;
}

int invoke(const void* command, std::uint32_t command_length, void* response,
           std::uint32_t response_length) {
    trix_arg args[] = {trix_in(&icrypto::kSendWord, sizeof icrypto::kSendWord),
                       trix_in(command, command_length), trix_out(response, response_length)};
    return trix_invoke(g.service, icrypto::kSend, args, icrypto::kSendCounts);
}

void trace_lines(std::string_view log) {
    const int length = log.size();
    for (int count = 0; !log.empty(); ++count) {
        const std::string_view line = log.substr(0, log.find('\n'));
        log.remove_prefix(std::min(log.size(), line.size() + 1));
        char text[128] = {};
        line.copy(text, sizeof text - 1);
        TRACE(LOG, " [%04d\\%04d] TZ_LOG:  %s", length, count, text);
    }
}

void fetch_log() {
    TRACE(DEBUG, " Function: {%s} -> LOG.Start\n", kSender);
    constexpr std::uint32_t kCommand = icrypto::kFetchLog;
    const crypto::Secret response(kLogResponseSize);
    if (!response) {
        TRACE(ERROR,
              " Function: {%s} -> LOG. Result: [FAIL]  Error: rcv_log_buf Memory allocation error "
              "\n",
              kSender);
        return;
    }
    if (const int error = invoke(&kCommand, sizeof kCommand, response.data(), response.size())) {
        TRACE(ERROR, "Function: {%s} TZA call: [ FAIL ] - Error : [%d] \n", kSender, error);
        return;
    }
    ByteReader in(response.bytes());
    in.skip(icrypto::kResponseHeader);
    const auto text = in.bytes(icrypto::kLogSize);
    const std::uint32_t length = in.le32();
    TRACE(DEBUG, " Function: {%s} LOG OUTPUT resp->log_len=%d\n", kSender, int(length));
    trace_lines({reinterpret_cast<const char*>(text.data()), std::min(length, icrypto::kLogSize)});
}

}  // namespace

int init_crypto_lib() {
    TRACE(DEBUG, " Function : {%s} Start  crypto_lib_init=%d", __func__, is_open());
    const ::Lock lock(g.opening);
    if (is_open()) return 0;

    VaultCom_handle* application = nullptr;
    if (const int error = dxi_VaultCom_start_app(&application, kImageFolder, icrypto::kName, 0)) {
        TRACE(ERROR,
              "Function : init_crypto_lib. Result [ FAIL ] Error: dxi_VaultCom_start_app FAILED  "
              "with  err %d",
              error);
        return error;
    }
    trix_object service{};
    if (const int error = open_service(&service)) {
        dxi_VaultCom_shutdown_app(application);
        return error;
    }
    g.application = application;
    g.service = service;
    return 0;
}

int send_cmd_to_tz(const void* command, std::uint32_t command_length, void* response,
                   std::uint32_t response_length) {
    if (const int error = is_open() ? 0 : init_crypto_lib()) {
        TRACE(ERROR, " Function: {%s} -> Impossible to open TZA: err %d  \n", kSender, error);
        return error;
    }
    const int result = invoke(command, command_length, response, response_length);
    if (result != 0)
        TRACE(ERROR, " Function: {%s} -> LOG. Result: [FAIL] = %d \n", kSender, result);
    fetch_log();
    return result;
}
