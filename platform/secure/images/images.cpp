#include "platform/secure/images/images.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <fstream>
#include <iterator>

#include "platform/flash/files.h"
#include "platform/flash/host_files.h"
#include "platform/log/log.h"
#include "platform/secure/monitor/monitor.h"
#include "platform/secure/trusted/trusted.h"

namespace secure {
namespace {

constexpr char kImageDirectory[] = "/firmware/image/";
constexpr char kListOfImages[] = "/images";

std::vector<std::string> image_names() {
    std::ifstream list(built_folder() + kListOfImages);
    return {std::istream_iterator<std::string>(list), {}};
}

bool write_image(const std::string& file_name, std::span<const std::uint8_t> image) {
    constexpr flash::Create kCreate{.missing = true, .directories = true, .permissions = 0644};
    flash::Path path;
    return flash::Path::parse((kImageDirectory + file_name).c_str(), &path) == fs_error::kNone &&
           flash::replace(path, image.data(), image.size(), kCreate) == fs_error::kNone;
}

bool write_list(const TrustedList& list) {
    const std::string store = store_folder();
    ::mkdir(store.c_str(), 0700);
    const flash::HostFile folder(::open(store.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const std::string text = list.text();
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
    return folder.ok() && flash::replace_file(folder.get(), kTrustedFile, bytes);
}

// The lines of all images go before the first one comes back, so a power cut between two loses
// none.
void forget_images_of_emptied_files() {
    flash::Status status;
    if (flash::status(flash::Path(kImageDirectory), &status) != fs_error::kNotFound) return;
    TrustedList trusted(store_folder());
    bool is_changed = false;
    for (const std::string& name : image_names()) is_changed |= trusted.remove(name);
    if (is_changed && !write_list(trusted)) log_line("secure world: old images are still listed");
}

}  // namespace

void renew_image(const std::string& file_name) {
    const char* name = file_name.c_str();
    const flash::HostFile built(
        ::open((built_folder() + '/' + name).c_str(), O_RDONLY | O_CLOEXEC));
    if (!built.ok()) return log_line("secure world: %s was not built", name);

    const std::vector<std::uint8_t> image = flash::read_all(built.get());
    const std::string digest = digest_of(image);
    TrustedList trusted(store_folder());
    if (trusted.has(digest, name)) return;

    // In this order: after a power cut between the two, the next start does both again.
    trusted.set(digest, name);
    if (!write_image(file_name, image) || !write_list(trusted)) {
        return log_line("secure world: %s%s cannot be written", kImageDirectory, name);
    }
    log_line("secure world: %s%s is installed", kImageDirectory, name);
}

void renew_images() {
    forget_images_of_emptied_files();
    for (const std::string& file_name : image_names()) renew_image(file_name);
}

std::vector<std::string> image_paths() {
    std::vector<std::string> paths = image_names();
    for (std::string& path : paths) path.insert(0, kImageDirectory);
    return paths;
}

bool is_whole(const char* image_path) {
    const flash::Path path(image_path);
    flash::FilePtr file;
    flash::Status status;
    if (flash::open(path, {}, &file) != fs_error::kNone ||
        flash::status(*file, &status) != fs_error::kNone) {
        return false;
    }
    std::vector<std::uint8_t> image(status.size);
    std::uint32_t done = 0;
    return flash::read(*file, 0, image.data(), image.size(), &done) == fs_error::kNone &&
           TrustedList(store_folder()).has(digest_of(image), path.name());
}

}  // namespace secure
