#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/mobileap/config/config.h"

namespace {

struct Node {
    char key[kMobapTextSize];
    char value[kMobapTextSize];
};
static_assert(sizeof(Node) == 256);

class Reader {
  public:
    explicit Reader(int file) : file_(file) {}
    ~Reader() { efs_close(file_); }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    // False at the file's end.
    bool read_line(Node& node) {
        char* field = node.key;
        std::size_t length = 0;
        auto letter = next();
        if (!letter) return false;
        for (; letter && letter != '\n'; letter = next()) {
            if (letter == '=' && field == node.key) {
                field = node.value;
                length = 0;
            } else if (letter != '\r' && length < kMobapTextSize - 1) {
                field[length++] = *letter;
            }
        }
        return true;
    }

  private:
    std::optional<char> next() {
        if (at_ >= size_) {
            size_ = efs_read(file_, buffer_, sizeof buffer_);
            at_ = 0;
        }
        return at_ < size_ ? std::optional(buffer_[at_++]) : std::nullopt;
    }

    const int file_;
    char buffer_[128];
    int at_ = 0, size_ = 0;
};

heap::Ptr<Node> make_node() {
    return heap::Ptr<Node>(static_cast<Node*>(heap::calloc(1, sizeof(Node))));
}

Node* find(mobap_cfg_list* list, const char* key) {
    constexpr auto kHasKey = [](const ds_list_element* element, const void* wanted) {
        return std::strcmp(static_cast<Node*>(element->data)->key,
                           static_cast<const char*>(wanted)) == 0;
    };
    const ds_list_element* element = ds_list_find(list, kHasKey, key);
    return element != nullptr ? static_cast<Node*>(element->data) : nullptr;
}

Node* append(mobap_cfg_list* list, const char* key) {
    constexpr auto kNever = [](const void*, const void*) { return false; };
    auto node = make_node();
    if (node == nullptr || ds_list_insert(list, node.get(), kNever, 0) != 0) return nullptr;
    std::snprintf(node->key, sizeof node->key, "%s", key);
    return node.release();
}

}  // namespace

mobap_cfg_list* mobap_cfg_read_lines(const char* path) {
    const int file = efs_open(path, kEfsRead);
    if (file < 0) return nullptr;
    Reader reader(file);
    mobap_cfg_list* list = ds_list_create(nullptr, nullptr, heap::free, kDsListAllocated);
    while (auto node = make_node()) {
        if (!reader.read_line(*node) || ds_list_push_front(list, node.get()) != 0) break;
        node.release();
    }
    return list;
}

int mobap_cfg_get(mobap_cfg_list* list, const char* key, mobap_cfg_kind kind, void* out) {
    const Node* node = find(list, key);
    if (node == nullptr) return 0;
    if (kind == kMobapText) {
        std::strcpy(static_cast<char*>(out), node->value);
    } else {
        *static_cast<std::int32_t*>(out) = std::strtol(node->value, nullptr, 10);
    }
    return 1;
}

int mobap_cfg_set(mobap_cfg_list* list, const char* key, mobap_cfg_kind kind, const void* value) {
    Node* node = find(list, key);
    if (node == nullptr) node = append(list, key);
    if (node == nullptr) return -1;
    if (kind == kMobapText) {
        std::snprintf(node->value, sizeof node->value, "%s", static_cast<const char*>(value));
    } else {
        std::snprintf(node->value, sizeof node->value, "%d", *static_cast<const int*>(value));
    }
    return 0;
}

void mobap_cfg_free(mobap_cfg_list* list) { ds_list_destroy(list, nullptr); }
