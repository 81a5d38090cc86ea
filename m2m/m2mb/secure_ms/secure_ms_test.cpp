/*
 * Drives the secure storage and its crypto buffers through their public calls, and compares the
 * results with the files under "/SDA" and with what openssl computes. The helpers turn each result
 * into a string, so that one comparison covers both the content and the error. Most storage tests
 * store items, change something underneath, restart, and look at what has survived. Since a handle
 * stores its changes at the close, the lifetime of a temporary decides when a file changes.
 */
#include "m2m/m2mb/secure_ms/secure_ms.h"

#include <gtest/gtest.h>

#include "core/services/utils/crc.h"
#include "m2m/fota/testing.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/secure_ms/testing.h"
#include "platform/secure/monitor/monitor.h"

namespace {

using m2mb::kDone;
using m2mb::kFailed;
using std::string;
using testing_crypto::openssl;
using testing_crypto::to_hex;
using testing_m2mb::put;
using testing_secure_ms::file;
using testing_secure_ms::restart;

constexpr std::int32_t kSystem = M2MB_SECURE_MS_SYSTEM_FILE;
constexpr std::uint16_t kRead = 0, kWrite = M2MB_SECURE_MS_WRITE, kCreate = M2MB_SECURE_MS_CREATE;
// 17 bytes are one more than a block, so the length and the padded length, 32, differ.
const string kText = "seventeen bytes..";

// The assertion leaves just the inner function, which is enough to skip the body when the start
// fails.
void run(const std::function<void()>& body) {
    testing_crypto::run({}, [&] {
        ASSERT_EQ(m2mb_secure_ms_init(), kDone);
        body();
    });
}

// Its calls answer "done", what was read, or "error N".
struct Item {
    // The handle is declared before `opened`, and so it is null before the open fills it in. The
    // other way round, its initialiser would wipe out the handle just opened.
    Item(std::int32_t file, std::uint16_t id, std::uint16_t flags)
        : opened(outcome(m2mb_secure_ms_open(&handle, file, id, flags))) {}
    Item(const Item&) = delete;
    // A temporary thus stores its changes at the end of the expression that made it. The answer of
    // that close is dropped; a test that needs it calls close itself.
    ~Item() {
        if (handle != nullptr) close();
    }

    // Without a handle this asks for the error of the last call that had none, which also clears
    // it.
    string outcome(int result) const {
        return result == kDone ? "done" : "error " + std::to_string(m2mb_secure_ms_errno(handle));
    }
    string write(const string& text) {
        return outcome(m2mb_secure_ms_write(handle, text.data(), text.size()));
    }
    // `room` goes in as the capacity and comes back as the length, which then cuts the text. A
    // handle that did not open answers with the error of the open.
    string read(std::uint32_t room = 256) {
        if (handle == nullptr) return opened;
        string text(room, '\0');
        const int result = m2mb_secure_ms_read(handle, text.data(), room, &room);
        return result == kDone ? text.substr(0, room) : outcome(result);
    }
    string compare(const string& text) {
        return outcome(m2mb_secure_ms_compare(handle, text.data(), text.size()));
    }
    string remove() { return outcome(m2mb_secure_ms_delete(handle)); }
    // The handle is null before the result is judged, since the close has freed it. The error is
    // therefore the one told for a null handle.
    string close() { return outcome(m2mb_secure_ms_close(std::exchange(handle, nullptr))); }

