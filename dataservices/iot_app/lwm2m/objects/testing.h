// For tests of objects: the modem, data calls, battery and credential store, and a context that
// holds the objects but has no thread. Their build file is like this folder's.
//
//     testing_objects::run([] {
//         testing_objects::Client client;
//         EXPECT_EQ(client.put("/1/0/1", "120"), coap::kChanged);
//         EXPECT_EQ(client.get("/1/0/1"), "120");
//     });
#pragma once

#include "core/buses/i2c/i2c.h"
#include "core/storage/efs/testing.h"
#include "core/systemdrivers/adc/adc.h"
#include "core/systemdrivers/pm/battery/battery.h"
#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/values/testing.h"
#include "dataservices/iot_app/pcx/clients.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/hw/i2c/charger.h"

namespace testing_objects {

inline void put_file(const char* path, const std::string& content) {
    ASSERT_EQ(efs_put(path, content.data(), content.size(), kEfsCreate | kEfsDirectories, 0644), 0);
}

// The two documents of a server, for the factory's file.
inline std::string account(int instance, int short_id) {
    const std::string at = std::to_string(instance), id = std::to_string(short_id);
    return R"({"bn":"/0/)" + at + R"(/","e":[{"n":"0","sv":"coap://10.0.2.2:5683"},)" +
           R"({"n":"1","bv":false},{"n":"2","v":3},{"n":"10","v":)" + id + "}]}\n" +
           R"({"bn":"/1/)" + at + R"(/","e":[{"n":"0","v":)" + id + R"(},{"n":"1","v":86400},)" +
           R"({"n":"6","bv":true},{"n":"7","sv":"UQ"}]})" + "\n";
}

inline void put_factory_file(const std::string& content) {
    put_file("/datatx/bootstrap.ini", content);
}

inline void configure(const std::string& items) {
    put_file(lwm2m_client::kConfigFile, "{" + items + "}");
    ASSERT_EQ(lwm2m_read_cfg(), 0);
}

// The factory's file names the server 101.
inline void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    hw::clock_mode(hw::ClockMode::kVirtual);
    ASSERT_TRUE(modem::start());
    hw::charger_fit(true);
    const auto start = [&] {
        icbarb_init();
        pm_utils_init();
        constexpr kron_dxi_block kNone[] = {{}};
        kron_dxi_init(kNone);
        testing_ssl::start();
        ASSERT_EQ(ipc_router_init(), 0);
        ASSERT_EQ(pcx_fw_init(), 0);
        testing_dss::start_manager();
        for (const auto open : {iotapp_pcx_dms_init, iotapp_pcx_nas_init, iotapp_pcx_wds_init}) {
            ASSERT_EQ(open(), 0);
        }
        ASSERT_EQ(lwm2m_read_cfg(), 0);
        put_factory_file(account(0, 101));
        body();
    };
    testing_clock::run(start, {{nullptr, &i2c_driver}, {nullptr, &adc_driver}});
}

inline lwm2m_uri path(std::string_view text) {
    lwm2m_uri uri{};
    EXPECT_NE(uri_from_text(text.data(), text.size(), &uri), 0) << text;
    return uri;
}

// One life of the client: objects 0 to 3 and 11 from their files, or else from the factory's.
// Requests are those of the first server until `act_as`. A refusal reads "4.04".
class Client {
  public:
    Client() {
        lwm2m_client_data = {};
        lwm2m_object* const security = add(create_security_object());
        lwm2m_object* const servers = add(create_server_object());
        lwm2m_object* const access = add(create_acl_object());
        lwm2m_object* const profiles = add(create_apn_conn_object());
        if (lwm2m_client::file_exists(lwm2m_client::file_of(lwm2m_client::kSecurityObject))) {
            load_security_persistent_info(security);
            load_server_persistent_info(servers);
            load_acl_persistent_info(access);
            load_apn_conn_persistent_info(profiles);
        } else {
            factory_result = bootstrap_info_read(security, servers, access, profiles);
        }
        add(create_device_object());
        lwm2m_client_data.context = &context;
        lwm2m_client::refresh_acl_shortcuts(&context, access);
        list_result = object_update_lifetime(&context);
        context.state = STATE_READY;
        context.current_server = context.servers;
    }
    Client(const Client&) = delete;
    ~Client() {
        lwm2m_client_data = {};
        lwm2m_idlist_free(context.servers);
        lwm2m_idlist_free(context.bootstrap_servers);
        lwm2m_idlist_free(context.carrier_apns);
        while (lwm2m_object* const first = context.objects) {
            context.objects = first->next;
            lwm2m_client::free_object(first);
        }
    }

