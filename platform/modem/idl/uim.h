// The SIM: its files and its state.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum uim_card_state : std::uint8_t {
    kUimCardAbsent = 0,
    kUimCardPresent = 1,
};

enum uim_pin_state : std::uint8_t {
    kUimPinNotVerified = 1,
    kUimPinVerified = 2,
    kUimPinBlocked = 4,
    kUimPinBlockedForGood = 5,
};

enum uim_application_type : std::uint8_t {
    kUimSim = 1,
    kUimUsim = 2,
    kUimIsim = 5,
};

PCX_GROUP(uim_session,
    u8(type),
    bytes(application, 16))
PCX_GROUP(uim_file,
    u16(id),
    bytes(path, 10))
PCX_GROUP(uim_part,
    u16(offset),
    u16(length))  // 0: to the end
PCX_MESSAGE(uim_read_file_req,
    required(0x01, group(session, uim_session)),
    required(0x02, group(file, uim_file)),
    required(0x03, group(part, uim_part)))
PCX_GROUP(uim_status_words,
    u8(sw1),
    u8(sw2))
PCX_MESSAGE(uim_read_file_resp,
    result(),
    optional(0x10, group(status, uim_status_words)),
    optional(0x11, bytes(content, 4096)),
    reserved(1052))

PCX_GROUP(uim_application,
    u8(type),
    u8(state),  // 7 ready
    u8(pin1))
PCX_GROUP(uim_card,
    u8(state),
    list(applications, uim_application, 8))
PCX_MESSAGE(uim_card_status_resp,
    result(),
    optional(0x10, list(cards, uim_card, 5)),
    reserved(8912))

// A card may have others, also before it.
constexpr bool uim_is_subscriber(const uim_application& one) {
    return one.type == kUimSim || one.type == kUimUsim;
}

// The card that the module works with: another slot before it may be empty. Null: no slot is told.
constexpr const uim_card* uim_card_in_use(const uim_card_status_resp& status) {
    for (std::uint32_t slot = 0; slot < status.cards_count; ++slot) {
        if (status.cards[slot].state == kUimCardPresent) return &status.cards[slot];
    }
    return status.cards_count != 0 ? &status.cards[0] : nullptr;
}

enum uim_message_id : std::uint16_t {
    kUimReadFile = 32,
    kUimGetCardStatus = 47,
};

inline constexpr pcx_idl::Message kUimMessages[] = {
    pcx_idl::request<kUimReadFile, uim_read_file_req>(),
    pcx_idl::response<kUimReadFile, uim_read_file_resp, 5164>(),
    pcx_idl::request<kUimGetCardStatus>(),
    pcx_idl::response<kUimGetCardStatus, uim_card_status_resp, 9088>(),
};

PCX_SERVICE(kUimService, pcx_uim_get_service_object, 0x0B, 1, 58, 6, kUimMessages)
