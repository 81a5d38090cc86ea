/*
 * Translates object and resource ids between the host's numbering and the servers' with a table
 * read from a text file, and writes a new such file line by line. Loading parses each line into an
 * entry that owns a list of resource pairs, and appends it to the one table that the object, URI
 * and value translations search in either direction. They look the object up under its
 * untranslated id, since that picks the resource list. Writing leaves the table alone: a new map
 * takes effect at the next load, which is refused while entries are loaded.
 */
#include "m2m/at/lwm2m_client/id_map.h"

#include <utility>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/object.h"
#include "m2m/at/lwm2m_client/lines.h"
#include "m2m/at/lwm2m_client/parameters.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("lwm2m_id_mapping", TC_LWM2M);

using namespace lwm2m_at;
using lwm2m_client::each;
using lwm2m_client::File;

namespace {

using Entry = lwm2m_id_map_entry;

constexpr std::size_t kLongestReadLine = 4096;
constexpr int kFileMode = 0644;
constexpr char kNewFile[] = "/datatx/lwm2m_id_map.new";

Entry* table;
int written_file = -1;  // kNewFile, which replaces the map with its last line

std::uint16_t source_of(const Entry& entry, lwm2m_id_direction direction) {
    return direction == kToServer ? entry.a : entry.b;
}

const Entry* find(const Entry* list, std::uint16_t id, lwm2m_id_direction direction) {
    while (list != nullptr && source_of(*list, direction) != id) list = list->next;
    return list;
}

Entry* new_entry() { return static_cast<Entry*>(heap::calloc(1, sizeof(Entry))); }

// Both numbers are parsed before either is judged, and one that fails is stored as 0, so callers
// must go by the result and not by the ids.
bool parse_pair(std::string_view text, Entry& entry) {
    const auto a = to_number(take_until(text, '-'), UINT16_MAX);
    const auto b = to_number(text, UINT16_MAX);
    entry.a = a.value_or(0);
    entry.b = b.value_or(0);
    return a && b;
}

int add_line(std::string_view line) {
    Entry* const entry = new_entry();
    if (entry == nullptr) return kNoMemory;
    const int error = lwm2m_id_map_parse_line(line, entry);
    if (error != 0 || find(table, entry->a, kToServer) != nullptr)
        return lwm2m_id_map_free(entry), error;
    Entry** end = &table;
    while (*end != nullptr) end = &(*end)->next;
    *end = entry;
    return 0;
}

int read_lines(File& file) {
    Text line;
    std::uint8_t byte[1];
    File::Read got;
    while ((got = file.read(byte)) == File::Read::kWhole) {
        if (*byte != '\n' && *byte != '\r') line.add("%c", *byte);
        if (!line.ok()) return kNoMemory;
        if (line.view().size() > kLongestReadLine) return kBadLine;
        if (*byte != '\n' || line.view().empty()) continue;
        if (const int error = add_line(line.view())) return error;
        line.clear();
    }
    // A last line without its end may have been cut in the middle of a number.
    return got == File::Read::kEnd && line.view().empty() ? 0 : kBadLine;
}

int write_line(std::string_view line) {
    if (line.empty() || line.size() > kLongestMapLine) return kBadLine;
    char bytes[kLongestMapLine + 1];
    // The copy answers the line's length, so the newline lands right behind the text. The array
    // has one byte more than the longest line to hold it.
    bytes[line.copy(bytes, kLongestMapLine)] = '\n';
    if (written_file < 0)
        written_file = efs_open(kNewFile, kEfsWrite | kEfsCreate | kEfsTruncate, kFileMode);
    const int length = line.size() + 1;
    return written_file >= 0 && efs_write(written_file, bytes, length) == length ? 0 : kNotWritten;
}

}  // namespace

void lwm2m_at::unload_id_map() { lwm2m_id_map_free(std::exchange(table, nullptr)); }

