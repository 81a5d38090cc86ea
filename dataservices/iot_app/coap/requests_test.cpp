// What a module may do wrong. Its good days are in image/coap_test.cpp.
#include "core/kernel/module/testing.h"
#include "dataservices/iot_app/coap/testing.h"
#include "dataservices/iot_app/coap/transaction.h"

namespace {

using namespace coap;
using testing_coap::Client;
using testing_coap::Scripted;
using testing_module::Guest;

// Lets simulated modules call the CoAP requests by number and checks what they are refused and
// what is left after them. Module keeps its arguments in the module's own memory and wraps the
// usual steps, which must come in the order create, offer the region, connect, make, send; open()
// does the first three. Scripted plays the peer, and Client stands for the firmware's own use of
// CoAP. This array lies outside each module's memory, so a request that is given its address has
// to fail and leave the text unchanged.
char foreign[sizeof(coap_message)] = "of the firmware";

void run(const std::function<void()>& body) {
    testing_clock_vote::run([&] {
        testing_module::start({});
        testing_ssl::start();
        testing_coap::start();
        body();
    });
}

// Its routine is callback and dispatcher, so `calls` gets the callback and then its words.
struct Module : Guest {
    template <typename Function>
    Function routine() const {
        // One routine in the module's memory serves as both kinds of callback, hence the cast to
        // whatever type is asked for.
        return reinterpret_cast<Function>(memory->routine);
    }
    std::uint32_t call(std::uint32_t function, std::uint32_t a = 0, std::uint32_t b = 0) {
        std::uint32_t result = 0;
        EXPECT_TRUE(modules::call(id(), function, {a, b, 0, 0, 0}, &result));
        return result;
    }
    // Taken before and after an exchange, this shows whether all of the region's memory came back.
    std::uint32_t free_bytes() { return call(memory->free_in_region); }

    int create(coap_request_callback callback) {
        // The result's place must be the module's too, as the request would refuse an address on
        // the test's stack.
        auto* const out = put(coap_session_id{});
        const int result =
            ask(66358, out, put(coap_session_config{nullptr, 4, 2, 1.5, 100, 0, callback}),
                memory->routine);
        session = *out;
        return result;
    }
    int connect(std::uint16_t port, coap_connection_request request = {}) {
        request.family = sock::kInet;
        request.peer_port = port;
        // Only filled in when missing, so that a test can pass an address of its own, such as a
        // foreign one.
        if (request.peer_address == nullptr) request.peer_address = *put("127.0.0.1");
        return ask(66361, session, put(request));
    }
    void open(std::uint16_t port) {
        ASSERT_EQ(create(routine<coap_request_callback>()), 0);
        ASSERT_EQ(call(memory->offer_region, session, net::kRegionCoap), 0u);
        ASSERT_EQ(connect(port), 0);
    }
    coap_message* make() {
        auto** const out = put<coap_message*>(nullptr);
        // Null stands for any failure, which lets a test call this until the region is used up.
        return ask(66362, session, out, kConfirmable, kGet) == 0 ? *out : nullptr;
    }
    int send(coap_message* message, coap_send_parameters parameters = {}) {
        // A null callback is replaced by the module's routine, so a test cannot send without one
        // through this helper.
        if (parameters.callback == nullptr)
            parameters.callback = routine<coap_transaction_callback>();
        return ask(66363, session, message, put(parameters), memory->routine);
    }

