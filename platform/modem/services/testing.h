// For tests of everything that the modem does: a client of one of its services that sees each byte,
// and scripts. Time is virtual and moves while somebody waits.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "platform/modem/services/service.h"

namespace testing_modem {

using modem::Bytes;

// Runs a script that has to be right.
inline void run(std::string_view script) {
    std::string fault;
    EXPECT_TRUE(modem::run_script(script, &fault)) << fault;
}

// The ways in which a service leaves its clients alone, each with the seconds until it answers as
// ever: late, restarted, restarted twice; then the first answer to each of its messages is lost,
// late or a refusal.
inline std::vector<std::pair<std::string, int>> mishaps(const std::string& name,
                                                        pcx_service_object service) {
    const std::string down = "down " + name + '\n', up = "up " + name + '\n';
    const auto answers = [&](const std::string& how, const char* value) {
        std::string steps = down;
        for (const pcx_idl::Message& each : service->messages) {
            if (each.kind != kPcxRequest) continue;
            steps += how + ' ' + name + ' ' + std::to_string(each.id) + value + '\n';
        }
        return steps + up;
    };
    return {
        {down + "at 25 " + up, 25},
        {down + up, 0},
        {down + up + "at 0.5 " + down + "at 0.8 " + up, 1},
        {answers("lose", ""), 0},
        {answers("late", " 1500"), 2},
        {answers("fail", " 93"), 0},
    };
}

class Client : public modem::Client {
  public:
    explicit Client(pcx_service_object object, std::uint32_t instance = 0)
        : object_(object), service_(*modem::find_service(pcx_idl_service_id(object), instance)) {
        service_.attach(*this);
    }
    ~Client() override { service_.detach(*this); }

    // Sends a request and gives the elements of its response; nothing when none comes within `ms`.
    Bytes ask(std::uint16_t message, const Bytes& elements = {}, std::uint32_t ms = 1000) {
        Bytes request(pcx_header::kSize + elements.size());
        ByteWriter out(request);
        pcx_header{kPcxRequest, ++transaction_, message,
                   static_cast<std::uint16_t>(elements.size())}
            .write(out);
        out.bytes(elements);
        service_.request(*this, request);
        return next(kPcxResponse, message, ms);
    }
    // The elements of the next indication of that number.
    Bytes indication(std::uint16_t message, std::uint32_t ms = 1000) {
        return next(kPcxIndication, message, ms);
    }

    // The same with structures.
    template <class Response, class Request>
    Response ask(std::uint16_t message, const Request& request) {
        return decoded<Response>(kPcxResponse, message, ask(message, encoded(message, request)));
    }
    template <class Response>
    Response ask(std::uint16_t message) {
        return decoded<Response>(kPcxResponse, message, ask(message));
    }
    template <class Indication>
    Indication indication(std::uint16_t message, std::uint32_t ms = 1000) {
        const Bytes elements = indication(message, ms);
        EXPECT_FALSE(elements.empty()) << "indication " << message << " has not come";
        return decoded<Indication>(kPcxIndication, message, elements);
    }

  private:
    struct Message {
        pcx_header header;
        Bytes elements;
    };

    void deliver(std::span<const std::uint8_t> message) override {
        ByteReader in(message);
        pcx_header header;
        ASSERT_TRUE(header.read(in));
        const auto elements = in.rest();
        received_.push_back({header, Bytes(elements.begin(), elements.end())});
    }

    Bytes next(std::uint8_t kind, std::uint16_t message, std::uint32_t ms) {
        for (std::uint32_t waited = 0; waited <= ms; ++waited) {
            const auto found = std::ranges::find_if(received_, [&](const Message& each) {
                return each.header.kind == kind && each.header.message == message &&
                       (kind != kPcxResponse || each.header.transaction == transaction_);
            });
            if (found != received_.end()) {
                const Bytes elements = std::move(found->elements);
                received_.erase(found);
                return elements;
            }
            hw::busy_wait(hw::kCountsPerSecond / 1000);
        }
        return {};
    }

    template <class Request>
    Bytes encoded(std::uint16_t message, const Request& request) const {
        Bytes bytes(pcx_idl_message_most(object_, kPcxRequest, message));
        std::uint32_t length = 0;
        EXPECT_EQ(kPcxOk,
                  pcx_idl_message_encode(object_, kPcxRequest, message, &request, sizeof request,
                                         bytes.data(), bytes.size(), &length));
        bytes.resize(length);
        return bytes;
    }

    template <class Structure>
    Structure decoded(std::uint8_t kind, std::uint16_t message, const Bytes& bytes) const {
        Structure structure{};
        const std::int32_t result = pcx_idl_message_decode(
            object_, kind, message, bytes.data(), bytes.size(), &structure, sizeof structure);
        EXPECT_EQ(kPcxOk, result) << "message " << message << " of " << bytes.size() << " bytes";
        return structure;
    }

    const pcx_service_object object_;
    modem::Service& service_;
    std::uint16_t transaction_ = 0;
    std::deque<Message> received_;
};

}  // namespace testing_modem
