#include "dataservices/location/orbd/user_agent.h"

#include <cstdio>

#include "core/systemdrivers/chip/chip_info.h"
#include "dataservices/location/net/product.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdUserAgent");

namespace geon_orbd {
namespace {

constexpr char kUnknown[] = "-";

struct OrbdPlatform {
    void read() {
        DalDeviceHandle* chip;
        if (std::exchange(isRead, true) || DalSys_DeviceAttach(kChipInfoId, &chip) != kDalOk)
            return;
        if (std::uint32_t version;
            dal_call(chip, &ChipInfoInterface::version, &version) == kDalOk) {
            std::snprintf(release, sizeof release, "%u", version);
        }
        dal_call(chip, &ChipInfoInterface::name, board, sizeof board);
        DalSys_DeviceDetach(chip);
    }

    bool isRead = false;
    char release[11] = "", board[17] = "";
} g_platform;

void write_field(Text& out, std::string_view field) {
    for (const char character : field.empty() ? kUnknown : field) {
        char written[4] = {character == ' ' ? '#' : character};
        if (std::string_view("/+|%").find(character) != std::string_view::npos) {
            std::snprintf(written, sizeof written, "%%%02X", static_cast<unsigned char>(character));
        }
        out << written;
    }
}

}  // namespace

OrbdUserAgent::OrbdUserAgent(const OrbdConfig& config, const OrbdNvItems& items)
    : carriesVersion(loc::view(items.readItem(kImageVersion)) != loc::product::kSoftwareVersion) {
    g_platform.read();
    write_field(text << loc::product::kPrefix, g_platform.release);
    const char* const fields[] = {config.manufacturer, config.model, g_platform.board,
                                  config.carrier};
    for (const char* field : fields) write_field(text << "/", field);
    text << loc::product::kPlatformCode << "/l" << loc_get_pcid() << "/-/-/-/";
    write_field(text, config.brand);
    text << "/" << LocOSIface::timeOfDaySeconds() << "/"
         << LocOSIface::uptimeMs() / 1000 - config.bootMarker << "/";
    write_field(text, carriesVersion ? loc::product::kSoftwareVersion : kUnknown);
    LOC_LOG(MEDIUM, "user agent string:%s", text.c_str());
}

}  // namespace geon_orbd
