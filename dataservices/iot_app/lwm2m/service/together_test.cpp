// Two servers and two applications use the same objects at once, and the client begins anew
// between.
#include <random>

#include "dataservices/iot_app/iot_dss/iot_dss.h"
#include "dataservices/iot_app/lwm2m/service/testing.h"

namespace {

using namespace lwm2m_client;
using namespace testing_client;
using testing_service::Application;

// Plays 250 random turns in which two servers and two applications share one client, and compares
// the client's answers with the test's own record. The callback `take` fills `packages` and
// `switches` with what the applications were given. The turns of `World` send requests through a
// server, then check the reply against these maps or against what was written. Every 50th turn
// restarts the client, after which applications, switches and transfers are set up again. The maps
// are shared by both applications, which works because their paths and instance numbers differ.
constexpr int kTurns = 250;
constexpr std::size_t kBlock = 16;

// What applications have been given, by the path of the resource.
auto& packages() {
    // Allocated once and not freed, so a late callback cannot meet a map that was destroyed at
    // exit. The same holds for `switches`.
    static auto& all = *new std::map<std::string, std::string>;
    return all;
}
auto& switches() {
    static auto& all = *new std::map<int, bool>;
    return all;
}

// Looks only at the first resource of the first instance, and relies on both being there.
void take(lwm2m_handle, const lwm2m_data* data, int*) {
    const int instance = data->instances->id;
    const lwm2m_resource_info& value = *data->instances->resources;
    if (data->id == kCapabilityObject) {
        switches()[instance] = value.value.boolean;
    } else if (value.type == LWM2M_TYPE_OPAQUE) {
        const lwm2m_uri path = path_of(data->id, instance, value.id);
        std::string& package = packages()[PathText(&path).text];
        // Block 0 begins a package and drops what an abandoned transfer left behind. A package of
        // 40 bytes then grows by 16, 16 and 8.
        if (value.block1_number == 0) package.clear();
        package.append(value.value.buffer.bytes,
                       value.value.buffer.bytes + value.value.buffer.length);
    }
}

// It has /9/N, /15/N and an object of its own; the first one also takes firmware.
struct User : Application {
    // The base class has registered by now, so `settle` has a valid handle.
    explicit User(int it) : number(it) { settle(0); }
    std::uint16_t own_object() const { return 3302 + number; }

    // `expected` applies to /9/N and /15/N: 0 at first, -12 when they are created again after a
    // restart. The application's own object must succeed both times.
    void settle(int expected) {
        EXPECT_EQ(create_software(number), expected);
        EXPECT_EQ(
            create(15, number,
                   {{0, LWM2M_TYPE_STRING}, {1, LWM2M_TYPE_INTEGER}, {4, LWM2M_TYPE_BOOLEAN}}),
            expected);
        EXPECT_EQ(create(own_object(), 0), 0);
        for (const lwm2m_uri& path : {path_of(9, number, 2), path_of(15, number, 5),
                                      path_of(15, number, 6), path_of(5, 0, 0)}) {
            if (path.object_id == 5 && number != 1) continue;
            EXPECT_EQ(observe(path, take), 0);
        }
    }

    const int number;
};

// `next` is the number of the block to send, and has a meaning only while `package` is not empty.
struct Transfer {
    std::string package;  // empty: none is under way
    int next;
};

class World {
  public:
    World(Manager& one, Manager& two) : servers_{&one, &two} {}

    // Sends a single block per turn, so up to six transfers, one for each server and target, are
    // interleaved.
    void send_block() {
        const int who = random_() % 2, target = random_() % 3;
        static constexpr const char* kTargets[] = {"/5/0/0", "/9/1/2", "/9/2/2"};
        Transfer& it = transfers_[who][target];
        // A new package repeats one letter over 16 to 63 bytes, which makes one to four blocks.
        if (it.package.empty())
            it = {std::string(kBlock + random_() % (3 * kBlock), 'a' + random_() % 26), 0};
        const std::string piece = it.package.substr(it.next * kBlock, kBlock);
        // With 40 bytes, blocks 0 and 1 reach 16 and 32, and block 2 reaches 48, so it is the last
        // and carries 8 bytes.
        const bool is_last = (it.next + 1) * kBlock >= it.package.size();
        const std::string answer = servers_[who]->ask(
            std::string("put ") + kTargets[target] + " 42 0x" + testing_bytes::to_hex(piece),
            [&](coap_message& out) { coap_set_block1(&out, it.next, !is_last, kBlock); });
        ++it.next;
        // A refusal is no failure here: the transfer is given up, and its next turn starts a new
        // package at block 0.
        if (answer[0] != '2') return void(it.package.clear());
        EXPECT_TRUE(answer.starts_with(is_last ? "2.04" : "2.31")) << answer;
        if (!is_last) return;
        // Compares the whole package, so a block mixed in from the other server would show.
        EXPECT_EQ(packages()[kTargets[target]], it.package) << kTargets[target];
        it.package.clear();
        // The application that took the package resets the state. `target / 2` is 0 for /5/0/0 and
        // /9/1/2, which the first user has, and 1 for /9/2/2.
        const lwm2m_uri state = target == 0 ? path_of(5, 0, 3) : path_of(9, target, 7);
        EXPECT_EQ(users_[target / 2].set(state, LWM2M_TYPE_INTEGER, 0), 0);
        ++whole;
    }

