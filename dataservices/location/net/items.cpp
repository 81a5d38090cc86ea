/*
 * Keeps named text values in one database file, with an extra item there that tells whether an
 * object has the file open. The constructor makes the folders and sets that item, and the
 * destructor resets it. Numbers pass through the same two text methods, so a read or write of
 * either kind goes to the file itself.
 */
#include "dataservices/location/net/items.h"

#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("LocNvItems");

namespace {

constexpr char kOpened[] = "orbd_db_opened";
constexpr std::uint32_t kPauseAfterSaveMs = 50;

}  // namespace

LocNvItems::LocNvItems(const char* file) : file_(file) {
    for (const char* folder : {"/location/", "/location/readonly/"}) {
        LocFSIface::makeDirectory(folder, kLocFileMode);
    }
    const bool is_open = saveItem(kOpened, "true");
    LOC_LOG(MEDIUM, "opening %s %s", file, loc_util_success_text(is_open));
}

LocNvItems::~LocNvItems() { saveItem(kOpened, "false"); }

loc::List<char> LocNvItems::readItem(const char* name) const {
    LOC_LOG(LOW, "readItem name=%s", name);
    loc::List<char> value;
    if (LocDBIface::read(file_, name, &value) == 0) {
        LOC_LOG(LOW, "item found value=%.*s", int(value.size()), value.begin());
    }
    return value;
}

// A stored text that is empty counts as missing too, because readItem answers both with an empty
// list.
std::uint64_t LocNvItems::readNumber(const char* name, std::uint64_t missing) const {
    const loc::List<char> text = readItem(name);
    return text.empty() ? missing : loc_util_string_to_uint64(loc::view(text));
}

bool LocNvItems::saveItem(const char* name, const char* value) {
    LOC_LOG(MEDIUM, "save NV item name=%s value=%s", name, value);
    const Lock lock(mutex_);
    const bool is_saved = LocDBIface::write(file_, name, value) == 0;
    // The lock is still held here, so saves from several threads come at least one pause apart.
    // Reads take no lock and do not wait for it.
    loc_sleep_ms(kPauseAfterSaveMs);
    return is_saved;
}

bool LocNvItems::saveNumber(const char* name, std::uint64_t value) {
    return saveItem(name, loc_util_uint64_to_string(value).text);
}
