// A vending machine over a slow network that loses datagrams, while its server, its host and its
// customer module restart, and the power is cut. Both serve trays in the LwM2M agent, or in the
// platform's client.
//
//     SEED=7          other orders
//     BUSY=600        seconds of them before each restart
//     TALK=1          tells what the host hears and types
#include <sys/wait.h>

#include <deque>

#include "dataservices/iot_app/lwm2m/engine/applications.h"
#include "image/testing/living.h"
#include "image/testing/vendor.h"

namespace {

using namespace testing_image;

int from_environment(const char* name, int usual) {
    const char* const text = std::getenv(name);
    return text != nullptr ? std::atoi(text) : usual;
}

// ---- The host

// Types one command after the other.
class Port {
  public:
    explicit Port(Living& life) : life_(life) {}

    // What is answered, in lines.
    std::string say(const std::string& command) {
        life_.uart->send("AT" + command + '\r');
        std::string answer;
        for (int i = 0; i < 6000; ++i) {
            testing_kernel::sleep_ms(10);
            answer += listen();
            if (!answer.ends_with("OK\n") && !answer.ends_with("ERROR\n")) continue;
            if (is_loud_) std::printf("%s -> %s", command.c_str(), answer.c_str());
            return answer;
        }
        ADD_FAILURE() << command << ": " << answer;
        return answer;
    }
    bool does(const std::string& command) { return say(command).ends_with("OK\n"); }
    // The next line that nobody has asked for; empty: there is none.
    std::string news() {
        EXPECT_EQ("", listen());
        if (news_.empty()) return "";
        const std::string line = news_.front();
        news_.pop_front();
        if (is_loud_) std::printf("%s\n", line.c_str());
        return line;
    }

  private:
    std::string listen() {
        constexpr const char* kUnasked[] = {
            "#LWM2MMON: UPD", "#LWM2MINFO:", "#LWM2MRING:", "#LWM2MEND:", "+M2MREQ:", "+M2MEVENT:"};
        std::string answer;
        heard_ += life_.uart->received();
        for (std::size_t end; (end = heard_.find('\n')) != heard_.npos; heard_.erase(0, end + 1)) {
            std::string line = heard_.substr(0, end);
            std::erase(line, '\r');
            const auto begins_so = [&](const char* text) { return line.starts_with(text); };
            if (std::ranges::any_of(kUnasked, begins_so)) {
                news_.push_back(line);
            } else if (!line.empty() && !line.starts_with("AT")) {
                answer += line + '\n';
            }
        }
        return answer;
    }

    Living& life_;
    const bool is_loud_ = std::getenv("TALK") != nullptr;
    std::string heard_;
    std::deque<std::string> news_;
};

// Serves trays in the agent.
class AgentsHost {
  public:
    static constexpr int kHosts = kHostsByAgent, kModules = kModulesByAgent;
    static constexpr char kModulesFile[] = "agent.trays", kSell[] = "#SELL=0,";
    // And then tells of them. A power cut between loses one.
    static constexpr bool kAnswersExecutesItself = true;
    static scripted::Manager& server(Living& life) { return life.agent_server; }
    static void install(const Living& life) {
        put(life.folder, "lwm2m/BRN/DEF/1_1", "0_0=101\n1_0=240\n7_0=U\n");
        put(life.folder, "lwm2m/BRN/lwm2m_BRN.ini",
            "[GENERAL]\nOPERATOR=BRANT\nDTLS_ENABLED=0\nAPN_CLASS=1\nEP_NAME=module\nEP_ID=1\n");
        for (const int object : {kHosts, kModules}) describe(life.folder, object);
    }

    explicit AgentsHost(Port& port) : port_(port) {}

