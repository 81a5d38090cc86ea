#include "m2m/m2mb/pdc/packages.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_pdc", TC_GENERIC);

namespace pdc {
namespace {

using Id = std::span<const std::uint8_t>;

constexpr std::uint32_t kMostSorted = 16;

M2MB_PDC_LIST_T* g_list;  // one block, with its entries behind it

std::span<M2MB_PDC_ENTRY_T> entries() {
    if (g_list == nullptr) return {};
    return {g_list->entries, g_list->count};
}

void release(void* block) {
    if (block != nullptr) m2mb_os_free(block);
}

// With a zero behind it. Null: no memory.
void* copy_of(const void* data, std::size_t size) {
    void* copy = m2mb_os_calloc(size + 1);
    return copy != nullptr ? std::memcpy(copy, data, size) : nullptr;
}

void free_list() {
    for (const M2MB_PDC_ENTRY_T& one : entries()) {
        release(one.id);
        release(one.description);
    }
    release(g_list);
    g_list = nullptr;
}

void trace_id(const char* name, Id id) {
    char digits[2 * sizeof(pdc_configuration::id) + 1] = "";
    for (std::size_t i = 0; i < id.size(); ++i) std::snprintf(digits + 2 * i, 3, "%02X", id[i]);
    TRACE(DEBUG, "%s: %s", name, digits);
}

void sortMbnList() {
    const auto all = entries();
    if (all.size() > kMostSorted) {
        TRACE(ERROR, "%s@%d: too much mbns (%d)", __func__, __LINE__, int(all.size()));
        return;
    }
    if (std::ranges::count(all, 0u, &M2MB_PDC_ENTRY_T::version) != 0) return;
    std::ranges::stable_sort(all, {}, [](const auto& one) { return one.version >> 8 & 0xFF; });
}

}  // namespace

const M2MB_PDC_LIST_T* list() { return g_list; }

const M2MB_PDC_ENTRY_T* entry(std::uint32_t index) {
    return index < entries().size() ? &entries()[index] : nullptr;
}

void replace_list(const pdc_list_ind& listed) {
    free_list();
    if (listed.error != 0 || listed.configurations_present == 0) return;
    const std::uint32_t count = listed.configurations_count;
    g_list = static_cast<M2MB_PDC_LIST_T*>(
        m2mb_os_calloc(sizeof(M2MB_PDC_LIST_T) + count * sizeof(M2MB_PDC_ENTRY_T)));
    if (g_list == nullptr) return;
    *g_list = {count, reinterpret_cast<M2MB_PDC_ENTRY_T*>(g_list + 1)};
    for (std::uint32_t i = 0; i < count; ++i) {
        const pdc_configuration& stored = listed.configurations[i];
        if (stored.type != kPdcSoftware) continue;
        M2MB_PDC_ENTRY_T& one = g_list->entries[i];
        one.id_length = stored.id_count;
        one.id = static_cast<std::uint8_t*>(copy_of(stored.id, stored.id_count));
        if (one.id == nullptr) {
            TRACE(ERROR, "Error allocating the memory to store the config_id!");
            return free_list();
        }
    }
}

void mark_selected(const pdc_selected_ind& selected) {
    const bool has_any = selected.error == 0;
    const Id pending(selected.pending,
                     has_any && selected.pending_present ? selected.pending_count : 0);
    const Id active(selected.active,
                    has_any && selected.active_present ? selected.active_count : 0);
    if (g_list == nullptr && has_any) {
        trace_id("pending_config_id", pending);
        trace_id("active_config_id", active);
    }
    for (M2MB_PDC_ENTRY_T& one : entries()) {
        const Id id(one.id, one.id_length);
        one.is_pending = !id.empty() && std::ranges::equal(id, pending);
        one.is_active = !id.empty() && std::ranges::equal(id, active);
    }
}

bool describe(std::uint32_t index, const pdc_information_ind& information) {
    if (entry(index) == nullptr || information.error != 0) return false;
    if (information.version_present == 0 || information.description_present == 0) return false;
    const auto& text = information.description;
    auto* description = static_cast<char*>(copy_of(text, strnlen(text, sizeof text)));
    if (description == nullptr) return false;
    M2MB_PDC_ENTRY_T& one = entries()[index];
    release(one.description);
    one.description = description;
    one.version = information.version;
    sortMbnList();
    return true;
}

}  // namespace pdc
