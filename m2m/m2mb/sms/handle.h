// Between the sources of this component.
#pragma once

#include <bitset>
#include <cstdint>

#include "m2m/m2mb/modem/handles.h"
#include "m2m/m2mb/sms/sms.h"
#include "platform/modem/idl/wms.h"

namespace sms {

struct Settings {
    std::uint8_t storage = M2MB_SMS_STORAGE_SIM;
    std::uint8_t format = M2MB_SMS_FORMAT_3GPP;
    std::uint8_t over_ims = 0;
    std::uint8_t write_tag = M2MB_SMS_TAG_NOT_SENT;
    std::uint8_t link_hold = 0;
};

// The last event of each number, and what it points to.
struct Records {
    M2MB_SMS_SENT_T sent, sent_from_store;
    M2MB_SMS_WRITTEN_T written;
    M2MB_SMS_ACKNOWLEDGED_T acknowledged;
    M2MB_SMS_DONE_T deleted, tagged, centre_set;
    M2MB_SMS_STORAGE_STAT_T places;
    M2MB_SMS_MEMORY_FULL_T memory_full;
    M2MB_SMS_MESSAGE_T read;
    std::uint8_t read_pdu[M2MB_SMS_LONGEST_PDU + 1];
    M2MB_SMS_SCA_T centre;
    char centre_digits[M2MB_SMS_LONGEST_SCA + 1];
    M2MB_SMS_INDEXES_T list;
    std::uint8_t list_indexes[std::extent_v<decltype(wms_list_messages_resp::messages)> + 1];
    M2MB_SMS_INCOMING_T incoming;
    std::uint8_t incoming_pdu[1 + M2MB_SMS_LONGEST_PDU];
};

inline constexpr std::uint8_t kNoEvent = UINT8_MAX;
inline constexpr std::uint32_t kAnswerWaitMs = 5000;

}  // namespace sms

struct M2MB_SMS_T : m2mb::ModemHandle<M2MB_SMS_CALLBACK> {
    sms::Settings settings;
    bool wants_incoming, wants_memory_full;
    std::bitset<64> came_over_ims;         // the latest messages, by their transactions' low bits
    std::uint8_t telling = sms::kNoEvent;  // the event whose callback runs
    sms::Records records;
};

namespace sms {

extern m2mb::ModemHandles<M2MB_SMS_T> handles;

// Ours count from 1, so that the modem's "none", all ones, is 0.
constexpr std::uint32_t to_modem(std::uint8_t storage) { return storage - 1u; }
constexpr std::uint8_t from_modem(std::uint32_t storage) { return storage + 1; }

// What a request was about, for its event.
struct Asked {
    std::uint8_t storage;
    std::uint32_t index;

    void operator()(M2MB_SMS_T& handle, std::uint32_t message, const void* response) const;
};

}  // namespace sms

void m2mb_sms_callback(pcx_client_handle client, std::uint32_t message, void* buffer,
                       std::uint32_t length, void* handle);