    void begin() {
        while (!port_.does("#LWM2MENA=1,1,1")) testing_kernel::sleep_ms(1000);
        port_.does("#LWM2MMON=1," + std::to_string(kHosts));
        const bool is_new = trays.empty();
        for (int tray = 0; is_new && tray < kTrays; ++tray) {
            EXPECT_TRUE(port_.does("#LWM2MNEWINST=0," + path(tray)));
            trays[tray];
        }
        for (int tray = 0; !is_new && tray < kMostTrays; ++tray) {
            for (int item = kFirstOrdered; item < kItems; ++item) take(tray, item);
        }
    }
    void hear(const std::string& line) {
        int object, tray, item;
        if (line.starts_with("#LWM2MRING")) port_.does("#LWM2MACK=1");
        if (std::sscanf(line.c_str(), "#LWM2MINFO: \"GEN\",\"EXEC: /%d/%d", &object, &tray) == 2) {
            if (object == kHosts) ++trays[tray].dispensed;
        } else if (std::sscanf(line.c_str(), "#LWM2MMON: UPD,\"/%d/%d/%d", &object, &tray, &item) ==
                   3) {
            if (object == kHosts && item >= kFirstOrdered) take(tray, item);
        }
    }
    void change(int tray, int item, int value) {
        const std::string command =
            "#LWM2MSET=0," + path(tray, item) + ",0," + std::to_string(value);
        if (port_.does(command)) {
            trays[tray].values[item] = value;
        } else {
            EXPECT_GE(tray, kTrays) << command;  // a server may have deleted it
        }
    }
    void work() {}
    void restart() {}  // it has all in its own flash
    // Nobody tells it which trays a server has deleted.
    void look() {
        std::erase_if(
            trays, [this](const auto& one) { return one.first >= kTrays && !read(one.first, 0); });
    }

    std::map<int, Tray> trays;

  private:
    // The host writes it as the first value of each tray that a server has created. One without it
    // is new, though its number may be that of a deleted one.
    static constexpr int kInUse = 1;

    // What a server has written.
    void take(int tray, int item) {
        if (tray >= kTrays && read(tray, 0) == 0) {
            change(tray, 0, kInUse);
            trays[tray].dispensed = 0;
            for (int own = 1; own < kFirstOrdered; ++own)  // changed already, if the host was late
                trays[tray].values[own] = read(tray, own).value_or(0);
        }
        if (const auto value = read(tray, item)) {
            trays[tray].values[item] = *value;
        } else {
            EXPECT_GE(tray, kTrays) << path(tray, item);  // likewise
        }
    }
    std::optional<int> read(int tray, int item) {
        const std::string answer = port_.say("#LWM2MR=0," + path(tray, item) + ',');
        int value;
        if (std::sscanf(answer.c_str(), "#LWM2MR: %d", &value) != 1) return std::nullopt;
        return value;
    }
    static std::string path(int tray) {
        return std::to_string(kHosts) + ',' + std::to_string(tray);
    }
    static std::string path(int tray, int item) { return path(tray) + ',' + std::to_string(item); }

    Port& port_;
};

// Serves trays in the platform's client.
class ClientsHost {
  public:
    static constexpr int kHosts = kHostsByClient, kModules = kModulesByClient;
    static constexpr char kModulesFile[] = "client.trays", kSell[] = "#SELL=1,";
    static constexpr bool kAnswersExecutesItself = false;
    static scripted::Manager& server(Living& life) { return life.client_server; }
    static void install(const Living& life) {
        install_client(life.folder, life.client_server.port(), 300, life.client_key);
    }

    explicit ClientsHost(Port& port) : port_(port) {}

