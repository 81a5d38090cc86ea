/*
 * Runs the DNS client against a simulated network: a test starts look-ups, takes the packets they
 * send from a `Tap`, and feeds it replies built byte by byte. A captured packet becomes a `Query`,
 * which turns a `Reply` into a matching IPv4 datagram by copying the question's id, port and name.
 * Replies come from a handler on the `Tap` or are sent by hand where their moment matters.
 * Look-ups block their caller, so a test that acts while one waits runs it in a `Task`. Server
 * lists, cached answers and module identity are shared state, hence the flushes and deletions
 * between steps.
 */
#include "dataservices/netservice/dns/dns.h"

#include "core/kernel/dxi/testing.h"
#include "core/memory/heap.h"
#include "dataservices/netservice/dns/client.h"
#include "dataservices/netservice/dns/requests.h"
#include "dataservices/netservice/inet/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_net;
using testing_inet::now_s;
using testing_inet::Task;
using testing_kernel::sleep_ms;

constexpr ip_addr kFirst = address_on(0, 3), kSecond = address_on(0, 4);
// The DNS header takes 12 bytes and `Query::answer` puts the question right behind it, so offset
// 12 is the name asked for, whatever it is. One prepared reply thus fits any question.
const Bytes kAsked = {0xC0, 12};                             // a pointer to the question's name
// An OPT record: the root name (0), type 41, then the size in the class field, 4 * 256 + 0xD0 =
// 1232, and zeros for the TTL and length. `Query::answer` relies on its 11 bytes being the end of
// a query that has it.
const Bytes kOffer = {0, 0, 41, 4, 0xD0, 0, 0, 0, 0, 0, 0};  // takes answers of 1232 bytes

// {"a", "test"} becomes 1 'a' 4 't' 'e' 's' 't' 0. Neither the length nor the characters of a
// label are checked, so tests can also build names that a resolver must refuse.
Bytes labels(std::initializer_list<std::string_view> parts) {
    Bytes name;
    for (const auto label : parts) name = join(name, Bytes{std::uint8_t(label.size())}, label);
    return join(name, Bytes{0});
}

// `network` is the record's class, where 1 is the Internet. The data length is taken from `data`,
// so a record with 3 bytes for an A address is well formed as a record and wrong for its type
// alone.
Bytes resource(const Bytes& owner, int type, const Bytes& data, std::uint32_t ttl = 60,
               int network = 1) {
    return join(owner, be16(type), be16(network), be32(ttl), be16(data.size()), data);
}
Bytes address(std::uint8_t last, std::uint32_t ttl = 60) {
    return resource(kAsked, 1, {192, 0, 2, last}, ttl);
}

// The order of the fields matters, as tests fill them by position: {{}, 0, 0x8182} is no records,
// no answers, then flags. The counts are not derived from `records`, which lets a reply claim more
// than it carries.
struct Reply {
    Bytes records = address(1);
    unsigned answers = 1;
    // 0x8000 marks a response, 0x0200 one that was cut, and the low four bits are the result. So
    // 0x8180 is success, 0x8182 a server failure, 0x8183 an unknown name, 0x8185 a refusal and
    // 0x8380 a cut answer.
    unsigned flags = 0x8180;
    unsigned authorities = 0, additionals = 0;
};

// A packet that the module has sent.
struct Query {
    // The whole IPv4 packet, with a header of 20 bytes: the UDP source port is at 20, the
    // destination port at 22 and the DNS message at 28. The fixed offsets hold as long as the
    // header has no options.
    Bytes packet;

    ip_addr server() const { return header4(packet).destination; }
    Bytes message() const { return part(packet, 28); }
    // Byte 11 is the low half of the count of additional records, which is 1 when the query ends
    // in `kOffer` and otherwise 0.
    bool takes_more() const { return message().at(11) != 0; }
    // Copies the id and question out of the query, so that the reply matches it unless a test has
    // altered the packet first. With `from` at 0 the reply comes from the server that was asked.
    Bytes answer(const Reply& reply = {}, ip_addr from = 0) const {
        // The offer is no part of the question and must not be echoed. For "a.test" with an offer
        // the message has 12 + 12 + 11 = 35 bytes, and 35 - 12 - 11 leaves the 12 bytes of the
        // question.
        const std::size_t offer = takes_more() ? kOffer.size() : 0;
        const Bytes question = part(message(), 12, message().size() - 12 - offer);
        const Bytes body =
            join(part(message(), 0, 2), be16(reply.flags), be16(1), be16(reply.answers),
                 be16(reply.authorities), be16(reply.additionals), question, reply.records);
        return wrap(body, from);
    }
    // Takes a finished DNS message, so a test can also send one without the question that `answer`
    // would insert.
    Bytes wrap(const Bytes& answer, ip_addr from = 0) const {
        // From port 53 back to the port the query came from. The length includes the 8 bytes of
        // the UDP header, and a checksum of 0 means none in UDP over IPv4.
        const Bytes datagram =
            join(be16(53), part(packet, 20, 2), be16(8 + answer.size()), be16(0), answer);
        return ip4_packet(from != 0 ? from : server(), kModule, net::kUdp, datagram);
    }
};

void with_server(const std::function<void(Tap&)>& body) {
    testing_inet::run([&] {
        Tap network;
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.3", dns::kAnySlot), 0);
        body(network);
        settle();
        EXPECT_TRUE(pools_are_full());
    });
}

void answer_all(Tap& network, const Reply& reply) {
    // The handler outlives this call and therefore holds its own copy of the reply, but refers to
    // the `Tap`. It replaces the handler set before, which is how a test changes the answer
    // midway.
    network.on_packet = [&network, reply](const Bytes& packet) {
        network.send(Query{packet}.answer(reply));
    };
}

// The address's last byte, or the failure.
int resolve(const char* name) {
    // The family is set beforehand, to ask for an IPv4 address. The failures that the tests expect
    // are negative, so they can't be taken for a last byte of 0 to 255.
    dxi_ip_address found{sock::kInet, 0, {}};
    const int result = dxi_Net_DNSc_Reshost(name, &found);
    return result != 0 ? result : found.address[3];
}

