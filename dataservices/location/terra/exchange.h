// One POST to the server, always by TLS on port 443.
#pragma once

#include "dataservices/location/net/net.h"
#include "dataservices/location/task/list.h"
#include "dataservices/netservice/httpc/dxi_httpc.h"

namespace geon_terrawwan {

// As the engine gets it.
enum class TERRAWWAN_DOWNLOAD_STATUS : std::int8_t {
    kTimedOut = -1,  // the data call has not come up
    kSuccess = 0,
    kNotStarted = 1,  // no memory, or banned
    kNoCells = 2,
    kNotEncoded = 3,
    kNoCall = 4,
    kTlsFailed = 5,
    kNoConnection = 6,
    kSendFailed = 7,
    kBadResponse = 8,
};
using Status = TERRAWWAN_DOWNLOAD_STATUS;

class TerraWwanDataRequest {
  public:
    // Once for each exchange, in the download task or that of the HTTP client: it only posts.
    using Ended = void (*)(Status status, void* argument);

    TerraWwanDataRequest(LocNetIface& net, Ended ended, void* argument)
        : net_(net), ended_(ended), argument_(argument) {}
    ~TerraWwanDataRequest() { release(); }

    // In the download task, while the call is up. It returns when the request is sent.
    void doDownloadTerraWwanData(std::string_view url, std::span<const std::uint8_t> request);
    // Gives up what still runs; no callback follows.
    void release();
    loc::List<std::uint8_t> takeResponse() {
        return std::exchange(response_, {});
    }  // after `release`

  private:
    static void http_client_cb(void* self, int state, const httpc_response* piece);
    Status connect(std::string_view url);
    Status openSession(const char* host);
    Status send(std::span<const std::uint8_t> request) const;
    void collect(int state, const httpc_response& piece);
    void end(Status status);

    LocNetIface& net_;
    const Ended ended_;
    void* const argument_;
    ssl_obj_hndl object_ = 0;
    httpc_sess session_ = 0;
    bool hasEnded_ = false;
    loc::List<std::uint8_t> response_;
};

}  // namespace geon_terrawwan
