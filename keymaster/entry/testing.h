// Starts the application in the test's own process and calls it as a client would.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "keymaster/entry/entry.h"
#include "platform/flash/testing.h"
#include "platform/secure/ikeyrix/ikeyrix.h"
#include "platform/secure/tabase/host.h"
#include "platform/tcbor/tcbor.h"

namespace testing_keyrix {

using namespace km;
using Data = std::vector<std::uint8_t>;

// Reads two digits a byte, so "0a1f" gives 0x0A and 0x1F; an odd last digit is ignored.
inline Data hex(std::string_view digits) {
    Data data(digits.size() / 2);
    for (std::size_t i = 0; i < data.size(); ++i) {
        data[i] = std::stoi(std::string(digits.substr(2 * i, 2)), nullptr, 16);
    }
    return data;
}
inline Data text(std::string_view letters) { return {letters.begin(), letters.end()}; }
// The range must lie within `data`; nothing checks it.
inline Data part(const Data& data, std::size_t from, std::size_t count) {
    return {data.begin() + from, data.begin() + from + count};
}
inline Data operator+(Data left, const Data& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}
// Gives 1, 8, 15 and so on modulo 256: byte 36 is 253 and byte 37 is 260 - 256 = 4. As 7 is odd,
// the sequence repeats only after 256 bytes, which makes shifted or lost pieces visible.
inline Data pattern(std::size_t size) {
    Data data(size);
    for (std::size_t i = 0; i < size; ++i) data[i] = 7 * i + 1;
    return data;
}
// An empty `piece` counts as not contained, because the range found for it is empty as well.
inline bool contains(const Data& data, const Data& piece) {
    return !std::ranges::search(data, piece).empty();
}

// A label with a number, an array of numbers, a byte string or `true`.
struct Pair {
    Pair(std::int64_t key, std::int64_t value) : label(key), numbers{value} {}
    // cbor() goes by how many numbers there are: a list of one is encoded as a plain number, and
    // an empty list as `true`.
    Pair(std::int64_t key, std::initializer_list<std::int64_t> values)
        : label(key), numbers(values) {}
    Pair(std::int64_t key, Data value) : label(key), bytes(std::move(value)) {}
    explicit Pair(std::int64_t key) : label(key) {}

    std::int64_t label;
    std::vector<std::int64_t> numbers;
    std::optional<Data> bytes;
};
using Pairs = std::vector<Pair>;
inline const Pair kCallerNonce(kLabelCallerNonce);

inline Pairs operator+(Pairs left, const Pair& right) {
    left.push_back(right);
    return left;
}

// Hands the pairs to the encoder in the order given, without sorting them or looking for
// duplicates, so a test decides both. The map must fit in 512 bytes; an encoder's error surfaces
// at the end, where the size is taken.
inline Data cbor(const Pairs& pairs) {
    Data data(512);
    TCBOREncodeContext out;
    TCBOREncode_Init(&out, data.data(), data.size());
    TCBOREncode_OpenMap(&out);
    for (const Pair& pair : pairs) {
        const tcbor::Labels label{.number = pair.label};
        if (pair.bytes) {
            TCBOREncode_AddBytes(&out, label, pair.bytes->data(), pair.bytes->size());
        } else if (pair.numbers.empty()) {
            TCBOREncode_AddBool(&out, label, true);
        } else if (pair.numbers.size() == 1) {
            TCBOREncode_AddInt64(&out, label, pair.numbers[0]);
        } else {
            TCBOREncode_OpenArray(&out, label);
            for (const std::int64_t number : pair.numbers) TCBOREncode_AddInt64(&out, {}, number);
            TCBOREncode_Close(&out);
        }
    }
    TCBOREncode_Close(&out);
    std::uint32_t size = 0;
    EXPECT_EQ(TCBOREncode_FinishGetSize(&out, &size), tcbor::kOk);
    return part(data, 0, size);
}

// A result, and after a success the bytes that came with it.
struct Answer {
    // Both constructors are implicit, so a helper can return a code or bytes, and a test can
    // compare an Answer with a code. The comparison includes the data: `== kOk` holds for a
    // success without bytes.
    Answer(int code) : result(code) {}
    Answer(Data bytes) : data(std::move(bytes)) {}
    bool operator==(const Answer&) const = default;
    friend void PrintTo(const Answer& answer, std::ostream* out) {
        *out << answer.result << " " << testing::PrintToString(answer.data);
    }
    Data operator*() const {
        // Marks the test as failed but goes on, so after an error the caller gets empty data.
        EXPECT_EQ(result, kOk);
        return data;
    }

