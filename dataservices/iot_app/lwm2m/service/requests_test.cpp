// A customer module as an application.
#include "core/kernel/module/testing.h"
#include "dataservices/iot_app/coap/testing/testing.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/service/service.h"

namespace {

using namespace testing_client;

// Plays a customer module against a running client and a scripted server, and checks what each
// side gets to see. A Module registers itself, makes its requests by number with ask() and finds
// what the client told it in `calls`. Records for a request are built with put(), so that they lie
// in memory the module may use; this array does not, and serves as a bad pointer. run_served()
// brings up service, client and server before a test body runs. The same long scenario, live(), is
// run once for each generation.
alignas(8) char foreign[64];

// Its routine is callback and dispatcher, so `calls` gets the callback and then its words.
struct Module : testing_module::Guest {
    // Registers with 77 as user data, by which tests tell an event from an observer's call. The
    // region offered afterwards is the pool for records the client hands over; tests of a module
    // without one leave it out.
    explicit Module(bool has_pool = true) {
        auto* const out = put(lwm2m_handle{});
        EXPECT_EQ(ask(66308, out, 77, memory->routine, memory->routine), 0);
        handle = *out;
        if (has_pool) call(memory->offer_region, handle, net::kRegionLwm2m);
    }
    // Runs a function inside the module, with up to two words of its own and zeros for the rest.
    // Failing to run at all fails the test, apart from what the function returns.
    std::uint32_t call(std::uint32_t function, std::uint32_t a = 0, std::uint32_t b = 0) {
        std::uint32_t result = 0;
        EXPECT_TRUE(modules::call(id(), function, {a, b, 0, 0, 0}, &result));
        return result;
    }
    // Asks the kernel whether the module itself may read the address. The test could read it in
    // any case, so a plain access would prove nothing.
    bool has(const void* block) const {
        return modules::may_access(id(), dxi::to_word(block), 1, modules::Access::kRead);
    }
    template <class Record>
    Record* got() const {
        // The third word of the latest call is the record's address. A later call moves back() on,
        // so take the record before causing one.
        return reinterpret_cast<Record*>(calls.back()[2]);
    }

    // Builds an object with one instance. The count is separate from the list on purpose: a test
    // can claim two resources and link only one.
    template <class Data = lwm2m_data>
    Data* tree(std::uint16_t object, std::uint8_t instance, lwm2m_resource_info* first = nullptr,
               std::uint8_t count = 0) {
        using Instance = std::remove_pointer_t<decltype(Data::instances)>;
        return put(Data{nullptr, object, 1, put(Instance{nullptr, instance, count, first})});
    }
    template <class Id = std::uint16_t>
    lwm2m_id_list<Id>* path(std::uint16_t object, std::uint8_t instance, std::uint8_t resource) {
        return put(
            lwm2m_id_list<Id>{1, put(lwm2m_id_node<Id>{nullptr, 6, object, instance, resource})});
    }
    lwm2m_resource_info* number(std::uint16_t resource, int value) {
        return put(
            lwm2m_resource_info{nullptr, resource, LWM2M_TYPE_INTEGER, {value}, 0, 0, 0, 0, 0});
    }

