#include "m2m/lwm2m/push/push.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("brant_lwm2m_sms_push", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kNumbers = 6;
// Anybody can send in a server's name, and while the agent does not run nobody reads.
constexpr int kMostMessages = UINT8_MAX;

struct Message : ListHead {
    std::uint8_t* data;  // owned; null when there is no byte
    std::size_t length;
    char sender[kPushSenderSize];
};

struct Descriptor {
    bool is_open = false;
    int number_count = 0;
    char numbers[kNumbers][kPushNumberSize] = {};
    ListHead messages;

    std::span<const char[kPushNumberSize]> listed() const {
        return std::span(numbers, number_count);
    }
} g_descriptors[kPushDescriptors];

Descriptor* open_descriptor(int index) {
    const bool is_open = index >= 0 && index < kPushDescriptors && g_descriptors[index].is_open;
    return is_open ? &g_descriptors[index] : nullptr;
}

void drop(Message& message) {
    ListHead_Remove(&message);
    m2mb_os_free(message.data);
    m2mb_os_free(&message);
}

Message* make_message(PushFormat format, const void* data, std::size_t length, const char* sender) {
    auto message = m2mb::make<Message>();
    if (message == nullptr) return nullptr;
    if (sender != nullptr) std::string_view(sender).copy(message->sender, kPushSenderSize - 1);
    message->length = format == kPushHex ? length / 2 : length;
    if (message->length == 0) return message.release();
    message->data = copy_bytes(data, message->length);
    if (message->data == nullptr) return nullptr;
    if (format == kPushHex) {
        brant_lwm2m_utils_hex2bin(message->data, static_cast<const char*>(data),
                                  2 * message->length);
    }
    return message.release();
}

}  // namespace

bool lwm2m::are_same_number(std::string_view a, std::string_view b) {
    if (a.starts_with('+')) a.remove_prefix(1);
    if (b.starts_with('+')) b.remove_prefix(1);
    return !a.empty() && a == b;
}

int lwm2m::task_push_descriptor() {
    return static_cast<int>(word(getTaskLwm2mHandle(nullptr, kPushSlot))) - 1;
}

int lwm2m::set_task_push_descriptor(int descriptor) {
    return setTaskLwm2mHandle(nullptr, kPushSlot, reinterpret_cast<void*>(descriptor + 1));
}

int brant_lwm2m_sms_push_open(int* descriptor) {
    const Guard guard(brant_lwm2m_common_mutex());
    Descriptor* vacant = std::ranges::find(g_descriptors, false, &Descriptor::is_open);
    if (!guard || descriptor == nullptr || vacant == std::end(g_descriptors)) return kFailed;
    vacant->is_open = true;
    *descriptor = vacant - g_descriptors;
    return 0;
}

int brant_lwm2m_sms_push_close(int descriptor) {
    const Guard guard(brant_lwm2m_common_mutex());
    Descriptor* open = open_descriptor(descriptor);
    if (!guard || open == nullptr) return kFailed;
    for (Message& message : entries<Message>(open->messages)) drop(message);
    open->number_count = 0;
    open->is_open = false;
    return 0;
}

int brant_lwm2m_sms_push_add_number(int descriptor, const char* number) {
    if (number == nullptr || std::strlen(number) >= kPushNumberSize) {
        AGENT_TRACE(ERROR, "invalid function parameters");
        return kFailed;
    }
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return kFailed;
    Descriptor* open = open_descriptor(descriptor);
    const auto is_it = [&](std::string_view listed) { return listed == number; };
    // An empty one takes no place: it would match every sender of one character.
    if (open != nullptr && (is_it("") || std::ranges::any_of(open->listed(), is_it))) return 0;
    if (open == nullptr || open->number_count == kNumbers) {
        AGENT_TRACE(ERROR, "sms handler or sms pool invalid");
        return kFailed;
    }
    std::strcpy(open->numbers[open->number_count++], number);
    return 0;
}

int brant_lwm2m_sms_push_remove_number(int descriptor, const char* number) {
    const Guard guard(brant_lwm2m_common_mutex());
    Descriptor* open = open_descriptor(descriptor);
    if (!guard || open == nullptr || number == nullptr) return kFailed;
    for (int at = 0; at < open->number_count; ++at) {
        if (std::strcmp(open->numbers[at], number) != 0) continue;
        std::swap(open->numbers[at], open->numbers[--open->number_count]);
        return 0;
    }
    return kFailed;
}

bool brant_lwm2m_sms_push_is_whitelisted(const char* sender, int* descriptors, int* count) {
    const int room = count != nullptr ? std::exchange(*count, 0) : 0;
    if (sender == nullptr || std::strlen(sender) >= kPushSenderSize || descriptors == nullptr ||
        room < 1) {
        AGENT_TRACE(ERROR, "Invalid parameters");
        return false;
    }
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return false;
    const auto matches = [&](const char* listed) { return are_same_number(listed, sender); };
    for (int index = 0; index < kPushDescriptors; ++index) {
        if (std::ranges::none_of(g_descriptors[index].listed(), matches)) continue;
        AGENT_TRACE(LOG, "Number whitelisted at index %d", index);
        descriptors[(*count)++] = index;
        if (*count == room) {
            AGENT_TRACE(LOG, "Maximum number of entries found");
            break;
        }
    }
    return *count != 0;
}

int SMS_push_add(int descriptor, int format, const void* data, int length, const char* sender) {
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return kFailed;
    Descriptor* open = open_descriptor(descriptor);
    if (open == nullptr || data == nullptr || length < 1) {
        AGENT_TRACE(ERROR, "Invalid parameters");
        return kFailed;
    }
    if (format != kPushBinary && format != kPushHex) return kFailed;
    if (ListHead_Count(&open->messages) == kMostMessages) {
        AGENT_TRACE(ERROR, "Too many messages wait, one is dropped");
        return kFailed;
    }
    AGENT_TRACE(LOG, "SMS_push_add (fd=%d)! (ASCII-len=%d)", descriptor, length);
    Message* message = make_message(static_cast<PushFormat>(format), data, length, sender);
    if (message == nullptr) {
        AGENT_TRACE(ERROR, "Not enough heap memory for internal use");
        return kFailed;
    }
    ListHead_AddTail(message, &open->messages);
    AGENT_TRACE(LOG, "    %d message(s) stored", ListHead_Count(&open->messages));
    return 0;
}

int brant_lwm2m_sms_push_read(int descriptor, void* buffer, std::size_t size, char* sender) {
    const Guard guard(brant_lwm2m_common_mutex());
    Descriptor* open = open_descriptor(descriptor);
    if (!guard || open == nullptr || open->messages.empty() || buffer == nullptr) return kFailed;
    AGENT_TRACE(LOG, "CoAP receive: incoming message (fd=%d)!", descriptor);
    auto& message = static_cast<Message&>(*open->messages.next);
    int result = kFailed;
    if (message.data == nullptr) {
        AGENT_TRACE(ERROR, "  NULL message!");
    } else {
        result = static_cast<int>(std::min(message.length, size));
        std::memcpy(buffer, message.data, result);
        if (sender != nullptr) std::strcpy(sender, message.sender);
        AGENT_TRACE(LOG, "    Ret=%d", result);
    }
    drop(message);
    return result;
}

std::uint8_t brant_lwm2m_sms_push_count(int descriptor) {
    const Guard guard(brant_lwm2m_common_mutex());
    const Descriptor* open = open_descriptor(descriptor);
    if (!guard || open == nullptr) return 0;
    return static_cast<std::uint8_t>(ListHead_Count(&open->messages));
}
