// Against scripted servers, in virtual time. Real ones, and TLS, are in image/update_test.cpp.
#include "m2m/fota/download/download.h"

#include "core/power/npa/resource.h"
#include "dataservices/netservice/httpc/httpc.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/fota/api/area_writer.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/download/protocols.h"
#include "m2m/fota/testing.h"
#include "m2m/ftpc/testing.h"
#include "m2m/m2mb/pdp/testing.h"
#include "platform/flash/nand/faults.h"

namespace {

using testing_fota::content;
using testing_fota::noise;
using testing_inet::Socket;

// That is 593,920 bytes. The tests below take a body of exactly this size as one that fits and a
// file one byte longer as one that does not.
constexpr std::uint32_t kAreaSize = 145 * 4096;
// An odd length, so that halves differ: size / 2 is 150,000 and the rest is 150,001 bytes. It is
// no multiple of 4096 either, which leaves the last piece partly filled.
const std::string kPackage = noise(300'001, 1);

// Runs one download to its end and returns the status its callback reported, or -1 if none came
// within 1000 sleeps of a second. The callback is a plain function pointer and can capture
// nothing, so it leaves its results in statics; two downloads at once would overwrite each
// other's.
int download(M2MB_FOTA_DOWNLOAD type, const void* parameters) {
    static int event, status;
    // The static still holds the status of the previous download, which would end the wait below
    // at once.
    status = -1;
    const M2MB_FOTA_CALLBACK ended = [](M2MB_FOTA_T*, std::uint32_t which, std::uint16_t,
                                        const void* data, void*) {
        event = which;
        status = static_cast<const M2MB_FOTA_ENDED_T*>(data)->status;
    };
    M2MB_FOTA_T* fota;
    EXPECT_EQ(1, m2mb_fota_init(&fota, ended, nullptr));
    EXPECT_EQ(1, m2mb_fota_get_delta(fota, type, parameters));
    for (int i = 0; i < 1000 && status < 0; ++i) testing_kernel::sleep_ms(1000);
    // An HTTP download has to report event 0 and an FTP download event 1.
    EXPECT_EQ(type == M2MB_FOTA_FTP, event);
    EXPECT_EQ(1, m2mb_fota_deinit(fota));
    return status;
}

// Reads one byte more than the package has. That byte must still be 0xFF, as in erased flash, so a
// download that stored too much fails here as well as one that stored too little.
bool holds_package() { return content(fota::kPackageArea, 300'002) == kPackage + '\xFF'; }

// Gives a test a started modem, flash and clients, and a scripted FTP server that lives as long as
// the body runs. The family is that of the server's socket.
void run(const std::function<void(testing_ftp::Server&)>& body, sock::Family family = sock::kInet) {
    // Set before the ground is built, so that whatever starts there already finds this geometry.
    nand::geometry.block_pages = 2;
    // Installs the HTTP client's hook and registers the downloads; without the latter,
    // m2mb_fota_get_delta would know neither type. It stands between the two other starts in the
    // list below.
    const auto start_clients = [] {
        net::hooks.httpc_init = httpc_init;
        m2mb_fota_downloads_register();
    };
    const testing_m2mb::Ground ground{.modem = true,
                                      .device = &flash_driver,
                                      .starts = {npa_init, start_clients, testing_pdp::start}};
    testing_m2mb::run(ground, [&] {
        testing_ftp::Server server(family);
        body(server);
    });
}

// Downloads from a server that accepts one connection, reads one request and sends the given
// response. A second visit finds nobody who answers, so a broken response shows how the download
// ends when no rest can be had. The port in `where` is overwritten.
int over_http(const std::string& response,
              M2MB_FOTA_HTTP_T where = {1, "10.0.2.2", 0, "/u", 9000, 0, nullptr},
              sock::Family family = sock::kInet) {
    static std::uint16_t port = 80;  // one that was used lingers
    where.port = port == 80 ? 0 : port;
    Socket listener = testing_inet::listening(port++, family);
    const testing_inet::Task server([&] {
        const int s = dxi_accept(listener, nullptr, nullptr);
        // Some downloads fail before they connect. Their accept is still waiting when the listener
        // is closed below, and ends here.
        if (s == -1) return;
        const Socket peer(s);
        const std::string request = peer.receive();
        // An empty request is let through, because a client may connect and give up before it has
        // asked for anything.
        EXPECT_TRUE(request.empty() || request.starts_with("GET /u HTTP/1.1\r\n")) << request;
        // Sends at most 1000 bytes at a time, from where the last send stopped. A client that
        // refuses the body closes early; the failed send then ends the loop.
        for (std::size_t at = 0; !request.empty() && at < response.size();) {
            const int sent = dxi_send(s, &response[at], std::min(1000u, response.size() - at), 0);
            if (sent <= 0) break;
            at += sent;
        }
    });
    const int status = download(M2MB_FOTA_HTTP, &where);
    listener.close();
    return status;
}

// A response whose length matches its body and whose Etag is the same each time. Two answers with
// different bodies therefore look like the same file to a client that compares tags, unless a test
// changes the tag.
std::string answer(int code, const std::string& body) {
    return "HTTP/1.1 " + std::to_string(code) +
           " x\r\nEtag: \"one\"\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
           body;
}

TEST(FotaHttp, StoresTheBodyOrTellsWhyNot) {
    run([](auto&) {
        // Has to come before the activation below; the same response would succeed with the
        // context up.
        EXPECT_EQ(7, over_http(answer(200, "x"))) << "the context is down";
        testing_pdp::Client context;
        context.activate(1);
        EXPECT_EQ(7, over_http(answer(404, "not here")));
        // Measured after the first downloads, so that anything they set up for good is not taken
        // for a leak at the end.
        const std::uint32_t heap_before = testing_pdp::heaps_used().second;
        EXPECT_EQ(0, over_http(answer(200, kPackage)));
        EXPECT_TRUE(holds_package());

        EXPECT_EQ(7, over_http(answer(200, "")));
        // The headers promise 300,001 bytes, but the connection ends after 5000 bytes of headers
        // and body together. The listener accepts nobody else, so the rest cannot be fetched.
        EXPECT_EQ(4, over_http(answer(200, kPackage).substr(0, 5000)));
        // A length that is no number is status 1, apart from the status 4 of a body that breaks
        // off.
        EXPECT_EQ(1, over_http("HTTP/1.1 200 x\r\nContent-Length: x\r\n\r\n"));
        // The length is 793,920 bytes, 200,000 more than the area holds.
        EXPECT_EQ(8, over_http(answer(200, std::string(kAreaSize + 200'000, 'x'))));
        // The first field is the context, and 0 is not one that can be used. An empty host, by
        // contrast, makes the request itself invalid, which is status 2.
        EXPECT_EQ(7, over_http("", {0, "10.0.2.2", 0, "/u", 0, 0, nullptr}));
        EXPECT_EQ(2, over_http("", {1, "", 0, "/u", 0, 0, nullptr}));
        EXPECT_EQ(2, over_http(answer(200, kPackage), {1, "0.0.0.0", 0, "/u", 0, 0, nullptr}));
        EXPECT_EQ(7, over_http("", {1, "2001:db8::1", 0, "/u", 0, 0, nullptr}))
            << "the context has IPv4 alone";
        M2MB_FOTA_HTTP_T endless{1, "10.0.2.2", 0, "", 0, 0, nullptr};
        // Fills the path to its last byte and leaves no terminator. The download must find that
        // out within the array instead of reading on.
        std::ranges::fill(endless.path, 'p');
        EXPECT_EQ(2, over_http("", endless));

        // Nobody accepts here, so a connection may be made but no byte ever comes back. The
        // download has to give up by itself.
        const Socket silent = testing_inet::listening(99);
        const M2MB_FOTA_HTTP_T patient{1, "10.0.2.2", 99, "/u", 0, 0, nullptr};
        EXPECT_EQ(4, download(M2MB_FOTA_HTTP, &patient));
        // All the failures above must have given back their memory, whichever step they stopped
        // at.
        EXPECT_EQ(heap_before, testing_pdp::heaps_used().second);
    });
}

// Answers every question with 10.0.2.2, unless the hosts have none, or 2001:db8:0:2::2.
void serve_names(const Socket& socket, bool have_ipv4 = true) {
    using namespace std::string_literals;
    // One datagram is one question. The loop has no other exit than the check below, so a test has
    // to close the socket before the task that runs this can end.
    for (;;) {
        sock::Endpoint from;
        const std::string question = socket.receive(0, 512, &from);
        // A DNS header has 12 bytes, so anything shorter cannot be a question.
        if (question.size() < 12 || question.starts_with("error")) return;
        // The name begins after the header and ends with a zero byte; type and class follow with
        // two bytes each. For web.test the zero is at 21 and `end` is 26, which puts the low byte
        // of the type at 23. It is 1 for an IPv4 address.
        const std::size_t end = question.find('\0', 12) + 5;
        const bool asks_for_ipv4 = question[end - 3] == 1;
        const std::string answer =
            asks_for_ipv4
                ? "\xC0\x0C\0\1\0\1\0\0\0\x3C\0\4\x0A\0\2\2"s
                : "\xC0\x0C\0\x1C\0\1\0\0\0\x3C\0\x10\x20\1\x0D\xB8\0\0\0\2\0\0\0\0\0\0\0\2"s;
        // Without an address of the wanted kind the reply is still a success, with an answer count
        // of 0. The name exists, and the client has to ask for the other kind.
        const bool has_one = have_ipv4 || !asks_for_ipv4;
        // The first two bytes repeat the identifier of the question, by which the client matches
        // the reply. Then come the flags, one question, the number of answers, two counts of zero
        // and the question itself.
        socket.send_to(from, question.substr(0, 2) + "\x81\x80\0\1\0"s + char(has_one) +
                                 std::string(4, '\0') + question.substr(12, end - 12) +
                                 (has_one ? answer : ""));
    }
}

TEST(FotaHttp, ReachesAServerThoughTheFirstPacketsAreLost) {
    run([](testing_ftp::Server& network) {
        testing_pdp::Client context;
        context.activate(1);
        // The outage begins along with the download, so its first packets are lost for 12 seconds.
        // The client has to repeat them.
        const testing_inet::Task outage([&] {
            network.has_outage = true;
            testing_kernel::sleep_ms(12'000);
            network.has_outage = false;
        });
        EXPECT_EQ(0, over_http(answer(200, kPackage)));
    });
}

TEST(FotaHttp, WaitsForANameServerThatIsSilentAtFirst) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        Socket names(sock::kInet, sock::kDatagram);
        // For 30 seconds nothing is bound to port 53. The first questions go unanswered, and the
        // lookup succeeds only if it is still asking after that.
        const testing_inet::Task resolving([&] {
            testing_kernel::sleep_ms(30'000);
            ASSERT_EQ(names.bind({{sock::kInet}, 53}), 0);
            serve_names(names);
        });
        EXPECT_EQ(0, over_http(answer(200, kPackage), {1, "web.test", 0, "/u", 9000, 0, nullptr}));
        // From here on no name server answers at all. That must end with status 7 in less than 90
        // seconds, though the wait before had to last longer than 30.
        names.close();
        const double start = testing_inet::now_s();
        EXPECT_EQ(7, over_http("", {1, "other.test", 0, "/u", 9000, 0, nullptr}));
        EXPECT_LT(testing_inet::now_s() - start, 90);
        // A name with a space can never be looked up, so it is refused as invalid with status 2
        // and not treated as a lookup that failed.
        EXPECT_EQ(2, over_http("", {1, "no name", 0, "/u", 9000, 0, nullptr}));
    });
}

// The order has come over the network, so that is not gone for good.
TEST(FotaHttp, WaitsForANetworkThatHasGoneBeforeTheFirstByte) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        const testing_inet::Task outage([&] {
            testing_kernel::sleep_ms(2000);
            // The server in over_http accepts a single connection, so the download has to get the
            // whole package through the one that reaches it.
            testing_dss::script("call drop 0 36");
        });
        EXPECT_EQ(0, over_http(answer(200, kPackage)));
    });
}

TEST(FotaHttp, TellsTheServerItsName) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        Socket names(sock::kInet, sock::kDatagram);
        ASSERT_EQ(names.bind({{sock::kInet}, 53}), 0);
        const testing_inet::Task resolving([&] { serve_names(names); });
        // A listener of its own on port 80, since over_http moves to other ports. With the default
        // port the Host header has to be the bare name.
        const Socket listener = testing_inet::listening(80);
        std::string request;
        const testing_inet::Task server([&] {
            const Socket peer = listener.accept();
            request = peer.receive();
            peer.send("HTTP/1.1 200 x\r\nContent-Length: 1\r\n\r\nx");
        });
        const M2MB_FOTA_HTTP_T where{1, "web.test", 0, "/u", 9000, 0, nullptr};
        EXPECT_EQ(0, download(M2MB_FOTA_HTTP, &where));
        EXPECT_NE(request.find("\r\nHost: web.test\r\n"), request.npos) << request;
        names.close();
    });
}

TEST(FotaHttp, LeavesTheRoutesOfOthers) {
    run([](auto&) {
        testing_pdp::Client first, second;
        first.activate(1);
        second.activate(2);
        char interface[24];
        ASSERT_EQ(0, m2mb_pdp_get_iface_name(2, interface, sizeof interface));
        // The mask has all its bits set, so the route is for this one address.
        const ip_addr server = testing_net::kGateway, host = 0xFFFFFFFF;
        const ip_addr gateway = testing_net::address_on(1, 2);
        ASSERT_EQ(0,
                  dxi_Net_IPv4_Route(interface, kDxiRouteAdd, &server, &host, &gateway, nullptr));
        // A download that ends early has to clean up its routes as well, and this one ends at the
        // headers.
        EXPECT_EQ(7, over_http(answer(404, "not here")));
        dxi_net_ipv4_routes all{};
        dxi_Net_IPv4_Route(nullptr, kDxiRouteList, nullptr, nullptr, nullptr, &all);
        // Exactly one: the other context's route may be neither removed with the download's own
        // nor entered twice.
        EXPECT_EQ(1, std::count_if(all.entries, all.entries + all.count, [&](auto& route) {
                      return route.destination == server && route.name == std::string(interface);
                  }));
    });
}

TEST(FotaHttp, LosesNothingWhileItsTaskIsHeldUp) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        // Static because the watcher below captures nothing. It starts as false.
        static bool has_stalled;
        flash::watch_writes([](std::size_t) {  // long enough for the queue to fill
            // std::exchange returns the old value, so the first write sleeps for a minute and the
            // later ones pass at once.
            if (!std::exchange(has_stalled, true)) testing_kernel::sleep_ms(60'000);
        });
        // Fills the area to its last byte, so a piece dropped while the queue was full would show
        // as a shift or a gap.
        const std::string body = noise(kAreaSize, 2);
        EXPECT_EQ(0, over_http(answer(200, body)));
        EXPECT_TRUE(content(fota::kPackageArea, kAreaSize) == body);

        // Arms the stall again for the second download. Its body has twice the size of the area,
        // so it must be refused while the writing task is still held up.
        has_stalled = false;
        EXPECT_EQ(8, over_http(answer(200, body + body))) << "it ends while the callback waits";
    });
}