    lwm2m_handle handle;
};

// The service is connected before the client starts, and the module is admitted once the client is
// managed, so the body can create a Module at once.
void run_served(const std::function<void(Manager&)>& body) {
    lwm2m_service_connect();
    run_managed(
        [&](Manager& server) {
            testing_module::admit();
            body(server);
        },
        {.config = "ACK_TIMEOUT=3000;"});
}

// The request numbers of one generation, in the order in which the tests list them.
struct Requests {
    std::uint32_t observe, cancel, create, remove, get, set;
};

// Follows one module through its life: create, answer a read, observe, set, get, and stop. Each
// step relies on the state left by the one before, so the order matters.
template <class Id, class Data>
void live(Manager& server, const Requests& ids) {
    Module module;
    const lwm2m_handle handle = module.handle;
    // Object 5 belongs to the client and may not be created by a module, while 3303 may. The
    // server learns of the new instance by a registration update.
    EXPECT_EQ(module.ask(ids.create, handle, module.tree<Data>(5, 0)), -8);
    ASSERT_EQ(module.ask(ids.create, handle, module.tree<Data>(3303, 2)), 0);
    ASSERT_EQ(server.next(), "POST /rd/5a");
    EXPECT_TRUE(server.last.payload.ends_with(",</3303/2>"));

    // The server gets only an acknowledgement at first, since the value has to come from the
    // module. The request arrives there as a record that it must be able to read.
    ASSERT_EQ(server.ask("get /3303/2/5700"), "ack");
    const lwm2m_info& request = *module.got<lwm2m_info>();
    ASSERT_TRUE(module.has(&request));
    EXPECT_EQ(module.calls.back()[3], 77u);
    lwm2m_app_data answer{
        1, 7, 3303, 2, request.resource_id, 0, 69, 0, request.msg_id_len, {}, 0, 0, 0, 0, nullptr};
    // The answer has to carry the id of the request, or the client could not match the two.
    std::ranges::copy(request.msg_id, answer.msg_id);
    lwm2m_value value{};
    value_set_float(21.5, &value);
    auto* const data = module.put(answer);
    // Encoding writes the payload's address and length straight into the message record, which the
    // next request then sends. The server sees 21.5 as text.
    ASSERT_EQ(module.ask(66324, handle, module.put(lwm2m_obj_info{7, 3303, 2, 5700, 0}),
                         module.put(value), 1, 0, 0, &data->payload, &data->payload_length),
              0);
    ASSERT_EQ(module.ask(66316, handle, data), 0);
    EXPECT_EQ(server.next(), "2.05 21.5");

    ASSERT_EQ(server.ask("post /15 11542 0x080309c10050c10102c10400"), "2.01 /15/3");
    ASSERT_EQ(module.ask(ids.observe, handle, module.memory->routine, module.path<Id>(15, 3, 5),
                         module.memory->routine),
              0);
    // Refused for its object, and the observation of /15/3/5 made just before stays in force, as
    // the next change shows.
    EXPECT_EQ(module.ask(ids.cancel, handle, module.path<Id>(5, 0, 0)), -8);
    EXPECT_EQ(server.ask("post /15/3/5"), "2.04");
    const Data& change = *module.got<Data>();
    ASSERT_TRUE(module.has(change.instances->resources));
    EXPECT_EQ(std::tuple(+change.instances->id, +change.instances->resources->value.boolean),
              std::tuple(3, 1));
    EXPECT_EQ(module.ask(ids.set, handle, module.tree<Data>(15, 3, module.number(1, 9), 1)), 0);
    EXPECT_EQ(server.ask("get /15/3/1"), "2.05 9");
    // The server created this instance, not the module. The answer is -7 rather than the -8 of a
    // forbidden object, so the refusal comes from the operation itself.
    EXPECT_EQ(module.ask(ids.remove, handle, module.path<Id>(15, 3, 0)), -7);

    auto** const out = module.put<Data*>(nullptr);
    ASSERT_EQ(module.ask(ids.get, handle, module.path<Id>(3, 0, 22), out), 0);
    const auto links = (*out)->instances->resources->value.children;
    // The nested array must be readable for the module too, not just the outer record.
    ASSERT_TRUE(module.has(links.array));
    EXPECT_EQ(std::pair(links.count, links.array->value.link), std::pair(1u, 0xFFFFFFFFu));

    while (!server.next(2).empty()) continue;
    // Messages still under way were drained above, so the next one is caused by the stop. The
    // module's /3303/2 is gone from it, and the server's /15/3 is still there.
    module.stop();
    ASSERT_EQ(server.next(), "POST /rd/5a");
    EXPECT_TRUE(server.last.payload.ends_with(",</15/3>"));
}

TEST(ModuleApplication, OfTheFirstGeneration) {
    run_served([](Manager& server) {
        live<std::uint8_t, lwm2m_data_v1>(server, {66310, 66311, 66312, 66313, 66314, 66315});
    });
}

TEST(ModuleApplication, OfTheSecondGeneration) {
    run_served([](Manager& server) {
        live<std::uint16_t, lwm2m_data>(server, {66338, 66339, 66340, 66341, 66342, 66343});
    });
}

// The module registers and creates 3303 while the bootstrap is still to come, and the lack of a
// pool must not hold that up. Afterwards a new object is refused, but another instance of 3303 is
// accepted.
TEST(ModuleApplication, WithoutAPoolItStillLetsTheBootstrapEnd) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager bootstrap, server;
        provision({.config = "MAX_BOOTSTRAP_WAIT_TIME=20;"});
        put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0));
        lwm2m_client_start();
        ASSERT_TRUE(within(20, lwm2m_client::is_ready));
        testing_module::admit();
        Module module(false);
        const auto create = [&](std::uint16_t object, std::uint8_t instance) {
            return module.ask(66340, module.handle, module.tree(object, instance));
        };
        EXPECT_EQ(create(3303, 0), 0);
        ASSERT_TRUE(bootstrap.next(30).starts_with("POST /bs?"));
        lead_to(server.uri(), bootstrap);
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        EXPECT_TRUE(server.last.payload.ends_with(",</3303/0>"));
        EXPECT_EQ(create(3304, 0), -13) << "its rights are the bootstrap server's to give";
        EXPECT_EQ(create(3303, 1), 0);
    });
}

