// The location engine: sessions, geofences, batches and what helps it. Where the module is tells
// the script.
#include "platform/modem/idl/loc.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <utility>

#include "platform/log/log.h"
#include "platform/modem/services/bearer.h"
#include "platform/modem/services/nmea.h"
#include "platform/modem/services/service.h"
#include "platform/modem/services/store.h"

namespace modem {
namespace {

// The outcome that an indication begins with.
constexpr std::uint32_t kDone = 0, kTerrestrialRefused = 2, kNoData = 11;

// Plays a location engine on a single position, here_, which the script sets or clears. Sessions
// look at it by a timer of their own, geofences are compared with it whenever it is set, and one
// batch samples it at its interval. Results go out as indications to the client concerned, many of
// them only if it has registered for that event. Time, position and assistance data that clients
// inject are checked, logged or stored, but do not change a fix. When a client goes, its sessions
// and geofences go too, and its batching stops.
constexpr std::uint32_t kShortestIntervalMs = 1000;
// A request for 500 is answered with 200.
constexpr std::uint32_t kMostBatched = 200;
constexpr std::uint32_t kTerrestrialAccuracy = 1500;  // metres

// Translates the bits of a client's event mask into the indications it wants. Bits without a row
// here are ignored.
constexpr struct {
    std::uint64_t event;
    std::uint16_t indication;
} kEvents[] = {
    {kLocPositionEvent, kLocPosition},
    {kLocNmeaEvent, kLocNmea},
    {kLocTimeRequestEvent, kLocTimeWanted},
    {kLocAssistanceRequestEvent, kLocAssistanceWanted},
    {kLocGeofenceBreachEvent, kLocBreach},
    {kLocBatchFullEvent, kLocBatchFull},
    {kLocTerrestrialRequestEvent, kLocTerrestrialWanted},
};

// The count is passed on without conversion, so network_time() has to count in milliseconds.
std::uint64_t utc_ms() {
    return static_cast<std::uint64_t>(network_time().time_since_epoch().count());
}

// Speed is marked present but not written, so the message must come zeroed; the module then reads
// as standing still.
template <class Message>
void put_position(Message& out, const Position& position) {
    out.latitude_present = out.longitude_present = out.accuracy_present = 1;
    out.altitude_present = out.sea_level_altitude_present = out.vertical_accuracy_present = 1;
    out.speed_present = out.utc_ms_present = 1;
    out.latitude = position.latitude;
    out.longitude = position.longitude;
    out.accuracy = kAccuracy;
    out.altitude = out.sea_level_altitude = position.altitude;
    out.vertical_accuracy = kVerticalAccuracy;
    out.utc_ms = utc_ms();
}

// The message's array must have room for all of kSatellites, because the copy does not check.
template <class Message>
void put_details(Message& out) {
    constexpr std::uint32_t kBySatellites = 1;
    out.dilution_present = out.technology_mask_present = out.satellites_present = 1;
    out.dilution = {kPositionDilution, kHorizontalDilution, kVerticalDilution};
    out.technology_mask = kBySatellites;
    out.satellites_count = std::size(kSatellites);
    std::ranges::copy(kSatellites, out.satellites);
}

struct Session {
    std::uint32_t client;
    std::uint8_t id;
    bool single = false;
    std::uint32_t interval_ms = kShortestIntervalMs;
    // With 0 a single fix does not wait: without a position it fails at once.
    std::uint32_t timeout_ms = 0;
    // With 0 each look is reported, even if the position is the same.
    std::uint32_t least_distance = 0;
    // What the client was last told. It is empty before the first report and after a failed one.
    std::optional<Position> reported = {};
    bool waits = false;  // a single fix, for a position
    std::unique_ptr<Timer> next = {};
};

// The mask has bit 1 for entering and bit 2 for leaving. `inside` is the side at the last look,
// from which a crossing is recognised.
struct Geofence {
    std::uint32_t client;
    Position centre;
    std::uint32_t radius;
    std::uint32_t mask;
    bool inside;
};

struct Batch {
    std::uint32_t client = 0;
    std::uint32_t interval_ms = 0;
    std::uint32_t least_distance = 0;
    // 0 means that no batch has been asked for, and batching cannot start.
    std::uint32_t size = 0;
    std::deque<loc_batched_position> positions;  // the oldest first
};

// With a least distance of 50, 49 metres are not enough and 50 are. Without an earlier position
// the answer is yes.
bool moved(const std::optional<Position>& from, const Position& to, std::uint32_t least) {
    return !from || distance(*from, to) >= least;
}

using Servers = std::vector<std::string>;

// False when there are none.
bool put_servers(pcx_text<255> (&list)[3], auto& count, const Servers& servers) {
    // The count must start at zero and the list hold at most three names; add_servers_setting()
    // sees to the latter.
    for (const std::string& name : servers) put_text(list[count++], name);
    return count != 0;
}

void log_cells(const loc_terrestrial_result_req& result) {
    std::string places;
    for (const loc_located_cell& cell : std::span(result.cells, result.cells_count)) {
        // A place that does not fit is cut short by snprintf, not written past the end.
        char place[80];
        std::snprintf(place, sizeof place, ", %.5f %.5f within %.0f m", cell.latitude,
                      cell.longitude, cell.uncertainty);
        places += place;
    }
    log_line("location engine: cells, status %d%s", int(result.status), places.c_str());
}

class Loc : public NamedService {
  public:
    Loc() : NamedService("loc", kLocService) {
        load_energy();
        answer_sessions();
        answer_geofences();
        answer_batches();
        answer_helpers();
        answer_terrestrial();
        answer_state();
        add_steps();
    }

