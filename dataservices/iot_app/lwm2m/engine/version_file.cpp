// The versions that servers have accepted, on flash: a record for each change, and the last one
// holds.
#include <bit>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"

IOTAPP_LOG_SOURCE("lwm2m_carrier");

using namespace lwm2m_client;

namespace {

constexpr std::size_t kVersionRecordSize = 8;

}  // namespace

int lwm2m_store_version(std::uint16_t short_id, float version) {
    if (short_id == 0 || version == 0) {
        LWM2M_LOG(ERROR, "Invalid parameters - short_id[%d], version[%f]", short_id, version);
        return 1;
    }
    float stored = 0;
    if (file_exists(kVersionFile) && lwm2m_load_version(short_id, &stored) == 0 &&
        stored == version) {
        return 0;  // the file would grow with each registration
    }
    File file(kVersionFile, kEfsWrite | kEfsCreate | kEfsAppend);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR,
                  "Opening LwM2M version file to persist the version[%f] failed for SSID[%d]",
                  version, short_id);
        return 1;
    }
    std::uint8_t record[kVersionRecordSize];
    ByteWriter out(record);
    out.le32(short_id);
    out.le32(std::bit_cast<std::uint32_t>(version));
    if (file.write(record)) return 0;
    LWM2M_LOG(ERROR, "Persisting version in the LwM2M version[%f] failed for SSID[%d]", version,
              short_id);
    return 1;
}

int lwm2m_load_version(std::uint16_t short_id, float* version) {
    if (short_id == 0 || version == nullptr) {
        LWM2M_LOG(ERROR, "Invalid parameters - short_id[%d], version[0x%x]", short_id,
                  word(version));
        return 1;
    }
    File file(kVersionFile, kEfsRead);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR, "Opening LwM2M version file to get the persisted failed for SSID[%d]",
                  short_id);
        return 1;
    }
    for (std::uint8_t record[kVersionRecordSize]; file.read(record) == File::Read::kWhole;) {
        ByteReader in(record);
        if (in.le16() == short_id && in.skip(2)) *version = std::bit_cast<float>(in.le32());
    }
    return 0;
}