TEST(FotaHttp, FetchesTheRestFromItsNextAddress) {
    run([](auto&) {
        const Socket listener = testing_inet::listening(80);
        const std::size_t size = kPackage.size(), half = size / 2;
        // One that knows no ranges begins with the first byte; another lacks the file for a while,
        // or sends the rest of one that has replaced the package. A cache may choose the range
        // itself, and a firewall refuse it.
        std::string of_other = answer(206, std::string(size - half, 'x'));
        // Still a 206 of the right length, but with another tag. Only the tag tells that these
        // bytes do not belong to the half already stored.
        of_other.replace(of_other.find("one"), 3, "two");
        // Builds a 206 with a Content-Range and keeps the tag and length of answer() by cutting
        // off its status line alone. The last byte is inclusive: part(150000, 159000, 300001) says
        // "bytes 150000-158999/300001".
        const auto part = [](std::size_t begin, std::size_t end, std::size_t whole) {
            const std::string text = answer(206, kPackage.substr(begin, end - begin));
            return "HTTP/1.1 206 x\r\nContent-Range: bytes " + std::to_string(begin) + "-" +
                   std::to_string(end - 1) + "/" + std::to_string(whole) +
                   text.substr(text.find("\r\n"));
        };
        // Each row lists the answers after the first connection was lost at byte 150,000, one for
        // each new connection. In rows four, six, seven and eight the first answer is unfit:
        // another tag, a total of 299,992, a start at 149,900 and a start at 0. The whole file has
        // to follow. Row five brings the rest in two parts, so the second request must ask from
        // 159,000.
        const std::vector<std::string> kAnswers[] = {
            {answer(404, "not now"), answer(206, kPackage.substr(half))},
            {answer(200, kPackage)},
            {answer(403, "no"), answer(200, kPackage)},
            {of_other, answer(200, kPackage)},
            {part(half, half + 9000, size), part(half + 9000, size, size)},
            {part(half, size - 9, size - 9), answer(200, kPackage)},
            {part(half - 100, size, size), answer(200, kPackage)},
            {part(0, half, size), answer(200, kPackage)}};
        for (const auto& answers : kAnswers) {
            testing_pdp::Client context;
            context.activate(1);
            std::string request;
            const testing_inet::Task server([&] {
                // Stays open while the later answers are sent, so it is the dropped call that ends
                // the first transfer and not a close by the server.
                const Socket lost = listener.accept();
                lost.receive();
                // Leaves out the last 150,001 bytes, which is the headers and exactly the first
                // 150,000 bytes of the package.
                lost.send(answer(200, kPackage).substr(0, answer(200, kPackage).size() - half - 1));
                testing_kernel::sleep_ms(1000);
                testing_dss::script("call drop 0 36");
                for (const std::string& next : answers) {
                    const Socket peer = listener.accept();
                    // Collects the requests of all later visits, because the check below looks for
                    // the range in any of them.
                    request += peer.receive();
                    peer.send(next);
                }
            });
            const M2MB_FOTA_HTTP_T where{1, "10.0.2.2", 0, "/u", 0, 0, nullptr};
            const double start = testing_inet::now_s();
            EXPECT_EQ(0, download(M2MB_FOTA_HTTP, &where));
            EXPECT_LT(testing_inet::now_s() - start, 60);
            // If-Range makes a server send the whole file when the tag no longer matches, so a
            // replaced package is not joined to the old half. The range begins with the first byte
            // that is missing, 150,000. The text also fixes the order of these headers.
            EXPECT_NE(request.find("\r\nIf-Range: \"one\"\r\nRange: bytes=" + std::to_string(half) +
                                   "-\r\nUser-Agent: "),
                      request.npos)
                << request;
            EXPECT_TRUE(holds_package());
        }
    });
}

