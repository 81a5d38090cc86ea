// The location engine. A request is answered with its result, then by an indication of the same
// number that holds the outcome and begins with a status: 0 for success.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

// Which indications a client gets.
enum loc_event : std::uint64_t {
    // Each value is a single bit, to be ORed into the 64-bit mask of loc_register_events_req:
    // positions and geofence breaches together are 0x1 | 0x200 = 0x201. The bits have no relation
    // to message numbers: the position bit is 0x1, while the position indication is number 0x24.
    kLocPositionEvent = 0x1,
    kLocNmeaEvent = 0x4,
    kLocTimeRequestEvent = 0x8,
    kLocAssistanceRequestEvent = 0x10,
    kLocGeofenceBreachEvent = 0x200,
    kLocBatchFullEvent = 0x400,
    kLocTerrestrialRequestEvent = 0x10000,
};

// The numbers have gaps (2, 4, 5 and 6 have no name here), so code that switches on a status needs
// a branch for values outside this list. Only 0 matches the plain success status of the other
// indications; 1 is not an error but a sign that the fix is not the final one.
enum loc_session_status : std::uint32_t {
    kLocFinal = 0,
    kLocIntermediate = 1,
    kLocFailed = 3,
    kLocIgnored = 7,
};

// The bare outcome, shared by five requests: inject time, inject position, switch terrestrial, set
// engine and set client id. It holds no transaction or other key, so the message number is all
// that tells which kind of request it completes; two overlapping requests of the same kind can't
// be told apart by its content.
PCX_MESSAGE(loc_status_ind,
    required(0x01, u32(status)))

// ---- Positions: degrees, metres, metres a second

PCX_GROUP(loc_ellipse,
    f32(semi_minor),
    f32(semi_major),
    f32(azimuth))
PCX_GROUP(loc_dilution,
    f32(position),
    f32(horizontal),
    f32(vertical))

#define LOC_POSITION                                                              \
    optional(0x10, f64(latitude)),                                                \
    optional(0x11, f64(longitude)),                                               \
    optional(0x12, f32(accuracy)),            /* circular, horizontal */          \
    optional(0x13, group(ellipse, loc_ellipse)),                                  \
    optional(0x14, f32(altitude)),            /* above the ellipsoid */           \
    optional(0x15, f32(sea_level_altitude)),                                      \
    optional(0x16, f32(vertical_accuracy)),                                       \
    optional(0x17, f32(speed)),                                                   \
    optional(0x18, f32(vertical_speed)),                                          \
    optional(0x19, f32(speed_accuracy)),                                          \
    optional(0x1A, f32(heading)),                                                 \
    optional(0x1B, u64(utc_ms))
#define LOC_POSITION_DETAILS                                                      \
    optional(0x1C, f32(heading_accuracy)),                                        \
    optional(0x1D, group(dilution, loc_dilution)),                                \
    optional(0x1E, f32(magnetic_deviation)),                                      \
    optional(0x1F, u32(horizontal_reliability)),                                  \
    optional(0x20, u32(vertical_reliability)),                                    \
    optional(0x21, u32(solution_mask)),                                           \
    optional(0x22, u32(technology_mask)),                                         \
    optional(0x23, list(satellites, std::uint16_t, 80))
PCX_MESSAGE(loc_position_ind,
    required(0x01, u32(status)),
    required(0x02, u8(session)),
    LOC_POSITION, LOC_POSITION_DETAILS,
    reserved(2088))
PCX_MESSAGE(loc_live_batched_ind, LOC_POSITION, LOC_POSITION_DETAILS, reserved(1744))
PCX_MESSAGE(loc_best_position_ind,
    required(0x01, u32(status)),
    LOC_POSITION,
    reserved(2104))
#undef LOC_POSITION
#undef LOC_POSITION_DETAILS

PCX_MESSAGE(loc_nmea_ind,
    required(0x01, text(sentence, 200)),
    optional(0x10, text(extended, 4095)))

// ---- Sessions

PCX_MESSAGE(loc_register_events_req,
    required(0x01, u64(mask)),
    reserved(8))