    M2MB_SECURE_MS_T* handle = nullptr;
    const string opened;
};

// The item reaches its file when the temporary ends, just after its write has been checked.
void store(std::int32_t file, std::uint16_t id, const string& text, std::uint16_t flags = 0) {
    ASSERT_EQ(Item(file, id, kCreate | flags).write(text), "done");
}
string content(std::int32_t file, std::uint16_t id) { return Item(file, id, kRead).read(); }

string manage(std::uint16_t operation) {
    // 9 is no generation, so a call that answers done without setting it would show.
    std::uint8_t generation = 9;
    if (m2mb_secure_ms_manage(operation, &generation) == kDone) return std::to_string(generation);
    return "error " + std::to_string(m2mb_secure_ms_errno(nullptr));
}

// Asks through the checked variant of stat, which refuses the path once a generation has been
// locked.
bool modules_see_the_area() {
    M2MB_FS_STAT_T status;
    return _m2mb_fs_stat_checked("/SDA/TSD", &status, 0) == 0;
}

// ---- Items

TEST(SecureStorage, KeepsAnItemEncipheredOverARestart) {
    run([] {
        const string key = file("/SDA/TSD/1");
        // After the signature and two zero bytes come id 1, attributes 7 and length 0x40, all
        // little-endian. Attributes 7 are guarded, write-once and unreadable; the bit for
        // enciphered is missing.
        EXPECT_EQ(to_hex(key.substr(32, 8)), "0000010007004000");
        store(1, 5, kText);
        // The last file and the highest id, with all the lasting flags set: 0xBC is 0x04 + 0x08 +
        // 0x10 + 0x20 + 0x80.
        store(11, 65535, kText, 0xBC);
        const string record = file("/SDA/USD1/5");
        // 40 bytes of header and 17 bytes padded to 32.
        EXPECT_EQ(record.size(), 72u);
        EXPECT_EQ(to_hex(record.substr(32, 8)), "0000050020001100");
        EXPECT_EQ(record.find("seven"), string::npos);
        // A plain item shows its text and the 15 zeros of its padding.
        EXPECT_EQ(to_hex(file("/SDA/USD11/65535").substr(32)),
                  "0000ffff0f001100" + to_hex(kText + string(15, '\0')));

        EXPECT_EQ(restart(), kDone);
        EXPECT_EQ(file("/SDA/TSD/1"), key);
        Item item(1, 5, kRead);
        // A read needs room for the padded length, 32, although it then tells 17. The call with a
        // null buffer asks for no room.
        EXPECT_EQ(item.read(16), "error 5");
        EXPECT_EQ(item.read(32), kText);
        std::uint32_t length = 0;
        EXPECT_EQ(m2mb_secure_ms_read(item.handle, nullptr, 0, &length), kDone);
        EXPECT_EQ(length, 17u);
    });
}

TEST(SecureStorage, OpensAsIdsFlagsAndOtherHandlesAllow) {
    run([] {
        store(1, 1, kText);
        store(1, 2, kText, M2MB_SECURE_MS_GUARDED);
        store(1, 3, kText, M2MB_SECURE_MS_WRITE_ONCE);
        store(1, 4, kText);
        store(1, 5, kText);
        // Both handles stay open through the whole table. The rows for items 4 and 5 depend on
        // them: a reader lets other readers in, while a writer keeps everybody out.
        const Item reader(1, 4, kRead), writer(1, 5, kWrite);
        const struct {
            std::int32_t file;
            std::uint16_t id, flags;
            // A flag of 4 is the guard flag. It opens item 2 of file 1, but not item 1 of the
            // system file, which is the storage's own. Id 0 and the files 12 and -2 lie just
            // outside the ranges.
            const char* outcome;
        } cases[] = {
            {kSystem, 1, 4, "error 5"},  {kSystem, 2, kCreate, "error 5"},
            {1, 0, kCreate, "error 5"},  {12, 3, kCreate, "error 5"},
            {-2, 3, kCreate, "error 5"}, {2, 1, kRead, "error 4"},
            {2, 1, kWrite, "error 4"},   {1, 1, kCreate, "error 3"},
            {1, 1, kWrite, "done"},      {1, 2, kRead, "error 2"},
            {1, 2, 4, "done"},           {1, 3, kWrite, "error 2"},
            {1, 4, kRead, "done"},       {1, 4, kWrite, "error 2"},
            {1, 5, kRead, "error 2"},    {1, 5, kWrite, "error 2"},
        };
        // Each handle closes before the next row, so no row blocks another.
        for (const auto& c : cases)
            EXPECT_EQ(Item(c.file, c.id, c.flags).opened, c.outcome) << &c - cases;
        // The last row failed, but its outcome has already fetched the error.
        EXPECT_EQ(m2mb_secure_ms_errno(nullptr), 0u) << "it is told once";
        EXPECT_EQ(m2mb_secure_ms_write(nullptr, "a", 1), kFailed);
        EXPECT_EQ(m2mb_secure_ms_errno(nullptr), 7u);
    });
}

TEST(SecureStorage, WritesOnlyWhatItCanStore) {
    run([] {
        // Two handles may both set out to create an item that does not exist yet. The first write
        // decides, and the second handle then gets error 3.
        Item first(1, 5, kCreate), second(1, 5, kCreate);
        EXPECT_EQ(first.read(), "error 4");
        EXPECT_EQ(first.write(""), "error 5");
        // One byte above the longest item.
        EXPECT_EQ(first.write(string(65489, 'a')), "error 6");
        EXPECT_EQ(first.write(kText), "done");
        EXPECT_EQ(second.write(kText), "error 3");
        // 5 bytes pad to 16, but the item has 32. The 32 bytes below fit, although the length
        // itself changes from 17.
        EXPECT_EQ(first.write("short"), "error 6");
        EXPECT_EQ(first.write(string(32, 'b')), "done");
        first.close();
        second.close();
        EXPECT_EQ(Item(1, 5, kRead).write(kText), "error 2");

        Item once(1, 6, kCreate | M2MB_SECURE_MS_WRITE_ONCE | M2MB_SECURE_MS_UNREADABLE);
        // The creating handle has one write. From then on write-once holds for it as well, without
        // waiting for the close.
        EXPECT_EQ(once.write(kText), "done");
        EXPECT_EQ(once.write(kText), "error 2");
        EXPECT_EQ(once.read(), "error 2");
        once.close();
        const string longest(65488, 'c');
        store(1, 7, longest);
        EXPECT_EQ(restart(), kDone);
        EXPECT_EQ(content(1, 5), string(32, 'b'));
        // 65488 is a multiple of 16, so the room equals the length. The comparison sits inside
        // EXPECT_TRUE to keep the long texts out of a failure message.
        EXPECT_TRUE(Item(1, 7, kRead).read(65488) == longest);
    });
}

TEST(SecureStorage, FullUserFilesLeaveRoomForTheSystemFile) {
    run([] {
        const string large(60000, 'a');
        // Fills user file 1 until a write is refused; the limit of 20 ends the loop if that does
        // not happen.
        std::uint16_t id = 1;
        while (id < 20 && Item(1, id, kCreate).write(large) == "done") ++id;
        // The other user files share the limit, but the system file still has space after it.
        // Removing file 1 then gives its space back.
        EXPECT_EQ(Item(2, 1, kCreate).write(large), "error 6");
        store(kSystem, 3, large);
        EXPECT_EQ(m2mb_secure_ms_remove_file(1), kDone);
        store(2, 1, large);
    });
}

TEST(SecureStorage, EachUserFileHasRoomBesideOneThatTakesAll) {
    run([] {
        std::uint16_t id = 0;
        // Ever smaller sizes close the gaps that the larger ones leave. A refused write uses up an
        // id as well.
        for (const std::uint32_t size : {60'000, 40'000, 1'000, 16}) {
            while (Item(2, ++id, kCreate).write(string(size, 'a')) == "done") continue;
        }
        // Ids 1 to 8 hold 60,000 bytes each and 9 was refused, so id 10 is the first of 40,000.
        EXPECT_EQ(Item(2, 10, kRead).opened, "done") << "8 * 60,000 bytes leave room for 40,000";
        // File 1 still has a small share of its own after file 2 has taken what it could: one item
        // of 2000 bytes fits, a second does not.
        EXPECT_EQ(Item(1, 1, kCreate).write(string(2000, 'b')), "done");
        EXPECT_EQ(Item(1, 2, kCreate).write(string(2000, 'b')), "error 6");
        // Nor does the full one lose anything by that.
        Item(2, 1, kWrite).remove();
        // The space of the deleted item is there again in full, so what file 1 stored did not come
        // out of it.
        store(2, 1, string(60'000, 'c'));
    });
}

TEST(SecureStorage, ComparesUntilFourHaveFailedInARow) {
    run([] {
        store(1, 9, kText);
        // Without the comparable flag a comparison is refused, even with the right text and a
        // readable item.
        EXPECT_EQ(Item(1, 9, kRead).compare(kText), "error 2");
        // Unreadable and comparable, first enciphered and then plain. The flags serve as the id,
        // too, which keeps the two items apart.
        for (const std::uint16_t flags : {0x30, 0xB0}) {
            store(1, flags, kText, flags);
            // They differ in the first byte, in the last byte and in the length. The third equals
            // the stored bytes with their padding, so nothing but the length gives it away.
            const string wrong[] = {"Seventeen bytes..", "seventeen bytes.!", kText + '\0',
                                    "seven"};
            // Error 0 means that the texts differ and nothing else went wrong. Every try opens a
            // new handle, so the count has to belong to the item.
            for (int i = 0; i < 3; ++i)
                EXPECT_EQ(Item(1, flags, kRead).compare(wrong[i]), "error 0");
            // A match after three failures sets the count back; otherwise the first of the next
            // four would already lock the item.
            EXPECT_EQ(Item(1, flags, kRead).compare(kText), "done");
            for (const string& text : wrong)
                EXPECT_EQ(Item(1, flags, kRead).compare(text), "error 0");
            // After four failures in a row even the right text is refused.
            EXPECT_EQ(Item(1, flags, kRead).compare(kText), "error 2");
        }
    });
}

TEST(SecureStorage, DeletesAtTheCloseAndRemovesFilesWithoutHandles) {
    run([] {
        for (const std::uint16_t id : {5, 6, 7}) store(1, id, kText);
        store(2, 5, kText);
        EXPECT_EQ(Item(1, 5, kRead).remove(), "error 2");
        // Nothing was written, so there is nothing to delete, and that counts as done.
        EXPECT_EQ(Item(1, 9, kCreate).remove(), "done");
        Item item(1, 5, kWrite);
        EXPECT_EQ(item.remove(), "done");
        // Between the delete and the close the item is still held: nobody can create it anew, this
        // handle cannot write it, and its file remains.
        EXPECT_EQ(Item(1, 5, kCreate).opened, "error 2");
        EXPECT_EQ(item.write(kText), "error 2");
        EXPECT_NE(file("/SDA/USD1/5"), "");
        // One open handle blocks work on whole files, even though it belongs to file 1 and not to
        // file 2.
        EXPECT_EQ(m2mb_secure_ms_remove_file(2), kFailed);
        EXPECT_EQ(m2mb_secure_ms_errno(nullptr), 1u);
        EXPECT_EQ(manage(M2MB_SECURE_MS_LOCK_0), "error 1");
        EXPECT_EQ(item.close(), "done");
        EXPECT_EQ(file("/SDA/USD1/5"), "");

        EXPECT_EQ(m2mb_secure_ms_remove_file(kSystem), kFailed);
        EXPECT_EQ(m2mb_secure_ms_remove_file(1), kDone);
        EXPECT_EQ(content(1, 6), "error 4");
        restart();
        // Item 7 must not come back from a file left behind, and file 2 keeps its item of the same
        // kind.
        EXPECT_EQ(content(1, 7), "error 4");
        EXPECT_EQ(content(2, 5), kText);
    });
}

TEST(SecureStorage, ItemsOfUserFile0AreGoneAtTheClose) {
    run([] {
        Item item(0, 5, kCreate);
        item.write(kText);
        // The item can be used as usual while its handle is open; the close then removes it
        // instead of storing it.
        EXPECT_EQ(item.read(), kText);
        EXPECT_EQ(item.close(), "done");
        EXPECT_EQ(content(0, 5), "error 4");
        EXPECT_EQ(file("/SDA/USD0/5"), "");
    });
}

TEST(SecureStorage, AnItemIsAsBeforeWhenItsFileCannotBeWritten) {
    run([] {
        store(1, 5, kText);
        m2mb_fs_unlink("/SDA/USD1/5");
        // A file below the path turns the path into a directory, so that the item cannot be
        // written there.
        put("/SDA/USD1/5/in the way", "");
        put("/SDA/USD1/6/in the way", "");
        Item old(1, 5, kWrite), added(1, 6, kCreate);
        // Two writes before the close: the state to go back to is the stored text, not the result
        // of the first write.
        old.write(string(17, 'a'));
        old.write(string(18, 'b'));
        added.write(kText);
        EXPECT_EQ(old.close(), "error 11");
        EXPECT_EQ(added.close(), "error 11");
        // The old text comes from memory, as its file is gone. The new item had no earlier state
        // and disappears.
        EXPECT_EQ(content(1, 5), kText);
        EXPECT_EQ(content(1, 6), "error 4");
    });
}

// ---- The start

TEST(SecureStorage, RejectsADamagedFileAndKeepsTheOthers) {
    run([] {
        store(1, 5, kText);
        store(1, 6, kText);
        const string whole = file("/SDA/USD1/5");
        // 56 bytes are the smallest record and 55 are one too few. The 56 bytes still fail, since
        // their header states 17 bytes of data. The last entry is a sound record of item 6, which
        // must not pass as item 5.
        std::vector<string> damaged = {whole.substr(0, 55), whole.substr(0, 56), "",
                                       whole + string(16, '\0'), file("/SDA/USD1/6")};
        // One bit is changed at the ends of the signature, in the bytes before the id, in the id,
        // the attributes and both bytes of the length, and at the ends of the data.
        for (const std::size_t at : {0, 31, 32, 34, 36, 38, 39, 40, 71}) {
            damaged.emplace_back(whole)[at] ^= 1;
        }
        for (const string& bytes : damaged) {
            put("/SDA/USD1/5", bytes);
            EXPECT_EQ(restart(), kFailed) << &bytes - damaged.data();
            EXPECT_EQ(m2mb_secure_ms_errno(nullptr), 9u);
            EXPECT_EQ(content(1, 5), "error 4");
            EXPECT_EQ(content(1, 6), kText);
        }
        put("/SDA/USD1/5", whole);
        // The same record under a name with a leading zero is rejected, while the one under the
        // right name is kept.
        put("/SDA/USD1/05", whole);
        EXPECT_EQ(restart(), kFailed);
        // The rejection is told once. The storage has started by then, so a second call is
        // content.
        EXPECT_EQ(m2mb_secure_ms_init(), kDone);
        EXPECT_EQ(content(1, 5), kText);
    });
}

TEST(SecureStorage, ASecureCallThatFailsAtTheStartCostsNoItem) {
    run([] {
        store(kSystem, 3, "locked");
        manage(M2MB_SECURE_MS_LOCK_0);
        store(kSystem, 4, "newer");
        store(1, 5, kText);
        int failures = 0;
        // Each round lets another one of the start's secure calls fail. `calls` begins at 1 to
        // enter the loop, is counted anew in each round, and ends the loop when the start makes no
        // call with that number.
        for (int failing = 0, calls = 1; failing < calls; ++failing) {
            calls = 0;
            secure::script_monitor([&](const secure::Call&) -> std::optional<secure::Scripted> {
                if (calls++ != failing) return std::nullopt;
                return secure::Scripted{secure::kFailed};
            });
            failures += restart() != kDone;
            // The script goes before the items are read, so that this round's failure hits the
            // start alone.
            secure::script_monitor(nullptr);
            // Whatever the start answered, the items of both generations and the user's item must
            // be readable afterwards, and the lock must hold.
            EXPECT_EQ(content(kSystem, 3) + content(kSystem, 4) + content(1, 5),
                      "lockednewer" + kText)
                << failing;
            EXPECT_EQ(manage(M2MB_SECURE_MS_GET_GENERATION), "1") << failing;
        }
        // Five records lie in the files: items 1 to 4 of the system file and one of the user.
        EXPECT_GE(failures, 5) << "one for each item";
    });
}

TEST(SecureStorage, ALostTransportKeyTakesOnlyWhatItEncipheredAlong) {
    run([] {
        const string key = file("/SDA/TSD/1");
        string changed = key;
        // Byte 50 lies in the data of the key's record, behind the 40 bytes of header.
        changed[50] ^= 1;
        // A changed key, one cut short, and none at all, for which the empty file is deleted
        // again.
        for (const string& bytes : {changed, key.substr(0, 10), string()}) {
            store(1, 5, kText);
            store(1, 6, "plain", M2MB_SECURE_MS_PLAIN);
            put("/SDA/TSD/1", bytes);
            if (bytes.empty()) efs_unlink("/SDA/TSD/1");
            // The start goes on with a new key and reports no failure. The enciphered item is
            // lost, while the plain one remains, as its signature does not depend on the transport
            // key.
            EXPECT_EQ(restart(), kDone);
            EXPECT_EQ(content(1, 5), "error 4");
            EXPECT_EQ(content(1, 6), "plain");
            store(1, 5, kText);
            // The second restart shows that the new key was stored, too, and not just used from
            // memory.
            EXPECT_EQ(restart(), kDone);
            EXPECT_EQ(content(1, 5), kText);
            // Both must go, because the next round creates them again.
            EXPECT_EQ(Item(1, 5, kWrite).remove() + Item(1, 6, kWrite).remove(), "donedone");
        }
    });
}

// Builds one entry of a backup: three words, the path from byte 12 on, and the data from byte 512
// on, filled up to whole blocks of 512. 600 bytes of data give 512 + 600 = 1112, and so 1536. A
// fault other than 0 spoils the checksum but leaves the data as it is.
string operator_entry(const string& path, const string& data, std::uint32_t crc_fault = 0) {
    const std::uint32_t head[] = {4, data.size(),
                                  crc_32_calc(data.data(), data.size() * 8, 0) ^ crc_fault};
    string entry = string(reinterpret_cast<const char*>(head), sizeof head) + path;
    entry.resize(512);
    entry += data;
    entry.resize((entry.size() + 511) / 512 * 512);
    return entry;
}

TEST(SecureStorage, RestoresTheOperatorsItemsFromAWholeBackup) {
    testing_crypto::run({.device = &flash_driver}, [] {
        const string ini(600, 'i');
        store(kSystem, 3, "operator's");
        manage(M2MB_SECURE_MS_LOCK_0);
        const string key = file("/SDA/TSD/1");
        string entries = testing_crypto::from_hex("efbea5a504000000") + string(504, '\0');
        // Taken after the lock, so the three files fit together: the key, the digest of the locked
        // generation, and its item.
        for (const char* path : {"/SDA/TSD/1", "/SDA/TSD/2", "/SDA/TSD/3"}) {
            entries += operator_entry(path, file(path));
        }
        const auto back_up = [&](std::uint32_t crc_fault) {
            testing_fota::fill(fota::kKcfStore,
                               entries + operator_entry("/SDA/oe_perso_data.ini", ini, crc_fault),
                               0x100000);
        };
        put("/SDA/TSD/1", string(key.size(), 'x'));
        put("/SDA/TSD/9", "foreign");

        // The fault is in the last entry, and still nothing may be restored: the foreign file
        // would be gone if the first entries had been put in place.
        back_up(1);
        EXPECT_EQ(restart(), kFailed);
        EXPECT_EQ(file("/SDA/TSD/9"), "foreign");
        back_up(0);
        EXPECT_EQ(restart(), kDone);
        // A whole backup replaces the folder, so a file that it does not contain disappears.
        EXPECT_EQ(file("/SDA/TSD/9"), "");
        EXPECT_EQ(file("/SDA/oe_perso_data.ini"), ini);
        EXPECT_EQ(manage(M2MB_SECURE_MS_GET_GENERATION), "1");
        EXPECT_EQ(content(kSystem, 3), "operator's");

        store(1, 5, kText);
        efs_unlink("/SDA/TSD/1");
        // With the flash full the key cannot be restored, and the start fails. That must not cost
        // the user's item, which was enciphered with this key.
        EXPECT_TRUE(testing_flash::fills_up(1, [] { EXPECT_EQ(restart(), kFailed); }));
        EXPECT_EQ(content(1, 5), kText) << "the next open restores the key";
    });
}

// ---- Generations

TEST(SecureStorage, ALockedGenerationStaysAsItIs) {
    run([] {
        store(kSystem, 3, "oldest");
        EXPECT_TRUE(modules_see_the_area());
        // Before the first lock these do not apply to the active generation, and 5 is no operation
        // at all.
        for (const std::uint16_t operation : {2, 3, 4, 5}) EXPECT_EQ(manage(operation), "error 5");
        EXPECT_EQ(manage(M2MB_SECURE_MS_LOCK_0), "1");
        const string item = file("/SDA/TSD/3");
        // The data of item 2 is a SHA-256 over the other files of the generation, here item 3 and
        // then the key. It starts at byte 40 and is not enciphered.
        EXPECT_EQ(file("/SDA/TSD/2").substr(40),
                  openssl("dgst -sha256 -binary", item + file("/SDA/TSD/1")));
        EXPECT_FALSE(modules_see_the_area());
        // A locked item cannot be deleted, and it still counts as existing when somebody wants to
        // create it.
        EXPECT_EQ(Item(kSystem, 3, kWrite).remove(), "error 14");
        EXPECT_EQ(Item(kSystem, 3, kCreate).opened, "error 3");

        // The write goes to a copy in the active generation, so the locked file keeps its bytes.
        EXPECT_EQ(Item(kSystem, 3, kWrite).write("newer"), "done");
        EXPECT_EQ(file("/SDA/TSD/3"), item);
        restart();
        EXPECT_EQ(manage(M2MB_SECURE_MS_GET_GENERATION), "1");
        EXPECT_EQ(content(kSystem, 3), "newer");
        // Deleting the copy uncovers the locked item below it; a second delete finds nothing but
        // that one.
        EXPECT_EQ(Item(kSystem, 3, kWrite).remove(), "done");
        EXPECT_EQ(content(kSystem, 3), "oldest");
        EXPECT_EQ(Item(kSystem, 3, kWrite).remove(), "error 14");
    });
}

TEST(SecureStorage, TheActiveGenerationCanBeEmptied) {
    run([] {
        store(kSystem, 3, "oldest");
        manage(M2MB_SECURE_MS_LOCK_0);
        Item(kSystem, 3, kWrite).write("newer");
        store(kSystem, 4, "added");
        // Emptying drops the copy of item 3 and the new item 4, but leaves what generation 0
        // holds.
        EXPECT_EQ(manage(M2MB_SECURE_MS_EMPTY_1), "1");
        EXPECT_EQ(content(kSystem, 3), "oldest");
        EXPECT_EQ(content(kSystem, 4), "error 4");

        Item(kSystem, 3, kWrite).write("newer");
        EXPECT_EQ(manage(M2MB_SECURE_MS_LOCK_1), "2");
        Item(kSystem, 3, kWrite).write("newest");
        restart();
        EXPECT_NE(file("/SDA/OSD/3"), "");
        EXPECT_EQ(content(kSystem, 3), "newest");
        // Generation 1 is locked by now and can no longer be emptied. Emptying generation 2
        // uncovers the text that was locked in 1.
        EXPECT_EQ(manage(M2MB_SECURE_MS_EMPTY_1), "error 5");
        EXPECT_EQ(manage(M2MB_SECURE_MS_EMPTY_2), "2");
        EXPECT_EQ(content(kSystem, 3), "newer");
    });
}

// A customer module that starts early can hold them all.
TEST(SecureStorage, StaysLockedWhileNoDirectoryCanBeOpened) {
    run([] {
        store(kSystem, 3, "oldest");
        manage(M2MB_SECURE_MS_LOCK_0);
        // Opens the root again and again until no directory handle is left, so the start cannot
        // list its folders.
        std::vector<M2MB_FS_DIR_T*> held;
        while (M2MB_FS_DIR_T* directory = m2mb_fs_opendir("/")) held.push_back(directory);
        EXPECT_EQ(restart(), kFailed);
        // A start that cannot tell which generation is active must leave the area closed. Once the
        // handles are free, the next open starts the storage after all.
        EXPECT_FALSE(modules_see_the_area());
        for (M2MB_FS_DIR_T* directory : held) m2mb_fs_closedir(directory);
        EXPECT_EQ(content(kSystem, 3), "oldest");
    });
}

TEST(SecureStorage, AGenerationThatHasChangedCountsAsUnlocked) {
    run([] {
        store(kSystem, 3, "oldest");
        manage(M2MB_SECURE_MS_LOCK_0);
        store(kSystem, 4, "added");
        // Without this file the stored digest no longer matches, so the generation counts as
        // unlocked, and the items of the later one are out of sight.
        m2mb_fs_unlink("/SDA/TSD/3");
        EXPECT_EQ(restart(), kDone);
        EXPECT_EQ(manage(M2MB_SECURE_MS_GET_GENERATION), "0");
        EXPECT_EQ(content(kSystem, 4), "error 4");
        // Locking again takes the files as they are now, and item 4, which was still stored, is
        // back.
        EXPECT_EQ(manage(M2MB_SECURE_MS_LOCK_0), "1");
        EXPECT_EQ(content(kSystem, 4), "added");
    });
}

// ---- Crypto buffers

struct Buffer {
    // The size comes from the string, so zeros inside the text count as well. Allocation and
    // filling are checked here, and the tests can rely on both.
    explicit Buffer(const string& text) : size(text.size()) {
        EXPECT_EQ(m2mb_secure_ms_crypto_alloc(size, &handle), kDone);
        EXPECT_EQ(m2mb_secure_ms_crypto_put(handle, 0, text.data(), size), kDone);
    }
    Buffer(const Buffer&) = delete;
    ~Buffer() { EXPECT_EQ(m2mb_secure_ms_crypto_free(handle), kDone); }

    // Lets a buffer stand directly for its handle in the calls below.
    operator M2MB_SECURE_MS_BUFFER_T*() const { return handle; }
    string text() const {
        string all(size, '\0');
        EXPECT_EQ(m2mb_secure_ms_crypto_read(handle, 0, size, all.data()), kDone);
        return all;
    }

    M2MB_SECURE_MS_BUFFER_T* handle = nullptr;
    const std::uint32_t size;
};

TEST(CryptoBuffers, AKeyThatCannotBeReadDeciphersWhatOpensslMade) {
    run([] {
        const string key = "A key of thirty-two bytes, this.", vector = "The first vector";
        const string plain = "Thirty-two bytes: two AES blocks";
        const string sealed =
            openssl("enc -aes-256-cbc -nopad -K " + to_hex(key) + " -iv " + to_hex(vector), plain);
        M2MB_CRYPTO_AES_T* aes;
        // Unreadable, first enciphered and then plain. The import must work although a read of the
        // item would be refused.
        for (const std::uint16_t flags : {0x10, 0x90}) {
            store(kSystem, flags, key, flags);
            m2mb_crypto_aes_init(&aes);
            // The item is closed right after the import; the context keeps the key.
            ASSERT_EQ(m2mb_secure_ms_crypto_import(Item(kSystem, flags, kRead).handle, aes, 0),
                      kDone);
            // Two spare bytes, so that the plaintext can go 2 bytes behind the ciphertext in the
            // same buffer. The ranges overlap, and the result must still be right.
            const Buffer buffer(sealed + "..");
            EXPECT_EQ(m2mb_secure_ms_crypto_decrypt(aes, buffer, 0, 32, buffer, 2, vector.data()),
                      kDone);
            EXPECT_EQ(buffer.text().substr(2), plain);
            // The same vector serves again, which works because the first call has left it
            // unchanged.
            EXPECT_EQ(m2mb_secure_ms_crypto_encrypt(aes, buffer, 2, 32, buffer, 0, vector.data()),
                      kDone);
            EXPECT_EQ(buffer.text().substr(0, 32), sealed);
            // 17 bytes are no whole number of blocks.
            EXPECT_EQ(m2mb_secure_ms_crypto_decrypt(aes, buffer, 0, 17, buffer, 0, nullptr),
                      kFailed);
            EXPECT_EQ(m2mb_secure_ms_crypto_errno(buffer), 10u);
        }
        store(1, 5, kText);
        // The 17 bytes of this item are neither a key blob nor the length of an AES key.
        const Item no_key(1, 5, kRead);
        EXPECT_EQ(no_key.outcome(m2mb_secure_ms_crypto_import(no_key.handle, aes, 0)), "error 10");
    });
}

TEST(CryptoBuffers, AStoredBlobBecomesAKeyAgain) {
    run([] {
        M2MB_CRYPTO_RSA_T *made, *imported;
        m2mb_crypto_rsa_init(&made, 0, 0);
        m2mb_crypto_rsa_init(&imported, 0, 0);
        m2mb_crypto_rsa_generate_key(made, 64, 65537);
        string blob(1000, '\0');
        // Goes in as the room and comes back as the length of the blob, so that just the blob is
        // stored.
        std::uint32_t length = blob.size();
        m2mb_crypto_rsa_keyblob_export(made, blob.data(), &length);
        store(1, 5, blob.substr(0, length));
        ASSERT_EQ(m2mb_secure_ms_crypto_import(Item(1, 5, kRead).handle, imported, 0), kDone);

        // 17 + 47 = 64 bytes, the size of the key's modulus and thus of the result.
        const Buffer buffer(kText + string(47, '\0'));
        EXPECT_EQ(m2mb_secure_ms_crypto_encrypt(made, buffer, 0, 17, buffer, 0, "vector"), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_errno(buffer), 5u);
        EXPECT_EQ(m2mb_secure_ms_crypto_encrypt(made, buffer, 0, 17, buffer, 0, nullptr), kDone);
        // The imported key undoes what the generated one did, so both must be the same pair. The
        // string that held the blob now takes the result.
        EXPECT_EQ(m2mb_crypto_rsa_private(imported, blob.data(), buffer.text().data()), kDone);
        EXPECT_EQ(blob.substr(0, 17), kText);
    });
}

TEST(CryptoBuffers, TakeItemsAndGiveThem) {
    run([] {
        store(1, 5, kText);
        store(1, 6, "plain", M2MB_SECURE_MS_PLAIN);
        const Buffer buffer(string(24, '-'));
        // The 17 bytes end at 23 and leave the last dash alone, so the padding is not copied.
        // Placed at 8 they would end at 25, beyond the 24 of the buffer.
        EXPECT_EQ(m2mb_secure_ms_crypto_put_item(buffer, 6, Item(1, 5, kRead).handle), kDone);
        EXPECT_EQ(m2mb_secure_ms_crypto_put_item(buffer, 0, Item(1, 6, kRead).handle), kDone);
        EXPECT_EQ(buffer.text(), "plain-" + kText + "-");
        EXPECT_EQ(m2mb_secure_ms_crypto_put_item(buffer, 8, Item(1, 5, kRead).handle), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_write(buffer, 0, 20, Item(1, 5, kRead).handle), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_errno(buffer), 2u);
        // Bytes 2 to 8 of "plain-seventeen" are "ain-sev".
        EXPECT_EQ(m2mb_secure_ms_crypto_write(buffer, 2, 7, Item(1, 7, kCreate).handle), kDone);
        EXPECT_EQ(m2mb_secure_ms_crypto_write(buffer, 6, 5, Item(1, 6, kWrite).handle), kDone);
        EXPECT_EQ(restart(), kDone);
        EXPECT_EQ(content(1, 7), "ain-sev");
        EXPECT_EQ(content(1, 6), "seven");
    });
}

TEST(CryptoBuffers, DigestCombineAndSearch) {
    run([] {
        const Buffer text("-abc-abc"), out(string(21, '\0'));
        const string sha1 = "a9993e364706816aba3e25717850c26c9cd0d89d";
        // Type 4 gives the SHA-1 of "abc", 20 bytes from offset 1 on; the first byte stays 0.
        EXPECT_EQ(m2mb_secure_ms_crypto_md(4, text, 1, 3, out, 1), kDone);
        EXPECT_EQ(to_hex(out.text()), "00" + sha1);
        // 21 * 8 bits are one full turn and change nothing. The other 12 move three hex digits,
        // "00a", from the front to the end.
        EXPECT_EQ(m2mb_secure_ms_crypto_rotate(out, 21 * 8 + 12), kDone);
        EXPECT_EQ(to_hex(out.text()), sha1.substr(1) + "00a");
        M2MB_CRYPTO_MD_T* md;
        m2mb_crypto_md_init(&md);
        m2mb_crypto_md_setup(md, 4);
        m2mb_crypto_md_update(md, "abc", 3);
        // 2 + 20 is more than 21. The refusal must not use up the context, since the next call
        // finishes the same digest.
        EXPECT_EQ(m2mb_secure_ms_crypto_final(md, out, 2), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_final(md, out, 0), kDone);
        EXPECT_EQ(to_hex(out.text()), sha1 + "0a");

        // The first "abc" is at 1 and is passed over. The search for "c-" then begins at 5, behind
        // its one place at 3.
        std::uint32_t position = 2;
        EXPECT_EQ(m2mb_secure_ms_crypto_find(text, "abc", &position), kDone);
        EXPECT_EQ(position, 5u);
        EXPECT_EQ(m2mb_secure_ms_crypto_find(text, "c-", &position), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_errno(text), 4u);

        const Buffer bits("\x01\x02\x04\x08");
        // Source and destination overlap, and the source counts as it was before: 02^01 = 03,
        // 04^02 = 06, 08^04 = 0c. With the changed 03 the third byte would be 07.
        EXPECT_EQ(m2mb_secure_ms_crypto_xor(bits, 0, 3, bits, 1), kDone);
        EXPECT_EQ(to_hex(bits.text()), "0103060c");
    });
}

TEST(CryptoBuffers, RefuseRangesOutsideThem) {
    run([] {
        const Buffer one("12345678"), other("12345678");
        char room[8];
        EXPECT_EQ(m2mb_secure_ms_crypto_xor(one, 0, 8, other, 1), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_errno(one), 6u);
        EXPECT_EQ(m2mb_secure_ms_crypto_errno(other), 6u);
        // In 32 bits the end of this range would wrap round to 1, and a plain sum would look as if
        // it fitted.
        EXPECT_EQ(m2mb_secure_ms_crypto_put_ext(one, 0xFFFFFFFF, "ab", 2), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_read(one, 1, 8, room), kFailed);
        // The refused calls have changed nothing.
        EXPECT_EQ(one.text(), "12345678");
        EXPECT_EQ(m2mb_secure_ms_crypto_rotate(nullptr, 1), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_errno(nullptr), 5u);
        M2MB_SECURE_MS_BUFFER_T* large;
        // Cut to 16 bits this size would be 8, so it has to be refused before any such cut.
        EXPECT_EQ(m2mb_secure_ms_crypto_alloc(65536 + 8, &large), kFailed);
        EXPECT_EQ(m2mb_secure_ms_crypto_errno(nullptr), 6u);
        const string largest(65535, 'a');
        EXPECT_TRUE(Buffer(largest).text() == largest);
    });
}

}  // namespace
