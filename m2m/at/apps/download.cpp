// #M2MWRITE: a file as raw bytes. The port and the timers only post jobs to the group's task.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/storage/efs/efs.h"
#include "core/storage/efs/protected_paths.h"
#include "m2m/at/apps/apps.h"
#include "m2m/at/apps/commands.h"
#include "m2m/at/apps/timer.h"
#include "m2m/at/param/param.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

TRACE_SOURCE("atp_write", TC_ATI);

namespace at_apps {
namespace {

constexpr std::uint32_t kLongestPlainName = 64;  // of an image
constexpr std::string_view kPrompt = "\r\n>>>";
// Has its own name only when it is whole. The old file stays until then. Where the new one needs
// its room, it is emptied: an application whose file is gone would leave the list.
constexpr char kPartFile[] = "/m2mwrite.part";

struct Image {
    char name[kAppNameSize];
    bool run;
};

struct atp_write_state {
    char path[128];
    std::uint32_t size;
    int file = -1;
    bool receiving;
    std::uint32_t received;
    std::uint8_t buffer[kPieceSize];
    bool error;  // the rest is read all the same: the parser would take it for commands
    easy_at_command command;
    std::optional<Image> image;
    m2mapps_port port;
};

void on_received();
void on_stall();

struct {
    atp_write_state* download = nullptr;  // owned; null between two
    atptask_job receive{on_received};
    StallTimer stall{"m2m_write_tmr", on_stall};
} g;

// ---- The destination

std::optional<flash::Path> image_path(const Command& command, std::string_view name) {
    if (!name.ends_with(".bin")) return {};
    const bool is_plain = name.find('/') == name.npos;
    if (is_plain && name.size() > kLongestPlainName) return {};
    if (!is_plain && name.find(kAppFolder) == name.npos) return {};
    const auto path = is_plain ? flash::Path(kAppFolder) / name : resolve(command, name);
    // The list could not name any other.
    if (!path || !is_among_applications(*path) || !ini_app_is_name(path->name().c_str())) return {};
    return path;
}

bool read_parameters(const Command& command, atp_write_state& download) {
    const std::size_t count = command.count();
    if (count != 2 && count != 3) return false;
    const char* name = delete_quote_from_file(command.text(0));
    const auto size = command.number(1);
    if (!size || at_param_is_digits_or_signs(name)) return false;
    const auto path = count == 3 ? image_path(command, name) : resolve(command, name);
    if (!path || holds_secrets(*path) || fs_change_check(path->c_str()) != 0) return false;
    if (!is_directory(path->parent()) || is_directory(*path)) return false;
    std::snprintf(download.path, sizeof download.path, "%s", path->c_str());
    download.size = *size;
    if (count == 2) return true;
    const auto run = command.number(2, 1);
    if (!run) return false;
    download.image = Image{"", *run == 1};
    std::strcpy(download.image->name, path->name().c_str());
    return true;
}

bool keep_file(const atp_write_state& download) {
    if (m2mb_fs_rename(kPartFile, download.path) == 0) return true;
    // An old large file is a directory, which none replaces.
    return *efs_errno_ptr() == fs_error::kIsDirectory && m2mb_fs_unlink(download.path) == 0 &&
           m2mb_fs_rename(kPartFile, download.path) == 0;
}

int open_part() {
    return m2mb_fs_open(kPartFile, M2MB_O_WRONLY | M2MB_O_CREAT | M2MB_O_TRUNC, 0777);
}

// Whoever is reading the old file still gets all of it, or of a large one an error.
bool empty_old_file(const atp_write_state& download) {
    return m2mb_fs_close(open_part()) == 0 && keep_file(download);
}

bool make_room(atp_write_state& download) {
    constexpr std::uint32_t kReserveBlocks = 4;  // for the names and the list of applications
    drop_received_part();
    M2MB_FS_STATVFS_T space;
    M2MB_FS_STAT_T old{};
    if (m2mb_fs_stat(download.path, &old) != 0) old.size = 0;
    if (m2mb_fs_statvfs("/", &space) != 0) return false;
    const auto blocks_of = [&](std::uint64_t size) {
        return (size + space.block_size - 1) / space.block_size;
    };
    const std::uint64_t blocks = blocks_of(download.size);
    // What never fits must not take the room of all others while it comes.
    download.error = blocks > space.free_blocks + blocks_of(old.size);
    return download.error || blocks + kReserveBlocks <= space.free_blocks || old.size == 0 ||
           empty_old_file(download);
}

bool enter_image(const Image& image) {
    if (ini_app_add(image.name, image.run) == 1) return true;
    TRACE(ERROR, "%s was not entered into the list of applications", image.name);
    return false;
}

// ---- The transfer

void open_file(atp_write_state& download) {
    download.receiving = true;
    if (download.error) return;
    download.file = open_part();
    download.error = download.file < 0;
}

void close_file(atp_write_state& download) {
    if (download.file >= 0) download.error |= m2mb_fs_close(std::exchange(download.file, -1)) != 0;
}

bool take_piece(atp_write_state& download) {  // false: nothing waits, or nothing is missing
    const std::uint32_t wanted = std::min(kPieceSize, download.size - download.received);
    const int count = HW_ASC_Rx(download.port.lower_port, download.buffer, wanted);
    if (count <= 0) return false;
    if (!download.receiving) open_file(download);
    download.received += count;
    g.stall.note({download.buffer, static_cast<std::size_t>(count)});
    if (!download.error && m2mb_fs_write(download.file, download.buffer, count) != count) {
        TRACE(ERROR, "%s was not written: error %u", download.path,
              unsigned(m2mb_fs_get_errno_value()));
        download.error = true;
        close_file(download);
    }
    return true;
}

void end_download() {
    const m2mb::Ptr<atp_write_state> download(std::exchange(g.download, nullptr));
    g.stall.stop();
    close_file(*download);
    const bool is_complete =
        !download->error && download->received == download->size && !g.stall.ends_in_command();
    const bool is_done =
        is_complete && keep_file(*download) && (!download->image || enter_image(*download->image));
    if (!is_done) drop_received_part();
    at_task::end(download->command, reactivate_VSD_switch(download->port) && is_done);
}

void on_received() {
    if (g.download == nullptr) return;
    int pieces = 0;
    while (pieces < kMostPieces && take_piece(*g.download)) ++pieces;
    const bool is_over = pieces < kMostPieces && m2mapps_has_new_host(g.download->port);
    if (is_over || g.download->received == g.download->size) end_download();
}

// While the task was busy with another command, bytes may have come or have been taken.
void on_stall() {
    on_received();
    if (g.download != nullptr && !g.stall.runs()) end_download();
}

}  // namespace

Answer start_download(const Command& command) {
    if (g.download != nullptr) return false;  // at another port
    auto download = m2mb::make<atp_write_state>();
    if (download == nullptr || !read_parameters(command, *download)) return false;
    download->command = command;
    if (!g.stall.make()) return false;

    // The port comes first, so that a command which cannot have it costs no file.
    const auto post = [] { atptask_post(m2mapps_group(), &g.receive); };
    if (!deactivate_VSD_switch(command.instance, post, &download->port)) return false;
    if (!make_room(*download) || HW_ASC_Tx(download->port.lower_port, kPrompt.data(),
                                           kPrompt.size()) != std::ssize(kPrompt)) {
        reactivate_VSD_switch(download->port);
        return false;
    }
    g.download = download.release();
    g.stall.begin();
    if (g.download->size == 0) {
        open_file(*g.download);
        end_download();
    }
    return at_task::kAnswered;
}

void drop_received_part() { m2mb_fs_unlink(kPartFile); }

}  // namespace at_apps
