/*
 * Runs whole agents against files in flash and checks what is kept of a change, a bootstrap, a
 * power cut or a full disk. Within one `run` the files outlive an `Agent`, so building another one
 * stands for a restart, and what that one answers shows what was really stored. A test first puts
 * the factory's files in place, then sends requests as a server and compares both the answers and
 * the text of the files. `agent.port` decides which server a request comes from. A bootstrap goes
 * through `begin_bootstrap`, then the writes of `give_server` or `give_servers`, then
 * `finish_bootstrap` or another ending.
 */
#include <algorithm>
#include <bit>
#include <map>

#include "m2m/lwm2m/core/testing_objects.h"
#include "m2m/lwm2m/testing/testing_cuts.h"
#include "platform/flash/files.h"
#include "platform/flash/testing_changes.h"

namespace {

using namespace lwm2m;
using namespace testing_lwm2m;
using namespace std::string_literals;

// The port in the URI that `put_bootstrap_account` writes. Requests count as the bootstrap
// server's while `agent.port` has this value.
constexpr int kBootstrapPort = 5693;
// Sixteen bytes that begin with a zero. Without the `s` suffix the string would end at that zero
// and the key would be empty. In a file it reads 000102 and so on up to FEFF.
const std::string kKey = "\x00\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\xFE\xFF"s;
const Options kWithObjects{.define = define_objects};

// Resource 1 set to 1 makes this the bootstrap server's account, and security mode 3 does without
// credentials, so no key is needed to reach it. Another `name` puts a second such account beside
// the first.
void put_bootstrap_account(AgentId id, const char* name = "0_0") {
    put_default(id, name, "0_0=coap://10.0.2.2:5693\r\n1_0=1\r\n2_0=3\r\n");
}

// What the bootstrap's own steps would do.
void begin_bootstrap(Agent& agent) {
    // The port alone is not enough: until the status is pending, the bootstrap server's deletes
    // and writes are answered with 400.
    Lwm2mCore_setBootstrapRequired(agent.core(), true);
    Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapPending);
    agent.port = kBootstrapPort;
}
// The two turns are both needed. The first saves what the server gave, the second loads it and
// starts the registrations. After that the port goes back, so that later requests come from the
// management server.
void finish_bootstrap(Agent& agent) {
    Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapped);
    Lwm2mCore_SetPostBootstrapMark(agent.core());
    agent.pass();
    agent.pass();
    agent.port = kServerPort;
}

// A Security instance in TLV for a management server with a pre-shared key: mode 0, identity
// "device", the key in resource 5. Resource 8 is given as well, although it is expected neither in
// the saved file nor in a trace.
std::string account(int short_server_id, const std::string& key = kKey) {
    return tlv_resource(0, "coap://10.0.2.2:5683") + tlv_resource(1, 0) + tlv_resource(2, 0) +
           tlv_resource(3, "device") + tlv_resource(5, key) + tlv_resource(8, "SMS keys") +
           tlv_resource(10, short_server_id);
}

// Deletes everything first, which leaves the bootstrap server's own account in place, then writes
// the account and the Server instance under the same instance number. It needs a bootstrap that
// has begun, or the first request already fails. The lifetime of 300 tells this Server instance
// from the factory's, which has 200.
void give_server(const Agent& agent, int instance, int short_server_id,
                 const std::string& key = kKey) {
    EXPECT_EQ("202", agent.remove("/"));
    EXPECT_EQ("204",
              agent.write("/0", tlv_instance(instance, account(short_server_id, key)), kTlv));
    EXPECT_EQ("204", agent.write("/1/" + std::to_string(instance),
                                 tlv_resource(0, short_server_id) + tlv_resource(1, 300), kTlv));
}

// "identity:key", as DTLS gets them.
std::string credentials(const Agent& agent, int short_server_id) {
    // Room for 64 characters and the closing zero. The key has no closing zero and may contain
    // zeros, so its length comes back separately.
    char identity[65];
    std::uint8_t key[64];
    int length = 0;
    // The empty string stands for every failure: an account that is gone, a key that does not
    // decipher, a store that does not give it. Tests compare with "" for that.
    if (Lwm2m_GetAllPSKInfo(agent.core(), short_server_id, identity, key, &length) != 0) return "";
    return identity + ":"s + std::string(key, key + length);
}

// Follows values of several types from a server's request into the text of the file and back into
// a second agent. The first agent lives in a block of its own, so it is gone before the next one
// loads.
TEST(Persistence, AChangeGoesToItsFileAndComesBack) {
    run([] {
        provision(kAgentAtt);
        {
            const Agent agent(kWithObjects);
            EXPECT_EQ("204", agent.write("/1/1/1", "600"));
            // The first change has made CUR/ from the factory's tree. The file there has the new
            // lifetime, while the one in DEF/ must still say 200.
            EXPECT_EQ("0_0=101\r\n1_0=600\r\n7_0=U\r\n", agent.file("CUR/1_1"));
            EXPECT_EQ("0_0=101\r\n1_0=200\r\n7_0=U\r\n", agent.file("DEF/1_1"));
            agent.post("/1/1", tlv_resource(3, -1));
            agent.post("/1/1", tlv_resource(2, 90000));
            // Only element 1 of resource 6 is given, and the file gets a line for each of its
            // three instances: 0, -5, 0. Resource 9 needs more than 32 bits. Resource 13 takes its
            // 77 but must not show up in the file.
            agent.post("/3/0", tlv_multiple(6, tlv_element(1, tlv_number(-5))) +
                                   tlv_resource(9, 5000000000) + tlv_resource(13, 77));
            agent.write("/3/0/12", "-1.25");
            EXPECT_EQ("6_0=0\r\n6_1=-5\r\n6_2=0\r\n9_0=5000000000\r\n10_0=0\r\n12_0=-1.250000\r\n",
                      agent.file("CUR/3_0"));
            // Takes instance 0, so that the next one becomes 9000/1 and the delete below leaves a
            // gap in the numbers.
            agent.post("/9000", tlv_resource(kName, "gone"));
            // Text with line breaks would otherwise add lines of its own to the file, such as a
            // resource 6 that nobody has set. It is therefore written in hex: "a\r\nb\n3=c"
            // becomes 61 0D 0A 62 0A 33 3D 63. The link is stored as two numbers, 3:1.
            agent.post("/9000", tlv_resource(kName, "a\r\nb\n3=c") + tlv_resource(kFlag, 1) +
                                    tlv_resource(kNote, "x\r\n6_0=forged") +
                                    tlv_resource(kBlob, "up\0to"s) +
                                    tlv_resource(kLink, "\0\3\0\1"s));
            EXPECT_EQ(
                "0_0=hex:610D0A620A333D63\r\n1_0=0\r\n2_0=hex:780D0A365F303D666F72676564\r\n"
                "4_0=hex:757000746F\r\n5_0=1\r\n7_0=3:1\r\n",
                agent.file("CUR/9000_1"));
            agent.remove("/9000/0");
            // The deleted 9000/0 has left the list together with its access record. 2_2 is the
            // record that came with 9000/1, and its owner is server 101, as the restart confirms.
            EXPECT_EQ("0_1\r\n1_1\r\n3_0\r\n2_2\r\n9000_1\r\n", agent.file("CUR/object_list"));
            // Adds by hand the line that the agent does not write itself. The next start has to
            // pass over it, so resource 13 reads 0 and not 77.
            put("lwm2m/ATT/CUR/3_0", agent.file("CUR/3_0") + "13_0=77\r\n");
        }
        const Agent agent(kWithObjects);
        // Resource 6 was never set and must stay absent in spite of the "6_0=forged" inside
        // resource 2. Instance 0 must not return after its delete.
        const std::pair<const char*, const char*> kValues[] = {
            {"/1/1/1", "205 600"},
            {"/1/1/2", "205 90000"},
            {"/3/0/9", "205 5000000000"},
            {"/3/0/12", "205 -1.250000"},
            {"/3/0/13", "205 0"},
            {"/9000/1/0", "205 a\r\nb\n3=c"},
            {"/9000/1/2", "205 x\r\n6_0=forged"},
            {"/9000/1/5", "205 1"},
            {"/9000/1/6", "404"},
            {"/9000/1/7", "205 3:1"},
            {"/9000/0", "404"},
            {"/2/2/3", "205 101"},
        };
        for (const auto& [path, value] : kValues) EXPECT_EQ(value, agent.get(path)) << path;
        // Asked for as an octet stream, so that the five bytes come back as they are, with the
        // zero in the middle.
        EXPECT_EQ("205 up\0to"s, agent.get("/9000/1/4", kOctetStream));
        EXPECT_EQ(-5, g_device.sources[1]);
    });
}

