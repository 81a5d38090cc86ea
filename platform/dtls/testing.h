// For tests: one end of a session, which keeps what it would send and what it has read.
#pragma once

#include <algorithm>
#include <deque>
#include <string>
#include <string_view>
#include <utility>

#include "platform/dtls/dtls.h"

namespace testing_dtls {

// A view, not a copy: the text has to outlive its use.
inline dtls::Bytes bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// The context hands `this` back to the handlers as `self`, so an End has to stay where it was
// built. One class serves as client and as server, and two with the defaults accept each other.
struct End {
    explicit End(std::string own_identity = "me", std::string own_key = "secret")
        : identity(std::move(own_identity)), key(std::move(own_key)) {}

    // Hands all that it has sent to the other end; answers the last result.
    int deliver_to(End& other) {
        int result = 0;
        // The result is that of the last datagram, or 0 if none was queued.
        for (const std::string& datagram : std::exchange(sent, {})) {
            result = other.context.handle(bytes(datagram));
        }
        return result;
    }
    void connect_to(End& server) {
        context.connect();
        // Ends when the client has nothing left to say, whether or not a session came about;
        // callers look at `connections`.
        while (!sent.empty()) {
            deliver_to(server);
            server.deliver_to(*this);
        }
    }

    std::string identity, key;
    std::deque<std::string> sent, read;
    int connections = 0;

    // Declared behind the strings and queues, so that they exist for as long as the context does.
    dtls::Context context{this, kHandlers};

  private:
    static int on_write(void* self, dtls::Bytes datagram) {
        static_cast<End*>(self)->sent.emplace_back(datagram.begin(), datagram.end());
        return datagram.size();
    }
    static int on_read(void* self, dtls::Bytes data) {
        static_cast<End*>(self)->read.emplace_back(data.begin(), data.end());
        return data.size();
    }
    static void on_event(void* self, int) { ++static_cast<End*>(self)->connections; }
    static int on_psk(void* self, dtls::PskQuestion question, dtls::Bytes given,
                      std::span<std::uint8_t> out) {
        const End& end = *static_cast<End*>(self);
        // Only the side that looks up a key checks the identity; the other one is asked for its
        // own.
        if (question == dtls::kKey && !std::ranges::equal(given, bytes(end.identity))) {
            return dtls::fatal_alert(dtls::kIllegalParameter);
        }
        const std::string& answer = question == dtls::kKey ? end.key : end.identity;
        std::ranges::copy(answer, out.begin());
        return answer.size();
    }
    static constexpr dtls::Handlers kHandlers = {on_write, on_read, on_event, on_psk};
};

}  // namespace testing_dtls
