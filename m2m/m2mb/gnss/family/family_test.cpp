#include "m2m/m2mb/gnss/family/family.h"

#include "dataservices/location/engine/testing.h"
#include "m2m/at/gps/gps.h"
#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::host;

// The letters behind "$GP" of the module's lines, and "0" for a position.
std::string events_in(std::uint32_t ms) {
    const std::string text = host.talk("", ms);
    std::string events;
    for (auto at = text.find("#NAV: "); at != text.npos; at = text.find("#NAV: ", at + 1)) {
        const std::string line = text.substr(at, text.find('\r', at) - at);
        events += line == "#NAV: 144 bytes, 120 m high" ? "0" : line.substr(line.size() - 3) + " ";
    }
    return events;
}

TEST(GnssFamily, AModuleGetsEveryEventOnceAndInOrder) {
    testing_atp::run(
        [](M2MB_ATP_T* parser) {
            testing_location::set_clock();
            testing_atp::script("set nmea on");
            app_init_atgps(parser);
            EXPECT_TRUE(host.talk("AT$GPSP=1\r").ends_with("OK\r\n"));
            {
                const testing_m2mb::Module navigator(NAVIGATOR_IMAGE);
                events_in(500);
                std::string events = events_in(6000);
                EXPECT_EQ(std::erase(events, '0'), 2u);
                const std::string of_a_fix = events.substr(0, 9 * 4);
                EXPECT_TRUE(of_a_fix.starts_with("GSA VTG RMC GGA ")) << events;
                std::string expected;
                for (int i = 0; i < 6; ++i) expected += of_a_fix;
                EXPECT_EQ(events, expected);
            }
            events_in(100);
            EXPECT_EQ(events_in(4000), "");
            EXPECT_TRUE(host.talk("AT$GPSP=0\r", 500).ends_with("OK\r\n"));
        },
        {m2mb_atp_register_family, m2mb_gnss_register});
}

}  // namespace