    // `any` picks a server for each request, so one may switch and the other read the result. The
    // expected value is what the callback was last given.
    void flip_switch() {
        const int number = 1 + random_() % 2;
        const std::string path = "/15/" + std::to_string(number);
        any().ask("post " + path + (random_() % 2 ? "/5" : "/6"));
        EXPECT_EQ(any().ask("get " + path + "/4"), switches()[number] ? "2.05 1" : "2.05 0");
    }

    void change_settings() {
        const std::string value = std::to_string(600 + random_() % 10000);
        for (const char* path : {"/10/0/4", "/11/0/0"}) {
            EXPECT_EQ(any().ask(std::string("put ") + path + " 0 " + value), "2.04") << path;
            EXPECT_EQ(any().ask(std::string("get ") + path), "2.05 " + value) << path;
        }
    }

    void read_own_object() {
        const User& user = users_[random_() % 2];
        Manager& server = any();
        // A leftover message would otherwise be taken for the application's reply below.
        drain();
        ASSERT_EQ(server.ask("get /" + std::to_string(user.own_object()) + "/0/1"), "ack");
        EXPECT_EQ(user.send(coap::kForbidden, true), 0);
        EXPECT_EQ(server.next(), "4.03");
        // The reply was confirmable, so the server has to acknowledge it, or the client would send
        // it again.
        server.answer(coap::kEmpty);
    }

    void measure() {
        const auto count = [] {
            dss_statistics all{};
            EXPECT_EQ(iot_dss_get_pkt_stats(&all), 0);
            return all.bytes_sent;
        };
        EXPECT_EQ(any().ask("post /7/0/6"), "2.04");
        const std::uint64_t begin = count();
        // Counts down to 0 inclusive, which makes 1 to 30 reads.
        for (int turn = random_() % 30; turn >= 0; --turn) any().ask("get /3/0");
        const std::uint64_t end = count();
        EXPECT_EQ(any().ask("post /7/0/7"), "2.04");
        // Sent after the stop, so it must not add to the figure read next.
        any().ask("get /3/0");
        const std::string answer = any().ask("get /7/0/2");
        // The client reports whole kilobytes: 5000 bytes are 4.88, so 4 and 5 pass and 3 fails.
        // The margin also covers the traffic around the two counts.
        EXPECT_NEAR(std::stoi(answer.substr(answer.find(' '))), (end - begin) / 1024., 1.1);
    }

    void restart() {
        // Otherwise the "e13" of an earlier restart would end the wait at once.
        for (User& user : users_) user.news();
        raise(LWM2M_RESTART_IND);
        for (const User& user : users_) ASSERT_TRUE(user.hears(20, "e13"));
        ASSERT_TRUE(within(20, is_ready));
        for (User& user : users_) user.begin();
        // Eight characters fit a new registration as well as an update of an old one.
        for (Manager* server : servers_) EXPECT_EQ(server->next(60).substr(0, 8), "POST /rd");
        for (User& user : users_) user.settle(-12);
        switches().clear();  // the client does not keep what was switched
        for (int number : {1, 2})
            switches()[number] = any().ask("get /15/" + std::to_string(number) + "/4") == "2.05 1";
        // The rest of a package begun before the restart is not sent; each transfer starts over.
        for (auto& of_server : transfers_) std::ranges::fill(of_server, Transfer{});
        drain();
    }

    void end() {
        // Each user first tries the other's instance. Both refusals must leave the instances in
        // place, as their owners remove them next.
        EXPECT_EQ(users_[0].remove(9, 2) + users_[1].remove(9, 1), -14);
        EXPECT_EQ(users_[0].remove(9, 1) + users_[1].remove(9, 2), 0);
    }

    void live() {
        using Turn = void (World::*)();
        constexpr Turn kUsual[] = {&World::send_block,      &World::send_block,
                                   &World::send_block,      &World::flip_switch,
                                   &World::change_settings, &World::read_own_object};
        // Of 250 turns 5 restart and 10 measure: turns 99 and 199 fit both conditions, and the
        // restart wins. An assertion ends only its own turn, so the loop checks for failures
        // itself.
        for (int turn = 0; turn < kTurns && !testing::Test::HasFatalFailure(); ++turn) {
            (this->*(turn % 50 == 49   ? &World::restart
                     : turn % 20 == 19 ? &World::measure
                                       : kUsual[random_() % std::size(kUsual)]))();
        }
    }

    int whole = 0;

  private:
    Manager& any() { return *servers_[random_() % 2]; }
    void drain() {
        for (Manager* server : servers_) {
            while (!server->next(2).empty()) continue;
        }
    }

    // The fixed seed gives the same choices in each run.
    std::mt19937 random_{7};
    Manager* servers_[2];
    // Built in place, which the deleted copy constructor requires.
    User users_[2] = {User(1), User(2)};
    Transfer transfers_[2][3];
};

TEST(Together, ServersAndApplicationsKeepApartThroughRestarts) {
    testing_service::run_served(
        [](Manager& one, Manager& two) {
            World world(one, two);
            world.live();
            // Refused transfers are not counted, so the test cannot pass with hardly any package
            // getting through.
            EXPECT_GT(world.whole, 10);
            world.end();
        },
        {.documents = R"({"bn":"/11/0/","e":[{"n":"0","sv":"a"},{"n":"4","v":3}]})"
                      "\n"});
}

}  // namespace
