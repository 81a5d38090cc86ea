// What the files say of a bootstrap before it begins, and what its end puts into them.
#include <algorithm>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/core/tree_files.h"
#include "m2m/lwm2m/core/value_file.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

// Indexed by agent id; the extra element gives `kAgentUnset` a valid place, too.
BootstrapDetails bootstrapDet[kAgentUnset + 1];

namespace {

// An instance that the bootstrap has written or deleted. The entry does not say which: if the
// instance exists in memory it was written, otherwise it was deleted.
struct Bootstrapped : ListHead {
    Path path;
};

void drop(Bootstrapped* entry) {
    ListHead_Remove(entry);
    m2mb_os_free(entry);
}

// ---- Where to bootstrap

bool copy_word(std::optional<std::string_view> value, char* out, std::size_t size) {
    const std::string_view word = trimmed(value.value_or(""));
    // `size` includes the terminator, so at most size - 1 characters fit. A longer word is refused
    // rather than cut, and `out` stays as it was.
    if (word.empty() || word.size() >= size) return false;
    copy_text(word, out, size);
    return true;
}

// Gives nothing where the text has no usable number. Account files treat that like a management
// server, while the status file is refused for it.
std::optional<std::int64_t> bootstrap_flag_in(std::string_view text) {
    return whole_number(find_value(text, security::kBootstrapServer).value_or(""));
}

std::string status_path(const Lwm2mCoreContext* context) {
    return std::string(context->working_dir) + kStatusFile;
}

std::string failed_starts_path(const Lwm2mCoreContext* context) {
    return std::string(context->working_dir) + "failed_starts";
}

// What keeps the request's text from being a URI, a comma and a flag; or null. The URI becomes a
// line of a file.
const char* fault_of(std::string_view text) {
    const auto commas = std::ranges::count(text, ',');
    if (commas == 0) return "Malformed URL: no bootstrap data info";
    if (commas > 1) return "Malformed URL: too much commas in the URL sequence";
    const std::string_view uri = text.substr(0, text.find(','));
    // The comparison uses unsigned characters, so bytes above 127 pass, while spaces, tabs and
    // line ends do not.
    const bool is_word = !uri.empty() && uri.size() < kUriSize &&
                         std::ranges::all_of(uri, [](unsigned char c) { return c > ' '; });
    // There is exactly one comma here, so these endings make the flag a single digit: "uri,1"
    // passes, "uri,10" does not.
    if (is_word && (text.ends_with(",0") || text.ends_with(",1"))) return nullptr;
    return "## Matches (1) not correct; data possibly malformed!";
}

FileContent file_of(const Path& instance, const char* directory, TreeKind tree) {
    return read_whole_file(path_in(directory, tree, file_name_of(instance)).c_str());
}

FileContent first_default_account(const char* directory) {
    FileContent content;
    ListHead* files = brant_lwm2m_utils_files_scan(path_in(directory, kDefaultTree).c_str(), true);
    if (files == nullptr) return content;
    // The underscore belongs to the prefix: "0_1" matches, "10_0" does not.
    const ScanEntry* file = find_entry<ScanEntry>(
        *files, [](const ScanEntry& one) { return std::string_view(one.path).starts_with("0_"); });
    if (file != nullptr) {
        content = read_whole_file(path_in(directory, kDefaultTree, file->path).c_str());
    }
    // The entry's path lives in this list, so the file is read before the list goes.
    brant_lwm2m_utils_files_deleteScanInfo(files);
    return content;
}

bool is_management_account(const Path& instance, const char* directory, TreeKind tree) {
    if (instance.object != kSecurityObject) return false;
    const FileContent file = file_of(instance, directory, tree);
    // An unreadable file is no account at all, whereas a readable one without a flag counts as a
    // management server's.
    return file && bootstrap_flag_in(file.text()) != 1;
}

// Another management server can take such an account's place.
bool has_default_management_account(const char* directory) {
    const auto list = read_object_list(directory, kDefaultTree);
    return list && std::ranges::any_of(*list, [&](const Path& instance) {
               return is_management_account(instance, directory, kDefaultTree);
           });
}

// Drops the lines before the one for 2_0: "0_0=a\r\n1_0=0\r\n2_0=3\r\n" becomes "2_0=3\r\n".
// Without such a line the result is empty.
std::string_view from_mode_on(std::string_view text) {
    while (!text.empty() && !text.starts_with("2_0=")) take_line(&text);
    return text;
}

// ---- The end of a bootstrap

// A bootstrap server clears everything to replace the accounts; the module's own objects stay, and
// so does the operator's diagnostics server.
bool outlives_delete(const Lwm2mCoreContext* context, const Path& path) {
    // What exists was written again after the deletion and needs no return. Among the missing
    // ones, accounts and rights stay deleted, apart from the diagnostics instance named below.
    if (Lwm2mCore_InstanceExists(context, path.object, path.instance)) return false;
    return path.object > kAccessControlObject ||
           (path.object <= kServerObject && path.instance == kDiagnosticsInstance &&
            peek_agent_id() == kAgentVzw);
}

// The bootstrap server has no reason to write its own account. Without that in the tree the agent
// could not bootstrap again after a restart.
bool save_bootstrap_accounts(Lwm2mCoreContext* context) {
    for (const Account& account : entries<Account>(context->accounts)) {
        if (account.is_bootstrap_server &&
            !save_instance(context, {kSecurityObject, account.instance})) {
            return false;
        }
    }
    return true;
}

void tell_bootstrapped() {
    session().brant_lwm2m_send_srv_info(nullptr, kBootstrappedEvent);
    if (brant_lwm2m_appconfig_get_operator_profile() != kForBrant) return;
    // Lives until the function returns, so it covers the message on the next line.
    const ForcedLines forced;
    servers().brant_lwm2m_utils_urc_srv("BOOTSTRAPPED", 0);
}

// Loads those of the wanted instances that memory lacks.
template <typename IsWanted>
void load_in_use(Lwm2mCoreContext* context, IsWanted is_wanted) {
    const char* directory = context->working_dir;
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(directory);
    const auto list = read_object_list(directory, tree);
    if (!list) return;
    for (const Path& one : *list) {
        // The order of the two tests matters. `drop_replaced_rights` passes a predicate that
        // deletes the instance from memory, and only then does the second test find it missing and
        // let the file's version load. With other predicates, what memory has wins over the file.
        if (!is_wanted(one, tree) || Lwm2mCore_InstanceExists(context, one.object, one.instance)) {
            continue;
        }
        const std::string file = path_in(directory, tree, file_name_of(one));
        Lwm2mCore_LoadObjectsFromFile(context, file.c_str(), nullptr);
    }
}

// The tree in use decides: memory gets what it lacks, and what the bootstrap has done to rights so
// far changes no file.
void bring_rights_back(Lwm2mCoreContext* context) {
    load_in_use(context,
                [](const Path& one, TreeKind) { return one.object == kAccessControlObject; });
    // Without their entries the later save neither writes nor removes files of rights, so the tree
    // keeps those it has.
    for (Bootstrapped& entry : entries<Bootstrapped>(context->bootstrapped)) {
        if (entry.path.object == kAccessControlObject) drop(&entry);
    }
}

// A record that the bootstrap server gives is the only one for its instance, whether it has deleted
// the factory's, the host's or its own older one before or not.
void drop_replaced_rights(Lwm2mCoreContext* context) {
    const auto is_given = [=](const AccessRecord& record) {
        return is_bootstrapped(context, {kAccessControlObject, record.instance});
    };
    const auto forget = [=](int id) {
        Lwm2mCore_Delete(context, kInternal, kAccessControlObject, id, -1, -1, true);
    };
    // The others are those of the files. Memory may have a failed bootstrap's under their numbers.
    load_in_use(context, [=](const Path& one, TreeKind) {
        // Deleting within the predicate is deliberate: it makes room for the file's record under
        // the same number. Records that the bootstrap server gave are left alone and not loaded
        // from files.
        const bool is_other = one.object == kAccessControlObject && !is_bootstrapped(context, one);
        if (is_other) forget(one.instance);
        return is_other;
    });
    for (const AccessRecord& old : entries<AccessRecord>(context->access_records)) {
        const auto replaces = [&](const AccessRecord& record) {
            return record.object == old.object && record.object_instance == old.object_instance &&
                   is_given(record);
        };
        // If the files have record 0 for an instance and the server gave record 5 for the same
        // one, record 0 goes. An instance for which the server gave nothing keeps its old record.
        if (is_given(old) || !find_entry<AccessRecord>(context->access_records, replaces)) continue;
        // The number is copied because `old` is gone once `forget` returns.
        const int id = old.instance;
        forget(id);
        Lwm2mCore_AddBootstrapped(context, kAccessControlObject, id);  // its file goes, too
    }
}

// The instances get their values back, but for those that are there by now. What is deleted
// afterwards stays away.
void bring_back_what_stays(Lwm2mCoreContext* context) {
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(context->working_dir);
    for (Bootstrapped& entry : entries<Bootstrapped>(context->bootstrapped)) {
        const auto [object, instance, none] = entry.path;
        // The entries skipped here stay in the list; `reload` clears them afterwards with
        // `Lwm2mCore_ResetBootstrapped`.
        if (!outlives_delete(context, entry.path)) continue;
        if (tree != kNoTree) {
            const std::string file = path_in(context->working_dir, tree, file_name_of(entry.path));
            Lwm2mCore_LoadObjectsFromFile(context, file.c_str(), nullptr);
        }
        // The file comes first, for the saved values. The init function steps in only where there
        // was no tree or loading did not make the instance.
        if (!Lwm2mCore_InstanceExists(context, object, instance)) {
            MGMTData_CallInitFunction(context->client, brant_lwm2m_get_init_fn(nullptr, object),
                                      object, instance);
        }
        // Without its entry, `Lwm2mCore_ComesBack` stops answering true for this instance.
        drop(&entry);
    }
    context->may_lack_rights = true;
}

void save_bootstrap(Lwm2mCoreContext* context) {
    tell_bootstrapped();
    // Stays off until the end of `reload`, so that putting memory in order does not write to the
    // files on the way.
    Lwm2mCore_WriteToFileEnable(context, false);
    // Rights are settled before saving, because the save takes its values from memory. Records
    // that the server only deleted do not count as given, so in that case the files' rights
    // return.
    if (!Lwm2mCore_hasObjectBootstrappedFromServer(context, kAccessControlObject)) {
        AGENT_TRACE(LOG, "##### ACL adding ##### %s", context->working_dir);
        bring_rights_back(context);
    } else {
        drop_replaced_rights(context);
    }
    // The copy has to succeed first; if it fails, the second call is skipped and nothing is saved.
    // `reload` reads this flag in the next phase to decide whether memory may be cleared.
    context->has_unsaved_accounts =
        !keep_copy(context->working_dir) || !Lwm2mCore_saveBootstrappedValuesFromMemory(context);
    if (context->has_unsaved_accounts) {
        Lwm2mCore_DropUnfinishedBootstrap(context->working_dir);
    } else {
        complete_bootstrap_tree(context->working_dir);
    }
}

bool reload(Lwm2mCoreContext* context) {
    // Where no files hold the new accounts, memory is all that has them.
    const bool is_saved = !context->has_unsaved_accounts;
    AGENT_TRACE(LOG, "Cleaning data...");
    Lwm2m_RemoveAllObservers(context);
    // Another server may have the short id now of the one that has set them.
    Lwm2mAttributes_RemoveAll(context->attributes);
    // Servers, rights and accounts are emptied so that the load below rebuilds them from the new
    // files alone. Without saved files that would lose the only copy.
    if (is_saved) {
        Lwm2mServer_ObjectDeleteHandler(context);
        Lwm2mACL_ObjectDeleteHandler(context);
        Lwm2mSecurity_DestroyList(context);
    }
    Lwm2mCore_setBootstrapRequired(context, false);
    AGENT_TRACE(LOG, "Loading info...");
    if (is_saved) Lwm2mCore_CheckDirectoryStructure(context, context->working_dir, nullptr);
    // Has to follow the load: an instance that the files have just brought back exists by now and
    // is skipped.
    bring_back_what_stays(context);
    Lwm2mCore_ResetBootstrapped(context);
    // Turned on last, so that loading does not write back what it reads.
    Lwm2mCore_WriteToFileEnable(context, true);
    return is_saved;
}

}  // namespace

