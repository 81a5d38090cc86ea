/*
 * Builds the table of partition sizes from the board's own, overlaid line by line with a text
 * file. Names are brought to one plain form before they are checked and stored, so "0:SCRUB 512"
 * changes `scrub`.
 */
#include "platform/flash/nand/layout.h"

#include <algorithm>
#include <fstream>
#include <sstream>

#include "platform/log/log.h"

namespace nand {
namespace {

constexpr std::uint32_t kMostBlocks = 4096;

// `scrub` holds all of `apps`, an update package and ten blocks.
const Layout kBoard = {
    {"t_fota_stat", 4}, {"apps", 96},      {"scrub", 256},
    {"ico", 12},        {"tz_backup", 8},  {"rpm_backup", 8},
    {"backup", 64},     {"sbl", 8},        {"mibib", 8},
    {"tz", 8},          {"mba", 8},        {"acdb", 8},
    {"rpm", 8},         {"qdsp", 64},      {"secdata", 8},
    {"devcfg", 8},      {"qdsp_tiny", 16}, {"qdsp_paging", 64},
    {"multi_image", 8}, {"tz_devcfg", 8},  {"tz_devcfg_backup", 8},
};

// Such a name is a file name inside the folder, and none of the folder's other files.
bool usable_name(std::string_view name) {
    // Without dots or slashes, a name can neither be "layout.txt" nor leave the folder.
    return !name.empty() && name.size() <= 32 && std::ranges::all_of(name, [](char letter) {
        return (letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9') ||
               letter == '_';
    });
}

}  // namespace

// "0:APPS" becomes "apps". Only ASCII letters change, whatever the locale.
std::string plain_name(std::string_view name) {
    if (name.starts_with("0:")) name.remove_prefix(2);
    std::string plain(name);
    for (char& letter : plain) {
        if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
    }
    return plain;
}

Layout read_layout(const std::string& file) {
    Layout layout = kBoard;
    // A file that cannot be opened yields no lines, and the board's layout stands.
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string name, rest;
        std::uint32_t blocks = 0;
        if (!(words >> name)) continue;
        name = plain_name(name);
        // The subtraction is unsigned: 0 wraps to the largest number and is refused, so 1 to 4096
        // pass. A third word also spoils the line. A later line for the same name wins; a new name
        // adds a partition, and none can be removed.
        if (words >> blocks && !(words >> rest) && usable_name(name) && blocks - 1 < kMostBlocks) {
            layout[name] = blocks;
        } else {
            log_line("flash layout: no partition in the line \"%.80s\"", line.c_str());
        }
    }
    return layout;
}

}  // namespace nand