// Six decimals are enough for the first two numbers, but 4.7e-9 would turn into 0.000000. That one
// is written with 17 significant digits and an exponent, which is enough to restore any double
// exactly.
TEST(Persistence, AFloatComesBackToTheLastDigit) {
    run([] {
        provision(kAgentAtt);
        const auto cases = {std::pair(123456789.25, "123456789.250000"),
                            std::pair(-273.15, "-273.150000"),
                            std::pair(4.7e-9, "4.6999999999999999e-09")};
        for (const auto& [number, text] : cases) {
            // A float travels in TLV as the eight bytes of its IEEE form, so the bits of the
            // double are passed on as an integer and its value is not converted.
            const std::string value =
                tlv_resource(12, tlv_number(std::bit_cast<std::int64_t>(number)));
            // The temporary agent is gone at the end of the statement. The next two are thus
            // restarts: one shows the text in the file, the other what the device object gets from
            // it.
            Agent(kWithObjects).write("/3/0/12", value, kTlv);
            EXPECT_TRUE(Agent(kWithObjects).file("CUR/3_0").ends_with("12_0="s + text + "\r\n"));
            const Agent agent(kWithObjects);
            EXPECT_EQ(number, g_device.temperature);
        }
    });
}

// Tells three outcomes apart. A value that does not fit its resource is skipped and the next line
// still counts; a line that cannot be understood as "id_instance=value" ends the file, with the
// values before it kept; and a line without such a start may continue the text above it.
TEST(Persistence, ABadLineEndsOrSkipsAndTheRestIsLoaded) {
    run([] {
        provision(kAgentAtt);
        // With "0_0=" in front this makes a line of 3000 characters, which still loads whole.
        const std::string longest(2996, 'x');
        // Each case gives the file of 9000/0 and the expected answers for resources 0 and 1. A
        // bare line feed, an empty line and a missing last line break do no harm. "two" without a
        // number continues "one". Past 3000 characters the loading ends, so neither 1_0=3 nor
        // 1_0=4 replaces the 2. A long continuation is cut, so that the text has 512 characters:
        // "a", the line feed and 510 more. Ids 70000 and 65535 end the file, while the unknown
        // resource 99 is merely skipped, as are 12x and a number too large.
        const struct {
            std::string file, name, count;
        } kCases[] = {
            {"0_0=one\n\n1_0=-7", "205 one", "205 -7"},
            {"0_0=one\r\ntwo\r\n\r\n1_0=2\r\n", "205 one\r\ntwo", "205 2"},
            {"0_0=" + longest + "\n1_0=2\n", "205 " + longest, "205 2"},
            {"1_0=2\n0_0=" + longest + "1_0=3\n1_0=4\n", "205", "205 2"},
            {"0_0=a\n" + longest + "\n1_0=2\n", "205 a\n" + longest.substr(0, 510), "205 2"},
            {"0_0=a\n70000_0=b\n1_0=2\n", "205 a", "205 0"},
            {"0_0=a\n3_65535=1\n1_0=2\n", "205 a", "205 0"},
            {"99_0=a\n0_1=b\n1_0=2\n", "205", "205 2"},
            {"1_0=99999999999999999999\n0_0=a\n", "205 a", "205 0"},
            {"1_0=12x\n0_0=a\n", "205 a", "205 0"},
            {"nonsense\n1_0=2\n", "205", "205 0"},
            {"", "205", "205 0"},
        };
        for (const auto& [file, name, count] : kCases) {
            put_default(kAgentAtt, "9000_0", file);
            // A second instance with a plain file. Its level of 4 must arrive in each case,
            // whatever the file of 9000/0 does to its own loading.
            put_default(kAgentAtt, "3_0", "9_0=4\n");
            const Agent agent(kWithObjects);
            EXPECT_EQ(name, agent.get("/9000/0/0")) << file.substr(0, 30);
            EXPECT_EQ(count, agent.get("/9000/0/1")) << file.substr(0, 30);
            EXPECT_EQ(4, g_device.level);
        }
        // The same for the list: 70000 is no instance number, so the reading ends there. The 3_0
        // behind it is not loaded, and its level stays 0 although its file says 4.
        put("lwm2m/ATT/DEF/object_list", "0_1\n7_7\n1_1\n3_70000\n3_0\n");
        const Agent agent(kWithObjects);
        EXPECT_EQ("205 0", agent.get("/3/0/9"));
        agent.post("/9000", tlv_resource(kName, "a"));
        // New instances go in front of the line that ended the reading; behind it they would never
        // be loaded. That line and what follows stay as they were, even with their bare line
        // feeds, and 7_7 keeps its place although no such object is defined.
        EXPECT_EQ("0_1\r\n7_7\r\n1_1\r\n2_1\r\n9000_0\r\n3_70000\n3_0\n",
                  agent.file("CUR/object_list"));
    });
}

