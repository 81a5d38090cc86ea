#include "dataservices/iot_app/lwm2m/objects/connectivity.h"

#include "dataservices/iot_app/lwm2m/objects/testing.h"
#include "dataservices/location/records/records.h"
#include "platform/flash/files.h"

namespace {

using namespace coap;
using namespace lwm2m_client;
using namespace testing_objects;
using testing_bytes::from_hex;
using testing_bytes::to_hex;
using testing_dss::script;

std::string file(const char* path) {
    efs_stat_buf status{};
    efs_stat(path, &status);
    std::string bytes(status.size, 0);
    efs_get(path, bytes.data(), bytes.size());
    return bytes;
}

// With all four, as the client makes them.
struct Connected : Client {
    Connected() {
        EXPECT_EQ(iotapp_pcx_dsd_init() | iotapp_pcx_wms_init(), 0);
        for (const auto make : {get_object_conn_m, get_object_location, get_object_conn_s})
            add(make());
        lwm2m_object* const cellular = add(get_object_cell_nw_conn());
        if (file_exists(file_of(kCellularObject))) load_cell_nw_conn_persistent_info(cellular);
        EXPECT_EQ(lwm2m_read_carrier_apn_cfg(&context), 0);
    }

    int change(const char* text, std::string_view given) {
        lwm2m_value value = text_value(given);
        value.id = path(text).resource_id;
        lwm2m_object* const object = find_object(path(text).object_id);
        return object->change(&value, object);
    }
};

std::uint32_t take_bits() {
    const std::uint32_t bits = kron_signal_get(lwm2m_client_sig());
    kron_signal_clear(lwm2m_client_sig(), bits);
    return bits;
}

TEST(Connectivity, OnlyAServersDeleteOutlastsARestart) {
    run([] {
        { const Connected first; }
        {
            Connected client;
            EXPECT_TRUE(client.links().ends_with("</4/0>,</6/0>,</7/0>,</10/0>,</11>"));
            EXPECT_EQ(client.create("/7", "c10801"), kBadRequest);
            for (const char* instance : {"/4/0", "/6/0", "/7/0", "/10/0"}) {
                EXPECT_EQ(client.remove(instance), kDeleted);
                EXPECT_EQ(client.remove(instance), kNotFound);
            }
        }
        {
            Connected client;
            EXPECT_TRUE(client.links().ends_with("</4>,</6>,</7>,</10>,</11>"));
            EXPECT_EQ(client.create("/4", "c10000c10100c10200"), kBadRequest);
            EXPECT_EQ(client.create("/4", "c10000c10100c10200c10400"), kCreated);
            EXPECT_EQ(client.create("/6", "c10000c10100"), kBadRequest);
            EXPECT_EQ(client.create("/6", "c10000c10100c10500"), kCreated);
            EXPECT_EQ(client.create("/7", "c108ff"), kBadRequest);
            EXPECT_EQ(client.create("/7", "c10801"), kCreated);
            EXPECT_EQ(client.create("/10", "c10401"), kBadRequest);
            EXPECT_EQ(client.create("/10", "c2040e10"), kCreated);
        }
        EXPECT_TRUE(Connected().links().ends_with("</4/0>,</6/0>,</7/0>,</10/0>,</11>"));
    });
}

TEST(Monitoring, TellsWhatTheModemKnows) {
    run([] {
        script(
            "rat m1\nset rssi -71\nset rsrp -71\nset rsrq -9\nset cell 4711\nset mcc 262\nset mnc "
            "07");
        Connected client;
        EXPECT_EQ(client.values("/4/0"), "0=6 1[0=6] 2=-71 3=-9 4[0=''] 5[0=''] 8=4711 9=7 10=262");
        EXPECT_NE(client.get("/4/0").substr(0, 2), "4.");
        for (const char* missing : {"/4/0/1/5", "/4/0/6", "/4/0/7", "/4/0/30000", "/4/0/2/0"})
            EXPECT_EQ(client.get(missing), "4.04") << missing;
        EXPECT_EQ(client.put("/4/0/30000/1", "x"), kMethodNotAllowed);
        script("rat nb1");
        EXPECT_EQ(client.get("/4/0/0"), "7");
        script("down nas");
        EXPECT_EQ(client.get("/4/0/2") + client.get("/4/0/3") + client.get("/4/0/8"), "000");
    });
}

TEST(Monitoring, ACarriersServerRenamesTheApnOfAClass) {
    constexpr char kFile[] = "/datatx/lwm2m/conn_mon_obj_pr";
    run([&] {
        configure("CARRIER_TYPE=1;APN=primary;");
        {
            Connected client;
            conn_m_load_apn_list(&client.context);
            take_bits();
            EXPECT_EQ(client.values("/4/0/7"), "7[0='primary']");
            EXPECT_EQ(client.put("/4/0/2", "1"), kMethodNotAllowed);
            EXPECT_EQ(client.put("/4/0/30000/0", "x"), kNotFound);
            EXPECT_EQ(client.write("/4/0/30000", "a67530 410161 410062"), kMethodNotAllowed);
            EXPECT_EQ(client.values("/4/0/30000"),
                      "30000[1='VZWINTERNET' 2='VZWCLASS6' 3='VZWIOTTS']");
            EXPECT_EQ(take_bits(), 0u);

            EXPECT_EQ(client.put("/4/0/30000/3", "seven"), kChanged);
            EXPECT_EQ(take_bits(), LWM2M_CONN_MONI_CLASS7_APN_CHANGE);
            EXPECT_STREQ(conn_m_changed_apn(7), "seven");
            EXPECT_EQ(client.write("/4/0/30000", "a67530 410161 410262"), kChanged);
            EXPECT_EQ(take_bits(),
                      LWM2M_CONN_MONI_SCND_APN_CHANGE | LWM2M_CONN_MONI_CLASS6_APN_CHANGE);
            EXPECT_EQ(client.values("/4/0/30000") + client.get("/4/0/7"), "30000[1='a' 2='b']4.04");
        }
        std::string slots(600, 0);
        slots[150] = 'a', slots[300] = 'b';
        EXPECT_EQ(file(kFile), slots);

        Connected client;
        EXPECT_EQ(load_conn_mon_persistent_info(&client.context), 0);
        EXPECT_EQ(client.values("/4/0/30000"), "30000[1='a' 2='b' 3='VZWIOTTS']");
        EXPECT_STREQ(client.context.carrier_apns->apn, "primary");
    });
}

TEST(Monitoring, ANewNameOutlastsTheNextStartOfTheCalls) {
    run([] {
        configure("CARRIER_TYPE=1;APN=primary;");
        put_file(kCarrierFile, "APN_NAME=old\nSHORT_SERVER_ID1=101\nAPN_CLASS=7\n;");
        Connected client;
        conn_m_load_apn_list(&client.context);
        EXPECT_EQ(client.get("/4/0/30000/3"), "old");
        EXPECT_EQ(client.put("/4/0/30000/3", "new"), kChanged);
        conn_m_update_apn_list(&client.context);
        EXPECT_EQ(client.get("/4/0/30000/3"), "new");

        take_bits();
        efs_unlink(file_of(kConnectivityMonitoringObject));
        flash::file_capacity(0);
        EXPECT_EQ(client.put("/4/0/30000/3", "unstored"), kInternalError);
        EXPECT_EQ(client.get("/4/0/30000/3"), "new");
        EXPECT_EQ(take_bits(), 0u);
    });
}

TEST(Statistics, RefuseWhatTheyDoNotServe) {
    run([] {
        Connected client;
        EXPECT_EQ(client.values("/7/0"), "2=0 3=0 5=0 8=0");
        EXPECT_EQ(client.get("/7/0/6") + client.get("/7/0/4"), "4.054.04");
        EXPECT_EQ(client.execute("/7/0/4"), kNotFound);
        EXPECT_EQ(client.execute("/7/0/2"), kMethodNotAllowed);
        for (const char* bad : {"-1", "4294967296"})
            EXPECT_EQ(client.put("/7/0/8", bad), kBadRequest);
        EXPECT_EQ(client.write("/7/0", "c10201c10805"), kMethodNotAllowed);
        client.is_bootstrap = true;
        EXPECT_EQ(client.put("/7/0/2", "1"), kMethodNotAllowed);
        EXPECT_EQ(client.put("/7/0/4", "1"), kNotFound);
        EXPECT_EQ(client.write("/7/0", "c10201c10805"), kChanged);
        EXPECT_EQ(client.values("/7/0"), "2=0 3=0 5=0 8=5");
    });
}

TEST(Location, HasTheValuesOfAFix) {
    testing_values::run([] {
        const dxi_loc_fix fix{.timestamp = 1700000000999,
                              .latitude = -48.5,
                              .longitude = 11.25,
                              .altitude = 520,
                              .speed = 10,
                              .bearing = 300,
                              .accuracy = 4,
                              .speed_accuracy = 1};
        lwm2m_value* const values = value_array_new(8);
        for (int id = 0; id < 8; ++id) {
            values[id].id = id;
            EXPECT_EQ(prv_res2tlv(fix, values[id]), id < 7 ? kContent : kNotFound);
        }
        EXPECT_EQ(testing_values::show(7, values),
                  "0=-48.5f 1=11.25f 2=520f 3=4f 4=0x212c002403 5=1700000000 6=10f");
        value_array_free(8, values);
    });
}

TEST(Location, AnApplicationSetsOnlyTheRadius) {
    run([] {
        Connected client;
        lwm2m_value radius{};
        value_set_float(25.5, &radius);
        EXPECT_EQ(client.set("/6/0/2", radius), 0);
        EXPECT_EQ(client.set("/6/0/3", radius), 1);
        EXPECT_EQ(client.get("/6/0/3"), "25.5");
    });
}

TEST(Cellular, WritesReachTheModemAndTheFile) {
    constexpr struct {
        const char *path, *value;
        int result;
    } kWrites[] = {
        {"/10/0/0", "1234567890123456789012", kBadRequest},
        {"/10/0/0", "4917", kChanged},
        {"/10/0/1", "65536", kBadRequest},
        {"/10/0/1", "2", kChanged},
        {"/10/0/2", "1", kNotFound},
        {"/10/0/3", "1:2", kMethodNotAllowed},
        {"/10/0/4", "599", kBadRequest},
        {"/10/0/4", "3600", kChanged},
        {"/10/0/5", "1861", kBadRequest},
        {"/10/0/5", "20", kChanged},
        {"/10/0/9", "ab", kBadRequest},
        {"/10/0/9", "\x25", kChanged},
        {"/10/0/11", "11:0", kMethodNotAllowed},
    };
    run([&] {
        {
            Connected client;
            for (const auto& one : kWrites)
                EXPECT_EQ(client.put(one.path, one.value), one.result) << one.path;
            EXPECT_EQ(take_bits() & LWM2M_DETACH_IND, LWM2M_DETACH_IND);
            EXPECT_EQ(heap::Ptr<dms_get_psm_config_resp>(get_psm_params())->periodic_timer_s,
                      3600u);
            client.is_bootstrap = true;
            EXPECT_EQ(client.put("/10/0/3", "1:2"), kChanged);
        }
        EXPECT_EQ(to_hex(file(file_of(kCellularObject))),
                  "34393137" + std::string(40, '0') + "0200000002000100100e00001400000025010000");
        Connected client;
        EXPECT_EQ(client.values("/10/0"),
                  "0='4917' 1=2 3=1:2 4=3600 5=20 9=0x25 11[0=65535:65535]");
        EXPECT_EQ(client.change("/10/0/4", "3600"), kBadRequest);
        EXPECT_EQ(client.change("/10/0/4", "7200"), kChanged);
        EXPECT_EQ(client.change("/10/0/1", "1"), kMethodNotAllowed);
        script("down dms");
        EXPECT_EQ(client.get("/10/0/4"), "5.00");
        EXPECT_EQ(client.put("/10/0/4", "3600"), kBadRequest);
    });
}

TEST(Cellular, ListsTheProfilesThatAreEnabled) {
    run([] {
        Connected client;
        for (const char* profile :
             {"0600 c10070 c10403", "0801 09 c10070 c10403 c10300", "0602 c10070 c10403"})
            EXPECT_EQ(client.create("/11", profile), kCreated);
        EXPECT_EQ(client.values("/10/0/11"), "11[0=11:0 1=11:2]");
        EXPECT_EQ(client.get("/10/0/11/2"), "4.04");
    });
}

}  // namespace
