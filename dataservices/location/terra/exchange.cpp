#include "dataservices/location/terra/exchange.h"

#include "dataservices/location/net/trust.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/task/log.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

IOTAPP_LOG_SOURCE("TerraWwanDataRequest");

namespace geon_terrawwan {
namespace {

using enum TERRAWWAN_DOWNLOAD_STATUS;

constexpr std::uint16_t kPort = 443;
constexpr int kConnectAttempts = 2;
constexpr std::uint32_t kTimeoutMs = 45'000;  // some networks need ten seconds without a loss
constexpr std::uint8_t kConnectPolls = 60;    // half a minute
constexpr std::uint16_t kBodyBytes = 10'240, kHeaderBytes = 1024, kFragmentBytes = 4096;
constexpr std::uint16_t kRsaWithAes128CbcSha = 0x002F;
constexpr std::uint32_t kHttpOk = 200, kHttpBadRequest = 400, kHttpUnavailable = 503;

std::string_view host_of(std::string_view url) {
    for (const std::string_view scheme : {"https://", "http://"}) {
        if (url.starts_with(scheme)) url.remove_prefix(scheme.size());
    }
    url = url.substr(0, url.find('/'));
    const bool has_port = std::ranges::count(url, ':') == 1;  // more make an IPv6 address
    return has_port ? url.substr(0, url.find(':')) : url;
}

void log_refusal(const httpc_response& response) {
    if (response.status == kHttpUnavailable) {
        const auto wait =
            loc_util_http_header_value("Retry-After:", {response.header, response.header_length});
        LOC_LOG(ERROR, "the server is not available, retry after %d sec",
                loc_util_string_to_int(wait.value_or("")));
    } else if (response.status == kHttpBadRequest) {
        LOC_LOG(ERROR, "the server has not understood the request");
    } else {
        LOC_LOG(ERROR, "HTTP status %u is not handled", response.status);
    }
}

}  // namespace

void TerraWwanDataRequest::doDownloadTerraWwanData(std::string_view url,
                                                   std::span<const std::uint8_t> request) {
    hasEnded_ = false;
    Status status = dxi_Net_HTTPc_Start() == httpc::kOk ? connect(url) : kNoConnection;
    if (status == kSuccess) status = send(request);
    if (status != kSuccess) end(status);
}

void TerraWwanDataRequest::release() {
    if (session_ != 0) dxi_Net_HTTPc_Free_sess(std::exchange(session_, 0));
    if (object_ != 0) dxi_Net_SSL_Obj_Free(std::exchange(object_, 0));
}

void TerraWwanDataRequest::http_client_cb(void* self, int state, const httpc_response* piece) {
    auto& exchange = *static_cast<TerraWwanDataRequest*>(self);
    if (exchange.hasEnded_) return;
    if (state >= httpc::kComplete) return exchange.collect(state, *piece);
    LOC_LOG(ERROR, "the answer has not come whole: %d", state);
    exchange.end(kBadResponse);
}

Status TerraWwanDataRequest::connect(std::string_view url) {
    char host[256] = "";
    host_of(url).copy(host, sizeof host - 1);
    sock::Address address;
    if (net_.LocNetIface_gethostbyname(host, &address) != 0) return kNoConnection;
    for (int attempt = 0; attempt < kConnectAttempts && net_.isConnected(); ++attempt) {
        if (const Status status = openSession(host); status != kSuccess) return status;
        const int result = dxi_Net_HTTPc_Connect_Address(session_, host, kPort, address);
        if (result == httpc::kOk) return kSuccess;
        LOC_LOG(ERROR, "no connection to %s: %d", host, result);
        if (result != httpc::kTlsFailed) break;
        release();
    }
    return kNoConnection;
}

Status TerraWwanDataRequest::openSession(const char* host) {
    ssl_config tls{};
    tls.version = ssl::kTls12;
    tls.ciphers[0] = kRsaWithAes128CbcSha;
    tls.verify.checks_time = 1;
    tls.max_fragment = kFragmentBytes;
    object_ = loc::make_trusting_object("/datatx/ca_list.bin", "loc_terra_ca_list");
    if (object_ == 0 || !loc::expect_host(tls, host)) return kTlsFailed;
    session_ =
        dxi_Net_HTTPc_New_sess(kTimeoutMs, object_, http_client_cb, this, kBodyBytes, kHeaderBytes);
    httpc_config patient{};
    patient.connect_polls = kConnectPolls;
    const bool is_ready = session_ != 0 &&
                          dxi_Net_HTTPc_Configure_SSL(session_, &tls) == httpc::kOk &&
                          dxi_Net_HTTPc_Configure(session_, &patient) == httpc::kOk;
    return is_ready ? kSuccess : kNoConnection;
}

Status TerraWwanDataRequest::send(std::span<const std::uint8_t> request) const {
    const bool is_sent =
        dxi_Net_HTTPc_Add_Header_Field(session_, "Content-Type", "application/octet-stream") ==
            httpc::kOk &&
        dxi_Net_HTTPc_Add_Header_Field(session_, "User-Agent", "Satrix/1.00 ") == httpc::kOk &&
        dxi_Net_HTTPc_Set_Body(session_, request.data(), request.size()) == httpc::kOk &&
        dxi_Net_HTTPc_Request(session_, httpc::kPost, "/uds/v4?terraclientv4") == httpc::kOk;
    return is_sent ? kSuccess : kSendFailed;
}

void TerraWwanDataRequest::collect(int state, const httpc_response& piece) {
    if (piece.status != kHttpOk) {
        log_refusal(piece);
        return end(kBadResponse);
    }
    if (piece.length > kBodyBytes - response_.size() ||
        !response_.append({reinterpret_cast<const std::uint8_t*>(piece.data), piece.length})) {
        LOC_LOG(ERROR, "there is no room for the answer");
        return end(kBadResponse);
    }
    if (state == httpc::kMore) return;
    if (response_.empty()) LOC_LOG(ERROR, "EMPTY response");
    end(response_.empty() ? kBadResponse : kSuccess);
}

void TerraWwanDataRequest::end(Status status) {
    if (!std::exchange(hasEnded_, true)) ended_(status, argument_);
}

}  // namespace geon_terrawwan
