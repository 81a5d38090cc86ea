// The module maker's service: internal commands, NV items, and what the modem's AT parser does.
//
// Its responses have no result element: each is one element with a plain structure. Ports are
// numbered 6 to 11.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum m2m_parser_state : std::uint32_t {
    // What the value beside the state means depends on the state: in this one it is an error. Read
    // the state first, then the value.
    kM2mIdle = 0,  // its value: an error
    kM2mRunning = 1,
    kM2mCommand = 2,
    kM2mOnline = 3,
    kM2mPromptOpen = 4,
    kM2mPromptClosed = 5,
    kM2mMultiplexer = 6,
    kM2mNoMultiplexer = 7,
};

// The result sits inside the answer structure, so a reply that arrives and decodes well can still
// report a failure there.
PCX_MESSAGE(m2m_register_req,
    required(0x01, u32(eight)))
PCX_GROUP(m2m_register_answer,
    u32(result),
    u32(second),
    u32(third))
PCX_MESSAGE(m2m_register_resp,
    required(0x01, group(answer, m2m_register_answer)))

PCX_GROUP(m2m_command,
    u32(code),
    text(line, 255))
PCX_MESSAGE(m2m_command_req,
    required(0x01, group(command, m2m_command)))
PCX_GROUP(m2m_command_answer,
    u32(result),
    u32(second),
    text(line, 255))
PCX_MESSAGE(m2m_command_resp,
    required(0x01, group(answer, m2m_command_answer)))
PCX_GROUP(m2m_text,
    u32(first),
    u32(second),
    text(line, 67))
PCX_MESSAGE(m2m_text_ind,  // never sent
    required(0x01, group(arguments, m2m_text)))

PCX_GROUP(m2m_port_operation,
    u32(port),
    u32(operation))  // 0 read, 1 set
PCX_MESSAGE(m2m_port_mode_req,
    required(0x01, group(operation, m2m_port_operation)))
PCX_GROUP(m2m_port_mode,
    u32(port),
    u32(mode))  // 0, 1 or 3
PCX_MESSAGE(m2m_port_mode_resp,
    required(0x01, group(mode, m2m_port_mode)))
PCX_GROUP(m2m_port_state,
    u32(port),
    u32(state),
    u32(value))
PCX_MESSAGE(m2m_parser_state_ind,
    required(0x01, group(state, m2m_port_state)))

PCX_GROUP(m2m_nv_read,
    u32(length),
    u8(present),
    u32(item),
    u8(zero),
    u8(zero_too))
PCX_MESSAGE(m2m_nv_read_req,
    required(0x01, group(piece, m2m_nv_read)),
    reserved(248))
PCX_GROUP(m2m_nv_data,
    u32(length),
    u32(error),
    counted(data, length, 1024))
PCX_MESSAGE(m2m_nv_read_resp,
    required(0x01, group(piece, m2m_nv_data)),
    reserved(4))
PCX_GROUP(m2m_nv_write,
    bytes(data, 1024),
    u8(present),
    u32(item),
    u8(zero),
    u8(zero_too))
PCX_MESSAGE(m2m_nv_write_req,
    required(0x01, group(piece, m2m_nv_write)),
    reserved(248))
PCX_GROUP(m2m_nv_written,
    u32(length),
    u32(error),
    u32(third))
PCX_MESSAGE(m2m_nv_write_resp,
    required(0x01, group(piece, m2m_nv_written)))
PCX_MESSAGE(m2m_nv_size_req,
    required(0x01, u32(item)))
PCX_GROUP(m2m_nv_size,
    u32(error),
    u32(second),
    u32(size))
PCX_MESSAGE(m2m_nv_size_resp,
    required(0x01, group(answer, m2m_nv_size)))

PCX_MESSAGE(m2m_level_req,
    required(0x01, u32(marker)))
PCX_GROUP(m2m_level_answer,
    u32(marker),
    u32(level),  // the +CFUN value
    u32(dtr))