  private:
    // ---- Sessions

    void answer_sessions() {
        on(kLocRegisterEvents, [this](Client& client, const loc_register_events_req& in) {
            // The mask replaces the earlier choice as a whole: a bit that is missing now switches
            // its indication off.
            for (const auto& row : kEvents) client.want(row.indication, (in.mask & row.event) != 0);
            // This client may be the listener that a pending wish has been waiting for.
            send_wishes();
        });
        on(kLocStartSession, [this](Client& client, const loc_start_session_req& in) {
            constexpr std::uint32_t kSingle = 2;
            Session session{.client = client.number(), .id = in.session};
            // A request without a recurrence repeats.
            session.single = in.recurrence_present && in.recurrence == kSingle;
            // An interval of 100 ms becomes 1000, which keeps a zero from making the timer spin.
            session.interval_ms = std::max(in.interval_ms, kShortestIntervalMs);
            session.timeout_ms = in.timeout_ms;
            start(std::move(session));
        });
        on(kLocStopSession, [this](Client& client, const loc_session_req& in) {
            stop(client, in);  // one that does not run is stopped already
        });
        on(kLocStartTracking, [this](Client& client, const loc_start_tracking_req& in) {
            constexpr std::uint32_t kMostSeconds = 4'000'000;
            // Sent before start(), which may report a position straight away; the client gets the
            // acknowledgement first.
            indicate(client, kLocStartTracking, loc_tracking_ind{kDone, in.session});
            Session session{.client = client.number(), .id = in.session};
            // The upper bound keeps the product within 32 bits: 4,000,000 seconds are
            // 4,000,000,000 ms, below 4,294,967,295.
            session.interval_ms = std::clamp(in.interval_s, 1u, kMostSeconds) * 1000;
            session.least_distance = in.distance;
            start(std::move(session));
        });
        on(kLocStopTracking, [this](Client& client, const loc_session_req& in) {
            // Tracking that does not run is an error here, while stopping a plain session accepts
            // it.
            if (!stop(client, in)) return kPcxErrorBadArgument;
            indicate(client, kLocStopTracking, loc_tracking_ind{kDone, in.session});
            return kPcxErrorNone;
        });
    }

    // The same client and id replace the session that was there, and its timer is destroyed with
    // it. The first look happens at once, not after an interval.
    void start(Session wanted) {
        auto& place = sessions_[{wanted.client, wanted.id}];
        // On the heap, because the timer's action holds a reference to the session that must stay
        // good while the map changes.
        place = std::make_unique<Session>(std::move(wanted));
        Session& session = *place;
        session.next = std::make_unique<Timer>([this, &session] { work(session); });
        work(session);
    }

