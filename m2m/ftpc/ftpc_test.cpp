// Against a scripted server, in virtual time.
#include "m2m/ftpc/ftpc.h"

#include "core/power/npa/resource.h"
#include "m2m/ftpc/testing.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/pdp/testing.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using testing_ftp::Server;
using Lines = std::vector<std::string>;

// Drives the client calls from inside a simulated modem and compares three things: the result of
// each call, the events of the callback, and the commands that the scripted server has heard. A
// Client owns one handle; its download and upload fill `local`, clear the records of the last
// transfer and start the next, while on_event fills those records during the call. The tests steer
// the Server through its fields, which keep their values until a test changes them, so the order
// of the steps matters. PDP context 1 has to be active before a Client connects.
struct Client {
    // The handle keeps the address of this object as its callback context, so a Client must stay
    // where it was made.
    Client() { EXPECT_EQ(m2mb_ftpc_init(&ftp, on_event, this), 1); }
    ~Client() { EXPECT_EQ(m2mb_ftpc_deinit(ftp), 1); }
    operator m2mb_ftpc_handle*() const { return ftp; }

    // Returns nothing because ASSERT macros need a void function. A failure leaves only this
    // helper, and the test that called it goes on.
    void log_in() const {
        ASSERT_EQ(m2mb_ftpc_connect(ftp, "10.0.2.2:2121"), 1);
        ASSERT_EQ(m2mb_ftpc_login(ftp, "me", "secret"), 1);
    }
    // The buffer lives only as long as this call, and its room is used again for each piece, so
    // on_event has to copy the bytes out as they come. With a room of 5, a longer text still ends
    // up whole in `received`.
    int download(const char* path, std::uint32_t expected = 0, char mode = 'I',
                 std::uint32_t room = 8192, int type = FTPC_LIB_FILE_READ,
                 std::uint32_t offset = 0) {
        std::string buffer(room, 0);
        local = {M2MB_FTPC_BUFFER, nullptr, buffer.data(), room, expected};
        events = received = "";
        return m2mb_ftpc_get_or_list(ftp, &local, path, mode, type, offset);
    }
    // Takes the content by value: the transfer wants a writable pointer, and the copy stays alive
    // until the call returns.
    int upload(const char* path, std::string content, int type, char mode = 'I') {
        local = {M2MB_FTPC_BUFFER, nullptr, content.data(), content.size(), 0};
        events = "";
        return m2mb_ftpc_put_or_append(ftp, &local, path, mode, type, 0);
    }

    static void on_event(m2mb_ftpc_handle*, M2MB_FTPC_EVENT event, std::uint16_t length, void* data,
                         void* self) {
        auto& client = *static_cast<Client*>(self);
        client.events += std::to_string(event);
        if (event == M2MB_FTPC_RX_EVT) client.received.append(static_cast<char*>(data), length);
        // Offers no further content, which ends the upload once the buffer has gone. Without this
        // the client would take the unchanged length for a new buffer.
        if (event == M2MB_FTPC_TX_EVT) client.local.length = 0;
    }

    m2mb_ftpc_handle* ftp = nullptr;
    // A member and not a local of the calls, because on_event has to change its length while a
    // transfer runs.
    ftpc_xfer_info local;
    std::string events, received;
};

// The body runs inside the simulated system, with context 1 already activated. Clients made in the
// body are gone before the context and the server are.
void run(const std::function<void(Server&)>& body) {
    testing_m2mb::run({.modem = true, .starts = {npa_init, testing_pdp::start}}, [&] {
        Server server;
        testing_pdp::Client context;
        context.activate(1);
        body(server);
    });
}

