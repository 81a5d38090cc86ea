// Owners that give back what the module layer's heap and mutexes handed out.
#pragma once

#include <memory>
#include <new>

#include "m2m/m2mb/os/os.h"

namespace m2mb {

struct Free {
    void operator()(void* block) const { m2mb_os_free(block); }
};
// A block of the heap, for data without a destructor: `m2mb::Ptr<char[]>`, `m2mb::Ptr<Record>`.
template <typename T>
using Ptr = std::unique_ptr<T, Free>;

// Zeroed, then constructed. Empty when there is no room.
template <typename T>
Ptr<T> make() {
    void* block = m2mb_os_calloc(sizeof(T));
    return Ptr<T>(block != nullptr ? new (block) T{} : nullptr);
}

// With priority inheritance. Null: no memory. The name must live as long as the mutex.
inline M2MB_OS_MTX_T* make_mutex(const char* name) {
    M2MB_OS_MTX_ATTR_T* attr = nullptr;
    m2mb_os_mtx_setAttrItem(&attr, 3, M2MB_OS_MTX_SEL_CMD_CREATE_ATTR, M2MB_OS_MTX_SEL_CMD_NAME,
                            M2MB_OS_MTX_SEL_CMD_INHERIT, nullptr, name, 1);
    M2MB_OS_MTX_T* mutex = nullptr;
    if (m2mb_os_mtx_init(&mutex, &attr) != M2MB_OS_SUCCESS && attr != nullptr) {
        m2mb_os_mtx_setAttrItem(&attr, 1, M2MB_OS_MTX_SEL_CMD_DEL_ATTR, nullptr);
    }
    return mutex;
}

// Holds a mutex for a scope; waits for it without limit.
class Lock {
  public:
    explicit Lock(M2MB_OS_MTX_T* mutex) : mutex_(mutex) {
        m2mb_os_mtx_lock(mutex_, M2MB_OS_WAIT_FOREVER);
    }
    ~Lock() { m2mb_os_mtx_unlock(mutex_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

  private:
    M2MB_OS_MTX_T* mutex_;
};

}  // namespace m2mb
