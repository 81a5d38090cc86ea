#include "m2m/m2mb/parser_service/parser_service.h"

#include <gtest/gtest.h>

#include <optional>

#include "m2m/m2mb/crypto/testing.h"
#include "m2m/m2mb/fs/file.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"
#include "m2m/m2mb/sim/sim.h"
#include "platform/modem/idl/at_parser.h"
#include "platform/modem/node/caller.h"

namespace {

using Request = at_parser_command_req;
using testing_m2mb::put;

struct Answer {
    int error;  // 0 for a success; -1: no answer
    std::string data = {};

    std::string counted() const { return data.substr(1, std::uint8_t(data[0])); }
};

std::optional<Answer> last_answer;

void send(const Request& request) {
    static auto& modem = *new modem::Caller(kAtParserService);
    last_answer.reset();
    modem.request<at_parser_command_resp>(kAtParserCommand, request, [=](const auto* out) {
        if (out == nullptr) return;
        EXPECT_TRUE(out->result != 0 || out->command == request.command);
        last_answer = {out->result == 0 ? 0 : int(out->error), {out->data, std::end(out->data)}};
    });
}

Answer wait_for_answer() {
    for (int i = 0; i < 1000 && !last_answer; ++i) testing_kernel::sleep_ms(10);
    return last_answer.value_or(Answer{-1});
}

struct Command {
    int id;
    std::int8_t param = 0;
    std::uint16_t param2 = 0, param3 = 0;
    std::uint32_t size = 0;
    std::string text = {}, array = {};

    operator Request() const {
        Request request{};
        request.command = id;
        request.param = param;
        request.param2 = param2;
        request.param3 = param3;
        request.size = size;
        text.copy(request.text, text.size());
        request.array1_count = array.copy(reinterpret_cast<char*>(request.array1), array.size());
        return request;
    }
};

Answer ask(const Command& command) {
    send(command);
    return wait_for_answer();
}

std::string file(const char* path) {
    std::string content(4000, '\0');
    const m2mb::File in(path, M2MB_O_RDONLY);
    content.resize(std::max(0, m2mb_fs_read(in.descriptor(), content.data(), content.size())));
    return content;
}

void with_service(const std::function<void()>& body, bool is_open = true) {
    testing_crypto::run({.modem = true, .starts = {pcx_at_parser_service_start}}, [&] {
        testing_kernel::sleep_ms(100);
        ASSERT_EQ(m2mb_secure_ms_init(), 1);
        if (is_open) at_parser::open();
        body();
    });
}

// The other side: openssl, with a key pair of its own.
class Peer {
  public:
    Peer() { run("openssl ecparam -name prime256v1 -genkey -noout -out own.pem"); }

    std::string point() {
        const std::string key = run("openssl ec -in own.pem -pubout -outform DER 2>/dev/null");
        head_ = key.substr(0, key.size() - 64);
        return key.substr(head_.size());
    }
    void agree(const std::string& point) {
        key_ =
            run("openssl pkeyutl -derive -inkey own.pem -peerform DER -peerkey in |"
                " od -An -tx1 -v | tr -d ' \\n'",
                head_ + point);
    }
    std::string encipher(const std::string& plain, const std::string& options = "-nopad",
                         const std::string& iv = std::string(32, '0')) {
        return run("openssl enc -aes-256-cbc -in in -K " + key_ + " -iv " + iv + " " + options,
                   plain);
    }
    std::string digest(const std::string& data) { return run("openssl sha256 -binary in", data); }

  private:
    std::string run(const std::string& line, const std::string& input = "") {
        testing_host::write_file(folder_.path / "in", input);
        return testing_host::shell("cd " + folder_.path.string() + " && " + line);
    }