// Gives "none" for a file that cannot be opened, which keeps a missing file apart from an empty
// one.
std::string local_file(const char* path) {
    std::string content(100'000, 0);
    const int file = m2mb_fs_open(path, M2MB_O_RDONLY);
    if (file < 0) return "none";
    content.resize(m2mb_fs_read(file, content.data(), content.size()));
    m2mb_fs_close(file);
    return content;
}

TEST(Ftp, MovesFilesInEveryModeAndGivesAllBack) {
    run([](Server& server) {
        const auto round = [&](int mode, const std::string& opening) {
            Client client;
            server.files = {{"a", "hello"}};
            server.heard.clear();
            // Has to come before log_in, since a mode counts only from the next connect on.
            ASSERT_EQ(m2mb_ftpc_conf(client, 1, M2MB_FTPC_CONF_MODE, mode), 1);
            client.log_in();
            std::uint32_t size = 0;
            EXPECT_EQ(m2mb_ftpc_size(client, "a", &size, 'I'), 1);
            EXPECT_EQ(client.download("a", size), 1);
            EXPECT_EQ(client.events + client.received, "123hello");
            EXPECT_EQ(server.heard, (Lines{"USER me", "PASS secret", "TYPE I", "SIZE a", "TYPE I",
                                           opening, "RETR a"}));
            // Writing "up" and appending "per" gives "upper", so an append that replaced the file
            // would show after the rename.
            EXPECT_EQ(client.upload("b", "up", FTPC_LIB_FILE_WRITE), 1);
            EXPECT_EQ(client.upload("b", "per", FTPC_LIB_FILE_APPEND), 1);
            EXPECT_EQ(client.events, "456");
            EXPECT_EQ(m2mb_ftpc_rename(client, "b", "c"), 1);
            EXPECT_EQ(server.files["c"], "upper");
            EXPECT_EQ(client.download("missing"), 0);
            // The failed download just before must leave the connection usable. The listing has no
            // b, which the rename has turned into c.
            EXPECT_EQ(client.download(".", 0, 'I', 99, FTPC_LIB_DIR_VERBOSE), 1);
            EXPECT_EQ(client.received, "a\nc\n");
            EXPECT_EQ(m2mb_ftpc_quit(client), 1);
            testing_kernel::sleep_ms(10000);
        };
        round(1, "PASV");
        // Measured after one whole round, so that memory which the first use keeps for good does
        // not count as a loss in the later rounds.
        const auto used = testing_pdp::heaps_used();
        // The last two numbers are the port's high and low byte: 195 * 256 + 179 = 50099, the same
        // port that EPRT writes out below.
        round(2, "PORT 10,0,2,15,195,179");
        // Modes add up: 5 is passive (1) with extended (4), and 6 is active (2) with extended.
        round(5, "EPSV");
        round(6, "EPRT |1|10.0.2.15|50099|");
        round(1, "PASV");
        EXPECT_EQ(testing_pdp::heaps_used(), used);
        EXPECT_EQ(testing_inet::live_sockets(), 2u);
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

TEST(Ftp, OffersAnotherPortToAServerThatCannotReachTheLastOneAgain) {
    run([](Server& server) {
        Client client;
        ASSERT_EQ(m2mb_ftpc_conf(client, 1, M2MB_FTPC_CONF_MODE, M2MB_FTPC_ACTIVE), 1);
        client.log_in();
        server.files["a"] = "hello";
        // Each turn after the first rules out the port that the turn before is expected to have
        // used, starting from 50099. A client that kept offering one port would fail in the second
        // turn.
        for (const int port : {0, 50099, 50100, 50101}) {
            server.used_port = port;
            EXPECT_EQ(client.download("a"), 1) << port;
        }
        EXPECT_EQ(client.received, "hello");
    });
}

TEST(Ftp, UsesLocalFilesAndLargeBuffers) {
    run([](Server& server) {
        Client client;
        client.log_in();
        const std::string content = server.files["a"] = testing_inet::pattern(70'000);
        ftpc_xfer_info local{.path = "/got"}, nowhere;
        EXPECT_EQ(m2mb_ftpc_get(client, &local, "a", 'I'), 1);
        EXPECT_EQ(m2mb_ftpc_put(client, &local, "b", 'I'), 1);
        EXPECT_EQ(client.upload("c", content, FTPC_LIB_FILE_WRITE), 1);
        // An event's length has 16 bits, so 70000 bytes need two TX events. on_event sets the
        // length to 0 at the first of them already, and the rest of the buffer must still go out.
        EXPECT_EQ(client.events, "4556");
        EXPECT_TRUE(server.files["b"] == content && server.files["c"] == content);
        EXPECT_EQ(m2mb_ftpc_nlst(client, &local, nullptr), 1);
        EXPECT_EQ(local_file("/got"), "a\nb\nc\n");
        // Without a path the download only counts its bytes and succeeds, but an upload has
        // nothing to read and fails.
        EXPECT_EQ(m2mb_ftpc_get(client, &nowhere, "a", 'I'), 1);
        EXPECT_EQ(m2mb_ftpc_put(client, &nowhere, "a", 'I'), 0);
        EXPECT_EQ(m2mb_ftpc_get(client, &local, "missing", 'I'), 0);
        // The listing was in this file a moment ago. A download that the server refuses leaves no
        // local file behind, not even the old one.
        EXPECT_EQ(local_file("/got"), "none");
        EXPECT_EQ(client.upload("d", "text", FTPC_LIB_FILE_WRITE, 'A'), 0);
    });
}

TEST(Ftp, RestartsADownloadAndTellsWhenItIsNotWhole) {
    run([](Server& server) {
        Client client;
        client.log_in();
        server.files = {{"a", "0123456789"}, {"text", "abc\r\nlong line\r\nz"}};
        // The limit holds for each data connection. From offset 2 the first brings "234567", and
        // the restart has to ask from 8, offset plus bytes received, to get "89".
        server.cut_after = 6;
        EXPECT_EQ(client.download("a", 8, 'I', 99, FTPC_LIB_FILE_READ, 2), 1);
        EXPECT_EQ(client.received, "23456789");
        // The 17 expected bytes are those on the server, with both CRs; only 15 reach the caller.
        // They come as 6, 6 and 5 bytes, so the restarts must count what was sent and not what was
        // kept.
        EXPECT_EQ(client.download("text", 17, 'A', 5), 1);
        EXPECT_EQ(client.received, "abc\nlong line\nz");
        // One byte for each connection: the first try and four restarts give "01234", and then the
        // client gives up.
        server.cut_after = 1;
        EXPECT_EQ(client.download("a", 10), 0);
        EXPECT_EQ(client.received, "01234");
        ftpc_xfer_info local{.path = "/got", .expected = 10};
        EXPECT_EQ(m2mb_ftpc_get(client, &local, "a", 'I'), 0);
        // A download that broke off keeps the part that came, unlike a refused one.
        EXPECT_EQ(local_file("/got"), "01234");
        server.stalls = true;
        EXPECT_EQ(client.download("a"), 0);
        EXPECT_EQ(client.download("a", 0, 'A'), 0);
        server.stalls = false;
        // The data connection ends normally here, but the final reply decides.
        server.final_reply = "451 Disk";
        EXPECT_EQ(client.download("a"), 0);
        EXPECT_EQ(client.upload("b", "x", FTPC_LIB_FILE_WRITE), 0);
        server.replies["REST"] = "500 No";
        EXPECT_EQ(client.download("a", 10), 0);
        // The limit of one byte and the 451 reply both still hold. The events show a start and one
        // piece, and no end.
        EXPECT_EQ(client.events, "12");
    });
}

TEST(Ftp, OnlyADownloadWithAllItsBytesNeedsNoFinalReply) {
    run([](Server& server) {
        Client client;
        client.log_in();
        server.files["a"] = "0123456789";
        server.final_reply = "";
        EXPECT_EQ(client.download("a", 10), 1);
        ftpc_xfer_info local{.path = "/got", .expected = 10};
        EXPECT_EQ(m2mb_ftpc_get(client, &local, "a", 'I'), 1);
        // Without an expected length, the end of the data could as well be a broken connection, so
        // the missing reply counts as a failure. An upload cannot know either what the server has
        // stored.
        EXPECT_EQ(client.download("a"), 0);
        EXPECT_EQ(client.upload("b", "x", FTPC_LIB_FILE_WRITE), 0);
        // Having all the bytes makes up for a missing reply, but not for one that reports an
        // error.
        for (const char* refusal : {"426 Aborted", "551 Damaged"}) {
            server.final_reply = refusal;
            EXPECT_EQ(client.download("a", 10), 0);
        }
    });
}

TEST(Ftp, TakesNoLateReplyForThatOfTheNextCommand) {
    run([](Server& server) {
        Client client;
        client.log_in();
        // The replies differ on purpose. If the late success of the first mkdir were taken for the
        // answer to DELE, dele would give 1 and the last mkdir would get the 550.
        server.replies["DELE"] = "550 No such file";
        server.has_outage = true;
        EXPECT_EQ(m2mb_ftpc_mkdir(client, "a"), 0);
        server.has_outage = false;
        EXPECT_EQ(m2mb_ftpc_dele(client, "b"), 0);
        EXPECT_EQ(m2mb_ftpc_mkdir(client, "c"), 1);
    });
}

TEST(Ftp, ReadsRepliesWithCare) {
    run([](Server& server) {
        Client client;
        ASSERT_EQ(m2mb_ftpc_conf(client, 1, M2MB_FTPC_CONF_PIPIGNO, 1), 1);
        client.log_in();
        server.files["a"] = "x";
        // No address, a number above 255, and one number too few. 451 cut to a byte would be 195
        // and lead to the right port, 195 * 256 + 80 = 50000, so only a range check makes this
        // download fail.
        for (const char* reply : {"227 None", "227 (10,0,2,2,451,80)", "227 (10,0,2,2,195)"}) {
            server.replies["PASV"] = reply;
            EXPECT_EQ(client.download("a"), 0) << reply;
        }
        // The parentheses may be missing. The loopback address is replaced by the server's own
        // because of the option set above, as is the private one further down.
        for (const char* reply :
             {"227 Entering Passive Mode 10,0,2,2,195,80", "227 (127,0,0,1,195,80)"}) {
            server.replies["PASV"] = reply;
            EXPECT_EQ(client.download("a"), 1) << reply;
        }
        server.replies = {{"PASV", "227 (192,168,0,5,195,80)"},
                          {"PWD", "257 \"/abc\" it is"},
                          {"MDTM", "213 2025"},
                          {"ABOR", "426 Aborted"},
                          {"CDUP", "200 " + std::string(1020, 'x')}};
        EXPECT_EQ(client.download("a"), 1);
        char text[9] = "########";
        // The reply behind its code is "2025" and a line feed, 5 of the 8 characters allowed. The
        // three marks that stay show that neither a zero nor padding is written.
        EXPECT_EQ(m2mb_ftpc_mod_date(client, "a", text, 8), 1);
        EXPECT_STREQ(text, "2025\n###");
        // A capacity of 4 holds three characters and the closing zero, so the path is cut without
        // an error.
        EXPECT_EQ(m2mb_ftpc_pwd(client, text, 4), 1);
        EXPECT_STREQ(text, "/ab");
        // This reply line has 1024 characters before its end, too many to be accepted. The abort
        // that follows must still find its own reply.
        EXPECT_EQ(m2mb_ftpc_cdup(client), 0);
        EXPECT_EQ(m2mb_ftpc_abort(client), 1);
        EXPECT_STREQ(m2mb_ftpc_last_response(client), "426 Aborted\n");

        // A 230 to USER means that the server asks for no password, and the login is complete.
        for (const auto& [reply, result] : {std::pair{"230 In", 1}, {"", 0}, {"530 No", 0}}) {
            server.replies["USER"] = reply;
            EXPECT_EQ(m2mb_ftpc_login(client, "me", "secret"), result) << reply;
        }
        server.replies = {{"QUIT", "500 No"}};
        EXPECT_EQ(m2mb_ftpc_quit(client), 0);
        ASSERT_EQ(m2mb_ftpc_conf(client, 1, M2MB_FTPC_CONF_MODE, 2), 1);
        // Connects anew, because the active mode set above does not touch the connection that the
        // refused QUIT left open.
        client.log_in();
        // The server announces a transfer but opens no data connection. The client's own message
        // then takes the place of the server's last line.
        server.replies["RETR"] = "150 Never";
        EXPECT_EQ(client.download("a"), 0);
        EXPECT_STREQ(m2mb_ftpc_last_response(client), "timed out waiting for connection");
    });
}

TEST(Ftp, SendsNothingThatIsUnsafe) {
    run([](Server& server) {
        Client client;
        client.log_in();
        server.heard.clear();
        std::uint32_t size;
        // Nothing may be sent, not even USER: both texts are checked before the first command. In
        // the same way rename checks its second name before it sends the first.
        EXPECT_EQ(m2mb_ftpc_login(client, "me", "a\r\nDELE b"), 0);
        // One character above the limit of 57. Texts that are too long give -1, while those with a
        // line break give 0.
        EXPECT_EQ(m2mb_ftpc_login(client, std::string(58, 'u').c_str(), ""), -1);
        EXPECT_EQ(m2mb_ftpc_chdir(client, "a\nDELE b"), 0);
        EXPECT_EQ(m2mb_ftpc_chdir(client, std::string(1019, 'a').c_str()), -1);
        EXPECT_EQ(m2mb_ftpc_rename(client, "a", "b\r"), 0);
        EXPECT_EQ(m2mb_ftpc_size(client, "a\n", &size, 'I'), 0);
        EXPECT_EQ(client.download("a\n"), 0);
        EXPECT_EQ(server.heard, Lines{});

        M2MB_SSL_CONFIG_T* config = m2mb_ssl_create_config(M2MB_SSL_TLS_1_2, nullptr, 0, nullptr);
        EXPECT_EQ(m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_SSL, config, nullptr), 1);
        EXPECT_EQ(m2mb_ftpc_conf(client, 1, M2MB_FTPC_CONF_PORT, 2121), 1);
        server.replies["AUTH"] = "500 No";
        EXPECT_EQ(m2mb_ftpc_connect(client, "10.0.2.2"), 0);
        EXPECT_EQ(m2mb_ftpc_login(client, "me", "secret"), 0);
        // After the refused AUTH there is no falling back to plain text: neither the user nor the
        // password has gone out.
        EXPECT_EQ(server.heard, Lines{"AUTH TLS"});
        m2mb_ssl_delete_context(config);
    });
}

TEST(Ftp, HasTwoHandlesWithTheirOptionsAndOneVote) {
    // The limits are tried from both sides, as with 9999 and 10000 for the time-out. Mode 0 picks
    // neither direction and 3 picks both, so both are refused; 9 is no option.
    constexpr struct {
        int option, value, result;
    } kCases[] = {
        {0, 128, 0},  {0, 127, 1},   {3, 0, 0},      {3, 3, 0},      {3, 6, 1},
        {4, 9999, 0}, {4, 10000, 1}, {4, 500000, 1}, {4, 500001, 0}, {5, 2, 0},
        {6, 0, 0},    {7, 3, 0},     {8, 0, 0},      {9, 1, 0},
    };
    run([&](Server&) {
        // Static, so that the driver below can write it without a capture.
        static std::uint32_t vote;
        static npa_resource_definition latency{
            .name = "/core/cpu/latency", .max = 9, .plugin = &npa_max_plugin};
        static npa_node_definition node{
            .name = "latency",
            .driver = [](auto*, auto*, std::uint32_t state) { return vote = state; },
            .resource_count = 1,
            .resources = &latency};
        npa_define_node(&node, nullptr, nullptr, nullptr);
        {
            const Client first;
            {
                const Client second;
                m2mb_ftpc_handle* third = nullptr;
                EXPECT_EQ(m2mb_ftpc_init(&third, nullptr, nullptr), 0);
                // The failed init has left the pointer null, and a null handle is a bad argument.
                EXPECT_EQ(m2mb_ftpc_cdup(third), -1);
            }
            // Both handles share one vote: it must outlast the second handle and end with the
            // first.
            EXPECT_EQ(vote, 1u);
            for (const auto& one : kCases) {
                EXPECT_EQ(m2mb_ftpc_conf(first, 1, one.option, one.value), one.result)
                    << &one - kCases;
            }
            std::uint8_t cid = 0;
            EXPECT_EQ(m2mb_ftpc_conf(first, 1, M2MB_FTPC_CONF_CID_GET, &cid), 1);
            // The table tries 128 before 127, so this also shows that a refused value is not
            // stored.
            EXPECT_EQ(cid, 127);
        }
        EXPECT_EQ(vote, 0u);
    });
}

// An input is a command's name, and behind it the reply that this command gets.
TEST(Ftp, MutatedRepliesLeaveNothingBehind) {
    const std::vector<std::string> samples = {
        "PASV227 At (10,0,2,2,195,80)",     "EPSV229 At (|||50000|)",
        "SIZE213-One\r\n213x\r\n213 12345", "SIZE213 5",
        "MDTM213 20250601120000",           "PWD 257 \"/a \"\"b\"\"\" it is",
    };
    run([&](Server& server) {
        server.files["a"] = "hello";
        // The results are ignored, since a changed reply may rightly succeed or fail. What counts
        // is that memory and sockets come back.
        const auto ask = [&](const std::string& verb) {
            Client client;
            m2mb_ftpc_conf(client, 1, M2MB_FTPC_CONF_MODE, verb == "EPSV" ? 5 : 1);
            m2mb_ftpc_conf(client, 1, M2MB_FTPC_CONF_PIPIGNO, 1);
            ASSERT_EQ(m2mb_ftpc_connect(client, "10.0.2.2:2121"), 1);
            std::uint32_t size;
            // Just as large as the calls may fill them: 8 is passed as the limit, and 200 is what
            // the verbose call is given by its contract.
            std::vector<char> small(8), large(200);
            if (verb == "SIZE") m2mb_ftpc_size(client, "a", &size, 'I');
            if (verb == "MDTM") m2mb_ftpc_mod_date(client, "a", small.data(), small.size());
            if (verb == "PWD") m2mb_ftpc_pwd(client, small.data(), small.size());
            if (verb == "PWD") m2mb_ftpc_pwd_verbose(client, large.data());
            if (verb.ends_with("SV")) client.download("a");
        };
        std::optional<decltype(testing_pdp::heaps_used())> used;
        const auto parse = [&](std::string_view input) {
            // Changed inputs can be shorter than a command's name, and cutting the reply from
            // position 4 would then throw.
            if (input.size() < 4) return;
            // PWD has three letters, and the space behind it fills the fourth place, so the reply
            // starts at position 4 for all samples.
            const std::string verb(input.substr(0, input.starts_with("PWD") ? 3 : 4));
            server.replies = {{verb, std::string(input.substr(4))}};
            ask(verb);
            server.heard.clear();
            testing_kernel::sleep_ms(10000);
            // The first input sets the measure for the later ones, after its connection has had
            // time to close.
            if (!used) used = testing_pdp::heaps_used();
            EXPECT_EQ(testing_pdp::heaps_used(), used);
            EXPECT_EQ(testing_inet::live_sockets(), 2u);
        };
        testing_mutate::run(samples, parse, 100);
    });
}

}  // namespace
