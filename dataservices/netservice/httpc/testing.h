// For tests of what uses HTTP: a session that collects its responses.
#pragma once

#include <optional>
#include <string>

#include "dataservices/netservice/httpc/httpc.h"
#include "dataservices/netservice/start/testing.h"

namespace testing_http {

struct Response {
    int state = httpc::kMore;  // the last one
    std::uint32_t status = 0;
    std::string headers, body;
};

class Session {
  public:
    explicit Session(ssl_obj_hndl object = 0, std::uint32_t timeout_ms = 0,
                     std::uint16_t body_size = 5000)
        : handle_(dxi_Net_HTTPc_New_sess(timeout_ms, object, collect, this, body_size, 64)) {}
    Session(const Session&) = delete;
    ~Session() { dxi_Net_HTTPc_Free_sess(handle_); }
    operator httpc_sess() const { return handle_; }

    Response fetch(const std::string& url, httpc::Command command = httpc::kGet) {
        response_ = {};
        const int result = dxi_Net_HTTPc_Request(handle_, command, url.c_str());
        EXPECT_EQ(result, 0) << url;
        while (result == 0 && response_.state == httpc::kMore) testing_net::settle();
        return response_;
    }

  private:
    static void collect(void* self, int state, const httpc_response* piece) {
        Response& response = static_cast<Session*>(self)->response_;
        EXPECT_EQ(response.state, httpc::kMore) << "a piece behind the last";
        response.state = state;
        response.status = piece->status;
        response.headers.append(std::string_view(piece->header, piece->header_length));
        response.body.append(std::string_view(piece->data, piece->length));
    }

    const httpc_sess handle_;
    Response response_;
};

}  // namespace testing_http