bool lwm2m::is_bootstrapped(const Lwm2mCoreContext* context, const Path& path) {
    return find_entry<Bootstrapped>(context->bootstrapped, [&](const Bootstrapped& entry) {
               return entry.path == path;
           }) != nullptr;
}

int Lwm2mCore_LoadDefaultObjectList(char (&uri)[kUriSize], bool* has_bootstrap_server,
                                    const char* directory) {
    if (directory == nullptr || has_bootstrap_server == nullptr) return kFailed;
    *has_bootstrap_server = false;
    const auto list = read_object_list(directory, kDefaultTree);
    if (!list) return kFailed;
    int found = 0;
    for (const Path& instance : *list) {
        if (instance.object != kSecurityObject) continue;
        const FileContent file = file_of(instance, directory, kDefaultTree);
        if (!file || bootstrap_flag_in(file.text()) != 1) continue;
        ++found;
        AGENT_TRACE(DEBUG, "-Incrementing bootstrap servers: %d", found);
        // At this point `uri` already holds the first server's address, but `has_bootstrap_server`
        // is still false, so the address must not be used after this result.
        if (found > 1) {
            AGENT_TRACE(ERROR, "-ERROR: more than one bstrap server. Fail");
            return kSeveralBootstrapServers;
        }
        if (!copy_word(find_value(file.text(), security::kUri), uri, kUriSize)) return kFailed;
    }
    *has_bootstrap_server = found != 0;
    // Also the answer when there is no bootstrap server at all; `uri` is then unchanged and only
    // the flag tells.
    return 0;
}