    // A single fix that was reported is a session until it is stopped.
    bool stop(const Client& client, const loc_session_req& in) {
        // Stopping is one of the moments at which the running count reaches the store, whether or
        // not the session existed.
        save_energy();
        return sessions_.erase({client.number(), in.session}) != 0;
    }

    // One look at the position, called at the start, by the session's timer and by move_to(). Take
    // a single fix with a timeout of 5000 and no position: the first call sets `waits` and starts
    // the timer; if that runs out, the second call finds `waits` set and reports a failure.
    void work(Session& session) {
        if (here_) {
            // A single fix has reported nothing before, so the distance does not hold it back.
            if (moved(session.reported, *here_, session.least_distance)) report(session);
        } else if (session.single && !session.waits && session.timeout_ms != 0) {
            session.waits = true;
            // Leaves with `waits` still set, which is how the next call knows that the time is up.
            return session.next->start(session.timeout_ms);
        } else {
            report(session);
        }
        session.waits = false;
        // Repeating sessions go on even without a position and then report a failure at each
        // interval.
        if (!session.single) session.next->start(session.interval_ms);
    }

    void report(Session& session) {
        const auto client = clients().find(session.client);
        // The number is looked up afresh, since a session holds no reference to its client.
        if (client == clients().end()) return;
        loc_position_ind out{};
        out.status = here_ ? kLocFinal : kLocFailed;
        out.session = session.id;
        // After a failure this is empty, so the next position is reported however near it is to
        // the last one.
        session.reported = here_;
        if (here_) {
            // Counted before the check for listeners: a fix costs the same if nobody wants the
            // indication.
            ++energy_;
            put_position(out, *here_);
            put_details(out);
        }
        if (client->second->wants(kLocPosition)) indicate(*client->second, kLocPosition, out);
        // Sentences need a position, the script's "nmea on" and a client that has registered for
        // them.
        if (!here_ || !nmea_ || !client->second->wants(kLocNmea)) return;
        // They follow the position indication, one message for each sentence.
        for (const std::string& sentence : nmea_sentences(*here_, network_time())) {
            loc_nmea_ind line{};
            put_text(line.sentence, sentence);
            indicate(*client->second, kLocNmea, line);
        }
    }

    // ---- Geofences

    void answer_geofences() {
        on(kLocAddGeofence, [this](Client& client, const loc_add_geofence_req& in) {
            // The limits themselves are valid, so a pole or the 180th meridian can be a centre.
            if (std::abs(in.latitude) > 90 || std::abs(in.longitude) > 180 || in.radius == 0) {
                return kPcxErrorBadArgument;
            }
            const Position centre{in.latitude, in.longitude};
            // Whoever is inside already is not told of entering. Without a position the module
            // counts as outside, so a first fix within the radius is an entry.
            const bool inside = here_ && distance(*here_, centre) <= in.radius;
            // Numbers start at 1 and go on rising, so a removed geofence's number does not come
            // back at the next one.
            geofences_[++last_geofence_] = {client.number(), centre, in.radius, in.breach_mask,
                                            inside};
            loc_add_geofence_ind out{};
            out.transaction = in.transaction;
            out.geofence_present = out.success_present = 1;
            out.geofence = last_geofence_;
            out.success = 1;
            indicate(client, kLocAddGeofence, out);
            return kPcxErrorNone;
        });
        on(kLocRemoveGeofence, [this](Client& client, const loc_remove_geofence_req& in) {
            const auto geofence = geofences_.find(in.geofence);
            // Another client's geofence is answered just like one that does not exist.
            if (geofence == geofences_.end() || geofence->second.client != client.number()) {
                return kPcxErrorBadArgument;
            }
            geofences_.erase(geofence);
            loc_remove_geofence_ind out{};
            out.transaction = in.transaction;
            out.geofence_present = 1;
            out.geofence = in.geofence;
            indicate(client, kLocRemoveGeofence, out);
            return kPcxErrorNone;
        });
    }