PCX_MESSAGE(loc_start_session_req,
    required(0x01, u8(session)),
    optional(0x10, u32(recurrence)),    // 1 periodic, 2 single
    optional(0x11, u32(accuracy)),      // level 1 to 3
    optional(0x12, u32(intermediate)),  // 1 on, 2 off
    optional(0x13, u32(interval_ms)),
    optional(0x14, u32(timeout_ms)),
    optional(0x15, u8(first_option)),
    optional(0x16, u8(second_option)),
    reserved(28))
PCX_MESSAGE(loc_session_req,
    required(0x01, u8(session)))
PCX_MESSAGE(loc_tracking_ind,
    required(0x01, u32(status)),
    required(0x02, u8(session)))
PCX_MESSAGE(loc_start_tracking_req,
    required(0x01, u8(session)),
    required(0x02, u32(interval_s)),
    required(0x03, u32(distance)),
    reserved(16))

PCX_MESSAGE(loc_transaction_req,
    required(0x01, u32(transaction)))

// ---- Geofences

PCX_MESSAGE(loc_add_geofence_req,
    required(0x01, u32(transaction)),
    required(0x02, f64(latitude)),
    required(0x03, f64(longitude)),
    required(0x04, u32(radius)),
    required(0x05, u32(breach_mask)),  // 1 entered, 2 left
    optional(0x10, u32(confidence)),   // 1 to 3
    optional(0x11, u32(responsiveness_s)),
    optional(0x12, u32(dwell_s)),
    optional(0x13, u32(dwell_mask)),
    reserved(8))
PCX_MESSAGE(loc_add_geofence_ind,
    required(0x01, u32(status)),
    required(0x02, u32(transaction)),
    optional(0x10, u32(geofence)),
    optional(0x11, u8(success)),
    reserved(2))
PCX_MESSAGE(loc_remove_geofence_req,
    required(0x01, u32(geofence)),
    required(0x02, u32(transaction)))
PCX_MESSAGE(loc_remove_geofence_ind,
    required(0x01, u32(status)),
    required(0x02, u32(transaction)),
    optional(0x10, u32(geofence)),
    reserved(4))
PCX_GROUP(loc_breach_position,
    f64(latitude),
    f64(longitude),
    f32(semi_major),
    f32(semi_minor))
PCX_MESSAGE(loc_breach_ind,
    required(0x01, u32(geofence)),
    required(0x02, u32(kind)),  // 1 entered, 2 left
    optional(0x10, group(position, loc_breach_position)),
    optional(0x11, f32(altitude)),
    optional(0x12, f32(speed)),
    optional(0x13, f32(bearing)),
    reserved(40))

// ---- Batches

PCX_MESSAGE(loc_batch_size_req,
    required(0x01, u32(transaction)),
    required(0x02, u32(size)),
    reserved(8))
PCX_MESSAGE(loc_batch_size_ind,
    required(0x01, u32(status)),
    required(0x02, u32(transaction)),
    required(0x03, u32(size)))
PCX_MESSAGE(loc_start_batching_req,
    required(0x01, u32(session)),
    optional(0x10, u32(interval_ms)),
    optional(0x11, u32(distance)),
    optional(0x12, u32(accuracy)),
    optional(0x13, u32(timeout_ms)),
    optional(0x14, u8(batch_all)),
    reserved(2))
PCX_MESSAGE(loc_start_batching_ind,
    required(0x01, u32(status)),
    required(0x02, u32(session)),
    reserved(4))
PCX_MESSAGE(loc_read_batch_req,
    required(0x01, u32(count)),  // at most 5
    required(0x02, u32(transaction)),
    reserved(8))
PCX_GROUP(loc_batched_position,
    f64(latitude),
    f64(longitude),
    f32(altitude),
    f32(accuracy),
    f32(speed),
    f32(bearing),
    u64(utc_ms),
    u32(present),  // 1 latitude and longitude, 2 altitude, 4 speed, 8 bearing, 16 accuracy
    reserved(52))
PCX_MESSAGE(loc_read_batch_ind,
    required(0x01, u32(status)),
    optional(0x10, list(positions, loc_batched_position, 5)),  // the oldest first
    reserved(8))
PCX_MESSAGE(loc_stop_batching_req,
    required(0x01, u32(session)),
    required(0x02, u32(transaction)),
    reserved(12))