    void begin() {
        while (!port_.does("+M2MINIT")) testing_kernel::sleep_ms(1000);
        port_.does("+M2MREQ=1,0");
        port_.does("+M2MEVENT=1,0");
        const bool is_new = trays.empty();
        for (int tray = 0; is_new && tray < kTrays; ++tray) trays[tray];
        for (const auto& [tray, _] : trays) create(tray);
    }
    void hear(const std::string& line) {
        int type, tray = -1, item = -1;
        if (std::sscanf(line.c_str(), "+M2MEVENT: %d", &type) == 1) {
            if (type == LWM2M_EVENT_RESTART) return restart();  // it has forgotten the host
            for (const auto& [id, _] : observed_) {
                if (type == LWM2M_EVENT_MESSAGE_LOST) due_.insert(id);
            }
            return;
        }
        char id[9], value[20];
        if (std::sscanf(line.c_str(), "+M2MREQ:\"/%*d/%d/%d\",%d,\"%19[^\"]", &tray, &item, &type,
                        value) == 4) {
            if (tray == kNoId) tray = created_;
            return change(tray, item, std::strtoul(value, nullptr, 0));  // TLV comes as 0x...
        }
        const int found =
            std::sscanf(line.c_str(), "+M2MREQ: %d, %8[0-9],\"/%*d/%d/%d", &type, id, &tray, &item);
        if (found < 2) return;
        if (tray >= 0 && !trays.contains(tray)) {  // deleted meanwhile
            port_.does("+M2MSENDMSG=" + std::string(id) + ",132");
            return;
        }
        switch (type) {
            case LWM2M_MSG_READ:
                give(id, {tray, item});
                break;
            case LWM2M_MSG_OBSERVE:
                observed_[id] = {tray, item};
                due_.insert(id);
                break;
            case LWM2M_MSG_CANCEL_OBSERVE:
                observed_.erase(id);
                break;
            case LWM2M_MSG_CREATE:
                for (created_ = kTrays; trays.contains(created_);) ++created_;
                trays[created_];
                create(created_);
                port_.does("+M2MSENDMSG=" + std::string(id) + ",65");
                break;
            case LWM2M_MSG_DELETE:
                std::erase_if(observed_, [=](const auto& one) { return one.second.tray == tray; });
                port_.does("+M2MDELETEOBJ=" + std::to_string(kHosts) + ',' + std::to_string(tray));
                port_.does("+M2MSENDMSG=" + std::string(id) + ",66");
                trays.erase(tray);
                break;
            case LWM2M_MSG_EXECUTE:
                ++trays[tray].dispensed;
                [[fallthrough]];
            case LWM2M_MSG_WRITE:
            case LWM2M_MSG_PARTIAL_WRITE:
                port_.does("+M2MSENDMSG=" + std::string(id) + ",68");
        }
    }
    void restart() {
        observed_.clear();
        due_.clear();
        while (!port_.news().empty()) continue;
        begin();
    }
    void change(int tray, int item, int value) {
        trays[tray].values[item] = value;
        for (const auto& [id, path] : observed_) {
            if (path.tray == tray && (path.item < 0 || path.item == item)) due_.insert(id);
        }
    }
    void look() {}
    // Tells the observers.
    void work() {
        for (const std::string& id : std::set(due_)) {
            const auto path = observed_.find(id);
            if (path == observed_.end() || give(id, path->second)) {
                due_.erase(id);
            } else if (hw::clock_now() > woken_ + 30 * hw::kCountsPerSecond) {
                port_.does("+M2MWAKEUP");
                woken_ = hw::clock_now();
            }
        }
    }

    std::map<int, Tray> trays;

  private:
    struct Path {
        int tray, item;  // -1: all
    };

    static constexpr int kNoId = 65535;

    void create(int tray) {
        EXPECT_TRUE(
            port_.does("+M2MCREATEOBJ=" + std::to_string(kHosts) + ',' + std::to_string(tray)));
    }
    bool give(const std::string& id, Path path) {
        for (int item = 0; item < kItems; ++item) {
            if (path.item >= 0 && path.item != item) continue;
            if (!port_.does("+M2MSETMSGDATA=" + id + ",\"/" + std::to_string(kHosts) + '/' +
                            std::to_string(path.tray) + '/' + std::to_string(item) + "\",6," +
                            std::to_string(trays[path.tray].values[item]))) {
                return false;
            }
        }
        return port_.does("+M2MSENDMSG=" + id + ",69");
    }