// The reply gives an alias and the address of its target. Both names must then be served without
// another packet, whatever their case and whether or not they end in a dot.
TEST(Dns, AQueryOnTheWireAndItsAnswerFromTheCache) {
    with_server([](Tap& network) {
        const Task asker([] { EXPECT_EQ(resolve("web.test."), 7); });
        const Query query{network.take().at(0)};
        EXPECT_EQ(query.server(), kFirst);
        EXPECT_EQ(part(query.packet, 22, 2), be16(53));
        // Compared from the third byte on, as the id before it is not fixed: recursion wanted
        // (0x0100), one question, three empty counts, then "web.test" with type 1 and class 1.
        EXPECT_EQ(part(query.message(), 2),
                  (Bytes{1,   0,   0, 1,   0,   0,   0,   0, 0, 0, 3, 'w',
                         'e', 'b', 4, 't', 'e', 's', 't', 0, 0, 1, 0, 1}));
        const Bytes real = labels({"real", "test"});
        network.send(
            query.answer({join(resource(kAsked, 5, real), resource(real, 1, {192, 0, 2, 7})), 2}));
        settle();
        EXPECT_EQ(resolve("WEB.test"), 7);
        EXPECT_EQ(resolve("real.test"), 7);
        EXPECT_TRUE(network.take().empty());
    });
}

// The server is added without an interface, so the preferred one decides where the query goes,
// unless the call names an interface itself.
TEST(Dns, ALookUpThatNamesNoInterfaceGoesTheWayOfSockets) {
    testing_inet::run([] {
        Tap first(0), second(1);
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("192.0.2.53", dns::kAnySlot), 0);
        net::prefer("rmnet_data1");
        {
            const Task asker([] { resolve("a.test"); });
            EXPECT_EQ(second.take().size(), 1u);
        }
        EXPECT_TRUE(first.take().empty());
        dxi_ip_address found{sock::kInet, 0, {}};
        // Nobody answers on either network, so the result says nothing here. What counts is that
        // the query leaves by the named interface despite the preference for the other.
        dxi_Net_DNSc_Reshost_on_iface("b.test", &found, "rmnet_data0");
        EXPECT_FALSE(first.take().empty());

        dxi_Net_DNSc_Add_Server_on_iface("192.0.2.54", dns::kAnySlot, "rmnet_data1");
        // Drops what the look-ups before have sent, so that the first packet taken next is the
        // question for c.test. That one must go to the server named for this interface, ahead of
        // the one named for none.
        second.take();
        const Task asker([] { resolve("c.test"); });
        EXPECT_EQ(Query{second.take().at(0)}.server(), net::ipv4(192, 0, 2, 54));
    });
}

TEST(Dns, AServerThatIsNamedWithoutAnInterfaceServesTheFirstCallWhereverItIs) {
    testing_inet::run([] {
        Tap first(0), second(1);
        const auto others = {"10.9.0.1", "10.9.0.2"};  // another call's, in the first one's place
        for (const char* one : others) {
            ASSERT_EQ(dxi_Net_DNSc_Add_Server_on_iface(one, dns::kAnySlot, "rmnet_data0"), 0);
        }
        net::prefer("rmnet_data1");
        EXPECT_EQ(dxi_Net_DNSc_Add_Server("192.0.2.54", 2), 0);
        {
            const Task asker([] { resolve("a.test"); });
            EXPECT_EQ(Query{second.take().at(0)}.server(), net::ipv4(192, 0, 2, 54));
        }
        for (unsigned slot = 0; slot < 2; ++slot) dxi_Net_DNSc_Del_Server(slot);
        net::prefer("rmnet_data0");
        answer_all(first, {address(7)});
        EXPECT_EQ(resolve("b.test"), 7);
        EXPECT_EQ(dxi_Net_DNSc_Del_Server(2), 0);
        // The answer 7 came a moment ago, but it doesn't count any more once its server is gone.
        EXPECT_EQ(resolve("b.test"), dns::kNoSuchName);
    });
}

// So another module's call finds its names wherever it comes back.
TEST(Dns, AServerThatIsNamedWithoutAnInterfaceLeavesOthersTheirPlaces) {
    testing_inet::run([] {
        const Tap first(0), second(1);
        testing_dxi::pretend_module();
        const auto add = [](const char* address, const char* interface) {
            return dxi_Net_DNSc_Add_Server_on_iface(address, dns::kAnySlot, interface);
        };
        // Adds two servers without an interface under each preference. All four calls succeed, so
        // the second pair is not refused for the sake of the first.
        for (const auto& [preferred, one, other] :
             {std::tuple("rmnet_data0", "192.0.2.53", "192.0.2.54"),
              std::tuple("rmnet_data1", "192.0.2.55", "192.0.2.56")}) {
            net::prefer(preferred);
            EXPECT_EQ(dxi_Net_DNSc_Add_Server(one, dns::kAnySlot), 0);
            EXPECT_EQ(dxi_Net_DNSc_Add_Server(other, dns::kAnySlot), 0);
        }
        std::uint32_t slot;
        EXPECT_EQ(dxi_Net_DNSc_Get_Server_Index("192.0.2.55", &slot, "rmnet_data0"), 0)
            << "to delete it";
        // From here on another module calls. The servers that the first one added without an
        // interface must not keep it from naming two for rmnet_data1, but a third finds no place.
        testing_dxi::caller.module = 2;
        EXPECT_EQ(add("10.9.0.1", "rmnet_data1"), 0);
        EXPECT_EQ(add("10.9.0.2", "rmnet_data1"), 0);
        EXPECT_EQ(dxi_Net_DNSc_Add_Server("10.9.0.3", dns::kAnySlot), dns::kFamilyFull);
        EXPECT_EQ(add("10.9.0.3", "rmnet_data0"), dns::kFamilyFull) << "that is what they are for";

        for (unsigned i = 0; i < DNS_SLOTS; ++i) dxi_Net_DNSc_Del_Server(i);
        EXPECT_EQ(dxi_Net_DNSc_Get_Server_Index("10.9.0.1", &slot, "rmnet_data1"), 0)
            << "it was named for that one";
    });
}

