// What the files of this folder share.
#pragma once

#include "dataservices/iot_app/lwm2m/service/service.h"
#include "m2m/at/lwm2m_client/id_map.h"
#include "m2m/at/lwm2m_client/lines.h"
#include "m2m/at/lwm2m_client/lwm2m_client.h"
#include "m2m/at/lwm2m_client/parameters.h"

namespace lwm2m_at {

using Parameters = at_handler_params;

struct Reporting {
    bool is_on, is_verbose;
};

struct Host {
    lwm2m_handle handle;  // 0: no application is registered
    bool begins_anew;     // it has restarted, and has answered no request yet
    Reporting events, requests;
};
extern Host host;

// 0 when there is an application, and the command has so many parameters.
int check(const Parameters& given, int least, int most);
inline int refused_if(int result) { return result != 0 ? kRefused : 0; }
void end_application();  // frees all that it has left here

// ---- events.cpp. The callbacks run with the client's locks: they copy and post.

int at_handler_lwm2m_cb(lwm2m_handle handle, lwm2m_info* message, void* user_data);
void on_change(lwm2m_handle handle, const lwm2m_data* data, int* status);

// ---- objects.cpp

int create_instances(const char* name, const Parameters& given);
int delete_instances(const char* name, const Parameters& given);
int get_values(const char* name, const Parameters& given);
int subscribe(const char* name, const Parameters& given);

// ---- records.cpp

int set_value(const char* name, const Parameters& given);
// From the last record of that object, which is used up. 0 or an `Error`.
int create_from_record(std::uint16_t object_id, std::uint16_t instance_id);
int hand_over_records();  // as the client's accounts, if there are any
void drop_records();
void drop_records(std::uint16_t object_id);

// ---- answers.cpp

// A server's request that waits for the host's answer. Its ids are the server's, but for the one
// that the host answers to: two servers may count alike.
struct Request {
    Request* next;
    std::uint16_t id;
    lwm2m_info info;  // without its payload and attributes
    lwm2m_uri path;
    std::uint32_t notifications;
    bool is_due;         // an observation that the host is to be told of once more
    std::uint32_t turn;  // in which it came, among requests and instances
    struct {
        std::uint32_t turn;
        std::uint16_t instance_id;
    } made;  // by the host, while this create waited; or `kNoId`
};
lwm2m_uri path_of_message(const lwm2m_info& message);
Request* keep_request(const lwm2m_info& message);  // null without memory
void forget_request(std::uint16_t id);
std::optional<std::uint16_t> end_observation(const lwm2m_info& cancel);  // what its id was
void forget_requests();
void note_created(std::uint16_t object_id, std::uint16_t instance_id);  // for a create's answer
// Likewise, unless the host makes a new one: it may have forgotten what a server had wanted before
// its restart, and choose that number again.
void note_brought_back(std::uint16_t object_id, std::uint16_t instance_id);
bool awaits_creation(std::uint16_t object_id);  // a server, of an instance that the host may choose
void forget_creations();                        // a host that has restarted answers none
// Once more, as soon as the client is awake: while it sleeps, it would refuse the answer.
void tell_observations(std::uint16_t object_id, std::uint16_t instance_id);
void tell_due_observations();
int refuse_request(const Request& request, std::uint8_t code);

int set_message_data(const char* name, const Parameters& given);
int send_message(const char* name, const Parameters& given);
inline constexpr std::uint32_t kAnswerSent = 0;  // the kind of what `conclude_answer` takes
int conclude_answer(const atfwd_payload& posted);

}  // namespace lwm2m_at