// It has crashed, or moved: nobody ends the connection.
TEST(FotaHttp, FetchesTheRestFromAServerThatHasFallenSilent) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        const Socket listener = testing_inet::listening(80);
        const std::size_t half = kPackage.size() / 2;
        std::string request;
        const testing_inet::Task server([&] {
            // Lives until the task ends, so the first connection is never closed. The download
            // must decide for itself that no more will come, and connect anew.
            const Socket silent = listener.accept();
            silent.receive();
            silent.send(answer(200, kPackage).substr(0, answer(200, kPackage).size() - half - 1));
            const Socket peer = listener.accept();
            request = peer.receive();
            peer.send(answer(206, kPackage.substr(half)));
        });
        const M2MB_FOTA_HTTP_T where{1, "10.0.2.2", 0, "/u", 0, 0, nullptr};
        EXPECT_EQ(0, download(M2MB_FOTA_HTTP, &where));
        EXPECT_NE(request.find("\r\nRange: bytes=" + std::to_string(half) + "-\r\n"), request.npos)
            << request;
        EXPECT_TRUE(holds_package());
    });
}

TEST(FotaHttp, AsksABusyServerEverMoreRarely) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        Socket listener = testing_inet::listening(80);
        int refusals = 0;
        const testing_inet::Task server([&] {
            {
                const Socket peer = listener.accept();
                peer.receive();
                // The first 100,000 bytes include the headers. Something has been stored by then,
                // so the refusals that follow concern the rest of a package already begun.
                peer.send(answer(200, kPackage).substr(0, 100'000));
            }
            // Each pass is one refused visit. The loop ends when the listener is closed below,
            // which is also why the count is read after that.
            for (int file; (file = dxi_accept(listener, nullptr, nullptr)) != -1; ++refusals) {
                const Socket peer(file);
                peer.receive();
                peer.send(answer(503, "busy"));
            }
        });
        const M2MB_FOTA_HTTP_T where{1, "10.0.2.2", 0, "/u", 0, 0, nullptr};
        EXPECT_EQ(4, download(M2MB_FOTA_HTTP, &where));
        listener.close();
        // The number of visits shows the pauses between them: too few mean that the download gives
        // up early, too many that its pauses do not grow.
        EXPECT_GE(refusals, 5);
        EXPECT_LE(refusals, 8);
    });
}