TEST(Dns, AnAnswerHoldsAsLongAsItSays) {
    with_server([](Tap& network) {
        const Bytes real = labels({"real", "test"});
        // The alias holds for 5 seconds and the address behind it for 60. The shorter time
        // decides, so after 5.5 seconds a.test must be asked for again and give 2.
        answer_all(network,
                   {join(resource(kAsked, 5, real, 5), resource(real, 1, {192, 0, 2, 1})), 2});
        EXPECT_EQ(resolve("a.test"), 1);
        answer_all(network, {address(2)});
        sleep_ms(5500);
        EXPECT_EQ(resolve("a.test"), 2) << "the alias has held no longer";

        // Pairs of the TTL in the reply and the one reported: 5 stays 5, while 0 becomes 300 and
        // 4,000,000 is held down to 111,848. The last is checked by its number alone, since the
        // loop leaves before waiting for it.
        for (const auto& [given, kept] : {std::pair{5u, 5u}, {0, 300}, {4'000'000, 111'848}}) {
            dns_flush();
            answer_all(network, {address(1, given)});
            dxi_ip_address found;
            std::uint32_t ttl_s = 0;
            ASSERT_EQ(dnsc_reshost("a.test", &found, dns::kA, &ttl_s, 0), 0);
            EXPECT_NEAR(ttl_s, kept, 1);
            if (kept > 300) break;
            // From now on the network would say 2, so a 1 can come from the cache alone. For a TTL
            // of 5 the look-ups are at 4.5 and 5.5 seconds, on either side of the end.
            answer_all(network, {address(2, 1)});
            sleep_ms(kept * 1000 - 500);
            EXPECT_EQ(resolve("a.test"), 1);
            sleep_ms(1000);
            EXPECT_EQ(resolve("a.test"), 2);
            // The second answer was given a TTL of 1 and has run out as well by the time of the
            // clean-up.
            sleep_ms(2000);
            EXPECT_FALSE(dns_cleanup());
        }
    });
}

// The questions alternate between the servers: first, second, first, second. They go out about 2
// seconds apart, the fourth at 6, and the look-up gives up at 12.
TEST(Dns, EachOfTwoSilentServersIsAskedTwice) {
    with_server([](Tap& network) {
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.4", 3), 0);
        const double start = now_s();
        EXPECT_EQ(resolve("a.test"), -24);
        EXPECT_NEAR(now_s() - start, 12, 0.05);
        const auto sent = network.take();
        ASSERT_EQ(sent.size(), 4u);
        for (const unsigned i : {0, 1, 2, 3}) {
            EXPECT_EQ(Query{sent[i]}.server(), i % 2 == 0 ? kFirst : kSecond);
        }

        // The look-up has long returned its failure, yet the reply to its last question must still
        // be accepted and kept, so the next look-up succeeds without a packet.
        sleep_ms(20'000);
        network.send(Query{sent[3]}.answer({address(9)}));
        EXPECT_EQ(resolve("a.test"), 9) << "late, but not in vain";
        EXPECT_TRUE(network.take().empty());
    });
}

TEST(Dns, AServerThatFailsForAMomentIsAskedAgain) {
    with_server([](Tap& network) {
        unsigned queries = 0;
        network.on_packet = [&](const Bytes& packet) {
            // Queries 1 to 3 get a server failure and the fourth gets an address. The look-up
            // succeeds just if it makes use of its last attempt.
            network.send(Query{packet}.answer(++queries < 4 ? Reply{{}, 0, 0x8182} : Reply{}));
        };
        EXPECT_EQ(resolve("a.test"), 1);
    });
}

// Each round ends with a connection that times out, which moves that address behind the other. The
// order 1, 2 becomes 2, 1 and then 1, 2 again, hence the wanted values.
TEST(Dns, AnAddressWhereNobodyAnswersComesBehindTheOthers) {
    with_server([](Tap& network) {
        network.on_packet = [&](const Bytes& packet) {
            // The connection attempts also pass through this handler. They are left without a
            // reply, so that they time out.
            if (packet.at(9) == net::kUdp) {
                network.send(Query{packet}.answer({join(address(1), address(2)), 2}));
            }
        };
        for (const int wanted : {1, 2, 1, 2}) {
            const auto server = testing_inet::at(net::ipv4(192, 0, 2, wanted), 80);
            // A connection that its owner closes at once has not shown that nobody answers, so the
            // address must keep its place in the look-up that follows.
            testing_inet::Socket hasty(sock::kInet, sock::kStream);
            hasty.set(sock::kNonBlocking);
            hasty.connect(server);
            hasty.close();
            EXPECT_EQ(resolve("a.test"), wanted);
            const testing_inet::Socket client(sock::kInet, sock::kStream);
            EXPECT_EQ(client.connect(server), sock::kTimedOut);
        }
    });
}

// On its way, a port may stay bound to a server that is gone for as long as it is used.
TEST(Dns, ANameThatIsAskedForInVainGetsAnotherPort) {
    with_server([](Tap& network) {
        Bytes lost;
        // Replies go to any source port but the first one seen. Two failed look-ups therefore show
        // that they kept to that port, and the success of the third that it has moved to another.
        network.on_packet = [&](const Bytes& packet) {
            const Bytes port = part(packet, 20, 2);
            if (lost.empty()) lost = port;
            if (port != lost) network.send(Query{packet}.answer());
        };
        EXPECT_EQ(resolve("a.test"), -24);
        EXPECT_EQ(resolve("a.test"), -24);
        EXPECT_EQ(resolve("a.test"), 1);
    });
}

// 0x8182 is a failure, 0x8184 means not implemented and 0x8185 refused. With all of them the
// second server must be asked, and it gives 2.
TEST(Dns, TheNextServerIsAskedWhenOneRefuses) {
    with_server([](Tap& network) {
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.4", 3), 0);
        for (const unsigned flags : {0x8182, 0x8184, 0x8185}) {
            dns_flush();
            unsigned queries = 0;
            bool both = false;
            network.on_packet = [&](const Bytes& packet) {
                ++queries;
                const Query query{packet};
                const bool refuses = both || query.server() == kFirst;
                network.send(query.answer(refuses ? Reply{{}, 0, flags} : Reply{address(2)}));
            };
            EXPECT_EQ(resolve("a.test"), 2);
            EXPECT_EQ(queries, 2u);
            // The handler refers to `both`, so from here on the second server refuses too.
            both = true;
            const double start = now_s();
            EXPECT_EQ(resolve("b.test"), -10);
            const bool may_pass = flags == 0x8182;  // a failure, no refusal
            // Two queries went to a.test. If both servers merely fail, each is asked twice for
            // b.test, 2 + 4 = 6, which takes 4 seconds. If both refuse, asking again is pointless:
            // 2 + 2 = 4, and no wait.
            EXPECT_EQ(queries, may_pass ? 6u : 4u);
            EXPECT_NEAR(now_s() - start, may_pass ? 4 : 0, 0.1);
        }
        network.on_packet = [&](const Bytes& packet) {
            const Query query{packet};
            // A refusal of the bare 12 bytes of header: id, flags and four counts of zero. It
            // repeats no question, so `wrap` sends it as it is, and it has to be recognised by the
            // rest.
            const Bytes refusal = join(part(query.message(), 0, 2), be16(0x8105), Bytes(8));
            network.send(query.server() == kSecond ? query.answer() : query.wrap(refusal));
        };
        const double start = now_s();
        EXPECT_EQ(resolve("d.test"), 1);
        EXPECT_NEAR(now_s() - start, 0, 0.1) << "nor does it repeat the question";

        const Task asker([] { EXPECT_EQ(resolve("c.test"), 3); });
        network.on_packet = nullptr;
        sleep_ms(2500);
        const auto sent = network.take();
        // After 2.5 seconds both servers have been asked once. The late failure of the first must
        // neither cause another query nor end the wait for the second, whose answer then counts.
        ASSERT_EQ(sent.size(), 2u);
        network.send(Query{sent[0]}.answer({{}, 0, 0x8182}));  // late, while the second is asked
        settle();
        EXPECT_TRUE(network.take().empty());
        network.send(Query{sent[1]}.answer({address(3)}));
    });
}

// A cut answer without an address makes the client put the same question again, this time with
// `kOffer` behind it and a count of one additional record.
TEST(Dns, AnAnswerThatIsCutBeforeAnyAddressIsAskedForInFull) {
    with_server([](Tap& network) {
        const Reply cut{{}, 0, 0x8380};
        const Task asker([] { EXPECT_EQ(resolve("a.test"), 1); });
        const Query first{network.take().at(0)};
        network.send(first.answer(cut));
        const Query second{network.take().at(0)};
        EXPECT_EQ(part(second.message(), 2),
                  join(Bytes{1, 0, 0, 1, 0, 0, 0, 0, 0, 1}, part(first.message(), 12), kOffer));
        // A copy of the cut reply answers the first question, which is no longer the one awaited.
        // The look-up must go on waiting.
        network.send(first.answer(cut));  // once more, and late
        settle();
        EXPECT_FALSE(asker.done());
        Bytes records;
        // Forty addresses of 16 bytes, with header, question and offer, make 640 + 12 + 12 + 11 =
        // 675 bytes: more than the 512 of plain DNS over UDP, less than the 1232 offered.
        for (std::uint8_t last = 1; last <= 40; ++last) records = join(records, address(last));
        network.send(second.answer({join(records, kOffer), 40, 0x8180, 0, 1}));
        settle();
        EXPECT_TRUE(asker.done());

        // Two answers are announced, of which the second breaks off after 9 of its 16 bytes. As
        // the reply is marked as cut and has one whole address, it must be used without asking
        // again.
        answer_all(network, {join(address(7), part(address(8), 0, 9)), 2, 0x8380});
        EXPECT_EQ(resolve("b.test"), 7) << "what it has is enough";
    });
}

TEST(Dns, TheNextServerIsAskedWhenOneGivesNoLongAnswer) {
    with_server([](Tap& network) {
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.4", 3), 0);
        // What the first server says to the longer question: cut without an offer of its own, cut
        // with one, or a format error (0x8181), as from a server that does not know the OPT
        // record.
        const Reply cut{{}, 0, 0x8380}, cut_again{kOffer, 0, 0x8380, 0, 1}, unknown{{}, 0, 0x8181};
        for (const Reply* then : {&cut, &cut_again, &unknown}) {
            dns_flush();
            network.on_packet = [&](const Bytes& packet) {
                const Query query{packet};
                const bool is_second = query.server() == kSecond;
                // The second server gives an address to any question. The first cuts its reply to
                // the plain question, and gives the reply under test once the query carries the
                // offer.
                network.send(query.answer(is_second ? Reply{} : query.takes_more() ? *then : cut));
            };
            EXPECT_EQ(resolve("a.test"), 1);
        }
    });
}

// The first server fails each time, while the second loses one question and answers the next. When
// the first fails again, the look-up must still leave the second its time.
TEST(Dns, AServerThatRefusesAgainDoesNotEndTheWaitForAnother) {
    with_server([](Tap& network) {
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.4", 3), 0);
        unsigned lost = 0;
        network.on_packet = [&](const Bytes& packet) {
            const Query query{packet};
            if (query.server() == kFirst) {
                network.send(query.answer({{}, 0, 0x8182}));
            } else if (lost++ != 0) {
                network.send(query.answer({address(2)}));
            }
        };
        EXPECT_EQ(resolve("a.test"), 2);
    });
}

TEST(Dns, AnAnswerMayTakeFiveSecondsAlsoWhenOnlyTheLastDatagramHasArrived) {
    with_server([](Tap& network) {
        for (const unsigned lost : {0, 3}) {
            dns_flush();
            const Task asker([] { EXPECT_EQ(resolve("a.test"), 1); });
            // Answers the query at index `lost` 5 seconds after it went out: at 5 seconds for the
            // first, and at 3 * 2 + 5 = 11 for the fourth, just before the look-up would give up
            // at 12.
            sleep_ms(2000 * lost + 5000);
            network.send(Query{network.take().at(lost)}.answer());
        }
    });
}

TEST(Dns, AServerThatRefusesLeavesTheOtherOneItsFiveSeconds) {
    with_server([](Tap& network) {
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.4", 3), 0);
        Bytes first;
        // The second server refuses at once, and the first answers after 5 seconds. Its earliest
        // packet is kept, so the reply is to that question even if others have followed it.
        network.on_packet = [&](const Bytes& packet) {
            const Query query{packet};
            if (query.server() == kSecond) {
                network.send(query.answer({{}, 0, 0x8185}));
            } else if (first.empty()) {
                first = packet;
            }
        };
        const Task asker([] { EXPECT_EQ(resolve("a.test"), 1); });
        sleep_ms(5000);
        network.send(Query{first}.answer());
    });
}

TEST(Dns, TwoNamesAnsweredInTheOtherOrderBothResolve) {
    with_server([](Tap& network) {
        const Task one([] { EXPECT_EQ(resolve("a.test"), 1); });
        const Task other([] { EXPECT_EQ(resolve("b.test"), 2); });
        const auto sent = network.take();
        ASSERT_EQ(sent.size(), 2u);
        network.send(Query{sent[1]}.answer({address(2)}));
        // Leaves the wrong look-up time to wake, if the answer for b.test were taken for that of
        // a.test as well.
        sleep_ms(500);
        EXPECT_TRUE(other.done() && !one.done());
        network.send(Query{sent[0]}.answer({address(1)}));
    });
}

TEST(Dns, WhatIsNotTheAwaitedResponseIsOrdinaryUdp) {
    with_server([](Tap& network) {
        const Task asker([] { EXPECT_EQ(resolve("a.test"), 1); });
        const Query query{network.take().at(0)};
        Query other_id = query, other_name = query;
        // Offset 28 is the first byte of the id. The name starts at 12 in the message with the
        // length of its first label, so 28 + 13 is the letter, and "a.test" becomes "b.test".
        ++other_id.packet.at(28);
        ++other_name.packet.at(28 + 13);
        // In turn the wrong sender, the wrong id and the wrong name. None may reach the look-up:
        // each gets an ICMP error, as a datagram to a port that nobody has open, and the true
        // answer still counts afterwards.
        for (const Bytes& forged :
             {query.answer({address(6)}, kSecond), other_id.answer({address(6)}),
              other_name.answer({address(6)})}) {
            network.send(forged);
            EXPECT_EQ(header4(network.take().at(0)).protocol, net::kIcmp);
        }
        network.send(query.answer());
    });
}

TEST(Dns, BadResponsesAreFaultsOfTheRecord) {
    using enum dns::Fault;
    const std::string label(63, 'x');
    // The offsets belong to "a.test": header and question take 24 bytes, so a pointer to 24 at the
    // start of the first record names itself, and one to 256 lies outside. Four labels of 63 and
    // an "x" make 4 * 64 + 2 + 1 = 259 bytes, over the 255 that a name may have.
    const struct {
        const char* what;
        Reply reply;
        dns::Fault fault;
        // Most of these replies don't settle the question, and the look-up waits in vain until its
        // end. Those with -10 are believed, as they say that there is no such name or address.
        int result = -24;
    } kCases[] = {
        {"no such name", {{}, 0, 0x8183}, kServerError, -10},
        {"a query", {address(1), 1, 0x0100}, kNotAResponse},
        {"another opcode", {address(1), 1, 0xA800}, kWrongOpcode},
        {"empty", {{}, 0}, kNoAnswer, -10},
        {"an alias alone", {resource(kAsked, 5, labels({"real"}))}, kNoAnswer, -10},
        {"another class", {resource(kAsked, 1, {1, 2, 3, 4}, 60, 3)}, kWrongClass},
        {"short A", {resource(kAsked, 1, {1, 2, 3})}, kBadAddressSize},
        {"long AAAA", {resource(kAsked, 28, Bytes(17))}, kBadAddressSize},
        {"pointer to itself", {resource({0xC0, 24}, 1, {1, 2, 3, 4})}, kMalformed},
        {"pointer outside", {resource({0xC1, 0}, 1, {1, 2, 3, 4})}, kMalformed},
        {"long name",
         {resource(labels({label, label, label, label, "x"}), 1, {1, 2, 3, 4})},
         kMalformed},
        {"more than it holds", {address(1), 2}, kMalformed},
    };
    with_server([&](Tap& network) {
        // The same name is asked for each time, without a flush between. A case can just pass if
        // the failure before it has not been kept as an answer.
        for (const auto& one : kCases) {
            answer_all(network, one.reply);
            dns_record record;
            EXPECT_EQ(in46_reshost("a.test", dns::kA, &record, 0), one.result) << one.what;
            EXPECT_EQ(record.fault, one.fault) << one.what;
            EXPECT_EQ(record.count4, 0u) << one.what;
        }
        answer_all(network, {resource(kAsked, 1, {224, 0, 0, 1})});
        EXPECT_EQ(resolve("a.test"), -20021);
    });
}

// Covers a label of 64 characters, addresses in place of names, hyphens at either end, an empty
// label, an underscore, a second dot at the end, and a text of 192 + 63 + 2 = 257 characters.
TEST(Dns, InvalidNamesAreRefusedBeforeAnythingIsSent) {
    with_server([](Tap& network) {
        const std::string label(63, 'x'), three = label + '.' + label + '.' + label + '.';
        for (const std::string& name : std::initializer_list<std::string>{
                 label + "x.test", "10.0.0.1", "fe80::1", "-a.test", "a-.test", "a..test",
                 "a_b.test", "a.test..", three + label + ".x"}) {
            EXPECT_EQ(resolve(name.c_str()), -10) << name;
        }
        // Four labels of 63 make a text of 255 characters, but 4 * 64 + 1 = 257 bytes on the wire.
        // It is refused as well, with a result of its own.
        EXPECT_EQ(resolve((three + label).c_str()), -22);
        EXPECT_TRUE(network.take().empty());
    });
}

TEST(Dns, ARowHoldsTwoServersOfEachFamily) {
    with_server([](Tap&) {
        const std::pair<const char*, int> kAdditions[] = {
            {"10.0.2.3", -12},
            {"224.0.0.1", -20021},
            {"server", -20021},
            {"10.0.2.4", 0},
            {"10.0.2.5", -20024},
            {"fe80::1", -20022},
            {"fe80::1%rmnet_data0", 0},
            {"fd00::3", 0},
            {"fd00::4", -1},
        };
        for (const auto& [text, result] : kAdditions) {
            EXPECT_EQ(dxi_Net_DNSc_Add_Server(text, dns::kAnySlot), result) << text;
        }
        std::uint32_t slot = 0;
        EXPECT_EQ(dxi_Net_DNSc_Get_Server_Index("fd00::3", &slot, "rmnet_data0"), 0);
        // IPv4 servers have slots 0 and 1 and IPv6 ones 2 and 3, so the second IPv6 server is at
        // 3.
        EXPECT_EQ(slot, 3u);
        EXPECT_EQ(dxi_Net_DNSc_Get_Server_Index("fd00::3", &slot, "rmnet_data1"), -1);
        EXPECT_EQ(dxi_Net_DNSc_Del_Server(1), 0);
        // Slot 1 is free again, but the call insists on slot 0, which is taken. It must fail
        // instead of moving to another slot.
        EXPECT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.5", 0), -1);
        dxi_ip_address list[DNS_SLOTS];
        ASSERT_EQ(dxi_Net_DNSc_Get_Server_List_on_iface(list, 0), 0);
        // The deleted server leaves a gap with family 0 at index 1. The servers behind it don't
        // move up, so an index in the list remains a slot number.
        EXPECT_EQ(std::tuple(list[0].family, list[0].address[3], list[1].family, list[2].family),
                  std::tuple(2, 3, 0, 3));
        EXPECT_EQ(dxi_Net_DNSc_Set_Client_Timeout(499), -1);
        EXPECT_EQ(dxi_Net_DNSc_Set_Client_Timeout(500), 0);
        EXPECT_EQ(dns::timeout_of_caller_ms(), 500u);
        testing_dxi::pretend_module();
        EXPECT_EQ(dns::timeout_of_caller_ms(), 2000u) << "a module has its own";
    });
}

TEST(Dns, AServerThatIsLeftInAFullMemoryStaysUntilItsPlaceIsWanted) {
    with_server([](Tap&) {
        const auto is_there = [] {
            std::uint32_t slot = 0;
            return dxi_Net_DNSc_Get_Server_Index("10.0.2.3", &slot, "rmnet_data0") == 0;
        };
        std::vector<heap::Ptr<void>> all;
        // Takes large blocks first and then ever smaller ones, so that not even 8 bytes are left
        // when the server is given up.
        for (const std::size_t size : {100'000, 1000, 8}) {
            while (void* block = heap::malloc(size)) all.emplace_back(block);
        }
        dns_leave_server("10.0.2.3", "rmnet_data0");
        all.clear();
        testing_dxi::pretend_module();
        // Whether or not the module has added the server itself, its deletion reports success and
        // leaves the server in place.
        for (const bool has_added_it : {false, true}) {
            if (has_added_it) {
                EXPECT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.3", dns::kAnySlot), -12);
            }
            EXPECT_EQ(dxi_Net_DNSc_Del_Server(0), 0);
            EXPECT_TRUE(is_there()) << "others may rely on it";
        }
        EXPECT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.4", dns::kAnySlot), 0);
        EXPECT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.5", dns::kAnySlot), 0);
        EXPECT_FALSE(is_there());
    });
}

// The servers of the first round fill both IPv4 places. The second round can add its own just if
// the stop before has removed them, also where the module found the client running and never sent
// a start.
TEST(Dns, AModuleThatFindsTheClientStartedTakesItsServersAwayToo) {
    testing_inet::run([] {
        testing_dxi::pretend_module();
        const auto ask = [](std::uint32_t request, auto... arguments) {
            return testing_dxi::request(dxi_dns_dispatch, request, arguments...);
        };
        // Each of its data calls names other servers.
        for (const auto& [first, second] :
             {std::pair("10.0.2.3", "10.0.2.4"), std::pair("10.0.2.5", "10.0.2.6")}) {
            if (ask(kDxiDnsIsStarted) == 0) ask(kDxiDnsCommand, int{dns::kStart});
            EXPECT_EQ(ask(kDxiDnsAddServer, first, dns::kAnySlot), 0) << first;
            EXPECT_EQ(ask(kDxiDnsAddServer, second, dns::kAnySlot), 0) << second;
            EXPECT_EQ(ask(kDxiDnsCommand, int{dns::kStop}), 0);
        }
        EXPECT_EQ(ask(kDxiDnsIsStarted), 1) << "for the others";
    });
}

TEST(Dns, AModuleThatNeverDeletesItsServersFindsNamesOverEachNewCall) {
    testing_inet::run([] {
        const Tap network;
        testing_dxi::pretend_module();
        const auto add = [](const char* address, unsigned slot) {
            return dxi_Net_DNSc_Add_Server(address, slot);
        };
        // Takes both addresses from the interface and sets it up again, which the client has to
        // see as a new call.
        const auto call_anew = [] {
            testing_kernel::sleep_ms(20);
            net_if_clear_ipv4("rmnet_data0");
            net_if_clear_ipv6("rmnet_data0");
            configure_link(0);
        };
        EXPECT_EQ(add("10.0.2.3", dns::kAnySlot), 0);
        EXPECT_EQ(add("10.0.2.4", dns::kAnySlot), 0);
        EXPECT_EQ(add("8.8.8.8", dns::kAnySlot), dns::kFamilyFull);
        call_anew();
        EXPECT_EQ(add("10.0.2.4", dns::kAnySlot), dns::kAlreadyThere);
        EXPECT_EQ(add("10.0.2.5", dns::kAnySlot), 0);
        EXPECT_EQ(add("8.8.8.8", dns::kAnySlot), dns::kFamilyFull) << "both are this call's";
        call_anew();
        // Named slots follow the same rule: after a new call the module may replace its own old
        // servers, here in the reverse order.
        EXPECT_EQ(add("10.0.2.7", 1), 0);
        EXPECT_EQ(add("10.0.2.6", 0), 0);
        call_anew();
        testing_dxi::caller.module = 2;
        // Being from an old call is not enough for another module to take the places, as the first
        // one may still use the servers.
        EXPECT_EQ(add("10.0.2.8", dns::kAnySlot), dns::kFamilyFull) << "others may rely on them";
    });
}

// As two modules on one call, whose network has named two servers of each family.
TEST(Dns, AServerThatTwoModulesHaveAddedStaysForTheOtherAlsoWhereAllPlacesAreTaken) {
    testing_inet::run([] {
        const Tap network;
        // Two servers of each family take all places of a row, so there is no room for a second
        // entry per module.
        const auto servers = {"10.0.2.3", "10.0.2.4", "fd00::3", "fd00::4"};
        testing_dxi::pretend_module();
        for (const std::uint32_t module : {1, 2}) {
            testing_dxi::caller.module = module;
            for (const char* one : servers) {
                // The second module is told that the server is already there, but it must count as
                // a user all the same. Otherwise the deletions by the first would take the server
                // from it.
                EXPECT_EQ(dxi_Net_DNSc_Add_Server(one, dns::kAnySlot),
                          module == 1 ? 0 : dns::kAlreadyThere);
            }
        }
        testing_dxi::caller.module = 1;
        for (unsigned slot = 0; slot < DNS_SLOTS; ++slot) dxi_Net_DNSc_Del_Server(slot);
        for (const char* one : servers) {
            std::uint32_t slot;
            EXPECT_EQ(dxi_Net_DNSc_Get_Server_Index(one, &slot, "rmnet_data0"), 0) << one;
        }
    });
}

// As where an operator's own call has come first, and has ended.
TEST(Dns, ANameIsFoundOverAnotherInterfaceWhileTheFirstHasNoCall) {
    with_server([](Tap& first) {
        Tap second(1);
        second.on_packet = [&](const Bytes& packet) {
            // The query must carry the address of the interface it leaves by, or no reply would
            // find its way back.
            EXPECT_EQ(header4(packet).source, address_on(1, 15));
            Bytes answer = Query{packet}.answer({address(7)});
            // `answer` addresses its packet to the module on the first network. The 20 bytes of
            // that header are dropped and replaced, while the UDP part can stay, as it has no
            // checksum over the addresses.
            second.send(ip4_packet(kFirst, address_on(1, 15), net::kUdp, part(answer, 20)));
        };
        net_if_clear_ipv4("rmnet_data0");
        EXPECT_EQ(resolve("a.test"), 7);
        // The second network would still give 7, so an 8 shows that the look-ups have gone back to
        // the first.
        configure_link(0);
        answer_all(first, {address(8)});
        EXPECT_EQ(resolve("b.test"), 8);
    });
}

TEST(Dns, ALookUpWithServersOfItsOwnTouchesNobodyElses) {
    with_server([](Tap& network) {
        const std::uint8_t own[] = {10, 0, 2, 4}, none[4] = {};
        dns::Servers servers;
        // An address of zeros stands for a server that was not given. The query must go to the
        // other one, as the check of `sent[0]` shows.
        servers.add(sock::kInet, none);
        servers.add(sock::kInet, own);
        const Task asker([&] {
            dxi_ip_address found{sock::kInet, 0, {}};
            EXPECT_EQ(dns_resolve("a.test", &found, "rmnet_data0", servers), 0);
        });
        const Task other([] { EXPECT_EQ(resolve("b.test"), 2); });
        const auto sent = network.take();
        ASSERT_EQ(sent.size(), 2u);
        EXPECT_EQ(Query{sent[0]}.server(), kSecond);
        EXPECT_EQ(Query{sent[1]}.server(), kFirst);
        network.send(Query{sent[0]}.answer({address(9)}, kFirst));
        EXPECT_FALSE(asker.done()) << "it has not asked that one";
        network.send(Query{sent[0]}.answer());
        // b.test has already been asked of this server, so the answer that follows right behind
        // the deletion still has to count.
        EXPECT_EQ(dxi_Net_DNSc_Del_Server(0), 0);
        network.send(Query{sent[1]}.answer({address(2)}));
    });
}

TEST(Dns, AnAnswerCountsWhileItsServerIsAmongThoseToAsk) {
    with_server([](Tap& network) {
        unsigned queries = 0;
        network.on_packet = [&](const Bytes& packet) {  // each network has an address of its own
            ++queries;
            network.send(Query{packet}.answer({address(packet[19])}));
        };
        const auto resolve_by = [](std::uint8_t server) {
            const std::uint8_t of_the_call[] = {10, 0, 2, server};
            dns::Servers servers;
            servers.add(sock::kInet, of_the_call);
            dxi_ip_address found{sock::kInet, 0, {}};
            EXPECT_EQ(dns_resolve("a.test", &found, "rmnet_data0", servers), 0);
            return found.address[3];
        };
        // Asking by turns would cost four queries if the answer of one server displaced that of
        // the other. The count of 2 below shows that they are kept side by side.
        for (const int server : {3, 4, 3, 4}) EXPECT_EQ(resolve_by(server), server);
        EXPECT_EQ(resolve("a.test"), 3);
        EXPECT_EQ(queries, 2u) << "both are kept";
        dxi_Net_DNSc_Del_Server(0);
        // The cache still has answers from 3 and 4, but neither server is among those to ask now.
        // The name must be asked for anew, and gives 5.
        dxi_Net_DNSc_Add_Server("10.0.2.5", 0);
        EXPECT_EQ(resolve("a.test"), 5);
    });
}

TEST(Dns, ANameWithoutSuchAnAddressIsKnownAtOnce) {
    with_server([](Tap& network) {
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("10.0.2.4", 3), 0);
        // Success without a record means that the name has no such address. This is final: neither
        // a wait nor the second server may delay the result, also when the name is asked for
        // twice.
        answer_all(network, {{}, 0});
        for (int twice = 0; twice < 2; ++twice) {
            const double start = now_s();
            EXPECT_EQ(resolve("a.test"), -10);
            EXPECT_LT(now_s() - start, 0.1);
        }
    });
}

TEST(Dns, QuestionsThatDoNotWaitLeaveRoomForThoseThatDo) {
    with_server([](Tap& network) {
        // An empty `Reply` is not an empty answer: its defaults give each name the address
        // 192.0.2.1.
        answer_all(network, {});
        dns_record record;
        for (int i = 0; i < 40; ++i) {
            const std::string name = "h" + std::to_string(i) + ".test";
            EXPECT_EQ(in46_reshost_nowait(name.c_str(), dns::kA, &record, 0), -24) << i;
            settle();
            // Each question must find room although those before it have left their answers
            // behind, and so must the waiting look-up at the end.
            EXPECT_TRUE(dns_find(name.c_str(), dns::kA, &record, 0)) << i;
        }
        EXPECT_EQ(resolve("own.test"), 1);
    });
}

// The stop must wake the look-up with a failure at once. Until the next start the calls fail with
// other results than for an unknown name, and after it there is no server left to ask.
TEST(Dns, TheLastStopEndsAWaitingQuery) {
    with_server([](Tap&) {
        const Task asker([] { EXPECT_EQ(resolve("a.test"), -24); });
        settle();
        EXPECT_EQ(dxi_Net_DNSc_Command(dns::kStop), 0);
        settle();
        EXPECT_TRUE(asker.done());
        dxi_hostent entry;
        EXPECT_EQ(dxi_gethostbyname("a.test", &entry), -13);
        std::uint32_t slot;
        EXPECT_EQ(dxi_Net_DNSc_Get_Server_Index("10.0.2.3", &slot, "rmnet_data0"), dns::kFailed);
        EXPECT_EQ(dxi_Net_DNSc_Command(dns::kStart), 0);
        EXPECT_EQ(resolve("a.test"), -10) << "the servers are forgotten";
    });
}

TEST(Dns, ALookUpEndsWhenItsLastServerIsTakenAway) {
    with_server([](Tap&) {
        const Task asker([] { EXPECT_EQ(resolve("a.test"), -24); });
        settle();
        EXPECT_EQ(dxi_Net_DNSc_Del_Server(0), 0);
        // Less than the 12 seconds that a look-up spends on silent servers, so it can be done by
        // now just if it has noticed the deletion.
        sleep_ms(10'000);
        EXPECT_TRUE(asker.done());
    });
}

TEST(Dns, ALookUpEndsWhenNobodyIsLeftToGiveACutAnswerInFull) {
    with_server([](Tap& network) {
        // A larger number is a lower priority. The look-up therefore doesn't run between the cut
        // reply and the deletion, and wakes to find that nobody is left for the longer question.
        constexpr std::uint16_t kLessUrgent = 250;  // than who takes the server away
        const Task asker([] { EXPECT_EQ(resolve("a.test"), -24); }, kLessUrgent);
        network.send(Query{network.take().at(0)}.answer({{}, 0, 0x8380}));
        EXPECT_EQ(dxi_Net_DNSc_Del_Server(0), 0);
        settle();
        EXPECT_TRUE(asker.done());
    });
}

TEST(Dns, TheFormThatDoesNotWaitLeavesTheAnswerToBeFound) {
    with_server([](Tap& network) {
        dns_record record;
        // -24 here means that there is no answer yet. The question goes on as a pending record,
        // and once the reply has come the same call returns 0 with the address.
        EXPECT_EQ(in46_reshost_nowait("a.test", dns::kA, &record, 0), -24);
        EXPECT_TRUE(dns_find("a.test", dns::kA, &record, 0) && record.status == dns::kPending);
        network.send(Query{network.take().at(0)}.answer());
        settle();
        EXPECT_EQ(in46_reshost_nowait("a.test", dns::kA, &record, 0), 0);
        EXPECT_EQ(record.addresses4[0], net::ipv4(192, 0, 2, 1));
    });
}

TEST(Dns, HostEntriesTextsAndNamesOfAddresses) {
    with_server([](Tap& network) {
        answer_all(
            network,
            {join(address(1), address(2), address(3), address(4), address(5), address(6)), 6});
        dxi_hostent entry;
        ASSERT_EQ(dxi_gethostbyname("a.test", &entry), 0);
        EXPECT_STREQ(entry.name, "a.test");
        // Six addresses came, but the entry has room for five: index 4 holds the fifth and the
        // null behind it ends the list.
        EXPECT_TRUE(entry.length == 4 && entry.addresses[4][3] == 5 &&
                    entry.addresses[5] == nullptr);

        answer_all(network, {resource(kAsked, 16, {2, 'h', 'i', 1, '!'})});
        dns::Texts texts;
        ASSERT_EQ(dns_gettxt("a.test", &texts), 0);
        EXPECT_EQ(texts.count, 2u);
        // A text record holds strings that each start with their length, here "hi" and "!". They
        // are handed on with the length bytes, as these alone separate them.
        EXPECT_EQ(Bytes(texts.bytes, texts.bytes + texts.size), (Bytes{2, 'h', 'i', 1, '!'}));

        network.on_packet = nullptr;
        const Task asker([] {
            char name[dns::kNameSize];
            EXPECT_EQ(dns_reverse("192.0.2.1", name), 0);
            EXPECT_STREQ(name, "a.b.test");
        });
        const Query query{network.take().at(0)};
        // A reverse look-up asks for a pointer record (type 12) under the bytes of the address in
        // reverse order.
        EXPECT_EQ(part(query.message(), 12),
                  join(labels({"1", "2", "0", "192", "in-addr", "arpa"}), be16(12), be16(1)));
        // The newline is a byte inside the first label. It must not reach the caller, who is to
        // see "a.b.test" instead.
        network.send(query.answer({resource(kAsked, 12, labels({"a\nb", "test"}))}));
    });
}

TEST(Dns, AnUpdateGoesToTheZonesOwnServer) {
    with_server([](Tap& network) {
        const Task asker(
            [] { EXPECT_EQ(dns_update("a.test", sock::Address::v4(kModule), 90), 0); });
        const Bytes zone = join(labels({"test"}), be16(6), be16(1)),
                    server = labels({"ns", "test"});
        const Query soa{network.take().at(0)};
        EXPECT_EQ(part(soa.message(), 12), zone);
        // 22 zero bytes are the shortest SOA data: two root names of one byte and five numbers of
        // four. The name server's record is counted as authority and its address as additional.
        network.send(soa.answer({join(resource(kAsked, 6, Bytes(22)), resource(kAsked, 2, server),
                                      resource(server, 1, bytes_of(kSecond))),
                                 1, 0x8180, 1, 1}));

        const Query update{network.take().at(0)};
        EXPECT_EQ(update.server(), kSecond);
        // 0x2800 is the opcode for an update. The four counts are then zones, conditions, changes
        // and additional records, so there is one zone and one change: the address for a.test with
        // a TTL of 90.
        EXPECT_EQ(part(update.message(), 2),
                  join(Bytes{0x28, 0, 0, 1, 0, 0, 0, 1, 0, 0}, zone,
                       resource(labels({"a", "test"}), 1, {10, 0, 2, 15}, 90)));
        // `answer` copies all that follows the header, here the zone and the new record. The
        // authority count of 1 accounts for that record, as it did in the request.
        network.send(update.answer({{}, 0, 0xA800, 1}));
    });
}

// An input is the four numbers of a `Reply`, and then its records.
TEST(Dns, MutatedResponsesGiveASoundRecordOrNone) {
    const auto sample = [](unsigned answers, unsigned others, const Bytes& records) {
        const Bytes all = join(be16(answers), be16(0x8180), be16(others), be16(others), records);
        return std::string(all.begin(), all.end());
    };
    // Offset 14 is behind the 1 and 'a' of "a.test" in the question, so the pointer continues with
    // "test" and the name is ns.test.
    const Bytes real = labels({"real", "test"}), server = {2, 'n', 's', 0xC0, 14};
    const std::vector<std::string> samples = {
        sample(3, 0, join(resource(kAsked, 5, real), resource(real, 1, {1, 2, 3, 4}), address(2))),
        sample(1, 1,
               join(resource(kAsked, 28, pattern(16)), resource(kAsked, 2, server),
                    resource(server, 1, {10, 0, 2, 9}))),
        sample(2, 0, join(resource(kAsked, 12, server), resource(kAsked, 16, {1, 'a', 2, 'b', 0}))),
        sample(8, 0,
               join(address(1), address(2), address(3), address(4), address(5), address(6),
                    resource(kAsked, 16, Bytes(256, 255)), resource(kAsked, 16, Bytes(256, 255)))),
    };
    with_server([&](Tap& network) {
        const auto parse = [&](std::string_view input) {
            const Bytes bytes = part(join(input), 0, 1400);
            ByteReader in(bytes);
            // The calls of `be16` run from left to right, as braces guarantee, and so read the
            // answers, flags, authorities and additionals in the order in which `sample` wrote
            // them. The records start behind those 8 bytes.
            answer_all(network, {part(bytes, 8), in.be16(), in.be16(), in.be16(), in.be16()});
            dns_record record{};
            in46_reshost("a.test", dns::kAaaa, &record, 0);
            // Whatever the reply holds, counts and sizes must stay within their arrays, and the
            // canonical name must end inside its own.
            EXPECT_LE(std::max(record.count4, record.count6), dns::kMostAddresses);
            EXPECT_LT(std::string_view(record.canonical).size(), sizeof record.canonical);
            dxi_hostent entry;
            dns_gethostbyname("a.test", &entry);
            dns::Texts texts{};
            dns_gettxt("a.test", &texts);
            EXPECT_LE(texts.size, sizeof texts.bytes);
            // All inputs use the same name, so an answer left in the cache would keep the next one
            // from being parsed.
            dns_flush();
        };
        testing_mutate::run(samples, parse, 500);
    });
}

}  // namespace
