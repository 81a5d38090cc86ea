// What the loader reads from the image.
#include "keymaster/entry/configuration.h"

#include "keymaster/services/services.h"

#pragma GCC visibility push(default)
extern "C" {

// A const at namespace scope has internal linkage in C++. The extern, together with the C names
// and the default visibility, is what keeps these symbols visible outside the image.
extern const char* const TA_APP_NAME = "keyrix";
extern const char* const ta_version = "1.0";
extern const char* const ta_description = "None";
// n: the name; s: the services, in hexadecimal.
extern const char TA_METADATA[67] = "m=x;n=keyrix;p=b:9ea409f7c98031004,82:6;s=79";

extern const std::uint32_t ta_acceptBufSize = 0x2000;
// 10240 bytes of stack and, below, 28672 of heap. Both figures are also copied into the start
// record, so changing them here changes both places.
extern const std::uint32_t ta_stackSize = 0x2800;
extern const std::uint32_t ta_heapSize = 0x7000;
extern const std::uint8_t ta_cryptoSelfTest = 0;
extern const std::uint8_t ta_multiSession = 1;
extern const std::uint8_t ta_filesNoPersist = 0;
extern const std::uint32_t TA_MAX_STORAGE_FILES = 60;
extern const std::uint32_t ta_minExecTimeout = 800;
extern const std::uint32_t ta_minWaitTimeout = 50;
// C++ has no arrays of length zero, so there is one null entry, and the count of 0 says that none
// is to be read.
extern const void* const ta_customProperties[1] = {};
extern const std::uint32_t TA_CUSTOM_PROPERTIES_NUM = 0;

// These four are variables that hold addresses. The start record takes the stack's and the heap's
// base from them when it is made, and the sizes from the constants above.
std::uint32_t* ta_stackAddr = &app_stack_base;
std::uint32_t* ta_stackLimit = &app_stack_limit;
std::uint32_t* ta_heapAddr = &app_heap_base;
std::uint32_t* ta_heapLimit = &app_heap_limit;

std::uint8_t appCntxt[108];  // the library's

}  // extern "C"
#pragma GCC visibility pop

// The linker's marks. The word that it names `__dso_handle` is the first of the writable data.
#pragma GCC visibility push(hidden)
extern const char kImageStart[] asm("__ehdr_start");
// Only the addresses of these marks mean anything; their contents are not read. The asm label ties
// each name to the linker's symbol.
extern const char kCodeEnd[] asm("__etext");
extern const char kDataStart[] asm("__dso_handle");
extern const char kDataEnd[] asm("_end");
#pragma GCC visibility pop

namespace {

constexpr std::uint8_t kIdentifier[16] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                                          0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

// The application maps no memory region.
constinit struct {
    void *first, *last;
    std::uint16_t count;
} g_region_list{};
// The start record keeps pointers to this and to g_region_list, so both need static storage that
// outlasts the call.
constinit std::uint32_t g_regions = 0;

// Addresses are cut to 32 bits, which loses nothing where pointers have that size.
std::uint32_t address(const void* place) { return reinterpret_cast<std::uintptr_t>(place); }
// Counted from the start of the image: a mark at 0x14000 in an image at 0x10000 gives 0x4000.
std::uint32_t offset(const void* place) { return address(place) - address(kImageStart); }

}  // namespace

// Code and data are given as offsets into the image, which is why code_start is 0, whereas stack
// and heap are full addresses. start_object and gp_entry stay empty for the caller to fill. C++
// wants the designated fields in the order of their declaration, so a new one must go in its
// place.
tabase_start_record km::describe_application() {
    return {
        .version = kTabaseStartVersion,
        .regions = &g_regions,
        .region_list = &g_region_list,
        .start_object = {},
        .gp_entry = {},
        .code_start = 0,
        .code_end = offset(kCodeEnd),
        .data_start = offset(kDataStart),
        .data_end = offset(kDataEnd),
        .stack_size = ta_stackSize,
        .heap_size = ta_heapSize,
        .stack_address = address(ta_stackAddr),
        .heap_address = address(ta_heapAddr),
        .identifier = kIdentifier,
        .multi_session = ta_multiSession,
        .version_text = ta_version,
        .description = ta_description,
        .custom_properties = ta_customProperties,
        .custom_property_count = TA_CUSTOM_PROPERTIES_NUM,
        .files_no_persist = ta_filesNoPersist,
        .most_storage_files = TA_MAX_STORAGE_FILES,
        .crypto_self_test = ta_cryptoSelfTest,
        .name = TA_APP_NAME,
        .least_execution_timeout = ta_minExecTimeout,
        .least_wait_timeout = ta_minWaitTimeout,
    };
}
