#include <cstdlib>

#include "core/kernel/static_mutex.h"
#include "dataservices/location/store/store.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr char kFolder[] = "/location", kFile[] = "/location/pcid.data";

struct {
    StaticMutex mutex;
    std::uint64_t pcid = 0;
} g;

std::uint64_t load() {
    if (LocFSIface::fileSize(kFile) < 0) return 0;  // as at the first start, which is no failure
    std::uint8_t bytes[8];
    if (LocFSIface::read(bytes, sizeof bytes, sizeof bytes, kFile) != sizeof bytes) return 0;
    return ByteReader(bytes).le64();
}

std::uint64_t generate() {
    std::uint64_t pcid = 0;
    if (LocOSIface::randomBytes(&pcid, sizeof pcid) == sizeof pcid) return pcid;
    const auto number_after = [](std::uint64_t seed) -> std::uint64_t {
        std::srand(static_cast<unsigned>(seed));
        return std::rand();
    };
    const std::uint64_t low = number_after(LocOSIface::uptimeMs()), now = LocOSIface::timeOfDayMs();
    return number_after(now != 0 ? now : low) << 32 | low;
}

void store(std::uint64_t pcid) {
    std::uint8_t bytes[8];
    ByteWriter(bytes).le64(pcid);
    if (LocFSIface::fileSize(kFolder) < 0) LocFSIface::makeDirectory(kFolder, kLocFileMode);
    if (LocFSIface::write(bytes, sizeof bytes, kFile, false) != sizeof bytes) return;
    LocFSIface::changeMode(kFile, kLocFileMode);
}

}  // namespace

std::uint64_t loc_get_pcid() {
    const Lock lock(g.mutex);
    if (g.pcid == 0) g.pcid = load();
    if (g.pcid == 0) store(g.pcid = generate());
    return g.pcid;
}