    testing_host::Folder folder_;
    std::string head_, key_;
};

std::string agree(Peer& peer, std::uint16_t item) {
    const Answer answer = ask({.id = 12, .param = 1, .param2 = item, .array = peer.point()});
    EXPECT_EQ(answer.error, 0);
    peer.agree(answer.data.substr(0, 64));
    return answer.data;
}

std::string pattern(std::size_t size) {
    std::string bytes(size, '\0');
    for (std::size_t i = 0; i < size; ++i) bytes[i] = char(i * 7 + i / 251);
    return bytes;
}

TEST(ParserService, RequestsWaitUntilItIsOpened) {
    with_service(
        [] {
            EXPECT_EQ(ask({.id = 7, .param = 3}).error, -1);
            at_parser::open();
            EXPECT_EQ(wait_for_answer().data.substr(0, 1), "\xFF");
            const std::pair<int, int> kCases[] = {{1, 94}, {2, -1}, {4, 47},  {5, 47}, {6, 0},
                                                  {8, 47}, {9, 94}, {10, 94}, {13, 0}, {14, 94},
                                                  {15, 0}, {16, 2}, {17, -1}};
            for (const auto& [id, error] : kCases) EXPECT_EQ(ask({id}).error, error) << id;
        },
        false);
}

TEST(ParserService, TheAgentGetsValuesOfFourBytes) {
    with_service([] {
        static std::string written;
        at_parser::agent.write = [](const at_parser::Resource& to, auto value) {
            EXPECT_EQ(to.object * 10 + to.instance, 31);
            written.assign(value.begin(), value.end());
            return true;
        };
        Request request = Command{.id = 5, .param2 = 3, .param3 = 1, .text = "on"};
        request.value16 = -2;
        request.value32 = 0x3FC00000;
        for (const std::string& value :
             {std::string("\xFE\xFF\xFF\xFF"), std::string("\0\0\xC0\x3F", 4), std::string("on")}) {
            send(request);
            EXPECT_EQ(wait_for_answer().error, 0);
            EXPECT_EQ(written, value);
            ++request.param;
        }
        EXPECT_EQ(ask({.id = 5, .param = 2}).error, 47) << "an empty text is no value";
    });
}

TEST(ParserService, AnItemIsWrittenReadAndDeleted) {
    with_service([] {
        const std::string secret = "seventeen letters";
        put("/secw_data", secret);
        put("/secr_data", std::string(100, 'x'));
        EXPECT_EQ(ask({.id = 9, .param = 1, .param2 = 5, .size = 18, .text = "NE"}).error, 94);
        EXPECT_EQ(ask({.id = 9, .param = 1, .param2 = 5, .size = ~0u, .text = "NE"}).error, 94);
        EXPECT_EQ(ask({.id = 9, .param = 1, .param2 = 5, .size = 17, .text = "NE"}).data[0], 17);
        EXPECT_EQ(file("SDA/USD1/5").size(), 72u);
        EXPECT_EQ(file("SDA/USD1/5").find(secret), secret.npos);
        EXPECT_EQ(ask({.id = 8, .param = 1, .param2 = 5}).data[0], 17);
        EXPECT_EQ(file("secr_data"), secret);

        for (int i = 0; i < 2; ++i) EXPECT_EQ(ask({.id = 11, .param = 1, .param2 = 5}).error, 0);
        EXPECT_EQ(ask({.id = 8, .param = 1, .param2 = 5}).error, 47);

        EXPECT_EQ(ask({.id = 9, .param = 1, .param2 = 6, .size = 17, .text = "NAT"}).error, 0);
        EXPECT_NE(file("SDA/USD1/6").find(secret), secret.npos) << "without E";
        EXPECT_EQ(ask({.id = 8, .param = 1, .param2 = 6}).error, 47) << "T: it cannot be read";
    });
}

TEST(ParserService, ADigestCoversTheFileFromItsFirstByte) {
    with_service([] {
        std::string data = pattern(2500);
        Command check{.id = 13, .param = 1, .param3 = 2500, .array = Peer().digest(data)};
        put("/sect_data", data);
        EXPECT_EQ(ask(check).error, 0);
        EXPECT_EQ(ask({.id = 13, .param = 1, .param3 = 2500}).error, 47) << "no digest";
        put("/sect_data", data.substr(0, 2499));
        EXPECT_EQ(ask(check).error, 47);
        ++data[0];
        put("/sect_data", data);
        EXPECT_EQ(ask(check).error, 47);
    });
}

TEST(ParserService, AnAgreedKeyOpensASealedFile) {
    with_service([] {
        Peer peer;
        const std::string own = agree(peer, 3);
        EXPECT_EQ(ask({12}).data, own);
        EXPECT_EQ(ask({.id = 12, .param = 1, .array = std::string(64, 1)}).error, 47);
        EXPECT_EQ(ask({.id = 12, .param = 1, .array = peer.point() + "x"}).error, 47);

        const std::string payload = pattern(3000);
        const std::string sealed = peer.encipher(payload + peer.digest(payload), "");
        std::string changed = sealed;
        ++changed[100];
        const std::pair<std::string, int> kCases[] = {
            {sealed, 0},
            {changed, 4},
            {sealed + "x", 3},
            {peer.encipher(std::string(48, 17)), 4},  // a padding that leaves 31 bytes
            {"", 4},
        };
        for (const auto& [content, error] : kCases) {
            put("/sealed", content);
            EXPECT_EQ(ask({.id = 16, .text = "sealed"}).error, error) << content.size();
        }
        EXPECT_EQ(ask({.id = 16, .text = "none"}).error, 1);
        EXPECT_EQ(ask({.id = 16, .param2 = 4, .text = "sealed"}).error, 2);
    });
}

TEST(ParserService, AnItemArrivesEncipheredWithTheLastAgreedKey) {
    with_service([] {
        Peer first, second;
        agree(first, 0);
        agree(second, 0);
        const std::string secret = pattern(32);
        put("/secw_data", second.encipher(secret));
        EXPECT_EQ(ask({.id = 10, .param = 2, .param2 = 1, .size = 32, .text = "NC"}).data[0], 32);
        EXPECT_EQ(ask({.id = 8, .param = 2, .param2 = 1}).error, 47);
        M2MB_SECURE_MS_T* item = nullptr;
        ASSERT_EQ(m2mb_secure_ms_open(&item, 2, 1, 0), 1);
        EXPECT_EQ(m2mb_secure_ms_compare(item, secret.data(), secret.size()), 1);
        m2mb_secure_ms_close(item);
    });
}

TEST(ParserService, AnAgreementThatFailsChangesNothing) {
    with_service([] {
        Peer first, second;
        agree(first, 3);
        EXPECT_EQ(ask({.id = 12, .param = 1, .param2 = 3, .array = second.point()}).error, 47);
        const std::string secret = pattern(32);
        put("/secw_data", first.encipher(secret));
        ASSERT_EQ(ask({.id = 10, .param = 2, .param2 = 1, .size = 32, .text = "NC"}).error, 0);
        M2MB_SECURE_MS_T* item = nullptr;
        ASSERT_EQ(m2mb_secure_ms_open(&item, 2, 1, 0), 1);
        EXPECT_EQ(m2mb_secure_ms_compare(item, secret.data(), secret.size()), 1);
        m2mb_secure_ms_close(item);
    });
}

TEST(ParserService, TheSimGetsDecipheredDataAndItsAnswerGoesBack) {
    with_service([] {
        static std::string heard, reply;
        const auto on_event = [](M2MB_SIM_T*, std::uint32_t event, std::uint16_t,
                                 const void* record, void*) {
            if (event != M2MB_SIM_CRYPTO_IND) return void(heard = std::to_string(event));
            const auto& request = *static_cast<const M2MB_SIM_CRYPTO_T*>(record);
            heard.assign(request.data, request.data + request.length);
            std::string answer = " " + reply;
            m2mb_sim_send_crypto_resp(reinterpret_cast<std::uint8_t*>(answer.data()), reply.size(),
                                      1);
        };
        M2MB_SIM_T* sim = nullptr;
        ASSERT_EQ(m2mb_sim_init(&sim, on_event, nullptr), 1);
        EXPECT_EQ(ask({.id = 1, .param = 1}).error, 0);
        EXPECT_EQ(heard, "5");

        put("/sect_data", "plain");
        EXPECT_EQ(ask({.id = 14, .size = 5}).counted(), "NULL");
        EXPECT_EQ(heard, "plain");

        Peer peer;
        agree(peer, 0);
        put("/sect_data", peer.encipher(pattern(2000), "-nopad", std::string(32, '4')));
        const Command request{.id = 14, .param2 = 1, .size = 2000, .array = std::string(16, 0x44)};
        reply = std::string(99, 'r');
        EXPECT_EQ(ask(request).counted(), reply);
        EXPECT_EQ(heard, pattern(2000));
        reply += 'r';
        EXPECT_EQ(ask(request).error, 94);
        reply = "r";
        EXPECT_EQ(ask({.id = 14, .param2 = 1, .size = 2000, .array = "short"}).error, 94);
        m2mb_sim_release(sim);
    });
}

}  // namespace