int lwm2m_id_map_load() {
    if (table != nullptr) return kNoApplication;
    File file(kIdMapFile, kEfsRead);
    if (!file.is_open()) return TRACE(WARNING, "Warn: no map file"), 0;
    const int error = read_lines(file);
    // The lines before the bad one are already in the table, and must not stay as half a map.
    if (error != 0) unload_id_map();
    return error;
}

int lwm2m_id_map_parse_line(std::string_view line, Entry* entry) {
    if (entry == nullptr || line.empty()) return kBadLine;
    entry->kind = LWM2M_URI_OBJECT;
    if (!parse_pair(take_until(line, ':'), *entry) || lwm2m_client::is_client_object(entry->a) ||
        lwm2m_client::is_client_object(entry->b)) {
        return kBadObjectPair;
    }
    for (Entry** end = &entry->resources; !line.empty(); end = &(*end)->next) {
        // The node is linked before its pair is parsed, so that freeing the caller's entry reaches
        // it even when parsing stops here.
        if ((*end = new_entry()) == nullptr) return kMapNoMemory;
        (*end)->kind = LWM2M_URI_RESOURCE;
        if (!parse_pair(take_until(line, ','), **end)) return kBadResourcePair;
    }
    return 0;
}

void lwm2m_id_map_free(Entry* list) {
    while (list != nullptr) {
        lwm2m_id_map_free(list->resources);
        // The next pointer is read before the node is freed.
        heap::free(std::exchange(list, list->next));
    }
}

int lwm2m_id_map_translate(const Entry* list, std::uint16_t* id, lwm2m_id_direction direction) {
    if (id == nullptr) return kBadParameter;
    const lwm2m_id_direction back = direction == kToServer ? kToHost : kToServer;
    if (const Entry* const entry = find(list, *id, direction)) {
        TRACE(DEBUG, "mapping type %d in_id %d to direct %d", entry->kind, *id, direction);
        *id = source_of(*entry, back);
    } else if (find(list, *id, back) != nullptr) {
        // With the pair 30000-3303, a 3303 from the host ends here: passed on unchanged, it would
        // mean the host's 30000 to a server. The list is not null, since the search has just found
        // an entry in it.
        TRACE(ERROR, "map type %d id %d to direct %d conflict", list->kind, *id, direction);
        return kConflict;
    }
    return 0;
}

int lwm2m_id_map_object(std::uint16_t* id, lwm2m_id_direction direction) {
    return lwm2m_id_map_translate(table, id, direction);
}

int lwm2m_id_map_uri(lwm2m_uri* path, lwm2m_id_direction direction) {
    if (path == nullptr || !path->has(LWM2M_URI_OBJECT)) return kBadParameter;
    const Entry* const object = find(table, path->object_id, direction);
    if (const int error = lwm2m_id_map_object(&path->object_id, direction)) return error;
    if (object == nullptr || !path->has(LWM2M_URI_RESOURCE)) return 0;
    // When this fails, the object id in the path has already been replaced.
    return lwm2m_id_map_translate(object->resources, &path->resource_id, direction);
}

int lwm2m_id_map_resources(std::uint16_t object_id, lwm2m_id_direction direction,
                           std::span<lwm2m_value> values) {
    const Entry* const object = find(table, object_id, direction);
    if (object == nullptr) return 0;
    for (lwm2m_value& value : values) {
        if (value.type == LWM2M_TYPE_OBJECT || value.type == LWM2M_TYPE_OBJECT_INSTANCE)
            return kNested;
        if (const int error = lwm2m_id_map_translate(object->resources, &value.id, direction))
            return error;
    }
    return 0;
}

int lwm2m_id_map_write(std::string_view line, bool closes) {
    int error = write_line(line);
    // A line that fails before the file is open leaves nothing to tidy up. Later, a failure gives
    // up the whole new file, and the next call begins an empty one.
    if (written_file < 0 || (error == 0 && !closes)) return error;
    efs_close(std::exchange(written_file, -1));
    if (error == 0 && efs_rename(kNewFile, kIdMapFile) != 0) error = kNotWritten;
    if (error != 0) efs_unlink(kNewFile);
    return error;
}
