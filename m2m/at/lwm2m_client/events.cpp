// From the client's callbacks, through the daemon's queue, to the host's unsolicited lines.
#include <algorithm>
#include <cstring>

#include "m2m/at/lwm2m_client/host.h"

using namespace lwm2m_client;
using namespace lwm2m_at;

namespace {

constexpr const char* kEvents[] = {
    "State Initial",
    "Bootstrap Required",
    "Bootstrap Completed",
    "Bootstrap Failed",
    "Registration Completed",
    "Registration Failed",
    "Device Reboot",
    "Device Factory Reset",
    "Device Rebootstrapping",
    "TX Message Max Retry Failure",
    "RX Message Internal Failure",
    "Sleep",
    "Wakeup",
    "Client Reset",
    "Lifetime Update",
    "Register Update",
    "Bootstrap Start",
    "Ack Message",
};
constexpr int kAcknowledged = 17;

constexpr const char* kRequests[] = {
    "",
    "Read",
    "Write Replace",
    "Write Partial Update",
    "Write Attribute",
    "Discover",
    "Execute",
    "Delete",
    "Observe",
    "Cancel Observe",
    "ACK MSG",
    "Internal Event",
    "Create",
    "Delete All",
};

// ---- In the queue: one of these records, and behind it the bytes that it points to

struct Message {
    lwm2m_info info;
    lwm2m_write_attributes attributes;
};

struct Changed {
    lwm2m_uri path;
    lwm2m_value value;
};

// `point(record, bytes)` leads the copy to its own bytes.
template <class Record, class Point>
int post(atfwd_cmd_type event, std::uint32_t kind, lwm2m_handle handle, const Record& record,
         std::span<const std::uint8_t> bytes, Point point) {
    auto* const copy = static_cast<Record*>(heap::malloc(sizeof record + bytes.size()));
    if (copy == nullptr) return kNoMemory;
    auto* const behind = reinterpret_cast<std::uint8_t*>(copy + 1);
    std::ranges::copy(bytes, behind);
    point(*copy = record, behind);
    return at_handler_post(event, {kind, nullptr, reinterpret_cast<char*>(copy), 0, handle});
}

// Null when it was meant for an application that has ended.
template <class Record>
const Record* unpack(const atfwd_payload& posted) {
    return posted.last == host.handle ? reinterpret_cast<const Record*>(posted.parameters)
                                      : nullptr;
}

int tell(const char* name, const Text& text) {
    return text.ok() && atfwd_send_urc(name, text.c_str()) == 0 ? 0 : kNoMemory;
}

int tell_value(const char* name, const lwm2m_uri& path, const lwm2m_value& value) {
    return value_lines(path, value, [=](const char* line) { atfwd_send_urc(name, line); });
}

Text named(const Reporting& reporting, int number, const char* text) {
    Text line;
    reporting.is_verbose ? line.add("\"%s\"", text) : line.add("%d", number);
    return line;
}

// ---- Requests

void add_attributes(Text& line, const lwm2m_write_attributes& it) {
    const auto add = [&](lwm2m_attribute which, const char* name, auto value) {
        if (((it.set | it.clear) & which) == 0) return;
        line.add("%s=", name);
        if constexpr (std::is_integral_v<decltype(value)>) {
            if ((it.set & which) != 0) line.add("%u", value);
        } else {
            if ((it.set & which) != 0) line.add_float(value);
        }
        line.add(";");
    };
    line.add(",");
    add(LWM2M_ATTRIBUTE_PMIN, "pmin", it.pmin);
    add(LWM2M_ATTRIBUTE_PMAX, "pmax", it.pmax);
    add(LWM2M_ATTRIBUTE_GT, "gt", it.greater_than);
    add(LWM2M_ATTRIBUTE_LT, "lt", it.less_than);
    add(LWM2M_ATTRIBUTE_ST, "st", it.step);
}

// The values of a write or a create, with the host's ids.
class Written {
  public:
    Written() = default;
    ~Written() { value_array_free(count_, values_); }
    Written(const Written&) = delete;

    int decode(const lwm2m_info& message, Request& request) {
        const std::uint8_t type = message.msg_type;
        const bool has_values =
            type == LWM2M_MSG_WRITE || type == LWM2M_MSG_PARTIAL_WRITE || type == LWM2M_MSG_CREATE;
        if (!has_values || message.payload_length == 0) return 0;
        const lwm2m_obj_info path{message.obj_mask, message.object_id, message.instance_id,
                                  message.resource_id, message.resource_instance_id};
        const int result =
            dxi_Net_LWM2M_Decode_Data(host.handle, &path, message.payload, message.payload_length,
                                      message.content_format, &values_, &count_);
        if (result != 0) return result == LWM2M_UNSUPPORTED ? kUnknownFormat : kRefused;
        resources_ = {values_, count_};
        if (request.path.has(LWM2M_URI_INSTANCE)) instance_id_ = message.instance_id;
        if (count_ == 1 && values_->type == LWM2M_TYPE_OBJECT_INSTANCE) {
            resources_ = {values_->value.children.array, values_->value.children.count};
            if (instance_id_ == kNoId) {
                request.info.instance_id = instance_id_ = values_->id;
                request.info.obj_mask |= LWM2M_URI_INSTANCE;
            }
        }
        if (request.path.has(LWM2M_URI_RESOURCE_INSTANCE)) return 0;
        return lwm2m_id_map_resources(message.object_id, kToHost, resources_);
    }

