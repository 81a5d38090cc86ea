// The update of a file tree: first the checks, then its phases. After a power cut all phases run
// again, and what they find done counts as done.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/installer.h"
#include "m2m/fota/installer/progress.h"
#include "m2m/fota/installer/tree_record.h"
#include "m2m/fota/installer/workers.h"

namespace installer {
namespace {

constexpr std::uint32_t kOperations[] = {
    kUpdate,   kVerifyOld,    kDryRun, kUpdateWithoutScout, kFinishBackground, kVerifyNew,
    kCheckRun, kVerifySource, kDump};

bool done_or(Result result, Result already) { return result == already || check(result); }

const char* text_of(const char* attribute, const char* none) {
    return attribute != nullptr ? attribute + 1 : none;
}

bool kv_fs_make_parents(Path path) {
    for (char* slash = path.text + 1; (slash = std::strchr(slash, '/')) != nullptr;
         *slash++ = '/') {
        const bool ends_a_name = slash[-1] != '/';
        *slash = '\0';
        if (ends_a_name && !done_or(KV_CreateFolder(path), kAlreadyThere)) return false;
    }
    return true;
}

// An entry with its whole paths.
struct Job : FileTask {
    Job(const kv_fs_roots& roots, Kind of_kind, const Entry& entry)
        : source(roots.old_root, entry.other_name),
          target(roots.new_root, entry.name),
          temporary(numbered(roots.temporary, entry.index)) {
        static_cast<FileTask&>(*this) = {
            of_kind,         source,           target,       temporary,
            entry.attribute, entry.position,   entry.length, entry.source_size,
            entry.size,      entry.source_sig, entry.sig};
    }
    Job(const Job&) = delete;

    static Path numbered(const char* folder, std::uint32_t number) {
        char name[12];
        std::snprintf(name, sizeof name, "%u", number);
        return {folder, name};
    }

    const Path source, target, temporary;
};

class TreeUpdate {
  public:
    TreeUpdate(const kv_fs_roots& roots, std::uint32_t operation, const kv_fs_options& options)
        : roots_(roots), operation_(operation), options_(options) {}

    void run();

  private:
    bool is_listing() const { return operation_ == kDump; }
    bool updates() const { return operation_ == kUpdate || operation_ == kUpdateWithoutScout; }
    bool changes() const { return updates() || operation_ == kFinishBackground; }
    bool is_background() const { return updates() && options_.mode == options_.kBackground; }
    bool is_separate() const { return std::strcmp(roots_.old_root, roots_.new_root) != 0; }
    bool mirrors() const {
        return operation_ == kFinishBackground && is_separate() &&
               options_.mode != options_.kNoMirror;
    }
    bool write_record() const { return kv_backup_record_write(roots_.temporary, tree_, record_); }

    bool load();
    bool check_sources();
    bool check_targets();
    bool take_over();
    bool kv_tree_check();

    template <typename Act>
    bool phase(const char* name, Tree::List list, const Act& act);
    bool is_made_by_a_file(const char* name) const;
    bool delete_all(const char* name, Tree::List list, const char* line,
                    Result (*remove)(const char*));
    bool make_folder(const Entry& entry) const;
    bool make_link(const char* root, const Entry& entry) const;
    WorkerMode mode_for(const Job& job, const Entry& entry) const;
    bool kv_file_entry_process(const Job& job, Entry& entry);
    bool copy(Entry& entry);
    bool take_new_name(Job& job) const;
    bool update(Entry& entry);
    bool install(Entry& entry);
    bool stop_background(std::uint32_t at);
    bool choose_workers();
    bool run_phases();
    void clean_up();

    const kv_fs_roots roots_;
    const std::uint32_t operation_;
    const kv_fs_options options_;