int Lwm2mCore_ReadStsFile(const Lwm2mCoreContext* context, char (&uri)[kUriSize],
                          bool* is_bootstrap_server) {
    if (context == nullptr || is_bootstrap_server == nullptr) return kFailed;
    const FileContent file = read_whole_file(status_path(context).c_str());
    if (!file) return kFailed;
    const auto flag = bootstrap_flag_in(file.text());
    // Both values must be there before the flag is handed out. After a failure the caller's
    // `is_bootstrap_server` is unchanged.
    if (!flag || !copy_word(find_value(file.text(), security::kUri), uri, kUriSize)) return kFailed;
    *is_bootstrap_server = *flag != 0;
    return 0;
}

int Lwm2mCore_ReadBootstrapSecretKey(char (&key)[96], const char* directory) {
    const TreeKind tree = directory != nullptr ? Lwm2mCore_CheckWorkingDir(directory) : kNoTree;
    if (tree == kNoTree) return kFailed;
    const auto key_in = [=](TreeKind one) {
        const FileContent file = file_of({kSecurityObject, 1}, directory, one);
        return std::string(
            trimmed(file ? find_value(file.text(), security::kSecretKey).value_or("") : ""));
    };
    // A tree without a bootstrap has copied the factory's.
    std::string text = key_in(tree);
    // An equal key means that no bootstrap has supplied one. Two missing keys are both empty and
    // thus equal, and a tree in use that is the default one also ends here.
    if (text == key_in(kDefaultTree)) return kFailed;
    // The file may hold a reference instead of the key itself. The stored bytes are then given out
    // as hex; at two digits a byte, 47 bytes fit into `key` with its terminator and 48 are
    // refused.
    if (text.starts_with(kKeyInStore)) {
        const std::string stored = load_key(text);
        text = hex_of(bytes_of(stored.data(), stored.size()));
    }
    if (!copy_word(text, key, sizeof key)) return kFailed;
    AGENT_TRACE(DEBUG, "--Got Resource 5");
    return 0;
}