TEST(ModuleApplication, WithoutAPoolItKeepsNoChangeFromTheOthers) {
    run_served([](Manager& server) {
        Module poor(false), module;
        ASSERT_EQ(server.ask("post /15 11542 0x080309c10050c10102c10400"), "2.01 /15/3");
        // The module without a pool observes first, so a failure to deliver to it would show up as
        // a missing call to the other.
        for (Module* const it : {&poor, &module}) {
            ASSERT_EQ(it->ask(66338, it->handle, it->memory->routine, it->path(15, 3, 5),
                              it->memory->routine),
                      0);
        }
        while (!server.next(2).empty()) continue;  // events come with the update
        // Events also land in `calls`, so the count is taken only after they have run dry. One
        // more call then means exactly the observed change.
        const std::size_t before = module.calls.size();
        EXPECT_EQ(server.ask("post /15/3/5"), "2.04");
        EXPECT_EQ(module.calls.size(), before + 1);
    });
}

// Notifications waiting for an acknowledgement must not use up the room for answers. 256
// confirmable ones are accepted, then 64 responses still are, and the 65th response gets
// LWM2M_NO_MEMORY.
TEST(ModuleApplication, AnswersAlsoWhileAllItsObserversHaveYetToAcknowledge) {
    run_served([](Manager& server) {
        Module module;
        ASSERT_EQ(module.ask(66340, module.handle, module.tree(3303, 0)), 0);
        ASSERT_EQ(server.next(), "POST /rd/5a");
        ASSERT_EQ(server.ask("get /3303/0/5700"), "ack");
        const lwm2m_info& request = *module.got<lwm2m_info>();
        lwm2m_app_data message{};
        message.msg_type = LWM2M_APP_NOTIFICATION;
        message.obj_mask = request.obj_mask;
        message.object_id = request.object_id;
        message.code = coap::kContent;
        message.is_confirmable = 1;
        message.msg_id_len = request.msg_id_len;
        std::ranges::copy(request.msg_id, message.msg_id);
        auto* const data = module.put(message);
        constexpr int kObservers = 256, kAnswers = 64;
        for (int i = 0; i < kObservers; ++i)
            ASSERT_EQ(module.ask(66316, module.handle, data), 0) << i;
        data->msg_type = LWM2M_APP_RESPONSE;
        for (int i = 0; i < kAnswers; ++i)
            ASSERT_EQ(module.ask(66316, module.handle, data), 0) << i;
        EXPECT_EQ(module.ask(66316, module.handle, data), LWM2M_NO_MEMORY);
    });
}

