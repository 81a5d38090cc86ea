// Values on their way from an object into a message.
#pragma once

#include <cstdint>
#include <optional>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/engine/object.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"

namespace lwm2m_client {

// For a scope, requests are checked against that server's rights.
class Serving {
  public:
    Serving(lwm2m_context* context, lwm2m_server* server) : context_(context) {
        context->current_server = server;
    }
    ~Serving() { context_->current_server = nullptr; }
    Serving(const Serving&) = delete;
    Serving& operator=(const Serving&) = delete;

  private:
    lwm2m_context* const context_;
};

// Owns the values and their payload.
struct Reading {
    explicit Reading(const lwm2m_uri& what) : path(what) {}
    ~Reading() { value_array_free(count, values); }
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

    // Either the first, or the other two in turn. They answer 2.05 or why not.
    std::uint8_t read(lwm2m_context* context, lwm2m_server* server, std::uint16_t wanted);
    std::uint8_t fetch(lwm2m_context* context, lwm2m_server* server);
    std::uint8_t serialize(std::uint16_t wanted);

    // Whoever accepts only text, or only opaque, can have nothing but one plain resource.
    bool suits(std::uint16_t accepted) const;
    void put_into(coap_message& message);  // which takes the payload

    const lwm2m_uri path;
    int count = 0;
    lwm2m_value* values = nullptr;
    std::uint16_t format = LWM2M_CONTENT_TEXT;
    heap::Ptr<std::uint8_t> payload;
    std::size_t length = 0;
};

// The bits of the integer or double that a resource's path has read; none for anything else.
std::optional<std::uint64_t> number_in(const lwm2m_uri& path, int count, const lwm2m_value* values);

}  // namespace lwm2m_client
