/*
 * Keeps the list of handles, builds object descriptions in memory and moves them to and from
 * files. Loading turns a file into a tree, lets `read_object` copy it into the caller's object and
 * drops the tree; an update loads a file into an object of its own, applies one change and writes
 * it back. An object owns its texts and a list of resources, and its `resource_count` is kept
 * beside that list, so both have to change together. Every object that was set or loaded needs
 * `free_object` in the end, which also makes it ready to be loaded into.
 */
#include "m2m/lwm2m/xml/xml.h"

#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/base/text.h"
#include "m2m/lwm2m/xml/description.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_lwm2m_xml", TC_LWM2M);

struct m2mb_lwm2m_xml_handle {
    void* reserved[2];
    M2MB_LWM2M_XML_CALLBACK callback;
    std::uint16_t reserved_flags;
    void* context;
    m2mb_lwm2m_xml_handle* self;
};

using m2mb::kDone;
using m2mb::kFailed;
using m2mb::kInvalid;

namespace xml {
namespace {

// `is_usable` enforces it, and the buffers for paths below are sized by it.
constexpr std::size_t kPathLimit = 256;  // characters

// Shared by all callers: init adds a handle and deinit looks it up here.
M2MB_LIST_T* g_handles;
// Gives the list the same way of freeing as `ResourcePtr`, so a resource is freed alike whichever
// of the two owns it.
M2MB_LIST_OPS_T g_resource_ops = {
    .compare = nullptr,
    .free = [](void* resource) { FreeResource()(static_cast<Resource*>(resource)); },
};

void free_text(const char* text) { m2mb_os_free(const_cast<char*>(text)); }

// False: no memory. A null text stays null.
bool copy_into(const char*& field, const char* text) {
    field = brant_lwm2m_strdup(text);
    return field != nullptr || text == nullptr;
}

// All or nothing: null if memory runs out, and then the part that was copied is freed with `copy`.
// The texts are null at first, because the caller's own pointers must never end up in something
// that frees them.
ResourcePtr copy_of(const Resource& from) {
    ResourcePtr copy(m2mb::make<Resource>().release());
    if (copy == nullptr) return nullptr;
    *copy = {from.id, nullptr, from.mandatory, from.single_instance, from.type, from.operations,
             nullptr, nullptr, nullptr};
    const bool is_whole = copy_into(copy->name, from.name) && copy_into(copy->range, from.range) &&
                          copy_into(copy->units, from.units) &&
                          copy_into(copy->description, from.description);
    return is_whole ? std::move(copy) : nullptr;
}

// Of the first resource that `is_it` takes, or -1.
template <typename Test>
int index_of(const Object& object, Test is_it) {
    int found = -1, index = 0;
    for_each_resource(object, [&](const Resource& resource) {
        // The walk does not stop at a match, so the test for -1 keeps the first.
        if (found == -1 && is_it(resource)) found = index;
        ++index;
    });
    return found;
}

int index_of_id(const Object& object, std::uint16_t id) {
    return index_of(object, [&](const Resource& one) { return one.id == id; });
}

// An ID that is already there is refused. The copy goes before the first resource with a greater
// ID: with 0, 1 and 5, a new 3 gets index 2. If none is greater, -1 appends it. A copy that failed
// is null, and `insert_resource` refuses that.
bool add_resource(Object& object, const Resource& resource) {
    if (index_of_id(object, resource.id) != -1) return false;
    return insert_resource(object, copy_of(resource), index_of(object, [&](const Resource& one) {
                               return one.id > resource.id;
                           }));
}

// Adding an ID that exists fails, but removing or modifying one that does not counts as done and
// changes nothing.
bool apply(Object& object, int change, const Resource& resource) {
    if (change == M2MB_LWM2M_XML_ADD) return add_resource(object, resource);
    const int index = index_of_id(object, resource.id);
    if (index == -1) return true;
    if (change == M2MB_LWM2M_XML_REMOVE) {
        if (object.resource_count == 1) return false;  // the file could not be loaded again
        m2mb_DeleteItemFromList(object.resources, index);
        // The list does not know of the count, so it is adjusted by hand, as in `insert_resource`.
        --object.resource_count;
    } else if (change == M2MB_LWM2M_XML_MODIFY) {
        const ResourcePtr copy = copy_of(resource);
        if (copy == nullptr) return false;
        // The new contents go into the item in the list, and the old ones into `copy`, which frees
        // them on return. The item keeps its place.
        std::swap(*copy, *static_cast<Resource*>(m2mb_GetItemFromList(object.resources, index)));
    }
    return true;
}

// Of a description that was loaded, and so has all its texts.
void dump(const Object& object) {
    TRACE(DEBUG, "Object %d \"%s\" (%s), LwM2M %d.%d, version %d.%d, mandatory %d, single %d: %s",
          object.id, object.name, object.urn, object.lwm2m_version.major,
          object.lwm2m_version.minor, object.object_version.major, object.object_version.minor,
          object.mandatory, object.single_instance, object.description);
    for_each_resource(object, [](const Resource& one) {
        TRACE(DEBUG,
              "Resource %d \"%s\", mandatory %d, single %d, type %d, operations %d, range \"%s\", "
              "units \"%s\": %s",
              one.id, one.name, one.mandatory, one.single_instance, one.type, one.operations,
              one.range, one.units, one.description);
    });
}

// Takes 1 to 256 characters with at least one "/". `in_root` is the trace for a path without a
// slash; the other refusals are silent.
bool is_usable(const char* path, const char* in_root) {
    if (path == nullptr || path[0] == '\0' || std::strlen(path) > kPathLimit) return false;
    if (std::strchr(path, '/') != nullptr) return true;
    TRACE(ERROR, "%s", in_root);
    return false;
}

bool make_folders(std::string_view path) {
    char folder[kPathLimit + 1];
    // Starts behind the first character, so the root itself is not tried. For "/a/b/c.xml" it
    // makes "/a/" and "/a/b/"; what follows the last slash is not made. Folders made before a
    // failure stay.
    for (std::size_t end = path.find('/', 1); end != path.npos; end = path.find('/', end + 1)) {
        // The copy includes the slash. It has at most 256 characters, which leaves room for the
        // terminator as long as `is_usable` passed the path.
        folder[path.copy(folder, end + 1)] = '\0';
        // 0 means that the folder is there.
        if (brant_lwm2m_utils_is_dir(folder) == 0) continue;
        if (m2mb_fs_mkdir(folder, kMode) != 0) {
            TRACE(ERROR, "Directory %s cannot be created. ", folder);
            return false;
        }
        TRACE(LOG, "Directory %s created. ", folder);
    }
    return true;
}

// Goes by the first dot in the whole path, and by exact case: "/a/3.xml" is a file, while
// "/v1.0/3.xml" and "/a/3.XML" count as folders.
bool names_a_file(const char* path) {
    const char* dot = std::strchr(path, '.');
    return dot != nullptr && std::strcmp(dot + 1, "xml") == 0;
}

}  // namespace

void FreeResource::operator()(Resource* resource) const {
    for (const char* text :
         {resource->name, resource->range, resource->units, resource->description}) {
        free_text(text);
    }
    m2mb_os_free(resource);
}

// Takes over the resource in any case: on failure it is freed on return. The list is made with the
// first resource, and -1 as index appends.
bool insert_resource(Object& object, ResourcePtr resource, int index) {
    if (object.resources == nullptr) {
        object.resources = m2mb_CreateList(M2MB_LIST_OWNER, &g_resource_ops);
    }
    if (object.resources == nullptr || resource == nullptr) return false;
    const int result = index == -1
                           ? m2mb_AddItemIntoList(object.resources, resource.get())
                           : m2mb_InsertItemIntoList(object.resources, resource.get(), index);
    if (result < 0) return false;
    // Only now does the list own it. Released earlier, it would leak when the list refuses it.
    resource.release();
    ++object.resource_count;
    return true;
}

bool free_object(Object& object) {
    for (const char* text : {object.name, object.description, object.urn}) free_text(text);
    const bool is_freed = object.resources == nullptr || m2mb_DestroyList(&object.resources) == 0;
    if (!is_freed) TRACE(ERROR, "Error freeing memory of M2MB_LWM2M_XML_OBJECT_T* obj");
    // Done even if the list could not be freed: the pointers are gone, so a second call frees
    // nothing twice, and `m2mb_lwm2m_xml_load_file` takes only an object that is empty.
    object = {};
    return is_freed;
}

}  // namespace xml