    lwm2m_object* add(lwm2m_object* object) {
        context.objects = lwm2m_idlist_add(context.objects, object);
        return object;
    }
    void act_as(std::uint16_t short_id) {
        context.current_server = lwm2m_client::find_server(short_id);
    }

    // The payload: a text, or TLV in hexadecimal.
    std::string get(std::string_view text, std::uint16_t format = LWM2M_CONTENT_TEXT) {
        lwm2m_uri uri = path(text);
        std::uint8_t* payload;
        std::size_t length;
        const std::uint8_t code = object_read(&context, &uri, &format, &payload, &length, nullptr,
                                              nullptr, context.current_server);
        const std::string bytes(payload, payload + length);
        lwm2m_free(payload);
        if (code != coap::kContent) return refusal(code);
        return format == LWM2M_CONTENT_TLV ? testing_bytes::to_hex(bytes) : bytes;
    }
    // The records, as `testing_values::show` has them.
    std::string values(std::string_view text) {
        const lwm2m_uri uri = path(text);
        int count;
        lwm2m_value* records;
        const auto code = object_readData(&context, &uri, &count, &records, context.current_server);
        const std::string shown = testing_values::show(count, records);
        value_array_free(count, records);
        return code == coap::kContent ? shown : refusal(code);
    }

    int put(std::string_view text, std::string_view value) {
        const lwm2m_uri uri = path(text);
        return object_write(&context, &uri, LWM2M_CONTENT_TEXT, nullptr, value.data(), value.size(),
                            coap::kPut, is_bootstrap);
    }
    int write(std::string_view text, const std::string& tlv, std::uint8_t method = coap::kPut) {
        const lwm2m_uri uri = path(text);
        const std::string bytes = testing_bytes::from_hex(tlv);
        return object_write(&context, &uri, LWM2M_CONTENT_TLV, nullptr, bytes.data(), bytes.size(),
                            method, is_bootstrap);
    }
    int create(std::string_view text, const std::string& tlv) {
        lwm2m_uri uri = path(text);
        const std::string bytes = testing_bytes::from_hex(tlv);
        return object_create(&context, &uri, LWM2M_CONTENT_TLV, bytes.data(), bytes.size(),
                             is_bootstrap);
    }
    int execute(std::string_view text, std::string_view argument = "") {
        const lwm2m_uri uri = path(text);
        return object_execute(&context, &uri,
                              reinterpret_cast<const std::uint8_t*>(argument.data()),
                              argument.size());
    }
    int remove(std::string_view text) {
        const lwm2m_uri uri = path(text);
        return (is_bootstrap ? object_delete_bootstrap : object_delete)(&context, &uri);
    }

    // As an application does it; 1 is success.
    int set(std::string_view text, const lwm2m_value& value) {
        const lwm2m_uri uri = path(text);
        lwm2m_resource_info resource{};
        resource.id = uri.resource_id;
        resource.type = value.type;
        resource.value = value.value;
        lwm2m_instance_info instance{nullptr, uri.instance_id, 1, &resource};
        const lwm2m_data request{nullptr, uri.object_id, 1, &instance};
        lwm2m_object* const object = lwm2m_client::find_object(uri.object_id);
        return object->app_set(&request, object);
    }

    std::string links() {
        char text[kLwm2mLinkListSize];
        return {text, static_cast<std::size_t>(
                          object_getRegisterPayload(&context, context.servers, text, sizeof text))};
    }

    lwm2m_context context{};
    bool is_bootstrap = false;  // the requests are a bootstrap server's
    int factory_result = -1;    // while the factory's file is not read
    int list_result;

  private:
    static std::string refusal(std::uint8_t code) {
        return std::to_string(code >> 5) + ((code & 31) < 10 ? ".0" : ".") +
               std::to_string(code & 31);
    }
};

// It borrows the text.
inline lwm2m_value text_value(std::string_view text) {
    lwm2m_value value{};
    value.type = LWM2M_TYPE_STRING;
    value.value.buffer = {text.size(),
                          reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()))};
    return value;
}

// A resource with that text, as TLV in hexadecimal.
inline std::string text_tlv(std::uint8_t id, const std::string& text) {
    return testing_bytes::to_hex(std::string{'\xC8', char(id), char(text.size())} + text);
}

}  // namespace testing_objects
