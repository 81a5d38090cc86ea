// An application inside the image, for tests of the running client (client/testing.h).
#pragma once

#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/service/service.h"

namespace testing_service {

// Gives tests an application that talks to the running client through its `dxi_Net_LWM2M` calls,
// and starts that client with one or two servers. Registration passes the object's own address,
// and the callback keeps the newest message in `last` and adds a short code to `heard`. `answer`
// and `send` take the token and path from `last`, so they reply to whatever came in most recently.
// `hears` waits for a code, `news` takes the codes away. A test body given to `run_served` creates
// its applications once the client is up.
struct Application {
    Application() { begin(); }
    ~Application() { dxi_Net_LWM2M_DeRegister_App(handle); }
    // The client holds the address of the registered object, and the destructor gives the handle
    // back. A copy would hear nothing and would give the same handle back a second time.
    Application(const Application&) = delete;

    // Also anew, when the client has forgotten it.
    void begin() {
        // Without captures the lambda converts to a plain function pointer. The object comes back
        // as `self`, which is the `this` passed below.
        const auto hear = [](lwm2m_handle, lwm2m_info* message, void* self) {
            auto& it = *static_cast<Application*>(self);
            // A shallow copy: the token in `msg_id` comes along, but `payload` still points to
            // memory that this object does not own.
            it.last = *message;
            // The last two bytes of `msg_id` are the server's short id, so an id of 6 bytes leaves
            // a token of 4. An id of two bytes or fewer leaves `ended` as it was.
            if (message->msg_type == LWM2M_MSG_CANCEL_OBSERVE && message->msg_id_len > 2)
                it.ended.assign(message->msg_id, message->msg_id + message->msg_id_len - 2);
            // Codes follow each other without a separator, as in "m5e13", so a search for "e1"
            // also finds "e13".
            it.heard += message->msg_type == LWM2M_MSG_EVENT
                            ? "e" + std::to_string(message->event)
                            : "m" + std::to_string(message->msg_type);
            return 0;
        };
        EXPECT_EQ(dxi_Net_LWM2M_Register_App_Cb(&handle, this, hear), 0);
    }

    int create(std::uint16_t object, std::uint16_t instance) const {
        lwm2m_instance_info one{nullptr, instance, 0, nullptr};
        const lwm2m_data data{nullptr, object, 1, &one};
        return dxi_Net_LWM2M_Create_Object_Instance_new(handle, &data);
    }
    // With the values of all resources that are named: integers, booleans, or for "s" a text.
    int create(std::uint16_t object, std::uint16_t instance,
               const std::vector<std::pair<std::uint16_t, lwm2m_value_type>>& named) const {
        // Static, as the buffer holds only a pointer to it. The length of 1 leaves out the closing
        // zero.
        static std::uint8_t text[] = "a";
        // Has its full size from the start: the `next` pointers lead into it, and growing would
        // move the elements.
        std::vector<lwm2m_resource_info> all(named.size());
        for (std::size_t i = 0; i < all.size(); ++i) {
            all[i] = {};
            std::tie(all[i].id, all[i].type) = named[i];
            if (all[i].type == LWM2M_TYPE_STRING) all[i].value.buffer = {1, text};
            all[i].next = i + 1 < all.size() ? &all[i + 1] : nullptr;
        }
        lwm2m_instance_info one{nullptr, instance, static_cast<std::uint16_t>(all.size()),
                                all.data()};
        const lwm2m_data data{nullptr, object, 1, &one};
        return dxi_Net_LWM2M_Create_Object_Instance_new(handle, &data);
    }
    int create_software(std::uint16_t instance) const {
        return create(9, instance,
                      {{0, LWM2M_TYPE_STRING},
                       {1, LWM2M_TYPE_STRING},
                       {7, LWM2M_TYPE_INTEGER},
                       {9, LWM2M_TYPE_INTEGER},
                       {12, LWM2M_TYPE_BOOLEAN}});
    }
    int remove(std::uint16_t object, std::uint16_t instance) const {
        const lwm2m_id_info one{nullptr, 2, object, instance, 0};
        const lwm2m_observe_info paths{1, &one};
        return dxi_Net_LWM2M_Delete_Object_Instance_new(handle, &paths);
    }
    // Sends one resource of one instance, which is as much as `check_setting` lets through. The
    // number goes into `integer` whatever `type` says.
    int set(const lwm2m_uri& path, lwm2m_value_type type, std::int64_t number) const {
        lwm2m_resource_info resource{};
        resource.id = path.resource_id;
        resource.type = type;
        resource.value.integer = number;
        lwm2m_instance_info one{nullptr, path.instance_id, 1, &resource};
        const lwm2m_data data{nullptr, path.object_id, 1, &one};
        return dxi_Net_LWM2M_Set_new(handle, &data);
    }
    int order(std::uint8_t type) const {
        const lwm2m_config_data request{0, type, nullptr};
        return dxi_Net_LWM2M_Config_Bootstrap_Info(handle, &request);
    }