// Two bootstraps in one run of the agent, then a restart. The second must replace the first
// completely, in memory and in the files.
TEST(Persistence, ABootstrapIsSavedAtItsFinishEveryTime) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        put_default(kAgentAtt, "9000_0", "1_0=5\r\n");
        {
            Agent agent(kWithObjects);
            ASSERT_TRUE(TarnStaticClient_isBootstrapRequired(agent.client));
            agent.port = kBootstrapPort;
            // The right port, but no bootstrap is under way yet, so neither a delete nor an
            // account is taken.
            EXPECT_EQ("400", agent.remove("/"));
            EXPECT_EQ("400", agent.write("/0/1", account(7), kTlv));
            begin_bootstrap(agent);
            give_server(agent, 1, 7);
            // Twelve access records, of which the last is read again after the finish, to show
            // that a longer run of instances is kept too.
            for (int id = 0; id < 12; ++id) {
                agent.write("/2/" + std::to_string(id), tlv_resource(0, 100 + id), kTlv);
            }
            // Deleting an instance that does not exist counts as done, whereas the Device object
            // may not be deleted even by the bootstrap server.
            EXPECT_EQ("202", agent.remove("/1/9"));
            EXPECT_EQ("400", agent.remove("/3/0"));
            // 0/0 has outlived the delete of everything. It is listed without a short server id,
            // unlike the account just given.
            EXPECT_EQ("205 lwm2m=\"1.0\",</0/0>,</0/1>;ssid=7", agent.discover("/0"));
            EXPECT_TRUE(agent.discover("/").starts_with(
                "205 lwm2m=\"1.0\",</0/0>,</0/1>;ssid=7,</1/1>;ssid=7,</2/0>,"));
            // Up to the finish nothing of the new accounts lies in a tree, so a restart here would
            // find the state from before the bootstrap.
            EXPECT_EQ("(none)", agent.file("BST/0_1"));
            finish_bootstrap(agent);

            EXPECT_EQ(
                "0_0=coap://10.0.2.2:5683\r\n1_0=0\r\n2_0=0\r\n3_0=device\r\n"
                "5_0=000102030405060708090A0B0C0DFEFF\r\n10_0=7\r\n",
                agent.file("BST/0_1"));
            EXPECT_EQ(Lwm2mRegistrationState::kRegister, Lwm2mServer_Find(agent.core(), 7)->state);
            EXPECT_EQ("device:" + kKey, credentials(agent, 7));
            EXPECT_EQ("205 111", agent.get("/2/11/0"));
            // The delete of everything had cleared this instance, and the server has given none in
            // its place, so the factory's value of 5 is back.
            EXPECT_EQ("205 5", agent.get("/9000/0/1"));
            // The finish makes BST/ only. The first change after it makes CUR/, with a copy of the
            // account, and from then on CUR/ is in use.
            EXPECT_EQ("(none)", agent.file("CUR/object_list"));
            EXPECT_EQ("204", agent.write("/1/1/1", "600"));
            EXPECT_EQ(agent.file("BST/0_1"), agent.file("CUR/0_1"));

            begin_bootstrap(agent);
            agent.port = kServerPort;
            // While a bootstrap is under way the management server is turned away, even with a
            // write that was accepted a moment ago.
            EXPECT_EQ("405", agent.write("/1/1/1", "700"));
            agent.port = kBootstrapPort;
            give_server(agent, 3, 8);
            finish_bootstrap(agent);
        }
        // BST/ now comes from the second bootstrap, so the CUR/ of the first must no longer be in
        // use: server 8 is there, and server 7 has lost its credentials and its Server instance.
        const Agent agent(kWithObjects);
        EXPECT_FALSE(TarnStaticClient_isBootstrapRequired(agent.client));
        EXPECT_EQ("device:" + kKey, credentials(agent, 8));
        EXPECT_EQ("", credentials(agent, 7));
        char uri[kUriSize] = "";
        Lwm2m_GetServerURI(agent.core(), 0, uri, sizeof uri);
        EXPECT_STREQ("coap://10.0.2.2:5693", uri) << "it could not bootstrap again";
        EXPECT_EQ("205 300", agent.get("/1/3/1"));
        EXPECT_EQ("404", agent.get("/1/1"));
    });
}

// Asking for one object must leave the others in the list alone: 2_5 is listed first and has a
// file, yet it stays unknown.
TEST(Persistence, AnObjectOfTheBootstrapsTreeIsLoadedAlone) {
    run([] {
        provision(kAgentAtt);
        const Agent agent(kWithObjects);
        const std::string directory = directory_of(kAgentAtt);
        // BST/ has no list at this point, which is the one case that answers false.
        EXPECT_FALSE(Lwm2mCore_LoadBootstrapObjects(agent.core(), directory.c_str(), 9000));
        put(directory + "BST/object_list", "2_5\r\n9000_0\r\n");
        put(directory + "BST/2_5", "3_0=7\r\n");
        put(directory + "BST/9000_0", "1_0=7\r\n");
        EXPECT_TRUE(Lwm2mCore_LoadBootstrapObjects(agent.core(), directory.c_str(), 9000));
        EXPECT_EQ("205 7", agent.get("/9000/0/1"));
        EXPECT_EQ("404", agent.get("/2/5/3"));
    });
}

// By its finish, a time-out, or a host that disables the agent. The accounts serve in each case.
class BootstrapEnd : public testing::TestWithParam<BootstrapStatus> {
  protected:
    // Only the finish sets the mark and makes the two turns that save and load. The other two
    // endings set just the status, so there the accounts have to serve as they are in memory.
    static void end_bootstrap(Agent& agent) {
        if (GetParam() == kBootstrapped) return finish_bootstrap(agent);
        Lwm2mCore_SetBootstrapStatus(agent.core(), GetParam());
        agent.count_as_registered();
        agent.port = kServerPort;
    }
};
INSTANTIATE_TEST_SUITE_P(Persistence, BootstrapEnd,
                         testing::Values(kBootstrapped, kBootstrapFailed, kStopped));

// The host makes 9000/2 at the start, and no tree has it. After a bootstrap that clears it, only
// the host's init function can make it again.
TEST_P(BootstrapEnd, BringsAnObjectBackThatItHasCleared) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        Agent agent({.define = [](TarnStaticClient* client) {
            define_objects(client);
            // Without a capture, so that it can serve as a plain function pointer. It is used
            // twice: registered for object 9000 as the way to restore an instance, and called
            // directly for the first one.
            const InitFn make = [](TarnStaticClient* owner, int object, int instance) {
                TarnStaticClient_AddInstance(owner, object, instance);
            };
            addInitFn(nullptr, make, 9000);
            make(client, 9000, 2);
        }});
        begin_bootstrap(agent);
        give_server(agent, 1, 7);
        EXPECT_EQ("404", agent.get("/9000/2/1"));
        end_bootstrap(agent);
        EXPECT_EQ("205 0", agent.get("/9000/2/1"));
        // What the host makes itself is not written into the bootstrap's tree.
        EXPECT_EQ("(none)", agent.file("BST/9000_2"));

        // Now a management server deletes the instance outside a bootstrap. The next bootstrap may
        // bring back only what it has cleared itself, so this one stays away.
        EXPECT_EQ("202", agent.remove("/9000/2"));
        begin_bootstrap(agent);
        give_server(agent, 1, 7);
        finish_bootstrap(agent);
        EXPECT_EQ("404", agent.get("/9000/2/1")) << "the server has deleted it";
    });
}

TEST_P(BootstrapEnd, BringsTheFactorysRightsBackWhereItHasGivenNone) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        put_default(kAgentAtt, "2_4", "0_0=3\r\n1_0=0\r\n3_0=7\r\n");
        Agent agent;
        begin_bootstrap(agent);
        // Changes record 4 in memory once the bootstrap has begun. The delete in `give_server`
        // then clears it, and the end must still find owner 7.
        Lwm2mACL_WriteInstance(agent.core(), 4, 3, 0, 1, 7, 7);
        give_server(agent, 1, 7);
        end_bootstrap(agent);
        EXPECT_EQ("205 7", agent.get("/2/4/3"));
    });
}

