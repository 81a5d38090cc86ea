// What the client announces to power saving, against what it then does. Another client of the
// service keeps the module on, so that each server and each observation can be followed.
//
// LWM2M_SEED and LWM2M_HOURS in the environment draw another story. A failure tells it.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/object.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/psm/client/testing.h"

namespace {

using namespace testing_client;
using namespace lwm2m_client;

// Plays a random story to the client and checks that it sleeps and wakes as it has announced.
// Three scripted servers and the network change at random moments; once a second the story reads
// what the servers hear, then compares it with the windows that the client holds for each server
// and each observation. Three faults are looked for: traffic before any window opens, staying
// awake or waking without a cause, and a vote for sleep that is missing or too long. `disturbed_`
// is shared by all checks, as whatever the story does itself excuses the client for a few seconds.
constexpr std::uint32_t kQuietSeconds = 10;      // ACK_TIMEOUT
// It serves as the tolerance in the checks below; a smaller one would fail a client that is merely
// between two looks.
constexpr std::uint32_t kStepSeconds = 7;        // the client looks that often, and a little later
constexpr std::uint32_t kExchangeSeconds = 100;  // a message without an answer
constexpr std::uint16_t kBootstrapServer = 100;

class Story {
  public:
    explicit Story(std::uint32_t seed) : random_(seed) {}

    // The first event comes at once, as `next` is 0. After that, one pause in three is up to a
    // minute, the others up to 15 minutes, long enough to sleep. The servers are heard before the
    // comparison, which needs their latest times. The first failure ends the story.
    void tell(std::uint32_t length_s) {
        begin();
        const std::uint32_t end = lwm2m_gettime() + length_s;
        for (std::uint32_t next = 0; lwm2m_gettime() < end && !testing::Test::HasFailure();) {
            if (lwm2m_gettime() >= next) {
                happen();
                next = lwm2m_gettime() + (draw(0, 2) == 0 ? draw(1, 60) : draw(60, 900));
            }
            sleep_s(1);
            for (Peer& peer : peers_) hear(peer);
            compare();
        }
    }

  private:
    // The order is that of `kAnswers` in `take`, which the mood indexes; `kMoods` is only the
    // count.
    enum Mood { kWell, kSilent, kRefuses, kForgetful, kBusy, kMoods };
    // Braces with the id alone make a peer, since the other members have defaults. `heard` is the
    // time of its last datagram, repeated ones included.
    struct Peer {
        std::string name() const { return std::to_string(id); }

        std::uint16_t id;
        Manager server = {};
        Mood mood = kWell;
        std::vector<std::string> plans = {};  // what it will ask
        std::string last_bytes = "";
        std::uint32_t heard = 0;
    };
    struct Node {
        std::uint32_t from() const { return later(window.reference, window.start); }
        std::uint32_t to() const { return later(window.reference, window.end); }

        lwm2m_psm_window window;
        std::uint32_t seen = 0, slept = 0;  // the last time that it was there, and might sleep
    };
    // A suspicion that cannot be decided yet: the client has woken, but its message may still be
    // on the way. `compare` settles it `kStepSeconds` later.
    struct Doubt {
        const Peer* peer;
        std::uint32_t time;
        std::string text;
    };

    // Both ends are included, hence the `size() - 1` in `one_of`.
    int draw(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }
    std::string one_of(const std::vector<std::string>& all) { return all[draw(0, all.size() - 1)]; }

    void note(const std::string& text) {
        story_ += std::to_string(lwm2m_gettime() - begun_) + " " + text + "\n";
    }
    // The whole story goes with the failure, as the cause often lies many events earlier.
    void fail(const std::string& text) { ADD_FAILURE() << text << "\n" << story_; }

    // ---- What happens