PCX_MESSAGE(loc_stop_batching_ind,
    required(0x01, u32(status)),
    reserved(12))
PCX_MESSAGE(loc_release_batch_req,
    required(0x01, u32(transaction)),
    reserved(8))
PCX_MESSAGE(loc_release_batch_ind,
    required(0x01, u32(status)),
    reserved(4))
PCX_MESSAGE(loc_batch_full_ind,
    required(0x01, u32(stored)),
    reserved(24))

// ---- What helps the engine

PCX_MESSAGE(loc_assistance_servers_ind,
    required(0x01, u32(status)),
    optional(0x10, list(servers, pcx_text<255>, 3)),
    reserved(12))
PCX_MESSAGE(loc_time_request_ind,
    optional(0x10, list(servers, pcx_text<255>, 3)),
    reserved(4))
PCX_MESSAGE(loc_assistance_request_ind,
    optional(0x10, list(servers, pcx_text<255>, 3)),
    reserved(8))
PCX_MESSAGE(loc_inject_time_req,
    required(0x01, u64(utc_ms)),
    required(0x02, u32(uncertainty_ms)))
PCX_MESSAGE(loc_inject_position_req,
    optional(0x10, f64(latitude)),
    optional(0x11, f64(longitude)),
    optional(0x12, f32(accuracy)),
    optional(0x13, u8(confidence)),
    reserved(526))
PCX_MESSAGE(loc_setting_req,
    required(0x01, u32(value)))  // 0 to 3
PCX_MESSAGE(loc_terrestrial_switch_req,
    required(0x01, u8(value)))  // 'A', 'R', 'T', 'X', then 1 or 0, one a request
PCX_MESSAGE(loc_assistance_part_req,
    required(0x01, u32(total)),
    required(0x02, u16(parts)),
    required(0x03, u16(part)),  // from 1
    required(0x04, bytes(data, 1024)),
    reserved(8))
PCX_MESSAGE(loc_assistance_part_ind,
    required(0x01, u32(status)),
    required(0x02, u16(part)),
    reserved(18))
PCX_GROUP(loc_words,
    u32(low),
    u32(high))
PCX_MESSAGE(loc_client_id_req,
    required(0x01, group(id, loc_words)))
PCX_MESSAGE(loc_features_req,
    required(0x01, u8(one)))
PCX_MESSAGE(loc_features_ind,
    required(0x01, u32(status)),
    required(0x02, bytes(bits, 100)))  // bit n: byte n / 8, bit n mod 8
PCX_MESSAGE(loc_assistance_config_req,
    required(0x01, u32(mask)))
PCX_MESSAGE(loc_assistance_config_ind,
    required(0x01, u32(status)),  // 11: none
    optional(0x10, u64(time_information)),
    optional(0x11, u16(age_hours)),
    optional(0x12, u8(time_flag)),
    optional(0x13, u16(preferred_hours)),
    optional(0x14, list(time_servers, pcx_text<255>, 3)),
    optional(0x15, list(assistance_servers, pcx_text<255>, 3)))

// ---- Positions from cells

PCX_MESSAGE(loc_terrestrial_fix_ind,
    required(0x01, u32(status)),  // 2: refused
    required(0x02, u32(transaction)),
    optional(0x10, f64(latitude)),
    optional(0x11, f64(longitude)),
    optional(0x12, f32(accuracy)),
    optional(0x13, f32(altitude)),
    optional(0x14, f32(vertical_accuracy)),
    reserved(96))
PCX_GROUP(loc_cell,
    u32(air_interface),
    array(id, std::uint32_t, 4))
PCX_MESSAGE(loc_cells_ind,
    required(0x01, u32(status)),
    required(0x02, list(cells, loc_cell, 12)),
    optional(0x10, u32(serving_values)))
PCX_GROUP(loc_located_cell,
    u8(flags),
    u32(air_interface),
    array(id, std::uint32_t, 4),
    f64(latitude),
    f64(longitude),
    f32(uncertainty),
    u8(altitude),
    u8(altitude_uncertainty))
PCX_GROUP(loc_region,
    u16(mcc),
    u16(mnc),
    u8(mnc_present))