    int result = kOk;
    Data data;
};

// `call` gets room of exactly that size, so that the sanitiser sees its end.
Answer with_room(std::size_t size, auto call) {
    Data buffer(size);
    MutableBytes room = buffer;
    // `call` narrows `room` to what was written; after an error the buffer's content is dropped
    // and the code alone returned.
    const int result = call(&room);
    return result == kOk ? Answer(part(buffer, 0, room.size())) : result;
}

// The credentials of the secure world's making; it counts its references.
struct Caller {
    static std::int32_t invoke(void* context, std::uint32_t op, trix_arg* args, trix_counts) {
        Caller& caller = *static_cast<Caller*>(context);
        if (op == kTrixRetain || op == kTrixRelease) {
            caller.references += op == kTrixRetain ? 1 : -1;
            return kTrixOk;
        }
        // A CBOR map with one pair: key 0 and a byte string of four, the uid with its low byte
        // first. Uid 0x1234 gives 34 12 00 00. The output buffer needs room for these seven bytes.
        const Data map = {0xA1, 0x00, 0x44, std::uint8_t(caller.uid), std::uint8_t(caller.uid >> 8),
                          0,    0};
        std::ranges::copy(map, static_cast<std::uint8_t*>(args[1].b.addr));
        args[1].b.size = map.size();
        return kTrixOk;
    }
    trix_object object() { return {invoke, this}; }

    std::uint16_t uid = 0;
    // Counts what the application holds; the test's own use is not in it, so 0 means that all was
    // given back.
    int references = 0;
};

// After the test the application's heap must be as it was before.
class Keyrix : public testing::Test {
  protected:
    static constexpr std::size_t kRoom = 4096;
    // Static because the host's callbacks are lambdas without captures. Both variables outlast a
    // test, so one that compares the whole log clears it first.
    static inline std::uint64_t uptime_ms = 0;
    static inline std::string log;

    Keyrix() {
        // The host must be attached before start(), because starting already logs through it.
        use_store("secure");
        start();
    }
    ~Keyrix() override {
        // An open operation would count as a leak, so it is released before the heap is measured.
        operation = {};
        EXPECT_EQ(tabase_heap_used(), idle_heap + kept_heap);
        shut_down();
    }

    void use_store(const std::string& name) {
        const std::string store = path(name);
        tabase_host host{};
        host.store = store.c_str();
        host.uptime_ms = [] { return uptime_ms; };
        host.log = [](const char* line) { log += line; };
        tabase_attach(&host);
    }
    void start(trix_invoke_fn entry = CElfFile_invoke) {
        // The loader serves as both the start object and the memory space, so its count covers
        // both.
        trix_arg args[] = {{.o = loader.object()}, {.o = loader.object()}, {}};
        ASSERT_EQ(entry(nullptr, 0, args, 0x1200), kOk);
        started = args[2].o;
        ASSERT_EQ(open(kServiceId, &service), kOk);
        // Measured with the service open, so the service's own record belongs to the idle level.
        idle_heap = tabase_heap_used();
    }
    void shut_down() {
        // The service goes first, as its release needs a running application.
        service = {};
        EXPECT_EQ(trix_invoke(started, 1, nullptr, 0), kOk);
        EXPECT_EQ(loader.references, 0);
        EXPECT_EQ(caller.references, 0);
    }
    void restart() {
        shut_down();
        start();
    }
    int open(std::uint32_t uid, trix::Ref* object) {
        trix_arg args[] = {trix_in(&uid, sizeof uid), {.o = caller.object()}, {}};
        const int result = trix_invoke(started, 0, args, 0x1101);
        *object = trix::Ref(args[2].o);
        return result;
    }

