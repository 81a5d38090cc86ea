// Requests of the host's tool and their responses. A component registers a table of the commands
// it serves:
//
//     constexpr diagpkt_user_tbl_entry kRows[] = {{256, 270, handle}};
//     constexpr diagpkt_master_tbl kTable = {.subsys_id = 77, .count = 1, .table = kRows};
//     diagpkt_tbl_reg(&kTable);
//
// Packets are little-endian. Byte 0 is the command; for 75 and 128 byte 1 is the subsystem and
// bytes 2 and 3 are its command.
#pragma once

#include <cstddef>
#include <cstdint>

// Runs in the diagnostic task. The request is only valid during the call. The response comes from
// the functions below; null sends none, or one that is committed later.
using diagpkt_handler = void* (*)(const void* request, std::uint16_t length);

struct diagpkt_user_tbl_entry {
    std::uint16_t cmd_code_lo;
    std::uint16_t cmd_code_hi;
    diagpkt_handler handler;  // null: a bad command
    std::uint32_t reserved = 0;
};
static_assert(sizeof(diagpkt_user_tbl_entry) == 12);

inline constexpr std::uint16_t kDiagNone = 255;
inline constexpr std::uint16_t kDiagSubsystem = 75;
inline constexpr std::uint16_t kDiagSubsystem2 = 128;  // responses that come later

inline constexpr std::uint16_t kDiagHere = 1;
inline constexpr std::uint16_t kDiagEverywhere = 2;  // concerns other processors, too

struct diagpkt_master_tbl {
    std::uint16_t delay_flag = 0;        // 1: responses come later
    std::uint16_t cmd_code = kDiagNone;  // or kDiagSubsystem2
    std::uint16_t subsys_id = kDiagNone;
    std::uint16_t count = 0;
    std::uint16_t proc_id = kDiagHere;
    std::uint16_t forwarded = 0;
    std::int32_t port = -1;  // else requests go to that forwarding port
    const diagpkt_user_tbl_entry* table = nullptr;
};
static_assert(sizeof(diagpkt_master_tbl) == 20);

// The table stays in use for good. At any time, from the first start-up row on; the 129th is
// ignored. Where two tables hold a command, the first one answers.
void diagpkt_tbl_reg(const diagpkt_master_tbl* table);
void diagpkt_tbl_reg_dflt(diagpkt_master_tbl* table);  // processor 255 becomes this one

// ---- Responses. From any thread.

inline constexpr std::size_t kDiagLongestResponse = 8162;

// The command is filled in. Null when there is no memory; in the diagnostic task it waits for some.
void* diagpkt_alloc(std::uint8_t command, std::size_t length);
void* diagpkt_subsys_alloc(std::uint8_t subsystem, std::uint16_t command, std::size_t length);
void diagpkt_shorten(void* response, std::size_t length);  // to 0: nothing will be sent
void diagpkt_commit(void* response);                       // hands it over; null is ignored
void diagpkt_free(void* response);

enum diagpkt_error : std::uint8_t {
    kDiagBadCommand = 19,
    kDiagBadParameters = 20,
    kDiagBadLength = 21,
};
void* diagpkt_err_rsp(diagpkt_error error, const void* request, std::size_t length);

std::uint8_t diagpkt_subsys_get_id(const void* packet);         // 255 when it is no such packet
std::uint16_t diagpkt_subsys_get_cmd_code(const void* packet);  // 0xFFFF likewise
