// Cryptography and secure storage on the running image, through the sample "safe".
#include <gtest/gtest.h>

#include <optional>

#include "image/testing/module.h"

namespace {

namespace fs = std::filesystem;

using testing_image::Folder;

class Safe : public testing_image::Module {
  public:
    // The sample is installed while the argument of the base is evaluated, so it is in the folder
    // before the module starts.
    explicit Safe(const Folder& folder) : Module(with_sample(folder)) {
        // The last command that the sample offers.
        EXPECT_TRUE(
            testing_host::eventually([&] { return says("AT#RECALL=999", "#SAFE: error"); }));
    }
    bool says(const std::string& command, std::string_view text) {
        return ask(command).find(text) != std::string::npos;
    }

  private:
    // Static, because it runs before the base class exists.
    static const Folder& with_sample(const Folder& folder) {
        testing_image::install(folder, {SAFE_IMAGE});
        return folder;
    }
};

TEST(ModuleSafe, ItemsOutliveARestartUnlessTheirFilesChange) {
    const Folder folder;
    std::optional<Safe> safe(folder);
    const std::string key = safe->file("SDA/TSD/1");
    EXPECT_NE(key, "");
    EXPECT_TRUE(safe->says("AT#KEEP=5,\"seventeen bytes..\"", "OK"));
    EXPECT_TRUE(safe->says("AT#KEEP=6,\"another\"", "OK"));
    std::string item = safe->file("SDA/USD1/5");
    // The size is asserted because byte 50 is changed below, which needs an item at least that
    // long.
    ASSERT_EQ(item.size(), 248u);

    // The module must be gone before its files are changed, and the next one reads them afresh.
    safe.reset();
    // One flipped bit must make item 5 unreadable, while the untouched item 6 still opens.
    item[50] ^= 1;
    testing_image::put(folder, "SDA/USD1/5", item);
    safe.emplace(folder);
    EXPECT_TRUE(safe->says("AT#RECALL=5", "#SAFE: error 4"));
    EXPECT_TRUE(safe->says("AT#RECALL=6", "#RECALL: another"));
    // The restart must have kept the key file and not made another.
    EXPECT_EQ(safe->file("SDA/TSD/1"), key);

    safe.reset();
    fs::remove(folder.path / "flash/files/firmware/image/com_test_app.mbn");
    safe.emplace(folder);
    // Without the removed file even the intact item is refused, while the module itself still
    // answers AT.
    EXPECT_TRUE(safe->says("AT#RECALL=6", "#SAFE: error 13"));
    EXPECT_TRUE(safe->says("AT", "OK"));
}

TEST(ModuleSafe, ABlobSignsAfterARestartButOnNoOtherModule) {
    const Folder folder, other;
    std::optional<Safe> safe(folder);
    const auto is_made = [](const std::string& text) {
        return text.find("#RSAKEY: 1\r\n\r\n") != text.npos;
    };
    ASSERT_TRUE(is_made(safe->line().talk_until("AT#RSAKEY=1024\r", is_made)));
    EXPECT_TRUE(safe->says("AT#RSASIGN=\"hello\"", "OK"));
    const std::string signature = safe->file("mod/signature");
    // A signature is as long as the modulus: 1024 / 8 = 128 bytes.
    EXPECT_EQ(signature.size(), 128u);

    // emplace() destroys the running module before it starts the next, so this is a restart on the
    // same folder.
    safe.emplace(folder);
    // With the old file removed, the comparison below can only be met by a new signature. It
    // relies on the same key and text giving the same bytes.
    fs::remove(folder.path / "flash/files/mod/signature");
    EXPECT_TRUE(safe->says("AT#RSASIGN=\"hello\"", "OK"));
    EXPECT_EQ(safe->file("mod/signature"), signature);

    // The blob is read while safe is still the first module; after emplace() the file would come
    // from the other folder.
    testing_image::put(other, "mod/rsa.blob", safe->file("mod/rsa.blob"));
    safe.emplace(other);
    EXPECT_TRUE(safe->says("AT#RSASIGN=\"hello\"", "ERROR"));
}

}  // namespace
