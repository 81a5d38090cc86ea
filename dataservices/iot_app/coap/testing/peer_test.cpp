/*
 * Runs the LwM2M server as a program and checks both of its sides: the lines it prints and the
 * CoAP messages it exchanges. Real command line clients cover registration; the other tests use
 * Device, a UDP socket that sends and compares raw bytes. Device keeps the last request it was
 * sent, because answers have to repeat its message ID and token and because repetitions are
 * recognised by it. So a test calls request() before token() or answer().
 */
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "dataservices/iot_app/coap/testing/testing.h"

namespace {

using namespace std::string_literals;
using testing_coap::Peer;
using testing_host::shell;

// The first byte of a CoAP message: version 1 in the top two bits, then two bits of type. The low
// four bits are the token's length and are added where a message is built.
constexpr char kAcknowledgement = 0x60, kConfirmable = 0x40, kNonConfirmable = 0x50;

// A device that is played by hand.
class Device {
  public:
    explicit Device(const Peer& peer) : socket_(::socket(AF_INET, SOCK_DGRAM, 0)) {
        // Connecting a UDP socket fixes where it sends and lets in datagrams from this peer alone.
        // Each Device gets a port of its own.
        const sockaddr_in to{AF_INET, htons(peer.port()), {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(::connect(socket_, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    }
    ~Device() { ::close(socket_); }

    void send(const std::string& bytes) const { ::send(socket_, bytes.data(), bytes.size(), 0); }
    // Repetitions of the last request are left out.
    std::string receive() {
        for (;;) {
            pollfd file{socket_, POLLIN, 0};
            std::string bytes(2048, 0);
            // Waits up to a minute for each datagram, then gives an empty text.
            if (::poll(&file, 1, 60'000) != 1) return "";
            bytes.resize(::recv(socket_, bytes.data(), bytes.size(), 0));
            if (bytes != request_) return bytes;
        }
    }
    std::string exchange(const std::string& bytes) {
        send(bytes);
        return receive();
    }
    // Confirmable, no token, POST, message ID 1; 0xb2 is option 11 (Uri-Path) with the two bytes
    // "rd".
    void register_itself() { exchange("\x40\x02\x00\x01\xb2rd"s); }

    // The next request: its code, and what follows its token.
    std::string request() {
        request_ = receive();
        // Byte 1 is the code, bytes 2 and 3 the message ID, 4 to 7 the token. The ID and token are
        // random or counted, so they are left out of what tests compare.
        return request_.substr(1, 1) + request_.substr(8);
    }
    std::string token() const { return request_.substr(4, 4); }
    void answer(char code, const std::string& rest = "", char type = kAcknowledgement) const {
        // The six bytes from 2 are the request's message ID and token, by which the peer finds the
        // exchange. A payload in rest needs its 0xff marker.
        send(std::string{char(type | 4), code} + request_.substr(2, 6) + rest);
    }

  private:
    const int socket_;
    std::string request_;
};

TEST(Peer, ARealClientRegistersPlainAndWithAKey) {
    Peer peer({"--psk", "secret"});
    const std::string plain = std::to_string(peer.port());
    for (const std::string& client : {
             "coap-client-notls 'coap://127.0.0.1:" + plain,
             "coap-client-notls -b 16 'coap://[::1]:" + plain,
             "coap-client-openssl -u me -k secret 'coaps://127.0.0.1:" +
                 std::to_string(peer.secure_port()),
         }) {
        // The quote opened in each client is closed here, which keeps the shell from reading the
        // "&". The 20 bytes of links need two blocks with "-b 16", yet they have to show up as one
        // line.
        const std::string log =
            shell(client + "/rd?ep=x&lt=200' -m post -e '</1/0>,</3/0>,</4/0>' -v 6");
        EXPECT_NE(log.find("c:2.01"), log.npos) << log;
        EXPECT_EQ(peer.next_line(), "device POST /rd?ep=x&lt=200 </1/0>,</3/0>,</4/0>");
    }
}

TEST(Peer, AnswersTheDeviceAsItIsTold) {
    Peer peer;
    Device device(peer);
    // Two Location-Path options (number 8), "rd" and "5a". The literal is split because "5a" would
    // otherwise be read as part of the hexadecimal escape.
    const std::string created =
        "\x82rd\x02"
        "5a";
    // Codes are class * 32 + detail: 0x41 is 2.01, 0x42 is 2.02 and 0x44 is 2.04.
    EXPECT_EQ(device.exchange("\x40\x02\x00\x01\xb2rd"s), "\x60\x41\x00\x01"s + created);
    EXPECT_EQ(device.exchange("\x40\x02\x00\x02\xb2rd\x02"
                              "5a\xff\x01"s),
              "\x60\x44\x00\x02"s);
    EXPECT_EQ(device.exchange("\x40\x04\x00\x03\xb2rd\x02"
                              "5a"s),
              "\x60\x42\x00\x03"s);
    EXPECT_EQ(device.exchange("\x40\x02\x00\x04\xb2"
                              "bs"s),
              "\x60\x44\x00\x04"s);
    EXPECT_EQ(peer.take_lines(), (std::vector{"device POST /rd"s, "device POST /rd/5a 0x01"s,
                                              "device DELETE /rd/5a"s, "device POST /bs"s}));

    peer.say("reply none");
    device.send("\x40\x02\x00\x05\xb2rd"s);
    // Waiting for the line shows that the request has been taken before the reply is changed.
    EXPECT_EQ(peer.next_line(), "device POST /rd");
    peer.say("reply 4.12");
    EXPECT_EQ(device.exchange("\x40\x02\x00\x06\xb2rd"s).substr(0, 4), "\x60\x8c\x00\x06"s);
    peer.say("reply late");
    // A late reply is an empty acknowledgement first, then a confirmable message of its own with
    // token "T". The peer picks that one's message ID, so erase(2, 2) takes it out of the
    // comparison.
    EXPECT_EQ(device.exchange("\x41\x02\x00\x07T\xb2rd"s), "\x60\x00\x00\x07"s);
    EXPECT_EQ(device.receive().erase(2, 2), "\x41\x41T" + created);
    peer.say("reply normal");
    EXPECT_EQ(device.exchange("\x40\x02\x00\x08\xb2rd"s), "\x60\x41\x00\x08"s + created);
}

TEST(Peer, EachCommandReachesTheDevice) {
    const testing_host::Folder folder;
    // The line feed could not be typed as part of a command.
    testing_host::write_file(folder.path / "value", "a\nb");
    Peer peer({"--wait", "60"});
    Device device(peer);
    device.register_itself();
    // Expected bytes are the code, then options as distance and length. In "observe /3 0", 0x60 is
    // Observe with 0 coded as no bytes, 0x51 goes on by 5 to Uri-Path, and 0x60 by 6 to Accept
    // (17). In "get /3 11542", 0x2d16 is 11542.
    const std::pair<std::string, std::string> cases[] = {
        {"get /1/0",
         "\x01\xb1"
         "1\x01"
         "0"},
        {"get /3 11542",
         "\x01\xb1"
         "3\x62\x2d\x16"},
        {"observe /3 0",
         "\x01\x60\x51"
         "3\x60"},
        {"cancel /3",
         "\x01\x61\x01\x51"
         "3"},
        {"delete /", "\x04"},
        {"put /3?pmin=1&gt",
         "\x03\xb1"
         "3\x46pmin=1\x02gt"},
        {"put /3 0 two words",
         "\x03\xb1"
         "3\x10\xfftwo words"},
        {"post /3 42 0x00Ff",
         "\x02\xb1"
         "3\x11\x2a\xff\x00\xff"s},
        {"post /3 42 @" + (folder.path / "value").string(),
         "\x02\xb1"
         "3\x11\x2a\xff"
         "a\nb"},
    };
    for (const auto& [command, bytes] : cases) {
        peer.say(command);
        EXPECT_EQ(device.request(), bytes) << command;
        device.answer(0x45, "\xffUQS");
        EXPECT_EQ(peer.next_line("answer"), "answer 2.05 UQS");
    }
    // An unknown command, a path without its slash, an odd number of digits, a size that is no
    // power of two and a class above 5.
    for (const std::string line :
         {"fetch /3", "get 3", "put /3 0 0x1", "block 100", "reply 9.99"}) {
        EXPECT_EQ(peer.ask(line), "not understood: " + line);
    }
    peer.say("help");
    EXPECT_NE(peer.next_line("wait PATH"), "");
}

TEST(Peer, SendsAndJoinsBlocks) {
    Peer peer({"--wait", "60"});
    Device device(peer);
    device.register_itself();
    // The value has 18 bytes, so it takes two blocks of 16. The get is given at once but must not
    // go out before the put is answered.
    peer.say("block 16\nput /5 42 0123456789abcdefXY\nget /5");
    // 0xd1 0x02 is a distance of 13 + 2, from 12 to Block1 (27). Its value 0x08 is block 0 with
    // more to come; the second request has 0x10, block 1 and the last. Size1 is 0x12, or 18.
    EXPECT_EQ(device.request(),
              "\x03\xb1"
              "5\x11\x2a\xd1\x02\x08\xd1\x14\x12\xff"
              "0123456789abcdef");
    device.answer(0x5f, "\xd1\x0e\x08");
    EXPECT_EQ(device.request(),
              "\x03\xb1"
              "5\x11\x2a\xd1\x02\x10\xd1\x14\x12\xffXY");
    device.answer(0x44);
    EXPECT_EQ(peer.next_line("answer"), "answer 2.04");

    device.request();
    device.answer(0x45,
                  "\xd1\x0a\x08\xff"
                  "0123456789abcdef");
    EXPECT_EQ(device.request(),
              "\x01\xb1"
              "5\xc1\x10");
    device.answer(0x45, "\xd1\x0a\x10\xffXY");
    EXPECT_EQ(peer.next_line("answer"), "answer 2.05 0123456789abcdefXY");
}

TEST(Peer, PrintsNotificationsAndResetsOne) {
    Peer peer({"--wait", "60"});
    Device device(peer);
    device.register_itself();
    peer.say("observe /1/0/5");
    device.request();
    const std::string token = device.token();
    device.answer(0x45,
                  "\x61\x01\xff"
                  "12");
    EXPECT_EQ(peer.next_line("answer"), "answer 2.05 12");

    const auto notification = [&](char type, char id) {
        return std::string{char(type | 4), 0x45, 0, id} + token +
               "\x61\x02\xff"
               "13";
    };
    peer.say("reset");
    // A reset (0x70) repeats the notification's message ID. It is meant for one notification, so
    // the next gets a plain acknowledgement.
    EXPECT_EQ(device.exchange(notification(kNonConfirmable, 7)), "\x70\x00\x00\x07"s);
    EXPECT_EQ(device.exchange(notification(kConfirmable, 8)), "\x60\x00\x00\x08"s);
    EXPECT_EQ(peer.next_line("notify"), "notify /1/0/5 13");
    peer.say("cancel /1/0/5");
    device.request();
    // The device knows the observation by its token, so the cancellation has to carry the same
    // one.
    EXPECT_EQ(device.token(), token);
}

TEST(Peer, GoesOnWithoutAnAnswerAndFollowsTheDeviceToANewPort) {
    Peer peer({"--wait", "1"});
    // Given before a device is known, so it has to be held until one registers.
    peer.say("get /1");
    Device first(peer), second(peer);
    first.register_itself();
    EXPECT_EQ(first.request(),
              "\x01\xb1"
              "1");
    EXPECT_EQ(peer.next_line("no"), "no answer");
    peer.say("get /2");
    EXPECT_EQ(first.request(),
              "\x01\xb1"
              "2");
    EXPECT_EQ(peer.next_line("no"), "no answer");
    // The wait for /2 is over, but its answer must still be printed.
    first.answer(0x45, "\xfflate");
    EXPECT_EQ(peer.next_line("answer"), "answer 2.05 late");

    // The second socket has another port; requests have to follow the latest registration.
    second.register_itself();
    peer.say("get /3");
    EXPECT_EQ(second.request(),
              "\x01\xb1"
              "3");
}

TEST(Peer, BootstrapsFromTheFileOnceTheDeviceAsks) {
    Peer peer({"--wait", "60"});
    peer.say(testing_coap::bootstrap_commands());
    Device device(peer);
    device.register_itself();
    // Getting the acknowledgement here, and not a request, shows that the commands were held back
    // until the device asked.
    EXPECT_EQ(device.exchange("\x40\x02\x00\x04\xb2"
                              "bs"s),
              "\x60\x44\x00\x04"s);
    for (const std::string start : {"\x04",
                                    "\x03\xb1"
                                    "0\x01"
                                    "1",
                                    "\x03\xb1"
                                    "1\x01"
                                    "0",
                                    "\x02\xb2"
                                    "bs"}) {
        // Only the code and path are compared, as the values come from the file.
        EXPECT_EQ(device.request().substr(0, start.size()), start);
        device.answer(0x44);
    }
}

}  // namespace
