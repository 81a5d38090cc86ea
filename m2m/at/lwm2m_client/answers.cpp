// The requests that wait for the host, and the answer that it builds for one of them.
#include <algorithm>
#include <cstring>
#include <tuple>
#include <utility>

#include "core/kernel/start_thread.h"
#include "dataservices/iot_app/lwm2m/engine/context.h"
#include "m2m/at/lwm2m_client/host.h"

using namespace lwm2m_client;

namespace lwm2m_at {
namespace {

constexpr std::uint8_t kCodes[] = {0,   65,  66,  68,  69,  128, 129, 130,
                                   131, 132, 133, 134, 136, 141, 143, 160};
// As a type in add_item this number says that the text holds attributes and not a value.
constexpr std::uint32_t kAttributeText = 10;  // beside the types of values
// A server may write a schedule of 60 values one by one, and read them back without waiting.
constexpr int kMostRequests = 256;
// Of one answer; each takes two bytes of its datagram at least.
constexpr int kMostItems = kLwm2mLongestPayload / 2;

// The list owns its entries. Any call that forgets a request may free the one a caller holds, so
// pointers into the list must not be kept across such calls.
Request* requests;  // the newest first
// Counts kept requests and created instances on one scale, so that name_instance can tell which
// came first.
std::uint32_t last_turn;

// There is one draft for all requests, and its id says whose it is. Starting an answer for another
// request throws the old draft away.
struct Draft {
    std::optional<std::uint16_t> id;  // of its request
    lwm2m_value object;               // with instances, resources and their instances below it
    lwm2m_write_attributes* attributes;
    int items;  // below the object, and attributes
} draft;
// The value that is still arriving in parts. It joins the draft only when its last part is there.
Pieces pieces;

void drop_draft() {
    pieces.drop();
    value_clear(&draft.object);
    // The next entry is read before the current one is freed.
    while (draft.attributes != nullptr)
        heap::free(std::exchange(draft.attributes, draft.attributes->next));
    // Clears the id too, so that encode_draft reports kNoData instead of sending an empty answer.
    draft = {};
}

Request* find_request(std::uint32_t id) {
    Request* request = requests;
    while (request != nullptr && request->id != id) request = request->next;
    return request;
}

// The same server, with the same token.
bool has_same_sender(const Request& request, const lwm2m_info& message) {
    // The lengths are compared first, so that only the used part of the tokens is looked at.
    return request.info.msg_id_len == message.msg_id_len &&
           std::memcmp(request.info.msg_id, message.msg_id, message.msg_id_len) == 0;
}

bool is_observation(const Request& request) { return request.info.msg_type == LWM2M_MSG_OBSERVE; }
Request* find_observation(const lwm2m_info& message) {
    Request* request = requests;
    while (request != nullptr && !(is_observation(*request) && has_same_sender(*request, message)))
        request = request->next;
    return request;
}
bool is_discover(const Request& request) { return request.info.msg_type == LWM2M_MSG_DISCOVER; }
// The kinds of request whose answer can carry data. add_item refuses the others, and send_answer
// encodes a draft only for these.
bool wants_data(const Request& request) {
    return request.info.msg_type == LWM2M_MSG_READ || is_discover(request) ||
           is_observation(request);
}

bool is_create(const Request& request, std::uint16_t object_id) {
    return request.info.msg_type == LWM2M_MSG_CREATE && request.info.object_id == object_id;
}
bool names_instance(const Request& request) {
    return (request.info.obj_mask & LWM2M_URI_INSTANCE) != 0;
}
// False until an instance has been noted, and false again once that instance is gone.
bool has_made(const Request& create) {
    return lwm2m_instance_exists(create.info.object_id, create.made.instance_id);
}

// The host does not say which instance answers which create. So the one that it answers first gets
// the first that was made behind it and that no answer has named, or else an earlier one. Of those
// behind it, the one whose number another create asks for comes last: the host may have chosen that
// number before it read so.
void name_instance(Request& create) {
    Request* first = nullptr;
    const auto distance = [&](const Request& it) {
        // Unsigned on purpose. With the create at turn 5, an instance made at 7 has the distance
        // 2; one made at 4 wraps round to 4294967295, lies above INT32_MAX and sorts behind all
        // that came later.
        const std::uint32_t turns = it.made.turn - create.turn;
        // Compared from left to right: made after the create, then not asked for by number, then
        // the nearest.
        return std::tuple(turns > INT32_MAX, names_instance(it), turns);
    };
    for (Request& request : each(requests)) {
        if (!is_create(request, create.info.object_id) || !has_made(request)) continue;
        if (first == nullptr || distance(request) < distance(*first)) first = &request;
    }
    // A create that already names its instance keeps it. Without any instance the answer goes out
    // with the path as the server sent it.
    if (first == nullptr || names_instance(create)) return;
    // The other create gets what was noted for this one, so no instance is lost. If both are the
    // same request, nothing changes.
    std::swap(first->made, create.made);
    create.info.obj_mask |= LWM2M_URI_INSTANCE;
    // The note is cleared as the number moves into the path, so that no later answer can take the
    // same instance.
    create.info.instance_id = std::exchange(create.made.instance_id, kNoId);
}

// Requests that the host leaves unanswered must not fill the heap. Observations are never
// forgotten: their server would not ask again. The client has a limit for them.
void make_room() {
    int count = 0;
    const Request* oldest = nullptr;
    // The newest come first, so the last one that is not an observation is the oldest.
    for (const Request& request : each(requests)) {
        if (is_observation(request)) continue;
        oldest = &request;
        ++count;
    }
    // Runs before the new request is added: with 256 waiting, one goes and the new one makes 256
    // again.
    if (count >= kMostRequests) forget_request(oldest->id);
}

// ---- The draft

std::span<lwm2m_value> children_of(const lwm2m_value& parent) {
    // A plain value has no children and gives an empty span. The span points into the draft, so
    // adding a child to the same parent makes it invalid.
    if (!parent.is_container()) return {};
    return {parent.value.children.array, parent.value.children.count};
}

// Made when it is not there; null without memory.
lwm2m_value* child_of(lwm2m_value& parent, lwm2m_value_type type, std::uint16_t id) {
    // The type is what the parent becomes, not the child: a plain value that gets a child turns
    // into a container. If the child is already there, nothing changes.
    const std::span children = children_of(parent);
    const auto found = std::ranges::find(children, id, &lwm2m_value::id);
    if (found != children.end()) return &*found;
    // The array grows by one and moves, so pointers to the other children of this parent are no
    // longer valid afterwards. The old array stays untouched if there is no memory.
    lwm2m_value* const larger = value_array_new(children.size() + 1);
    if (larger == nullptr) return nullptr;
    ++draft.items;
    std::ranges::copy(children, larger);
    // The copies above have taken over what the children own, so only the old array is freed and
    // its values are not cleared. A plain value gives up its own contents instead.
    parent.is_container() ? heap::free(children.data()) : value_clear(&parent);
    parent.type = type;
    parent.value.children = {children.size() + 1, larger};
    larger[children.size()].id = id;
    return &larger[children.size()];
}

// Walks down the path and makes each level that is not there yet. A path without an instance gives
// the object itself. After a failure the levels already made stay in the draft.
lwm2m_value* node_at(const lwm2m_uri& path) {
    lwm2m_value* node = &draft.object;
    if (path.has(LWM2M_URI_INSTANCE)) {
        node = child_of(*node, LWM2M_TYPE_OBJECT, path.instance_id);
        // An instance is marked as one even when no resource follows, as it would otherwise get
        // its type only with its first child.
        if (node != nullptr) node->type = LWM2M_TYPE_OBJECT_INSTANCE;
    }
    if (node != nullptr && path.has(LWM2M_URI_RESOURCE))
        node = child_of(*node, LWM2M_TYPE_OBJECT_INSTANCE, path.resource_id);
    if (node != nullptr && path.has(LWM2M_URI_RESOURCE_INSTANCE))
        node = child_of(*node, LWM2M_TYPE_MULTIPLE_RESOURCE, path.resource_instance_id);
    return node;
}

// The path must be at least as deep as the whole and agree with it on each level that the whole
// has: /3/0/1 is inside /3/0, but /3 is not.
bool is_inside(const lwm2m_uri& path, const lwm2m_uri& whole) {
    return (path.flags & whole.flags) == whole.flags && path.object_id == whole.object_id &&
           (!whole.has(LWM2M_URI_INSTANCE) || path.instance_id == whole.instance_id) &&
           (!whole.has(LWM2M_URI_RESOURCE) || path.resource_id == whole.resource_id) &&
           (!whole.has(LWM2M_URI_RESOURCE_INSTANCE) ||
            path.resource_instance_id == whole.resource_instance_id);
}

bool take_attribute(std::string_view item, lwm2m_write_attributes& to, std::uint32_t& dimension) {
    const std::string_view name = take_until(item, '=');
    // The bit is set and the field written even when the number is bad. That does no harm, as
    // add_attributes throws everything away after a failure.
    const auto take = [&](std::uint8_t which, auto& field, const auto& parsed) {
        to.set |= which;
        field = parsed.value_or(0);
        return parsed.has_value();
    };
    if (name == "pmin") return take(LWM2M_ATTRIBUTE_PMIN, to.pmin, to_number(item));
    if (name == "pmax") return take(LWM2M_ATTRIBUTE_PMAX, to.pmax, to_number(item));
    if (name == "gt") return take(LWM2M_ATTRIBUTE_GT, to.greater_than, to_float(item));
    if (name == "lt") return take(LWM2M_ATTRIBUTE_LT, to.less_than, to_float(item));
    if (name == "st") return take(LWM2M_ATTRIBUTE_ST, to.step, to_float(item));
    // The dimension has no bit in the set. It is handed back separately, since it shapes the tree
    // and is not an attribute to store.
    return name == "dim" && take(0, dimension, to_number(item, UINT8_MAX));
}

int add_attributes(const lwm2m_uri& path, std::string_view quoted) {
    auto text = to_text(quoted);
    if (!text) return kBadParameter;
    lwm2m_write_attributes parsed{};
    std::uint32_t dimension = 0;
    // The whole text is read before the draft is touched, so a mistake in the last attribute
    // leaves nothing of the earlier ones behind.
    while (!text->empty()) {
        if (!take_attribute(take_until(*text, ';'), parsed, dimension)) return kBadParameter;
    }
    if (dimension != 0 && !path.has(LWM2M_URI_RESOURCE)) return kBadParameter;
    lwm2m_value* const node = node_at(path);
    if (node == nullptr) return kNoMemory;
    if (dimension != 0) {
        lwm2m_value* const instances = value_array_new(dimension);
        if (instances == nullptr) return kNoMemory;
        // A dimension replaces what the resource had with that many empty instances.
        value_clear(node);
        value_set_instances(instances, dimension, node);
        // Instances without values weigh less than other items: a dimension of 20 counts as 2.
        draft.items += dimension / 8;
    }
    auto* const entry = static_cast<lwm2m_write_attributes*>(heap::malloc(sizeof parsed));
    if (entry == nullptr) return kNoMemory;
    ++draft.items;
    *entry = parsed;
    entry->obj_mask = path.flags;
    entry->object_id = path.object_id;
    entry->instance_id = path.instance_id;
    entry->resource_id = path.resource_id;
    // The draft owns the entry from here on, and drop_draft frees it.
    entry->next = std::exchange(draft.attributes, entry);
    return 0;
}

int add_value(const lwm2m_uri& path, std::uint32_t type, std::string_view text,
              std::uint32_t remaining) {
    if (!path.has(LWM2M_URI_RESOURCE)) return kBadPath;
    if (const int error = pieces.add(path, type, text, remaining)) return error;
    // More parts are to come, so this one is a success that does not show in the tree yet.
    if (pieces.is_open()) return 0;
    lwm2m_value value = pieces.take();
    const bool fits = !value.has_buffer() || value.value.buffer.length <= kLwm2mLongestPayload;
    lwm2m_value* const node = fits ? node_at(path) : nullptr;
    // A value that is too long for a payload gets the same error as a lack of memory. It has left
    // the pieces by now, so it must be discarded here.
    if (node == nullptr) return discard(value), kNoMemory;
    // The assignment below overwrites the whole node, so its id has to be carried over first. What
    // the node held before is cleared, and a second value for the same path replaces the first.
    value.id = node->id;
    value_clear(node);
    *node = value;
    return 0;
}

int add_item(const Parameters& given) {
    if (const int error = check(given, 2, 5)) return error;
    // A type without its text means nothing. Two parameters only name a path, four bring a text,
    // and a fifth says how much of it is still to come.
    if (given.count == 3) return kBadCount;
    const auto id = to_number(given[0], UINT16_MAX);
    auto path = to_path(given[1]);
    const auto type = given.count > 2 ? to_number(given[2], kAttributeText) : 0;
    const auto remaining = given.count == 5 ? to_number(given[4]) : 0;
    if (!id || !path || !type || !remaining) return kBadParameter;
    const Request* const request = find_request(*id);
    if (request == nullptr) return kUnknownMessage;
    if (!wants_data(*request)) return kNoData;
    // The request has its path from the server's message, so the host's path is mapped to the
    // server's side before the two are compared.
    if (const int error = lwm2m_id_map_uri(&*path, kToServer)) return error;
    if (!is_inside(*path, request->path)) return kBadPath;

    const bool is_value = given.count > 2 && *type != kAttributeText;
    // While a value is open, only a value for the same request may follow. This must come before
    // the draft is dropped, or a stray command would destroy the half-joined value.
    if (pieces.is_open() && (draft.id != id || !is_value)) return kNoContinuation;
    if (draft.id != id) drop_draft();
    draft.id = *id;
    // Looks at what is there before this item. One path may add several levels, so the count can
    // end a little above the limit.
    if (draft.items >= kMostItems) return kNoMemory;
    if (is_value) return add_value(*path, *type, given[3], *remaining);
    // Attributes and bare paths have a place only in the answer to a discover, and they come in
    // one piece.
    if (!is_discover(*request) || *remaining != 0) return kBadParameter;
    if (given.count > 2) return add_attributes(*path, given[3]);
    return node_at(*path) != nullptr ? 0 : kNoMemory;
}

// ---- Sending

constexpr std::uint16_t kSendingPriority = 180;
constexpr std::uint32_t kSendingStack = 16384;

// An answer on its way. It has a thread of its own, as it may have to shake hands with a server
// that is silent for minutes; then it goes through the daemon's queue to `conclude_answer`.
struct Sending {
    const char* command;
    // The handle at the time of sending. If it differs later, conclude_answer leaves the requests
    // alone.
    lwm2m_handle handle;
    // An id and not a pointer, as the request may be forgotten while the answer is on its way.
    std::uint16_t request;
    bool goes_on;  // as an observation
    lwm2m_app_data data;
    int result;
};
// True from just before the thread starts until the result has been dealt with. Until then
// send_message refuses another answer.
bool is_sending;

void send_in_thread(void* argument) {
    auto* const sending = static_cast<Sending*>(argument);
    sending->result = dxi_Net_LWM2M_Send_Message(sending->handle, &sending->data);
    heap::free(const_cast<std::uint8_t*>(std::exchange(sending->data.payload, nullptr)));
    // The command and the result are copied before this, because the structure must not be read
    // again once it has been posted.
    const char* const command = sending->command;
    const bool is_sent = sending->result == 0;
    const atfwd_payload posted{kAnswerSent, nullptr, reinterpret_cast<char*>(sending), 0, 0};
    if (at_handler_post(kAtfwdLwm2mEvent, posted) == 0) return;
    // The queue did not take the result, so the host gets its reply from this thread. The request
    // and the draft then stay as they are.
    is_sending = false;
    atfwd_send_resp(command, nullptr, is_sent ? kAtfwdSuccess : kAtfwdError);
}

// Takes the payload over.
int start_sending(const char* command, const Request& request, const lwm2m_app_data& data,
                  bool goes_on) {
    // Owned from the first line, so that the payload is freed if anything below fails.
    heap::Ptr<std::uint8_t> payload(const_cast<std::uint8_t*>(data.payload));
    heap::Ptr<Sending> sending(static_cast<Sending*>(heap::malloc(sizeof(Sending))));
    if (sending == nullptr) return kNoMemory;
    *sending = {command, host.handle, request.id, goes_on, data, 0};
    kron_thread_t thread;
    // Set before the start: the thread may be done before start_thread returns, and setting it
    // afterwards would block all further answers.
    is_sending = true;
    if (start_thread(&thread, "M2MSENDMSG", kSendingPriority, kSendingStack, send_in_thread,
                     sending.get()) != 0) {
        is_sending = false;
        return kNoMemory;
    }
    // The thread frees the payload now, and the structure travels on with the result. Only the
    // ownership is given up here, since both may already be in use.
    payload.release();
    sending.release();
    return 0;
}

// Repeats the token and the path of the request, which is how the server knows what is being
// answered.
lwm2m_app_data message_for(const Request& request, std::uint8_t code) {
    const lwm2m_info& info = request.info;
    lwm2m_app_data data{};
    data.msg_type = LWM2M_APP_RESPONSE;
    data.obj_mask = info.obj_mask;
    data.object_id = info.object_id;
    data.instance_id = info.instance_id;
    data.resource_id = info.resource_id;
    data.resource_instance_id = info.resource_instance_id;
    data.code = code;
    data.is_confirmable = true;
    data.msg_id_len = info.msg_id_len;
    std::ranges::copy(info.msg_id, data.msg_id);
    return data;
}

// What the server accepts, if that can carry the values. TLV can carry all.
std::uint16_t format_for(const Request& request, const lwm2m_value& values) {
    if (is_discover(request)) return LWM2M_CONTENT_LINK;
    const std::uint16_t accepted = request.info.content_format;
    // Text and opaque formats carry a single value without its id, so the path must name a
    // resource and that resource must not have instances. A server that accepts text gets TLV when
    // it reads /3/0.
    const bool is_plain = request.path.has(LWM2M_URI_RESOURCE) && !values.is_container();
    const bool suits = accepted == LWM2M_CONTENT_TEXT ||
                       (accepted == LWM2M_CONTENT_OPAQUE && values.type == LWM2M_TYPE_OPAQUE);
    return is_plain && suits ? accepted : +LWM2M_CONTENT_TLV;
}

// The payload is the caller's.
int encode_draft(const Request& request, lwm2m_app_data& data) {
    if (draft.id != request.id) return kNoData;
    if (pieces.is_open()) return kNoContinuation;
    lwm2m_value* const top = node_at(request.path);
    if (top == nullptr) return kNoMemory;
    // For a resource the node itself is encoded, otherwise what lies below it: a read of /3/0
    // gives the resources of that instance.
    const std::span<lwm2m_value> values =
        request.path.has(LWM2M_URI_RESOURCE) ? std::span(top, 1) : children_of(*top);
    const std::uint16_t format = format_for(request, *top);
    const lwm2m_obj_info path{data.obj_mask, data.object_id, data.instance_id, data.resource_id,
                              data.resource_instance_id};
    std::uint8_t* payload = nullptr;
    const int result =
        dxi_Net_LWM2M_Encode_Data(host.handle, &path, values.data(), values.size(),
                                  draft.attributes, format, &payload, &data.payload_length);
    data.payload = payload;
    data.content_format = format;
    return refused_if(result);
}

int send_answer(const char* command, Request& request, std::uint8_t code,
                std::optional<std::uint32_t> sequence) {
    const bool has_created = request.info.msg_type == LWM2M_MSG_CREATE && code == coap::kCreated;
    // Must come before message_for, which copies the instance's number and the mask that
    // name_instance fills in.
    if (has_created) name_instance(request);
    lwm2m_app_data data = message_for(request, code);
    const bool goes_on = is_observation(request) && code == coap::kContent;
    if (goes_on) data.msg_type = LWM2M_APP_NOTIFICATION;
    if (has_created) data.msg_type = LWM2M_APP_CREATED;
    // The host may give a number for the notification; otherwise the request's own count is used,
    // which conclude_answer moves on.
    data.observe_number = sequence.value_or(request.notifications);
    // With any other code the draft is not looked at, and the answer goes out without a payload.
    if (code == coap::kContent && wants_data(request)) {
        if (const int error = encode_draft(request, data)) return error;
    }
    return start_sending(command, request, data, goes_on);
}

}  // namespace

lwm2m_uri path_of_message(const lwm2m_info& message) {
    return {message.obj_mask, message.object_id, message.instance_id, message.resource_id,
            message.resource_instance_id};
}

// Returns null when there is no memory. The id starts as the number of the CoAP message, but the
// host must use the one that is returned, as it may differ.
Request* keep_request(const lwm2m_info& message) {
    const bool begins = message.msg_type == LWM2M_MSG_OBSERVE;
    const bool goes_on = begins && message.event == LWM2M_OBSERVE_GOES_ON;
    std::uint16_t id = message.coap_message_id;
    // Higher than those before. Servers take one that is 2^23 or more higher for an old one.
    std::uint32_t first = goes_on ? lwm2m_gettime() % (1 << 23) : 1;
    // Who observes anew with the same token, or ends that, means what the host knows by its id.
    const bool is_about_known = begins || message.msg_type == LWM2M_MSG_CANCEL_OBSERVE;
    if (Request* const known = is_about_known ? find_observation(message) : nullptr) {
        if (goes_on) return known;  // the host may have set its next value
        // The new entry takes over the id and the count of the old one, so that for the host the
        // observation stays the same.
        id = known->id;
        first = known->notifications;
        forget_request(id);
    }
    while (const Request* const other = find_request(id)) {
        // A message that repeats both id and token replaces the earlier one. If the sender
        // differs, the next id is tried; after 65535 comes 0.
        has_same_sender(*other, message) ? forget_request(id) : void(++id);
    }
    if (!begins) make_room();
    auto* const request = static_cast<Request*>(heap::malloc(sizeof(Request)));
    if (request == nullptr) return nullptr;
    *request = {requests, id,    message,     path_of_message(message),
                first,    false, ++last_turn, {0, kNoId}};
    // The entry outlives the message, so it must not keep pointers to what the message carries.
    request->info.payload = nullptr;
    request->info.attributes = nullptr;
    return requests = request;
}

// A draft cannot outlast its request. An id that is not in the list changes nothing.
void forget_request(std::uint16_t id) {
    if (draft.id == id) drop_draft();
    Request** link = &requests;
    while (*link != nullptr && (*link)->id != id) link = &(*link)->next;
    if (*link != nullptr) heap::free(std::exchange(*link, (*link)->next));
}

std::optional<std::uint16_t> end_observation(const lwm2m_info& cancel) {
    const Request* const request = find_observation(cancel);
    if (request == nullptr) return {};
    // Copied first, as the entry is freed by the next call.
    const std::uint16_t id = request->id;
    forget_request(id);
    return id;
}

void forget_requests() {
    while (requests != nullptr) forget_request(requests->id);
}

// Of more instances than creates the first ones were the host's own: it has just started.
void note_created(std::uint16_t object_id, std::uint16_t instance_id) {
    // 0 stands for a create that has no living instance yet, so it comes before all that have one.
    const auto turn = [](const Request& it) { return has_made(it) ? it.made.turn : 0; };
    Request* place = nullptr;
    for (Request& request : each(requests)) {
        if (!is_create(request, object_id)) continue;
        if (!names_instance(request)) {
            // The list runs from new to old, so with equal turns the oldest create wins. With two
            // creates and the instances 10, 11 and 12, the older gets 10, the newer 11, and then
            // 12 replaces 10.
            if (place == nullptr || turn(request) <= turn(*place)) place = &request;
        } else if (request.info.instance_id == instance_id) {
            place = &request;
            break;
        }
    }
    if (place != nullptr) place->made = {++last_turn, instance_id};
}

// Only the number is filled in. The mask stays as it is, so the create still counts as one that
// names no instance.
void note_brought_back(std::uint16_t object_id, std::uint16_t instance_id) {
    for (Request& request : each(requests)) {
        if (is_create(request, object_id) && !names_instance(request))
            request.info.instance_id = instance_id;
    }
}

bool awaits_creation(std::uint16_t object_id) {
    const Request* request = requests;
    while (request != nullptr && !is_create(*request, object_id)) request = request->next;
    return request != nullptr;
}

void forget_creations() {
    for (const Request* request = requests; request != nullptr;) {
        // Moves on before the entry is looked at, because forget_request may free it.
        const Request& it = *std::exchange(request, request->next);
        if (it.info.msg_type == LWM2M_MSG_CREATE) forget_request(it.id);
    }
}

void tell_observations(std::uint16_t object_id, std::uint16_t instance_id) {
    bool has_any = false;
    for (Request& request : each(requests)) {
        const lwm2m_info& info = request.info;
        // Who observes the whole object is told of a change in any of its instances.
        const bool is_of_all = (info.obj_mask & LWM2M_URI_INSTANCE) == 0;
        if (!is_observation(request) || info.object_id != object_id) continue;
        // A mark that is still waiting from an earlier change is kept, and it also counts as a
        // reason to wake the engine.
        request.is_due |= is_of_all || info.instance_id == instance_id;
        has_any |= request.is_due;
    }
    if (!has_any) return;
    constexpr std::uint8_t kAnyId[2] = {};
    dxi_Net_LWM2M_Wakeup(host.handle, kAnyId, sizeof kAnyId);
    tell_due_observations();
}

void tell_due_observations() {
    {
        // Held only while the flag is read. The callbacks below run without the lock.
        const EngineLock lock;
        // The marks stay set, so nothing is lost: the next call with an active device tells the
        // host.
        if (!lwm2m_client_data.applications.is_device_active) return;
    }
    for (Request& request : each(requests)) {
        // The mark is cleared before the callback, so that a change noted during the callback is
        // not wiped out.
        if (!std::exchange(request.is_due, false)) continue;
        lwm2m_info info = request.info;
        // Set in a copy, so the stored request keeps its own event. With this one keep_request
        // returns the known entry instead of replacing it.
        info.event = LWM2M_OBSERVE_GOES_ON;
        at_handler_lwm2m_cb(host.handle, &info, nullptr);
    }
}

// Sends at once in the caller's thread and does not touch the list, so forgetting the request is
// left to the caller.
int refuse_request(const Request& request, std::uint8_t code) {
    lwm2m_app_data data = message_for(request, code);
    data.is_confirmable = false;  // the host would hear of an acknowledgement that is not its own
    return refused_if(dxi_Net_LWM2M_Send_Message(host.handle, &data));
}

// A failure drops only the value that is being joined.
int set_message_data(const char* name, const Parameters& given) {
    const int error = add_item(given);
    if (error == 0) return at_handler_ok(name);
    pieces.drop();
    // add_item may have set the id before it failed. Without this, an empty draft would pass for
    // an answer and encode_draft would not report kNoData.
    if (!draft.object.is_container() && draft.attributes == nullptr) drop_draft();
    return error;
}

int send_message(const char* name, const Parameters& given) {
    if (const int error = check(given, 2, 3)) return error;
    const auto id = to_number(given[0], UINT16_MAX);
    const auto code = to_number(given[1], UINT8_MAX);
    const auto sequence = to_number(given[2]);
    if (!id || !code || std::ranges::count(kCodes, *code) == 0 || (given.count == 3 && !sequence))
        return kBadParameter;
    // One answer at a time: the draft must not change hands while its result is still open.
    if (is_sending) return kNoContinuation;
    Request* const request = find_request(*id);
    if (request == nullptr) return kUnknownMessage;
    if (sequence && !is_observation(*request)) return kNoObservation;
    host.begins_anew = false;
    return send_answer(name, *request, *code, sequence);
}

// Runs when the thread's result comes back through the queue. After a failure the request and the
// draft are kept, so that the host can send the same answer again.
int conclude_answer(const atfwd_payload& posted) {
    const auto& sent = *reinterpret_cast<const Sending*>(posted.parameters);
    is_sending = false;
    if (sent.result != 0) return atfwd_send_resp(sent.command, nullptr, kAtfwdError);
    // With another handle the client has been started anew, and the same id may belong to a
    // different request.
    Request* const request = sent.handle == host.handle ? find_request(sent.request) : nullptr;
    if (request != nullptr) {
        // Continues from the number that was really sent: after a host's own 7 the next one is 8.
        request->notifications = sent.data.observe_number + 1;
        if (draft.id == sent.request) drop_draft();
        // An observation stays only if it was answered with content. One that was answered with
        // any other code is over, like all other requests.
        if (!sent.goes_on) forget_request(sent.request);
    }
    return at_handler_ok(sent.command);
}

}  // namespace lwm2m_at