    Answer generate(const Pairs& key, std::size_t size = kRoom) {
        return with_room(
            size, [&](auto* room) { return IKeyrix_generateKey(service.get(), cbor(key), room); });
    }
    Answer import_key(const Pairs& key, std::uint32_t format, const Data& bytes) {
        return with_room(kRoom, [&](auto* room) {
            return IKeyrix_importKey(service.get(), cbor(key), format, bytes, room);
        });
    }
    Answer export_key(Data blob, std::uint32_t format = kX509, std::size_t size = kRoom) {
        return with_room(
            size, [&](auto* room) { return IKeyrix_exportKey(service.get(), blob, format, room); });
    }
    Answer characteristics(Data blob, std::size_t size = kRoom) {
        return with_room(size, [&](auto* room) {
            return IKeyrix_getKeyCharacteristics(service.get(), blob, room);
        });
    }

    // These work on `operation`.
    Answer begin(Purpose purpose, Data blob, const Pairs& parameters) {
        // Kept for update(): signatures and ciphers have different calls, as a signature's update
        // returns no bytes.
        ciphers = purpose == kEncrypt || purpose == kDecrypt;
        if (!ciphers)
            return IKeyrix_begin(service.get(), purpose, blob, cbor(parameters), &operation);
        return with_room(32, [&](auto* room) {
            return IKeyrix_beginCipher(service.get(), purpose, blob, cbor(parameters), room,
                                       &operation);
        });
    }
    Answer update(const Data& input, std::size_t size = kRoom) {
        std::uint32_t consumed = 0;
        const Answer answer =
            !ciphers ? ICipherOperation_update(operation.get(), input, cbor({}), &consumed)
                     : with_room(size, [&](auto* room) {
                           return ICipherOperation_update(operation.get(), input, cbor({}), room,
                                                          &consumed);
                       });
        // The application takes the whole input or, on an error, nothing.
        EXPECT_EQ(consumed, answer.result == kOk ? input.size() : 0);
        return answer;
    }
    Answer finish(const Data& input = {}, std::size_t size = kRoom) {
        return with_room(size, [&](auto* room) {
            return ICipherOperation_finish(operation.get(), input, cbor({}), room);
        });
    }

    // A whole operation; the pieces go to update, the rest of the input to finish.
    Answer run(Purpose purpose, const Data& blob, const Pairs& parameters, const Data& input,
               const std::vector<std::size_t>& pieces = {}) {
        if (const int error = begin(purpose, blob, parameters).result) return error;
        Data output;
        std::size_t done = 0;
        for (const std::size_t piece : pieces) {
            // std::exchange returns the old `done` as the start of this piece while moving it on.
            // With "ab" and pieces {1}, update gets "a" and finish gets "b". The pieces together
            // must not exceed the input, or the remainder below would wrap around.
            const Answer answer = update(part(input, std::exchange(done, done + piece), piece));
            if (answer.result != kOk) return answer;
            output = output + answer.data;
        }
        const Answer last = finish(part(input, done, input.size() - done));
        return last.result == kOk ? Answer(output + last.data) : last;
    }
    bool verifies(const Data& blob, const Pairs& parameters, const Data& input,
                  const Data& signature) {
        EXPECT_EQ(begin(kVerify, blob, parameters), kOk);
        // Neither 0 nor 1, so a word that was left unwritten is noticed below.
        std::uint32_t verified = 2;
        EXPECT_EQ(
            ICipherOperation_finishVerify(operation.get(), input, cbor({}), signature, &verified),
            kOk);
        EXPECT_LE(verified, 1u);
        return verified == 1;
    }

    // The command works on the files of `put`; the answer is its status or its output.
    Answer openssl(const std::string& arguments) {
        // The arguments reach the shell unquoted, so pipes and redirections in them work; stderr
        // goes to its own file and stays out of the answer.
        const std::string command =
            "cd " + path("") + " && (openssl " + arguments + ") >out 2>errors";
        // This is the status of std::system, where on POSIX an exit code of 1 usually reads as
        // 256.
        if (const int status = std::system(command.c_str())) return status;
        std::ifstream out(path("out"));
        return Data(std::istreambuf_iterator<char>(out), {});
    }
    void put(const std::string& name, const Data& data) {
        std::ofstream(path(name)) << std::string(data.begin(), data.end());
    }
    std::string path(const std::string& name) const { return folder.path() + "/" + name; }

    testing_flash::Folder folder;
    Caller loader, caller;
    trix_object started{};
    trix::Ref service, operation;
    bool ciphers = false;
    std::size_t idle_heap = 0;
    std::size_t kept_heap = 0;  // what the test makes the application keep until it shuts down
};

}  // namespace testing_keyrix
