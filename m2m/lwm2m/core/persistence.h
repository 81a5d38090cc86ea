// An agent's objects in files. Its directory, "lwm2m/ATT/", holds up to three trees:
//
//     DEF/   from the factory; never written
//     BST/   a copy without the accounts, and what the bootstrap server gave
//     CUR/   a copy of one of them, made at the first later change
//
// The last that exists is in use. Its "object_list" has a line "3_0" for each instance, and the
// file of that name a line "14_0=+01:00" for each resource instance. Files are replaced, and trees
// appear, in one step.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/security.h"

namespace lwm2m {

inline constexpr char kStatusFile[] = "0_0_STS";
inline constexpr int kAllObjects = 0xFFFF;
inline constexpr int kSeveralBootstrapServers = -3;
inline constexpr int kBadUrlRequest = 255;
inline constexpr int kNoTreeForUrl = 254;

// What the start found out about an agent's bootstrap.
struct BootstrapDetails {
    std::int16_t short_server_id = -1;
    bool is_bootstrap_required = false;
    bool fromSTS = false;
    bool has_key = false;
    char key[96] = "";  // as "BST/0_1" has it
};

}  // namespace lwm2m

// By agent id; a task without one has the place `kAgentUnset`.
extern lwm2m::BootstrapDetails bootstrapDet[lwm2m::kAgentUnset + 1];

// ---- Trees

lwm2m::TreeKind Lwm2mCore_CheckWorkingDir(const char* directory);
lwm2m::TreeKind Lwm2mCore_UseWorkingDir(Lwm2mCoreContext* context,
                                        const char* directory);  // and the context remembers it
// `target` is "CUR/" or "BST/". 0 or -1.
int Lwm2mCore_fileCopyToUltimateDirectory(const char* directory, const char* target);
lwm2m::TreeKind Lwm2mCore_RemoveTrees(
    const char* directory);  // CUR/ and BST/; answers what is left
// At the start, and when a bootstrap's accounts cannot be kept: what it had begun to write goes,
// and so does a BST/ or CUR/ without its list.
void Lwm2mCore_DropUnfinishedBootstrap(const char* directory);
// At the start: when the key store has lost an account's key, the agent begins with DEF/ again.
void Lwm2mCore_DropAccountsWithoutKeys(const char* directory);
// After a failed bootstrap. What memory has of it goes into the next CUR/.
void Lwm2mCore_RemoveBootstrapTree(Lwm2mCoreContext* context);

// ---- Writing

// The instance has been changed, created or deleted. While the bootstrap server is at work that is
// noted for its finish; else it goes to CUR/ at once, if the context writes to files. False: that
// did not succeed, and the next start finds what was there before.
bool Lwm2mCore_PersistInstance(Lwm2mCoreContext* context, int object, int instance);

// Behind each delete of an instance: its files go, too, and its access record unless that is kept.
void Lwm2mCore_AfterDeleting(Lwm2mCoreContext* context, int object, int instance,
                             bool keeps_rights = false);

// The instance's file in the tree that is in use. 0 or -1.
int Lwm2mCore_storeObjResourceChange(const char* directory, Lwm2mCoreContext* context, int object,
                                     int instance);
// True: it was listed already.
bool Lwm2mCore_UpdateObjectList(const char* directory, int object, int instance);

// ---- Loading

// True when the last value of the file was taken. The file's name may begin with "cp_".
// `short_server_id`, unless null, gets that of an account.
bool Lwm2mCore_LoadObjectsFromFile(Lwm2mCoreContext* context, const char* path,
                                   int* short_server_id);
// Loads the tree in use; false when there is none. `failures`, unless null, gets a `ScanEntry` for
// each file that did not load, as those of objects do that are not defined yet.
bool Lwm2mCore_CheckDirectoryStructure(Lwm2mCoreContext* context, const char* directory,
                                       ListHead* failures);
// One object of BST/, or `kAllObjects`. False: it has no list.
bool Lwm2mCore_LoadBootstrapObjects(Lwm2mCoreContext* context, const char* directory, int object);

// ---- Where to bootstrap: 0 or -1, unless a call says otherwise

// The bootstrap server of DEF/, if it has one. Also `kSeveralBootstrapServers`.
int Lwm2mCore_LoadDefaultObjectList(char (&uri)[lwm2m::kUriSize], bool* has_bootstrap_server,
                                    const char* directory);
int Lwm2mCore_ReadStsFile(const Lwm2mCoreContext* context, char (&uri)[lwm2m::kUriSize],
                          bool* is_bootstrap_server);
int Lwm2mCore_ReadBootstrapSecretKey(char (&key)[96], const char* directory);
// `text` is "coap://host:5683,1": the server for the next start, and whether it is a bootstrap
// server. Writes the status file, and removes CUR/ and BST/; until the restart no other is made. 0,
// `kBadUrlRequest` or `kNoTreeForUrl`.
int Lwm2mCore_ParseBootstrapUrlList(Lwm2mCoreContext* context, const char* text,
                                    std::size_t length);

// For a module that soon sleeps again, when no server takes the registration: how many starts in a
// row that has happened at. Counts each start once.
std::int64_t Lwm2mCore_CountFailedStart(Lwm2mCoreContext* context);
// True once in a start, when it is at least the `limit`th.
bool Lwm2mCore_HasFailedAtStarts(Lwm2mCoreContext* context, int limit);
// Nor does this start count: it has found a server.
void Lwm2mCore_ForgetFailedStarts(Lwm2mCoreContext* context);

// ---- The end of a bootstrap

int Lwm2mCore_AddBootstrapped(Lwm2mCoreContext* context, int object, int instance);
// From the bootstrap server's first step until all that comes back is there again.
bool Lwm2mCore_AwaitsBootstrapEnd(const Lwm2mCoreContext* context);
// Whether the bootstrap has cleared the instance only until its end.
bool Lwm2mCore_ComesBack(const Lwm2mCoreContext* context, int object, int instance);
bool Lwm2mCore_hasObjectBootstrappedFromServer(const Lwm2mCoreContext* context, int object);
// False: not all of it lies in a tree.
bool Lwm2mCore_saveBootstrappedValuesFromMemory(Lwm2mCoreContext* context);
// For one that is never finished: the accounts that it gave may serve, so the rights and the
// module's own objects, which it has cleared, come back.
void Lwm2mCore_GiveUpBootstrap(Lwm2mCoreContext* context);
// Where a failed bootstrap has left memory no server: those that a restart would find, with their
// rights. They get one attempt before the bootstrap server is asked again.
void Lwm2mCore_BringAccountsBack(Lwm2mCoreContext* context);
void Lwm2mCore_ResetBootstrapped(Lwm2mCoreContext* context);
// For every turn of the agent. After `Lwm2mCore_SetPostBootstrapMark` one call saves what the
// server gave; the next loads it, and starts the registrations.
void Lwm2mCore_MarkBootstrapped(Lwm2mCoreContext* context);
