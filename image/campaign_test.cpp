// One update over each way there is, while power saving is on and both LwM2M clients are
// registered. In the middle of the download the network goes for a minute, and gives another
// address; the last answer of the FTP server never comes. The package is installed once, who has
// asked for it hears so, and the module is registered where it was.
//
// LONG_RUN=1 makes it a package of 5 MB; without it, it has 300 KB.
#include <charconv>
#include <fstream>
#include <list>
#include <random>

#include "image/testing/living.h"
#include "m2m/fota/make_package/package_writer.h"
#include "platform/flash/testing.h"
#include "platform/hw/reset.h"
#include "platform/modem/services/testing.h"

namespace {

using scripted::open, scripted::port_of, scripted::Socket;
using testing_image::ask;
using testing_kernel::sleep_ms;

// Serves one file by HTTP and by FTP, as slowly as its owner calls `send_some`.
class FileServer {
  public:
    explicit FileServer(std::string content) : content_(std::move(content)) {}

    std::uint16_t http_port() const { return port_of(web_); }
    std::uint16_t ftp_port() const { return port_of(control_); }

    // Gives each waiting stream at most this many bytes. What a socket does not take stays in rest
    // for the next call. The total counts bytes that are sent a second time again, which fetch
    // uses to see whether a download was resumed.
    void send_some(std::size_t most) {
        for (Stream& stream : streams_) {
            if (stream.rest.empty()) continue;
            const ssize_t count = ::send(stream.socket, stream.rest.data(),
                                         std::min(most, stream.rest.size()), MSG_NOSIGNAL);
            if (count <= 0) continue;
            stream.rest.erase(0, count);
            sent += count;
            // FTP marks the end of a file by ending the data connection, while HTTP has given the
            // length beforehand. The stream stays in the list until its end is read, so the loop's
            // iterator remains valid.
            if (stream.rest.empty() && stream.is_data) ::shutdown(stream.socket, SHUT_RDWR);
        }
    }

    std::size_t sent = 0;
    int requests = 0;

  private:
    struct Stream {
        // The handler keeps this pointer, so a stream must not move; the list builds it in place
        // and leaves it there. The socket is declared last, behind the fields that its handler
        // uses.
        Stream(int file, std::function<void(Stream&)> heard, bool closes)
            : is_data(closes), socket(file, [this, heard] { heard(*this); }) {}

        std::string line, rest;
        const bool is_data;
        const Socket socket;
    };

    template <typename Heard>
    Stream* accept(const Socket& listener, Heard heard, bool is_data = false) {
        const int file = ::accept4(listener, nullptr, nullptr, SOCK_NONBLOCK);
        return file < 0 ? nullptr : &streams_.emplace_back(file, heard, is_data);
    }
    // False also when the stream has ended, and is gone.
    bool read_until(Stream& stream, std::string_view end) {
        char part[4096];
        const ssize_t count = ::recv(stream.socket, part, sizeof part, 0);
        // Holds when all the text gathered so far ends this way, so a request may arrive in
        // pieces. An empty end matches whatever has come.
        if (count > 0) return stream.line.append(part, count).ends_with(end);
        // EAGAIN means that nothing is there yet. Otherwise the stream is removed, after
        // newest_data_ has let go of it, and the caller must not touch its reference again.
        if (count == 0 || errno != EAGAIN) {
            if (&stream == newest_data_) newest_data_ = nullptr;
            streams_.remove_if([&](const Stream& one) { return &one == &stream; });
        }
        return false;
    }
    // Gives 0 when the word is missing or no digits follow it, which callers take as the beginning
    // of the file. "Range: bytes=400-" gives 400.
    static std::size_t number_behind(const std::string& text, std::string_view word) {
        std::size_t number = 0;
        const std::size_t at = text.find(word);
        if (at != text.npos)
            std::from_chars(&text[at + word.size()], text.data() + text.size(), number);
        return number;
    }

    void answer_request(Stream& stream) {
        if (!read_until(stream, "\r\n\r\n")) return;
        // Emptying the line makes the connection ready for its next request. With a content of
        // 1000 bytes and a start at 400, the answer is a 206 with a length of 600.
        const std::size_t from = number_behind(std::exchange(stream.line, ""), "Range: bytes=");
        ++requests;
        stream.rest =
            "HTTP/1.1 " + std::string(from != 0 ? "206" : "200") +
            " x\r\nETag: \"1\"\r\nContent-Length: " + std::to_string(content_.size() - from) +
            "\r\n\r\n" + content_.substr(from);
    }

