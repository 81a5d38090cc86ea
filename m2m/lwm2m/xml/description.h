// Inside `xml`: what reading, writing and changing a description share.
#pragma once

#include <memory>

#include "m2m/lwm2m/xml/dom.h"
#include "m2m/lwm2m/xml/xml.h"

namespace xml {

using Object = M2MB_LWM2M_XML_OBJECT_T;
using Resource = lwm2m_xml_resource_def;

inline constexpr std::uint32_t kMode = 0660;  // of files and folders

// An element's text for each value of a field.
inline constexpr const char* kTypeTexts[] = {"String",  "Integer", "Float",  "Boolean",
                                             "Opaque",  "Time",    "Objlnk", "Unsigned Integer",
                                             "Corelnk", ""};
inline constexpr const char* kOperationsTexts[] = {"R", "W", "RW", "E", ""};
inline constexpr const char* kSingleInstanceTexts[] = {"Multiple", "Single"};
inline constexpr const char* kMandatoryTexts[] = {"Optional", "Mandatory"};

struct FreeResource {
    void operator()(Resource* resource) const;  // with its texts
};
using ResourcePtr = std::unique_ptr<Resource, FreeResource>;

// Before the resource at `index`; -1 appends. False: no memory.
bool insert_resource(Object& object, ResourcePtr resource, int index);
bool free_object(Object& object);

template <typename Step>
void for_each_resource(const Object& object, Step step) {
    const M2MB_LIST_NODE_T* node = object.resources != nullptr ? object.resources->first : nullptr;
    for (; node != nullptr; node = node->next) step(*static_cast<const Resource*>(node->item));
}

// Fills a description that is all zero. After a failure it holds what was read so far.
bool read_object(const xml_doc& doc, M2MB_LWM2M_XML_VERSION_T highest, Object& object);
bool write_object(const Object& object, const char* file);

}  // namespace xml