    void begin() {
        begun_ = lwm2m_gettime();
        // The modem gets its setting before the power manager and its tasks start, and the client
        // comes last.
        script("set psm 1");
        pm_init();
        testing_psm::start_tasks();
        static psm_daemon_status status;
        // The callback runs after `begin` has returned, and a lambda without captures can reach
        // the id only because it is static.
        static std::int32_t id;
        const auto stay_on = [](psm_daemon_status*) { dxi_PSM_Client_Hc_Ack(id); };
        ASSERT_EQ(dxi_PSM_Client_Register(&id, stay_on, &status), 0);

        Factory factory;
        // The last choice either just closes the item before it or also adds a schedule of short
        // retries.
        factory.config =
            "ACK_TIMEOUT=" + std::to_string(kQuietSeconds) +
            ";LIFETIME_DELTA=" + one_of({"10", "40"}) +
            ";TRANSPORT_GUARD=" + one_of({"5", "30", "200"}) +
            ";PMIN_DELTA=" + one_of({"0", "20", "100"}) +
            ";PMAX_DELTA=" + one_of({"0", "10", "30"}) +
            ";WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=" + one_of({"300", "3000"}) +
            one_of({";", ";REG_RETRY_TIMEOUT=60;REG_RETRY_EXPONENT=2;REG_RETRY_MAXTIMEOUT=400;"});
        factory.uri = peers_[0].server.uri();
        factory.lifetime = std::stoi(one_of({"300", "1000", "4000"}));
        factory.documents = second_server(peers_[1].server.uri());
        // In two stories of three there is no bootstrap server. Its peer exists all the same and
        // simply hears nothing.
        if (draw(0, 2) == 0) factory.documents += bootstrap_server(peers_[2].server.uri(), 2);
        note(factory.config + " lifetime " + std::to_string(factory.lifetime));
        start(factory);
        disturbed_ = lwm2m_gettime();
    }

    void happen() {
        // Once the network is away, the next event brings it back, whatever would have been drawn.
        // Otherwise it goes away in one event of sixteen.
        if (is_away_ || draw(0, 15) == 0) {
            is_away_ = !is_away_;
            return change(is_away_ ? "net none" : "net home");
        }
        const int kind = draw(0, 7);
        // Only a mood can fall to the bootstrap server. The other events need an account in the
        // Server object: 101 has /1/0, and 102 has /1/1.
        Peer& peer = peers_[draw(0, kind < 2 ? 2 : 1)];
        const std::string account = "/1/" + std::to_string(peer.id - 101);
        const std::string path =
            one_of({"/1/0/1", "/4/0/2", "/4/0/8", "/7/0", "/1/0", "/3/0/9", account + "/5"});
        // Commands wait here until the server hears from the client, because one sent earlier
        // would not reach a client that sleeps.
        const auto plan = [&](const std::string& command) { peer.plans.push_back(command); };
        switch (kind) {
            case 0:
            case 1:
                // A server is well in three cases of five: one half outright, and a fifth of the
                // other half.
                peer.mood = draw(0, 1) == 0 ? kWell : Mood(draw(0, kMoods - 1));
                return note(peer.name() + " has the mood " + std::to_string(peer.mood));
            case 2:
                // The two are drawn independently, so a pmin of 700 can meet a pmax of 60.
                plan("put " + path + "?pmin=" + one_of({"20", "100", "700"}) +
                     "&pmax=" + one_of({"0", "60", "600", "2000"}));
                return plan("observe " + path);
            case 3:
                return plan("cancel " + path);
            case 4:
                return change(draw(0, 1) == 0 ? "set rssi -" + std::to_string(draw(50, 90))
                                              : "set cell " + std::to_string(draw(1, 99)));
            case 5:
                return plan("post " + account + "/8");
            case 6:
                // Resource 5 is the time for which resource 4, when executed, disables the server.
                // The get leaves the server enabled.
                plan("put " + account + "/5 0 " + std::to_string(draw(20, 1000)));
                return plan(one_of({"get ", "post "}) + account + "/4");
            default:
                return plan("put " + account + "/1 0 " + one_of({"400", "1500", "5000"}));
        }
    }

    void change(const std::string& step) {
        note(step);
        script(step);
        // The time is taken after the script has run, so that the tolerance counts from the change
        // itself.
        disturbed_ = lwm2m_gettime();
    }

    // ---- What the servers hear

    void hear(Peer& peer) {
        while (const Request got = take(peer)) {
            // Judged before any command is sent, as the commands would count as a disturbance and
            // excuse the datagram. A server in another mood keeps its plans for later.
            judge(peer, got);
            if (peer.mood != kWell) continue;
            // It leaves the accounts as they are.
            if (got.path == "/bs") peer.plans = {"post /bs"};
            // A client that sleeps listens only now.
            for (const std::string& command : std::exchange(peer.plans, {})) {
                note(peer.name() + " " + command + ": " + peer.server.ask(command));
                disturbed_ = lwm2m_gettime();
            }
        }
    }

