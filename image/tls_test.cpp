// TLS and DTLS in the running image: the sample `secured` against the programs of OpenSSL.
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <fstream>
#include <future>
#include <optional>
#include <regex>

#include "image/testing/diag.h"
#include "image/testing/module.h"
#include "platform/tls/testing.h"
#include "platform/tls/tls.h"

namespace {

using namespace testing_host;
using testing_tls::make;
using testing_tls::Party;

// What SHAKE answers after a successful handshake, although it is negative.
const std::string kAccepted = "-20007";

// As the sample answers a read.
std::string summary(const std::string& bytes, int error = 0) {
    // FNV-1a over the bytes, so that megabytes can be compared by one short line: length, hash,
    // error. No bytes and error 5 give `0,2166136261,5`.
    std::uint32_t hash = 0x811C9DC5;
    for (const std::uint8_t byte : bytes) hash = (hash ^ byte) * 0x01000193;
    return std::to_string(bytes.size()) + "," + std::to_string(hash) + "," + std::to_string(error);
}

// TLS_DOWNLOAD_MB in the environment makes it longer.
std::string download() {
    const char* megabytes = std::getenv("TLS_DOWNLOAD_MB");
    // Without the variable it is 2 << 20, or 2097152 bytes.
    std::string bytes((megabytes != nullptr ? std::atoi(megabytes) : 2) << 20, 0);
    std::uint32_t seed = 1;
    for (char& byte : bytes) byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
    return bytes;
}

struct HostSocket {
    // Closed on exec, so that an openssl started meanwhile does not inherit the socket and keep
    // its port taken.
    HostSocket(int type, std::uint16_t port) : file(::socket(AF_INET, type | SOCK_CLOEXEC, 0)) {
        const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        // A peer that stays away ends the wait with an error instead of hanging the test. Below,
        // listen has no effect on a datagram socket, and its result is ignored.
        const timeval longest{kLongest.count(), 0};
        ::setsockopt(file, SOL_SOCKET, SO_RCVTIMEO, &longest, sizeof longest);
        EXPECT_EQ(::bind(file, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        ::listen(file, 1);
    }
    ~HostSocket() { ::close(file); }
    const int file;
};

// Runs the sample against an openssl process or a socket of the test. The members are built in
// their order: intermediate is signed by root and must follow it. The peer and the module come
// last, so they are stopped before the folder goes.
class Tls : public testing::Test {
  protected:
    Tls() {
        testing_image::install(folder, {SECURED_IMAGE});
        file("root.pem", root.certificate);
        // Each line is an identity and its key in hex.
        file("psk.txt", "id1:0A0B\nid2:FF\n");
        use_for_server(make({.name = "srv.test"}, &intermediate));
    }

    // For the host's programs and for the module.
    void file(const std::string& name, const std::string& content) {
        write_file(folder.path / name, content);
        testing_image::put(folder, "mod/" + name, content);
    }
    void use_for_server(const Party& party) {
        file("srv.pem", party.certificate);
        file("srv.key", party.key);
        // The party's chain begins with its own certificate. That is cut off here, because openssl
        // gets it by -cert and the rest by -cert_chain.
        file("chain.pem", party.chain.substr(party.certificate.size()));
    }
    std::string in_folder(const std::string& line) const {
        return "cd " + folder.path.string() + " && " + line;
    }

    // The earlier module is stopped before another starts on the same folder. The sample's
    // commands are not there at once, hence the wait for one of them.
    void start(const std::string& script = "") {
        module.reset();
        module.emplace(folder, testing_image::Start{script});
        ASSERT_TRUE(module->knows("AT#TLSCLOSE"));
    }
    // Gives what stands between `#TLS: ` and the end of the line, such as -20007. An answer
    // without it is returned whole, so that a failed comparison shows it.
    std::string ask(const std::string& command) {
        const std::string answer = module->ask("AT#TLS" + command);
        std::smatch result;
        return std::regex_search(answer, result, std::regex("#TLS: (.*)\r")) ? result.str(1)
                                                                             : answer;
    }
    void must(std::initializer_list<std::string> commands) {
        for (const std::string& command : commands) ASSERT_EQ(ask(command), "0") << command;
    }
    // The first number of STORE and LOAD is the kind of credential: in these tests 1 is a
    // certificate with its key, 2 an authority, 3 a table of shared keys and 4 the certificate of
    // a device. NEW=2 comes before the module acts as a client, NEW=1 before it serves.
    void trust_root() { must({R"(STORE=2,"ca1","/mod/root.pem")", "NEW=2", R"(LOAD=2,"ca1")"}); }
    // The settings have to come between OPEN and SHAKE. Protocol 1 is used for TLS and 2 for DTLS.
    std::string shake_hands(std::initializer_list<std::string> settings = {}, int protocol = 1) {
        must({"OPEN=" + std::to_string(protocol) + R"(,"10.0.2.2",)" + std::to_string(port)});
        must(settings);
        return ask("SHAKE");
    }

    // Its input stays open; `type` writes there.
    void run_openssl(const std::string& arguments) {
        peer.reset();
        std::filesystem::remove(folder.path / "peer.log");
        peer.emplace(
            std::vector<std::string>{"sh", "-c",
                                     in_folder("rm -f in && mkfifo in && exec stdbuf -o0 openssl " +
                                               arguments + " <>in")},
            Program::Files{.log = folder.path / "peer.log"});
    }
    void serve(const std::string& options, bool has_certificate = true) {
        run_openssl(
            "s_server -accept 127.0.0.1:" + std::to_string(port) + " " + options +
            (has_certificate ? " -cert srv.pem -key srv.key -cert_chain chain.pem" : " -nocert"));
        // s_server prints this when it is listening; a handshake started earlier could find the
        // port closed.
        ASSERT_TRUE(peer_prints("ACCEPT"));
    }
    void type(const std::string& text) { std::ofstream(folder.path / "in") << text; }
    std::string peer_log() const { return read_file(folder.path / "peer.log"); }
    testing::AssertionResult peer_prints(const std::string& text) const {
        // The log grows while the peer runs, so it is read again and again for up to 20 seconds.
        if (eventually([&] { return peer_log().find(text) != std::string::npos; },
                       std::chrono::seconds(20))) {
            return testing::AssertionSuccess();
        }
        return testing::AssertionFailure() << peer_log();
    }

    const Folder folder;
    const std::uint16_t port = free_port();
    const Party root = make({.name = "root", .is_authority = true});
    // The many names make this certificate large, and with it each chain that contains it.
    const Party intermediate = make(
        {.name = "intermediate", .is_authority = true, .dns_names = testing_tls::ballast(2200)},
        &root);
    std::optional<Program> peer;
    std::optional<testing_image::Module> module;
};

TEST_F(Tls, AClientWithoutSettingsTakesALongChainAndWritesShortRecords) {
    file("issuer.pem", intermediate.certificate);
    file("issuer.key", intermediate.key);
    // Replaces the server's key and certificate by a 4096-bit RSA pair, signed by the same
    // intermediate, so chain.pem still fits.
    shell(in_folder(
        "openssl req -newkey rsa:4096 -nodes -subj /CN=srv.test -keyout srv.key 2>/dev/null "
        "| openssl x509 -req -CA issuer.pem -CAkey issuer.key -out srv.pem"));
    serve("-msg");
    start();
    trust_root();
    ASSERT_EQ(shake_hands(), kAccepted);
    EXPECT_EQ(ask(R"(WRITE="~~~~~",1000)"), "5000");
    // Five characters a thousand times are 5000. They are counted in the peer's log, so the writes
    // have arrived before the records are read from it.
    ASSERT_TRUE(eventually([&] { return std::ranges::count(peer_log(), '~') == 5000; }));

    // A TLS 1.2 record with GCM carries 8 bytes of nonce and 16 of tag beside its data.
    constexpr int kGcmBytes = 24;
    std::vector<int> records;
    const std::string log = peer_log();
    // The header of an application data record: type 17, version 03 03, and the length in two
    // bytes. `04 18` is 1048, less 24 is 1024. The last of the five has 5000 - 4 * 1024 = 904.
    const std::regex header("\n    17 03 03 (..) (..)\n");
    for (std::sregex_iterator at(log.begin(), log.end(), header); at != std::sregex_iterator();
         ++at) {
        records.push_back(std::stoi(at->str(1) + at->str(2), nullptr, 16) - kGcmBytes);
    }
    EXPECT_EQ(records, (std::vector{1024, 1024, 1024, 1024, 904}));
}

TEST_F(Tls, ChecksTrustNameAndTimes) {
    // The authority between root and server ran out in 1979, while the server's own certificate
    // has no such date set. An expired link is thus accepted until SET asks for the times.
    const Party expired =
        make({.name = "old", .is_authority = true, .not_after = "19790101000000"}, &root);
    use_for_server(make({.name = "srv.test"}, &expired));
    file("other.pem", make({.name = "root", .is_authority = true}).certificate);
    serve("");
    start();
    trust_root();
    EXPECT_EQ(shake_hands({"OPTION=1,0", R"(SET=0,0,0,"srv.test")"}), kAccepted);
    EXPECT_EQ(shake_hands({"OPTION=1,0", R"(SET=0,0,0,"wrong.test")"}), "-20009");
    EXPECT_EQ(shake_hands({"OPTION=1,0", R"(SET=0,0,0,"",1)"}), "-20008");
    // Has to be checked before the next handshake, since one log serves them all. With the fifth
    // argument alone the module refuses silently; the sixth makes it send the alert, and 45 stands
    // for an expired certificate.
    EXPECT_EQ(peer_log().find("alert number"), std::string::npos);
    EXPECT_EQ(shake_hands({"OPTION=1,0", R"(SET=0,0,0,"",1,1)"}), "-20008");
    EXPECT_TRUE(peer_prints("alert number 45"));
    // Another authority that is also called `root`: the name alone must not be enough.
    must({R"(STORE=2,"ca2","/mod/other.pem")", "NEW=2", R"(LOAD=2,"ca2")"});
    EXPECT_EQ(shake_hands({"OPTION=1,0"}), "-20010");
}

TEST_F(Tls, PresentsALongChainOfItsOwnAndKeepsItsKeyHidden) {
    const Party own = make({.name = "device"}, &intermediate);
    file("own.pem", own.chain);
    file("own.key", own.key);
    // The server demands a certificate and knows root.pem alone, so it can accept the module's
    // only if the intermediate is sent along.
    serve("-Verify 1 -verify_return_error -CAfile root.pem");
    start();
    must({R"(STORE=1,"own","/mod/own.pem","/mod/own.key")", "NEW=2", R"(LOAD=1,"own")"});
    // No authority is loaded here, and the server is accepted without one.
    EXPECT_EQ(shake_hands(), kAccepted);
    EXPECT_TRUE(peer_prints("subject=O = tests, CN = device"));

    // In the DER form of the key 7 bytes of headers come before the 32 of the secret number. The
    // loop below looks for these raw bytes in each regular file of the flash.
    const std::string secret =
        shell(in_folder("openssl ec -in own.key -outform DER 2>/dev/null")).substr(7, 32);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path / "flash")) {
        if (!entry.is_regular_file()) continue;
        EXPECT_EQ(read_file(entry).find(secret), std::string::npos) << entry;
    }
}

TEST_F(Tls, DownloadsInTheLongestRecordsAndAnswersCloseNotify) {
    // With -HTTP s_server sends the file as it is, so the file has to contain the header, too.
    const std::string answer = "HTTP/1.0 200 ok\r\n\r\n" + download();
    write_file(folder.path / "answer", answer);
    serve("-HTTP");
    start();
    trust_root();
    ASSERT_EQ(shake_hands({"SET=0,16384,1"}), kAccepted);
    ask(R"(WRITE="GET /answer HTTP/1.0")");
    // Asks for far more than there is, so the read goes on until the server closes, which is error
    // 5 after the last byte.
    EXPECT_EQ(ask("READ=999999999"), summary(answer, 5));
}

// OpenSSL confirms every length, so here the kit is the server.
TEST_F(Tls, DownloadsFromAServerThatDoesNotConfirmTheFragmentLength) {
    const std::string answer = download();
    const HostSocket listener(SOCK_STREAM, port);
    auto answered = std::async(std::launch::async, [&] {
        // The length is given because the table has zero bytes, at which a plain literal would
        // end. It has the same id1 and key 0A0B as psk.txt.
        const std::string table("\xB7\0\0\1\0\3id1\0\2\x0A\x0B", 13);
        tls::Object object(tls::Role::kServer);
        object.take_psk_table(testing_tls::bytes(table));
        const auto kit = tls::Connection::create(
            object, tls::Transport::kStream, [](void* out, std::uint32_t size) {
                return testing_tls::draw(nullptr, static_cast<std::uint8_t*>(out), size);
            });
        const int s = ::accept(listener.file, nullptr, nullptr);
        const auto send = [&] {
            const tls::Buffer bytes = kit->take_output();
            // MSG_NOSIGNAL: if the module has closed the connection, the call fails instead of
            // ending the test program by a signal.
            if (!bytes.empty()) ::send(s, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        };
        const auto receive = [&] {
            std::uint8_t bytes[2000];
            const ssize_t count = ::recv(s, bytes, sizeof bytes, 0);
            // False at the end of the stream, on an error or when the kit refuses the bytes, so
            // that the handshake loop stops.
            return count > 0 && kit->feed({bytes, static_cast<std::size_t>(count)});
        };
        while (!kit->is_handshake_complete() && receive()) {
            while (kit->process() == tls::kOutputReady) send();
        }
        // A download is whole mebibytes and so divides evenly: 2 MiB are 128 pieces of 16384.
        for (std::size_t at = 0; at < answer.size(); at += 16384) {
            kit->encrypt(testing_tls::bytes(answer).subspan(at, 16384));
            send();
        }
        const bool got_alert = receive() && kit->process() == tls::kAlertReceived;
        ::close(s);
        return got_alert;
    });
    start();
    must({R"(STORE=3,"keys","/mod/psk.txt")", "NEW=2", R"(LOAD=3,"keys")"});
    EXPECT_EQ(shake_hands(), kAccepted);
    EXPECT_EQ(ask("READ=" + std::to_string(answer.size())), summary(answer));
    // The thread waits for this closing alert after its last piece, so CLOSE must come before
    // `answered.get()`.
    must({"CLOSE"});
    EXPECT_TRUE(answered.get());
}

TEST_F(Tls, ASessionOutlivesARestartButNotItsCredential) {
    serve("");
    start();
    trust_root();
    const auto resumes = [&] {
        // One log holds several connections; text before this place belongs to earlier ones.
        const std::size_t earlier = peer_log().size();
        EXPECT_EQ(shake_hands({R"(OPTION=0,"srv")"}), kAccepted);
        const std::string mark = "mark" + std::to_string(earlier);
        ask("WRITE=\"" + mark + '"');
        // The mark is data sent after the handshake, so once it is printed, a line about a reused
        // session would be in the log already.
        EXPECT_TRUE(peer_prints(mark));
        must({"CLOSE"});
        return peer_log().find("Reused session-id", earlier) != std::string::npos;
    };
    EXPECT_FALSE(resumes());
    // The file is named after the credential and the name given by OPTION=0.
    EXPECT_NE(module->file("datatx/private/ssl/ca_lists/ca1_srv.session"), "");
    start();
    // Loads without storing, so both the credential and the session must come from the flash.
    // Storing ca1 again, as trust_root does below, ends the session.
    must({"NEW=2", R"(LOAD=2,"ca1")"});
    EXPECT_TRUE(resumes());
    trust_root();
    EXPECT_FALSE(resumes());
}

TEST_F(Tls, ChoosesItsKeyByTheHintAndSpeaksTheOldestVersion) {
    start();
    must({R"(STORE=3,"keys","/mod/psk.txt")", "NEW=2", R"(LOAD=3,"keys")"});
    // The hint has to lead to the second line of psk.txt, with the key FF. For TLS 1.0 OpenSSL
    // needs security level 0, as it refuses that version at higher ones.
    for (const std::string version : {"", " -tls1 -cipher DEFAULT:@SECLEVEL=0"}) {
        serve("-psk ff -psk_identity id2 -psk_hint id2" + version, false);
        ASSERT_EQ(shake_hands({"OPTION=1,0"}), kAccepted);
        ask(R"(WRITE="hello")");
        EXPECT_TRUE(peer_prints("hello"));
        // s_server warns like this when the client names another identity than the expected one.
        EXPECT_EQ(peer_log().find("PSK warning"), std::string::npos);
    }
}

TEST_F(Tls, DtlsSendsALostFlightAgainAndHoldsToTheDeviceIdentity) {
    file("other.pem", make({.name = "srv.test"}, &intermediate).certificate);
    start();
    trust_root();
    must({R"(STORE=4,"srv","/mod/srv.pem")", R"(LOAD=4,"srv")"});
    // Takes the place of the server, swallows the first datagram and closes. The real server then
    // gets the same port, and the handshake can succeed only if the module sends its flight again.
    std::optional<HostSocket> deaf(std::in_place, SOCK_DGRAM, port);
    auto result = std::async(std::launch::async, [&] { return shake_hands({}, 2); });
    char dropped;
    ASSERT_EQ(::recv(deaf->file, &dropped, 1, 0), 1);
    deaf.reset();
    serve("-dtls1_2");
    ASSERT_EQ(result.get(), kAccepted);
    ask(R"(WRITE="ping")");
    EXPECT_TRUE(peer_prints("ping"));
    type("pong\n");
    EXPECT_EQ(ask("READ=5"), summary("pong\n"));

    // The other certificate has the same name and issuer but is not the one presented, and 42 is
    // the alert for a bad certificate.
    must({"CLOSE", R"(STORE=4,"other","/mod/other.pem")", "NEW=2", R"(LOAD=4,"other")"});
    serve("-dtls1_2");
    EXPECT_EQ(shake_hands({}, 2), "-20005");
    EXPECT_TRUE(peer_prints("alert number 42"));
}

TEST_F(Tls, ServesAClientWhoseHelloHasComeBeforeTheCall) {
    file("own.pem", read_file(folder.path / "srv.pem") + intermediate.certificate);
    start("forward tcp " + std::to_string(port) + " 4433\n");
    must({R"(STORE=1,"own","/mod/own.pem","/mod/srv.key")", "NEW=1", R"(LOAD=1,"own")"});
    // OPEN returns when a client has connected, so it runs in a thread while clients are started
    // here. One that comes too early ends, and the next try starts another.
    auto opened = std::async(std::launch::async, [&] { return ask(R"(OPEN=1,"",4433)"); });
    ASSERT_TRUE(eventually([&] {  // it may come before the module listens
        if (!peer || peer->has_ended()) {
            run_openssl("s_client -msg -verify_return_error -CAfile root.pem -connect 127.0.0.1:" +
                        std::to_string(port));
        }
        return opened.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }));
    ASSERT_EQ(opened.get(), "0");
    // The hello is out before SHAKE is called, which is the case under test.
    ASSERT_TRUE(peer_prints("ClientHello"));
    ASSERT_EQ(ask("SHAKE"), kAccepted);
    type("hello\n");
    EXPECT_EQ(ask("READ=6"), summary("hello\n"));
    // s_client takes a Q at the start of a line as the order to close, and the read then gives no
    // bytes and error 5.
    type("Q\n");
    EXPECT_EQ(ask("READ=1"), summary("", 5));
}

// The error number of the diagnostic command that opens a file.
std::uint32_t error_of_opening(testing_image::Line& line, const std::string& path) {
    // The length is explicit because of the zero bytes, and the path must end in one, too. The
    // error comes back in bytes 4 and 5, low byte first: 1013 is F5 03.
    std::string packet = std::string("\x4B\x3E\0\0\0\0\0\0\0\0\0\0", 12) + path + '\0';
    const std::string answer = testing_image::ask_diag(line, packet);
    return std::uint8_t(answer.at(4)) | std::uint8_t(answer.at(5)) << 8;
}

TEST_F(Tls, TheDiagnosticPortCannotReachTheStore) {
    testing_image::put(folder, "datatx/private/ssl/x", "secret");
    testing_image::put(folder, "datatx/x", "open");
    start();
    // The module is stopped while its file is edited, and the next start then runs with the
    // changed line and with a terminal for the diagnostic port.
    module.reset();
    shell(in_folder("sed -i 's/^0 3/0 2/' flash/files/nv/item_files/rdm_map"));
    module.emplace(folder,
                   testing_image::Start{"", {"--uart2", "pty:" + (folder.path / "diag").string()}});
    ASSERT_TRUE(module->knows("AT#TLSCLOSE"));
    testing_image::Line line(folder.path / "diag");
    // The `.` spells the path differently from the store's own, and it must be refused all the
    // same. The second file opens, which shows that the port does work.
    EXPECT_EQ(error_of_opening(line, "/datatx/./private/ssl/x"), 1013u);
    EXPECT_EQ(error_of_opening(line, "/datatx/x"), 0u);
}

}  // namespace
