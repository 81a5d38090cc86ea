// The objects that work with an application: 5, 9 and 15.
#include "dataservices/iot_app/lwm2m/objects/testing.h"

namespace {

using namespace coap;
using namespace lwm2m_client;
using namespace testing_objects;
using testing_bytes::from_hex;

std::string& handed() {
    static auto& text = *new std::string;
    return text;
}
std::string heard() { return std::exchange(handed(), ""); }
bool has_application = true;

std::string content(const char* file) {
    efs_stat_buf status{};
    efs_stat(file, &status);
    std::string bytes(status.size, 0);
    efs_get(file, bytes.data(), bytes.size());
    return bytes;
}

lwm2m_value number(std::int64_t it) {
    lwm2m_value value{};
    value_set_int(it, &value);
    return value;
}

struct Life : Client {
    Life() {
        add(create_firmware_object());
        load_software_mgnt_persistent_info(add(get_object_softwaremgnt()));
        load_devicecap_persistent_info(add(get_object_devicecap()));
        hooks.tell_observers = [](std::uint8_t, std::uint16_t, std::uint16_t, std::uint16_t,
                                  const lwm2m_data* data) {
            const lwm2m_value value = as_value(*data->instances->resources);
            handed() += has_application ? testing_values::show(1, &value) + ";" : "";
            return int{has_application};
        };
    }
    int block(const char* target, const char* bytes, bool is_last) {
        lwm2m_client_data.is_last_block = is_last;
        return put(target, bytes);
    }
    int block(std::uint16_t server, const char* target, int number, bool is_last) {
        act_as(server);
        lwm2m_client_data.is_last_block = is_last;
        coap_message message;
        coap_message_init(&message, kConfirmable, kPut, 1);
        coap_set_block1(&message, number, !is_last, 16);
        const lwm2m_uri uri = path(target);
        const std::string bytes = std::to_string(server);
        return object_write(&context, &uri, LWM2M_CONTENT_OPAQUE, &message, bytes.data(),
                            bytes.size(), kPut, false);
    }
};

const std::string kSoftwareOne = "08010f c10041 c10131 c10700 c10900 c10c00";
const std::string kCapabilityThree = "080309 c10050 c10102 c10400";

TEST(FirmwareObject, TakesAPackageInItsStatesOnly) {
    run([] {
        Life client;
        EXPECT_EQ(client.put("/5/0/1", "coap://x"), kChanged);
        // An empty package begins anew.
        EXPECT_EQ(client.block("/5/0/0", "", true), kChanged);
        EXPECT_EQ(client.block("/5/0/0", "z", true), kChanged);
        EXPECT_EQ(client.block("/5/0/0", "", true), kChanged);
        EXPECT_EQ(client.get("/5/0/3"), "0");
        EXPECT_EQ(heard(), "1='coap://x';0='';0='z';0='';");
        EXPECT_EQ(client.block("/5/0/0", "a", false), 0);
        EXPECT_EQ(client.put("/5/0/1", "coap://y"), kMethodNotAllowed);
        EXPECT_EQ(client.execute("/5/0/2"), kMethodNotAllowed);
        EXPECT_EQ(client.block("/5/0/0", "b", true), kChanged);
        EXPECT_EQ(client.block("/5/0/0", "c", true), kMethodNotAllowed);
        EXPECT_EQ(client.execute("/5/0/2"), kChanged);
        EXPECT_EQ(client.execute("/5/0/4"), kNotFound);
        EXPECT_EQ(client.put("/5/0/3", "0"), kMethodNotAllowed);
        EXPECT_EQ(heard(), "0='a';0='b';2;");
        EXPECT_EQ(client.values("/5/0"), "1='coap://x' 3=2 5=0 6='' 7='' 9=0");
    });
}

TEST(Packages, ComeWholeFromOneServer) {
    run([] {
        put_factory_file(account(0, 101) + account(1, 102));
        Life client;
        client.context.current_server = nullptr;  // the instance is to be nobody's own
        ASSERT_EQ(client.create("/9", kSoftwareOne), kCreated);
        for (const char* target : {"/5/0/0", "/9/1/2"}) {
            EXPECT_LT(client.block(101, target, 0, false), kBadRequest);
            EXPECT_EQ(client.block(102, target, 1, false), kIncomplete);
            EXPECT_LT(client.block(102, target, 0, false), kBadRequest);
            EXPECT_EQ(client.block(101, target, 1, true), kIncomplete);
            EXPECT_EQ(client.block(102, target, 2, true), kIncomplete);
            EXPECT_EQ(client.block(102, target, 1, true), kChanged);
        }
        EXPECT_EQ(heard(),
                  "0=0x313031;0=0x313032;0=0x313032;2=0x313031;2=0x313032;2=0x313032;7=2;");
    });
}

TEST(Packages, AreRefusedWhenNobodyTakesThem) {
    run([] {
        Life client;
        ASSERT_EQ(client.create("/9", kSoftwareOne), kCreated);
        ASSERT_EQ(client.create("/15", kCapabilityThree), kCreated);
        const auto refuses = [&](const auto& request) {
            const std::string before =
                client.values("/5/0") + client.values("/9/1") + client.values("/15/3");
            has_application = false;
            EXPECT_EQ(request(), kUnavailable);
            has_application = true;
            EXPECT_EQ(client.values("/5/0") + client.values("/9/1") + client.values("/15/3"),
                      before);
        };
        for (const char* target : {"/5/0/0", "/5/0/1", "/9/1/2", "/9/1/3"})
            refuses([&] { return client.block(target, "x", true); });
        EXPECT_EQ(client.block("/5/0/0", "x", true), kChanged);
        EXPECT_EQ(client.block("/9/1/2", "x", true), kChanged);
        ASSERT_EQ(client.set("/9/1/7", number(3)), 1);
        for (const char* command : {"/5/0/2", "/9/1/4", "/15/3/5"})
            refuses([&] { return client.execute(command); });
    });
}

TEST(Packages, AreNotTakenByAnInstanceThatFetchesOne) {
    run([] {
        Life client;
        ASSERT_EQ(client.create("/9", kSoftwareOne), kCreated);
        ASSERT_EQ(client.create("/9", "08020f c10041 c10131 c10700 c10900 c10c00"), kCreated);
        EXPECT_EQ(client.put("/9/1/3", "u"), kChanged);
        EXPECT_EQ(client.block("/9/1/2", "a", true), kBadRequest);
        EXPECT_EQ(client.block("/9/2/2", "a", true), kChanged);
    });
}

// On a full disk what exists can still be changed.
TEST(Records, ThatCannotBeStoredAreRefused) {
    constexpr struct {
        const char *object, *tlv, *resource;
    } kCreates[] = {
        {"/2", "080009 c10003 c10100 c10365", "/2/0/0"},
        {"/9", "08010f c10041 c10131 c10700 c10900 c10c00", "/9/1/0"},
        {"/11", "080006 c10041 c10402", "/11/0/0"},
        {"/15", "080309 c10050 c10102 c10400", "/15/3/0"},
    };
    run([&] {
        ASSERT_EQ(Life().create("/11", "080706 c10041 c10402"), kCreated);
        const std::string block(100'000, 'x');
        int file = 0;
        for (const std::size_t size : {100'000, 4000, 500, 50, 1}) {
            while (efs_put(("/datatx/fill" + std::to_string(file)).c_str(), block.data(), size,
                           kEfsCreate, 0644) == 0) {
                ++file;
            }
        }
        for (const auto& [object, tlv, resource] : kCreates) {
            const int result = Life().create(object, tlv);
            EXPECT_TRUE(result == kCreated || result == kInternalError) << object;
            EXPECT_EQ(Life().get(resource) != "4.04", result == kCreated) << object;
        }
        const std::string secret = Life().get("/11/7/6");
        EXPECT_EQ(Life().put("/11/7/6", "another"), kInternalError);
        EXPECT_EQ(Life().get("/11/7/6"), secret);
        EXPECT_EQ(Life().put("/11/7/0", "another"), kChanged);
    });
}

TEST(FirmwareObject, KeepsWhatTheApplicationReports) {
    run([] {
        {
            Life client;
            EXPECT_EQ(client.set("/5/0/8", number(5)), 1);
            EXPECT_EQ(client.values("/5/0/8"), "8[0=0 1=2]");
            EXPECT_EQ(client.set("/5/0/8", number(4)), 1);
            EXPECT_EQ(client.set("/5/0/6", text_value("n")), 1);
            EXPECT_EQ(client.set("/5/0/5", number(9)), 1);
            EXPECT_EQ(client.set("/5/0/5", number(10)), 0);
            EXPECT_EQ(client.set("/5/0/3", text_value("1")), 0);
        }
        EXPECT_EQ(content(file_of(kFirmwareObject)),
                  from_hex("06000000016e 0100000000 0700000000 030000000100 050000000109"
                           "090000000100 080000000402000000"));
        EXPECT_EQ(Life().values("/5/0"), "1='' 3=0 5=9 6='n' 7='' 8[0=2] 9=0");

        put_file(file_of(kFirmwareObject), from_hex("06000000016e 0300"));
        EXPECT_EQ(Life().get("/5/0/6"), "");
        EXPECT_FALSE(file_exists(file_of(kFirmwareObject)));

        EXPECT_EQ(Life().remove("/5/0"), kDeleted);
        EXPECT_EQ(Life().get("/5/0/3"), "4.04");
        EXPECT_EQ(Life().create("/5", "c000 c001 c10300 c10500"), kBadRequest);
        EXPECT_EQ(Life().create("/5", "c000 c001 c10300 c10500 c10900"), kCreated);
        EXPECT_EQ(Life().get("/5/0/3"), "0");
    });
}

TEST(SoftwareObject, AllowsEachCommandInItsStates) {
    run([] {
        Life client;
        ASSERT_EQ(client.create("/9", kSoftwareOne), kCreated);
        const std::tuple<int, int, const char*> kAllowed[] = {
            {0, 0, ""}, {2, 0, ""}, {3, 0, "4;6;"}, {4, 0, "6;10;"}, {4, 1, "6;11;"}};
        for (const auto& [state, is_active, commands] : kAllowed) {
            ASSERT_EQ(client.set("/9/1/7", number(state)), 1);
            ASSERT_EQ(client.set("/9/1/12", text_value(is_active ? "1" : "0")), 1);
            for (int id = 0; id <= 17; ++id) client.execute("/9/1/" + std::to_string(id));
            EXPECT_EQ(heard(), commands) << state;
        }
        EXPECT_EQ(client.set("/9/1/7", number(5)) + client.set("/9/1/9", number(201)), 0);
    });
}

TEST(SoftwareObject, TakesAPackageOrItsAddress) {
    run([] {
        Life client;
        ASSERT_EQ(client.create("/9", kSoftwareOne), kCreated);
        EXPECT_EQ(client.put("/9/1/3", "u"), kChanged);
        EXPECT_EQ(client.block("/9/1/2", "a", false), kBadRequest);
        ASSERT_EQ(client.set("/9/1/7", number(0)), 1);
        EXPECT_LT(client.block("/9/1/2", "a", false), kBadRequest);
        EXPECT_EQ(client.values("/9/1"), "0='A' 1='1' 7=1 9=1 12=false 16=''");
        EXPECT_EQ(client.block("/9/1/2", "b", true), kChanged);
        EXPECT_EQ(client.block("/9/1/2", "c", true), kBadRequest);
        EXPECT_EQ(heard(), "3='u';2=0x61;2=0x62;7=2;");

        ASSERT_EQ(client.set("/9/1/7", number(0)), 1);
        EXPECT_EQ(client.put("/9/1/3", "u"), kChanged);
        ASSERT_EQ(client.remove("/9/1"), kDeleted);
        ASSERT_EQ(client.create("/9", kSoftwareOne), kCreated);
        EXPECT_EQ(client.block("/9/1/2", "a", true), kChanged) << "nobody fetches one any more";
    });
}

TEST(SoftwareObject, ItsRecordHasNoPasswordInTheClear) {
    run([] {
        ASSERT_EQ(Life().create("/9", kSoftwareOne), kCreated);
        EXPECT_EQ(Life().put("/9/1/15", std::string(256, 'p')), kBadRequest);
        EXPECT_EQ(Life().put("/9/1/15", "hunter2"), kChanged);
        EXPECT_EQ(Life().set("/9/1/9", number(200)), 1);
        EXPECT_EQ(Life().get("/9/1/15"), "4.05");
        std::string record(1284, '\0');
        record[0] = record[1282] = 1, record[2] = 'A', record[257] = '1', record[514] = '\xC8';
        record.replace(772, 11, "\1lwm2m_sw_1");
        EXPECT_EQ(content(file_of(kSoftwareObject)), record);

        EXPECT_EQ(Life().remove("/9/1"), kDeleted);
        EXPECT_EQ(Life().get("/9/1/0"), "4.04");
        EXPECT_EQ(content(file_of(kSoftwareObject)).size(), record.size());
    });
}

TEST(SoftwareObject, KeepsItsPasswordWhenItCannotBeDeleted) {
    run([] {
        constexpr char kSecret[] = "/datatx/private/ssl/psk_table/lwm2m_sw_1";
        Life client;
        ASSERT_EQ(client.create("/9", kSoftwareOne), kCreated);
        EXPECT_EQ(client.put("/9/1/15", "hunter2"), kChanged);
        efs_unlink(file_of(kSoftwareObject));
        flash::file_capacity(0);
        EXPECT_EQ(client.remove("/9/1"), kInternalError);
        EXPECT_TRUE(file_exists(kSecret));
        flash::file_capacity(UINT32_MAX);
        EXPECT_EQ(client.remove("/9/1"), kDeleted);
        EXPECT_FALSE(file_exists(kSecret));
    });
}

TEST(CapabilityObject, IsSwitchedOnceAndKeepsItsRecord) {
    run([] {
        {
            Life client;
            EXPECT_EQ(client.create("/15", "080306 c10050 c10102"), kBadRequest);
            ASSERT_EQ(client.create("/15", kCapabilityThree), kCreated);
            EXPECT_EQ(client.put("/15/3/7", "1"), kChanged);
            EXPECT_EQ(client.put("/15/3/4", "1"), kMethodNotAllowed);
            EXPECT_EQ(client.put("/15/4/7", "1"), kNotFound);
            EXPECT_EQ(client.set("/15/3/1", number(16)), 0);
            EXPECT_EQ(client.execute("/15/3/6"), kNotAcceptable);
            EXPECT_EQ(client.execute("/15/3/5"), kChanged);
            EXPECT_EQ(client.execute("/15/3/5"), kNotAcceptable);
            EXPECT_EQ(heard(), "7=true;5=true;");
            EXPECT_EQ(client.get("/15/3/4") + client.get("/15/3/5") + client.get("/15/3/9"),
                      "14.054.04");
        }
        std::string record(390, '\0');
        record[0] = 3, record[2] = 'P', record[130] = 2, record[388] = record[389] = 1;
        EXPECT_EQ(content(file_of(kCapabilityObject)), record);

        EXPECT_EQ(Life().set("/15/3/0", text_value(std::string(200, 'x'))), 1);
        EXPECT_EQ(Life().get("/15/3/0"), std::string(127, 'x'));
        EXPECT_EQ(Life().remove("/15/3"), kDeleted);
        EXPECT_EQ(Life().create("/15", kCapabilityThree), kCreated);
        EXPECT_EQ(content(file_of(kCapabilityObject)).size(), record.size());
    });
}

}  // namespace