    Request take(Peer& peer) {
        // `next` already agrees to requests and acknowledges notifications. For the other moods
        // the datagram is read directly, and the answer, if any, is given by hand; a notification
        // then gets none. A timeout of 0 looks once and lets no time pass.
        if (peer.mood == kWell) return peer.server.next(0).empty() ? Request{} : peer.server.last;
        const Request got = peer.server.receive(0);
        constexpr std::uint8_t kAnswers[] = {coap::kChanged, 0, coap::kForbidden, coap::kNotFound,
                                             coap::kUnavailable};
        if (got && peer.mood != kSilent && coap::is_request(got.method))
            peer.server.answer(kAnswers[peer.mood]);
        return got;
    }

    // While everything may sleep, nobody must hear anything.
    void judge(Peer& peer, const Request& got) {
        const std::uint32_t now = peer.heard = lwm2m_gettime();
        // The same bytes again are a retransmission. It counts as a sign of life but is not judged
        // a second time.
        if (std::exchange(peer.last_bytes, got.bytes) == got.bytes) return;
        // A notification has no path, but its token is the path's text, as `Manager` chose it; the
        // low four bits of the first byte are its length.
        const std::string what =
            peer.name() + " hears " +
            (coap::is_request(got.method) ? got.path : got.bytes.substr(4, got.bytes[0] & 15));
        note(what);
        std::uint32_t earliest = UINT32_MAX;
        // A node without a valid window may be heard at any time, so it counts as 0 and rules out
        // the failure. If the earliest window opens at 1000, a datagram at 990 fails and one at
        // 998 passes, given the 3 seconds of grace.
        for (const auto& [name, node] : nodes_)
            earliest = std::min(earliest, node.window.is_valid ? node.from() : 0);
        if (!nodes_.empty() && now + 3 < earliest && disturbed_ + kStepSeconds < now)
            fail(what + " " + std::to_string(earliest - now) + " s early");
    }

    // ---- What the client announces

    void compare() {
        // Doubts are added in the order of time, so only the front needs a look. One is dropped if
        // its server has heard something since it arose.
        while (!doubts_.empty() && doubts_.front().time + kStepSeconds < lwm2m_gettime()) {
            if (doubts_.front().peer->heard < doubts_.front().time) fail(doubts_.front().text);
            doubts_.pop_front();
        }
        // Held to the end, since the servers, observations and windows read below belong to the
        // running client.
        const EngineLock lock;
        if (context() == nullptr) return;
        // Without a network the client has a reason for whatever it does, and this keeps the timed
        // checks from failing.
        if (is_away_) disturbed_ = lwm2m_gettime();
        for (const Peer& peer : peers_) {
            // Around a bootstrap the others have nothing to wait for.
            if (context()->state < STATE_REGISTER_REQUIRED && peer.id != kBootstrapServer) continue;
            const lwm2m_psm_key key{LWM2M_PSM_SERVER, peer.id};
            if (lwm2m_psm_find_node(context(), key) != nullptr) look(peer, key);
            for (const lwm2m_observed& observed : each(context()->observed)) {
                const lwm2m_watcher* const watcher = find_watcher(&observed, find_server(peer.id));
                if (watcher == nullptr || !watcher->is_served()) continue;
                const Periods periods = periods_of(observed, *watcher);
                // Without any, it keeps the module awake.
                if (periods.pmin != 0 || periods.most() != 0)
                    look(peer, {LWM2M_PSM_OBSERVATION, peer.id, observed.path});
            }
        }
        // Whatever this pass did not look at no longer exists in the client. It has to go before
        // the vote is checked, or it would look like a node that does not sleep.
        std::erase_if(nodes_, [](const auto& one) { return one.second.seen != lwm2m_gettime(); });
        check_vote(*context()->psm);
    }

