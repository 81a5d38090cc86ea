#include <cstring>

#include "dataservices/location/task/log.h"
#include "dataservices/location/terra/bits.h"
#include "dataservices/location/terra/protocol.h"

IOTAPP_LOG_SOURCE("TerraProtocol");

namespace geon_terrawwan {
namespace {

constexpr std::uint8_t kRequestCode = 4, kClientInformationTag = 1, kRequestDataTag = 2;
constexpr std::uint8_t kValuesMark = 1, kValueDMark = 2;

enum Content : std::uint8_t {
    kAlways = 0x01,
    kOneCell = 0x02,
    kOneObservation = 0x04,
    kCellLists = 0x08,
    kObservationLists = 0x10
};
// What an observation has.
enum Valid : std::uint32_t {
    kValues = 0x03,
    kLatitude = 0x04,
    kLongitude = 0x08,
    kUncertainty = 0x10,
    kAltitude = 0x20,
    kAltitudeUncertainty = 0x40
};
// The same, as the message says it.
enum Information : std::uint8_t {
    kHasAltitude = 1,
    kHasAltitudeUncertainty = 2,
    kHasValues = 4,
    kHasSources = 8
};

constexpr int kAltitudeBias = 500, kMostAltitude = 0x3FFF, kOffsetBias = 28'800;

// Towards zero. What is no number gives `least`.
std::int32_t whole(double value, std::int32_t least, std::int32_t most) {
    return value >= least ? static_cast<std::int32_t>(std::min<double>(value, most)) : least;
}

std::int32_t biased(double value, int bias, int most) {
    if (value + bias < 0) LOC_LOG(HIGH, "Altitude too low. Defaulting to the NDD-defined minimum.");
    if (value + bias > most)
        LOC_LOG(HIGH, "Altitude too high. Defaulting to the NDD-defined maximum.");
    return whole(std::round(value + bias), 0, most);
}

bool fits(const BitInserter& out, const char* failure) {
    if (!out.ok()) LOC_LOG(ERROR, "%s", failure);
    return out.ok();
}

// Its length counts from the tag, the tag included.
template <typename Body>
bool put_element(BitInserter& out, std::uint8_t tag, Body body) {
    const std::size_t begin = out.used();
    out.insert(8, tag);
    BitInserter length = out.reserve(16);
    if (!fits(out, "Encoding IE Tag") || !body()) return false;
    out.align();
    length.insert(16, out.used() - begin);
    return out.ok();
}

void put_area(BitInserter& out, const auto& cell) {
    out.insert(8, cell.air_interface);
    for (const std::uint32_t id : std::span(cell.id, 3)) out.insert(16, id);
}

void put_cell(BitInserter& out, const auto& cell) {
    put_area(out, cell);
    out.insert(32, cell.id[3]);
}

// The only observation has codes and biases, one of a list has plain metres.
void put_observation(BitInserter& out, const loc_observation& seen, bool is_alone) {
    constexpr std::int32_t kHalfTurn = 1 << 23;
    const auto radius = [=](float metres) {
        return is_alone ? codeOf(metres) : whole(metres, 0, UINT8_MAX);
    };
    BitInserter mask = out.reserve(8);
    std::uint8_t information = kHasSources;
    out.insert(24, whole(std::round(seen.latitude * kUnitsOfLatitude), -kHalfTurn, kHalfTurn - 1));
    out.insert(24, whole(std::round(seen.longitude * kUnitsOfLongitude), -kHalfTurn, kHalfTurn));
    out.insert(8, radius(seen.uncertainty));
    if (seen.flags & kAltitude) {
        information |= kHasAltitude;
        out.insert(16, is_alone ? biased(seen.altitude, kAltitudeBias, kMostAltitude)
                                : whole(seen.altitude, INT16_MIN, INT16_MAX));
    }
    if (seen.flags & kAltitudeUncertainty) {
        information |= kHasAltitudeUncertainty;
        out.insert(8, radius(seen.altitude_uncertainty));
    }
    if ((seen.flags & kValues) == kValues) {
        information |= kHasValues;
        out.insert(8, kValuesMark);
        out.insert(16, seen.value_a);
        out.insert(24, is_alone ? seen.value_b / 1000 : seen.value_b);
    }
    for (const std::uint8_t source : seen.sources) out.insert(8, source);
    mask.insert(8, information);
    out.insert(16, is_alone ? biased(seen.offset, kOffsetBias, 2 * kOffsetBias) : seen.offset);
    out.insert(8, kValueDMark);
    out.insert(32, seen.value_d);
}

bool has_position(const loc_observation& seen) {
    constexpr struct {
        Valid flag;
        const char* failure;
    } kNeeded[] = {{kLatitude, "Encoding LATITUDE"},
                   {kLongitude, "Encoding LONGITUDE"},
                   {kUncertainty, "Encoding HORIZONTAL_UNC"}};
    return std::ranges::all_of(kNeeded, [&](const auto& needed) {
        if (!(seen.flags & needed.flag)) LOC_LOG(ERROR, "%s", needed.failure);
        return (seen.flags & needed.flag) != 0;
    });
}

// Picks what has the cell's air interface and its first `ids` identifiers.
template <typename Cell>
auto like(const Cell& cell, std::size_t ids) {
    return [&cell, ids](const Cell& other) {
        return other.air_interface == cell.air_interface &&
               std::equal(cell.id, cell.id + ids, other.id);
    };
}

// In the order of their first members. `more` writes what follows a member's last identifier.
template <typename Cell, typename More>
bool put_groups(BitInserter& out, std::span<const Cell> cells, More more) {
    BitInserter count = out.reserve(8);
    if (!fits(out, "Encoding NO _OF LISTS")) return false;
    unsigned groups = 0;
    for (const Cell& first : cells) {
        const auto is_member = like(first, 3);
        if (&*std::ranges::find_if(cells, is_member) != &first) continue;
        ++groups;
        put_area(out, first);
        out.insert(8, std::ranges::count_if(cells, is_member));
        for (const Cell& cell : cells) {
            if (!is_member(cell)) continue;
            out.insert(32, cell.id[3]);
            more(*std::ranges::find_if(cells, like(cell, 4)));
        }
    }
    count.insert(8, groups);
    return true;
}

bool put_client(BitInserter& out, const TerraProtocol::Request& request) {
    const std::span version(request.engine.modem_version,
                            std::strlen(request.engine.modem_version) + 1);
    out.insert(64, request.pcid);
    out.insert(8, version.size());
    for (const char character : version) out.insert(8, character);
    out.insert(8, request.engine.client_version.major);
    out.insert(8, request.engine.client_version.minor);
    return fits(out, "Failure in TERRA_CLIENT_INFO encode");
}

void put_wishes(BitInserter& out, const loc_terrestrial_request_ind& engine) {
    BitInserter place = out.reserve(8);
    unsigned mask = 0;
    const auto put = [&](unsigned bit, bool is_present, std::uint8_t value) {
        if (!is_present) return;
        mask |= 1 << bit;
        out.insert(8, value);
    };
    put(1, engine.data_types_present, engine.data_types);
    put(2, engine.region_version_present, engine.region_version);
    put(3, engine.most_records_present, engine.most_records);
    place.insert(8, mask);
}

bool put_data(BitInserter& out, const TerraProtocol::Request& request) {
    const auto cells = request.cells;
    const auto seen = request.observations;
    unsigned content = kAlways;
    if (!cells.empty()) content |= cells.size() == 1 ? kOneCell : kCellLists;
    if (!seen.empty()) content |= seen.size() == 1 ? kOneObservation : kObservationLists;
    out.insert(8, content);
    put_wishes(out, request.engine);
    if (content & kOneCell) put_cell(out, cells[0]);
    if ((content & kCellLists) && !put_groups(out, cells, [](const loc_cell&) {})) return false;
    if (content & kOneObservation) {
        if (!has_position(seen[0])) return false;
        put_cell(out, seen[0]);
        put_observation(out, seen[0], true);
    }
    return !(content & kObservationLists) || put_groups(out, seen, [&](const loc_observation& one) {
        put_observation(out, one, false);
    });
}

}  // namespace

std::uint8_t codeOf(float radius) {
    const std::int32_t metres = whole(radius, 0, INT32_MAX);
    unsigned code = 64;
    for (unsigned step = 32; step != 0; step /= 2)
        code = metres > radiusOf(code) ? code + step : code - step;
    if (radiusOf(code) < metres) ++code;
    return std::clamp(code, 1u, 127u);
}

std::size_t TerraProtocol::encode(const Request& request,
                                  std::span<std::uint8_t, kMostRequestBytes> bytes) {
    for (Request shorter = request;;) {
        BitInserter out(bytes);
        BitInserter length = out.reserve(16);
        out.insert(8, kRequestCode);
        if (put_element(out, kClientInformationTag, [&] { return put_client(out, shorter); }) &&
            put_element(out, kRequestDataTag, [&] { return put_data(out, shorter); })) {
            length.insert(16, out.used());
            return out.used();
        }
        if (out.ok() || shorter.observations.empty()) break;
        shorter.observations = shorter.observations.first(shorter.observations.size() - 1);
    }
    LOC_LOG(ERROR, "Failure in TERRA_FINAL_ENCODE encode");
    return 0;
}

}  // namespace geon_terrawwan