PCX_MESSAGE(loc_terrestrial_result_req,
    required(0x01, i32(status)),  // of the download
    optional(0x10, list(cells, loc_located_cell, 10)),
    optional(0x11, u32(client_controls)),
    optional(0x12, u32(most_upload_cells)),
    optional(0x13, u32(position_delta_time)),
    optional(0x14, u32(most_download_cells)),
    optional(0x15, u32(least_time_between_s)),
    optional(0x16, u32(most_requests_a_day)),
    optional(0x17, u8(region_version)),
    optional(0x18, list(regions, loc_region, 20)),
    reserved(408))
PCX_MESSAGE(loc_terrestrial_result_ind,
    required(0x01, u32(status)),  // 1 failed with fall-back, 2 bad arguments
    reserved(264))
PCX_GROUP(loc_observation,
    u32(flags),
    u32(air_interface),
    array(id, std::uint32_t, 4),
    u16(value_a),
    u32(value_b),
    u32(value_d),
    i16(offset),
    f64(latitude),
    f64(longitude),
    f32(uncertainty),
    f32(altitude),
    f32(altitude_uncertainty),
    array(sources, std::uint8_t, 6))
PCX_MESSAGE(loc_observations_ind,
    required(0x01, u32(status)),
    optional(0x10, list(observations, loc_observation, 10)),
    reserved(80))
PCX_GROUP(loc_version,
    u8(major),
    u8(minor))
PCX_GROUP(loc_rough_position,
    f64(latitude),
    f64(longitude),
    f32(uncertainty))
PCX_MESSAGE(loc_terrestrial_request_ind,
    required(0x01, group(client_version, loc_version)),
    required(0x02, text(modem_version, 63)),
    optional(0x10, u32(home_carrier)),
    optional(0x11, text(cdma_realm, 127)),
    optional(0x12, u8(data_types)),
    optional(0x13, u8(region_version)),
    optional(0x14, u8(most_records)),
    optional(0x15, group(cell, loc_cell)),
    optional(0x16, group(position, loc_rough_position)),
    reserved(368))

// ---- The engine's own state

PCX_MESSAGE(loc_backoff_ind,
    required(0x01, u32(status)),
    optional(0x10, u32(backoff_s)),
    optional(0x11, u32(geofence_distance)),  // to the nearest one
    reserved(8))
PCX_MESSAGE(loc_energy_ind,
    required(0x01, u32(status)),
    required(0x02, u32(since_last_boot)),
    required(0x03, u32(since_first_boot)),
    reserved(4))