    void look(const Peer& peer, const lwm2m_psm_key& key) {
        const std::uint32_t now = lwm2m_gettime();
        const std::string name = peer.name() + (key.type == LWM2M_PSM_SERVER
                                                    ? " itself"
                                                    : std::string(" ") + PathText(&key.path).text);
        Node& node = nodes_[name];
        // The copy is needed because a window that has just been used is already replaced by the
        // next one, and both are compared below.
        const Node before = node;
        node.window = window_of(context(), key).value_or(lwm2m_psm_window{});
        node.seen = now;
        const std::string what = name + ": " + show(before) + ", then " + show(node);
        if (!(before.window == node.window)) note(what);

        const bool sleeps = node.window.is_valid && node.from() > now;
        if (sleeps) node.slept = now;
        // The latest reason to be awake. If that was at 100, being awake is fine until 117 and a
        // failure from 118 on, by 10 seconds of quiet and 7 for the client's step.
        const std::uint32_t cause =
            std::max({lwm2m_client_data.last_activity, disturbed_, node.slept});
        if (now > cause + kQuietSeconds + kStepSeconds && !waits_for_answer(peer))
            fail("It stays awake for nothing. " + what);

        // The moment has come, and gone. The server may still hear of it. While an update waits for
        // its answer, the module is on anyway, and notifications are held.
        const std::uint32_t calm = std::max(peer.heard + kQuietSeconds, disturbed_) + kStepSeconds;
        // The old window has opened, yet the node may sleep again. If the server last heard
        // something at 100, that explains a wake-up until 117; a window that opened at 118 should
        // have brought a message.
        if (before.window.is_valid && before.window.needs_modem && before.from() <= now && sleeps &&
            calm < before.from() && !waits_for_answer(peer)) {
            doubts_.push_back({&peer, now, "It woke for nothing. " + what});
        }
    }

    std::string show(const Node& node) const {
        if (!node.window.is_valid) return "awake";
        return std::to_string(node.from() - begun_) + " to " + std::to_string(node.to() - begun_);
    }

    static bool waits_for_answer(const Peer& peer) {
        const lwm2m_server* server = find_server(peer.id);
        // Bootstrap servers are in a list of their own, which `find_server` does not cover.
        if (server == nullptr) server = lwm2m_idlist_find(context()->bootstrap_servers, peer.id);
        bool waits = server->status == STATE_REG_PENDING ||
                     server->status == STATE_REG_UPDATE_PENDING ||
                     server->status == STATE_DEREG_PENDING || server->status == STATE_BS_INITIATED;
        for (const lwm2m_observed& observed : each(context()->observed)) {
            const lwm2m_watcher* const watcher = find_watcher(&observed, server);
            waits |= watcher != nullptr && watcher->awaits_acknowledgement();
        }
        // An unanswered message excuses the client only for a limited time after the server last
        // heard from it, so a state that never ends is still noticed.
        return waits && lwm2m_gettime() < peer.heard + kExchangeSeconds;
    }

    // All that may sleep are one vote, and it ends in time for each.
    void check_vote(const lwm2m_psm_context& psm) {
        const std::uint32_t now = lwm2m_gettime();
        bool sleeps = !is_away_;
        // `look` has set `slept` to this second for each node that may sleep, so one older value
        // means that the module must stay on.
        for (const auto& [name, node] : nodes_) sleeps = sleeps && node.slept == now;
        // Moves along while no vote is due or one is held. It stands still only while a vote is
        // missing, and the check below measures from there.
        if (!sleeps || psm.has_voted) voted_ = now;
        const std::uint32_t cause = std::max({voted_, disturbed_, lwm2m_client_data.last_activity});
        if (cause + kStepSeconds < now) fail("It does not vote.");
        if (!sleeps || !psm.has_voted) return;
        for (const auto& [name, node] : nodes_) {
            // The vote must end before the last moment of every window: one cast at 100 for 500
            // seconds ends at 600, too late for a node whose window closes at 590.
            if (later(psm.vote_time, psm.start) > node.to()) fail("It sleeps beyond " + name);
        }
    }

    std::mt19937 random_;
    // The positions matter: `begin` and `happen` take the accounts from the first two and the
    // bootstrap server from the last.
    Peer peers_[3] = {{101}, {102}, {kBootstrapServer}};
    bool is_away_ = false;  // from the network
    std::map<std::string, Node> nodes_;
    std::deque<Doubt> doubts_;
    std::uint32_t begun_ = 0, disturbed_ = 0, voted_ = 0;
    std::string story_;
};

TEST(PowerSaving, TheClientDoesWhatItHasAnnounced) {
    // Three hours unless the environment says otherwise, in virtual time, so the test itself does
    // not take that long.
    const std::uint32_t length_s = 3600 * from_environment("LWM2M_HOURS", 3);
    testing_client::run([&] { Story(from_environment("LWM2M_SEED", 1)).tell(length_s); });
}

}  // namespace
