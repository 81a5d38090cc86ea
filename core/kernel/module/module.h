// Customer modules as services see them: who calls, what of its memory may be used, and how to call
// it back.
//
// A handler of requests checks every address that it is given before it uses it. Services that work
// in threads of their own name the module by its id, and give up its memory when it ends.
#pragma once

#include <cstdint>

#include "platform/modules/modules.h"

inline constexpr int kKronForeignRange = -9;

// ---- The calling module. In a thread of the firmware every range that does not wrap is its own.

struct kron_module {
    std::uint32_t id;  // 0: a thread of the firmware
    std::uint32_t memory, memory_size;
    std::uint32_t shared, shared_size;  // firmware memory that modules may read
};
kron_module kron_current_module();

bool kron_addr_in_module_code(std::uint32_t address);
bool kron_addr_in_module_data(std::uint32_t address);
bool kron_addr_is_privileged(std::uint32_t address);  // mapped, and no module's

bool kron_module_may_read(std::uint32_t address, std::uint32_t size);  // shared memory as well
bool kron_module_may_write(std::uint32_t address, std::uint32_t size);

// 0; -4: a null pointer or more than fits; -9: not the module's memory. Then nothing is copied.
int kron_copy_to_user(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size);
int kron_copy_from_user(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size);

// The module layer's heap: texts that were handed out to modules come back as arguments.
void kron_module_share(const void* memory, std::uint32_t size);

// ---- From any thread of the firmware, for a module that may have ended: then -9.

int kron_copy_to_module(std::uint32_t module, void* to, std::uint32_t to_size, const void* from,
                        std::uint32_t from_size);

int kron_copy_from_module(std::uint32_t module, void* to, const void* from, std::uint32_t size);

// A block from one of the module's byte pools, without waiting; the caller may write it until its
// next kernel call. -3: the pool has no room; -9: it is not the module's.
int kron_module_allocate(std::uint32_t module, void* pool, std::uint32_t size, void** block);
int kron_module_release(std::uint32_t module, void* block);  // -9: no block of the module's

// Tells services that a module ends, in the thread that ends it, while its memory is still there.
// They end what they do in that memory and release what the module holds; it may come twice.
void kron_module_on_end(void (*ended)(std::uint32_t module));

// ---- Calling back

// `out` gets a function for firmware code. Calling it queues the call, with up to five words, for
// the module's callback thread, which runs the dispatcher with the module's function and the words.
// -1: id outside 32 to 127, or no dispatcher or `out`; 3: not in the calling module's code, or
// `out` not in firmware memory. `clean_up` runs after each call and may be null. Functions of the
// firmware itself are called as they are.
int kron_module_callback_register(std::uint32_t callback_id, std::uint32_t context,
                                  std::uint32_t unused, std::uint32_t function,
                                  std::uint32_t dispatcher, std::uint32_t* out,
                                  void (*clean_up)(const std::uint32_t (&words)[5]));
// The module of such a function; 0: none.
std::uint32_t kron_module_of_callable(std::uint32_t callable);

// Such a function also without a dispatcher, and for services that follow each call's way. 0: not
// in the calling module's code.
std::uint32_t kron_module_callable(const modules::Callback& callback);

// ---- Loading. An address space is a table of ranges; space 1 is the firmware's.

inline constexpr std::uint32_t kFirmwareSpace = 1;
inline constexpr std::uint32_t kAccessRead = 4;
inline constexpr std::uint32_t kAccessWrite = 2;

int kron_module_is_elf(const void* path_or_buffer, bool from_file);  // 0, -4 or -7
// For a bare object: 0 when the secure world accepts it, so that it can be started, -7 when it does
// not or there is none. -4: nothing to verify.
int kron_module_auth_image(modules::Instance& instance);
// By the secure world's client.
void kron_module_set_verifier(bool (*accepts)(const modules::Instance& instance));
int kron_module_space_setup(modules::Instance& instance);  // 0 or -7
int kron_mapping_create_in_space(std::uint32_t virtual_address, std::uint32_t physical,
                                 std::uint32_t size, std::uint32_t cache, std::uint32_t permissions,
                                 std::uint32_t space);
// Sets the space up and maps the module's memory into it (when the module asks for protection) and
// for the kernel.
int kron_module_map_memory(modules::Instance& instance);
bool kron_module_mem_check(std::uint32_t address, std::uint32_t access, std::uint32_t space);

int kron_txm_module_manager();  // init function