// That brings the handshake, for which its own thread may not use the client's key.
TEST(ModuleApplication, MaySayTheFirstWordBehindASleep) {
    testing_coap::Peer peer({"--psk", "0123456789abcdef"});
    peer.pause = [] { testing_kernel::sleep_ms(10); };
    lwm2m_service_connect();
    const auto live = [&] {
        start({.uri = "coaps://10.0.2.2:" + std::to_string(peer.secure_port()),
               .lifetime = 86400,
               .security =
                   R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"0123456789abcdef"})"});
        ASSERT_TRUE(peer.next_line("device").starts_with("device POST /rd?"));
        testing_module::admit();
        Module module;
        ASSERT_EQ(module.ask(66340, module.handle, module.tree(3303, 0)), 0);
        ASSERT_TRUE(peer.next_line("device").starts_with("device POST /rd/5a"));
        {
            // Puts the client in the state after a sleep: the session is closed and the engine is
            // woken to deal with it. The lock covers all of these changes and ends with the block,
            // because the engine needs it to go on while the test waits below.
            const lwm2m_client::EngineLock lock;
            lwm2m_server* const server = lwm2m_client::find_server(101);
            lwm2m_client_data.has_slept = true;
            server->has_connected = false;
            prv_closeServerSession(server);
            lwm2m_client::raise(LWM2M_STEP_IND);
        }
        ASSERT_TRUE(within(10, [] { return lwm2m_client::find_server(101)->is_connected(); }));
        const lwm2m_app_data value{2, 3, 3303, 0, 0, 0, 69, 1, 3, {7, 101}, 1, 0, 0, 0, nullptr};
        // This notification is the first message after the sleep, so sending it has to bring about
        // the handshake and still succeed.
        EXPECT_EQ(module.ask(66316, module.handle, module.put(value)), 0);
    };
    testing_client::run(live, hw::ClockMode::kHost);
}

TEST(ModuleApplication, ItsStatusWordLastsForTheCall) {
    run_served([](Manager& server) {
        Module module;
        ASSERT_EQ(server.ask("post /15 11542 0x080309c10050c10102c10400"), "2.01 /15/3");
        ASSERT_EQ(module.ask(66338, module.handle, module.memory->routine, module.path(15, 3, 5),
                             module.memory->routine),
                  0);
        void* word = nullptr;
        module.on_call = [&] {
            // Events carry the user data 77 in this place, where an observer's call has the
            // address of its status word.
            if (module.calls.back()[3] == 77) return;  // an event
            word = reinterpret_cast<void*>(module.calls.back()[3]);
            // Holds the call open for half a second, so that a block freed too early would be gone
            // by the check that follows.
            testing_kernel::sleep_ms(500);
            EXPECT_NE(kernel::byte_block_size(word), 0u);
        };
        EXPECT_EQ(server.ask("post /15/3/5"), "2.04");
        sleep_s(2);
        ASSERT_NE(word, nullptr);
        // Two seconds later the call is long over, and a size of 0 shows that the block has been
        // given back.
        EXPECT_EQ(kernel::byte_block_size(word), 0u);
    });
}

TEST(ModuleApplication, GetsDecodedRecordsWholeOrNotAtAll) {
    run_served([](Manager&) {
        Module module;
        const std::uint8_t kTwo[] = {0x03, 0, 0xC1, 1, 'a', 0x05, 1, 0x83, 2, 0x41, 0, 'b'};
        auto** const values = module.put<lwm2m_value*>(nullptr);
        auto* const count = module.put(0u);
        const auto* const path = module.put(lwm2m_obj_info{1, 3303, 0, 0, 0});
        const auto* const payload = *module.put(kTwo);
        const auto decode = [&](int format) {
            return module.ask(66325, module.handle, path, payload, sizeof kTwo, format, values,
                              count);
        };
        EXPECT_EQ(decode(40), -8);
        ASSERT_EQ(decode(11542), 0);
        // Two values come back. The text checked next lies two levels below the second one, so the
        // nested parts have to be in the module's reach as well.
        ASSERT_EQ(*count, 2u);
        const std::uint8_t* text =
            (*values)[1].value.children.array->value.children.array->value.buffer.bytes;
        EXPECT_TRUE(module.has(text) && *text == 'b');

        std::uint32_t left;
        // Fills the pool with decoded records until one no longer fits. `left` is read before each
        // try, so it ends as the free space ahead of the failed one; if that or the next failure
        // kept a part, the last comparison would differ.
        do left = module.call(module.memory->free_in_region);
        while (decode(11542) == 0);
        EXPECT_EQ(decode(11542), -3);
        EXPECT_EQ(module.call(module.memory->free_in_region), left);
    });
}