TEST_P(BootstrapEnd, BringsTheFactorysRightsBackWithoutRoomForItsTree) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        put_default(kAgentAtt, "2_4", "0_0=3\r\n1_0=0\r\n3_0=7\r\n");
        put(directory_of(kAgentAtt) + "BST.tmp", "");  // fails the tree as a full flash does
        Agent agent;
        begin_bootstrap(agent);
        give_server(agent, 1, 7);
        end_bootstrap(agent);
        // Proves that the tree really failed. The rights must then come from the factory's files
        // and not from a copy in BST/.
        EXPECT_EQ("(none)", agent.file("BST/object_list"));
        EXPECT_EQ("205 7", agent.get("/2/4/3"));
    });
}

// An access record for instance 0 of `object`, without entries for other servers. Its owner then
// has the rights, and no other server has them.
std::string rights(int object, int owner) {
    return tlv_resource(0, object) + tlv_resource(1, 0) + tlv_resource(3, owner);
}

// Deletes nothing first, unlike `give_server`, so that a test can see what happens to records
// which the bootstrap leaves untouched. Account, Server instance and short server id share one
// number.
void give_servers(const Agent& agent) {
    for (const int id : {7, 8}) {
        EXPECT_EQ("204", agent.write("/0", tlv_instance(id, account(id)), kTlv));
        EXPECT_EQ("204", agent.write("/1", tlv_instance(id, tlv_resource(0, id)), kTlv));
    }
}

bool may_write(const Agent& agent, int server, int object) {
    return Lwm2mACL_CheckAccess(agent.core(), server, kMayWrite, object, 0) == kOk;
}

// It deletes none, and gives one in two messages. All may write what the factory and the host had
// records for. The bootstrap before, which has failed, had other numbers.
TEST(Persistence, RightsThatABootstrapGivesAreTheOnlyOnesForTheirInstance) {
    // Three bootstraps follow the first, empty one: one that fails, one that finishes and one that
    // fails again. Rights of an earlier source must neither add to those given for the same
    // instance nor get lost where none were given.
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        // Entry 0 with the value 7, which is read, write and execute, applies to servers without
        // an entry of their own. If this record for 3/0 outlived the new one, server 8 could still
        // write.
        put_default(kAgentAtt, "2_4", "0_0=3\r\n1_0=0\r\n2_0=7\r\n3_0=65535\r\n");
        put_default(kAgentAtt, "2_5", "0_0=4\r\n1_0=0\r\n2_0=7\r\n3_0=65535\r\n");
        Agent agent;
        begin_bootstrap(agent);
        finish_bootstrap(agent);
        Lwm2mACL_WriteInstance(agent.core(), 1, 9000, 0, kInstanceRights, kAnyServer, kNoId);
        begin_bootstrap(agent);
        // Takes the number 5 that the factory uses for 4/0. Once this bootstrap has failed, the
        // factory's record has to be there again for the check on object 4 below.
        EXPECT_EQ("204", agent.write("/2/5", rights(9001, 7), kTlv));
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);

        begin_bootstrap(agent);
        give_servers(agent);
        EXPECT_EQ("204", agent.write("/2/2", rights(9001, 7), kTlv));
        EXPECT_EQ("204", agent.write("/2/1", rights(3, 7), kTlv));
        // A second message for the same record gives server 8 the value 1, which is read alone. It
        // must add to what the first message gave and not start the record anew.
        EXPECT_EQ("204", agent.write("/2/1", tlv_multiple(2, tlv_element(8, "\1")), kTlv));
        finish_bootstrap(agent);
        EXPECT_TRUE(may_write(agent, 7, 3));
        EXPECT_FALSE(may_write(agent, 8, 3));
        EXPECT_TRUE(may_write(agent, 8, 4)) << "it has given none for that";

        // Clears all, hands 3/0 to server 8, and fails before it gives an account. The servers
        // from before return, and their rights must return with them: 7 may write, 8 may not.
        begin_bootstrap(agent);
        EXPECT_EQ("202", agent.remove("/"));
        EXPECT_EQ("204", agent.write("/2/1", rights(3, 8), kTlv));
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);
        TarnStaticClient_Register(agent.client);
        EXPECT_TRUE(may_write(agent, 7, 3)) << "the old accounts are back";
        EXPECT_FALSE(may_write(agent, 8, 3));
    });
}

// As one does that deletes each object before it writes it. By number, 2 comes before those of
// applications; by name, also before the accounts.
TEST(Persistence, ABootstrapMayGiveRightsBeforeWhatTheyAreFor) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        Agent agent(kWithObjects);
        // The second round meets the records of the first, with the same numbers, so the result
        // must not depend on starting without any.
        for (int bootstrap = 0; bootstrap < 2; ++bootstrap) {
            begin_bootstrap(agent);
            EXPECT_EQ("202", agent.remove("/2"));
            const std::string own = tlv_resource(0, 1) + tlv_resource(1, 7) + tlv_resource(3, 7);
            EXPECT_EQ("204", agent.write("/2/0", own, kTlv));
            EXPECT_EQ("204", agent.write("/2/1", rights(3, 7), kTlv));
            EXPECT_EQ("204", agent.write("/2/2", rights(9000, 7), kTlv));
            // These deletes come after the rights for the same instances. Normally a record goes
            // with its instance, but one given in this bootstrap has to stay for the instance that
            // is yet to be written.
            for (const char* object : {"/0", "/1", "/9000"}) {
                EXPECT_EQ("202", agent.remove(object));
            }
            give_servers(agent);
            EXPECT_EQ("204", agent.write("/9000/0", tlv_resource(kCount, 5), kTlv));
            finish_bootstrap(agent);
            EXPECT_EQ(kOk, Lwm2mACL_CheckAccess(agent.core(), 7, kMayWrite, 1, 7));
            EXPECT_TRUE(may_write(agent, 7, 9000));
        }
    });
}

// A full flash has taken no tree.
TEST(Persistence, ABootstrapLeavesTheRightsThatOnlyMemoryHas) {
    // BST/ cannot be made in either bootstrap, so record 4 exists in memory alone. The second one
    // gives rights for 4/0 only and may not drop those for 3/0, which no file could bring back.
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        put(directory_of(kAgentAtt) + "BST.tmp", "");
        Agent agent;
        begin_bootstrap(agent);
        give_servers(agent);
        EXPECT_EQ("204", agent.write("/2/4", rights(3, 7), kTlv));
        finish_bootstrap(agent);
        begin_bootstrap(agent);
        EXPECT_EQ("204", agent.write("/2/6", rights(4, 8), kTlv));
        finish_bootstrap(agent);
        EXPECT_TRUE(may_write(agent, 7, 3));
    });
}

TEST_P(BootstrapEnd, LeavesTheAccountsThatItHasGivenTheirRights) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        Agent agent;
        begin_bootstrap(agent);
        give_servers(agent);
        EXPECT_EQ("204", agent.write("/2/1", rights(3, 7), kTlv));
        end_bootstrap(agent);
        EXPECT_TRUE(may_write(agent, 7, 3));
    });
}

