#include "m2m/m2mb/nv/nv.h"

#include <cstring>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/services/family.h"

TRACE_SOURCE("brant_lwm2m_utils", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::uint32_t kNvAnswered = 2;
constexpr std::size_t kEntrySize = kHostTextSize - 1;

void lwm2m_nvCallback(M2MB_NV_T* handle, std::uint32_t event, std::uint32_t size,
                      const void* record, void* user_data);

ServiceFamily g_family = {
    .slot = kNvSlot,
    .events_slot = kNvEventsSlot,
    .answered = kNvAnswered,
    .open_service =
        [](void** out, void* user_data) {
            return m2mb_nv_init(reinterpret_cast<M2MB_NV_T**>(out), lwm2m_nvCallback, user_data);
        },
    // A deinit would be refused while a request is under way.
    .close_service = [](void* handle) -> int {
        m2mb_nv_release(static_cast<M2MB_NV_T*>(handle));
        return m2mb::kDone;
    },
    .get_last_result =
        [](Task task, int* out) {
            *out = getTaskLwm2mNvResult(task);
            return 0;
        },
    .set_last_result = setTaskLwm2mNvResult,
    .failures =
        {
            .no_user_data = "brant_lwm2m_utils_nv_init failed - NULL data ptr",
            .open = "m2mb_nv_init failed",
            .no_handle = "m2mb_nv_init failed - Not well initialized",
            .store_handle = "brant_lwm2m_utils_nv_init failed - Not able to store handle value",
            .open_events = "nvOS init failed - Not well initialized",
            .store_events = "nvOS init failed - Not able to store handle value",
            .close = "m2mb_nv_deinit failed!",
            .clear_handle = "nv deinit failed - not able to reset stored handle value",
            .close_events = "nvOS deinit failed!",
            .clear_events = "nvOS deinit failed - not able to reset stored handle value",
            .close_after_request = "%s failed to disable nv family",
        },
};

// ---- Answers

bool is_host_item(std::uint32_t item) { return item == M2MB_NV_HOST || item == M2MB_NV_PORTFOLIO; }

int take_read(Task task, unsigned handle, const M2MB_NV_READ_T* answer) {
    if (answer == nullptr) {
        AGENT_TRACE(ERROR, "H %x - NV READ ERROR: null pData", handle);
        return kFailed;
    }
    if (answer->success != 1 || answer->buffer == nullptr || !is_host_item(answer->item)) {
        AGENT_TRACE(ERROR, "H %x - NV READ ERROR: wrong pData - item %d data %s len %d", handle,
                    answer->item, answer->buffer != nullptr ? "OK" : "NULL", answer->size);
        return kFailed;
    }
    AGENT_TRACE(DEBUG, "H %x - ITEM %d VALUE %s DATALEN %d", handle, answer->item,
                static_cast<const char*>(answer->buffer), answer->size);
    return setTaskLwm2mNvData(task, answer->buffer, answer->size) == 0 ? 0 : kFailed;
}

int take_written(unsigned handle, const M2MB_NV_WRITTEN_T* answer) {
    if (answer == nullptr) {
        AGENT_TRACE(ERROR, "H %x - NV WRITE ERROR: null pData", handle);
        return kFailed;
    }
    if (answer->success != 1 || !is_host_item(answer->item)) {
        AGENT_TRACE(ERROR, "H %x - NV WRITE ERROR: wrong pData - item %d", handle, answer->item);
        return kFailed;
    }
    AGENT_TRACE(DEBUG, "H %x - WRITE ID %d ", handle, answer->item);
    return 0;
}

void lwm2m_nvCallback(M2MB_NV_T* handle, std::uint32_t event, std::uint32_t, const void* record,
                      void* user_data) {
    AGENT_TRACE(DEBUG, "lwm2m_nvCallback - H %x event %d usedData %x", word(handle), event,
                word(user_data));
    const Task task = brant_lwm2m_task_of_handle_data(user_data);
    if (task == nullptr) {
        AGENT_TRACE(ERROR, "Error updating NV Data %x", word(user_data));
        return;
    }
    int result = kFailed;
    if (event == M2MB_NV_READ) {
        result = take_read(task, word(handle), static_cast<const M2MB_NV_READ_T*>(record));
    } else if (event == M2MB_NV_WRITTEN) {
        result = take_written(word(handle), static_cast<const M2MB_NV_WRITTEN_T*>(record));
    } else {
        AGENT_TRACE(ERROR, "H %x - Unexpected NV callback! (%d)", word(handle), event);
    }
    g_family.answer(task, result);
}

// ---- Whole items

// 0 also while the task has not opened the service.
std::uint32_t size_of(std::uint32_t item) {
    auto* handle = static_cast<M2MB_NV_T*>(getTaskLwm2mHandle(nullptr, kNvSlot));
    const std::uint32_t size = handle != nullptr ? m2mb_nv_get_size(handle, item) : 0;
    if (size == 0) AGENT_TRACE(ERROR, "m2mb_nv_get_size Item %d SizeRead %d", item, size);
    return size;
}

template <typename Send>
int transfer(Send send, const char* refusal, std::uint32_t item, std::uint32_t size, char* buffer) {
    ServiceUse use(g_family, nullptr, __func__);
    const bool is_done = use.ask(nullptr, [&](void* handle) {
        const int result = send(static_cast<M2MB_NV_T*>(handle), item, size, buffer);
        if (result != m2mb::kDone) AGENT_TRACE(ERROR, refusal, result);
        return result;
    });
    return is_done ? 0 : kFailed;
}

struct Item {
    m2mb::Ptr<char[]> bytes;  // a zero follows them; null: it could not be read
    std::uint32_t size = 0;
};

Item read_item(std::uint32_t item) {
    const std::uint32_t size = size_of(item);
    if (size == 0) return {};
    m2mb::Ptr<char[]> bytes(static_cast<char*>(m2mb_os_calloc(size + 1)));
    if (bytes == nullptr ||
        transfer(m2mb_nv_read, "m2mb_nv_read error %d", item, size, bytes.get()) != 0 ||
        getTaskLwm2mNvData(nullptr, bytes.get(), size + 1) != 0) {
        return {};
    }
    return {std::move(bytes), size};
}

int write_item(std::uint32_t item, std::uint32_t size, char* bytes) {
    return transfer(m2mb_nv_write, "m2mb_nv_write error %d", item, size, bytes);
}

// ---- Entries

bool is_host(int host) { return host >= 0 && host < kHosts; }
bool is_section(int section) { return section >= 0 && section < kHostSections; }

bool read_entry(std::uint32_t id, std::size_t index, char* out) {
    const Item item = read_item(id);
    const std::size_t start = index * kEntrySize;
    if (start >= item.size) return false;
    brant_lwm2m_utils_copy_n(out, &item.bytes[start], strnlen(&item.bytes[start], kEntrySize));
    return true;
}

bool write_entry(std::uint32_t id, std::size_t index, const char* text) {
    const ::Lock lock(g_family.mutex);  // another agent's write in between would be undone
    const Item item = read_item(id);
    const std::size_t start = index * kEntrySize;
    if (start + kEntrySize > item.size) return false;
    std::memset(&item.bytes[start], 0, kEntrySize);
    std::memcpy(&item.bytes[start], text, strnlen(text, kEntrySize));
    return write_item(id, item.size, item.bytes.get()) == 0;
}

bool may_write(const char* text, int host) {
    if (!is_host(host)) {
        AGENT_TRACE(ERROR, "m2mb_nv_write error %d - invalid instance %d", kFailed, host);
    }
    return text != nullptr && is_host(host);
}

}  // namespace