    // Reads here_ without a check, so a position must be set; move_to() does that first.
    void look_at_geofences() {
        constexpr std::uint32_t kEntered = 1, kLeft = 2;
        for (auto& [id, geofence] : geofences_) {
            const bool inside = distance(*here_, geofence.centre) <= geofence.radius;
            // Stores the new side and compares it with the old one. That comes before the checks
            // on mask and client, so a crossing that nobody wanted is not told later.
            if (std::exchange(geofence.inside, inside) == inside) continue;
            loc_breach_ind out{};
            out.geofence = id;
            out.kind = inside ? kEntered : kLeft;
            out.position_present = out.altitude_present = 1;
            out.position = {here_->latitude, here_->longitude, kAccuracy, kAccuracy};
            out.altitude = here_->altitude;
            const auto client = clients().find(geofence.client);
            // With a mask of 1 only entering passes, with 3 both directions do.
            if ((geofence.mask & out.kind) == 0 || client == clients().end()) continue;
            if (client->second->wants(kLocBreach)) indicate(*client->second, kLocBreach, out);
        }
    }

    // ---- Batches: one at a time

    void answer_batches() {
        on(kLocGetBatchSize, [this](Client& client, const loc_batch_size_req& in) {
            // The oldest entries make way: with ten stored, a size of 4 keeps the latest four, and
            // 0 empties the batch.
            batch_.size = std::min(in.size, kMostBatched);
            while (batch_.positions.size() > batch_.size) batch_.positions.pop_front();
            indicate(client, kLocGetBatchSize,
                     loc_batch_size_ind{kDone, in.transaction, batch_.size});
        });
        on(kLocStartBatching, [this](Client& client, const loc_start_batching_req& in) {
            if (batch_.size == 0) return kPcxErrorBadArgument;
            // The client that runs the batch may start again with new terms; another has to wait
            // until the timer is stopped.
            if (batching_.running() && batch_.client != client.number()) return kPcxErrorRefused;
            batch_.client = client.number();
            batch_.interval_ms = std::max(in.interval_ms, kShortestIntervalMs);
            batch_.least_distance = in.distance;
            // The first sample is then stored wherever it is. Entries from an earlier run stay.
            batched_.reset();
            loc_start_batching_ind out{};
            out.session = in.session;
            indicate(client, kLocStartBatching, out);
            // Unlike a session, a batch takes its first sample after one interval.
            batching_.start(batch_.interval_ms);
            return kPcxErrorNone;
        });
        on(kLocReadBatch, [this](Client& client, const loc_read_batch_req& in) {
            constexpr std::uint32_t kMostAtOnce = 5;
            if (in.count > kMostAtOnce) return kPcxErrorBadArgument;
            loc_read_batch_ind out{};
            out.positions_present = 1;
            // Reading takes entries out, the oldest first, and stops early when there are fewer
            // than asked for.
            while (out.positions_count < in.count && !batch_.positions.empty()) {
                out.positions[out.positions_count++] = batch_.positions.front();
                batch_.positions.pop_front();
            }
            indicate(client, kLocReadBatch, out);
            return kPcxErrorNone;
        });
        on(kLocStopBatching, [this](Client& client, const loc_stop_batching_req&) {
            // The entries stay and can still be read; only a release empties the batch.
            batching_.stop();
            save_energy();
            indicate(client, kLocStopBatching, loc_stop_batching_ind{});
        });
        on(kLocReleaseBatch, [this](Client& client, const loc_release_batch_req&) {
            batching_.stop();
            // This clears the size too, so a client must ask for one again before it can start.
            batch_ = {};
            indicate(client, kLocReleaseBatch, loc_release_batch_ind{});
        });
    }

