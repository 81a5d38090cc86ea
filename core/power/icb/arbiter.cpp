// Each request goes through all clients of the arbiter, which are few: so a changed type or a
// client that has gone needs no care of its own.
#include "core/power/icb/arbiter.h"

#include <algorithm>

#include "core/memory/heap.h"
#include "core/power/icb/bus_settings.h"
#include "core/power/icb/properties.h"
#include "core/power/rpm/rpm.h"

namespace {

using icb::Need;

// What counts while the processor sleeps, half awake and awake; each has the one before in it.
enum View : std::uint32_t { kAsleep, kHalfAwake, kAwake, kViews };

constexpr std::uint32_t kClockClients[kViews] = {NPA_CLIENT_REQUIRED, NPA_CLIENT_SUPPRESSIBLE,
                                                 NPA_CLIENT_SUPPRESSIBLE2};

View first_view(const npa_client& client) {
    if (client.type == NPA_CLIENT_VECTOR) return kAsleep;
    return client.type == NPA_CLIENT_SUPPRESSIBLE_VECTOR ? kHalfAwake : kAwake;
}

struct Total {
    std::uint64_t bandwidth[kViews];  // what the highest peak and the sum of averages need
    std::uint32_t latency[kViews];    // the shortest; 0: any
    bool operator==(const Total&) const = default;
};

struct Port {
    const IcbPort* board;
    Need sums[kViews];
    Total total;
    bool changed;

    void add(const Need& need, View from) {
        for (std::uint32_t view = from; view < kViews; ++view) {
            Need& sum = sums[view];
            sum.peak = std::max(sum.peak, need.peak);
            if (__builtin_add_overflow(sum.average, need.average, &sum.average)) {
                sum.average = ~std::uint64_t{0};
            }
            if (sum.latency == 0 || (need.latency != 0 && need.latency < sum.latency)) {
                sum.latency = need.latency;
            }
        }
    }

    void settle() {
        Total now;
        for (std::uint32_t view = 0; view < kViews; ++view) {
            now.bandwidth[view] = std::max(sums[view].peak, sums[view].average);
            now.latency[view] = sums[view].latency;
        }
        changed = now != total;
        total = now;
    }
};

struct Clock {
    const IcbClock* board;
    npa_client* votes[kViews];
};

std::span<Port> masters, slaves;
std::span<Clock> clocks;
kvp_buffer* pairs;
std::uint32_t last_message;

template <typename Entry, typename Board>
std::span<Entry> make_entries(std::span<const Board> board) {
    auto* entries = static_cast<Entry*>(heap::calloc(board.size(), sizeof(Entry)));
    if (entries == nullptr) ERR_FATAL("icbarb", __LINE__, board.size(), 0, 0);
    for (std::size_t i = 0; i < board.size(); ++i) entries[i].board = &board[i];
    return {entries, board.size()};
}

Port& port(std::span<Port> ports, std::uint32_t id) {
    const auto found =
        std::find_if(ports.begin(), ports.end(), [=](const Port& p) { return p.board->id == id; });
    if (found == ports.end()) ERR_FATAL("icbarb", __LINE__, id, 0, 0);
    return *found;
}

// ---- A client's new request

std::uint32_t shown(std::uint64_t bandwidth) {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(bandwidth, 0xFFFFFFFF));
}

void take_need(const npa_client& client, icb::Share& share, const Need& need) {
    const bool new_type = (client.attributes & kNpaTypeChanged) != 0;
    const icb_route route{share.route->master, share.route->slave};
    if (need.latency != share.need.latency || (new_type && need.latency != 0)) {
        ulog_print(icb::log, "Issue Master Latency Request (MID: %d) (Latency: 0x%4d)",
                   route.master, need.latency);
    }
    if (need.peak != share.need.peak || need.average != share.need.average) {
        ulog_print(icb::log,
                   "Issue Pair Request (MID: %d, SID: %d) (request: Ib: 0x%08x Ab: 0x%08x)",
                   route.master, route.slave, shown(need.peak), shown(need.average));
    }
    share.need = need;
}

