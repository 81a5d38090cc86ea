// CoAP in the running image: the sample `requester` against the servers of libcoap.
#include <gtest/gtest.h>

#include <optional>
#include <regex>

#include "dataservices/iot_app/coap/testing/testing.h"
#include "image/testing/module.h"
#include "platform/tls/testing.h"

namespace {

using namespace testing_host;
using testing_tls::make;
using testing_tls::Party;

// Holds the module back until start(), so that a test can first write its files and start its
// servers. The helpers then speak to the sample over one AT line and share the text in heard.
class Coap : public testing::Test {
  protected:
    Coap() { testing_image::install(folder, {REQUESTER_IMAGE, SECURED_IMAGE}); }

    // For the host's programs and for the module.
    std::string file(const std::string& name, const std::string& content) {
        // The same content goes to two places: the returned path is for programs on the host,
        // while the module finds its copy as /mod/ and the name.
        write_file(folder.path / name, content);
        testing_image::put(folder, "mod/" + name, content);
        return folder.path / name;
    }
    void start(const std::string& script = "") {
        module.emplace(folder, testing_image::Start{script});
        // Each command stands for one of the two installed samples, so both must be there before a
        // test types anything.
        ASSERT_TRUE(module->knows("AT#COAPPOOL") && module->knows("AT#TLSCLOSE"));
    }
    // The first parameter is the kind of entry: in these tests 1 takes a certificate with its key,
    // 2 an authority, 3 a key file and 4 the certificate of one server. The second is the name
    // that open() refers to.
    void store(const std::string& parameters) {
        EXPECT_EQ(line_of("#TLS", "AT#TLSSTORE=" + parameters + '\r'), "0") << parameters;
    }

    // What follows the name in the oldest such line that has not been taken.
    std::string line_of(const std::string& name, const std::string& typed = "") {
        // With a typed command the match runs on to its OK, and the second group keeps whatever
        // came between. Without one, a single line is enough.
        const std::regex line(name + ": (.*)\r\n" + (typed.empty() ? "" : "([^]*?)OK\r\n"));
        // The search covers the older text too, so a line that arrived during an earlier command
        // is still found.
        heard += module->line().talk_until(
            typed, [&](const std::string& more) { return std::regex_search(heard + more, line); });
        std::smatch found;
        // This text equals no expected result, so the failing check prints what was heard instead.
        if (!std::regex_search(heard, found, line)) return "nothing in " + heard;
        // The match points into heard, so the text is copied out before heard is assigned.
        const std::string text = found[1];
        // Takes out only the result line and the OK. From "#COAP: 0", "#COAPANSWER: 2.05", "OK"
        // the caller gets "0", and the answer line stays for the next call. Without a typed
        // command there is no second group, and str(2) is empty.
        heard = found.prefix().str() + found.str(2) + found.suffix().str();
        return text;
    }
    std::string ask(const std::string& command) {
        return line_of("#COAP", "AT#COAP" + command + '\r');
    }
    std::string open(std::uint16_t port, const std::string& security = R"(3,"","",0)") {
        return ask(R"(OPEN="10.0.2.2",)" + std::to_string(port) + ',' + security);
    }
    // A result other than "0" is returned as it is, because no answer line is awaited for a
    // request that was refused.
    std::string request(const std::string& parameters) {
        const std::string result = ask("SEND=" + parameters);
        return result == "0" ? line_of("#COAPANSWER") : result;
    }
    // Method 2 is POST, and 2.01 in the answer means that the server has created the registration.
    std::string registration() { return request(R"(2,"/rd","ep=x","</1/0>",0)"); }
    // Asks repeatedly, since memory may come back only some time after the last command has
    // answered.
    bool pool_has(const std::string& bytes) {
        return eventually([&] { return ask("POOL") == bytes; });
    }