TEST(FotaHttp, BeginsAgainWithoutDelayAtAServerThatTakesNoRanges) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        Socket listener = testing_inet::listening(80);
        const testing_inet::Task server([&] {
            // Has no Etag, and each visit gets a 200 from the first byte whatever range was asked
            // for.
            const std::string whole = "HTTP/1.1 200 x\r\nContent-Length: 300001\r\n\r\n" + kPackage;
            // Five visits break off, each after the first sooner than the one before, so none gets
            // beyond the 200,000 of the first. The last count exceeds the response, and substr
            // cuts it to the whole. The download must still not treat this like a busy server, or
            // its pauses would break the limit of 60 seconds.
            for (const std::size_t sent : {200'000, 90'000, 80'000, 70'000, 60'000, 400'000}) {
                const Socket peer = listener.accept();
                peer.receive();
                peer.send(whole.substr(0, sent));
            }
        });
        const M2MB_FOTA_HTTP_T where{1, "10.0.2.2", 0, "/u", 0, 0, nullptr};
        const double start = testing_inet::now_s();
        EXPECT_EQ(0, download(M2MB_FOTA_HTTP, &where));
        EXPECT_TRUE(holds_package());
        EXPECT_LT(testing_inet::now_s() - start, 60);
        listener.close();
    });
}