void Lwm2mCore_DropAccountsWithoutKeys(const char* directory) {
    const TreeKind tree = directory != nullptr ? Lwm2mCore_CheckWorkingDir(directory) : kNoTree;
    // Only these two trees are checked and removed; the default one has to remain as the way back.
    if (tree != kCurrentTree && tree != kBootstrapTree) return;
    const auto list = read_object_list(directory, tree);
    const auto is_lost = [&](const Path& instance) {
        if (instance.object != kSecurityObject) return false;
        const FileContent file = file_of(instance, directory, tree);
        std::string_view key =
            trimmed(file ? find_value(file.text(), security::kSecretKey).value_or("") : "");
        // `take` goes first because it strips the marker and leaves the name to look up. A key
        // written out in the file has no marker and cannot be lost this way.
        return take(&key, kKeyInStore) && !keys().has(std::string(key));
    };
    // One lost key is enough to give up the whole tree, not just its account.
    if (!list || std::ranges::none_of(*list, is_lost)) return;
    AGENT_TRACE(ERROR, "An account's key is lost, starting with the default accounts");
    Lwm2mCore_RemoveTrees(directory);
}

int Lwm2mCore_ParseBootstrapUrlList(Lwm2mCoreContext* context, const char* text,
                                    std::size_t length) {
    if (context == nullptr || text == nullptr) {
        AGENT_TRACE(ERROR, "Invalid input data");
        return kBadUrlRequest;
    }
    std::string_view request(text, length);
    // The text ends at the first null character, even if `length` counts more.
    request = request.substr(0, request.find('\0'));
    if (const char* fault = fault_of(request)) {
        AGENT_TRACE(ERROR, "%s", fault);
        return kBadUrlRequest;
    }
    // Nothing is removed before it is clear that there is something to go back to.
    const char* directory = context->working_dir;
    if (brant_lwm2m_utils_is_dir(path_in(directory, kDefaultTree).c_str()) != 0) {
        AGENT_TRACE(ERROR, "**** Impossible case were directory selected does not exist");
        return kNoTreeForUrl;
    }
    const FileContent account = first_default_account(directory);
    if (!account) {
        AGENT_TRACE(ERROR, "*** the file 0_X does not exist");
        return kBadUrlRequest;
    }
    // `fault_of` has made sure that the last character is 0 or 1. With 0 the address is for a
    // management server, which needs a default account of that kind to replace.
    if (request.back() == '0' && !has_default_management_account(directory)) {
        AGENT_TRACE(ERROR, "There is only a bootstrap server's account");
        return kBadUrlRequest;
    }
    const std::string uri(request.substr(0, request.find(',')));
    // The address and flag are new, the rest is the default account's. "uri,1" with an account of
    // "0_0=x\r\n1_0=0\r\n2_0=3\r\n" gives "0_0=uri\r\n1_0=1\r\n2_0=3\r\n".
    const std::string status = text_of("0_0=%s\r\n1_0=%c\r\n", uri.c_str(), request.back())
                                   .append(from_mode_on(account.text()));
    // Written before the trees are removed, so a failure here leaves the present configuration in
    // place.
    if (!replace_file(status_path(context).c_str(), status.data(), status.size())) {
        AGENT_TRACE(ERROR, "open Dst fail");
        return kBadUrlRequest;
    }
    AGENT_TRACE(LOG, "...copied %d bytes into destination file", static_cast<int>(status.size()));
    if (Lwm2mCore_RemoveTrees(directory) != kDefaultTree) return kBadUrlRequest;
    // From now on `Lwm2mCore_saveBootstrappedValuesFromMemory` and `Lwm2mCore_BringAccountsBack`
    // refuse to work, so neither brings the old accounts back before the restart.
    context->awaits_restart = true;
    return 0;
}