    // Declared before the module, so it is destroyed after it and the module never outlives its
    // files.
    const Folder folder;
    std::optional<testing_image::Module> module;
    std::string heard;
};

TEST_F(Coap, AModuleAsksWaitsAndObserves) {
    const Server server(testing_coap::server("coap-server-notls"));
    start();
    ASSERT_EQ(open(server.port()), "0");
    // Taken before the first request; the requests, the observation and the closing must bring the
    // pool back to just this figure.
    const std::string full = ask("POOL");
    EXPECT_TRUE(request(R"(1,"/.well-known/core","","",0)")
                    .starts_with(R"(2.05,"","</>;title="General Info")"));
    // The server holds this answer back for the two seconds in the query, so it comes apart from
    // the acknowledgement.
    EXPECT_EQ(request(R"(1,"/async","2","",0)"), R"(2.05,"","done")");
    // The last parameter asks to observe: the first answer comes as usual, and later ones as
    // #COAPMESSAGE lines.
    EXPECT_TRUE(request(R"(1,"/time","","",1)").starts_with("2.05"));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(line_of("#COAPMESSAGE").starts_with("2.05"));
    EXPECT_EQ(ask("CLOSE"), "0");
    EXPECT_TRUE(pool_has(full));
}

TEST_F(Coap, AModuleAsksAgainWhenTheNetworkHasEndedItsCall) {
    const Server server(testing_coap::server("coap-server-notls"));
    const std::string steps = folder.path / "steps";
    start("follow " + steps);
    ASSERT_EQ(open(server.port()), "0");
    // Written only after the connection is open, so that the call drops under an existing client.
    write_file(steps, "call drop 0 36\n");
    ASSERT_TRUE(module->logs("call drop"));  // the module hears of it a moment later
    EXPECT_TRUE(
        eventually([&] { return request(R"(1,"/async","1","",0)") == R"(2.05,"","done")"; }));
}

TEST_F(Coap, AModuleRegistersWithAKeyAndWithACertificate) {
    const Party root = make({.name = "root", .is_authority = true});
    const Party own = make({.name = "device"}, &root), other = make({.name = "server"}, &root);
    file("own.pem", own.certificate);
    file("own.key", own.key);
    // An identity, a colon and the key in hexadecimal; the bytes must equal the key that the
    // server gets with -k.
    file("psk.txt", "me:736563726574\n");
    const Server with_key(testing_coap::server("coap-rd-openssl -k secret"));
    const Server with_certificate(testing_coap::server(
        "coap-rd-gnutls -c " + file("both.pem", other.certificate + other.key) + " -C " +
        file("ca.pem", root.certificate)));
    start();
    store(R"(3,"key","/mod/psk.txt")");
    store(R"(2,"ca","/mod/ca.pem")");
    store(R"(1,"own","/mod/own.pem","/mod/own.key")");

    // These servers listen for DTLS on the port after the plain one.
    ASSERT_EQ(open(with_key.port() + 1, R"(0,"key","",0)"), "0");
    const std::string full = ask("POOL");
    EXPECT_TRUE(registration().starts_with(R"(2.01,"/rd/)"));
    ASSERT_EQ(open(with_certificate.port() + 1, R"(2,"own","ca",0)"), "0");
    EXPECT_TRUE(registration().starts_with(R"(2.01,"/rd/)"));
    EXPECT_TRUE(pool_has(full));
}

TEST_F(Coap, TheHostOfADeviceIdentityMustResolve) {
    const Party root = make({.name = "root", .is_authority = true});
    const Party own = make({.name = "device"}, &root);
    const Party known = make({.name = "lwm2m.test", .uris = {"coaps://lwm2m.test:5684"}}, &root);
    file("own.pem", own.certificate);
    file("own.key", own.key);
    file("known.pem", known.certificate);
    // Signed by the same root as the known one, so the two differ in the host that their URI
    // names.
    file("unknown.pem", make({.name = "x", .uris = {"coaps://other.test"}}, &root).certificate);
    testing_coap::Peer peer({"--cert", file("both.pem", known.certificate + known.key), "--ca",
                             file("ca.pem", root.certificate)});
    // Only the one host is given an address here; the other name stays unresolved.
    const Server names(dnsmasq("--host-record=lwm2m.test,10.0.2.2"));
    start("set dns " + std::to_string(names.port()));
    store(R"(1,"own","/mod/own.pem","/mod/own.key")");
    store(R"(4,"known","/mod/known.pem")");
    store(R"(4,"unknown","/mod/unknown.pem")");

    EXPECT_EQ(open(peer.secure_port(), R"(4,"own","unknown",0)"), "104");
    // Shows that the module did look up the host from the stored certificate, though it was given
    // the peer's address.
    EXPECT_NE(names.log().find("other.test"), std::string::npos);
    ASSERT_EQ(open(peer.secure_port(), R"(4,"own","known",0)"), "0") << peer.errors();
    EXPECT_EQ(registration(), R"(2.01,"/rd/5a","")");
}

TEST_F(Coap, AModuleRegistersWithoutIp) {
    testing_coap::Peer peer;
    start("rat nb1\nset nonip " + std::to_string(peer.port()));
    // Without IP there is no address or port to give; the emulated network takes the data to the
    // peer's port.
    ASSERT_EQ(ask(R"(OPEN="",0,3,"","",0)"), "0");
    EXPECT_EQ(registration(), R"(2.01,"/rd/5a","")");
    EXPECT_EQ(peer.next_line(), "device POST /rd?ep=x </1/0>");
}

}  // namespace
