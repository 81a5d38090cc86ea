#include "m2m/m2mb/nv/nv.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "m2m/m2mb/testing/testing.h"
#include "platform/modem/idl/m2m.h"
#include "platform/modem/node/service.h"

namespace {

constexpr std::uint32_t kItemSize = 1500;

std::string content_of(std::uint32_t item) {
    std::string content;
    for (std::uint32_t i = 0; i < kItemSize; ++i) content += static_cast<char>(item + i * 7);
    return content;
}

class Modem : public modem::Service {
  public:
    Modem() : Service(kM2mService) {
        on(7, [this](const m2m_nv_read_req& in, m2m_nv_read_resp& out) {
            pieces.push_back(in.piece.length);
            out.piece.length = in.piece.length + excess;
            const std::string content = content_of(in.piece.item);
            std::uint32_t& at = read[in.piece.item];
            for (std::uint32_t i = 0; i < out.piece.length; ++i) out.piece.data[i] = content[at++];
        });
        on(8, [this](const m2m_nv_write_req& in, m2m_nv_write_resp& out) {
            pieces.push_back(in.piece.data_count);
            written.append(reinterpret_cast<const char*>(in.piece.data), in.piece.data_count);
            out.piece = {in.piece.data_count, pieces.size() > 1 ? last_error : 0, 0};
        });
        on(9,
           [this](const m2m_nv_size_req&, m2m_nv_size_resp& out) { out.answer.size = kItemSize; });
    }

    std::map<std::uint32_t, std::uint32_t> read;  // how much of each item
    std::string written;
    std::vector<std::uint32_t> pieces;
    std::uint32_t excess = 0;
    std::uint32_t last_error = 0;
};

struct Told {
    std::uint32_t event, item, success, size;
    bool operator==(const Told&) const = default;
};
std::vector<Told> told;
bool closes_itself;

void keep(M2MB_NV_T* nv, std::uint32_t event, std::uint32_t size, const void* record,
          void* user_data) {
    EXPECT_EQ(&told, user_data);
    if (event == M2MB_NV_READ) {
        EXPECT_EQ(16u, size);
        const auto& read = *static_cast<const M2MB_NV_READ_T*>(record);
        told.push_back({event, read.item, read.success, read.size});
    } else {
        EXPECT_EQ(8u, size);
        const auto& written = *static_cast<const M2MB_NV_WRITTEN_T*>(record);
        told.push_back({event, written.item, written.success, 0});
    }
    if (closes_itself) {
        EXPECT_EQ(1, m2mb_nv_deinit(nv));
    }
}

void run(const std::function<void(Modem& modem, M2MB_NV_T* nv)>& body) {
    testing_m2mb::run({}, [&] {
        Modem modem;
        modem.up();
        M2MB_NV_T* nv = nullptr;
        ASSERT_EQ(1, m2mb_nv_init(&nv, keep, &told));
        body(modem, nv);
    });
}

TEST(Nv, MovesItemsInPieces) {
    run([](Modem& modem, M2MB_NV_T* nv) {
        std::string buffer(1500, '\0');
        EXPECT_EQ(1, m2mb_nv_read(nv, 50200, 1500, buffer.data()));
        EXPECT_EQ(0, m2mb_nv_write(nv, 50155, 2, "ab")) << "one at a time";
        EXPECT_EQ(0, m2mb_nv_deinit(nv));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ((std::vector<Told>{{M2MB_NV_READ, 50200, 1, 1500}}), told);
        EXPECT_EQ(content_of(50200), buffer);
        EXPECT_EQ((std::vector<std::uint32_t>{1024, 476}), modem.pieces);

        told.clear();
        modem.pieces.clear();
        EXPECT_EQ(1, m2mb_nv_write(nv, 50155, 1100, buffer.data()));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ((std::vector<Told>{{M2MB_NV_WRITTEN, 50155, 1, 0}}), told);
        EXPECT_EQ(buffer.substr(0, 1100), modem.written);
        EXPECT_EQ(1, m2mb_nv_deinit(nv));
        EXPECT_EQ(0, m2mb_nv_deinit(nv));
        EXPECT_EQ(0, m2mb_nv_read(nv, 50200, 1, buffer.data()));
    });
}

TEST(Nv, TwoReadsDoNotMix) {
    run([](Modem&, M2MB_NV_T* nv) {
        M2MB_NV_T* other = nullptr;
        ASSERT_EQ(1, m2mb_nv_init(&other, keep, &told));
        std::string first(1500, '\0'), second(1500, '\0');
        EXPECT_EQ(1, m2mb_nv_read(nv, 50200, 1500, first.data()));
        EXPECT_EQ(1, m2mb_nv_read(other, 50155, 1500, second.data()));
        testing_kernel::sleep_ms(200);
        EXPECT_EQ(content_of(50200), first);
        EXPECT_EQ(content_of(50155), second);
    });
}

TEST(Nv, RefusesWhatItDoesNotServe) {
    run([](Modem&, M2MB_NV_T* nv) {
        char byte = 0;
        EXPECT_EQ(-1, m2mb_nv_read(nv, 12345, 1, &byte));
        EXPECT_EQ(-1, m2mb_nv_write(nv, 12345, 1, &byte));
        EXPECT_EQ(0u, m2mb_nv_get_size(nv, 12345));
        EXPECT_EQ(1500u, m2mb_nv_get_size(nv, 2843));
        EXPECT_EQ(-1, m2mb_nv_read(nv, 2843, 1501, &byte));
        EXPECT_EQ(0, m2mb_nv_init(&nv, nullptr, nullptr));
        EXPECT_TRUE(told.empty());
    });
}

TEST(Nv, ReportsWhatTheModemDidNotDo) {
    run([](Modem& modem, M2MB_NV_T* nv) {
        std::string buffer(1500, '.');
        modem.excess = 1;  // more than the buffer has room for
        EXPECT_EQ(1, m2mb_nv_read(nv, 50200, 5, buffer.data()));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ((std::vector<Told>{{M2MB_NV_READ, 50200, 0, 0}}), told);
        EXPECT_EQ(std::string(1500, '.'), buffer);

        told.clear();
        modem.pieces.clear();
        modem.last_error = 5;  // of the second piece
        EXPECT_EQ(1, m2mb_nv_write(nv, 50200, 1500, buffer.data()));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ((std::vector<Told>{{M2MB_NV_WRITTEN, 50200, 0, 0}}), told);

        told.clear();
        closes_itself = true;
        EXPECT_EQ(1, m2mb_nv_write(nv, 50200, 5, buffer.data()));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(1u, told.size());
        EXPECT_EQ(0, m2mb_nv_write(nv, 50200, 5, buffer.data()));
    });
}

TEST(Nv, StaysOpenWhileASizeIsUnanswered) {
    run([](Modem& modem, M2MB_NV_T* nv) {
        modem.next_answer(9, {modem::Mishap::kLost});
        std::uint32_t size = 1;
        testing_kernel::spawn("asks", 90, [&] { size = m2mb_nv_get_size(nv, 2843); });
        testing_kernel::sleep_ms(50);
        EXPECT_EQ(0, m2mb_nv_deinit(nv));
        testing_kernel::sleep_ms(3000);
        EXPECT_EQ(0u, size);
        EXPECT_EQ(1, m2mb_nv_deinit(nv));
    });
}

}  // namespace
