#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/objects/testing.h"
#include "platform/hw/sensors.h"

namespace {

using namespace coap;
using namespace lwm2m_client;
using namespace testing_objects;
using testing_bytes::from_hex;
using testing_dss::script;

constexpr char kNamesFile[] = "/datatx/lwm2m/device_obj_pr";

TEST(Device, TellsWhatTheModemKnows) {
    run([] {
        Client client;
        EXPECT_EQ(client.get("/3/0/0"), "Brant");
        EXPECT_EQ(client.get("/3/0/2"), "490154203237518");
        EXPECT_EQ(client.get("/3/0/17"), "Smart Device");
        EXPECT_EQ(client.get("/3/0/4"), "4.05");
        EXPECT_EQ(client.get("/3/0/16"), "UQS");
        client.context.servers->version = kVersion11;
        EXPECT_EQ(client.get("/3/0/16"), "UN");

        const std::pair<const char*, const char*> kZones[] = {
            {"set zone -14", "-03:30 America/St_Johns"},
            {"set zone 23", "+05:45 Asia/Kathmandu"},
            {"set zone -1", "-00:15  "},
            {"down nas", "   "},
        };
        for (const auto& [step, zone] : kZones) {
            script(step);
            EXPECT_EQ(client.get("/3/0/14") + " " + client.get("/3/0/15"), zone);
        }
    });
}

std::string battery(Client& client) {
    return client.get("/3/0/9") + " " + client.get("/3/0/20") + " " + client.values("/3/0/11");
}

TEST(Device, TellsWhenTheBatteryIsBelowItsThreshold) {
    run([] {
        constexpr std::uint32_t kBatteryInput = 0;
        Client client;
        hw::adc_set(kBatteryInput, 3'400'000);
        EXPECT_EQ(battery(client), "20 0 11[0=0]");
        hw::adc_set(kBatteryInput, 3'390'000);
        EXPECT_EQ(battery(client), "19 4 11[0=1]");
    });
}

TEST(Device, WithoutABatteryHasNoError) {
    run([] {
        hw::charger_fit(false);
        Client client;
        EXPECT_EQ(battery(client), "0 5 11[0=0]");
    });
}

TEST(Device, OnlyItsClockCanBeSet) {
    run([] {
        Client client;
        EXPECT_EQ(client.put("/3/0/13", "315964799"), kBadRequest);
        EXPECT_EQ(client.put("/3/0/13", "99999999999"), kBadRequest);
        EXPECT_EQ(client.put("/3/0/14", "+01:00"), kMethodNotAllowed);
        EXPECT_EQ(client.put("/3/0/0", "x"), kMethodNotAllowed);
        EXPECT_EQ(client.write("/3/0", "c10e41 c40d5e0be100"), kChanged);
        time_julian_type now;
        time_get_julian(&now);
        EXPECT_EQ(std::tuple(now.year, now.month, now.day, now.hour), std::tuple(2020, 1, 1, 0));
        EXPECT_EQ(client.get("/3/0/13"), "1577836800");
    });
}

TEST(Device, ListsErrorsAndSignalsTheClient) {
    run([] {
        Client client;
        lwm2m_value error = text_value("7");
        error.id = 11;
        EXPECT_EQ(device_change(&error, find_object(3)), kChanged);
        script("set rssi -81");
        EXPECT_EQ(client.values("/3/0/11"), "11[0=7 1=4]");
        script("set rssi -80");
        EXPECT_EQ(client.execute("/3/0/12"), kChanged);
        EXPECT_EQ(client.values("/3/0/11"), "11[0=0]");

        lwm2m_value level = text_value("13");
        level.id = 9;
        EXPECT_EQ(device_change(&level, find_object(3)), kChanged);
        EXPECT_EQ(device_change(&level, find_object(3)), kBadRequest);

        EXPECT_EQ(client.execute("/3/0/13"), kMethodNotAllowed);
        EXPECT_EQ(client.execute("/3/0/11"), kNotFound);
        EXPECT_EQ(client.execute("/3/0/4"), kChanged);
        EXPECT_EQ(kron_signal_get(lwm2m_client_sig()), 0x200000u);
        EXPECT_EQ(client.execute("/3/0/5"), kChanged);
        EXPECT_EQ(kron_signal_get(lwm2m_client_sig()), 0x600000u);
    });
}

TEST(Device, KeepsTheNamesThatApplicationsSet) {
    run([] {
        {
            Client client;
            lwm2m_watcher* watchers[3];  // of /3/0/0 to 2
            for (std::uint16_t id = 0; id != 3; ++id) {
                const lwm2m_uri resource = path_of(3, 0, id);
                watchers[id] = prv_getWatcher(&client.context, &resource, find_server(101));
                watchers[id]->is_active = true;
            }
            EXPECT_EQ(client.set("/3/0/0", text_value("Me")), 1);
            EXPECT_EQ(client.set("/3/0/2", text_value("7")), 1);
            EXPECT_EQ(client.set("/3/0/1", text_value(std::string(256, 'x'))), 0);
            EXPECT_EQ(client.set("/3/0/13", text_value("1577836800")), 0);
            EXPECT_TRUE(watchers[0]->has_changed && watchers[2]->has_changed);
            EXPECT_FALSE(watchers[1]->has_changed);
        }
        const std::string file = from_hex("02000000 01 37 00000000 02 4d65");
        EXPECT_EQ(testing_efs::content(kNamesFile), file);

        put_file(kNamesFile, from_hex("63000000 01 78") + file);
        EXPECT_EQ(Client().get("/3/0/0"), "Me");
        put_file(kNamesFile, file + from_hex("01000000 c8 78"));
        EXPECT_EQ(Client().get("/3/0/0"), "Brant");
        EXPECT_FALSE(file_exists(kNamesFile));
    });
}

TEST(Device, ShowsLinksToServersAndApplications) {
    run([] {
        Client client;
        EXPECT_EQ(client.values("/3/0/22"), "22[0=65535:65535]");
        for (const std::uint32_t instance : {0, 1, 0, 2}) {
            lwm2m_value link{};
            value_set_objlink(3303 << 16 | instance, &link);
            EXPECT_EQ(client.set("/3/0/22", link), 1);
        }
        device_remove_ext_link(3303, 0);
        EXPECT_EQ(client.values("/3/0/22"), "22[0=3303:1 1=3303:2]");
        EXPECT_EQ(client.get("/3/0/22/2"), "4.04");

        lwm2m_object* const device = find_object(3);
        lwm2m_instance_info instance{};
        lwm2m_data result{nullptr, 3, 1, &instance};
        EXPECT_EQ(device->app_get(1, 0, &result, device), -1);
        ASSERT_EQ(device->app_get(3, 0, &result, device), 0);
        EXPECT_EQ(instance.resource_count, 17);
        ASSERT_EQ(device->app_get(7, 22 << 16, &result, device), 0);
        EXPECT_EQ(instance.resources->value.children.array[1].value.link, 3303u << 16 | 2);
        free_resources(instance.resources);
    });
}

TEST(Device, ThatIsMarkedAsDeletedCanBeCreated) {
    run([] {
        constexpr char kMarker[] = "/datatx/lwm2m/device_obj_delete_pr";
        put_file(kMarker, "");
        Client client;
        EXPECT_EQ(client.get("/3"), "4.04");
        EXPECT_EQ(client.create("/3", "c10b00"), kBadRequest);
        EXPECT_EQ(client.create("/3", "c10b00 c11055"), kCreated);
        EXPECT_EQ(client.create("/3", "c10b00 c11055"), kBadRequest);
        EXPECT_EQ(client.get("/3/0/0"), "Brant");
        EXPECT_FALSE(file_exists(kMarker));
    });
}

}  // namespace