enum loc_message_id : std::uint16_t {
    // This request and the two session requests below have a response but no indication in
    // kLocMessages. Code that waits for an indication of the same number, as it does for the other
    // requests, would wait in vain here.
    kLocRegisterEvents = 33,
    // The switches are not booleans: intermediate is 1 for on and 2 for off, so a 0 is neither.
    // The interval and timeout are in milliseconds, unlike the interval of kLocStartTracking.
    // Every field but the session number is optional, and so must be marked present to count.
    kLocStartSession = 34,
    // Takes the session number that was given to kLocStartSession; the same one-byte request
    // structure also serves kLocStopTracking, so the message number decides what is stopped.
    kLocStopSession = 35,
    // The request has no body. The indication brings up to three server names of at most 255
    // characters, in a list that is itself optional, so a status of 0 does not promise that there
    // are names to read.
    kLocGetAssistanceServers = 43,
    // Both the time and its uncertainty are in milliseconds: an error of one and a half seconds is
    // given as 1500. The outcome comes as loc_status_ind.
    kLocInjectTime = 45,
    kLocInjectPosition = 46,
    // One switch takes a series of requests under this number, since each holds a single byte:
    // 'A', 'R', 'T', 'X' and at last 1 or 0. The meaning lies in the order, so the requests must
    // not be mixed with those of another switch. Each has its own response and status indication.
    kLocSwitchTerrestrial = 47,
    // The client picks the transaction number, and the indication repeats it, which ties the
    // outcome to its request. The indication also brings the engine's own geofence number, which
    // is the one that kLocRemoveGeofence takes and kLocBreach reports; it is optional, so check
    // that it is present before storing it. A breach_mask of 3 (1 | 2) asks for both entering and
    // leaving.
    kLocAddGeofence = 54,
    // Needs two numbers that are easily confused: the geofence number from the add indication, and
    // a new transaction number, which the indication repeats.
    kLocRemoveGeofence = 55,
    // Sends a transaction number, but loc_best_position_ind declares no field that returns it, so
    // overlapping requests can't be matched by it. Latitude and longitude are optional even when
    // the status is 0.
    kLocGetBestPosition = 56,
    // The size goes both ways: the client sends one and the indication returns one, along with the
    // transaction. Take the size from the indication, as the two are separate fields and need not
    // agree.
    kLocGetBatchSize = 60,
    // The session number is 32 bits wide here and in kLocStopBatching, against 8 bits for the
    // sessions of kLocStartSession and kLocStartTracking.
    kLocStartBatching = 61,
    // One request returns at most five positions, the oldest first, so 12 stored positions take at
    // least three requests, such as 5, 5 and 2. In each position the bits of present say which
    // values count: 19 is 16 + 2 + 1, so accuracy, altitude and the coordinates are valid, but
    // speed and bearing are not. The time has no bit of its own.
    kLocReadBatch = 63,
    // Names the batching session to end and also a transaction, which the indication does not
    // return in a declared field.
    kLocStopBatching = 64,
    kLocReleaseBatch = 65,
    // Unlike the best position, this indication does return the transaction. Status 2 means that
    // the fix was refused, and the coordinates are optional, so check both before using them.
    kLocGetTerrestrialFix = 66,
    // The value must be 0 to 3; the 32-bit field itself does not enforce that.
    kLocSetEngine = 68,
    // The interval is in seconds here but in milliseconds for kLocStartSession: five seconds are 5
    // in this request and 5000 in that one. All three fields are required.
    kLocStartTracking = 71,
    // Its indication has the same structure as that of kLocStartTracking, with a status and the
    // session, so only the message number tells a finished start from a finished stop.
    kLocStopTracking = 74,
    // A request carries at most 1024 bytes, so a file of 2500 bytes goes out as parts 1, 2 and 3
    // with 1024, 1024 and 452 bytes. Counting starts at 1, not 0. The indication names its part,
    // so each outcome can be matched to the piece it belongs to. Both part fields have 16 bits,
    // which limits a file to 65535 parts.
    kLocInjectAssistancePart = 78,
    // The id travels as two 32-bit halves, the low one first: 0x0000000500000007 is sent as low 7
    // and high 5.
    kLocSetClientId = 79,
    // To test feature 21, look at byte 21 / 8 = 2, bit 21 mod 8 = 5. The field has room for 100
    // bytes, which is features 0 to 799, but it carries its own length, so a byte beyond that
    // length must be taken as not reported.
    kLocGetFeatures = 80,
    // Status 11 means that there is nothing to report, which callers may want to keep apart from a
    // failure. Each value after the status is optional and needs its own check.
    kLocAssistanceConfig = 81,
    // Lists up to 12 cells, while kLocTerrestrialResult accepts 10 located cells at most, so one
    // list can't be passed on whole when it is full.
    kLocGetCells = 85,
    // The client's reply to kLocTerrestrialWanted. Its signed status tells how the download went,
    // and is required even when there are no cells to deliver. The status in the indication is
    // another matter: it says whether the engine took the result, with 1 for a failure with
    // fall-back and 2 for bad arguments.
    kLocTerrestrialResult = 86,
    kLocGetObservations = 94,
    // The back-off time and the distance to the nearest geofence are each optional, so a status of
    // 0 does not mean that either is there.
    kLocGetBackoff = 97,
    kLocGetEnergy = 98,
    // From here on the indications come unasked, with no request of the same number. None of these
    // numbers equals that of a request above: 0x24 is 36, between the session requests and 43.
    kLocPosition = 0x24,
    kLocTimeWanted = 0x25,
    kLocAssistanceWanted = 0x26,
    kLocBreach = 0x35,
    // Tells how many positions are stored, not the positions themselves; those have to be fetched
    // with kLocReadBatch, five at most each time.
    kLocBatchFull = 0x3E,
    // Has the same optional position fields as kLocPosition but neither a status nor a session, so
    // the presence of each field is all there is to go by.
    kLocLiveBatched = 0x48,
    kLocTerrestrialWanted = 0x54,
    // A sentence of up to 200 characters is required; the optional extended text holds up to 4095,
    // for sentences that would not fit the first field.
    kLocNmea = 0x60,
};