    coap_session_id session = 0;
};

TEST(CoapRequests, AllThatACallbackReadsIsTheModulesUntilItReturns) {
    run([] {
        Scripted peer;
        Module module;
        module.open(peer.port());
        // Measured before the message is made, so the final comparison covers message, info and
        // answer together.
        const std::uint32_t full = module.free_bytes();
        coap_message* const message = module.make();
        module.on_call = [&] {
            const dxi::Words words = module.calls.back();
            // The session is destroyed from within its own callback. The pause then gives the
            // clean-up time to free too much, before the pointers are looked at.
            EXPECT_EQ(module.request(66359, module.session), 0);
            testing_kernel::sleep_ms(1000);
            auto* const info = reinterpret_cast<coap_transaction_info*>(words[2]);
            auto* const answer = reinterpret_cast<coap_message*>(words[3]);
            // Checks each block and text that a callback may follow, not just the two pointers it
            // was given.
            for (const void* part : std::initializer_list<const void*>{
                     info, answer, answer->payload, answer->location_path,
                     answer->location_path->text}) {
                EXPECT_TRUE(kron_module_may_write(dxi::to_word(part), 1));
            }
            EXPECT_NE(kernel::byte_block_size(info), 0u);
            EXPECT_EQ(info->message, message);
            EXPECT_EQ(answer->location_path->view(), "rd");
            // Message and answer can still be freed by their owner although the session has been
            // destroyed. The info is not freed here, yet free_bytes() at the end expects its
            // memory back.
            EXPECT_EQ(module.request(66364, module.session, message), 0);
            EXPECT_EQ(module.request(66364, module.session, answer), 0);
        };
        ASSERT_EQ(module.send(message), 0);
        peer.receive();
        // The byte 0x82 is an option with delta 8, Location-Path, and length 2, so "rd" is its
        // segment; 0xFF starts the payload.
        peer.answer(kAcknowledgement, kCreated, "\x82rd\xffpayload");
        // Longer than the pause inside the callback, so that the callback has returned before the
        // counts are compared.
        testing_kernel::sleep_ms(2000);
        EXPECT_EQ(module.calls.size(), 1u);
        EXPECT_EQ(module.free_bytes(), full);
        EXPECT_FALSE(net_utils_find_shm_region(module.session, net::kRegionCoap));
    });
}

TEST(CoapRequests, FollowNoPointerIntoTheFirmware) {
    run([] {
        Scripted peer;
        Module module;
        // The callback is outside the module, so wrap() cannot register it and no session is made.
        EXPECT_EQ(module.create(reinterpret_cast<coap_request_callback>(foreign)), -1);
        module.open(peer.port());
        const coap_session_id session = module.session;
        coap_message* const message = module.make();
        const auto* const bytes = reinterpret_cast<std::uint8_t*>(foreign);

        for (int kind = 0; kind <= 16; ++kind) {
            // Setting kind 7 succeeds even with a foreign pointer. Reading it below is refused
            // like the others, since there the call would have to write through the pointer.
            EXPECT_EQ(module.ask(66365, session, message, kind, foreign, 4), kind == 7 ? 0 : 28)
                << kind;
        }
        for (const int kind : {3, 7, 12, 13}) {
            EXPECT_EQ(module.ask(66366, session, message, kind, foreign, 0), 28) << kind;
        }
        // First a foreign payload with a good message, then a good payload with a foreign message:
        // either pointer alone is enough for a refusal.
        EXPECT_EQ(module.ask(66367, session, message, foreign, 4), 28);
        EXPECT_EQ(module.ask(66367, session, foreign, module.put("x"), 1), 28);
        EXPECT_EQ(module.ask(66364, session, foreign), 28);
        EXPECT_EQ(module.send(message, {nullptr, bytes, 4, nullptr, nullptr}), 28);

        // Restores the message after each damage, so that every case has just one thing wrong.
        const coap_message sound = *message;
        const auto node = [&](const char* text) {
            return module.put(coap_option_node{nullptr, false, 4, text});
        };
        const std::function<void()> damages[] = {
            [&] { message->uri_path = reinterpret_cast<coap_option_node*>(foreign); },
            [&] { message->uri_query = node(foreign); },
            [&] {
                // A node that is its own successor: all its memory is the module's, but a check
                // that walks to the end of the list would never return.
                message->location_path = node(*module.put("ring"));
                message->location_path->next = message->location_path;
            },
            [&] { coap_set_payload(message, bytes, 4); },
            [&] {
                message->buffer = const_cast<std::uint8_t*>(bytes), message->datagram_length = 4;
            },
        };
        for (const auto& damage : damages) {
            damage();
            EXPECT_EQ(module.send(message), 28);
            // Freeing follows the same pointers as sending and must refuse them as well. As it
            // fails, the message is still there for the next case.
            EXPECT_EQ(module.ask(66364, session, message), 28);
            *message = sound;
        }
        coap_set_uri_host(message, foreign);
        EXPECT_EQ(module.send(message), 28);
        *message = sound;
        message->type = kNonConfirmable;
        EXPECT_EQ(module.send(message, {reinterpret_cast<std::uint16_t*>(foreign), nullptr, 0,
                                        nullptr, nullptr}),
                  28);

        // Foreign pointers at each depth of a connection request: directly in it, in the
        // credentials, and as a server name with its length in the security record.
        coap_connection_request request{};
        request.peer_address = foreign;
        EXPECT_EQ(module.connect(1, request), 28);
        request = {};
        request.credentials = module.put(coap_credentials{nullptr, nullptr, foreign, nullptr});
        EXPECT_EQ(module.connect(1, request), 28);
        ssl_config config{};
        config.server_name = foreign;
        config.server_name_length = 4;
        request = {};
        request.security = module.put(config);
        EXPECT_EQ(module.connect(1, request), 28);
        // None of the refused sends may have let a datagram out before it failed.
        EXPECT_EQ(peer.receive(1), "");

        // What is changed after the send is not followed either.
        *message = sound;
        ASSERT_EQ(module.send(message), 0);
        // The message is spoilt while its transaction is still open. Destroying the session has to
        // end that transaction without following the new pointers.
        damages[0]();
        damages[3]();
        EXPECT_EQ(module.ask(66359, session), 0);
        EXPECT_STREQ(foreign, "of the firmware");
    });
}

TEST(CoapRequests, NameOnlyOwnSessionsWithAPool) {
    run([] {
        const Client of_firmware;
        Module owner, thief;
        ASSERT_EQ(owner.create(nullptr), 0);
        // The session is the module's own, but no region was offered for it, so there is nothing
        // to allocate a message from. The request after it needs no such memory and succeeds.
        EXPECT_EQ(owner.ask(66362, owner.session, owner.put(0), 0, 1), 101);
        EXPECT_EQ(owner.ask(66369, owner.session, 1, 0), 0);
        for (const coap_session_id id : {owner.session, coap_session_id{of_firmware}}) {
            // These are all the requests that name a session. Neither another module's session nor
            // the firmware's may be told from an unknown one.
            for (std::uint32_t request = 66359; request <= 66369; ++request) {
                EXPECT_EQ(thief.ask(request, id, thief.put(coap_message{})), 101) << request;
            }
        }
        // Numbers without a row get the kernel's failure, not one of this service's positive
        // codes.
        for (const std::uint32_t request : {66370, 66372}) EXPECT_EQ(owner.ask(request), -1);
    });
}

TEST(CoapRequests, AGreedyModuleLeavesRoomAndItsEndGivesAllBack) {
    run([] {
        Scripted peer;
        Module module;
        module.open(peer.port());
        const coap_session_id first = module.session;
        coap_message* const message = module.make();
        unsigned sent = 0;
        while (module.send(message) == 0) ++sent;
        // The limit on transactions has to be what stops the loop, not a lack of memory; that is
        // used up only afterwards.
        EXPECT_EQ(sent, kMostTransactions);
        while (module.make() != nullptr) continue;
        peer.receive();
        peer.answer(kAcknowledgement, kContent);
        // With the region full, the answer cannot be parsed into a record, so no callback is made.
        EXPECT_TRUE(module.calls.empty());

        int result = 0;
        while (module.create(nullptr) == 0) result = module.connect(peer.port());
        // The loop ends when create fails; by then the last connect must already have met the
        // limit on sockets.
        EXPECT_EQ(result, kSocketFailed);
        // Another module and the firmware can still connect while the greedy module holds all it
        // could get. Both are temporaries, so their sockets are gone before the count below.
        Module().open(peer.port());
        EXPECT_EQ(Client().connect("127.0.0.1", peer.port()), 0);
        module.stop();
        testing_kernel::sleep_ms(1000);
        EXPECT_FALSE(coap_session_exists(first));
        // The one socket left is the scripted peer's.
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
    });
}

TEST(CoapRequests, ASessionEndsWithAModuleThatMissedItsCallback) {
    run([] {
        Scripted peer;
        Module module;
        module.open(peer.port());
        coap_message message{};
        {
            const Held session = find_session(module.session);
            // Stopped while the test still holds the session, so the callback made next finds its
            // module gone. The session must end all the same once the hold is released.
            module.stop();
            Callbacks{.request = &message}.make(*session);
        }
        EXPECT_FALSE(find_record(module.session));
    });
}

TEST(CoapRequests, OthersGoOnDuringAHandshakeAndWhenItsModuleIsStopped) {
    run([] {
        testing_ssl::store_psk("keys", "me:0A0B");
        Scripted silent, peer;
        Client client;
        ASSERT_EQ(client.connect("127.0.0.1", peer.port()), 0);
        // True when a request of the firmware's client is answered within 0.1 seconds, which fails
        // if the handshake keeps others waiting.
        const auto is_served = [&] {
            const double start = testing_inet::now_s();
            client.request(kGet, "/a");
            peer.receive();
            peer.answer(kAcknowledgement, kContent);
            return client.next_answer().at_s - start < 0.1;
        };
        Module module;
        module.open(silent.port());
        coap_connection_request request{};
        request.family = sock::kInet;
        request.peer_port = silent.port();
        // The module connects in the background while the test goes on. The silent peer never
        // answers, so the handshake stays open until the module is stopped.
        module.begin([&] {
            auto* const block = module.memory->room;
            struct All {
                coap_connection_request request;
                ssl_config config;
                coap_credentials names;
                char address[12], key[8];
            };
            // The request and all it points to are laid out in the module's room, because a
            // pointer to the test's stack would be refused before any handshake began.
            All& all = *new (block) All{request, {}, {}, "127.0.0.1", "keys"};
            all.names.pre_shared_key = all.key;
            all.request.peer_address = all.address;
            all.request.security = &all.config;
            all.request.credentials = &all.names;
            EXPECT_EQ(module.request(66361, module.session, &all.request), kSecurityFailed);
        });
        // The first datagram of the handshake proves that it is under way; without this wait the
        // next checks could run too early.
        EXPECT_NE(silent.receive(), "");
        EXPECT_TRUE(is_served());
        const double start = testing_inet::now_s();
        module.stop();
        // Stopping has to break the handshake off instead of waiting for its timeout.
        EXPECT_LT(testing_inet::now_s() - start, 0.5);
        EXPECT_TRUE(is_served());
        EXPECT_FALSE(coap_session_exists(module.session));
        // Two scripted peers and the client remain, so the module's sockets have been closed.
        EXPECT_EQ(testing_inet::live_sockets(), 3u);
    });
}

}  // namespace
