// Power saving mode: the module switches itself off when every application agrees, and an alarm
// switches it on again. These are the records that the daemon and its clients share.
//
//     client/     what applications call: registration, votes, and the statuses that come back
//     daemon/     collects the votes, asks the modem, and switches off
//     test_app/   a client that votes by itself, when a file asks for it
//     support/    their view of the kernel, and the reader of their files
//
// Times are seconds. Customer modules hand the records over by address: a field never moves.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/services/time/calendar/calendar.h"

enum psm_result : int {
    kPsmOk = 0,
    kPsmForeignMemory = 1,
    kPsmNoRoom = 2,  // no slot, no timer, or the daemon's pipe is full
    kPsmNotRegistered = 3,
    kPsmWrongValues = 4,
    kPsmNoServer = 5,  // never given
    kPsmBadActiveTime = 6,
    kPsmBadInterval = 7,
};

// ---- From the daemon to a client

enum psm_status : std::uint32_t {
    kPsmNone = 0,
    kPsmReject = 1,  // with a reason
    kPsmReady = 2,
    kPsmNotReady = 3,
    kPsmEntered = 4,
    kPsmServerLost = 5,  // never sent
    kPsmModemLoaded = 6,
    kPsmModemNotLoaded = 7,
    kPsmOutOfService = 8,
    kPsmLimitedService = 9,
    kPsmHealthCheck = 10,  // every 5 s; the daemon votes for who neither answers nor has voted
    kPsmEnabled = 11,
    kPsmDisabled = 12,
};

enum psm_reason : std::uint32_t {
    kPsmNoReason = 0,
    kPsmNotEnabled = 1,
    kPsmModemNotReady = 2,
    kPsmTooShort = 3,
    kPsmIncorrectUsage = 4,  // the vote before still holds
};

struct psm_daemon_status {
    std::int32_t client_id;
    psm_status status;
    psm_reason reason;
};
static_assert(sizeof(psm_daemon_status) == 12);

// ---- From a client to the daemon

// Between the clients' library and the daemon a client's number is its place, and above that what
// is new with each registration: nobody gets the answers to whoever had the place before.
inline constexpr std::int32_t kPsmPlaces = 32;  // a power of two

// Votes without a place: for a client of the firmware that has not joined yet.
inline constexpr std::int32_t kPsmAbsentVoter = -3;

enum psm_request : std::uint8_t {
    kPsmRegister = 1,
    kPsmVote = 2,
    kPsmCancel = 3,
    kPsmUnregister = 4,
    kPsmLoadModem = 5,
    kPsmAcknowledge = 6,
    kPsmBackOff = 7,
};

struct psm_daemon_request {
    std::int32_t client_id;
    psm_request request;
    std::uint32_t needs_modem = 0;  // these four only of a vote
    std::int32_t active_time = 0;
    std::int32_t start = 0, end = 0;
};

// ---- Votes

inline constexpr std::uint8_t kPsmCalendar = 0, kPsmSeconds = 1;

struct psm_moment {
    std::uint8_t format;        // all but `kPsmCalendar` mean `seconds`
    time_julian_type calendar;  // of the real-time clock, or the time of day
    std::uint32_t seconds;      // from now
};
static_assert(sizeof(psm_moment) == 20 && offsetof(psm_moment, calendar) == 2);

constexpr psm_moment psm_in(std::uint32_t seconds) { return {kPsmSeconds, {}, seconds}; }

// The active time is how long the client still needs to stay awake. Only what the network's timer
// can carry will do: 0 to 62 in steps of 2, 120 to 1860 in steps of 60, 2160 to 11160 in steps of
// 360.
struct psm_vote_times {
    std::int32_t active_time;
    std::uint32_t needs_modem;  // 1: at the next wake-up
    psm_moment wake_up;
};
struct psm_vote_window {
    std::int32_t active_time;
    psm_moment start, end;
    std::uint32_t needs_modem;  // its low byte
};
struct psm_wake_interval {
    psm_moment start, end;
    std::uint8_t needs_modem;
};
struct psm_wake_interval_set {
    std::int32_t count;
    psm_wake_interval* intervals;
};
static_assert(sizeof(psm_vote_times) == 28 && sizeof(psm_vote_window) == 48 &&
              sizeof(psm_wake_interval) == 44 && sizeof(psm_wake_interval_set) == 8);

// The common part of the earliest intervals that overlap. The set is converted to seconds and
// sorted by start, unless it is refused: an end before its start, or a calendar record that is none
// or has passed.
psm_result psm_client_optimal_interval(std::int32_t ignored, psm_wake_interval_set* set,
                                       psm_wake_interval* result);
