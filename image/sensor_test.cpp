// A sensor on a battery: the module is off nearly always. A clock alarm wakes it for each value,
// and the platform's LwM2M client when its server is to hear something; the agent registers
// whenever the module is on. The network comes late or not at all, and the modem has its mishaps.
//
// SEED has other weather. LONG_RUN=1 makes it a month; without it, it is some lives.
#include <algorithm>
#include <fstream>
#include <random>

#include "core/services/time/time.h"
#include "image/testing/living.h"
#include "platform/flash/testing.h"

namespace {

constexpr int kHour = 3600, kFivePast = 300, kClientsTurnS = 3000;

// The number of the sensor's newest value then.
std::int64_t value_at(std::int64_t s) { return (s - kFivePast) / kHour; }

class Sensor : public testing_image::Living {
  public:
    explicit Sensor(std::uint32_t seed)
        : Living(kHour, {SENSOR_IMAGE}), random_(seed), version_(1 + seed % 2) {
        testing_image::put(folder, "mod/sensor.port", std::to_string(port_of(values_)));
        testing_image::put(folder, "lwm2m/BRN/DEF/1_1", "0_0=101\n1_0=86400\n7_0=U\n");
        testing_image::install_client(folder, client_server.port(), 604'800, client_key,
                                      "PER_REGSTATUS_FEAT=1;ACK_TIMEOUT=60;PMAX_DELTA=0;");
        const std::string turn = std::to_string(kClientsTurnS);
        client_server.attributes = "pmin=" + turn + "&pmax=" + turn;
        agent_server.attributes = "pmin=1";
    }

    // Until the module switches itself off.
    void pass_a_life() {
        const std::string steps = draw_weather();
        testing_host::write_file(folder.path / "script", steps);
        static const Sensor* self;
        self = this;
        const int end = lives_.start([&] {
            live([&] {
                if (heard_s_ != 0) client_server.expect_registered();
                std::at_quick_exit([] { self->note_life(); });
                testing_kernel::sleep_ms(600'000);
            });
        });
        EXPECT_EQ(hw::kResetStatus, end) << "it stays on";
        check_life();
        if (testing::Test::HasFailure()) ADD_FAILURE() << "at " << now_s_ << ", with\n" << steps;
    }

    int days() const { return (now_s_ - begun_s_) / (24 * kHour); }

  private:
    std::string draw_weather() {
        const auto draw = [&](int least, int most) {
            return std::uniform_int_distribution(least, most)(random_);
        };
        std::ostringstream steps;
        steps << "set psm 1\nset psm_version " << version_ << "\nnet none\n";
        has_network_ = heard_s_ == 0 || draw(1, 6) != 1;
        const int network_s = draw(1, 4) == 1 ? draw(10, 60) : draw(3, 9);
        if (has_network_) steps << "at " << network_s << " net home\n";
        // A modem that decides itself is ready when it has been quiet, and says so again and again.
        for (int s = network_s + 65; version_ == 2 && s < 600; s += 20)
            steps << "at " << s << " psm ready 86400\n";
        constexpr const char* kMishaps[] = {"fail dms 97 23", "lose dms 97", "call drop 0 36",
                                            "down dms",       "down wds",    "down nas"};
        has_mishap_ = draw(1, 4) == 1;
        if (has_mishap_) {
            const std::string mishap = kMishaps[draw(0, std::size(kMishaps) - 1)];
            steps << "at " << draw(1, 20) << ' ' << mishap << '\n';
            if (mishap.starts_with("down")) steps << "at 40 up" << mishap.substr(4) << '\n';
        }
        // The sensor's minute follows its value, and the client's its last message.
        longest_s_ = !has_network_ || has_mishap_ ? 240 : network_s + 90;
        return steps.str();
    }

    void note_life() const {
        std::ofstream(folder.path / "life")
            << hw::clock_now() / hw::kCountsPerSecond << ' ' << time_get_secs() + kTimeEpochFrom1970
            << ' ' << client_server.notifications << ' ' << agent_server.notifications << ' '
            << client_server.commands + agent_server.commands << ' '
            << client_server.answers + agent_server.answers << ' ' << client_server.datagrams;
    }

    void check_life() {
        int awake_s = 0, clients = 0, agents = 0, commands = 0, answers = 0, datagrams = 0;
        const std::int64_t slept_from_s = now_s_;
        std::ifstream(folder.path / "life") >> awake_s >> now_s_ >> clients >> agents >> commands >>
            answers >> datagrams;
        // The client's last message left a minute, or a little more, before it slept.
        const std::int64_t turn_s = heard_s_ + kClientsTurnS - 60, start_s = now_s_ - awake_s;
        const bool has_turn = now_s_ >= turn_s - 90;
        if (heard_s_ == 0) {
            begun_s_ = now_s_;
        } else {
            EXPECT_LE(value_at(now_s_ - awake_s - 2), value_at(slept_from_s)) << "it woke late";
        }
        if (clients != 0) heard_s_ = now_s_;
        // The sensor may have woken it shortly before the client's turn.
        EXPECT_LT(awake_s, longest_s_ + std::clamp<std::int64_t>(turn_s - start_s, 0, 60))
            << "without a reason";
        EXPECT_EQ(commands, answers);
        EXPECT_TRUE(has_turn || has_mishap_ || datagrams == 0) << "there is nothing to say";
        if (!has_network_) return;
        EXPECT_EQ(value_at(now_s_), last_value());
        EXPECT_LT(now_s_ - heard_s_, kClientsTurnS + 150) << "the client's server waits";
        EXPECT_NE(0, agents) << "the agent's server waits";
    }

    void take_value() {
        std::uint32_t value;
        sockaddr_in from{};
        socklen_t size = sizeof from;
        while (::recvfrom(values_, &value, sizeof value, 0, reinterpret_cast<sockaddr*>(&from),
                          &size) == sizeof value) {
            std::ofstream(folder.path / "values", std::ios::app) << value << '\n';
            ::sendto(values_, &value, sizeof value, 0, reinterpret_cast<sockaddr*>(&from), size);
        }
    }
    std::int64_t last_value() const {
        std::ifstream file(folder.path / "values");
        std::int64_t last = 0;
        for (std::int64_t value; file >> value; last = value) {
            // One comes again when its answer was lost.
            EXPECT_TRUE(last == 0 || value == last || value == last + 1) << value;
        }
        return last;
    }

    std::mt19937 random_;
    const int version_;  // of power saving: whether the modem sets the alarm
    bool has_network_ = true, has_mishap_ = false;
    int longest_s_ = 0;
    std::int64_t begun_s_ = 0, now_s_ = 0, heard_s_ = 0;
    const testing_flash::Folder lives_;  // only for their processes
    const scripted::Socket values_{scripted::open(SOCK_DGRAM), [this] { take_value(); }};
};

TEST(Sensor, TellsAllAndSleeps) {
    const char *const seed = std::getenv("SEED"), *const is_long = std::getenv("LONG_RUN");
    Sensor sensor(seed != nullptr ? std::atoi(seed) : 1);
    for (int life = 0; !HasFailure() && (is_long ? sensor.days() < 31 : life < 3); ++life)
        sensor.pass_a_life();
}

}  // namespace