// It clears fewer of them than the one before, which has not finished.
TEST(Persistence, ABootstrapThatGivesNoRightsBringsThoseBackThatItHasCleared) {
    // The second bootstrap clears everything and fails, the third clears only object 1. What was
    // noted as cleared must fit the third one, or record 5 would be missed at its end.
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        put_default(kAgentAtt, "2_4", "0_0=3\r\n1_0=0\r\n3_0=7\r\n");
        put_default(kAgentAtt, "2_5", "0_0=1\r\n1_0=1\r\n3_0=7\r\n");
        Agent agent;
        begin_bootstrap(agent);
        give_server(agent, 1, 7);
        finish_bootstrap(agent);
        begin_bootstrap(agent);
        give_server(agent, 1, 7);
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);

        begin_bootstrap(agent);
        // Record 5 is about 1/1, so it goes with the Server instance.
        EXPECT_EQ("202", agent.remove("/1"));
        EXPECT_EQ("404", agent.get("/2/5/3"));
        finish_bootstrap(agent);
        EXPECT_EQ("205 7", agent.get("/2/5/3"));
    });
}

// The one before has given them, and their owner has shut server 7 out since.
TEST_P(BootstrapEnd, LeavesTheRightsAsTheyWereWhereItHasGivenNone) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        Agent agent;
        begin_bootstrap(agent);
        give_servers(agent);
        // Gives server 7 the value 3, read and write. Further down it is replaced by 1, read
        // alone, and that later value is the one that must survive the next bootstrap.
        const std::string entry = tlv_multiple(2, tlv_element(7, "\3"));
        EXPECT_EQ("204", agent.write("/2/4", rights(3, 8) + entry, kTlv));
        finish_bootstrap(agent);
        agent.count_as_registered();
        EXPECT_TRUE(may_write(agent, 7, 3));
        EXPECT_EQ("204", agent.write("/2/4/2", tlv_multiple(2, tlv_element(7, "\1")), kTlv));

        begin_bootstrap(agent);
        EXPECT_EQ("202", agent.remove("/"));
        give_servers(agent);
        end_bootstrap(agent);
        EXPECT_TRUE(may_write(agent, 8, 3));
        EXPECT_FALSE(may_write(agent, 7, 3));
    });
}

// Record 1 comes from a server's create, not from a factory or a bootstrap. It has to keep its
// owner through each ending, even when the new accounts no longer include server 7.
TEST_P(BootstrapEnd, LeavesAServerTheInstancesThatItHasMade) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        Agent agent(kWithObjects);
        begin_bootstrap(agent);
        give_server(agent, 1, 7);
        finish_bootstrap(agent);
        agent.count_as_registered();
        EXPECT_EQ("201 /9000/0", agent.post("/9000", tlv_resource(kName, "a")));
        EXPECT_EQ("205 7", agent.get("/2/1/3"));

        begin_bootstrap(agent);
        give_server(agent, 1, 7);
        end_bootstrap(agent);
        EXPECT_EQ("205 7", agent.get("/2/1/3"));

        begin_bootstrap(agent);
        give_server(agent, 1, 8);
        finish_bootstrap(agent);
        EXPECT_EQ("205 7", agent.get("/2/1/3")) << "no host's, which nobody could delete";
    });
}

// The factory's files give server 101 an account and a Server instance. A bootstrap that names
// only server 102 clears both for as long as it runs, and each of the endings must put them back.
TEST_P(BootstrapEnd, LeavesTheOperatorsDiagnosticsServer) {
    run([] {
        put_settings(kAgentVzw);
        put_bootstrap_account(kAgentVzw);
        put_default(kAgentVzw, "0_2", "10_0=101\r\n");
        put_default(kAgentVzw, "1_2", "0_0=101\r\n");
        Agent agent({.id = kAgentVzw});
        begin_bootstrap(agent);
        give_server(agent, 1, 102);
        finish_bootstrap(agent);
        begin_bootstrap(agent);
        give_server(agent, 1, 102);
        EXPECT_EQ(nullptr, Lwm2mSecurity_FindAccount(agent.core(), 101));
        end_bootstrap(agent);
        EXPECT_NE(nullptr, Lwm2mSecurity_FindAccount(agent.core(), 101));
        EXPECT_NE(nullptr, Lwm2mServer_Find(agent.core(), 101));
    });
}

TEST(Persistence, OneCustomizationEnciphersCredentialsAndNoTraceShowsThem) {
    run([] {
        put_settings(kAgentBrn);
        put_bootstrap_account(kAgentBrn);
        // Static, because the callback below has no capture and can reach nothing local.
        static std::string line;
        // Keeps the text only if the flag is set during the call. Together with the later check
        // that the flag is off again, this shows that it is raised just for the report.
        register_servers({.brant_lwm2m_utils_urc_srv = [](const char* text, int) {
            return line = brant_lwm2m_urc_get_forced() ? text : "", 0;
        }});
        const Options brn{.id = kAgentBrn};
        std::string file;
        {
            Agent agent(brn);
            begin_bootstrap(agent);
            // The key has 15 bytes, one less than `kKey`, and this agent refuses the account for
            // it.
            EXPECT_EQ("400", agent.write("/0/1", account(7, "fifteen bytes.."), kTlv));
            give_server(agent, 1, 7);
            finish_bootstrap(agent);
            EXPECT_EQ("BOOTSTRAPPED", line);
            EXPECT_FALSE(brant_lwm2m_urc_get_forced());
            // In this file resources 3 and 5 are enciphered and the others stay readable. For the
            // same input the text is the same each time, which is why it can be compared as a
            // whole.
            file = agent.file("BST/0_1");
        }
        // From another implementation of AES-GCM.
        EXPECT_EQ(
            "0_0=coap://10.0.2.2:5683\r\n1_0=0\r\n2_0=0\r\n"
            "3_0=4BF2E5B7B21423DCA8542C442CCF8723B2A76150F7ADF5E4C6629EE5EF31347E\r\n"
            "5_0=2F9691DDD57425DBA05D264F20C279DC0332D21870210E91EB9302AABFFE0126\r\n10_0=7\r\n",
            file);
        // Begins before the agent loads its accounts, so that reading, deciphering and handing out
        // the key are all covered. "0A0B0C" is a piece of the key as hex would show it.
        testing_agent::Trace trace;
        EXPECT_EQ("device:" + kKey, credentials(Agent(brn), 7));
        for (const char* secret : {"device", "0A0B0C", "0123456789abcdef", "SMS keys"}) {
            EXPECT_EQ(trace.text.npos, trace.text.find(secret)) << secret;
        }

        // Changes the first digit of the enciphered key from 2 to 3. That is still valid hex, so
        // the line decodes, and it is the authentication tag that has to reject it.
        file[file.find("5_0=") + 4] ^= 1;
        put("lwm2m/BRN/BST/0_1", file);
        EXPECT_EQ("", credentials(Agent(brn), 7));
        EXPECT_TRUE(trace.had("ERROR! decrypt_and_tag"));
    });
}

