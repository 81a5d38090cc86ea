// From a file's tree to the description of its object.
#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "m2m/lwm2m/xml/description.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_lwm2m_xml", TC_LWM2M);

namespace xml {
namespace {

using Text = m2mb::Ptr<char[]>;
using Version = M2MB_LWM2M_XML_VERSION_T;

// Stands for an empty version text, and is the fallback for a "LWM2MVersion" that cannot be
// parsed.
constexpr Version kFirstVersion = {1, 0};
// The upper bound for "LWM2MVersion", however much the caller allows.
constexpr Version kLatestVersion = {1, 1};

// Traces the reason and answers false, so a check can end in `found || refuse(...)`. Where the
// answer is dropped, as for a version that cannot be parsed, it is only a trace and reading goes
// on.
bool refuse(const char* why) {
    TRACE(ERROR, "%s", why);
    return false;
}

int count_of(const xml_node& parent, const char* name) {
    int count = 0;
    xml_node_count_children(&parent, name, &count);
    return count;
}

// Null if there is no such child. The callers count first, and so use the result without a check.
const xml_node* first_child(const xml_node& parent, const char* name) {
    xml_node* child = nullptr;
    xml_node_find_child(&parent, name, 0, &child);
    return child;
}

// The value still belongs to the tree: it must not be freed, nor used once the tree is gone.
const char* attribute_of(const xml_node& node, const char* name) {
    xml_attribute* attribute = nullptr;
    xml_node_find_attribute(&node, name, &attribute);
    return attribute != nullptr ? attribute->value : nullptr;
}

// Null is a failure, here and in the next two; an element without text has an empty one.
Text text_of(const xml_node& node) {
    char* text = nullptr;
    if (xml_node_get_text(&node, &text) == m2mb::kFailed) text = copy_text("");
    if (text == nullptr) TRACE(ERROR, "Couldn't process node \"%s\"", node.tag);
    return Text(text);
}

// Null if the element is missing. More than one is traced but tolerated: the first one counts.
Text required_text(const xml_node& parent, const char* name) {
    const int count = count_of(parent, name);
    if (count == 0) {
        TRACE(ERROR, "Couldn't find node \"%s\"", name);
        return nullptr;
    }
    if (count > 1) TRACE(ERROR, "There must be exactly one node \"%s\"", name);
    return text_of(*first_child(parent, name));
}

// An absent element gives a copy of `otherwise`, so the caller owns the result in both cases. An
// element that is there but empty gives an empty text, not `otherwise`.
Text optional_text(const xml_node& parent, const char* name, const char* otherwise) {
    const int count = count_of(parent, name);
    if (count > 1) TRACE(ERROR, "There must be at most one node \"%s\"", name);
    return count != 0 ? text_of(*first_child(parent, name)) : Text(copy_text(otherwise));
}

// Hands the text over to the field, which from then on has to be freed with its object or
// resource. The old value is overwritten without being freed, so the field must not own a text
// yet.
bool read_text(const xml_node& parent, const char* name, const char*& field) {
    field = required_text(parent, name).release();
    return field != nullptr;
}

// The field gets the index of the element's text.
template <typename Field>
bool read_choice(const xml_node& parent, const char* name, std::span<const char* const> texts,
                 Field& field, const char* complaint) {
    const Text text = required_text(parent, name);
    if (text == nullptr) return false;
    // The comparison is exact, case and spaces included. The position becomes the value, so the
    // order of `texts` has to follow the values of `Field`; the third text gives 2. On a refusal
    // the field keeps what it had.
    const auto found = std::ranges::find(texts, std::string_view(text.get()));
    if (found == texts.end()) return refuse(complaint);
    field = static_cast<Field>(found - texts.begin());
    return true;
}

// The whole text must be a number that fits `Number`. For 16 bits "65535" is taken, while "65536",
// "12a", " 12", "-1" and an empty text give nothing.
template <typename Number>
std::optional<Number> decimal(std::string_view text) {
    Number number;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

// A number that a byte cannot hold counts as 255.
std::optional<std::uint8_t> take_version_number(const char*& text) {
    char* end = nullptr;
    const unsigned long number = std::strtoul(text, &end, 10);
    // `text` moves on to the first character after the number. If it did not move there were no
    // digits, and there is no number.
    if (end == std::exchange(text, end)) return {};
    return static_cast<std::uint8_t>(std::min<unsigned long>(number, UINT8_MAX));
}

// "1.1" gives 1, steps over one character, whichever it is, and gives 1 again. "1" and "1." have
// no second number and give nothing; what follows the second number is ignored, so "1.0.3" is 1.0.
std::optional<Version> version_of(const char* text) {
    if (text[0] == '\0') return kFirstVersion;
    const auto major = take_version_number(text);
    if (!major || *text++ == '\0') return {};
    const auto minor = take_version_number(text);
    return minor ? std::optional(Version{*major, *minor}) : std::nullopt;
}

// An absent, empty or unreadable version counts as 1.0, and even that must not exceed `highest`.
// The field is set before the check, since the trace and `read_item` use it.
bool read_lwm2m_version(const xml_node& node, Version highest, Version& field) {
    const Text text = optional_text(node, "LWM2MVersion", "1.0");
    if (text == nullptr) return false;
    const auto version = version_of(text.get());
    if (!version) refuse("Couldn't parse correctly node \"LWM2MVersion\" text");
    field = version.value_or(kFirstVersion);
    // Both limits have to hold. If the caller allows 1.0, a file with 1.1 is refused on the
    // caller's account; if the caller allows 1.2, a file with 1.2 is refused on the parser's.
    if (field <= highest && field <= kLatestVersion) return true;
    TRACE(ERROR,
          field > highest ? "LwM2M version %d.%d is not supported by the caller"
                          : "LwM2M version %d.%d is not supported by the parser",
          field.major, field.minor);
    return false;
}

// Unlike the LwM2M version this one has no limit, and a text that cannot be parsed does not stop
// the reading. Absent or unreadable gives 0.0, but an element that is there and empty gives 1.0,
// by way of `version_of`.
bool read_object_version(const xml_node& node, Version& field) {
    const Text text = optional_text(node, "ObjectVersion", "0.0");
    if (text == nullptr) return false;
    const auto version = version_of(text.get());
    if (!version) refuse("Couldn't parse correctly node \"ObjectVersion\" text");
    field = version.value_or(Version{0, 0});
    return true;
}

// The field becomes 0 when the text is no number of 16 bits, but the answer is false then, so that
// 0 is not taken for an ID.
bool read_object_id(const xml_node& node, std::uint16_t& field) {
    const Text text = required_text(node, "ObjectID");
    if (text == nullptr) return false;
    const auto id = decimal<std::uint16_t>(text.get());
    field = id.value_or(0);
    return id || refuse("Value of \"ObjectID\" node is not correct");
}

bool read_item_id(const xml_node& item, std::uint16_t& field) {
    const char* text = attribute_of(item, "ID");
    if (text == nullptr) return refuse("Node \"Item\" does not contain the \"ID\" attribute");
    const auto id = decimal<std::uint32_t>(text);
    field = static_cast<std::uint16_t>(id.value_or(0));
    return id || refuse("Value of \"ID\" attribute is not correct");
}

// Unsigned Integer and Corelnk need a version above 1.0; the other types pass with any version.
// The resource must have its type already, and its ID for the trace.
bool is_type_known_to(Version version, const Resource& resource) {
    const bool is_unsigned = resource.type == M2MB_LWM2M_XML_UNSIGNED;
    if (version > kFirstVersion || (!is_unsigned && resource.type != M2MB_LWM2M_XML_CORELNK)) {
        return true;
    }
    TRACE(ERROR,
          is_unsigned ? "Item ID %d: Unsigned Integer is supported from LWM2M ver. 1.1, but this "
                        "object has Lwm2m version 1.0, or has no version"
                      : "Item ID %d: Corelnk is supported from LWM2M ver. 1.1, but this object has "
                        "Lwm2m version 1.0, or has no version",
          resource.id);
    return false;
}

// Stops at the first element that fails. The ID comes first because later traces name it, and the
// type has to be read before it is held against the version. Texts read up to then stay with the
// resource, which frees them.
bool read_item(const xml_node& item, Version version, Resource& resource) {
    return read_item_id(item, resource.id) && read_text(item, "Name", resource.name) &&
           read_choice(item, "Operations", kOperationsTexts, resource.operations,
                       "Couldn't recognize node \"Operations\" text") &&
           read_choice(
               item, "MultipleInstances", kSingleInstanceTexts, resource.single_instance,
               "Node \"MultipleInstances\" for this resource has an invalid value (expected "
               "Single or Mutiple)") &&
           read_choice(item, "Mandatory", kMandatoryTexts, resource.mandatory,
                       "Node \"Mandatory\" for resource instance has an invalid value (expected "
                       "Mandatory or Optional)") &&
           read_choice(item, "Type", kTypeTexts, resource.type,
                       "Couldn't recognize node \"Type\" text") &&
           is_type_known_to(version, resource) &&
           read_text(item, "RangeEnumeration", resource.range) &&
           read_text(item, "Units", resource.units) &&
           read_text(item, "Description", resource.description);
}

bool add_item(const xml_node& item, Object& object) {
    ResourcePtr resource(m2mb::make<Resource>().release());
    if (resource == nullptr) return refuse("Error allocating resource item");
    if (!read_item(item, object.lwm2m_version, *resource)) {
        // The count of resources added so far is also the position of this item, from 0, because
        // `read_resources` starts only with an object that has none.
        TRACE(ERROR, "Couldn't process occurrence %d of node \"Item\"", object.resource_count);
        return false;
    }
    // -1 appends, so the resources keep the order of the file.
    return insert_resource(object, std::move(resource), -1) ||
           refuse("Error inserting currentResource into list");
}

bool read_resources(const xml_node& node, Object& object) {
    const int lists = count_of(node, "Resources");
    if (lists == 0) return refuse("Couldn't find node \"Resources\"");
    if (lists > 1) return refuse("There must be exactly one node \"Resources\" for this object");
    if (object.resource_count != 0) return refuse("The object already contains resources");

    xml_node** found = nullptr;
    int count = 0;
    if (xml_node_children_named(first_child(node, "Resources"), "Item", &found, &count) !=
        m2mb::kDone) {
        return refuse("Couldn't process node \"Resources\"");
    }
    // Frees the array of pointers on every way out from here, but not the nodes, which belong to
    // the tree.
    const m2mb::Ptr<xml_node*[]> items(found);
    if (count == 0) return refuse("There must be at least one node \"Item\"");
    // Ends at the first item that fails. Those added before it stay in the object until the caller
    // frees it.
    return std::all_of(found, found + count,
                       [&](const xml_node* item) { return add_item(*item, object); });
}

bool has_one_object(const xml_node* root) {
    // A root that closes itself, as in "<LWM2M/>", is not `TAG_OPEN` and so is refused here, like
    // a tree without a root.
    if (root == nullptr || root->kind != TAG_OPEN) {
        return refuse("Root node does not contain children");
    }
    if (std::strcmp(root->tag, "LWM2M") != 0) return refuse("Root node must be \"LWM2M\"");
    const int count = count_of(*root, "Object");
    if (count == 0) TRACE(ERROR, "Couldn't find %d occurrence(s) of node \"Object\"", 1);
    if (count > 1) refuse("More than one object for each xml file is not supported");
    return count == 1;
}

bool is_definition(const xml_node& node) {
    const char* type = attribute_of(node, "ObjectType");
    if (type == nullptr) {
        return refuse("Node \"Object\" does not contain the \"ObjectType\" attribute");
    }
    return std::strcmp(type, "MODefinition") == 0 ||
           refuse(
               "Attribute \"ObjectType\" of Node \"Object\"  is not recognized (Expected "
               "\"MODefinition\")");
}

}  // namespace

// Fills the object element by element and stops at the first failure. What was filled by then
// stays, so after false the caller has to free the object. The LwM2M version must be read before
// the resources, since the types that they may have depend on it. "Description2" has to be there,
// but its text is dropped at once; an empty one will do.
bool read_object(const xml_doc& doc, Version highest, Object& object) {
    const xml_node* root = doc.root_index >= 0 ? doc.nodes[doc.root_index] : nullptr;
    if (!has_one_object(root)) return false;
    const xml_node& node = *first_child(*root, "Object");
    return is_definition(node) && read_text(node, "Name", object.name) &&
           read_text(node, "Description1", object.description) && read_object_id(node, object.id) &&
           read_lwm2m_version(node, highest, object.lwm2m_version) &&
           read_object_version(node, object.object_version) &&
           read_text(node, "ObjectURN", object.urn) &&
           read_choice(node, "MultipleInstances", kSingleInstanceTexts, object.single_instance,
                       "Node \"MultipleInstances\" for object instance has an invalid value "
                       "(expected Single or Mutiple)") &&
           read_choice(node, "Mandatory", kMandatoryTexts, object.mandatory,
                       "Node \"Mandatory\" for object instance has an invalid value (expected "
                       "Mandatory or Optional)") &&
           read_resources(node, object) && required_text(node, "Description2") != nullptr;
}

}  // namespace xml