// A request that is not sound makes all of them count as nothing.
void take_request(npa_client& client) {
    auto& data = *static_cast<icb::ClientData*>(client.plugin_data);
    const npa_request& request = client.next();
    const auto* elements = reinterpret_cast<const icb::Element*>(request.vector);
    const bool asks = elements != nullptr;

    bool sound = !asks || request.value == data.count * icb::kElementWords;
    for (std::uint32_t i = 0; asks && sound && i < data.count; ++i) {
        Need need;
        sound = icb::convert(elements[i].request, need);
    }
    data.status = sound ? kIcbOk : kIcbInvalid;
    for (std::uint32_t i = 0; i < data.count; ++i) {
        Need need;
        if (asks && sound) icb::convert(elements[i].request, need);
        take_need(client, data.shares[i], need);
    }
}

void add_up(const npa_resource& resource) {
    for (auto ports : {masters, slaves}) {
        for (Port& each : ports) std::fill_n(each.sums, kViews, Need{});
    }
    for (const npa_client* each = resource.clients; each != nullptr; each = each->following) {
        const auto& data = *static_cast<const icb::ClientData*>(each->plugin_data);
        for (const icb::Share& share : std::span(data.shares, data.count)) {
            for (const IcbHop& hop : share.route->hops) {
                port(masters, hop.master).add(share.need, first_view(*each));
                port(slaves, hop.slave).add(share.need, first_view(*each));
            }
        }
    }
    for (auto ports : {masters, slaves}) {
        for (Port& each : ports) each.settle();
    }
}

// ---- Clocks

// The slowest clock that carries the bandwidth, or the fastest.
std::uint32_t rate_for(const IcbClock& clock, const IcbPort& board, std::uint64_t bandwidth) {
    if (bandwidth == 0) return 0;
    const std::uint64_t bytes_at_1_khz = std::uint64_t{board.width} * 1000;
    const std::uint64_t khz = (bandwidth - 1) / bytes_at_1_khz + 1;
    const auto fits = std::lower_bound(clock.khz.begin(), clock.khz.end(), khz);
    return fits != clock.khz.end() ? *fits : clock.khz.back();
}

void vote(const Clock& clock, std::uint32_t attributes) {
    const std::uint32_t index = &clock - clocks.data();
    std::uint32_t khz[kViews] = {};
    bool changed = false;
    for (auto ports : {masters, slaves}) {
        for (const Port& each : ports) {
            if (each.board->clock != index) continue;
            changed |= each.changed;
            for (std::uint32_t view = 0; view < kViews; ++view) {
                const std::uint32_t needed =
                    rate_for(*clock.board, *each.board, each.total.bandwidth[view]);
                khz[view] = std::max(khz[view], needed);
            }
        }
    }
    for (std::uint32_t view = 0; changed && view < kViews; ++view) {
        npa_set_request_attribute(clock.votes[view], attributes);
        npa_issue_scalar_request(clock.votes[view], khz[view]);
    }
}

// ---- The power manager

struct Message {
    std::uint32_t type;
    std::uint32_t key;
    std::uint32_t size;  // of the value
};
constexpr std::uint32_t kBandwidthKey = rpm_name("bw");
constexpr std::uint32_t kLatencyKey = 0x736E746C;
constexpr Message kMasterBandwidth = {rpm_name("bmas"), kBandwidthKey, 8};
constexpr Message kSlaveBandwidth = {rpm_name("bslv"), kBandwidthKey, 8};
constexpr Message kMasterLatency = {rpm_name("blat"), kLatencyKey, 4};

void post(const Message& message, std::uint32_t id, std::uint32_t set, const std::uint64_t* value) {
    kvp_clear(pairs);
    if (value != nullptr && !kvp_put(pairs, message.key, message.size, value)) {
        ERR_FATAL("icbarb", __LINE__, message.type, id, set);
    }
    const std::uint32_t number = rpm_post_request(set, message.type, id, pairs);
    if (number != 0) last_message = number;
}

template <typename Value>
void send(const Message& message, std::uint32_t id, const Value (&values)[kViews],
          std::uint32_t attributes) {
    const std::uint64_t awake = values[kAwake];
    if (awake == 0) {
        for (const std::uint32_t set : {kRpmSleepSet, kRpmSemiActiveSet, kRpmActiveSet}) {
            post(message, id, set, nullptr);
        }
        return;
    }
    const bool next = (attributes & kNpaNextActiveSet) != 0;
    post(message, id, next ? kRpmNextActiveSet : kRpmActiveSet, &awake);
    // A set that asks for the same as the active one need not ask.
    const std::uint64_t half_awake = values[kHalfAwake], asleep = values[kAsleep];
    post(message, id, kRpmSemiActiveSet, half_awake != awake ? &half_awake : nullptr);
    post(message, id, kRpmSleepSet, asleep != awake ? &asleep : nullptr);
}