// With a store registered, the file has "key:" and a name where the key would be. The test covers
// what happens when the store cannot be read for a while, when the name is not the agent's own,
// and when the key is lost.
TEST(Persistence, WithAKeyStoreTheFilesOnlyNameTheKeys) {
    run([] {
        static std::map<std::string, std::string> stored;
        // Switches only `.load`. `.has` still answers yes, so a key that cannot be read just now
        // differs from one that is gone.
        static bool is_readable = true;
        register_keys({
            .store =
                [](const std::string& prefix, std::span<const std::uint8_t> key) {
                    // The size of the map makes the number: the first key under a prefix in an
                    // empty store ends in 0, the second in 1.
                    const std::string name = prefix + std::to_string(stored.size());
                    stored[name] = {key.begin(), key.end()};
                    return name;
                },
            .load = [](const std::string& name) { return is_readable ? stored[name] : ""; },
            .has = [](const std::string& name) { return stored.contains(name); },
            .keep_only =
                [](const std::string&, const std::vector<std::string>& names) {
                    // Drops what no account names any more.
                    std::erase_if(stored, [&](const auto& one) {
                        return std::ranges::count(names, one.first) == 0;
                    });
                },
        });
        for (const AgentId id : {kAgentAtt, kAgentBrn}) {
            put_settings(id);
            put_bootstrap_account(id);
            const std::string name = "lwm2m_"s + brant_lwm2m_agent_name(id) + "_";
            {
                Agent agent({.id = id});
                begin_bootstrap(agent);
                // Its key goes into the store and is then replaced by that of `give_server`. After
                // the finish a single key is left, so the unused one has been removed.
                EXPECT_EQ("204", agent.write("/0", tlv_instance(1, account(7, "short")), kTlv));
                give_server(agent, 1, 7);
                EXPECT_EQ("204", agent.write("/0/1/11", "5"));
                finish_bootstrap(agent);
                EXPECT_NE(std::string::npos, agent.file("BST/0_1").find("\r\n5_0=key:" + name));
                EXPECT_EQ(1u, stored.size());
                EXPECT_EQ("204", agent.write("/1/1/1", "600"));
            }
            // A start with an unreadable store may not throw the account away. The same agent gets
            // the key as soon as the store answers, without a restart, and the next start works as
            // well.
            for (const bool can_read : {true, false, true}) {
                is_readable = can_read;
                const Agent agent({.id = id});
                EXPECT_EQ(can_read ? "device:" + kKey : "", credentials(agent, 7));
                is_readable = true;
                EXPECT_EQ("device:" + kKey, credentials(agent, 7)) << "when the store gives it";
            }
            // The name lacks the agent's prefix. Although the store does have a key under it, the
            // account must not get it.
            put("lwm2m/"s + brant_lwm2m_agent_name(id) + "/CUR/0_1",
                "0_0=coap://10.0.2.2:5683\r\n3_0=x\r\n5_0=key:another\r\n10_0=7\r\n");
            stored["another"] = "secret";
            EXPECT_EQ("", credentials(Agent({.id = id}), 7)) << "not any key of the store";
            // Now `.has` answers no as well. The next start gives up CUR/ and begins with the
            // factory's files, where it can bootstrap again.
            stored.clear();
            EXPECT_EQ("(none)", Agent({.id = id}).file("CUR/0_1"))
                << "without its key it is of no use";
        }
    });
}

TEST(Persistence, TheOperatorsDiagnosticsAccountTakesItsKeysFromElsewhere) {
    run([] {
        put_settings(kAgentVzw);
        put_bootstrap_account(kAgentVzw);
        // Has an identity and a key of its own, which must give way to those saved by the next
        // call: "6b6579" is hex for "key", so the result is "imei:key".
        put_default(kAgentVzw, "0_2", "3_0=file\n5_0=00\n10_0=101\n");
        savePskForDiagSrvVzw("6b6579", "imei");
        const Options vzw{.id = kAgentVzw};
        {
            Agent agent(vzw);
            begin_bootstrap(agent);
            give_server(agent, 1, 102);
            finish_bootstrap(agent);
            EXPECT_EQ("imei:key", credentials(agent, 101));
            EXPECT_EQ(0, TarnStaticClient_updateVZWRegistrationField(agent.client, 1, 1));
            // The identifier 30000 is 7530 in hex. Its instance 0 holds the 1 that the call before
            // has written.
            EXPECT_EQ("205 \xA6\x75\x30\x41\x00\x01\x41\x01\x1E"s, agent.get("/1/1/30000", kTlv));
        }
        {
            Agent agent(vzw);
            EXPECT_TRUE(bootstrapDet[kAgentVzw].has_key);
            EXPECT_STREQ("000102030405060708090A0B0C0DFEFF", bootstrapDet[kAgentVzw].key);
            // Makes CUR/, so that the second bootstrap has to replace both trees.
            EXPECT_EQ("204", agent.write("/1/1/1", "600"));
            begin_bootstrap(agent);
            give_server(agent, 1, 102, "later");
            finish_bootstrap(agent);
        }
        // Removes the tree that held the latest key. The start after it must still report that
        // key, "later" in hex, and not the one from the first bootstrap.
        Lwm2mCore_RemoveBootstrapTree(Agent(vzw).core());
        const Agent agent(vzw);
        EXPECT_STREQ("6C61746572", bootstrapDet[kAgentVzw].key) << "after a failed bootstrap, too";
    });
}

// The change has copied the factory's account into CUR/, where it looks like any other. As its key
// came from no bootstrap, the details must report none.
TEST(Persistence, AFactoryAccountsKeyIsNoBootstrapServers) {
    run([] {
        provision(kAgentVzw);
        const Options vzw{.id = kAgentVzw};
        EXPECT_EQ("204", Agent(vzw).write("/1/1/1", "600"));
        const Agent agent(vzw);
        EXPECT_NE("(none)", agent.file("CUR/0_1"));
        EXPECT_FALSE(bootstrapDet[kAgentVzw].has_key);
    });
}

TEST(Persistence, AFolderWhoseFilesSomebodyHasDeletedIsNoTree) {
    run([] {
        provision(kAgentAtt);
        {
            const Agent agent;
            EXPECT_EQ("204", agent.write("/1/1/1", "600"));
            // The list goes last, and the folder itself stays. Without its list CUR/ must not
            // count as a tree, or the agent would start without accounts.
            for (const char* name : {"0_1", "1_1", "object_list"}) {
                const std::string file = directory_of(kAgentAtt) + "CUR/" + name;
                ASSERT_EQ(0, brant_lwm2m_utils_files_removeFileFromEfs(file.c_str())) << name;
            }
            // The running agent still has its objects in memory and goes on with them, although
            // the files below it are gone.
            EXPECT_EQ("204", agent.write("/1/1/1", "650"))
                << "the earlier server, until the restart";
        }
        {
            const Agent agent;
            // Back to the factory's 200: neither 600 nor 650 is left. The next write shows that a
            // new CUR/ can be made and is found at the following start.
            EXPECT_EQ("205 200", agent.get("/1/1/1"));
            EXPECT_EQ("204", agent.write("/1/1/1", "700"));
        }
        EXPECT_EQ("205 700", Agent().get("/1/1/1"));
    });
}

