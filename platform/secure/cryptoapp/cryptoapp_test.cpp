// The application by direct calls, on literal records.
#include "platform/secure/cryptoapp/cryptoapp.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "platform/secure/tabase/host.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Two digits make a byte. Spaces only group the fields for the reader and are dropped first.
Bytes bytes(std::string digits) {
    std::erase(digits, ' ');
    Bytes all;
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        all.push_back(std::stoi(digits.substr(i, 2), nullptr, 16));
    }
    return all;
}

std::string hex(const Bytes& all, std::size_t from) {
    std::string digits;
    for (; from < all.size(); ++from) {
        digits += {"0123456789abcdef"[all[from] >> 4], "0123456789abcdef"[all[from] & 15]};
    }
    return digits;
}

// The context is the caller's uid.
std::int32_t tell_uid(void* uid, std::uint32_t, trix_arg* args, trix_counts) {
    const std::uint8_t map[] = {0xA1, 0x00, 0x44};
    std::memcpy(args[1].b.addr, map, sizeof map);
    // The uid is the pointer's own value, so the bytes are copied from the variable `uid`; what it
    // would point to is never read.
    std::memcpy(static_cast<char*>(args[1].b.addr) + sizeof map, &uid, 4);
    args[1].b.size = sizeof map + 4;
    return 0;
}

// Two little-endian words, the command result and then a success flag. A command that ran and
// failed has the result 0 just as a successful one does, and only the second word tells them
// apart.
const std::string kDone = "0000000001000000", kFailed = "0000000000000000";
const std::string kMalformed = "0100000000000000", kUnknown = "0200000000000000";
const std::string kNoMemory = "0300000000000000";

class CryptoApplication : public testing::Test {
  protected:
    CryptoApplication() {
        trix_arg args[3] = {};
        // The counts have one hex digit for each sort of argument, from the lowest: buffers in,
        // buffers out, objects in, objects out. 0x1200 is thus two objects in and one out, which
        // arrives in args[2]. In the same way 0x1101 and 0x12 fit the calls below.
        EXPECT_EQ(CElfFile_invoke(nullptr, 0, args, 0x1200), 0);
        started = args[2].o;
        EXPECT_EQ(open(0), 0);
    }
    ~CryptoApplication() override { trix_invoke(started, 1, nullptr, 0); }

    int open(std::uint32_t uid, std::uint32_t id = 4096) {
        trix_arg args[] = {trix_in(&id, 4), {.o = {tell_uid, reinterpret_cast<void*>(uid)}}, {}};
        const int result = trix_invoke(started, 0, args, 0x1101);
        // A refused open leaves the earlier service in place.
        if (result == 0) service = args[2].o;
        return result;
    }

    // The response from its command result on.
    std::string send(const Bytes& command, std::size_t payload = 0) {
        const std::uint32_t one = 1;
        // Twelve bytes of header, then the payload. The filling makes a byte that the application
        // failed to write show up in the comparison.
        Bytes response(12 + payload, 0xEE);
        trix_arg args[] = {trix_in(&one, 4), trix_in(command.data(), command.size()),
                           trix_out(response.data(), response.size())};
        // The call itself returns 0 even for a command that fails; its failure stands in the
        // response.
        EXPECT_EQ(trix_invoke(service, 0, args, 0x12), 0);
        return hex(response, 4);
    }
    std::string send(const std::string& command, std::size_t payload = 0) {
        return send(bytes(command), payload);
    }
    // The 16 digits skipped are the two result words; the 8 that remain are the new context's id,
    // ready to be put into the next record.
    std::string make(const std::string& init) { return send(init, 4).substr(16); }

    trix_object started, service;
};

TEST_F(CryptoApplication, OpensForTheFirmwareOnly) {
    EXPECT_NE(open(0x500D), 0);
    EXPECT_NE(open(0, 0), 0) << "the controller's way in";
}

TEST_F(CryptoApplication, AnswersLiteralRecords) {
    // The fields are the command, digest type 4 (SHA-1), the length 3 and the text "abc".
    EXPECT_EQ(send("05000000 04000000 03000000 616263", 20),
              kDone + "a9993e364706816aba3e25717850c26c9cd0d89d");
    const std::string aes = make("31000000");
    EXPECT_EQ(send("45000000" + aes, 4), kDone + "0d000000");
    EXPECT_EQ(send("35000000" + aes + "10000000 000102030405060708090a0b0c0d0e0f"), kDone);
    const std::string block = "69c4e0d86a7b0430d8cdb78070b4c55a";
    // The expected block is what AES gives for this key and input alone, so the sixteen bytes of
    // ff in the record have no part in it. It shows twice because the vector handed back equals
    // the last cipher block, here the only one.
    EXPECT_EQ(send("33000000" + aes + "00000000 10000000 00000000" + std::string(32, 'f') +
                       "00112233445566778899aabbccddeeff",
                   32),
              kDone + block + block);
    EXPECT_EQ(send("42000000" + aes), kUnknown) << "it is no DES context";
    EXPECT_EQ(send("38000000" + aes), kDone);
    // Takes the place just freed, since new_context picks the first empty one. The two ids differ
    // only in their count.
    make("31000000");
    EXPECT_EQ(send("38000000" + aes), kUnknown) << "its place has a new context";
    EXPECT_EQ(send("0d000000"), kMalformed);
}

