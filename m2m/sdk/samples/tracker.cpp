// Follows the module's position with the numbered location requests, and tells the host: a position
// whenever it has moved by 100 m, and when it leaves or enters 500 m around the first one.
//
//     #TRACKER: at 45.50000,9.25000
//     #TRACKER: left geofence 3
#include "dataservices/location/dxi/dxi_location.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("tracker", TC_M2M_USER);

namespace {

M2MB_ATP_T* parser;
std::uint32_t client;
bool has_geofence;
alignas(8) std::uint8_t buffer[256];

template <typename... Values>
void tell(const char* format, Values... values) {
    char line[80];
    module::print(line, sizeof line, format, values...);
    m2mb_atp_unsolicited_broadcast(parser, line, 0);
}

struct Degrees {
    explicit Degrees(double value) {
        const int units = static_cast<int>((value < 0 ? -value : value) * 100'000 + 0.5);
        module::print(text, sizeof text, "%s%d.%05d", value < 0 ? "-" : "", units / 100'000,
                      units % 100'000);
    }
    char text[16];
};

// The report lies in the buffer, which the next request may write to.
void on_position(const dxi_loc_fix* report) {
    const dxi_loc_fix fix = *report;
    tell("#TRACKER: at %s,%s", Degrees(fix.latitude).text, Degrees(fix.longitude).text);
    if (has_geofence) return;
    const dxi_loc_fence_options options{.breach_mask =
                                            DXI_GEOFENCE_ENTER_BIT | DXI_GEOFENCE_EXIT_BIT};
    const dxi_loc_fence_area area{
        .latitude = fix.latitude, .longitude = fix.longitude, .radius = 500};
    std::uint32_t* ids = nullptr;
    has_geofence =
        dxi_Loc_Add_Geofences(client, 1, &options, &area, &ids) == DXI_LOCATION_ERROR_SUCCESS;
}

// With this callback the firmware also serves the engine's requests for the positions of cells.
void on_single_shot(const dxi_loc_fix* report, dxi_loc_error error) {
    if (error == DXI_LOCATION_ERROR_SUCCESS) on_position(report);
}

void on_geofences(std::uint32_t count, const std::uint8_t* errors, const std::uint32_t*) {
    if (count == 1 && errors[0] == DXI_LOCATION_ERROR_SUCCESS) tell("#TRACKER: %s", "geofence set");
}

void on_breach(const dxi_loc_breach* breach) {
    tell("#TRACKER: %s geofence %u", breach->type == DXI_GEOFENCE_EXIT ? "left" : "entered",
         breach->ids[0]);
}

void on_response(dxi_loc_error error, std::uint32_t id) {
    if (error != DXI_LOCATION_ERROR_SUCCESS) TRACE(ERROR, "request %u failed: %u", id, error);
}

}  // namespace

void module_main() {
    const dxi_loc_callbacks callbacks{.capabilities = [](std::uint32_t) {},
                                      .response = on_response,
                                      .collective_response = on_geofences,
                                      .tracking = on_position,
                                      .geofence_breach = on_breach,
                                      .single_shot = on_single_shot};
    const dxi_loc_track_options options{.min_interval_ms = 1000, .min_distance = 100};
    std::uint32_t session = 0;
    if (m2mb_atp_init(&parser, nullptr, nullptr) != m2mb::kDone) return;
    dxi_loc_error error = dxi_Loc_Init(&client, &callbacks);
    if (error == DXI_LOCATION_ERROR_SUCCESS)
        error = dxi_Loc_Set_User_Buffer(client, buffer, sizeof buffer);
    if (error == DXI_LOCATION_ERROR_SUCCESS)
        error = dxi_Loc_Start_Tracking(client, &options, &session);
    if (error != DXI_LOCATION_ERROR_SUCCESS) tell("#TRACKER: error %u", error);
}