using namespace xml;

int m2mb_lwm2m_xml_init(m2mb_lwm2m_xml_handle** out, M2MB_LWM2M_XML_CALLBACK callback,
                        void* context) {
    TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__);
    if (out == nullptr || callback == nullptr) return kInvalid;
    *out = nullptr;
    auto handle = m2mb::make<m2mb_lwm2m_xml_handle>();
    if (handle == nullptr) return kFailed;
    handle->callback = callback;
    handle->context = context;
    handle->self = handle.get();
    // Until the list has taken it, the handle is still owned here and is freed on failure. The
    // caller then finds the null that was set above.
    if (m2mb_AddHandleIntoList(&g_handles, nullptr, handle.get()) != 1) return kFailed;
    *out = handle.release();
    return kDone;
}

int m2mb_lwm2m_xml_deinit(m2mb_lwm2m_xml_handle* handle) {
    TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__);
    if (handle == nullptr) return kInvalid;
    const int index = m2mb_getIndexHandleList(g_handles, handle);
    // A handle that is not in the list, such as one that was already given back, is refused.
    if (index < 0) return kFailed;
    m2mb_DeleteHandleFromList(g_handles, index);
    return kDone;
}

// Overwrites the object as a whole without freeing anything, so it may be uninitialised, but one
// that still owns texts or resources has to be freed first. The texts are copied. It starts
// without resources; `m2mb_lwm2m_xml_res_add` brings them.
int m2mb_lwm2m_xml_obj_set(m2mb_lwm2m_xml_handle* handle, Object* object, std::uint16_t id,
                           const char* name, const char* description, const char* urn,
                           M2MB_LWM2M_XML_VERSION_T lwm2m_version,
                           M2MB_LWM2M_XML_VERSION_T object_version, bool mandatory,
                           bool single_instance) {
    if (handle == nullptr) return kInvalid;
    if (object == nullptr || name == nullptr || description == nullptr || urn == nullptr) {
        return kFailed;
    }
    *object = {id,        nullptr,         nullptr, nullptr, lwm2m_version, object_version,
               mandatory, single_instance, 0,       nullptr};
    if (copy_into(object->name, name) && copy_into(object->description, description) &&
        copy_into(object->urn, urn)) {
        return kDone;
    }
    // Frees the texts that were copied and leaves an empty object.
    free_object(*object);
    return kFailed;
}

