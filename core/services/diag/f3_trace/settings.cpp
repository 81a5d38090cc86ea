// Which messages are kept: the board's word, then that of the files.
#include <cstdio>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/services/diag/f3_trace/f3_trace.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "core/systemdrivers/properties/properties.h"

namespace {

constexpr const char* kItems[] = {
    "f3_trace_control", "f3_trace_detail",
    "f3_trace_max_files",  // for tools that store the trace
};

std::uint8_t control = 0;
std::uint8_t detail = 0;

struct Path {
    char text[120];
    std::int32_t length;
};

template <typename... Arguments>
Path path(const char* format, Arguments... arguments) {
    Path made;
    made.length = std::snprintf(made.text, sizeof made.text, format, arguments...);
    if (made.length >= static_cast<std::int32_t>(sizeof made.text)) {
        ERR_FATAL("f3_trace", __LINE__, made.length, 0, 0);
    }
    return made;
}

Path item_path(unsigned index, const char* end = "") {
    return path("/nv/item_files/f3_trace/%s/%s%s", "config", kItems[index], end);
}

// Backup tools find an item by a file with its path as its only line.
bool list_item(unsigned index) {
    const Path conf = path("%s%s%u%s", "/nv/item_files/conf/", "f3_trace", index, ".conf");
    const Path line = item_path(index, "\n");
    char listed[sizeof line.text];
    if (efs_get(conf.text, listed, line.length) == line.length &&
        std::memcmp(listed, line.text, line.length) == 0) {
        return true;
    }
    constexpr std::uint32_t kFlags = kEfsReadWrite | kEfsCreate | kEfsDirectories;
    if (efs_put(conf.text, line.text, line.length, kFlags, 0777) == 0) return true;
    MSG(kMsgHigh, "item %u cannot be listed, error %d", index, *efs_errno_ptr());
    return false;
}

void read_item(unsigned index, std::uint8_t& value) {
    if (efs_get(item_path(index).text, &value, 1) == 1) return;
    MSG(kMsgLow, "item %u keeps its value, error %d", index, *efs_errno_ptr());
}

bool read_property(const DalPropHandle& device, const char* name, std::uint8_t& value) {
    DalPropVar property;
    if (DalSys_GetPropertyValue(device, name, 0, &property) != 0) {
        MSG(kMsgHigh, "the board has no setting of the trace");
        return false;
    }
    value = static_cast<std::uint8_t>(property.number);
    return true;
}

}  // namespace

void f3_trace_devcfg_init() {
    DalPropHandle device;
    DalSys_GetPropertyHandleByName("diag_f3_trace", &device);
    std::uint8_t wanted_control, wanted_detail = 0;
    if (!read_property(device, "diag_f3_trace_control", wanted_control)) return;
    if ((wanted_control & kF3TraceOn) == 0) {
        wanted_control = 0;
    } else if (!read_property(device, "diag_f3_trace_detail", wanted_detail)) {
        return;
    }
    control = wanted_control;
    detail = wanted_detail;
    f3_trace_set_control(control, detail);
}

void f3_trace_nv_init() {
    bool all_listed = true;
    for (unsigned index = 0; index < std::size(kItems); ++index) all_listed &= list_item(index);
    if (!all_listed) return;
    read_item(0, control);
    read_item(1, detail);
    f3_trace_set_control(control, detail);
}