TEST_F(CryptoApplication, TellsEachFailureOnceInItsLog) {
    // Type 9 lies beyond SHA-512, so there is no digest, and the payload must come back as zeros.
    EXPECT_EQ(send("05000000 09000000 01000000 61", 20), kFailed + std::string(40, '0'));
    const Bytes log = bytes(send("47000000", 2052).substr(16));
    // The answer is 2048 bytes of text and then its length as a word, whose lowest byte is enough
    // for so short a text.
    EXPECT_EQ(std::string(log.begin(), log.begin() + log[2048]), "command 5 failed\n");
    // Reading has emptied the log, so the length is now 0.
    EXPECT_TRUE(send("47000000", 2052).ends_with("00000000"));
    for (int i = 0; i < 500; ++i) send("0d000000");
    // The upper three bytes of the length are 07 00 00, which puts it between 1792 and 2047: the
    // log filled up but kept within its 2048 bytes.
    EXPECT_TRUE(send("47000000", 2052).ends_with("070000"));
}

TEST_F(CryptoApplication, WorksOnBuffersByLiteralItems) {
    EXPECT_EQ(send("48000000 0a000200 04000000", 1), kDone + "01");
    EXPECT_EQ(send("48000000 05000100 01000000 07000400 01000000 0b000300 81420700"), kDone);
    // The buffer holds 00 81 42 07 by now. Taken as one big-endian number and rotated left by 9
    // bits, that is the 02840e01 expected next.
    EXPECT_EQ(send("48000000 05000100 01000000 12000400 09000000"), kDone);
    EXPECT_EQ(send("48000000 14000100 01000000", 4), kDone + "02840e01");
    EXPECT_EQ(send("48000000 06000400 01000000 14000100 01000000", 4), kMalformed + "00000000");
    // The same write as above at the highest offset, where adding the length would wrap around in
    // 32 bits.
    EXPECT_EQ(send("48000000 05000100 01000000 07000400 ffffffff 0b000300 81420700"), kMalformed);
    EXPECT_EQ(send("48000000 15000100 01000000"), kDone);
    EXPECT_EQ(send("48000000 15000100 01000000"), kUnknown);
}

TEST_F(CryptoApplication, HasRoomForAllItsContextsBesideAllItsBuffers) {
    for (int i = 0; i < 5; ++i)
        EXPECT_TRUE(send("48000000 0a000200 ffff0000", 1).starts_with(kDone));
    EXPECT_EQ(send("48000000 0a000200 01000000", 1), kNoMemory + "00");
    std::vector<std::string> contexts;
    for (int i = 0; i < 288; ++i) contexts.push_back(make("16000000 00000000 00000000"));
    EXPECT_EQ(send("31000000", 4), kNoMemory + "00000000");
    for (const std::string& id : contexts) EXPECT_EQ(send("23000000" + id), kDone);
    EXPECT_EQ(tabase_heap_used(), 5 * 65535u);
}

// The sanitiser watches the ends of both records.
TEST_F(CryptoApplication, SurvivesEveryCommandWithCutAndSenselessFields) {
    std::vector<std::string> contexts;
    // Makes one context of each kind. The zeros pad every record to three words, which is as long
    // as the longest init used above.
    for (const char* init : {"02", "08", "0f", "16", "24", "31", "39"}) {
        contexts.push_back(make(init + std::string(22, '0')));
    }
    send("06000000" + contexts[0] + "08000000");
    send("17000000" + contexts[3] + "20000000 03000000");
    // A length of 0 and then the group byte 3, as Ecc::domain_by_group reads them. The next line
    // generates a key on that curve.
    send("46000000" + contexts[4] + "00000000 03");
    send("26000000" + contexts[4]);
    send("32000000" + contexts[5] + "80000000");
    send("3a000000" + contexts[6] + "38000000");
    // Measured after the setup, so that whatever the loop leaves behind shows as a difference at
    // the end.
    const std::size_t used = tabase_heap_used();
    // These would add or free contexts and so upset both the ids in use and the count of the heap.
    const Bytes inits_and_frees = {2, 7, 8, 14, 15, 21, 22, 35, 36, 48, 49, 56, 57, 66};
    for (std::uint8_t id = 0; id <= 73; ++id) {
        if (std::ranges::count(inits_and_frees, id) != 0) continue;
        for (const std::string& context : contexts) {
            // Besides plain values there are lengths near the limits of signed and unsigned words,
            // which overflow if a size is added carelessly.
            for (const char* word : {"00000000", "01000000", "10000000", "ffffffff", "f0ffff7f"}) {
                std::string fields = hex({id, 0, 0, 0}, 0) + context;
                // Each round sends the record and then makes it one word longer, so every command
                // sees it cut after 0 to 13 extra words, by turns without a payload and with room
                // for 100 bytes.
                for (int words = 0; words < 14; ++words, fields += word) {
                    send(fields, words % 2 * 100);
                }
            }
        }
    }
    EXPECT_EQ(tabase_heap_used(), used);
}

}  // namespace