void send_all(bool changed_only, std::uint32_t attributes) {
    for (const Port& each : masters) {
        if (changed_only && !each.changed) continue;
        send(kMasterBandwidth, each.board->id, each.total.bandwidth, attributes);
        send(kMasterLatency, each.board->id, each.total.latency, attributes);
    }
    for (const Port& each : slaves) {
        if (changed_only && !each.changed) continue;
        send(kSlaveBandwidth, each.board->id, each.total.bandwidth, attributes);
    }
}

std::uint32_t apply(npa_resource* resource, npa_client* client, std::uint32_t words) {
    if (client->type == NPA_CLIENT_RESERVED2) return 0;
    take_request(*client);
    add_up(*resource);
    const std::uint32_t attributes = client->attributes & (kNpaFireAndForget | kNpaNextActiveSet);
    for (const Clock& clock : clocks) vote(clock, attributes);
    send_all(true, attributes);
    if ((attributes & kNpaFireAndForget) == 0) rpm_barrier(last_message);
    return words;
}

// ---- Start

npa_resource_definition arbiter = {.name = "/icb/arbiter",
                                   .units = "bytes/s",
                                   .max = icb::kElementWords,
                                   .plugin = &icb::plugin,
                                   .attributes = kNpaVector | kNpaTypeChange};
npa_node_definition node = {
    .name = "/icb/arbiter", .driver = apply, .resource_count = 1, .resources = &arbiter};

void define_arbiter(void*, std::uint32_t, void*, std::uint32_t) {
    for (Clock& clock : clocks) {
        for (std::uint32_t view = 0; view < kViews; ++view) {
            clock.votes[view] = npa_create_sync_client(clock.board->resource, "/icb/arbiter",
                                                       kClockClients[view], 0, nullptr);
            if (clock.votes[view] == nullptr) ERR_FATAL("icbarb", __LINE__, view, 0, 0);
        }
    }
    npa_define_node(&node, nullptr, nullptr, nullptr);
    npa_define_marker("/icb/arb/transaction");
}

}  // namespace

ULogHandle icb::log;

const IcbRoute* icb::find_route(const icb_route& wanted) {
    for (const IcbRoute& route : board_list<IcbRoute>("icb_arb_route_tree")) {
        if (route.master == wanted.master && route.slave == wanted.slave) return &route;
    }
    return nullptr;
}

void icbarb_restore() {
    if (!icb::restore_buses() || arbiter.handle == nullptr) return;
    CoreLock lock(arbiter.handle->node_lock);
    send_all(false, 0);
    rpm_barrier(last_message);
}

void icbarb_init() {
    constexpr std::uint32_t kLogSize = 4096;
    constexpr std::uint32_t kPairsSize = 64;
    icb::start_buses();
    ULogFront_CreateLog(&icb::log, "ICB Arb Log", kLogSize, 0, 0);
    pairs = kvp_create(kPairsSize);
    if (pairs == nullptr) ERR_FATAL("icbarb", __LINE__, kPairsSize, 0, 0);
    masters =
        make_entries<Port>(icb::board_list<IcbPort>("icb_arb_master_list", "icb_arb_master_count"));
    slaves =
        make_entries<Port>(icb::board_list<IcbPort>("icb_arb_slave_list", "icb_arb_slave_count"));
    clocks = make_entries<Clock>(
        icb::board_list<IcbClock>("icb_arb_clock_node_list", "icb_arb_clk_count"));

    auto** names = static_cast<const char**>(heap::calloc(clocks.size(), sizeof(char*)));
    if (names == nullptr) ERR_FATAL("icbarb", __LINE__, clocks.size(), 0, 0);
    for (std::size_t i = 0; i < clocks.size(); ++i) names[i] = clocks[i].board->resource;
    npa_resources_available(names, clocks.size(), define_arbiter, nullptr);
}
