// Known passwords and keys in each place of the running image that takes one. Then a search through
// all that others can read: the files that customer modules, hosts and the diagnostic tool may
// open, the heap that customer modules share, the log, and all messages of the diagnostic port. And
// what one customer module holds, in the hands of another.
#include <algorithm>
#include <cstring>
#include <set>

#include "core/kernel/module/testing.h"
#include "core/services/timer/dxi_timer.h"
#include "core/services/timer/requests/requests.h"
#include "core/storage/dxi_fs/dxi_fs.h"
#include "core/storage/dxi_fs/requests.h"
#include "core/storage/efs/protected_paths.h"
#include "core/systemdrivers/tsens/requests.h"
#include "dataservices/iot_app/coap/dxi_coap.h"
#include "dataservices/iot_app/device_info/requests.h"
#include "dataservices/iot_app/dss/requests.h"
#include "dataservices/iot_app/lwm2m/service/dxi_lwm2m.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"
#include "dataservices/location/dxi/dxi_location.h"
#include "dataservices/netservice/httpc/dxi_httpc.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/socket/requests.h"
#include "image/testing/diag.h"
#include "image/testing/living.h"
#include "m2m/m2mb/os/os.h"

namespace {

using testing_kernel::sleep_ms;
using testing_module::Guest;

// ---- The search

// Each secret is the first word and a name of its own, or the last, a PIN. The second is the first
// one in hexadecimal digits.
constexpr std::string_view kWords[] = {"5esame", "35657361", "73915264"};

// With what lies around each.
std::set<std::string> secrets_in(std::string_view text) {
    std::set<std::string> found;
    for (const std::string_view word : kWords) {
        for (auto at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
            std::string around(text.substr(at - std::min<std::size_t>(at, 24), 56));
            std::ranges::replace_if(
                around, [](char one) { return one < ' ' || one > '~'; }, '.');
            found.insert(around);
        }
    }
    return found;
}

// ---- The image and its users

// All that the diagnostic port says, with all messages on.
class Tool {
  public:
    explicit Tool(const std::filesystem::path& port)
        : file_(::open(port.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC)), line_(file_) {
        hw::watch_input(file_, read, this);
        line_.send(testing_image::diag_frame(std::string("\x7D\x05\0\0\xFF\xFF\xFF\xFF", 8)));
    }
    ~Tool() { hw::unwatch_input(file_); }

    std::string heard;

  private:
    static void read(void* self) {
        Tool& it = *static_cast<Tool*>(self);
        char part[4096];
        for (ssize_t count; (count = ::read(it.file_, part, sizeof part)) > 0;) {
            it.heard.append(part, count);
        }
    }

    const int file_;
    testing_image::Line line_;  // closes it
};

// A broker and an FTP server, which note the password that they get.
struct Broker {
    std::string answer(std::string_view received) {
        got += received;
        return received[0] == 0x10 ? std::string{0x20, 2, 0, 0} : "";
    }
    static inline std::string got;
};
struct Ftp {
    static constexpr char kGreeting[] = "220 here\r\n";
    std::string answer(std::string_view received) {
        got += received;
        if (received.starts_with("USER")) return "331 and the password\r\n";
        return received.starts_with("PASS") ? "230 come in\r\n" : "550 nothing here\r\n";
    }
    static inline std::string got;
};

class Life {
  public:
    Life() {
        testing_image::install(folder, {KEEPER_IMAGE, SAFE_IMAGE, WEB_USER_IMAGE, UPDATER_IMAGE});
        testing_image::install_agent(folder, agent_server.port(), 60, "5esameAgent");
        const std::filesystem::path settings = folder.path / "flash/files/lwm2m/BRN/lwm2m_BRN.ini";
        testing_host::write_file(
            settings, "[GENERAL]\nLWM2MW_TEST_ACTIVE=1\n" + testing_host::read_file(settings));
        testing_image::install_client(folder, client_server.port(), 40, "5esameClient",
                                      "APN_SECRET=5esameProfile;");
        const std::filesystem::path accounts = folder.path / "flash/files/datatx/bootstrap.ini";
        testing_host::write_file(accounts,
                                 testing_host::read_file(accounts) +
                                     "\n"
                                     R"({"bn":"/11/0/","e":[{"n":"0","sv":"A"},{"n":"4","v":2}]})");
    }