int brant_lwm2m_utils_nv_init() { return g_family.open(nullptr); }

int brant_lwm2m_utils_nv_deinit() { return g_family.close(nullptr); }

int brant_lwm2m_utils_nv_read_item(char* out, int host) {
    if (out == nullptr || !is_host(host) || !read_entry(M2MB_NV_HOST, host, out)) {
        AGENT_TRACE(ERROR, "m2mb_nv_read error %d", kFailed);
        return kFailed;
    }
    AGENT_TRACE(DEBUG, "m2mb_nv_read item %d DATA %s", M2MB_NV_HOST, out);
    return 0;
}

int brant_lwm2m_utils_nv_write_item(const char* text, int host) {
    if (!may_write(text, host)) return kFailed;
    if (!write_entry(M2MB_NV_HOST, host, text)) {
        AGENT_TRACE(ERROR, "m2mb_nv_write error %d", kFailed);
        return kFailed;
    }
    AGENT_TRACE(DEBUG, "m2mb_nv_write item %d DATA %s", M2MB_NV_HOST, text);
    return 0;
}

int brant_lwm2m_utils_nv_read_section(char* out, int host, int section) {
    if (out == nullptr || !is_host(host) || !is_section(section) ||
        !read_entry(M2MB_NV_PORTFOLIO, section * kHosts + host, out)) {
        AGENT_TRACE(ERROR, "m2mb_nv_read error %d SECTION %d", kFailed, section);
        return kFailed;
    }
    AGENT_TRACE(DEBUG, "m2mb_nv_read item %d SECTION %d DATA %s", M2MB_NV_PORTFOLIO, section, out);
    return 0;
}

int brant_lwm2m_utils_nv_write_section(const char* text, int host, int section) {
    if (!may_write(text, host)) return kFailed;
    if (!is_section(section) || !write_entry(M2MB_NV_PORTFOLIO, section * kHosts + host, text)) {
        AGENT_TRACE(ERROR, "m2mb_nv_write error %d SECTION %d", kFailed, section);
        return kFailed;
    }
    AGENT_TRACE(DEBUG, "m2mb_nv_write item %d SECTION %d DATA %s", M2MB_NV_PORTFOLIO, section,
                text);
    return 0;
}

int brant_lwm2m_utils_nv_read_manufacturer(char* out, int host) {
    return brant_lwm2m_utils_nv_read_section(out, host, kHostManufacturer);
}

int brant_lwm2m_utils_nv_write_manufacturer(const char* text, int host) {
    return brant_lwm2m_utils_nv_write_section(text, host, kHostManufacturer);
}

int brant_lwm2m_utils_nv_read_model(char* out, int host) {
    return brant_lwm2m_utils_nv_read_section(out, host, kHostModel);
}

int brant_lwm2m_utils_nv_write_model(const char* text, int host) {
    return brant_lwm2m_utils_nv_write_section(text, host, kHostModel);
}

int brant_lwm2m_utils_nv_read_sw_version(char* out, int host) {
    return brant_lwm2m_utils_nv_read_section(out, host, kHostSoftwareVersion);
}

int brant_lwm2m_utils_nv_write_sw_version(const char* text, int host) {
    return brant_lwm2m_utils_nv_write_section(text, host, kHostSoftwareVersion);
}

int brant_lwm2m_utils_nv_read(char** buffer, std::uint32_t item) {
    if (buffer == nullptr) return kFailed;
    Item read = read_item(item);
    if (read.bytes == nullptr) return kFailed;
    m2mb_os_free(*buffer);
    *buffer = read.bytes.release();
    return 0;
}

int brant_lwm2m_utils_nv_write(char* buffer, std::uint32_t item) {
    const m2mb::Ptr<char[]> bytes(buffer);
    const std::uint32_t size = size_of(item);
    return buffer != nullptr && size != 0 ? write_item(item, size, buffer) : kFailed;
}