    void answer_command(Stream& stream) {
        if (!read_until(stream, "\r\n")) return;
        const std::string line = std::exchange(stream.line, "");
        std::string reply = "200 Fine";
        if (line.starts_with("USER")) reply = "331 Password";
        if (line.starts_with("SIZE")) reply = "213 " + std::to_string(content_.size());
        if (line.starts_with("REST")) reply = "350 Go on";
        // The offset waits here for the next RETR, which uses it once and sets it back to 0.
        if (line.starts_with("REST")) offset_ = number_behind(line, "REST ");
        if (line.starts_with("PASV")) {
            // The port is told as two bytes: 50000 becomes 195,80, since 195 * 256 + 80 = 50000.
            const int port = port_of(data_);
            reply = "227 (10,0,0,2," + std::to_string(port / 256) + ',' +
                    std::to_string(port % 256) + ')';
        }
        if (line.starts_with("RETR")) {
            ++requests;
            reply = "150 Here it comes";  // and no 226 behind it
            // The file goes over the data connection accepted last, so the client has to connect
            // to the port from PASV before it sends RETR.
            newest_data_->rest = content_.substr(std::exchange(offset_, 0));
        }
        reply += "\r\n";
        ::send(stream.socket, reply.data(), reply.size(), MSG_NOSIGNAL);
    }

    const std::string content_;
    std::list<Stream> streams_;
    std::size_t offset_ = 0;
    Stream* newest_data_ = nullptr;
    // The listeners come after the list and the offset because their handlers work on them; they
    // are also destroyed first.
    const Socket web_{open(SOCK_STREAM),
                      [this] { accept(web_, [this](Stream& one) { answer_request(one); }); }};
    const Socket control_{open(SOCK_STREAM), [this] {
                              auto* one =
                                  accept(control_, [this](Stream& it) { answer_command(it); });
                              // An FTP client waits for this greeting before its first command.
                              if (one != nullptr) ::send(one->socket, "220 Hello\r\n", 11, 0);
                          }};
    const Socket data_{open(SOCK_STREAM), [this] {
                           newest_data_ = accept(
                               data_, [this](Stream& one) { read_until(one, ""); }, true);
                       }};
};

enum class Way { kAgent, kHttp, kFtp };

class Campaign : public testing::TestWithParam<Way> {
  protected:
    static constexpr char kInstalled[] = "#OTAEV: Module Upgraded To New Fw";

    Campaign() {
        life.agent_server.attributes = life.client_server.attributes = "pmin=1&pmax=86400";
        testing_image::install_client(life.folder, life.client_server.port(), 86'400,
                                      life.client_key, "ACK_TIMEOUT=60;");
    }

    // Orders the download the way the parameter says. The agent gets the address written to 5/0/1,
    // the package URI of the LwM2M firmware object; the other two are ordered by AT commands.
    void order() {
        const std::string web = std::to_string(files.http_port());
        if (GetParam() == Way::kAgent) {
            return life.agent_server.ask(coap_kit::kPut, "5/0/1",
                                         "http://10.0.0.2:" + web + "/u.bin");
        }
        ask(*life.uart, "AT#UPDCALL=1", "#UPDCALL: 0");
        ask(*life.uart, GetParam() == Way::kHttp
                            ? "AT#UPDHTTP=\"10.0.0.2\"," + web + ",\"/u.bin\",0"
                            : "AT#UPDFTP=\"ftp://10.0.0.2:" + std::to_string(files.ftp_port()) +
                                  "/u.bin\",\"me\",\"secret\"");
    }
    // What the agent's server reads there.
    std::string read(const char* path) {
        auto& contents = life.agent_server.contents;
        // Old contents are dropped first, so that what is there after a second is the answer to
        // this question. The last byte of the TLV is the value as long as it fits in one byte;
        // without an answer the text is empty.
        contents.clear();
        life.agent_server.ask(coap_kit::kGet, path);
        sleep_ms(1000);
        return contents.empty() ? "" : std::to_string(contents.back().back());  // of its TLV
    }
    bool has_come() {
        // Asks nothing before as many bytes as the package has are sent. State 2 of the firmware
        // object means downloaded. On the other ways a failure also ends the waiting, and fetch
        // then checks which result it was.
        if (files.sent < package.size()) return false;
        if (GetParam() == Way::kAgent) return read("5/0/3") == "2";
        heard += life.uart->received();
        return heard.find("#UPDATE: ") != heard.npos;
    }