    int observe(const lwm2m_uri& path, lwm2m_observe_callback take) const {
        const lwm2m_id_info one{nullptr, static_cast<std::uint8_t>(path.flags), path.object_id,
                                path.instance_id, path.resource_id};
        const lwm2m_observe_info request{1, &one};
        return dxi_Net_LWM2M_Observe_new(handle, take, &request);
    }

    // Any message heard in between, a cancellation or an event too, replaces `last` and with it
    // the request that is answered. Fields not set here stay zero.
    lwm2m_app_data answer(std::uint8_t code) const {
        lwm2m_app_data data{};
        data.msg_type = LWM2M_APP_RESPONSE;
        data.obj_mask = last.obj_mask;
        data.object_id = last.object_id;
        data.code = code;
        data.msg_id_len = last.msg_id_len;
        std::ranges::copy(last.msg_id, data.msg_id);
        return data;
    }
    int send(std::uint8_t code, bool is_confirmable) const {  // to the last request
        lwm2m_app_data data = answer(code);
        data.is_confirmable = is_confirmable;
        return dxi_Net_LWM2M_Send_Message(handle, &data);
    }

    std::string news() { return std::exchange(heard, ""); }
    // Searches everything since the last `news` and takes nothing away, so an old code satisfies
    // it at once unless `news` is called first.
    bool hears(int seconds, std::string_view what) const {
        return testing_client::within(seconds, [&] { return heard.find(what) != heard.npos; });
    }
    void see_restart() {  // of the client, which it orders; then it begins anew
        news();
        lwm2m_client::raise(LWM2M_RESTART_IND);
        // A failed assertion leaves only this method, before `begin`. The caller goes on unless it
        // checks for a fatal failure.
        ASSERT_TRUE(hears(20, "e13"));
        ASSERT_TRUE(testing_client::within(20, lwm2m_client::is_ready));
        begin();
    }

    lwm2m_handle handle = 0;
    lwm2m_info last{};
    std::string heard;
    std::string ended;  // the token of the last observation that has
};

// The client, registered with the server 101, and 102 if there is a second one.
inline void run_served(const std::function<void(testing_client::Manager&)>& body,
                       testing_client::Factory factory = {}) {
    lwm2m_service_connect();
    // Appended without a separator, so settings that a test brings along must end with their own
    // semicolon.
    factory.config += "ACK_TIMEOUT=100000;SESSION_TIMEOUT=100000;";
    testing_client::run_managed(body, factory);
}
inline void run_served(
    const std::function<void(testing_client::Manager& one, testing_client::Manager& two)>& body,
    testing_client::Factory factory = {}) {
    lwm2m_service_connect();
    testing_client::run([&] {
        // Both servers come before the start, since the client's configuration needs their
        // addresses.
        testing_client::Manager one, two;
        factory.config += "ACK_TIMEOUT=100000;SESSION_TIMEOUT=100000;";
        factory.uri = one.uri();
        factory.lifetime = 86400;
        factory.documents += testing_client::second_server(two.uri());
        testing_client::start(factory);
        // Takes both registrations out of the queues, so that `body` sees only what follows. If
        // one is missing, `body` does not run.
        ASSERT_TRUE(one.next(60).starts_with("POST /rd?"));
        ASSERT_TRUE(two.next(60).starts_with("POST /rd?"));
        body(one, two);
    });
}

}  // namespace testing_service