// The last number of an entry is the size of the structure in memory, padding and reserved bytes
// included. For kLocStartSession the session byte and five optional 32-bit values, each with a
// presence byte before it, end at 40; two optional bytes with theirs end at 44, and 28 reserved
// bytes make 72. A change to a field or to its reserved space must keep this sum in step. An entry
// without a structure has no body of its own.
inline constexpr pcx_idl::Message kLocMessages[] = {
    pcx_idl::request<kLocRegisterEvents, loc_register_events_req, 16>(),
    pcx_idl::response<kLocRegisterEvents>(),
    pcx_idl::request<kLocStartSession, loc_start_session_req, 72>(),
    pcx_idl::response<kLocStartSession>(),
    pcx_idl::request<kLocStopSession, loc_session_req, 1>(),
    pcx_idl::response<kLocStopSession>(),
    pcx_idl::request<kLocGetAssistanceServers>(),
    pcx_idl::response<kLocGetAssistanceServers>(),
    pcx_idl::indication<kLocGetAssistanceServers, loc_assistance_servers_ind, 792>(),
    pcx_idl::request<kLocInjectTime, loc_inject_time_req, 16>(),
    pcx_idl::response<kLocInjectTime>(),
    pcx_idl::indication<kLocInjectTime, loc_status_ind, 4>(),
    pcx_idl::request<kLocInjectPosition, loc_inject_position_req, 568>(),
    pcx_idl::response<kLocInjectPosition>(),
    pcx_idl::indication<kLocInjectPosition, loc_status_ind, 4>(),
    pcx_idl::request<kLocSwitchTerrestrial, loc_terrestrial_switch_req, 1>(),
    pcx_idl::response<kLocSwitchTerrestrial>(),
    pcx_idl::indication<kLocSwitchTerrestrial, loc_status_ind, 4>(),
    pcx_idl::request<kLocAddGeofence, loc_add_geofence_req, 72>(),
    pcx_idl::response<kLocAddGeofence>(),
    pcx_idl::indication<kLocAddGeofence, loc_add_geofence_ind, 20>(),
    pcx_idl::request<kLocRemoveGeofence, loc_remove_geofence_req, 8>(),
    pcx_idl::response<kLocRemoveGeofence>(),
    pcx_idl::indication<kLocRemoveGeofence, loc_remove_geofence_ind, 20>(),
    pcx_idl::request<kLocGetBestPosition, loc_transaction_req, 4>(),
    pcx_idl::response<kLocGetBestPosition>(),
    pcx_idl::indication<kLocGetBestPosition, loc_best_position_ind, 2232>(),
    pcx_idl::request<kLocGetBatchSize, loc_batch_size_req, 16>(),
    pcx_idl::response<kLocGetBatchSize>(),
    pcx_idl::indication<kLocGetBatchSize, loc_batch_size_ind, 12>(),
    pcx_idl::request<kLocStartBatching, loc_start_batching_req, 40>(),
    pcx_idl::response<kLocStartBatching>(),
    pcx_idl::indication<kLocStartBatching, loc_start_batching_ind, 12>(),
    pcx_idl::request<kLocReadBatch, loc_read_batch_req, 16>(),
    pcx_idl::response<kLocReadBatch>(),
    pcx_idl::indication<kLocReadBatch, loc_read_batch_ind, 504>(),
    pcx_idl::request<kLocStopBatching, loc_stop_batching_req, 20>(),
    pcx_idl::response<kLocStopBatching>(),
    pcx_idl::indication<kLocStopBatching, loc_stop_batching_ind, 16>(),
    pcx_idl::request<kLocReleaseBatch, loc_release_batch_req, 12>(),
    pcx_idl::response<kLocReleaseBatch>(),
    pcx_idl::indication<kLocReleaseBatch, loc_release_batch_ind, 8>(),
    pcx_idl::request<kLocGetTerrestrialFix, loc_transaction_req, 4>(),
    pcx_idl::response<kLocGetTerrestrialFix>(),
    pcx_idl::indication<kLocGetTerrestrialFix, loc_terrestrial_fix_ind, 160>(),
    pcx_idl::request<kLocSetEngine, loc_setting_req, 4>(),
    pcx_idl::response<kLocSetEngine>(),
    pcx_idl::indication<kLocSetEngine, loc_status_ind, 4>(),
    pcx_idl::request<kLocStartTracking, loc_start_tracking_req, 28>(),
    pcx_idl::response<kLocStartTracking>(),
    pcx_idl::indication<kLocStartTracking, loc_tracking_ind, 8>(),
    pcx_idl::request<kLocStopTracking, loc_session_req, 1>(),
    pcx_idl::response<kLocStopTracking>(),
    pcx_idl::indication<kLocStopTracking, loc_tracking_ind, 8>(),
    pcx_idl::request<kLocInjectAssistancePart, loc_assistance_part_req, 1044>(),
    pcx_idl::response<kLocInjectAssistancePart>(),
    pcx_idl::indication<kLocInjectAssistancePart, loc_assistance_part_ind, 24>(),
    pcx_idl::request<kLocSetClientId, loc_client_id_req, 8>(),
    pcx_idl::response<kLocSetClientId>(),
    pcx_idl::indication<kLocSetClientId, loc_status_ind, 4>(),
    pcx_idl::request<kLocGetFeatures, loc_features_req, 1>(),
    pcx_idl::response<kLocGetFeatures>(),
    pcx_idl::indication<kLocGetFeatures, loc_features_ind, 108>(),
    pcx_idl::request<kLocAssistanceConfig, loc_assistance_config_req, 4>(),
    pcx_idl::response<kLocAssistanceConfig>(),
    pcx_idl::indication<kLocAssistanceConfig, loc_assistance_config_ind, 1576>(),
    pcx_idl::request<kLocGetCells, loc_transaction_req, 4>(),
    pcx_idl::response<kLocGetCells>(),
    pcx_idl::indication<kLocGetCells, loc_cells_ind, 256>(),
    pcx_idl::request<kLocTerrestrialResult, loc_terrestrial_result_req, 1080>(),
    pcx_idl::response<kLocTerrestrialResult>(),
    pcx_idl::indication<kLocTerrestrialResult, loc_terrestrial_result_ind, 268>(),
    pcx_idl::request<kLocGetObservations, loc_transaction_req, 4>(),
    pcx_idl::response<kLocGetObservations>(),
    pcx_idl::indication<kLocGetObservations, loc_observations_ind, 896>(),
    pcx_idl::request<kLocGetBackoff, loc_transaction_req, 4>(),
    pcx_idl::response<kLocGetBackoff>(),
    pcx_idl::indication<kLocGetBackoff, loc_backoff_ind, 28>(),
    pcx_idl::request<kLocGetEnergy>(),
    pcx_idl::response<kLocGetEnergy>(),
    pcx_idl::indication<kLocGetEnergy, loc_energy_ind, 16>(),
    pcx_idl::indication<kLocPosition, loc_position_ind, 2448>(),
    pcx_idl::indication<kLocTimeWanted, loc_time_request_ind, 780>(),
    pcx_idl::indication<kLocAssistanceWanted, loc_assistance_request_ind, 784>(),
    pcx_idl::indication<kLocBreach, loc_breach_ind, 104>(),
    pcx_idl::indication<kLocBatchFull, loc_batch_full_ind, 28>(),
    pcx_idl::indication<kLocLiveBatched, loc_live_batched_ind, 2104>(),
    pcx_idl::indication<kLocTerrestrialWanted, loc_terrestrial_request_ind, 624>(),
    pcx_idl::indication<kLocNmea, loc_nmea_ind, 4298>(),
};

// The positions lie one after another in loc_read_batch_ind, so a wrong size would shift each one
// after the first. The fields take 44 bytes and the reserved space 52, which makes 96. Five of
// them are 480; with 16 bytes ahead of the list and 8 reserved after it, that gives the 504 in the
// table.
static_assert(sizeof(loc_batched_position) == 96);

// Ties the message table to the service, so it has to come after kLocMessages.
PCX_SERVICE(kLocService, pcx_loc_get_service_object, 0x50, 2, 3, 6, kLocMessages)