std::int64_t Lwm2mCore_CountFailedStart(Lwm2mCoreContext* context) {
    if (context == nullptr) return 0;
    // Zero means not counted yet. One run counts once, however often this is called.
    if (context->failed_starts != 0) return context->failed_starts;
    const std::string path = failed_starts_path(context);
    const FileContent file = read_whole_file(path.c_str());
    // A file with 2 gives 3; a missing file or one without a number gives 1.
    context->failed_starts = 1 + (file ? whole_number(file.text()).value_or(0) : 0);
    const std::string text = std::to_string(context->failed_starts);
    // The count still holds for this run. The next start goes on from the number that the file had
    // before.
    if (!replace_file(path.c_str(), text.data(), text.size())) {
        AGENT_TRACE(ERROR, "This failed start is not counted");
    }
    return context->failed_starts;
}

bool Lwm2mCore_HasFailedAtStarts(Lwm2mCoreContext* context, int limit) {
    // Only the first call can answer true, whatever the limit; `Lwm2mCore_BringAccountsBack`
    // allows one more. That first call also counts the present start as failed: with 2 in the file
    // and a limit of 3 it answers true.
    if (context == nullptr || std::exchange(context->has_judged_starts, true)) return false;
    return Lwm2mCore_CountFailedStart(context) >= limit;
}