TEST(FotaHttp, GivesWayToAPackageThatComesWhileTheServerIsBusy) {
    run([](auto&) {
        testing_pdp::Client context;
        context.activate(1);
        Socket listener = testing_inet::listening(80);
        const testing_inet::Task server([&] {
            std::string next = answer(200, kPackage).substr(0, 100'000);
            for (int file; (file = dxi_accept(listener, nullptr, nullptr)) != -1;) {
                const Socket peer(file);
                peer.receive();
                // std::exchange sends the broken-off package on the first connection and leaves
                // the 503 for all later ones.
                peer.send(std::exchange(next, answer(503, "busy")));
            }
        });
        const std::vector<std::uint8_t> own(5000, 7);
        // Writes another package to the same area while the download pauses between two visits. At
        // its next step the download has to notice that the area is no longer its own.
        const testing_inet::Task host([&] {
            testing_kernel::sleep_ms(20'000);
            fota::AreaWriter writer;
            EXPECT_EQ(fota::AreaWriter::Result::kDone, writer.write(own));
            EXPECT_EQ(fota::AreaWriter::Result::kDone, writer.finish());
        });
        const M2MB_FOTA_HTTP_T where{1, "10.0.2.2", 0, "/u", 0, 0, nullptr};
        const double start = testing_inet::now_s();
        EXPECT_EQ(4, download(M2MB_FOTA_HTTP, &where));
        EXPECT_LT(testing_inet::now_s() - start, 100);
        // The download had stored more than these 5000 bytes, and none of its later writes may
        // have touched them.
        EXPECT_EQ(std::string(own.begin(), own.end()), content(fota::kPackageArea, own.size()));
        listener.close();
    });
}

TEST(FotaHttp, TheTlsRecordNamesTheServerAndHoldsEightSuitesAtMost) {
    using namespace std::string_literals;
    // Returns the bytes of the finished settings as text, or an empty text when they were refused.
    const auto record = [](const M2MB_FOTA_TLS_T* options) {
        ssl_config config{};
        const bool is_made =
            fota::m2mb_fota_http_set_ssl_config({1, "h", 0, "/", 0, 1, options}, 0, config);
        return is_made ? std::string(reinterpret_cast<const char*>(&config), sizeof config) : "";
    };
    testing_fota::run([&] {
        // The expected text covers the first 90 bytes: 10 for the suites, 76 zeros and 4 more. It
        // depends on the layout of ssl_config, so a change there shows up here.
        EXPECT_EQ("\x33\0\x3D\0\x23\xC0\x3C\0\x35\0"s + std::string(76, '\0') + "\xE8\xFD\1\0"s,
                  record(nullptr).substr(0, 90));
        const M2MB_FOTA_HTTP_T where{1, "web.test", 0, "/", 0, 1, nullptr};
        ssl_config config{};
        ASSERT_TRUE(fota::m2mb_fota_http_set_ssl_config(where, 0, config));
        // The name is read by its length and not up to a terminator.
        EXPECT_EQ("web.test", std::string(config.server_name, config.server_name_length));
        const std::uint8_t suites[] = {1, 2, 3, 4, 5, 6, 7, 8};
        M2MB_FOTA_TLS_T options{0, 0, suites, 8};
        EXPECT_EQ("\7\0\x08\0\0\0\0"s, record(&options).substr(14, 7));
        // Eight suites were accepted just above; one more makes the whole call fail instead of
        // being dropped silently. The array behind the pointer still has eight, so the count has
        // to be checked before the ninth is read.
        options.cipher_count = 9;
        EXPECT_EQ("", record(&options));
    });
}

// Downloads over context 1. With `is_context_up` false the download has to bring the context up
// itself and give it back afterwards.
int over_ftp(const std::string& url, bool is_context_up = true) {
    M2MB_FOTA_FTP_T where{"", "me", "secret", {}, 1, is_context_up};
    // std::string::copy adds no terminator. The zeros of the initialization serve as one, except
    // for a text that fills the array.
    url.copy(where.url, sizeof where.url);
    return download(M2MB_FOTA_FTP, &where);
}

// Asks through a client of its own that activates nothing, so asking does not keep the context up.
// If the query fails, the initial 0 counts as down.
bool is_context_up() {
    const testing_pdp::Client asker;
    std::uint8_t is_active = 0;
    m2mb_pdp_get_status(asker, 1, &is_active);
    return is_active;
}

TEST(Fota, ComesOverIpv6WhereTheContextHasNothingElse) {
    const auto body = [](testing_ftp::Server& server) {
        testing_pdp::Client context;
        context.activate(1, M2MB_PDP_IPV6);
        Socket names(sock::kInet6, sock::kDatagram);
        ASSERT_EQ(names.bind({{sock::kInet6}, 53}), 0);
        const testing_inet::Task resolving([&] { serve_names(names); });
        // The name needs the name server and the literal address does not, so both ways to an IPv6
        // address are taken.
        for (const char* host : {"web.test", "2001:db8:0:2::2"}) {
            M2MB_FOTA_HTTP_T where{1, "", 0, "/u", 9000, 0, nullptr};
            std::strcpy(where.host, host);
            EXPECT_EQ(0, over_http(answer(200, kPackage), where, sock::kInet6)) << host;
        }
        EXPECT_TRUE(holds_package());
        // An IPv4 address cannot be reached from this context. That is status 7, as for other
        // failures of the network, and not the 2 of an invalid host.
        const M2MB_FOTA_HTTP_T elsewhere{1, "10.0.2.2", 0, "/u", 9000, 0, nullptr};
        EXPECT_EQ(7, download(M2MB_FOTA_HTTP, &elsewhere)) << "the URL is valid";
        server.files["u.bin"] = kPackage;
        EXPECT_EQ(0, over_ftp("ftp://ftp.test:2121/u.bin"));
        names.close();
    };
    run(body, sock::kInet6);
}

TEST(Fota, ComesOverIpv6FromAServerThatHasNothingElse) {
    const auto body = [](testing_ftp::Server& server) {
        testing_pdp::Client context;
        context.activate(1, M2MB_PDP_IPV4V6);
        testing_dss::settle();
        Socket names(sock::kInet, sock::kDatagram);
        ASSERT_EQ(names.bind({{sock::kInet}, 53}), 0);
        // The name server itself is reached over IPv4, but has no IPv4 address to give. The client
        // must go on to the IPv6 question after an empty reply.
        const testing_inet::Task resolving([&] { serve_names(names, false); });
        for (const char* host : {"web.test", "2001:db8:0:2::2"}) {
            M2MB_FOTA_HTTP_T where{1, "", 0, "/u", 9000, 0, nullptr};
            std::strcpy(where.host, host);
            EXPECT_EQ(0, over_http(answer(200, kPackage), where, sock::kInet6)) << host;
        }
        EXPECT_TRUE(holds_package());
        server.files["u.bin"] = kPackage;
        EXPECT_EQ(0, over_ftp("ftp://ftp.test:2121/u.bin"));
        names.close();
    };
    run(body, sock::kInet6);
}

TEST(FotaHttp, LeavesByItsOwnContextAlsoOverIpv6) {
    const auto body = [](testing_ftp::Server& server) {
        testing_pdp::Client other, context;
        other.activate(2, M2MB_PDP_IPV6);
        context.activate(1, M2MB_PDP_IPV6);
        server.has_outage = true;  // in the other one's network, which is the default
        const testing_net::Mirror mirror(1);
        const M2MB_FOTA_HTTP_T where{1, "2001:db8:ffff::1", 0, "/u", 9000, 0, nullptr};
        // The default network loses everything, so status 0 is possible only if the download's
        // packets leave through context 1.
        EXPECT_EQ(0, over_http(answer(200, kPackage), where, sock::kInet6));
        dxi_net_ipv6_routes routes;
        EXPECT_EQ(0, dxi_Net_IPv6_Route(nullptr, kDxiRouteList, nullptr, &routes));
        EXPECT_EQ(0u, routes.count) << "it is given back";
    };
    run(body, sock::kInet6);
}

TEST(FotaFtp, BringsTheContextUpForItsFileAndDownAgain) {
    run([](testing_ftp::Server& server) {
        server.files["u.bin"] = kPackage;
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/a/b/u.bin", false));
        EXPECT_TRUE(holds_package());
        for (const char* command :
             {"USER me", "PASS secret", "CWD a/b", "TYPE I", "RETR u.bin", "QUIT"}) {
            EXPECT_NE(0, std::ranges::count(server.heard, command)) << command;
        }
        testing_dss::settle();
        // Nobody else uses the context in this test, so it goes down only if the download has
        // given it back.
        EXPECT_FALSE(is_context_up());
    });
}

TEST(FotaFtp, KeepsTheContextThatAnotherUserLeaves) {
    run([](testing_ftp::Server& server) {
        server.files["u.bin"] = kPackage;
        testing_pdp::Client other;
        // The context is already up when the download begins. The download must still register as
        // a user, or it would lose its connection when this client leaves.
        other.activate(1);
        const testing_inet::Task leaving([&] {
            testing_kernel::sleep_ms(15'000);
            EXPECT_EQ(1, m2mb_pdp_deactivate(other, 1));
        });
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin", false));
    });
}

TEST(FotaFtp, ReachesAServerThatAnnouncesItsAddressBehindANat) {
    run([](testing_ftp::Server& server) {
        testing_pdp::Client context;
        context.activate(1);
        server.files["u.bin"] = kPackage;
        // The reply names a private address and the port 195 * 256 + 80 = 50,000. The client has
        // to take the port from it but connect to the host it already talks to.
        server.replies["PASV"] = "227 At (192,168,1,9,195,80)";
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin"));
    });
}

TEST(FotaFtp, WaitsForAServerThatGreetsLate) {
    run([](testing_ftp::Server& server) {
        testing_pdp::Client context;
        context.activate(1);
        server.files["u.bin"] = kPackage;
        // The connection is made at once, but the first line comes 20 seconds later. The client
        // must not take that for a dead server.
        server.greeting_ms = 20'000;
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin"));
    });
}

TEST(FotaFtp, SurvivesAMinuteWithoutANetworkAndTheLossOfTheFinalReply) {
    run([](testing_ftp::Server& server) {
        testing_pdp::Client context;
        context.activate(1);
        server.files["u.bin"] = kPackage;
        server.is_slow = true;
        // The server never confirms that the transfer is complete, nor answers QUIT. The download
        // has to tell from the bytes received that it has the whole file, and must not wait long
        // for either reply.
        server.final_reply = "";
        server.replies["QUIT"] = "";
        const testing_inet::Task outage([&] {
            testing_kernel::sleep_ms(16'000);  // in the middle of the transfer
            server.has_outage = true;
            testing_kernel::sleep_ms(60'000);
            server.has_outage = false;
        });
        std::uint64_t begin, end;
        time_get_uptime_ms(&begin);
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin"));
        EXPECT_TRUE(holds_package());
        time_get_uptime_ms(&end);
        // Of these 240 seconds the outage takes 60 and the time before it 16; the rest is for the
        // slow transfer and the waits for replies that do not come.
        EXPECT_LT(end - begin, 240'000u);
    });
}

TEST(FotaFtp, FetchesTheRestFromItsNextAddress) {
    run([](testing_ftp::Server& server) {
        server.files["u.bin"] = kPackage;
        server.is_slow = true;
        const testing_inet::Task outages([&] {
            // The pauses add up: the calls drop 12 and 42 seconds after the start.
            for (const int ms : {12'000, 30'000}) {  // before the transfer, and in its middle
                testing_kernel::sleep_ms(ms);
                testing_dss::script("call drop 0 36");
            }
        });
        const double start = testing_inet::now_s();
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/a/u.bin", false));
        EXPECT_TRUE(holds_package());
        EXPECT_LT(testing_inet::now_s() - start, 120);
        // Two logins and one REST show that the download did not start over: the visit after the
        // first drop had nothing stored to go on from, the one after the second did.
        EXPECT_EQ(2, std::ranges::count(server.heard, "PASS secret"));
        EXPECT_EQ(1, std::ranges::count_if(server.heard,
                                           [](auto& line) { return line.starts_with("REST "); }));
        EXPECT_FALSE(is_context_up());
    });
}

TEST(FotaFtp, FetchesTheRestFromAServerThatHasFallenSilent) {
    run([](testing_ftp::Server& server) {
        testing_pdp::Client context;
        context.activate(1);
        server.files["u.bin"] = kPackage;
        // Each transfer stops after 200,000 bytes, and while `stalls` is set the connection stays
        // open without a word. The remaining 100,001 bytes are within the limit of the next
        // transfer.
        server.cut_after = 200'000;
        server.stalls = true;
        const testing_inet::Task restart([&] {
            testing_kernel::sleep_ms(60'000);
            server.stalls = false;
        });
        const double start = testing_inet::now_s();
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin"));
        EXPECT_TRUE(holds_package());
        EXPECT_LT(testing_inet::now_s() - start, 240);
    });
}

TEST(FotaFtp, MixesNoFileWithTheOneThatHasReplacedIt) {
    run([](testing_ftp::Server& server) {
        // Has the same size as its replacement, so the size cannot give the exchange away; the
        // date from MDTM has to.
        server.files["u.bin"] = noise(kPackage.size(), 2);
        server.replies["MDTM"] = "213 20260101120000";
        server.is_slow = true;
        const testing_inet::Task replacement([&] {
            testing_kernel::sleep_ms(20'000);
            // File and date change before the call drops, so that the next visit sees both. Going
            // on at the old position would join the start of one file to the end of the other.
            server.files["u.bin"] = kPackage;
            server.replies["MDTM"] = "213 20260102120000";
            testing_dss::script("call drop 0 36");
        });
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin", false));
        EXPECT_TRUE(holds_package());
        // Twice in all: the transfer that broke off and one of the whole new file.
        EXPECT_EQ(2, std::ranges::count(server.heard, "RETR u.bin"));
    });
}

TEST(FotaFtp, FetchesAFileAgainThatWasStillBeingUploaded) {
    run([](testing_ftp::Server& server) {
        server.files["u.bin"] = kPackage.substr(0, 200'000);
        server.is_slow = true;
        // No call is dropped here. The first transfer may end in good order with 200,000 bytes, so
        // the download has to look at the file once more before it reports success.
        const testing_inet::Task upload([&] {
            testing_kernel::sleep_ms(20'000);
            server.files["u.bin"] = kPackage;
        });
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin", false));
        EXPECT_TRUE(holds_package());
    });
}

TEST(FotaFtp, FetchesAFileOnceWhoseDateIsTheTimeOfTheQuestion) {
    run([](testing_ftp::Server& server) {
        server.files["u.bin"] = kPackage;
        server.is_slow = true;
        bool has_ended = false;
        const testing_inet::Task clock([&] {
            // The date grows with each second, so two questions during one download get different
            // answers. Taken as a replaced file, that would make the download fetch it again and
            // again.
            for (int s = 100'000; !has_ended; ++s) {
                server.replies["MDTM"] = "213 20260101" + std::to_string(s);
                testing_kernel::sleep_ms(1000);
            }
        });
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin", false));
        // Ends the loop of the clock task, which would otherwise run on after the download.
        has_ended = true;
        EXPECT_TRUE(holds_package());
        EXPECT_EQ(1, std::ranges::count(server.heard, "RETR u.bin"));
    });
}

TEST(FotaFtp, BeginsAgainAtAServerThatCannotGoOn) {
    run([](testing_ftp::Server& server) {
        server.files["u.bin"] = kPackage;
        // The download may have stored part of the file when the call drops. After this refusal it
        // has to begin at the first byte, as the next RETR sends the whole file.
        server.replies["REST"] = "502 Not here";
        server.is_slow = true;
        const testing_inet::Task outage([&] {
            testing_kernel::sleep_ms(20'000);
            testing_dss::script("call drop 0 36");
        });
        EXPECT_EQ(0, over_ftp("ftp://10.0.2.2:2121/u.bin", false));
        EXPECT_TRUE(holds_package());
    });
}

TEST(FotaFtp, GivesWayToAPackageThatComesMeanwhile) {
    run([](testing_ftp::Server& server) {
        server.files["u.bin"] = noise(kAreaSize, 1);  // half a minute
        server.is_slow = true;
        const std::vector<std::uint8_t> own(5000, 7);
        double stored = 0;
        const testing_inet::Task host([&] {
            testing_kernel::sleep_ms(20'000);
            fota::AreaWriter writer;
            EXPECT_EQ(fota::AreaWriter::Result::kDone, writer.write(own));
            EXPECT_EQ(fota::AreaWriter::Result::kDone, writer.finish());
            stored = testing_inet::now_s();
        });
        // The file would fit the area exactly, so the status can come only from the other package.
        EXPECT_EQ(7, over_ftp("ftp://10.0.2.2:2121/u.bin", false));
        // The download must notice at one of its next writes, not after the rest of the file has
        // come.
        EXPECT_LT(testing_inet::now_s() - stored, 5);
        EXPECT_EQ(std::string(own.begin(), own.end()), content(fota::kPackageArea, own.size()));
    });
}

TEST(FotaFtp, TellsWhichStepHasFailed) {
    run([](testing_ftp::Server& server) {
        testing_pdp::Client context;
        context.activate(1);
        server.files = {
            {"u", noise(9000, 1)}, {"empty", ""}, {"long", std::string(kAreaSize + 1, 'x')}};
        const std::string at = "10.0.2.2:2121/";
        // A URL without the scheme is accepted too. This first download also leaves behind what
        // stays allocated, before the heap is measured.
        EXPECT_EQ(0, over_ftp(at + "u", false));
        const std::uint32_t heap_before = testing_pdp::heaps_used().second;
        // Status 1 is for a URL without a path or one too long, and for a file the server lacks; 2
        // for an empty host or file name; 7 for a file that is empty or one byte too long for the
        // area; 5 for a port where no server listens.
        const std::pair<std::string, int> kUrls[] = {
            {"ftp://host", 1}, {std::string(256, '/'), 1}, {"ftp:///u", 2},   {at + "a/", 2},
            {at + "none", 1},  {at + "long", 7},           {at + "empty", 7}, {"10.0.2.2:9/u", 5},
        };
        for (const auto& [url, status] : kUrls) EXPECT_EQ(status, over_ftp(url)) << url;
        for (const auto& [command, status] : {std::pair{"PASS", 5}, {"CWD", 6}}) {
            // Replaces the whole table, so one command fails at a time and the steps before it
            // succeed. The path has a directory, because without one no CWD would be needed.
            server.replies = {{command, "550 No"}};
            EXPECT_EQ(status, over_ftp(at + "a/u")) << command;
        }
        server.replies.clear();
        // The limit counts for each transfer: 8000 of the 9000 bytes come first and the last 1000
        // with a second one.
        server.cut_after = 8000;
        EXPECT_EQ(0, over_ftp(at + "u")) << "the rest is asked for again";
        EXPECT_TRUE(content(fota::kPackageArea, 9000) == server.files["u"]);
        // Takes 90 transfers of 100 bytes. The number of attempts must not be limited while each
        // one brings something; with a limit of 0 below, none does, and the download gives up.
        server.cut_after = 100;
        EXPECT_EQ(0, over_ftp(at + "u")) << "as long as something comes";
        server.cut_after = 0;
        EXPECT_EQ(7, over_ftp(at + "u"));

        server.cut_after = SIZE_MAX;
        // Marks nine blocks as bad, from 247 to 255. With no spare left, a program failure cannot
        // be hidden by moving to another block and reaches the download as status 7.
        for (std::uint32_t block = 247; block < 256; ++block) {  // the whole reserve
            ASSERT_EQ(nand::Result::kDone, nand::open("scrub")->set_good(block, false));
        }
        nand::faults.program = 2;
        EXPECT_EQ(7, over_ftp(at + "u"));
        // The client of this test brought the context up, so none of the failed downloads may have
        // taken it down.
        EXPECT_TRUE(is_context_up());
        EXPECT_EQ(heap_before, testing_pdp::heaps_used().second);
    });
}

}  // namespace