TEST(ModuleApplication, WhatItGetsWrongIsRefused) {
    run_served([](Manager&) {
        Module module, poor(false);
        const lwm2m_handle handle = module.handle;
        // Taken after both modules exist. The same figure at the end shows that none of the
        // refusals below left memory behind.
        const std::uint32_t used = heap::record().used;
        // These two numbers have no row in the table; the third is one of the old payload calls.
        EXPECT_EQ(module.ask(66326), -1);
        EXPECT_EQ(module.ask(66347), -1);
        EXPECT_EQ(module.ask(66317), -14);
        // A module cannot deregister the handle of another.
        EXPECT_EQ(poor.ask(66309, handle), -7);
        EXPECT_EQ(poor.ask(66342, poor.handle, poor.path(3, 0, 0), poor.put(0)), -2);
        // The same bad address gives -2 for a list of paths and -1 for a record to create.
        EXPECT_EQ(module.ask(66342, handle, foreign, module.put(0)), -2);
        EXPECT_EQ(module.ask(66340, handle, foreign), -1);
        // The device object may be set, but not its resource 13; object 5 may not be set at all.
        EXPECT_EQ(module.ask(66343, handle, module.tree(3, 0, module.number(13, 0), 1)), -8);
        EXPECT_EQ(module.ask(66343, handle, module.tree(5, 0, module.number(3, 0), 1)), -8);

        lwm2m_resource_info* const resource = module.number(0, 0);
        EXPECT_EQ(module.ask(66340, handle, module.tree(15, 0, resource, 2)), -1) << "ends early";
        // The count of 3 could be satisfied by going round the ring, so the count alone would not
        // reveal it.
        resource->next = resource;
        EXPECT_EQ(module.ask(66340, handle, module.tree(3303, 0, resource, 3)), -1) << "a ring";
        resource->type = LWM2M_TYPE_STRING;
        // Both lengths reach beyond what the module owns. Added to a 32-bit address, the second
        // one also wraps round, so a check of the end address alone would miss it.
        for (const std::uint32_t length : {60'000u, UINT32_MAX}) {
            resource->value.buffer = {length, module.memory->buffer};
            EXPECT_EQ(module.ask(66340, handle, module.tree(3303, 0, resource, 1)), -1) << length;
        }

        lwm2m_value* const value = module.put(lwm2m_value{});
        value->type = LWM2M_TYPE_MULTIPLE_RESOURCE;
        // The value is its own child, so copying it without a limit on depth would never end.
        value->value.children = {1, value};
        const auto* const path = module.put(lwm2m_obj_info{1, 3303, 0, 0, 0});
        auto* const attributes = module.put(lwm2m_write_attributes{});
        attributes->next = attributes;
        EXPECT_EQ(module.ask(66324, handle, path, value, 1, 0, 11542, module.put(0), module.put(0)),
                  -2);
        // Attributes are copied only for format 40, so the ring among them has to be tried with
        // that one.
        EXPECT_EQ(
            module.ask(66324, handle, path, 0, 0, attributes, 40, module.put(0), module.put(0)),
            -2);

        // One id is too short and the other too long. Code 68 carries no content, so no payload is
        // copied and only the id can be at fault.
        for (const std::uint8_t length : {1, 11}) {
            const lwm2m_app_data data{1, 1, 3303, 0, 0, 0, 68, 0, length, {}, 0, 0, 0, 0, nullptr};
            EXPECT_EQ(module.ask(66316, handle, module.put(data)), -2);
        }
        EXPECT_EQ(heap::record().used, used);
    });
}

}  // namespace