void Lwm2mCore_ForgetFailedStarts(Lwm2mCoreContext* context) {
    // Keeps a later `Lwm2mCore_HasFailedAtStarts` from counting this start and making the file
    // again.
    context->has_judged_starts = true;
    brant_lwm2m_utils_files_removeFileFromEfs(failed_starts_path(context).c_str());
}

int Lwm2mCore_AddBootstrapped(Lwm2mCoreContext* context, int object, int instance) {
    if (context == nullptr) return kFailed;
    const Path path{object, instance};
    // An instance that is deleted and then written keeps one entry, as its state is looked up when
    // needed. A duplicate is therefore a success.
    if (is_bootstrapped(context, path)) {
        AGENT_TRACE(DEBUG, "This entry is already present");
        return 0;
    }
    Bootstrapped* entry = m2mb::make<Bootstrapped>().release();
    if (entry == nullptr) {
        AGENT_TRACE(ERROR, "Bootstrap field requested are exceeding the allocated memory");
        return kFailed;
    }
    entry->path = path;
    ListHead_AddTail(entry, &context->bootstrapped);
    return 0;
}

bool Lwm2mCore_AwaitsBootstrapEnd(const Lwm2mCoreContext* context) {
    // Covers the two finishing phases as well, as the list of bootstrapped instances is still
    // needed there.
    return context->status == kBootstrapPending || context->finish_phase != kFinishIdle;
}

bool Lwm2mCore_ComesBack(const Lwm2mCoreContext* context, int object, int instance) {
    const Path path{object, instance};
    return Lwm2mCore_AwaitsBootstrapEnd(context) && is_bootstrapped(context, path) &&
           outlives_delete(context, path);
}

bool Lwm2mCore_hasObjectBootstrappedFromServer(const Lwm2mCoreContext* context, int object) {
    return context != nullptr &&
           find_entry<Bootstrapped>(context->bootstrapped, [&](const Bootstrapped& entry) {
               // A deleted instance is listed, too, but does not count here.
               return entry.path.object == object &&
                      Lwm2mCore_InstanceExists(context, object, entry.path.instance);
           }) != nullptr;
}

