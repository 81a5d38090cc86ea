#include "dataservices/iot_app/psm/support/support.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/psm/support/os.h"

namespace {

const cfg_pair& pair_of(const cfg_list_node* node) {
    return *static_cast<const cfg_pair*>(node->element);
}

bool has_key(const cfg_list_node* node, const void* key) {
    return std::strcmp(pair_of(node).key, static_cast<const char*>(key)) == 0;
}

// Keeps no more of a line than a pair holds. False: the file has ended before it.
bool psm_cfg_read_line(int file, std::optional<cfg_pair>& pair) {
    cfg_pair line{};
    char* field = line.key;
    std::size_t length = 0;
    char c = 0;
    if (efs_read(file, &c, 1) != 1) return false;
    do {
        if (c == '\n') break;
        if (c == '=' && field == line.key) {
            field = line.value;
            length = 0;
        } else if (c != '\r' && length < sizeof line.key - 1) {
            field[length++] = c;
        }
    } while (efs_read(file, &c, 1) == 1);
    pair = field == line.value ? std::optional(line) : std::nullopt;
    return true;
}

bool add(cfg_list* list, const cfg_pair& pair) {
    heap::Ptr<cfg_pair> copy(static_cast<cfg_pair*>(heap::malloc(sizeof pair)));
    if (copy == nullptr) return false;
    *copy = pair;
    if (cfg_list_insert(list, copy.get(), nullptr, 0) != 0) return false;
    copy.release();
    return true;
}

}  // namespace

cfg_list* psm_cfg_read_file(const char* path) {
    // A file that is no file of settings must not take the heap.
    constexpr std::uint32_t kMostPairs = 256;
    const int file = efs_open(path, kEfsRead);
    if (file < 0) return nullptr;
    cfg_list* list = cfg_list_create(
        nullptr, [](auto...) { return true; },
        [](cfg_list_node* node) { heap::free(node->element); }, kCfgListOnHeap);
    if (list != nullptr) {
        psm_os_snprintf(list->name, sizeof list->name, "%s", path);
        for (std::optional<cfg_pair> pair;
             list->count < kMostPairs && psm_cfg_read_line(file, pair);) {
            if (pair && !add(list, *pair)) break;
        }
    }
    efs_close(file);
    return list;
}

bool psm_cfg_get_value(cfg_list* list, const char* key, psm_cfg_kind kind, void* out) {
    const cfg_list_node* node = key != nullptr ? cfg_list_find(list, has_key, key) : nullptr;
    if (node == nullptr) return false;
    const char* value = pair_of(node).value;
    if (kind == kPsmCfgInteger) {
        *static_cast<std::int32_t*>(out) =
            std::clamp<long long>(std::strtoll(value, nullptr, 10), INT32_MIN, INT32_MAX);
    } else if (kind == kPsmCfgText) {
        std::strcpy(static_cast<char*>(out), value);
    }
    return kind == kPsmCfgInteger || kind == kPsmCfgText;
}

void psm_cfg_free(cfg_list* list) { cfg_list_destroy(list, nullptr); }