    void add_to_batch() {
        // Started again before anything else, so that a sample that is skipped below does not end
        // the batching.
        batching_.start(batch_.interval_ms);
        const auto client = clients().find(batch_.client);
        if (!here_ || batch_.size == 0 || client == clients().end() ||
            !moved(batched_, *here_, batch_.least_distance)) {
            return;
        }
        constexpr std::uint32_t kAllPresent = 0x1F;
        // The next distance is measured from here, so samples that were too near do not shift the
        // reference.
        batched_ = here_;
        ++energy_;
        loc_batched_position entry{};
        entry.latitude = here_->latitude;
        entry.longitude = here_->longitude;
        entry.altitude = here_->altitude;
        entry.accuracy = kAccuracy;
        entry.utc_ms = utc_ms();
        entry.present = kAllPresent;
        // Taken before the new entry goes in. With a size of 3, the third entry fills the batch
        // and is told; the fourth pushes out the oldest and is not. Once entries have been read,
        // filling it again is told again.
        const bool was_full = batch_.positions.size() >= batch_.size;
        if (was_full) batch_.positions.pop_front();
        batch_.positions.push_back(entry);

        loc_live_batched_ind live{};
        put_position(live, *here_);
        put_details(live);
        // Sent without asking wants(): kEvents has no row by which a client could register for it.
        indicate(*client->second, kLocLiveBatched, live);
        if (was_full || batch_.positions.size() < batch_.size) return;
        loc_batch_full_ind full{};
        full.stored = batch_.size;
        if (client->second->wants(kLocBatchFull)) indicate(*client->second, kLocBatchFull, full);
    }

    // ---- What helps the engine

    void answer_helpers() {
        on(kLocGetAssistanceServers, [this](Client& client) {
            loc_assistance_servers_ind out{};
            out.servers_present = put_servers(out.servers, out.servers_count, assistance_servers_);
            // An empty list is an answer of its own, not an error.
            out.status = out.servers_present ? kDone : kNoData;
            indicate(client, kLocGetAssistanceServers, out);
        });
        on(kLocInjectTime, [this](Client& client, const loc_inject_time_req& in) {
            // The time goes to the log and nowhere else; fixes keep using network_time().
            log_line("location engine: time %llu ms, uncertainty %u ms", in.utc_ms,
                     in.uncertainty_ms);
            done(client, kLocInjectTime);
        });
        on(kLocInjectPosition, [this](Client& client, const loc_inject_position_req& in) {
            // Both coordinates are required, but here_ stays as the script set it.
            if (!in.latitude_present || !in.longitude_present) return kPcxErrorBadArgument;
            done(client, kLocInjectPosition);
            return kPcxErrorNone;
        });
        on(kLocSetEngine, [this](Client& client, const loc_setting_req& in) {
            constexpr std::uint32_t kMostValue = 3;
            // The value is checked and not kept.
            if (in.value > kMostValue) return kPcxErrorBadArgument;
            done(client, kLocSetEngine);
            return kPcxErrorNone;
        });
        on(kLocInjectAssistancePart, [this](Client& client, const loc_assistance_part_req& in) {
            // Parts count from 1, so a transfer of three has parts 1, 2 and 3, none of them empty.
            if (in.part == 0 || in.part > in.parts || in.data_count == 0)
                return kPcxErrorBadArgument;
            // The parts come in order; the first one begins anew.
            if (in.part == 1) assistance_parts_ = 0;
            loc_assistance_part_ind out{};
            out.part = in.part;
            // After part 2 the next must be 3, or 1 to begin anew. Anything else is refused and
            // leaves the count, so the right part can still follow.
            if (in.part != assistance_parts_ + 1) return kPcxErrorBadArgument;
            assistance_parts_ = in.part;
            if (in.part == 1) assistance_.clear();
            assistance_.insert(assistance_.end(), in.data, in.data + in.data_count);
            if (in.part == in.parts) {
                // The exchange empties the buffer whether or not the store accepts the data.
                if (!keep("assistance", std::exchange(assistance_, {}))) return kPcxErrorRefused;
                log_line("location engine: assistance data, %u parts", in.parts);
                // Set only after the data is stored; from then on the configuration answer says
                // done and gives an age.
                assisted_at_ = hw::clock_now();
            }
            indicate(client, kLocInjectAssistancePart, out);
            return kPcxErrorNone;
        });
        on(kLocSetClientId,
           [this](Client& client, const loc_client_id_req&) { done(client, kLocSetClientId); });
        on(kLocGetFeatures, [this](Client& client, const loc_features_req&) {
            loc_features_ind out{};  // none beyond what every engine does
            out.bits_count = sizeof out.bits;
            indicate(client, kLocGetFeatures, out);
        });
        on(kLocAssistanceConfig, [this](Client& client, const loc_assistance_config_req&) {
            loc_assistance_config_ind out{};
            // Depends on the data alone; the server lists are sent either way.
            out.status = assisted_at_ ? kDone : kNoData;
            out.time_servers_present =
                put_servers(out.time_servers, out.time_servers_count, time_servers_);
            out.assistance_servers_present = put_servers(
                out.assistance_servers, out.assistance_servers_count, assistance_servers_);
            if (assisted_at_) {
                constexpr std::uint64_t kHour = std::uint64_t{3600} * hw::kCountsPerSecond;
                out.age_hours_present = 1;
                // Whole hours, rounded down: 5399 seconds give 1.
                out.age_hours =
                    static_cast<std::uint16_t>((hw::clock_now() - *assisted_at_) / kHour);
            }
            indicate(client, kLocAssistanceConfig, out);
        });
    }