bool Lwm2mCore_saveBootstrappedValuesFromMemory(Lwm2mCoreContext* context) {
    if (context == nullptr || context->awaits_restart) return false;
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(context->working_dir);
    // BST/ could not be made, and DEF/ is never written.
    if (tree == kNoTree || tree == kDefaultTree) return false;
    if (!save_bootstrap_accounts(context)) return false;
    // The new accounts are in their files before the old ones go.
    for (const bool exists : {true, false}) {
        for (const Bootstrapped& entry : entries<Bootstrapped>(context->bootstrapped)) {
            const auto [object, instance, none] = entry.path;
            if (Lwm2mCore_InstanceExists(context, object, instance) != exists ||
                outlives_delete(context, entry.path)) {
                continue;
            }
            AGENT_TRACE(DEBUG, "Lwm2mCore_saveBootstrappedValuesFromMemory: %d/%d", object,
                        instance);
            // The first failure ends the save. `save_bootstrap` then drops the unfinished tree, so
            // a partial one is not used.
            if (!save_instance(context, entry.path)) return false;
        }
    }
    return true;
}

void Lwm2mCore_GiveUpBootstrap(Lwm2mCoreContext* context) {
    // The old setting is remembered and not assumed to be on, as the caller may have turned
    // writing off already.
    const bool writes_to_file = std::exchange(context->writes_to_file, false);
    // Rights that this bootstrap has given are not the next one's, which may finish without any.
    bring_rights_back(context);
    bring_back_what_stays(context);
    context->writes_to_file = writes_to_file;
}

void Lwm2mCore_BringAccountsBack(Lwm2mCoreContext* context) {
    // Acts only when memory has no server left, so accounts in use are not mixed with older ones.
    if (context == nullptr || context->awaits_restart || Lwm2mCore_GetServerCount(context) != 0) {
        return;
    }
    const bool writes_to_file = std::exchange(context->writes_to_file, false);
    load_in_use(context, [=](const Path& one, TreeKind tree) {
        // Those of DEF/ are not used beside a bootstrap server's.
        return tree != kDefaultTree && (one.object == kServerObject ||
                                        is_management_account(one, context->working_dir, tree));
    });
    // Rights that the failed bootstrap has given are not theirs.
    if (Lwm2mCore_GetServerCount(context) != 0) Lwm2mACL_ObjectDeleteHandler(context);
    // Follows the deletion above, because loading skips records that memory still has. If no
    // server came back, nothing was deleted and memory's own records stay.
    bring_rights_back(context);
    context->may_lack_rights = true;
    context->writes_to_file = writes_to_file;
    // As after many failed starts, one more attempt in vain leads to the bootstrap server.
    context->failed_starts = INT64_MAX;
    // Lets `Lwm2mCore_HasFailedAtStarts` judge once more. The count above then reaches any limit,
    // and as it is not zero, the file is neither read nor written.
    context->has_judged_starts = false;
}

void Lwm2mCore_ResetBootstrapped(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    // The entries are freed without being unlinked, so the head points to freed memory until the
    // next line resets it.
    for (Bootstrapped& entry : entries<Bootstrapped>(context->bootstrapped)) m2mb_os_free(&entry);
    ListHead_Init(&context->bootstrapped);
}

void Lwm2mCore_MarkBootstrapped(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    // Each call does one phase: the first saves, the next reloads. In any other phase the call
    // does nothing.
    if (context->finish_phase == kFinishSave) {
        save_bootstrap(context);
        context->finish_phase = kFinishReload;
    } else if (context->finish_phase == kFinishReload) {
        AGENT_TRACE(LOG, "Updating configuration after Bootstrap...");
        if (!reload(context)) {
            AGENT_TRACE(ERROR, "Loading info from files failed. Data could be compromised.");
        }
        // Set before the test below, so the bootstrap counts as finished even when registration is
        // left out.
        context->finish_phase = kFinishIdle;
        // The host may have disabled the agent meanwhile.
        if (session().brant_lwm2m_sm_dereg_pending()) return;
        Lwm2mCore_UpdateAllServers(context, Lwm2mRegistrationState::kRegister);
    }
}
