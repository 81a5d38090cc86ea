// The requests of a registered server, and values that change on the device.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "core/services/utils/queue.h"
#include "dataservices/iot_app/lwm2m/engine/applications.h"

namespace lwm2m_client {

// What a handler may answer in place of a code.
inline constexpr std::uint8_t kAnswerLater = 0;
inline constexpr std::uint8_t kNoAnswer = 1;

// A read or observe of the Location object that waits for a position.
struct LocationRead {
    q_link_type link;
    bool is_observation;
    lwm2m_uri path;
    std::uint16_t format;
    std::uint16_t accepted;  // `LWM2M_CONTENT_UNSUPPORTED` when the request names none
    std::uint16_t short_id;
    coap::Tag token;
};
// Made by the client for each of its lives. Whoever takes a record frees it.
extern q_type location_reads;

inline bool asks_for_links(const coap_message& request) {
    return request.accept_count != 0 && request.accept[0] == LWM2M_CONTENT_LINK;
}

// For applications: the request's path, token, format and payload, which it borrows.
lwm2m_info describe_request(lwm2m_message_type type, const lwm2m_uri& path,
                            const lwm2m_server& server, const coap_message& request);

}  // namespace lwm2m_client

// For the client's own objects, and for those of applications. The response comes with its type,
// id and token; its code is the result.
std::uint8_t dm_handleRequest(lwm2m_context* context, lwm2m_uri* path, lwm2m_server* server,
                              const coap_message* request, coap_message* response);
std::uint8_t dm_handleApplicationRequest(lwm2m_context* context, lwm2m_uri* path,
                                         lwm2m_server* server, const coap_message* request,
                                         coap_message* response);

// From the items of a query, such as "pmin=10", or "pmin" to clear it. 0 or -1.
int dm_parseAttributes(const coap_option_node* query, lwm2m_attributes* out);

// Gives the object a resource's new value, and tells its observers. 2.04, or why not.
std::uint8_t handle_value_changed(lwm2m_context* context, const lwm2m_uri* path, const char* text,
                                  std::size_t length);
// The same by the path's text; 0 when that is none, or the client does not run.
std::uint8_t lwm2m_set_resource_text(const char* path, std::string_view text);