    // Each goes to the first client that listens for it.
    void send_wishes() {
        for (const auto& [number, client] : clients()) {
            // The predicate sends as it goes, and a wish that was sent is erased, so that later
            // clients in the loop do not get it as well.
            std::erase_if(wishes_, [&](std::uint16_t wish) {
                if (client->wants(wish)) send_wish(*client, wish);
                return client->wants(wish);
            });
        }
    }

    void send_wish(const Client& client, std::uint16_t wish) {
        // The message comes in as `auto`, so one body serves the two types that carry a list of
        // servers.
        const auto send_with = [&](auto out, const Servers& servers) {
            out.servers_present = put_servers(out.servers, out.servers_count, servers);
            indicate(client, wish, out);
        };
        if (wish == kLocTimeWanted) return send_with(loc_time_request_ind{}, time_servers_);
        if (wish == kLocAssistanceWanted)
            return send_with(loc_assistance_request_ind{}, assistance_servers_);
        // What is left is the request for cells, since "ask" puts just three kinds into wishes_.
        loc_terrestrial_request_ind out{};
        out.client_version = {1, 0};
        put_text(out.modem_version, "engine 1.0");
        indicate(client, wish, out);
    }

    void done(const Client& client, std::uint16_t message) {
        indicate(client, message, loc_status_ind{kDone});
    }

    // ---- Positions from cells

    void answer_terrestrial() {
        on(kLocSwitchTerrestrial, [this](Client& client, const loc_terrestrial_switch_req& in) {
            // Four letters, then the value.
            constexpr std::string_view kLetters = "ARTX";
            // A, R, T, X and then 1 switch it on, each step with its own acknowledgement. The
            // progress is shared by all clients.
            if (switch_letters_ < kLetters.size()) {
                if (in.value != static_cast<std::uint8_t>(kLetters[switch_letters_])) {
                    // The wrong letter is not tried as a new beginning: after A and A, the next
                    // letter expected is A.
                    switch_letters_ = 0;
                    return kPcxErrorBadArgument;
                }
                ++switch_letters_;
            } else {
                // Reset before the value is checked, so a bad value costs the letters too.
                switch_letters_ = 0;
                if (in.value > 1) return kPcxErrorBadArgument;
                terrestrial_ = in.value == 1;
            }
            done(client, kLocSwitchTerrestrial);
            return kPcxErrorNone;
        });
        on(kLocGetTerrestrialFix, [this](Client& client, const loc_transaction_req& in) {
            loc_terrestrial_fix_ind out{};
            out.transaction = in.transaction;
            // Being switched off outranks the lack of a position. A fix from cells needs service
            // as well as a place.
            out.status = !terrestrial_            ? kTerrestrialRefused
                         : here_ && has_service() ? kDone
                                                  : kNoData;
            if (out.status == kDone) {
                out.latitude_present = out.longitude_present = out.accuracy_present = 1;
                out.latitude = here_->latitude;
                out.longitude = here_->longitude;
                // The place is the exact one; only the accuracy marks it as coming from cells.
                out.accuracy = kTerrestrialAccuracy;
            }
            indicate(client, kLocGetTerrestrialFix, out);
        });
        on(kLocGetCells, [this](Client& client, const loc_transaction_req&) {
            loc_cells_ind out{};
            out.status = has_service() ? kDone : kNoData;
            if (has_service()) out.cells[out.cells_count++] = serving_cell();
            indicate(client, kLocGetCells, out);
        });
        on(kLocTerrestrialResult, [this](Client& client, const loc_terrestrial_result_req& in) {
            constexpr std::uint32_t kFailed = 1, kBadArguments = 2;
            // An empty list passes, because there is no cell to break the rule.
            const bool sound = std::ranges::all_of(
                std::span(in.cells, in.cells_count), [](const loc_located_cell& cell) {
                    return std::abs(cell.latitude) <= 90 && std::abs(cell.longitude) <= 180;
                });
            log_cells(in);
            loc_terrestrial_result_ind out{};
            // Bad coordinates outrank the status that the client gave.
            out.status = !sound ? kBadArguments : in.status == 0 ? kDone : kFailed;
            indicate(client, kLocTerrestrialResult, out);
        });
        on(kLocGetObservations, [this](Client& client, const loc_transaction_req&) {
            constexpr std::uint32_t kWithPlace = 0x1C;  // latitude, longitude and uncertainty
            loc_observations_ind out{};
            const bool known = here_ && has_service();
            out.status = known ? kDone : kNoData;
            if (known) {
                out.observations_present = 1;
                loc_observation& found = out.observations[out.observations_count++];
                const loc_cell cell = serving_cell();
                found.flags = kWithPlace;
                found.air_interface = cell.air_interface;
                std::ranges::copy(cell.id, found.id);
                found.latitude = here_->latitude;
                found.longitude = here_->longitude;
                found.uncertainty = kAccuracy;
            }
            indicate(client, kLocGetObservations, out);
        });
    }

