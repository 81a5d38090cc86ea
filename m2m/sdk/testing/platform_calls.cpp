// Uses files and buses through numbered requests, and leaves them open.
#include "core/buses/spi/dxi_spi.h"
#include "core/storage/dxi_fs/dxi_fs.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("platform_calls", TC_M2M_USER);

namespace {

void use_file() {
    std::int32_t file = -1;
    std::uint32_t done = 0;
    std::int64_t position = 0;
    char text[4] = "";
    dxi_FS_Open("/mod/note", kDxiReadWrite | kDxiCreate, &file);
    dxi_FS_Write(file, "012345", 6, &done);
    dxi_FS_Seek(file, -2, kDxiFromEnd, &position);
    dxi_FS_Read(file, text, 3, &done);
    char* code = reinterpret_cast<char*>(use_file);
    TRACE(LOG, "file: %s at %d, into code %d", text, int(position),
          dxi_FS_Read(file, code, 3, &done));
}

void use_bus() {
    static char back[3];
    dxi_spim_handle bus = 0;
    dxi_spim_config config{};
    config.frequency = 1'000'000;
    const dxi_spim_descriptor transfer{"ab", back, 2};
    const auto done = [](std::uint32_t, void* text) {
        TRACE(LOG, "bus: %s", static_cast<const char*>(text));
    };
    dxi_SPIM_Open(1, &bus);
    dxi_SPIM_Power_On(bus);
    dxi_SPIM_Full_Duplex(bus, &config, &transfer, 1, done, back);
}

}  // namespace

void module_main() {
    use_file();
    use_bus();
}
