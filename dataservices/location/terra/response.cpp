#include "dataservices/location/task/log.h"
#include "dataservices/location/terra/bits.h"
#include "dataservices/location/terra/protocol.h"

IOTAPP_LOG_SOURCE("TerraProtocol");

namespace geon_terrawwan {
namespace {

using Result = loc_terrestrial_result_req;

constexpr std::uint8_t kData = 129, kReject = 130;

enum Content : std::uint8_t {
    kControls = 0x01,
    kCellList = 0x02,
    kOtherList = 0x04,
    kRegions = 0x08,
    kAskedCell = 0x10
};
enum CellContent : std::uint8_t { kId = 1, kPosition = 2, kCause = 4 };
enum PositionContent : std::uint8_t {
    kAltitude = 1,
    kAltitudeUncertainty = 2,
    kValues = 4,
    kSources = 8
};

constexpr struct {
    std::uint8_t cause;
    std::uint32_t seconds;
} kBans[] = {{3, 2'592'000}, {4, 7'776'000}, {5, 31'536'000}};

double read_angle(BitReader& in, double units) {
    return (static_cast<std::int32_t>(in.read(24) << 8) >> 8) / units;
}

void read_position(BitReader& in, unsigned altitude_bits, loc_located_cell& cell) {
    const std::uint8_t mask = in.read(8);
    cell.flags = mask & (kAltitude | kAltitudeUncertainty);
    cell.latitude = read_angle(in, kUnitsOfLatitude);
    cell.longitude = read_angle(in, kUnitsOfLongitude);
    cell.uncertainty = radiusOf(in.read(8));
    if (mask & kAltitude) cell.altitude = in.read(altitude_bits);
    if (mask & kAltitudeUncertainty) cell.altitude_uncertainty = in.read(8);
    if (mask & kValues) {
        const std::uint8_t values = in.read(8);
        in.skip((values & 1 ? 16 + 24 : 0) + (values & 2 ? 32 : 0) + (values & 4 ? 32 : 0));
    }
    if (mask & kSources) in.skip(6 * 8);
}

// A cell that the server does not know has no position, and the engine would take it to be at 0, 0.
void store(Result& result, const loc_located_cell& cell, std::uint8_t content) {
    if ((content & kPosition) != 0 && result.cells_count < std::size(result.cells))
        result.cells[result.cells_count++] = cell;
}

void read_controls(BitReader& in, Result& result) {
    result.client_controls = in.read(8);
    result.most_upload_cells = in.read(4);
    result.position_delta_time = in.read(8);
    result.most_download_cells = in.read(4);
    result.least_time_between_s = in.read(8) * 60;
    result.most_requests_a_day = in.read(8);
    result.client_controls_present = result.most_upload_cells_present = 1;
    result.position_delta_time_present = result.most_download_cells_present = 1;
    result.least_time_between_s_present = result.most_requests_a_day_present = 1;
}

void read_asked_cell(BitReader& in, const loc_cell& asked, Result& result) {
    loc_located_cell cell{};
    cell.air_interface = asked.air_interface;
    std::ranges::copy(asked.id, cell.id);
    const std::uint8_t mask = in.read(8);
    if (mask & kId) in.skip(32);
    if (mask & kPosition) read_position(in, 8, cell);
    if (mask & kCause) {
        in.skip(8);
    } else {
        store(result, cell, mask);
    }
    result.cells_present = 1;
}

void read_cell_list(BitReader& in, Result& result) {
    result.cells_present = 1;
    for (unsigned groups = in.read(8); groups != 0; --groups) {
        loc_located_cell area{};
        area.air_interface = in.read(8);
        for (std::uint32_t& id : std::span(area.id, 3)) id = in.read(16);
        for (unsigned cells = in.read(8); cells != 0 && in.ok(); --cells) {
            loc_located_cell cell = area;
            const std::uint8_t mask = in.read(8);
            if (mask & kId) cell.id[3] = in.read(32);
            if (mask & kPosition) read_position(in, 16, cell);
            if (mask & kCause) in.skip(8);
            store(result, cell, mask);
        }
    }
}

// The engine has no use for it.
void skip_other_list(BitReader& in) {
    for (unsigned entries = in.read(8); entries != 0; --entries) {
        const std::uint8_t mask = in.read(4);
        in.skip(8 + 16 + 16 + (mask & kId ? 16 : 0));
        if (loc_located_cell unused; mask & kPosition) read_position(in, 16, unused);
        if (mask & kCause) in.skip(8);
        in.align();
    }
}

void read_regions(BitReader& in, Result& result) {
    result.regions_present = result.region_version_present = 1;
    result.region_version = in.read(8);
    for (unsigned regions = in.read(8); regions != 0; --regions) {
        loc_region region{};
        region.mnc_present = in.read(8) & 1;
        region.mcc = in.read(12);
        if (region.mnc_present) region.mnc = in.read(12);
        in.align();
        if (result.regions_count < std::size(result.regions))
            result.regions[result.regions_count++] = region;
    }
}

void read_data(BitReader& in, const loc_cell& asked, Result& result) {
    const std::uint8_t content = in.read(8);
    if (content & kControls) read_controls(in, result);
    if (content & kAskedCell) read_asked_cell(in, asked, result);
    if (content & kCellList) read_cell_list(in, result);
    if (content & kOtherList) skip_other_list(in);
    if (content & kRegions) read_regions(in, result);
}

// How long the device is banned.
std::uint32_t read_reject(BitReader& in) {
    const unsigned mask = in.read(8), cause = in.read(8);
    char text[UINT8_MAX + 1] = "";
    for (char& character : std::span(text, in.read(8))) character = in.read(8);
    LOC_LOG(ERROR, "the server rejects the request: mask 0x%x, cause %u, %s", mask, cause, text);
    for (const auto& ban : kBans) {
        if (ban.cause == cause) return ban.seconds;
    }
    return 0;
}

}  // namespace

std::optional<TerraProtocol::Response> TerraProtocol::decode(std::span<const std::uint8_t> message,
                                                             const loc_cell& asked) {
    BitReader in(message);
    const unsigned length = in.read(16), type = in.read(8), inner_length = in.read(16);
    LOC_LOG(MEDIUM, "an answer of type %u, lengths %u and %u", type, length, inner_length);
    Response response;
    if (type == kData) {
        read_data(in, asked, response.result);
    } else if (type == kReject) {
        response.banSeconds = read_reject(in);
    } else {
        return std::nullopt;
    }
    return in.ok() ? std::optional(response) : std::nullopt;
}

}  // namespace geon_terrawwan