    static loc_cell serving_cell() {
        const auto number = [](const std::string& digits) {
            // Leading zeros are lost, so "01" becomes 1, and an empty text gives 0.
            return static_cast<std::uint32_t>(std::strtoul(digits.c_str(), nullptr, 10));
        };
        const State& now = state();
        return {bearer().rat, {number(now.mcc), number(now.mnc), now.area, now.cell}};
    }

    // ---- The engine's own state

    void answer_state() {
        on(kLocGetBestPosition, [this](Client& client, const loc_transaction_req&) {
            loc_best_position_ind out{};
            out.status = here_ ? kDone : kNoData;
            if (here_) put_position(out, *here_);
            indicate(client, kLocGetBestPosition, out);
        });
        on(kLocGetBackoff, [this](Client& client, const loc_transaction_req&) {
            constexpr std::uint32_t kNoSession = 65535;
            loc_backoff_ind out{};
            out.backoff_s_present = 1;
            // One session of any client is enough for 0.
            out.backoff_s = sessions_.empty() ? kNoSession : 0;
            for (const auto& [id, geofence] : geofences_) {
                // Without a position there is no distance, and its flag stays clear.
                if (!here_) break;
                // Measured to the edge: 1000 m from the centre with a radius of 200 gives 800.
                // Inside it would be negative, so the next line raises it to 0 before the unsigned
                // conversion.
                const double away = distance(*here_, geofence.centre) - geofence.radius;
                const auto metres = static_cast<std::uint32_t>(std::max(0.0, away));
                // The nearest geofence wins, and the first one seen always counts.
                const bool nearer =
                    !out.geofence_distance_present || metres < out.geofence_distance;
                out.geofence_distance_present = 1;
                if (nearer) out.geofence_distance = metres;
            }
            indicate(client, kLocGetBackoff, out);
        });
        on(kLocGetEnergy, [this](Client& client) {
            loc_energy_ind out{};
            out.since_last_boot = energy_;
            // The stored total is the base, and this run's fixes come on top.
            out.since_first_boot = energy_before_ + energy_;
            indicate(client, kLocGetEnergy, out);
        });
    }

    void load_energy() {
        const auto bytes = kept("gnss_energy");
        if (bytes) energy_before_ = ByteReader(std::span(*bytes)).le32();
    }
    // Writes the sum but leaves energy_before_ alone, so saving twice does not count twice: with
    // 100 before and 5 fixes it writes 105, and after two more 107.
    void save_energy() const {
        std::uint8_t bytes[4];
        ByteWriter(bytes).le32(energy_before_ + energy_);
        keep("gnss_energy", bytes);
    }

