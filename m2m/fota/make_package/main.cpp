// The program behind ./make_package.
#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>

#include "m2m/fota/make_package/delta_writer.h"
#include "m2m/fota/make_package/package_writer.h"

namespace {

constexpr char kUsage[] = R"(Makes an update package. Images are installed in the order given.

    make_package --raw apps=apps.bin --packed qdsp=qdsp.bin --out update.bin

  --raw PARTITION=FILE      the partition's new contents, as they are
  --packed PARTITION=FILE   the same, compressed
  --delta PARTITION=OLD:NEW only what differs, for a partition that begins with the file OLD
  --blocks OLD:NEW          behind --delta: lists of the raw deflate blocks in its two files,
                            a line for each with its offset and its size
  --source PARTITION=FILE   what the partition must begin with before the update
  --erase-profiles N        empties the profiles N to 4 of the partition "ico"
  --from TEXT, --to TEXT    the versions before and after, for the module's log
  --out FILE                the package
  --help

Partitions:)";

constexpr std::uint32_t kDeltaBuffers = 4;

struct Order {
    fota::Package package;
    std::map<std::uint16_t, std::string> sources;
    std::string out;
};

[[noreturn]] void refuse(const std::string& why) {
    std::fprintf(stderr, "make_package: %s\n", why.c_str());
    std::exit(2);
}

std::string plain(std::string_view name) {
    std::string text(name.substr(name.starts_with("0:") ? 2 : 0));
    for (char& letter : text) letter = std::tolower(static_cast<unsigned char>(letter));
    return text;
}

void print_usage() {
    std::fputs(kUsage, stdout);
    for (const auto& [id, name] : fota::kPartitionNames) {
        if (!fota::is_protected(id)) std::printf(" %s", plain(name).c_str());
    }
    std::puts("");
}

std::string read_file(const std::string& path) {
    std::FILE* const file = std::fopen(path.c_str(), "rb");
    if (file == nullptr) refuse(path + ": " + std::strerror(errno));
    std::string content;
    char piece[65536];
    while (const std::size_t size = std::fread(piece, 1, sizeof piece, file)) {
        content.append(piece, size);
    }
    if (std::ferror(file)) refuse(path + ": " + std::strerror(errno));
    std::fclose(file);
    if (content.empty()) refuse(path + " is empty");
    return content;
}

void write_file(const std::string& path, const std::string& content) {
    std::FILE* const file = std::fopen(path.c_str(), "wb");
    if (file == nullptr || std::fwrite(content.data(), 1, content.size(), file) != content.size() ||
        std::fclose(file) != 0) {
        refuse(path + ": " + std::strerror(errno));
    }
}

// "apps=apps.bin": the partition's number, and what follows the sign.
std::pair<std::uint16_t, std::string> split_pair(const std::string& value) {
    const std::size_t sign = value.find('=');
    if (sign == value.npos) refuse("\"" + value + "\" is not PARTITION=FILE");
    const std::string wanted = value.substr(0, sign);
    for (const auto& [id, name] : fota::kPartitionNames) {
        if (fota::is_protected(id) || plain(name) != plain(wanted)) continue;
        return {id, value.substr(sign + 1)};
    }
    refuse("\"" + wanted + "\" is no partition for an image; --help lists them");
}

std::pair<std::uint16_t, std::string> read_pair(const std::string& value) {
    const auto [id, path] = split_pair(value);
    return {id, read_file(path)};
}

std::pair<std::string, std::string> old_and_new(const std::string& paths) {
    const std::size_t colon = paths.find(':');
    if (colon == paths.npos) refuse("\"" + paths + "\" is not OLD:NEW");
    return {paths.substr(0, colon), paths.substr(colon + 1)};
}

std::vector<fota::DeltaOptions::Range> read_blocks(const std::string& path,
                                                   std::size_t image_size) {
    const std::string list = read_file(path);
    std::vector<fota::DeltaOptions::Range> blocks;
    long long offset, size, end = 0;
    int used;
    const char* rest = list.c_str();
    for (; std::sscanf(rest, "%lli %lli %n", &offset, &size, &used) == 2; rest += used) {
        if (offset < end || size <= 0 || size > image_size || offset > image_size - size) {
            refuse(path + ": blocks must follow each other inside their image");
        }
        blocks.push_back({std::uint32_t(offset), std::uint32_t(size)});
        end = offset + size;
    }
    if (*rest != '\0') refuse(path + ": each line needs an offset and a size");
    return blocks;
}

fota::PackageImage make_delta(const std::string& value, const std::string& lists) {
    const auto [id, paths] = split_pair(value);
    const auto [old_path, new_path] = old_and_new(paths);
    const std::string before = read_file(old_path), after = read_file(new_path);
    fota::DeltaOptions options;
    if (!lists.empty()) {
        const auto [old_list, new_list] = old_and_new(lists);
        options.old_blocks = read_blocks(old_list, before.size());
        options.new_blocks = read_blocks(new_list, after.size());
    }
    return fota::delta_image(
        id, before, after,
        fota::write_delta(before, after, fota::kBoardBlockSize, kDeltaBuffers, options));
}

void take_option(const std::string& option, const std::string& value, Order& order) {
    auto& images = order.package.images;
    if (option == "--raw" || option == "--packed") {
        const auto [id, content] = read_pair(value);
        images.push_back(option == "--raw" ? fota::raw_image(id, content)
                                           : fota::packed_image(id, content));
    } else if (option == "--blocks") {
        refuse("--blocks belongs right behind --delta");
    } else if (option == "--source") {
        order.sources.insert(read_pair(value));
    } else if (option == "--erase-profiles") {
        if (value.size() != 1 || value[0] < '0' || value[0] > '4') refuse("profiles are 0 to 4");
        images.push_back(fota::profile_eraser(value[0] - '0'));
    } else if (option == "--from") {
        order.package.source_baseline = value;
    } else if (option == "--to") {
        order.package.target_baseline = value;
    } else if (option == "--out") {
        order.out = value;
    } else {
        refuse("no option " + option + "; --help lists them");
    }
}

void set_checks(Order& order) {
    auto& images = order.package.images;
    if (!fota::set_checks(images)) {
        refuse("the OLD of a delta is not what the partition's image before it leaves");
    }
    for (const auto& [id, content] : order.sources) {
        const auto image = std::ranges::find(
            images, id, [](const fota::PackageImage& one) { return one.header.partition; });
        if (image == images.end()) refuse("--source names a partition without an image");
        image->from(content);
    }
}

}  // namespace

int main(int count, char** words) {
    Order order;
    for (int i = 1; i < count; i += 2) {
        const std::string option = words[i];
        if (option == "--help") {
            print_usage();
            return 0;
        }
        if (i + 1 == count) refuse(option + " needs a value");
        if (option != "--delta") {
            take_option(option, words[i + 1], order);
            continue;
        }
        const bool has_blocks = i + 3 < count && std::strcmp(words[i + 2], "--blocks") == 0;
        order.package.images.push_back(make_delta(words[i + 1], has_blocks ? words[i + 3] : ""));
        if (has_blocks) i += 2;
    }
    if (order.package.images.empty() || order.out.empty()) {
        refuse("an image and --out are needed; --help tells more");
    }
    set_checks(order);
    write_file(order.out, order.package.bytes());
}
