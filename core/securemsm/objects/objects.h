// The driver object table: small numbers for the objects of both secure-world drivers.
//
// An entry holds one reference and belongs to a module, or with owner 0 to the firmware. No object
// is invoked while the table is locked.
#pragma once

#include <cstdint>

#include "platform/secure/objects/objects.h"

inline constexpr std::int32_t kDrvObjFirstId = 100;
inline constexpr std::uint32_t kDrvObjSlots = 64;

// Counted: the last user's leave releases what is still there. 0 or -97.
[[nodiscard]] int drv_obj_table_init();
void drv_obj_table_deinit();

// Retains the object; its retain must not wait. -93: no slot is free.
[[nodiscard]] int drv_obj_open(trix_invoke_fn invoke, void* context, std::uint32_t owner,
                               std::int32_t* id);

// A reference for the caller. -92: no such id.
[[nodiscard]] int drv_obj_recover(std::int32_t id, trix_object* object);
[[nodiscard]] int drv_obj_recover_owned(std::int32_t id, trix_object* object, std::uint32_t* owner);
// The same; null also when the entry is somebody else's.
trix::Ref drv_obj_of(std::uint32_t owner, std::int32_t id);

int drv_obj_close(std::int32_t id, std::uint32_t owner);  // 0; 1: it has no such entry

// Removes any one entry of that owner, and hands its reference over. Null: there is none.
trix::Ref drv_obj_take(std::uint32_t owner);
