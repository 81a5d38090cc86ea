// Files that describe one LwM2M object and its resources: reading, writing and changing them.
//
// `scanner.cpp` cuts a file into tags and texts, `parsing.cpp` makes a tree (`dom.h`) of them,
// `reading.cpp` a description of the tree, and `writing.cpp` the file again.
//
// Calls answer 1, 0 for a failure, or -1 for a null handle. A path has at most 256 characters, and
// at least one "/".
#pragma once

#include <cstdint>

#include "m2m/m2mb/list/list.h"

enum M2MB_LWM2M_XML_TYPE : std::uint8_t {
    M2MB_LWM2M_XML_STRING = 0,
    M2MB_LWM2M_XML_INTEGER = 1,
    M2MB_LWM2M_XML_FLOAT = 2,
    M2MB_LWM2M_XML_BOOLEAN = 3,
    M2MB_LWM2M_XML_OPAQUE = 4,
    M2MB_LWM2M_XML_TIME = 5,
    M2MB_LWM2M_XML_OBJLNK = 6,
    M2MB_LWM2M_XML_UNSIGNED = 7,  // from LwM2M 1.1 on, like the next
    M2MB_LWM2M_XML_CORELNK = 8,
    M2MB_LWM2M_XML_NO_TYPE = 9,
};

enum M2MB_LWM2M_XML_OPERATIONS : std::uint8_t {
    M2MB_LWM2M_XML_R = 0,
    M2MB_LWM2M_XML_W = 1,
    M2MB_LWM2M_XML_RW = 2,
    M2MB_LWM2M_XML_E = 3,
    M2MB_LWM2M_XML_NO_OPERATIONS = 4,
};

enum M2MB_LWM2M_XML_CHANGE : int {
    M2MB_LWM2M_XML_ADD = 0,
    M2MB_LWM2M_XML_REMOVE = 1,
    M2MB_LWM2M_XML_MODIFY = 2,
};

struct M2MB_LWM2M_XML_VERSION_T {
    std::uint8_t major;
    std::uint8_t minor;
    auto operator<=>(const M2MB_LWM2M_XML_VERSION_T&) const = default;
};
// As "the highest version that the caller supports": major in the low byte, minor in the next.
inline constexpr std::uint32_t M2MB_LWM2M_XML_1_0 = 0x0001;
inline constexpr std::uint32_t M2MB_LWM2M_XML_1_1 = 0x0101;

struct lwm2m_xml_resource_def {
    std::uint16_t id;
    const char* name;
    std::uint8_t mandatory;
    std::uint8_t single_instance;
    M2MB_LWM2M_XML_TYPE type;
    M2MB_LWM2M_XML_OPERATIONS operations;
    const char* range;
    const char* units;
    const char* description;
};

// Owns its texts and resources, until `m2mb_lwm2m_xml_obj_free`.
struct M2MB_LWM2M_XML_OBJECT_T {
    std::uint16_t id;
    const char* name;
    const char* description;
    const char* urn;
    M2MB_LWM2M_XML_VERSION_T lwm2m_version;
    M2MB_LWM2M_XML_VERSION_T object_version;
    std::uint8_t mandatory;
    std::uint8_t single_instance;
    std::uint16_t resource_count;
    M2MB_LIST_T* resources;  // of `lwm2m_xml_resource_def`; null before the first

    bool operator==(const M2MB_LWM2M_XML_OBJECT_T&) const = default;
};

struct m2mb_lwm2m_xml_handle;

// No event is sent.
using M2MB_LWM2M_XML_CALLBACK = void (*)(m2mb_lwm2m_xml_handle* handle, std::uint32_t event,
                                         std::uint16_t size, void* data, void* context);

int m2mb_lwm2m_xml_init(m2mb_lwm2m_xml_handle** out, M2MB_LWM2M_XML_CALLBACK callback,
                        void* context);  // -1 without `out` or a callback
int m2mb_lwm2m_xml_deinit(m2mb_lwm2m_xml_handle* handle);

// ---- Descriptions. Texts are copied, and none may be null.

// Overwrites all of `object`, which has no resources then.
int m2mb_lwm2m_xml_obj_set(m2mb_lwm2m_xml_handle* handle, M2MB_LWM2M_XML_OBJECT_T* object,
                           std::uint16_t id, const char* name, const char* description,
                           const char* urn, M2MB_LWM2M_XML_VERSION_T lwm2m_version,
                           M2MB_LWM2M_XML_VERSION_T object_version, bool mandatory,
                           bool single_instance);
// Before the first resource with a larger id. Fails for an id that is there.
int m2mb_lwm2m_xml_res_add(m2mb_lwm2m_xml_handle* handle, M2MB_LWM2M_XML_OBJECT_T* object,
                           std::uint16_t id, const char* name, bool mandatory, bool single_instance,
                           M2MB_LWM2M_XML_TYPE type, M2MB_LWM2M_XML_OPERATIONS operations,
                           const char* range, const char* units, const char* description);
// Leaves it all zero.
int m2mb_lwm2m_xml_obj_free(m2mb_lwm2m_xml_handle* handle, M2MB_LWM2M_XML_OBJECT_T* object);

// ---- Files

// `object` must be all zero (else -1), and is so again after a failure. Its resources stand in the
// file's order.
int m2mb_lwm2m_xml_load_file(m2mb_lwm2m_xml_handle* handle, M2MB_LWM2M_XML_OBJECT_T* object,
                             const char* path, std::uint32_t highest_version);
// A path whose text behind its first "." is "xml" names the file. Any other is the folder for
// "ID.xml". Folders that a "/" follows are made. The file is replaced in one step.
int m2mb_lwm2m_xml_add(m2mb_lwm2m_xml_handle* handle, const M2MB_LWM2M_XML_OBJECT_T* object,
                       const char* path);
// Removing or modifying a resource that is not there is success; removing the only one fails. A
// text of `resource` may be null.
int m2mb_lwm2m_xml_update(m2mb_lwm2m_xml_handle* handle, int change,
                          const lwm2m_xml_resource_def* resource, const char* path,
                          std::uint32_t highest_version);