PCX_MESSAGE(m2m_level_resp,
    required(0x01, group(answer, m2m_level_answer)))
PCX_GROUP(m2m_level,
    i32(level),  // -1: only DTR has changed
    u32(dtr))
PCX_MESSAGE(m2m_level_ind,
    required(0x01, group(change, m2m_level)))

PCX_GROUP(m2m_notice,
    u32(value),
    u32(port))
PCX_MESSAGE(m2m_notice_req,
    required(0x01, group(notice, m2m_notice)))
PCX_GROUP(m2m_notice_answer,
    u32(result),
    u32(second),
    u32(value))
PCX_MESSAGE(m2m_notice_resp,
    required(0x01, group(answer, m2m_notice_answer)))

enum m2m_message_id : std::uint16_t {
    kM2mRegister = 0,
    // The numbers 5 and 6 each stand for two unrelated things, a request with its response and an
    // indication. A lookup must go by kind as well as number, or a parser state would be read as a
    // port mode.
    kM2mInternalCommand = 5,
    kM2mText = 5,
    kM2mPortMode = 6,
    kM2mParserState = 6,
    // The reply holds at most 1024 bytes. Its length field counts the data, which has no count of
    // its own, so 4 + 4 + 1024 and 4 reserved bytes make 1036.
    kM2mReadNv = 7,
    // Here the data does bring its own count, ahead of the bytes: the fields take 1040 with
    // padding, and 248 reserved bytes make 1288. The response reports a length and an error
    // separately.
    kM2mWriteNv = 8,
    // Gives the size of an item, which shows beforehand whether it exceeds the 1024 bytes of one
    // read or write.
    kM2mGetNvSize = 9,
    // The response has the full state, but the indication may hold a level of -1, when just DTR
    // has changed. A change of -1 and 1 keeps the last known level and sets DTR to 1; storing the
    // -1 would lose the level.
    kM2mLevel = 10,
    kM2mPortNotice = 11,
};

// Unlike in the location service, the responses here have structures and sizes too, since the
// outcome is inside them.
inline constexpr pcx_idl::Message kM2mMessages[] = {
    pcx_idl::request<kM2mRegister, m2m_register_req, 4>(),
    pcx_idl::response<kM2mRegister, m2m_register_resp, 12>(),
    pcx_idl::request<kM2mInternalCommand, m2m_command_req, 260>(),
    pcx_idl::response<kM2mInternalCommand, m2m_command_resp, 264>(),
    pcx_idl::indication<kM2mText, m2m_text_ind, 76>(),
    pcx_idl::request<kM2mPortMode, m2m_port_mode_req, 8>(),
    pcx_idl::response<kM2mPortMode, m2m_port_mode_resp, 8>(),
    pcx_idl::indication<kM2mParserState, m2m_parser_state_ind, 12>(),
    pcx_idl::request<kM2mReadNv, m2m_nv_read_req, 264>(),
    pcx_idl::response<kM2mReadNv, m2m_nv_read_resp, 1036>(),
    pcx_idl::request<kM2mWriteNv, m2m_nv_write_req, 1288>(),
    pcx_idl::response<kM2mWriteNv, m2m_nv_write_resp, 12>(),
    pcx_idl::request<kM2mGetNvSize, m2m_nv_size_req, 4>(),
    pcx_idl::response<kM2mGetNvSize, m2m_nv_size_resp, 12>(),
    pcx_idl::request<kM2mLevel, m2m_level_req, 4>(),
    pcx_idl::response<kM2mLevel, m2m_level_resp, 12>(),
    pcx_idl::indication<kM2mLevel, m2m_level_ind, 8>(),
    pcx_idl::request<kM2mPortNotice, m2m_notice_req, 8>(),
    pcx_idl::response<kM2mPortNotice, m2m_notice_resp, 12>(),
};

// Ties the table above to the service, and so must follow it.
PCX_SERVICE(kM2mService, pcx_m2m_at_get_service_object, 0xEB, 1, 0, 6, kM2mMessages)