    Tree tree_{};
    TreeRecord record_;
    Bytes buffer_;
    std::uint32_t offered_workers_ = 0;
    std::optional<Workers> workers_;
    bool is_resuming_ = false, skips_deletions_ = false, is_installed_ = false;
};

bool TreeUpdate::load() {
    if (roots_.temporary == nullptr)
        return fail(kBadParameter, "Kivra: Error: Temp path is NULL\n");
    if (roots_.old_root == nullptr || roots_.new_root == nullptr ||
        Job::numbered(roots_.temporary, UINT32_MAX)[0] == '\0') {
        return fail(kBadParameter);
    }
    if (std::ranges::find(kOperations, operation_) == std::end(kOperations))
        return fail(kBadOperation, "Kivra: Invalid operation number %d\n", operation_);
    if (!read_tree_info(&tree_.info)) return false;
    vcmG.run_flags = tree_.info.flags | kVerifyUnchanged;
    vcmG.delta_flags = tree_.info.runtype_flags;
    vcmG.sector_size = tree_.info.sector_size;
    if (!is_listing() && !is_background() && options_.entry == nullptr &&
        !kv_fs_max_workers(&offered_workers_, operation_)) {
        return false;
    }
    if (!kv_fs_tables_load(&tree_,
                           std::max(std::strlen(roots_.old_root), std::strlen(roots_.new_root))) ||
        !allocate(&buffer_, kRamUnit)) {
        return false;
    }
    kv_fs_delta_dump(tree_.info);
    if (options_.entry != nullptr && kv_fs_find_entry(&tree_, options_.entry) != kOk) {
        return fail(kCorruptImage);
    }
    kv_progress_reset();
    for (const Entry& entry : tree_.all) {
        progress.now.bytes_total += entry.size;
        progress.now.sectors_total += entry.source_size / std::max(vcmG.sector_size, 1u);
    }
    return true;
}

// ---- Before anything changes

bool TreeUpdate::check_sources() {
    trace_if(kTraceFiles, "Kivra: checking for source files signatures\n");
    const std::span<Entry> updated = tree_.lists[Tree::kUpdated];
    for (auto entry = updated.rbegin(); entry != updated.rend(); ++entry) {
        if (!entry->has_data || is_source_there(Job(roots_, FileTask::kUpdateFile, *entry)))
            continue;
        trace("Kivra: Failed on signature for file %s %s\n", entry->other_name,
              entry->is_optional ? "(optional)" : "");
        skips_deletions_ = is_resuming_;  // they came before this file
        if (!entry->is_optional || !ok()) return false;
        entry->has_data = is_resuming_;
    }
    if (is_resuming_) return true;
    trace_if(kTraceFiles, "Kivra: checking for optionals in installed files\n");
    for (Entry& entry : tree_.lists[Tree::kInserted]) {
        if (entry.is_optional &&
            File().open(Path(roots_.new_root, entry.name), Access::kRead) == kOk) {
            entry.has_data = false;
        }
    }
    return true;
}

bool TreeUpdate::check_targets() {
    const auto are_there = [&](Tree::List list, const char* what, FileTask::Kind kind) {
        trace_if(kTraceFiles, kind == FileTask::kUpdateFile
                                  ? "Kivra: checking for target files signatures\n"
                                  : "Kivra: checking for installed files signatures\n");
        return std::ranges::all_of(tree_.lists[list], [&](const Entry& entry) {
            const Job job(roots_, kind, entry);
            if (!entry.has_data || entry.is_optional ||
                (kind == job.kUpdateFile
                     ? is_target_there(job)
                     : kv_file_verify(job.target, buffer_, job.size, job.sig))) {
                return true;
            }
            trace("Kivra: Error in %s, file signature mismatch in file %s\n", what, entry.name);
            return false;
        });
    };
    return are_there(Tree::kUpdated, "target", FileTask::kUpdateFile) &&
           are_there(Tree::kInserted, "installed files", FileTask::kInsertFile);
}

bool TreeUpdate::take_over() {
    if (record_.bgu_state == record_.kTakenOver) return true;
    if (record_.bgu_state != record_.kStopped) {
        return fail(kBadOperation, "Kivra: Error: Unexpected BGU state - 0x%x\n",
                    record_.bgu_state);
    }
    record_.bgu_state = record_.kTakenOver;
    return write_record();
}

bool TreeUpdate::kv_tree_check() {
    const bool has_record = read_tree_record(roots_.temporary, tree_, &record_);
    is_resuming_ = has_record && record_.verify_source == 0;
    record_.verify_source = operation_ == kVerifySource;
    if (!ok()) return false;
    if (operation_ == kFinishBackground) return take_over();
    if (operation_ == kUpdateWithoutScout && has_record) return write_record();
    if (operation_ == kVerifyNew) return check_targets() || fail(kNotNewImage);

    if (check_sources()) {
        const bool begins = !is_resuming_ && (updates() || operation_ == kVerifySource);
        return ok() && (!begins || write_record());
    }
    const bool only_verifies = operation_ == kVerifyOld || operation_ == kVerifySource;
    if (is_resuming_ && !only_verifies) return ok();
    is_installed_ = !only_verifies && ok() && check_targets();
    return is_installed_ || fail(kNotOldImage, "Kivra: Error in verifying source of partition\n");
}

// ---- The phases

template <typename Act>
bool TreeUpdate::phase(const char* name, Tree::List list, const Act& act) {
    trace_if(kTraceFiles, "Kivra: %s\n", name);
    return std::ranges::all_of(tree_.lists[list],
                               [&](Entry& entry) { return !entry.has_data || act(entry); }) &&
           workers_->kv_fs_wait_workers();
}

// A file that is to be deleted and made may be the new one already, and the old one is overwritten
// anyway.
bool TreeUpdate::is_made_by_a_file(const char* name) const {
    return std::ranges::any_of(
        tree_.all.first(tree_.info.num_diff + tree_.info.num_copy),
        [&](const Entry& entry) { return std::strcmp(entry.name, name) == 0; });
}

bool TreeUpdate::delete_all(const char* name, Tree::List list, const char* line,
                            Result (*remove)(const char*)) {
    return phase(name, list, [&](const Entry& entry) {
        if (is_listing()) trace(line, entry.name);
        if (!changes() || is_separate()) return true;
        if (list != Tree::kDeletedFolders && skips_deletions_) return true;
        if (list == Tree::kDeletedFiles && is_made_by_a_file(entry.name)) return true;
        return done_or(remove(Path(roots_.old_root, entry.name)), kNoSuchFile);
    });
}

bool TreeUpdate::make_folder(const Entry& entry) const {
    if (is_listing())
        trace("mkdir: %s attr %s\n", entry.name, text_of(entry.attribute, "Unchanged"));
    const auto below = [&](const char* root) {
        const Path path(root, entry.name);
        return (!is_separate() || kv_fs_make_parents(path)) &&
               done_or(KV_CreateFolder(path), kAlreadyThere) &&
               set_attributes(path, entry.attribute);
    };
    return !changes() || (below(roots_.new_root) && (!mirrors() || below(roots_.old_root)));
}

bool TreeUpdate::make_link(const char* root, const Entry& entry) const {
    const Path path(root, entry.name);
    return (!is_separate() || kv_fs_make_parents(path)) &&
           done_or(KV_Link(path, entry.other_name), kAlreadyThere) &&
           set_attributes(path, entry.attribute);
}

WorkerMode TreeUpdate::mode_for(const Job& job, const Entry& entry) const {
    if (operation_ == kCheckRun) return WorkerMode::kCheck;
    if (!is_resuming_) return WorkerMode::kPlain;
    const TreeInfo& info = tree_.info;
    const bool is_critical =
        job.kind == job.kUpdateFile
            ? entry.index < info.num_critical_update
            : entry.index - info.num_diff - info.num_copy < info.num_critical_insert;
    return is_critical ? WorkerMode::kRecoverCritical : WorkerMode::kRecover;
}

bool TreeUpdate::kv_file_entry_process(const Job& job, Entry& entry) {
    static constexpr const char* kKinds[] = {"UPDATE", "INSERT", "COPY"};
    static constexpr const char* kStates[] = {"NONE", "PROGRESS", "DONE_SUCCESS", "DONE_FAILURE"};
    const char* const callers[] = {options_.entry != nullptr ? "USER" : "INIT", "", "INIT-RECOVERY",
                                   "INIT-RECOVERY-CRITICAL", "POSTUPDATE"};
    const WorkerMode mode = mode_for(job, entry);
    const bool recovers = is_resuming_ && mode != WorkerMode::kCheck;
    trace_if(kTraceWorkers, "Kivra: Retrieve caller=%-10s type=%-6s state=%-12s %s %s\n",
             callers[static_cast<unsigned>(mode)], kKinds[job.kind], kStates[entry.state],
             entry.name, recovers ? "(RECOVERY)" : "");

    progress.now.bytes_at_work = std::min<std::uint64_t>(job.size, UINT32_MAX);
    bool is_made;
    if (recovers && kv_file_verify(job.target, buffer_, job.size, job.sig)) {
        kv_temp_files_remove(job);
        is_made = set_attributes(job.target, job.attribute);
    } else if (job.kind == job.kCopyFile && is_separate() && mode != WorkerMode::kCheck) {
        is_made =
            check(KV_CopyFile(job.source, job.target)) && set_attributes(job.target, job.attribute);
    } else if (workers_->count() != 0 && job.source_size <= UINT32_MAX &&
               (job.attribute == nullptr || job.attribute[0] != '\0')) {  // else it cannot be told
        return workers_->start(job, mode, entry);
    } else {
        is_made = carry_out(job, mode, buffer_, is_background());
    }
    if (!is_made) return false;
    entry.state = Entry::kDoneSuccess;
    progress.now.bytes_done += job.size;
    progress.now.half_steps = 0;
    return kv_progress_update();
}

bool TreeUpdate::copy(Entry& entry) {
    const Job job(roots_, FileTask::kCopyFile, entry);
    if (is_listing()) {
        trace("copy %s -> %s, attr %s\n", entry.other_name, entry.name,
              text_of(entry.attribute, "unchanged"));
        return true;
    }
    const bool lacks_folders = is_separate() || is_background() || workers_->count() != 0;
    return (!changes() || !lacks_folders || kv_fs_make_parents(job.target)) &&
           kv_file_entry_process(job, entry);
}

// Within one tree a file gets its new name first. After a cut the old name may be another file's.
bool TreeUpdate::take_new_name(Job& job) const {
    if (is_separate()) return kv_fs_make_parents(job.target);
    if (std::strcmp(job.source, job.target) == 0) return true;
    const bool must_move = job.source_size != 0 && (!is_resuming_ || is_source_there(job));
    job.source_path = job.target;
    return ok() && kv_fs_make_parents(job.target) &&
           (!must_move || check(KV_MoveFile(job.source, job.target)));
}

bool TreeUpdate::update(Entry& entry) {
    Job job(roots_, FileTask::kUpdateFile, entry);
    std::uint64_t bytes;
    if (is_listing()) {
        if (!read_ram_need(job, &bytes)) return false;
        trace("update %s -> %s, attr %s size %llu lzmaRAMsize %llu delta_pos %x sig %x:%x\n",
              entry.other_name, entry.name, text_of(entry.attribute, "unchanged"),
              std::uint64_t{entry.length}, bytes, std::uint32_t(entry.position), entry.source_sig,
              entry.sig);
        return true;
    }
    if (!changes()) return kv_file_entry_process(job, entry);
    if (!take_new_name(job) || !workers_->kv_fs_free_space(&bytes)) return false;
    trace_if(kTraceFiles, "Kivra: update file, free space 0x%08x %d nip %d\n", std::uint32_t(bytes),
             entry.size > bytes, is_separate());
    if (!kv_file_entry_process(job, entry)) return stop_background(entry.index);
    if (entry.index != tree_.callback_after || options_.in_update == nullptr) return true;
    trace("Calling In-Update callback\n");
    return workers_->kv_fs_wait_workers() && check(options_.in_update(vcmG.device.user));
}

bool TreeUpdate::install(Entry& entry) {
    const Job job(roots_, FileTask::kInsertFile, entry);
    std::uint64_t bytes;
    if (is_listing()) {
        if (!read_ram_need(job, &bytes)) return false;
        trace("install %s attr %s size %d lzmaRam %d\n", entry.name,
              text_of(entry.attribute, "unchanged"), entry.length, std::uint32_t(bytes));
        return true;
    }
    if (!changes()) return kv_file_entry_process(job, entry);
    if ((is_background() || is_separate()) && !kv_fs_make_parents(job.target)) return false;
    if (!workers_->kv_fs_free_space(&bytes)) return false;
    trace_if(kTraceFiles, "Kivra: install file, free space 0x%08x %d\n", std::uint32_t(bytes),
             entry.size > bytes);
    return kv_file_entry_process(job, entry) || stop_background(entry.index - tree_.info.num_copy);
}

// Ends the phases. In the background that is no failure: the record tells where, for a later call.
bool TreeUpdate::stop_background(std::uint32_t at) {
    if (!is_background()) return false;
    take_error();
    record_.bgu_state = record_.kStopped;
    record_.num_updated = at;
    write_record();
    return false;
}

bool TreeUpdate::choose_workers() {
    const bool has_skipped =
        std::ranges::any_of(tree_.all, [](const Entry& entry) { return !entry.has_data; });
    if (offered_workers_ != 0 && (is_separate() || has_skipped)) {
        trace("Kivra: Cannot run in multiprocess mode, changing to single process mode\n");
        offered_workers_ = 0;
    }
    trace_if(kTraceFiles, "Kivra: Run info: Maximum number of simultaneous processes - %d\n",
             offered_workers_);
    workers_.emplace(roots_.new_root, offered_workers_);
    const std::uint64_t need = (tree_.info.min_alloc_ram_use + 1ull) * kRamUnit;
    return offered_workers_ == 0 || need <= file_device().worker_ram() ||
           fail(kNoRam, "Kivra: Not enough RAM for biggest file update - requires %lu\n",
                static_cast<unsigned long>(need));
}

bool TreeUpdate::run_phases() {
    if (!choose_workers()) return false;
    if (changes() && (is_background() || is_separate()) &&
        !done_or(KV_CreateFolder(roots_.new_root), kAlreadyThere)) {
        return false;
    }
    progress.now.sectors_verified = progress.now.sectors_total;
    const auto link = [&](const Entry& entry) {
        if (is_listing()) {
            trace("symlink %s -> %s attr %s\n", entry.name, entry.other_name,
                  text_of(entry.attribute, "None"));
        }
        return !changes() || (make_link(roots_.new_root, entry) &&
                              (!mirrors() || make_link(roots_.old_root, entry)));
    };
    const bool is_later = is_background();  // folders and links wait for the second call
    return delete_all("Delete links", Tree::kDeletedLinks, "del link: %s\n", KV_Unlink) &&
           delete_all("Delete files", Tree::kDeletedFiles, "del file: %s\n", KV_DeleteFile) &&
           (is_later || phase("Install directories", Tree::kFolders,
                              [&](Entry& each) { return make_folder(each); })) &&
           phase("Copy files", Tree::kCopied, [&](Entry& each) { return copy(each); }) &&
           phase("Update files", Tree::kUpdated, [&](Entry& each) { return update(each); }) &&
           (is_later ||
            delete_all("Delete folders", Tree::kDeletedFolders, "rmdir %s\n", KV_DeleteFolder)) &&
           (is_later || phase("Install links", Tree::kLinks, link)) &&
           phase("Install files", Tree::kInserted, [&](Entry& each) { return install(each); }) &&
           stop_background(tree_.info.num_diff + tree_.info.num_insert);
}

void TreeUpdate::clean_up() {
    if (workers_ && workers_->count() != 0) {
        workers_->kv_fs_wait_workers();
        trace_if(kTraceFiles,
                 "Kivra: Run info - maximum number of simultaneous processes used - %d\n",
                 workers_->most_at_once());
    }
    if (is_listing()) return;
    const Result synced = KV_SyncAll(roots_.new_root);
    if (changes()) check(synced);
    const bool keeps_record = !ok() || is_background() || operation_ == kFinishBackground ||
                              operation_ == kDryRun || operation_ == kVerifySource ||
                              options_.entry != nullptr || (is_resuming_ && !updates());
    if (!keeps_record) {
        remove_tree_record(roots_.temporary);
        const Path inside(roots_.new_root, "x");
        if (std::strncmp(roots_.temporary, inside, std::strlen(inside) - 1) != 0) {
            KV_DeleteFolder(roots_.temporary);
        }
    }
    KV_SyncAll(roots_.temporary);
}

void TreeUpdate::run() {
    if (!load()) return;
    const bool is_prepared =
        is_listing() ||
        ((operation_ == kDryRun || done_or(KV_CreateFolder(roots_.temporary), kAlreadyThere)) &&
         (options_.entry != nullptr || kv_tree_check()));
    if (is_prepared && !is_installed_ && (changes() || is_listing() || operation_ == kCheckRun)) {
        run_phases();
    }
    clean_up();
}

}  // namespace
}  // namespace installer

installer::Result kv_fs_update(const installer::Device& device, const kv_fs_roots& roots,
                               std::span<std::uint8_t> ram, std::uint32_t operation,
                               const kv_fs_options& options) {
    using namespace installer;
    vcmG = {};
    vcmG.device = device;
    vcmG.operation = operation;
    mal_create(ram.data(), ram.size());
    TreeUpdate(roots, operation, options).run();
    mal_free_all();
    return vcmG.last_error;
}