TEST(Persistence, AUrlRequestSendsTheNextStartToAnotherServer) {
    run([] {
        put_settings(kAgentAtt);
        // An object whose number 10 and resource 2 also occur in the status file. Its "other" must
        // not get there: the line for 2 says 3.
        put_default(kAgentAtt, "10_0", "2_0=other\r\n");
        put_server(kAgentAtt, 1, 101, kServerPort);
        {
            const Agent agent;
            const auto request = [&](std::string_view text) {
                return Lwm2mCore_ParseBootstrapUrlList(agent.core(), text.data(), text.size());
            };
            agent.write("/1/1/1", "600");
            // No server kind, two commas, no URL, an empty kind, and a line break that would write
            // a line of its own into the status file. Each is refused with `kBadUrlRequest`.
            for (const char* text :
                 {"coap://a", "coap://a,b,1", ",1", "coap://a,", "a\n5_0=00,1"}) {
                EXPECT_EQ(255, request(text)) << text;
            }
            // A refused request changes nothing, so the tree with the lifetime of 600 is still
            // there. The accepted one below removes it, and DEF/ is in use again.
            EXPECT_NE("(none)", agent.file("CUR/1_1"));
            EXPECT_EQ(0, request("coap://10.0.2.2:5699,1"));
            // URL and server kind come from the request; the short server id 101 is that of the
            // factory's account.
            EXPECT_EQ("0_0=coap://10.0.2.2:5699\r\n1_0=1\r\n2_0=3\r\n10_0=101\r\n",
                      agent.file("0_0_STS"));
            EXPECT_EQ(kDefaultTree, Lwm2mCore_CheckWorkingDir("lwm2m/ATT/"));
        }
        const Agent agent;
        EXPECT_TRUE(bootstrapDet[kAgentAtt].fromSTS);
        char uri[256];
        Lwm2m_GetServerURI(agent.core(), 0, uri, sizeof uri);
        EXPECT_STREQ("coap://10.0.2.2:5699", uri);
    });
}

// The kind 0 asks for a management server, but the factory has only a bootstrap account. The
// request is refused without a status file. Once an account for server 101 exists, the same text
// is accepted.
TEST(Persistence, AManagementServerIsRefusedWhereNoAccountCanTakeItsUrl) {
    run([] {
        put_settings(kAgentAtt);
        put_bootstrap_account(kAgentAtt);
        const Agent agent;
        EXPECT_EQ(255, Lwm2mCore_ParseBootstrapUrlList(agent.core(), "coap://a,0", 10));
        EXPECT_EQ("(none)", agent.file("0_0_STS"));
        EXPECT_EQ(0, Lwm2mCore_ParseBootstrapUrlList(agent.core(), "coap://a,1", 10));
        put_server(kAgentAtt, 1, 101, kServerPort);
        EXPECT_EQ(0, Lwm2mCore_ParseBootstrapUrlList(agent.core(), "coap://a,0", 10));
    });
}

TEST(Persistence, NoTreeOrTwoBootstrapServersGiveNoBootstrap) {
    run([] {
        put_settings(kAgentAtt);
        ServerInformation information{};
        {
            const Agent agent;
            EXPECT_EQ(-5, TarnStaticClient_CheckWorkingDir(agent.client, &information));
            // 254 is `kNoTreeForUrl`: the text is well formed, but there are no factory files to
            // go with it.
            EXPECT_EQ(254, Lwm2mCore_ParseBootstrapUrlList(agent.core(), "a,1", 3));
        }
        put_bootstrap_account(kAgentAtt);
        // Two bootstrap accounts leave open which one to ask. The call answers
        // `kSeveralBootstrapServers`, and the agent does not ask for a bootstrap.
        put_bootstrap_account(kAgentAtt, "0_5");
        bool has_one = true;
        EXPECT_EQ(-3, Lwm2mCore_LoadDefaultObjectList(information.uri, &has_one, "lwm2m/ATT/"));
        EXPECT_FALSE(TarnStaticClient_isBootstrapRequired(Agent().client));
    });
}

// Counts writes to flash and compares them with those of replacing a single file, so the test does
// not depend on how many writes one replacement takes.
TEST(Persistence, AChangeWritesOneFileAndTheListOnlyForANewInstance) {
    with_agent([](Agent& agent) {
        static int writes;
        const auto writes_of = [](const std::function<void()>& change) {
            writes = 0;
            flash::watch_writes([](std::size_t) { ++writes; });
            change();
            flash::watch_writes([](std::size_t) {});
            return writes;
        };
        // Makes CUR/ beforehand. Otherwise the copying of the tree would be counted with the first
        // change.
        agent.write("/1/1/1", "600");
        const auto write_one = [] { EXPECT_TRUE(replace_file("lwm2m/ATT/CUR/0_1", "0_0=", 4)); };
        // Once without counting, so that the counted call replaces a file that exists, as the
        // later changes do.
        write_one();
        const int of_one_file = writes_of(write_one);
        const auto change = [&] { agent.post("/3/0", tlv_resource(9, 1) + tlv_resource(14, "z")); };
        // 3_0 is new to the list, so both its file and the list are written. The same request
        // again needs one file, although it sets two resources.
        EXPECT_GE(writes_of(change), 2 * of_one_file);
        EXPECT_EQ(of_one_file, writes_of(change));
        EXPECT_EQ(0, writes_of([&] { agent.run_for(5000); }));
    });
}

INSTANTIATE_TEST_SUITE_P(EveryOther, PowerCut, testing::Values(0, 1));

// Cuts the power in the course of one write and looks at the state after the restart. Both
// lifetimes are allowed, but the account must equal the factory's, and the next write must
// succeed.
TEST_P(PowerCut, LeavesTheOldOrTheNewValueAndTheAccountWhole) {
    cut_everywhere([] { provision(kAgentAtt); }, [] { Agent().write("/1/1/1", "600"); },
                   [] {
                       const Agent agent;
                       const std::string value = agent.get("/1/1/1");
                       EXPECT_TRUE(value == "205 200" || value == "205 600") << value;
                       EXPECT_EQ("204", agent.write("/1/1/1", "700"));
                       EXPECT_EQ(agent.file("DEF/0_1"), agent.file("CUR/0_1"));
                   });
}

TEST_P(PowerCut, InABootstrapLeavesItToBeDoneOrDone) {
    cut_everywhere(
        [] {
            put_settings(kAgentAtt);
            put_bootstrap_account(kAgentAtt);
        },
        [] {
            Agent agent;
            begin_bootstrap(agent);
            give_server(agent, 1, 7);
            finish_bootstrap(agent);
        },
        [] {
            const Agent agent;
            // The bootstrap is still to be done, which is one of the two allowed results.
            // Otherwise account and Server instance must both be complete.
            if (TarnStaticClient_isBootstrapRequired(agent.client)) return;
            EXPECT_EQ("device:" + kKey, credentials(agent, 7));
            EXPECT_EQ("205 300", agent.get("/1/1/1"));
        });
}

TEST_P(PowerCut, BehindAFailedBootstrapLeavesAWayToAServer) {
    cut_everywhere(
        [] {
            put_settings(kAgentAtt);
            put_bootstrap_account(kAgentAtt);
            Agent agent;
            begin_bootstrap(agent);
            give_server(agent, 1, 7);
            finish_bootstrap(agent);
        },
        [] {
            const Agent agent;
            // The tree goes, and the change after it makes a CUR/ from what memory still has. A
            // cut between the two must leave either a bootstrap to be done or an account that
            // works.
            Lwm2mCore_RemoveBootstrapTree(agent.core());
            EXPECT_EQ("204", agent.write("/1/1/1", "600"));
        },
        [] {
            const Agent agent;
            if (TarnStaticClient_isBootstrapRequired(agent.client)) return;
            EXPECT_EQ("device:" + kKey, credentials(agent, 7));
            // Either lifetime will do, depending on where the cut came. What counts is that the
            // account has its Server instance.
            EXPECT_NE("404", agent.get("/1/1/1"));
        });
}