    void fetch() {
        sleep_ms(60'000);
        order();
        bool is_over = false;
        for (int second = 0; second < 400 && !has_come(); ++second) {
            sleep_ms(1000);
            // A thirtieth each second makes the download last about half a minute, long enough to
            // be interrupted in the middle.
            files.send_some(package.size() / 30);
            // The exchange is reached once half is sent. The first time it gives false and the
            // network goes; from then on it gives true and the loop just continues.
            if (files.sent < package.size() / 2 || std::exchange(is_over, true)) continue;
            testing_modem::run("net none");
            sleep_ms(60'000);
            testing_modem::run("net home");
        }
        EXPECT_TRUE(is_over);
        // One request before the gap and one after it.
        EXPECT_EQ(2, files.requests);
        // Half a package and then a whole one again would make 1.5 packages, so a download that
        // starts over fails here.
        EXPECT_LT(files.sent, package.size() * 3 / 2) << "only the rest is sent again";
        if (GetParam() != Way::kAgent) {
            const char* const fetched = GetParam() == Way::kFtp ? "#UPDATE: 1,0" : "#UPDATE: 0,0";
            EXPECT_NE(heard.find(fetched), heard.npos) << heard;
            ask(*life.uart, "AT#UPDCHECK", "#UPDCHECK: 1");
        }
        if (HasFailure()) return;  // a restart would hide it
        if (GetParam() == Way::kAgent) {
            // Executing 5/0/2 starts the update.
            life.agent_server.ask(coap_kit::kPost, "5/0/2");
        } else {
            life.uart->send("AT#UPDSTART\r");
        }
        // The restart ends this process during the sleep, so the failure below is reached when
        // none has come.
        sleep_ms(60'000);
        ADD_FAILURE() << "no restart";
    }

    // A start that installs something ends in another one.
    void expect_success() {
        // Collects the output while it waits for the agent to register. In a start that installs,
        // the process ends before the checks below.
        for (int second = 0; second < 100 && life.agent_server.registrations == 0; ++second) {
            sleep_ms(1000);
            heard += life.uart->received();
        }
        EXPECT_NE(heard.find(kInstalled), heard.npos) << heard;
        sleep_ms(30'000);
        EXPECT_EQ(1, life.agent_server.registrations);
        // Whether the client registers anew or updates its old registration, it must do so once.
        EXPECT_EQ(1, life.client_server.registrations + life.client_server.updates);
        // Result 1 stands for success and concerns the agent's own update alone. State 0 below
        // means idle again on all three ways.
        EXPECT_EQ(GetParam() == Way::kAgent ? "1" : "0", read("5/0/5"));
        EXPECT_EQ("0", read("5/0/3"));
    }

    // The order of these members matters: the package is made from apps, and the server is made
    // from the package.
    const std::string apps = noise(std::getenv("LONG_RUN") != nullptr ? 5'000'000 : 300'000);
    const std::string package = fota::Package{.images = {fota::raw_image(1, apps)}}.bytes();
    FileServer files{package};
    testing_image::Living life{3600, {UPDATER_IMAGE}, "set psm 1\n", false};
    std::string heard;

  private:
    static std::string noise(std::size_t size) {
        std::string bytes(size, 0);
        // The size is the seed, so the same size gives the same bytes in each run.
        std::ranges::generate(bytes, std::minstd_rand(size));
        return bytes;
    }
};

TEST_P(Campaign, InstallsItsPackageOnceAndTellsWhoHasAsked) {
    const testing_flash::Folder lives;  // only for their processes
    // A restart ends a process with kResetStatus, so each life of the module runs in its own; the
    // files in life.folder connect them.
    ASSERT_EQ(hw::kResetStatus, lives.start([&] { life.live([&] { fetch(); }); }));
    int result = hw::kResetStatus, starts = 0;
    // Starts again after each restart, eight times at most. In the good case the first two starts
    // end in a restart and the third returns 0, which leaves starts at 3.
    while (result == hw::kResetStatus && ++starts < 9) {
        result = lives.start([&] { life.live([&] { expect_success(); }); });
    }
    EXPECT_EQ(0, result);
    EXPECT_EQ(3, starts) << "one installs, and the next announces it before the last begins";
    // Compares the beginning of the apps partition with the image, without the package around it.
    std::ifstream file(life.folder.path / "flash/nand/apps", std::ios::binary);
    std::string installed(apps.size(), 0);
    file.read(installed.data(), installed.size());
    EXPECT_TRUE(installed == apps);
}
INSTANTIATE_TEST_SUITE_P(OverThe, Campaign, testing::Values(Way::kAgent, Way::kHttp, Way::kFtp),
                         [](const auto& one) {
                             return one.param == Way::kAgent  ? "Agent"
                                    : one.param == Way::kHttp ? "HttpClient"
                                                              : "FtpClient";
                         });

}  // namespace
