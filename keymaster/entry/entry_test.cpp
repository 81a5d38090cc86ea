/*
 * Runs the application through the fixture and checks its outer behaviour: the order of start and
 * shutdown, the refusal of malformed invocations, a full heap, and the votes for bandwidth. One
 * test also loads the built image with dlopen and lets it work on a blob that the copy in the
 * test's process has made. Many expected codes are plain numbers, so a changed constant shows up
 * as a failure.
 */
#include <dlfcn.h>

#include "keymaster/entry/testing.h"
#include "platform/secure/tabase/testing.h"

namespace {

using namespace testing_keyrix;
using Entry = Keyrix;

const Pairs kKey = {{kLabelAlgorithm, kHmac},
                    {kLabelKeySize, 64},
                    {kLabelPurpose, {kSign, kVerify}},
                    {kLabelDigest, kSha1},
                    {kLabelMacLength, 64}};

KM_CONSTRUCTOR void (*g_constructor)() = [] { KM_LOG("constructed"); };
KM_DESTRUCTOR void (*g_destructor)() = [] { KM_LOG("destructed"); };

TEST_F(Entry, TheImageStandsOnTheLibraryAloneAndOpensTheSameBlobs) {
    const Data blob = *generate(kKey);
    const Data mac = *run(kSign, blob, {{kLabelMacLength, 160}}, text("a"));
    // Releasing the operation calls into the application, so it must happen before the shutdown
    // frees the handle tables.
    operation = {};
    shut_down();

    std::ifstream file(KEYRIX_IMAGE);
    const Data bytes(std::istreambuf_iterator<char>(file), {});
    EXPECT_FALSE(contains(bytes, text("mbedtls_")));
    EXPECT_FALSE(contains(bytes, text("_Znw")));  // operator new

    void* image = dlopen(KEYRIX_IMAGE, RTLD_NOW);
    ASSERT_NE(image, nullptr) << dlerror();
    EXPECT_STREQ(static_cast<char*>(dlsym(image, "TA_METADATA")),
                 "m=x;n=keyrix;p=b:9ea409f7c98031004,82:6;s=79");
    EXPECT_EQ(*static_cast<std::uint32_t*>(dlsym(image, "ta_heapSize")), 0x7000u);
    EXPECT_EQ(*static_cast<void**>(dlsym(image, "ta_heapAddr")), &app_heap_base);
    EXPECT_EQ(*static_cast<std::uint32_t*>(dlsym(image, "__stack_chk_guard")), 0xDEADDEAD);
    start(reinterpret_cast<trix_invoke_fn>(dlsym(image, "CElfFile_invoke")));
    EXPECT_TRUE(verifies(blob, {}, text("a"), mac));
}

TEST_F(Entry, StartsAndShutsDownInOrder) {
    log.clear();
    restart();
    // The destructor hook logs after the library's shutdown, and the constructor hook before the
    // start is done. The last line comes from the fixture, which opens the service again.
    EXPECT_EQ(log,
              "kmapp shutdown done\nKeymaster App shutdown\ndestructed\n"
              "constructed\nkmapp init done\nKEYMASTER Init \n"
              "Crypto (Keymaster) Service - uid: 121\n");
}

TEST_F(Entry, AStartThatFailsKeepsNoObject) {
    shut_down();
    trix_arg args[] = {{.o = loader.object()}, {.o = {}}, {}};
    EXPECT_EQ(CElfFile_invoke(nullptr, 0, args, 0x1100), 2);
    // The null memory space is refused with 10 during registration, after the start object was
    // already taken; the zero count below shows that it was given back.
    EXPECT_EQ(CElfFile_invoke(nullptr, 0, args, 0x1200), 1);
    EXPECT_TRUE(log.ends_with("Failed to register CTAMemorySpace_UID:  10\n"));
    EXPECT_EQ(loader.references, 0);
    start();
}

TEST_F(Entry, TheApplicationObjectOpensTheServiceAndFindsTheMemorySpace) {
    trix::Ref application;
    EXPECT_EQ(open(122, &application), 2);
    EXPECT_FALSE(application);
    ASSERT_EQ(open(0, &application), kOk);

    std::uint32_t uid = 6;
    trix_arg lookup[] = {trix_in(&uid, 4), {}};
    ASSERT_EQ(application.invoke(3, lookup, 0x1001), kOk);
    // The lookup hands over a reference, which the temporary Ref drops at the end of the
    // statement.
    EXPECT_EQ(trix::Ref(lookup[1].o).get().context, &loader);
    uid = 7;
    EXPECT_EQ(application.invoke(3, lookup, 0x1001), 10);
    EXPECT_TRUE(trix_is_null(lookup[1].o));

    std::uint32_t record[9] = {};
    trix_arg request = trix_in(record, sizeof record);
    EXPECT_EQ(application.invoke(0, &request, 0x0001), kOk);
    record[8] = 1;
    EXPECT_EQ(application.invoke(0, &request, 0x0001), static_cast<int>(0xFFFF0000));

    trix_arg opening[] = {{.o = caller.object()}, {}};
    ASSERT_EQ(application.invoke(1, opening, 0x1100), kOk);
    const Data blob = *generate(kKey);
    service = trix::Ref(opening[1].o);
    EXPECT_EQ(characteristics(blob).result, kOk);
}

TEST_F(Entry, ArgumentsAreCheckedBeforeAHandlerRuns) {
    const struct {
        std::uint32_t op;
        trix_counts counts;
        std::vector<std::size_t> sizes;
        std::uint8_t word;
        int result;
    } cases[] = {
        {6, 0x11, {9, 9}, 0, 2},          {0, 0x12, {9, 9, 9}, 0, 2},
        {0, 0x11, {0, 9}, 0, -38},        {0, 0x11, {9, 0}, 0, -38},
        {1, 0x13, {9, 3, 9, 9}, 0, 2},    {1, 0x13, {9, 4, 0, 9}, 0, -38},
        {2, 0x12, {9, 5, 9}, 0, 2},       {2, 0x12, {0, 4, 9}, 0, -38},
        {3, 0x11, {0, 9}, 0, -38},        {4, 0x1003, {8, 9, 9}, 2, 2},
        {4, 0x1003, {4, 9, 9}, 1, -3},    {4, 0x1003, {4, 9, 0}, 2, -38},
        {5, 0x1013, {4, 9, 9, 9}, 2, -3}, {5, 0x1013, {4, 0, 9, 9}, 1, -38},
    };
    for (const auto& one : cases) {
        // All buffers of a case share these nine bytes. A word argument reads the first four, so
        // on a little-endian machine its value is `word`.
        std::uint8_t bytes[9] = {one.word};
        trix_arg args[5] = {};
        for (std::size_t i = 0; i < one.sizes.size(); ++i) args[i] = trix_in(bytes, one.sizes[i]);
        EXPECT_EQ(service.invoke(one.op, args, one.counts), one.result) << &one - cases;
        // A Response would have overwritten the size, so an unchanged one means that the refusal
        // came before it.
        EXPECT_EQ(args[one.sizes.size() - 1].b.size, one.sizes.back());
    }
}

TEST_F(Entry, FinishingWithTheWrongCallVerifiesNothing) {
    const Data blob = *generate(kKey);
    begin(kSign, blob, {{kLabelMacLength, 64}});
    std::uint32_t verified = 7;
    // The word keeps its 7 because finish_verify writes it only after a match or a mismatch, not
    // after other errors.
    EXPECT_EQ(ICipherOperation_finishVerify(operation.get(), text("a"), {}, Data(8), &verified),
              -29);
    EXPECT_EQ(verified, 7u);
    begin(kVerify, blob, {});
    EXPECT_EQ(finish(text("a")), -30);
}

TEST_F(Entry, AFullHeapIsRefusedAtEveryStep) {
    const Data blob = *generate(kKey);
    std::vector<int> results;
    // Leaves four bytes more in each round and notes a result only when it changes. The expected
    // list therefore also says that no error comes back once a larger room has got past it.
    for (std::size_t room = 0; results.empty() || results.back() != kOk; room += 4) {
        void* taken = vault_malloc(0x7000 - idle_heap - room);
        ASSERT_NE(taken, nullptr);
        const int result = begin(kVerify, blob, {}).result;
        if (results.empty() || results.back() != result) results.push_back(result);
        vault_free(taken);
    }
    EXPECT_EQ(results, (std::vector{-97, -41, kOk}));
}

TEST_F(Entry, BandwidthIsRaisedAroundTheExpensiveCalls) {
    const tabase_bandwidth& bandwidth = *tabase_get_bandwidth();
    characteristics(*import_key(kKey, kRaw, Data(8)));
    EXPECT_EQ(bandwidth.times_raised, 0u);
    // One vote each for generate, begin, the update of one byte and finish makes four; import and
    // characteristics above cast none.
    run(kSign, *generate(kKey), {{kLabelMacLength, 64}}, text("ab"), {1});
    EXPECT_EQ(bandwidth.times_raised, 4u);
    EXPECT_EQ(bandwidth.level, 0u);

    operation = {};
    tabase_set_property("enable_set_bandwidth", 0);
    tabase_set_property("enable_spu_default", 1);
    restart();
    EXPECT_EQ(generate(kKey), -10008);
    EXPECT_EQ(bandwidth.times_raised, 4u);
}

}  // namespace