TEST(Persistence, AWriteThatCannotBeKeptIsRefused) {
    flash::file_capacity(1 << 20);
    run([] {
        provision(kAgentAtt);
        {
            const Agent agent(kWithObjects);
            int files = 0;
            const auto name = [](int file) { return "fill" + std::to_string(file); };
            // Falling sizes close the gaps that the larger files leave, until not even one byte
            // can be stored. `files` counts only those that were taken, so the same numbers serve
            // for removing them.
            for (const int size : {100'000, 10'000, 1}) {
                const std::string data(size, 'x');
                while (replace_file(name(files).c_str(), data.data(), size)) ++files;
            }
            // A change that cannot be written is undone in memory, too. Otherwise the agent would
            // answer 600 now and 200 after a restart. The create below is likewise taken back.
            EXPECT_EQ("500", agent.write("/1/1/1", "600"));
            EXPECT_EQ("205 200", agent.get("/1/1/1"));
            EXPECT_EQ("500", agent.post("/9000", tlv_resource(kName, "new")));
            EXPECT_EQ("404", agent.get("/9000/0"));
            // Resource 13 is not written to a file, so the full flash does not matter to it.
            EXPECT_EQ("204", agent.write("/3/0/13", "77")) << "that is not kept anyway";
            while (files-- > 0) brant_lwm2m_utils_files_removeFileFromEfs(name(files).c_str());
            EXPECT_EQ("204", agent.write("/1/1/1", "700"));
        }
        EXPECT_EQ("205 700", Agent(kWithObjects).get("/1/1/1"));
    });
}

// ---- What two servers change

constexpr int kSecondPort = 5684;

// One step in a sequence: who sends it, what it does, and the state expected after it. That state
// is also the one before the next step, and the one an interrupted step may leave.
struct ServersChange {
    int port;
    std::string (*make)(const Agent& agent);
    std::string then;  // the first one's lifetime, and who may read an instance
};
std::string make_instance(const Agent& agent) {
    return agent.post("/9000", tlv_resource(kName, "a"));
}
std::string delete_instance(const Agent& agent) { return agent.remove("/9000/0"); }
// The instance is made by one server, deleted, then made by the other under the same number. A
// leftover record would show in the readers: " 101" next to " 102", or the wrong one.
const ServersChange kServersChanges[] = {
    {kServerPort, [](const Agent& agent) { return agent.write("/1/1/1", "600"); }, "205 600"},
    {kServerPort, make_instance, "205 600 101"},
    {kServerPort, delete_instance, "205 600"},
    {kSecondPort, make_instance, "205 600 102"},
    {kSecondPort, delete_instance, "205 600"},
    {kServerPort, [](const Agent& agent) { return agent.write("/1/1/1", "300"); }, "205 300"},
};

// Tries to read 9000/0 as each server in turn and names those that succeed. It leaves `agent.port`
// at the second server, so a caller has to set the port again before its next request.
std::string readers(Agent& agent) {
    std::string found;
    for (const auto& [port, name] : {std::pair(kServerPort, " 101"), {kSecondPort, " 102"}}) {
        agent.port = port;
        if (agent.get("/9000/0/0").starts_with("205")) found += name;
    }
    return found;
}

std::string state_for_servers() {
    Agent agent(kWithObjects);
    std::string state = agent.get("/1/1/1");
    state += readers(agent);
    // "205 200" has 7 characters, so a longer text names a reader and the instance exists. Below
    // this line nobody can read it, which may also mean that an instance or a record was left
    // behind.
    if (state.size() > 7) return state;
    // Whoever makes the next one has it alone.
    for (const auto& [port, name] : {std::pair(kSecondPort, " 102"), {kServerPort, " 101"}}) {
        agent.port = port;
        // The number 0 must be free again, and the new instance readable for its maker alone. A
        // record that outlived its instance would fail one of the two.
        EXPECT_EQ("201 /9000/0", make_instance(agent));
        EXPECT_EQ(name, readers(agent));
        // `readers` has moved the port. The delete must come from the maker, who alone has the
        // right to it, and it restores the state that is being reported.
        agent.port = port;
        EXPECT_EQ("202", delete_instance(agent));
    }
    return state;
}

testing_flash::Changes changes_of_servers() {
    testing_flash::Changes changes{
        .run = [](const std::function<void()>& body) { run(body); },
        .prepare =
            [] {
                provision(kAgentAtt);
                // A second server with a port of its own. The record 2_0 makes 101 the owner of
                // its own Server instance, so that only this one changes the lifetime.
                put_server(kAgentAtt, 2, 102, kSecondPort);
                put_default(kAgentAtt, "2_0", "0_0=1\n1_0=1\n3_0=101\n");
                put_default(kAgentAtt, "2_1",  // both may create
                            "0_0=9000\n1_0=65535\n2_101=16\n2_102=16\n3_0=65535\n");
            },
        .make =
            [](std::size_t change) {
                // A new agent for each step, so every step starts from the files. Success is any
                // answer from 201 to 204; the states to compare follow from that.
                Agent agent(kWithObjects);
                agent.port = kServersChanges[change].port;
                return kServersChanges[change].make(agent).starts_with("20");
            },
        .state = state_for_servers,
        .states = {"205 200"},
    };
    // The list begins with the state before the first step, so entry n is what n completed steps
    // leave.
    for (const ServersChange& change : kServersChanges) changes.states.push_back(change.then);
    return changes;
}

TEST(Persistence, ServersChangeWhollyOrNotAtAllInPowerCuts) {
    expect_whole_after_power_cuts(changes_of_servers());
}

TEST(Persistence, ServersChangeWhollyOrNotAtAllOnFullDisks) {
    expect_whole_on_full_disks(changes_of_servers());
}

// The second one writes over the first account, the third beside it.
testing_flash::Changes changes_of_bootstraps() {
    return {
        .run = [](const std::function<void()>& body) { run(body); },
        .prepare =
            [] {
                put_settings(kAgentAtt);
                put_bootstrap_account(kAgentAtt);
            },
        .make =
            [](std::size_t change) {
                Agent agent;
                begin_bootstrap(agent);
                // The first two bootstraps use instance 1 for servers 7 and 8, the third uses
                // instance 2 for server 9.
                give_server(agent, change < 2 ? 1 : 2, 7 + change);
                finish_bootstrap(agent);
                // A bootstrap whose accounts lie only in memory works until the restart. It
                // therefore counts as not done, and the state before it is the one expected.
                return !agent.core()->has_unsaved_accounts;
            },
        .state =
            [] {
                // A digit stands for credentials that work, a plus for the Server instance, so
                // "8+" is one complete server. A mixture would give "8", "+" or "7+8+", none of
                // which is among the allowed states.
                const Agent agent;
                if (TarnStaticClient_isBootstrapRequired(agent.client)) return "none"s;
                std::string servers;
                for (const int id : {7, 8, 9}) {
                    if (credentials(agent, id) == "device:" + kKey) servers += std::to_string(id);
                    if (Lwm2mServer_Find(agent.core(), id) != nullptr) servers += '+';
                }
                return servers;
            },
        .states = {"none", "7+", "8+", "9+"},
    };
}

TEST(Persistence, ABootstrapLeavesTheOldAccountsOrTheNewOnesInPowerCuts) {
    expect_whole_after_power_cuts(changes_of_bootstraps());
}

TEST(Persistence, ABootstrapLeavesTheOldAccountsOrTheNewOnesOnFullDisks) {
    expect_whole_on_full_disks(changes_of_bootstraps());
}

}  // namespace