    void live() {
        sleep_ms(2000);
        const Tool tool(folder.path / "usb/DIAG");
        expect_found();
        watch(60'000, "the registration");
        EXPECT_EQ(1, agent_server.registrations);
        EXPECT_EQ(1, client_server.registrations);
        EXPECT_EQ(0, client_server.refusals);

        say("AT#NIPDCFG=0,5,\"me\",\"5esameNonIp\"");
        say("AT#NIPDCONN=1");
        say("AT+CPIN=\"73915264\"", "ERROR");
        say("AT+CGAUTH=1,1,\"me\",\"5esameContext\"", "ERROR");
        say("AT+M2MINIT");
        say("AT+M2MSET=\"/11/0/6\",4,\"5esameHost\",0");
        say("AT#KEEP=5,\"5esameItem\"");
        say("AT#LOGIN=\"5esameLogin\"", "#LOGIN: 111111");
        say("AT#UP");
        say("AT#BROKER=" + std::to_string(broker.port()) + ",\"5esameBroker\"");
        say("AT#UPDCALL=1", "#UPDCALL: 0");
        say("AT#UPDFTP=\"ftp://10.0.2.2:" + std::to_string(ftp.port()) +
                "/u.bin\",\"me\",\"5esameFtp\"",
            "#UPDATE: ");
        EXPECT_NE(Broker::got.find("5esameBroker"), std::string::npos);
        EXPECT_NE(Ftp::got.find("5esameFtp"), std::string::npos);

        say("AT+M2MGET=\"/0/0/5\"", "ERROR");  // the accounts' keys
        say("AT#LWM2MR=0,0,1,0,0");            // a test may read the accounts
        say("AT#LWM2MR=0,0,1,5,0", "ERROR");

        watch(60'000, "the end");
        look_into_files();
        for (const auto& found : secrets_in(tool.heard)) ADD_FAILURE() << "diagnostics: " << found;
        EXPECT_GT(tool.heard.size(), 100'000u);
        for (const auto& found : secrets_in(testing_host::read_file(folder.path / "flash/log")))
            ADD_FAILURE() << "log: " << found;
    }

    const testing_image::Folder folder;
    scripted::Manager agent_server{
        "module", "5esameAgent", "5/0/1", {"ftp://me:5esameUpdate@10.0.2.2/u.bin"}};
    scripted::Manager client_server{"me", "5esameClient", "11/0/6", {"5esameServer"}};
    scripted::Listener<Broker> broker;
    scripted::Listener<Ftp> ftp;
    std::optional<testing_uart::Host> uart;

  private:
    static std::set<std::string> in_shared_heap() {
        const kron_module view = kron_current_module();
        return secrets_in({reinterpret_cast<const char*>(view.shared), view.shared_size});
    }
    static void expect_found() {
        char* const mine = static_cast<char*>(m2mb_os_malloc(20));
        std::strcpy(mine, "x5esame");
        EXPECT_EQ(1u, in_shared_heap().size());
        m2mb_os_free(mine);
        EXPECT_EQ(0u, in_shared_heap().size());
    }

    void look(const std::string& when) {
        for (const auto& found : in_shared_heap()) {
            if (seen_.insert(found).second) {
                ADD_FAILURE() << when << ", in the shared heap: " << found;
            }
        }
    }
    void watch(std::uint32_t ms, const std::string& when) {
        for (std::uint32_t passed = 0; passed < ms; passed += 1000) {
            sleep_ms(1000);
            look(when);
        }
    }

    void say(const std::string& command, const std::string& answer = "\nOK\r\n") {
        testing_image::ask(*uart, command, answer);
        sleep_ms(100);
        look(command);
    }

    // But for those that their owner has written there.
    void look_into_files() {
        constexpr const char* kOwn[] = {"/lwm2m/BRN/DEF/0_1", "/datatx/bootstrap.ini",
                                        "/datatx/lwm2m_cfg"};
        const std::filesystem::path root = folder.path / "flash/files";
        for (const auto& file : std::filesystem::recursive_directory_iterator(root)) {
            if (!file.is_regular_file()) continue;
            const std::string path = '/' + file.path().lexically_relative(root).string();
            const auto found = secrets_in(testing_host::read_file(file.path()));
            if (found.empty() || std::ranges::count(kOwn, path) != 0) continue;
            EXPECT_NE(0, fs_protected_paths_check(path.c_str(), FsCaller::kModule))
                << path << ": " << *found.begin();
            EXPECT_NE(0, fs_protected_paths_check(path.c_str(), FsCaller::kDiagnostics))
                << path << ": " << *found.begin();
            say("AT#M2MREAD=\"" + path + '"', "ERROR");
        }
    }

    std::set<std::string> seen_;
};

TEST(Secrets, StayWithTheirOwners) {
    static Life& life = *new Life;
    testing_image::live_in(life.folder, life.uart, [] { life.live(); });
    delete &life;
}

// ---- A stranger, who has the ports and can restart the module

void live_once(const testing_image::Folder& folder,
               const std::function<void(testing_uart::Host&)>& body) {
    std::fflush(nullptr);
    const pid_t life = ::fork();
    if (life == 0) {
        std::optional<testing_uart::Host> uart;
        testing_image::live_in(folder, uart, [&] {
            sleep_ms(20'000);
            body(*uart);
        });
        std::fflush(nullptr);
        ::_exit(testing::Test::HasFailure());
    }
    int status = -1;
    ::waitpid(life, &status, 0);
    EXPECT_EQ(0, status);
}

// The error number of the diagnostic tool's "remove".
int remove_as_tool(const testing_image::Terminal& tool, const std::string& path) {
    const std::string request("\x4B\x3E\4\0", 4);
    tool.send(testing_image::diag_frame(request + path));
    std::string heard;
    for (int turn = 0; turn < 100; ++turn) {
        sleep_ms(20);
        heard += tool.received();
        const std::size_t at = heard.find(request);
        if (at != heard.npos && heard.size() > at + 6) {
            return std::uint8_t(heard[at + 4]) | std::uint8_t(heard[at + 5]) << 8;
        }
    }
    return -1;
}

TEST(Secrets, AreNotLaidOpenByAStranger) {
    constexpr int kPassword = 772, kNameOfSecret = 335;  // in the records
    const testing_image::Folder folder;
    testing_image::install_client(folder, 9, 86'400);  // where nobody answers
    // As an older firmware has written it.
    std::string package(1284, '\0');
    package[2] = 'A', package[257] = '1', package[1282] = 1;
    package.replace(kPassword, 13, "5esamePackage");
    testing_image::put(folder, "datatx/lwm2m/software_mgnt_obj_pr", package);

    live_once(folder, [&](testing_uart::Host& uart) {
        testing_image::ask(uart, "AT+M2MINIT");
        testing_image::ask(uart, "AT+M2MSET=\"/9/0/9\",6,0,0");  // the record is written
        testing_image::ask(uart, "AT+M2MGET=\"/9/0/15\"", "ERROR");
        std::string profile(722, '\0');
        profile.replace(kNameOfSecret, 11, "\1lwm2m_sw_0");
        profile[720] = profile[721] = 1;
        testing_image::ask(uart, "AT#M2MWRITE=\"/datatx/lwm2m/apn_conn_obj_pr\",722", ">>>");
        testing_image::ask(uart, profile);

        const testing_image::Terminal tool(folder.path / "usb/DIAG");
        constexpr int kRefused = 1013;
        for (const char* path : {"/safe/lwm2m_factory.ini", "/SDA/TSD/1", "/SDA/TSD/2",
                                 "/firmware/image/com_test_app.mbn"}) {
            EXPECT_EQ(kRefused, remove_as_tool(tool, path)) << path;
        }
        EXPECT_EQ(0, remove_as_tool(tool, "/datatx/lwm2m_cfg"));
    });
    live_once(folder, [](testing_uart::Host& uart) {
        testing_image::ask(uart, "AT+M2MINIT");
        testing_image::ask(uart, "AT+M2MGET=\"/11/0/6\"", "4,\"\"");
    });
    EXPECT_TRUE(std::filesystem::exists(folder.path /
                                        "flash/files/datatx/private/ssl/psk_table/lwm2m_sw_0"));
}

// ---- What a customer module holds

struct Kind {
    const char* name;
    std::int32_t (*open)(Guest& guest, std::uint32_t* id);  // which lies in its memory
    std::uint32_t close;                                    // the request
};
constexpr Kind kKinds[] = {
    {"file",
     [](Guest& guest, std::uint32_t* id) {
         return guest.ask(kDxiFsOpen, guest.put("/mod/own"), kDxiWrite | kDxiCreate, id);
     },
     kDxiFsClose},
    {"folder",
     [](Guest& guest, std::uint32_t* id) {
         return guest.ask(kDxiFsIterOpen, guest.put("/mod"), id);
     },
     kDxiFsIterClose},
    {"timer",
     [](Guest& guest, std::uint32_t* id) {
         constexpr std::uint32_t kMs = 2, kCalls = 2;
         guest.ask(kDxiTimerCreateQueue, guest.memory->routine);
         guest.ask(kDxiTimerDefine, id,
                   guest.put(dxi_timer_attr{0, kCalls, guest.memory->other_routine, 0}));
         return guest.ask(kDxiTimerStart, *id, guest.put(dxi_timer_times{60'000, 0, kMs}));
     },
     kDxiTimerUndefine},
    {"sensor", [](Guest& guest, std::uint32_t* id) { return guest.ask(kDxiTsensOpen, id); },
     kDxiTsensClose},
    {"data call",
     [](Guest& guest, std::uint32_t* id) {
         return guest.ask(kDxiDssGetHandle, guest.memory->routine, 0, id, guest.memory->routine);
     },
     kDxiDssReleaseHandle},
    {"socket",
     [](Guest& guest, std::uint32_t* id) {
         *id = guest.ask(kDxiSocket, sock::kInet, sock::kDatagram, 0);
         return 0;
     },
     kDxiSocketClose},
    {"HTTP session",
     [](Guest& guest, std::uint32_t* id) {
         *id = guest.ask(kDxiHttpNewSession, 0, 0, guest.memory->routine, 7, 64, 64, 0);
         return 0;
     },
     kDxiHttpFreeSession},
    {"MQTT client", [](Guest& guest, std::uint32_t* id) { return guest.ask(kDxiMqttNew, id); },
     kDxiMqttDestroy},
    {"CoAP session",
     [](Guest& guest, std::uint32_t* id) {
         return guest.ask(kDxiCoapCreateSession, id,
                          guest.put(coap_session_config{nullptr, 4, 2, 1.5, 100, 0, nullptr}),
                          guest.memory->routine);
     },
     kDxiCoapDestroySession},
    {"LwM2M application",
     [](Guest& guest, std::uint32_t* id) { return guest.ask(kDxiLwm2mRegister, id); },
     kDxiLwm2mDeregister},
    {"device information",
     [](Guest& guest, std::uint32_t* id) { return guest.ask(kDxiInfoInit, id); }, kDxiInfoRelease},
    {"location client",
     [](Guest& guest, std::uint32_t* id) {
         std::array<std::uint32_t, 12> table{48};
         std::fill_n(&table[1], 11, guest.memory->routine);
         return guest.ask(kDxiLocInit, id, guest.put(table), guest.memory->routine);
     },
     kDxiLocDeinit},
    {"power-saving client",
     [](Guest& guest, std::uint32_t* id) {
         return guest.ask(kDxiPsmRegister, id, guest.memory->other_routine,
                          guest.put(psm_daemon_status{}), guest.memory->routine);
     },
     kDxiPsmUnregister},
};

TEST(Ids, OfOneCustomerModuleAreRefusedToAnother) {
    const testing_image::Folder folder;
    testing_image::put(folder, "guest.bin", testing_host::read_file(GUEST_IMAGE));
    testing_image::put(folder, "datatx/lwm2m_app_autostart", "");
    std::optional<testing_uart::Host> uart;
    testing_image::live_in(folder, uart, [] {
        sleep_ms(20'000);
        kron_dxi_register(dxi::kPwmIds, dxi::handler<Guest::serve>);
        kron_module_on_end(Guest::on_end);
        Guest owner, other;
        for (const Kind& kind : kKinds) {
            auto* const id = owner.put(std::uint32_t{0});
            ASSERT_EQ(0, kind.open(owner, id)) << kind.name;
            EXPECT_NE(0, other.ask(kind.close, *id)) << kind.name;
            EXPECT_EQ(0, owner.ask(kind.close, *id)) << kind.name;
        }
    });
}

}  // namespace