    Port& port_;
    std::map<std::string, Path> observed_;  // by the request's id
    std::set<std::string> due_;
    std::uint64_t woken_ = 0;
    int created_ = kNoId;  // the last one that a server has wanted
};

// ---- Both at work

template <typename Host>
class Product {
  public:
    void live() {
        Host::install(life_);
        server_.delay_s = 3;
        server_.loses = 30;
        in_a_life([this] {
            work(busy_s_, true);
            server_.restart();
            work(busy_s_, true);
            host_.restart();
            work(busy_s_, true);
            settle();  // what the module has not been told by then is lost with it
            for (const char* step : {"3", "4"})
                port_.does(std::string("#M2MRUN=") + step + ",\"vending.bin\"");
            await_module();
            work(busy_s_, true);
            settle();
            work(busy_s_, true, !Host::kAnswersExecutesItself);
        });
        if (testing::Test::HasFatalFailure()) return;  // nobody has the books
        in_a_life([this] {
            work(busy_s_, true);
            settle();
        });
    }

  private:
    // Until the power is cut. The server and the host keep their books beyond that.
    void in_a_life(const std::function<void()>& body) {
        const std::filesystem::path& folder = life_.folder.path;
        std::fflush(nullptr);
        const pid_t life = ::fork();
        if (life == 0) {
            life_.live([&] {
                testing_kernel::sleep_ms(8000);
                host_.begin();
                await_module();
                body();
                server_.restart();
                for (int i = 0; i < 2; ++i)
                    testing_host::write_file(folder / std::to_string(i), vendors_[i].books());
                write_trays(folder / "host", host_.trays);
                std::fflush(nullptr);
                ::_exit(testing::Test::HasFailure());
            });
        }
        int status = -1;
        ::waitpid(life, &status, 0);
        ASSERT_EQ(0, status);
        for (int i = 0; i < 2; ++i)
            vendors_[i].take_over(testing_host::read_file(folder / std::to_string(i)));
        host_.trays = read_trays(folder / "host");
    }
    // Until then it has no trays.
    void await_module() {
        while (!port_.does(Host::kSell + std::string("0"))) work(1, false);
    }
    void settle() {
        for (int i = 0; i < 40 && (server_.awaits_answers() || !differences().empty()); ++i)
            work(10, false);
        EXPECT_EQ("", differences());
    }
    void work(int seconds, bool is_busy, bool executes = true) {
        port_.does(Host::kSell + std::to_string(is_busy));
        for (; seconds > 0; --seconds) {
            for (Vendor& vendor : vendors_) {
                vendor.work(!is_busy ? 0 : draw(20) == 0 ? 40 : draw(3), executes);
                if (is_busy && draw(20) == 0) vendor.move_trays();
            }
            for (std::string line; !(line = port_.news()).empty();) host_.hear(line);
            if (is_busy && draw(2) == 0) {
                const auto tray = std::next(host_.trays.begin(), draw(host_.trays.size()));
                host_.change(tray->first, 1 + draw(kFirstOrdered - 1), draw(1'000'000));
            }
            host_.work();
            testing_kernel::sleep_ms(1000);
        }
    }
    std::string differences() {
        host_.look();
        return vendors_[0].differences(host_.trays) +
               vendors_[1].differences(trays_in(life_.folder, Host::kModulesFile));
    }

    int draw(int end) { return random_() % end; }

    const int busy_s_ = from_environment("BUSY", 10);
    Living life_{3600, {VENDING_IMAGE}, "", false};
    scripted::Manager& server_ = Host::server(life_);
    std::minstd_rand random_{unsigned(from_environment("SEED", 1))};
    Port port_{life_};
    Host host_{port_};
    Vendor vendors_[2] = {{server_, Host::kHosts, random_()}, {server_, Host::kModules, random_()}};
};

TEST(Product, AgreesWithItsServerByTheAgent) { Product<AgentsHost>().live(); }
TEST(Product, AgreesWithItsServerByThePlatformsClient) { Product<ClientsHost>().live(); }

}  // namespace