    int tell_host(const lwm2m_uri& path) const {
        for (const lwm2m_value& value : resources_) {
            lwm2m_uri named_path = path_of(path.object_id, instance_id_, value.id);
            if (path.has(LWM2M_URI_RESOURCE_INSTANCE)) named_path = path;
            if (const int error = tell_value("+M2MREQ", named_path, value)) return error;
        }
        return 0;
    }

  private:
    lwm2m_value* values_ = nullptr;
    std::uint32_t count_ = 0;
    std::span<lwm2m_value> resources_;
    std::uint16_t instance_id_ = kNoId;  // of a create: the host is to choose
};

// What a server reads whose request the host cannot be told of; 0: nothing.
std::uint8_t refusal_for(int error) {
    switch (error) {
        case kConflict:
            return coap::kNotFound;
        case kRefused:
            return coap::kBadRequest;
        case kUnknownFormat:
            return coap::kUnsupportedFormat;
        default:
            return 0;
    }
}

Text headline(const lwm2m_info& message, std::uint16_t id) {
    Text line = named(host.requests, message.msg_type, kRequests[message.msg_type]);
    line.add(", %d", id);
    return line;
}

int present(const lwm2m_info& message, Request& request) {
    lwm2m_uri path = request.path;
    if (const int error = lwm2m_id_map_uri(&path, kToHost)) return error;
    Written written;
    if (const int error = written.decode(message, request)) return error;
    if (!host.requests.is_on) return 0;

    Text line = headline(message, request.id);
    line.add(",").add_path(path);
    if (message.attributes != nullptr) add_attributes(line, *message.attributes);
    if (const int error = tell("+M2MREQ", line.add("\n"))) return error;
    return written.tell_host(path);
}

}  // namespace

int lwm2m_at::at_handler_lwm2m_cb(lwm2m_handle handle, lwm2m_info* message, void*) {
    const Message record{*message,
                         message->attributes ? *message->attributes : lwm2m_write_attributes{}};
    return post(kAtfwdLwm2mEvent, message->msg_type, handle, record,
                {message->payload, message->payload != nullptr ? message->payload_length : 0},
                [](Message& copy, std::uint8_t* bytes) {
                    copy.info.payload = bytes;
                    if (copy.info.attributes != nullptr) copy.info.attributes = &copy.attributes;
                });
}

void lwm2m_at::on_change(lwm2m_handle handle, const lwm2m_data* data, int* status) {
    const lwm2m_value value = as_value(*data->instances->resources);
    const Changed record{path_of(data->id, data->instances->id, value.id), value};
    std::span<const std::uint8_t> own;
    if (value.has_buffer()) own = {value.value.buffer.bytes, value.value.buffer.length};
    *status =
        post(kAtfwdObjectChanges, 0, handle, record, own, [](Changed& copy, std::uint8_t* bytes) {
            if (copy.value.has_buffer()) copy.value.value.buffer.bytes = bytes;
        });
}

int lwm2m_at_event_urc(const atfwd_payload& posted) {
    const Message* const message = unpack<Message>(posted);
    if (message == nullptr) return kNoApplication;
    const bool is_acknowledgement = message->info.msg_type == LWM2M_MSG_ACKNOWLEDGEMENT;
    const int event = is_acknowledgement ? kAcknowledged : message->info.event;
    if (event == LWM2M_EVENT_FACTORY_RESET || event == LWM2M_EVENT_RESTART) end_application();
    if (event == LWM2M_EVENT_AWAKE || event == LWM2M_EVENT_REGISTERED) tell_due_observations();
    if (!host.events.is_on) return 0;
    Text line = named(host.events, event, kEvents[event]);
    if (is_acknowledgement) line.add(", %d", message->info.coap_message_id);
    return tell("+M2MEVENT", line.add("\n"));
}

int lwm2m_at_req_urc(const atfwd_payload& posted) {
    if (posted.kind == kAnswerSent) return conclude_answer(posted);
    const Message* const message = unpack<Message>(posted);
    if (message == nullptr) return kNoApplication;
    const lwm2m_info& info = message->info;
    // A bootstrap server's delete of all, and a reset: they name no path, and need no answer.
    if (info.msg_type == LWM2M_MSG_DELETE_ALL || (info.obj_mask & LWM2M_URI_OBJECT) == 0) {
        const std::uint16_t id = end_observation(info).value_or(info.coap_message_id);
        return host.requests.is_on ? tell("+M2MREQ", headline(info, id).add("\n")) : 0;
    }

    Request* const request = keep_request(info);
    if (request == nullptr) return kNoMemory;
    const int error = present(info, *request);
    if (const std::uint8_t refusal = refusal_for(error)) refuse_request(*request, refusal);
    if (error != 0) forget_request(request->id);
    return error;
}

int lwm2m_at_objchanges_urc(const atfwd_payload& posted) {
    const Changed* const change = unpack<Changed>(posted);
    return change != nullptr ? tell_value("+M2MOBJCHANGES", change->path, change->value)
                             : kNoApplication;
}
