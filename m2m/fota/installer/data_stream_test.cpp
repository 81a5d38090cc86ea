#include "m2m/fota/installer/data_stream.h"

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/testing.h"

namespace {

using namespace installer;
using namespace testing_delta;
using fota::delta::deflated;

class DataStream : public testing::Test, public FileAccess {
  protected:
    DataStream() {
        vcmG = {};
        mal_create(ram.data(), ram.size());
    }

    bool kv_source_read(std::uint64_t at, Bytes out) override {
        bytes_read += out.size();
        return file.copy(reinterpret_cast<char*>(out.data()), out.size(), at) == out.size();
    }
    bool kv_target_write(std::uint64_t at, std::span<const std::uint8_t> data) override {
        EXPECT_EQ(written.size(), at);
        written.append(data.begin(), data.end());
        return true;
    }

    bool reads(ObjectReader& reader, std::uint32_t at, std::uint32_t size) {
        std::vector<std::uint8_t> out(size);
        return reader.read(at, out) && std::memcmp(out.data(), &plain[at], size) == 0;
    }
    bool write_all(const Descriptor& object) {
        const ArenaScope scope;
        ObjectWriter writer;
        written.clear();
        const std::span bytes(reinterpret_cast<const std::uint8_t*>(plain.data()), plain.size());
        return writer.data_stream_open(*this, object) && writer.write(bytes.first(77)) &&
               writer.write(bytes.subspan(77)) && writer.stream_close();
    }
    Descriptor one_piece(int level) {
        file = deflated(plain, level);
        return {.type = {std::uint16_t(level << 8 | 6)},
                .stored_size = file.size(),
                .plain_size = plain.size()};
    }

    std::vector<std::uint8_t> ram = std::vector<std::uint8_t>(4 << 20);
    std::string plain, file, written;
    std::size_t bytes_read = 0;
};

TEST_F(DataStream, ChunksAreReadThroughTheCacheAndWrittenAgain) {
    for (const std::uint32_t count : {3, 60}) {
        plain = random_text(count * 500 - 123, 1);
        file.clear();
        std::vector<std::uint32_t> ends;
        for (std::uint32_t chunk = 0; chunk < count; ++chunk) {
            const std::string piece = plain.substr(chunk * 500, 500);
            file += chunk == 1 ? piece : deflated(piece, 9);
            ends.push_back(file.size() | (chunk == 1 ? Descriptor::kChunkIsPlain : 0));
        }
        const Descriptor object{{0x906}, 500, 0, file.size(), plain.size(), ends};
        ObjectReader reader;
        bytes_read = 0;
        ASSERT_TRUE(reader.data_stream_open(*this, object));
        EXPECT_TRUE(reads(reader, 0, plain.size()) && reads(reader, plain.size() - 900, 900));
        EXPECT_EQ(file.size(), bytes_read);
        EXPECT_TRUE(reads(reader, 400, 700));
        EXPECT_EQ(count > 50, bytes_read > file.size());
        EXPECT_TRUE(write_all(object) && written == file);
    }
}

TEST_F(DataStream, OnePieceMustComeOutAtItsSize) {
    plain = random_text(50000, 1);
    Descriptor object = one_piece(6);
    EXPECT_TRUE(write_all(object) && written == file);
    for (const int size : {file.size() - 1, file.size() + 1}) {
        object.stored_size = size;
        EXPECT_FALSE(write_all(object));
        EXPECT_EQ(kGeneralFailure, take_error());
        EXPECT_LE(written.size(), object.stored_size);
    }
    object.type = {11};
    EXPECT_FALSE(ObjectReader().data_stream_open(*this, object));
}

TEST_F(DataStream, ALargeObjectIsReadFromItsCheckpoints) {
    const std::string piece = random_text(100'003, 1);
    while (plain.size() < 0x380000) plain += piece;
    const Descriptor object = one_piece(1);
    ObjectReader reader;
    ASSERT_TRUE(reader.data_stream_open(*this, object));
    EXPECT_TRUE(reads(reader, plain.size() - 10, 10));
    for (std::uint32_t window = 13; window != 0; --window) {
        bytes_read = 0;
        EXPECT_TRUE(reads(reader, window * 0x40000 - 50, 100)) << window;
        EXPECT_LT(bytes_read, file.size() / 6);
    }
    EXPECT_FALSE(reads(reader, plain.size() - 10, 11));
}

}  // namespace
