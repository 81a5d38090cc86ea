// The open handles of a service, so that one that a caller brings is looked up before it is used.
#pragma once

#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/static_mutex.h"

namespace m2mb {

// Owns none of them, and takes no memory while it is empty. All calls are made with `mutex` held.
template <typename Handle>
class HandleList {
  public:
    [[nodiscard]] bool add(Handle* handle) {
        if (list_ == nullptr) list_ = m2mb_CreateList(M2MB_LIST_NO_MUTEX, nullptr);
        if (m2mb_AddItemIntoList(list_, handle) >= 0) return true;
        m2mb_DestroyEmptyList(&list_);
        return false;
    }

    bool remove(const Handle* handle) {  // false: it is not there
        if (!has(handle)) return false;
        m2mb_PullItemFromList(list_, m2mb_getIndexHandleList(list_, handle));
        m2mb_DestroyEmptyList(&list_);
        return true;
    }

    template <typename Matches>
    Handle* find(Matches matches) const {
        for (auto* node = is_empty() ? nullptr : list_->first; node != nullptr; node = node->next) {
            if (matches(*static_cast<const Handle*>(node->item))) {
                return static_cast<Handle*>(node->item);
            }
        }
        return nullptr;
    }

    bool has(const Handle* handle) const {
        return find([=](const Handle& one) { return &one == handle; }) != nullptr;
    }
    Handle* last() const {  // that was added; null: there is none
        Handle* last = nullptr;
        find([&](const Handle& one) {
            last = const_cast<Handle*>(&one);
            return false;
        });
        return last;
    }
    bool is_empty() const { return list_ == nullptr; }
    int count() const { return m2mb_GetCountList(list_); }

    StaticMutex mutex;

  private:
    M2MB_LIST_T* list_ = nullptr;
};

}  // namespace m2mb
