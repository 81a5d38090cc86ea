// A program of the module as the modem's SIM.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum uim_remote_event : std::uint32_t {
    kUimRemoteUnavailable = 0,
    kUimRemoteAvailable = 1,
    kUimRemoteCardReset = 5,
};

PCX_GROUP(uim_remote_slot_event,
    u32(event),
    u32(slot))
PCX_MESSAGE(uim_remote_event_req,
    required(0x01, group(happened, uim_remote_slot_event)),
    optional(0x10, bytes(atr, 32)),  // also "WDOG" and a value
    reserved(48))

PCX_GROUP(uim_remote_answer,
    u32(status),
    u32(slot),
    u32(apdu_id))
PCX_GROUP(uim_remote_part,
    u32(total),
    u32(offset))
PCX_MESSAGE(uim_remote_apdu_req,
    required(0x01, group(answer, uim_remote_answer)),
    optional(0x10, group(part, uim_remote_part)),
    optional(0x11, bytes(segment, 1024)))

PCX_GROUP(uim_remote_command,
    u32(slot),
    u32(apdu_id))
PCX_MESSAGE(uim_remote_apdu_ind,
    required(0x01, group(command, uim_remote_command)),
    required(0x02, bytes(apdu, 660)),
    reserved(8))

PCX_MESSAGE(uim_remote_slot_ind,
    required(0x01, u32(slot)))

enum uim_remote_message_id : std::uint16_t {
    kUimRemoteEvent = 0x21,
    kUimRemoteApdu = 0x22,
    kUimRemoteConnect = 0x23,
    kUimRemoteDisconnect = 0x24,
    kUimRemotePowerUp = 0x25,
    kUimRemotePowerDown = 0x26,
    kUimRemoteReset = 0x27,
};

inline constexpr pcx_idl::Message kUimRemoteMessages[] = {
    pcx_idl::request<kUimRemoteEvent, uim_remote_event_req, 96>(),
    pcx_idl::response<kUimRemoteEvent>(),
    pcx_idl::request<kUimRemoteApdu, uim_remote_apdu_req, 1056>(),
    pcx_idl::response<kUimRemoteApdu>(),
    pcx_idl::indication<kUimRemoteApdu, uim_remote_apdu_ind, 680>(),
    pcx_idl::indication<kUimRemoteConnect, uim_remote_slot_ind>(),
    pcx_idl::indication<kUimRemoteDisconnect, uim_remote_slot_ind>(),
    pcx_idl::indication<kUimRemotePowerUp, uim_remote_slot_ind>(),
    pcx_idl::indication<kUimRemotePowerDown, uim_remote_slot_ind>(),
    pcx_idl::indication<kUimRemoteReset, uim_remote_slot_ind>(),
};

PCX_SERVICE(kUimRemoteService, pcx_uim_remote_get_service_object, 0xA6, 1, 5, 6, kUimRemoteMessages)