int m2mb_lwm2m_xml_res_add(m2mb_lwm2m_xml_handle* handle, Object* object, std::uint16_t id,
                           const char* name, bool mandatory, bool single_instance,
                           M2MB_LWM2M_XML_TYPE type, M2MB_LWM2M_XML_OPERATIONS operations,
                           const char* range, const char* units, const char* description) {
    if (handle == nullptr) return kInvalid;
    if (object == nullptr || name == nullptr || range == nullptr || units == nullptr ||
        description == nullptr) {
        return kFailed;
    }
    // The temporary resource only borrows the caller's texts; `add_resource` copies them. An ID
    // that the object already has gives a failure.
    return m2mb::done_if(add_resource(*object, {id, name, mandatory, single_instance, type,
                                                operations, range, units, description}));
}

int m2mb_lwm2m_xml_obj_free(m2mb_lwm2m_xml_handle* handle, Object* object) {
    if (handle == nullptr) return kInvalid;
    return m2mb::done_if(object != nullptr && free_object(*object));
}

int m2mb_lwm2m_xml_load_file(m2mb_lwm2m_xml_handle* handle, Object* object, const char* path,
                             std::uint32_t highest_version) {
    TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__);
    if (!is_usable(path, "Parsing of xml file on EFS root folder is denied. ")) return kFailed;
    // Only an empty object is taken, because `read_object` overwrites its fields without freeing
    // them.
    if (object == nullptr || *object != Object{} || handle == nullptr) return kInvalid;
    xml_doc doc;
    xml_doc_init(&doc);
    if (XMLDoc_parse_file_DOM_text_as_nodes(path, &doc, true) != 0) {
        TRACE(ERROR, "Error while loading %s", path);
        return kFailed;
    }
    TRACE(LOG, "%s successfully converted to DOM", path);
    // The lowest byte is the major version and the next one the minor: 0x0101 is 1.1, and 0x0001
    // is 1.0. The higher bytes are ignored.
    const M2MB_LWM2M_XML_VERSION_T highest = {static_cast<std::uint8_t>(highest_version),
                                              static_cast<std::uint8_t>(highest_version >> 8)};
    const bool is_read = read_object(doc, highest, *object);
    // The object has its own texts by now, so the tree can go before it.
    xml_doc_free(&doc);
    // A failed reading leaves a part behind. Freeing it gives the caller back an empty object.
    if (!is_read) free_object(*object);
    return m2mb::done_if(is_read);
}

int m2mb_lwm2m_xml_add(m2mb_lwm2m_xml_handle* handle, const Object* object, const char* path) {
    TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__);
    if (object == nullptr || !is_usable(path, "Create xml file on EFS root folder is denied. ")) {
        return kFailed;
    }
    if (handle == nullptr) return kInvalid;
    if (object->resource_count == 0) {
        TRACE(ERROR, "There must be at least one node \"Item\"");  // or no load would take it
        return kFailed;
    }
    // Fits the longest path, a slash, the longest ID of 16 bits and the extension: 256 + 10
    // characters, and the terminator that `sizeof` counts.
    char in_folder[kPathLimit + sizeof "/65535.xml"];
    std::snprintf(in_folder, sizeof in_folder, "%s/%d.xml", path, object->id);
    // A path that names no file is taken for a folder, and the file is named after the object:
    // "/a/" with ID 5 gives "/a//5.xml".
    return m2mb::done_if(make_folders(path) &&
                         write_object(*object, names_a_file(path) ? path : in_folder));
}

int m2mb_lwm2m_xml_update(m2mb_lwm2m_xml_handle* handle, int change, const Resource* resource,
                          const char* path, std::uint32_t highest_version) {
    TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__);
    if (resource == nullptr ||
        !is_usable(path, "Update of xml file on EFS root folder is denied. ")) {
        return kFailed;
    }
    Object object{};
    const int loaded = m2mb_lwm2m_xml_load_file(handle, &object, path, highest_version);
    // The load has already freed what it read, and its code goes on to the caller unchanged, such
    // as `kInvalid` for a null handle.
    if (loaded != kDone) return loaded;
    dump(object);
    // Back into the file that it came from, even where `m2mb_lwm2m_xml_add` would see a folder.
    const bool is_done = apply(object, change, *resource) && write_object(object, path);
    free_object(object);
    return m2mb::done_if(is_done);
}
