// CoAP messages that come by SMS. Each agent opens a descriptor and lists its servers' numbers; the
// SMS task adds what they send, and the agent's task reads it. All under the agents' common mutex.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace lwm2m {

inline constexpr int kPushDescriptors = 8;
inline constexpr std::size_t kPushNumberSize = 30;  // with the terminator
inline constexpr std::size_t kPushSenderSize = 31;  // a sender may have a "+" more

enum PushFormat : int {
    kPushBinary = 2,
    kPushHex = 3,
};

// The calling task's descriptor, or -1; and making one the task's. Neither opens or closes it.
int task_push_descriptor();
int set_task_push_descriptor(int descriptor);

// Either may have a "+" that the other lacks. An empty one is nobody's.
bool are_same_number(std::string_view a, std::string_view b);

}  // namespace lwm2m

// 0 or -1, unless a call says otherwise. 0 is a descriptor like the others.
int brant_lwm2m_sms_push_open(int* descriptor);
int brant_lwm2m_sms_push_close(int descriptor);  // drops its numbers and messages

// Six at most. One that is there already is success.
int brant_lwm2m_sms_push_add_number(int descriptor, const char* number);
int brant_lwm2m_sms_push_remove_number(int descriptor, const char* number);
// The descriptors that list the sender; `*count` is their room, and then how many there are.
bool brant_lwm2m_sms_push_is_whitelisted(const char* sender, int* descriptors, int* count);

// `sender` may be null. No more than 255 messages wait.
int SMS_push_add(int descriptor, int format, const void* data, int length, const char* sender);
// Takes the oldest message, and answers how many bytes were copied; the rest is dropped. `sender`,
// unless null, has room for `kPushSenderSize`.
int brant_lwm2m_sms_push_read(int descriptor, void* buffer, std::size_t size,
                              char* sender = nullptr);
std::uint8_t brant_lwm2m_sms_push_count(int descriptor);