    void add_steps() {
        step("fix", [this](Words& words) -> Action {
            if (words.is("none")) {
                // Nobody is told now: sessions find out at their next look, and geofences keep the
                // side they were on.
                return [this] { here_.reset(); };
            }
            Position position;
            position.latitude = words.real(-90, 90);
            position.longitude = words.real(-180, 180);
            position.altitude = static_cast<float>(words.real(-1000, 20'000));
            return [=, this] { move_to(position); };
        });
        setting("nmea", [this](Words& words) -> Action {
            const bool on = words.is("on");
            // Any other word gives a null action instead of counting as off.
            if (!on && !words.is("off")) return nullptr;
            return [=, this] { nmea_ = on; };
        });
        add_servers_setting("assistance", assistance_servers_);
        add_servers_setting("timeservers", time_servers_);
        step("ask", [this](Words& words) -> Action {
            std::uint16_t wish = kLocAssistanceWanted;
            if (words.is("time")) {
                wish = kLocTimeWanted;
            } else if (words.is("cells")) {
                wish = kLocTerrestrialWanted;
            } else if (!words.is("assistance")) {
                return nullptr;
            }
            return [=, this] {
                // A set, so asking twice before anyone listens leaves one wish.
                wishes_.insert(wish);
                // A client that listens already gets it at once; otherwise it stays until one
                // registers.
                send_wishes();
            };
        });
    }

    void add_servers_setting(std::string_view name, Servers& servers) {
        setting(name, [&servers](Words& words) -> Action {
            constexpr std::size_t kMost = 3, kLongest = 255;
            Servers named;
            // No words at all make an empty list, which clears the servers.
            while (named.size() < kMost && !words.at_end()) {
                // One name that is too long refuses the whole setting, and the old list stays.
                if (named.emplace_back(words.word()).size() > kLongest) return nullptr;
            }
            return [&servers, named] { servers = named; };
        });
    }

    // Geofences are compared first, then single fixes that wait get their answer. Repeating
    // sessions see the new place when their own timer runs out.
    void move_to(const Position& position) {
        here_ = position;
        look_at_geofences();
        for (const auto& [key, session] : sessions_) {
            if (!session->waits) continue;
            // Otherwise the timeout would still fire and report the same fix a second time.
            session->next->stop();
            work(*session);
        }
    }

    void client_gone(Client& client) override {
        // The key begins with the client's number, so this finds its sessions; their timers go
        // with them.
        std::erase_if(sessions_,
                      [&](const auto& entry) { return entry.first.first == client.number(); });
        std::erase_if(geofences_,
                      [&](const auto& entry) { return entry.second.client == client.number(); });
        // Only the timer stops: the size and the entries stay, and another client may start
        // batching.
        if (batch_.client == client.number()) batching_.stop();
    }

    // There is a position from the beginning, so fixes succeed before the script has said
    // anything.
    std::optional<Position> here_ = Position{45.5, 9.25, 120};
    bool nmea_ = false;  // the firmware writes its own
    // By client and session id, so two clients may use the same id.
    std::map<std::pair<std::uint32_t, std::uint8_t>, std::unique_ptr<Session>> sessions_;

    std::map<std::uint32_t, Geofence> geofences_;
    std::uint32_t last_geofence_ = 0;

    Batch batch_;
    // The last position that was stored, kept apart from the entries because reading takes those
    // away.
    std::optional<Position> batched_;
    Timer batching_{[this] { add_to_batch(); }};

    Servers assistance_servers_, time_servers_;
    std::set<std::uint16_t> wishes_;        // indications that nobody has listened for yet
    std::vector<std::uint8_t> assistance_;  // the parts so far
    std::uint16_t assistance_parts_ = 0;
    // In counts of hw::clock_now(); empty until a transfer has been completed and stored.
    std::optional<std::uint64_t> assisted_at_;
    bool terrestrial_ = true;
    std::size_t switch_letters_ = 0;
    std::uint32_t energy_ = 0;  // one a fix
    // The total read from the store at the start; it does not change afterwards.
    std::uint32_t energy_before_ = 0;
};

}  // namespace

NamedService& loc_service() {
    static Loc& service = *new Loc;
    return service;
}

}  // namespace modem
