#include <gtest/gtest.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/services/utils/crc.h"
#include "core/services/utils/queue.h"
#include "core/services/utils/qw.h"
#include "platform/testing/fatal.h"

namespace {

// ---- Cyclic redundancy checks

constexpr std::string_view kDigits = "123456789";
constexpr std::uint8_t kBytes[] = {0xAB, 0xCD, 0x12, 0x34, 0x00, 0xFF, 0x80, 0x01, 0x7E};

TEST(Crc, KnownValues) {
    EXPECT_EQ(crc_16_calc(kDigits.data(), 72), 0xD64E);
    EXPECT_EQ(crc_16_l_calc(kDigits.data(), 72), 0x906E);
    EXPECT_EQ(crc_32_calc(kDigits.data(), 72, 0), 0x89A1897Fu);
    EXPECT_EQ(crc_30_calc(kDigits.data(), 0), 0u);
    EXPECT_EQ(crc_16_calc(kDigits.data(), 0), 0);
    EXPECT_EQ(crc_16_l_calc(kDigits.data(), 0), 0);
}

// Bit by bit, straight from the polynomial.
std::uint32_t slow_crc_30(const std::uint8_t* data, unsigned bits) {
    std::uint32_t value = 0x3FFFFFFF;
    for (unsigned i = 0; i < bits; ++i) {
        const bool bit = (data[i / 8] >> (7 - i % 8) & 1) != 0;
        const bool top = (value >> 29 & 1) != 0;
        value = value << 1 & 0x3FFFFFFF;
        if (bit != top) value ^= 0x6030B9C7 & 0x3FFFFFFF;
    }
    return ~value & 0x3FFFFFFF;
}

TEST(Crc, ThirtyBitsAtEveryLength) {
    for (unsigned bits = 0; bits <= 72; ++bits) {
        EXPECT_EQ(crc_30_calc(kBytes, bits), slow_crc_30(kBytes, bits)) << bits;
    }
}

TEST(Crc, ALengthInBitsEndsInsideAByte) {
    const std::uint8_t high[] = {0xAB, 0xCD}, high_other[] = {0xAB, 0xC0};
    EXPECT_EQ(crc_16_calc(high, 12), 0x88AD);
    EXPECT_EQ(crc_16_calc(high_other, 12), 0x88AD);
    const std::uint8_t low_other[] = {0xAB, 0x0D};
    EXPECT_EQ(crc_16_l_calc(high, 12), crc_16_l_calc(low_other, 12));
    EXPECT_NE(crc_16_l_calc(high, 12), crc_16_l_calc(high_other, 12));
}

TEST(Crc, StepsGoOnWhereTheLastOneEnded) {
    for (unsigned split = 0; split <= 9; ++split) {
        const std::uint8_t* rest = kBytes + split;
        const unsigned left = 9 - split;
        EXPECT_EQ(crc_30_step(crc_30_step(0, kBytes, 8 * split), rest, 8 * left),
                  crc_30_calc(kBytes, 72));
        EXPECT_EQ(crc_16_step(crc_16_step(0, kBytes, split), rest, left), crc_16_calc(kBytes, 72));
        EXPECT_EQ(crc_16_l_step(crc_16_l_step(0, kBytes, split), rest, left),
                  crc_16_l_calc(kBytes, 72));
        EXPECT_EQ(crc_32_calc(rest, 8 * left, crc_32_calc(kBytes, 8 * split, 5)),
                  crc_32_calc(kBytes, 72, 5));
    }
}

TEST(Crc, ARecordWithItsCheckBytesGivesTheKnownRest) {
    std::string record(kDigits);
    const std::uint16_t check = crc_16_l_calc(record.data(), 72);
    record += static_cast<char>(check);
    record += static_cast<char>(check >> 8);
    EXPECT_EQ(crc_16_l_step(0, record.data(), record.size()), 0x0F47);
}

// ---- Quad words

TEST(Qw, CarriesBorrowsAndShiftsAcrossTheWords) {
    const struct {
        const char* what;
        void (*act)(std::uint32_t* q);
        std::uint64_t before, after;
    } cases[] = {
        {"add", [](std::uint32_t* q) { qw_add_u32(q, 1); }, 0x2'FFFFFFFF, 0x3'00000000},
        {"sub", [](std::uint32_t* q) { qw_sub_u32(q, 1); }, 0x2'00000000, 0x1'FFFFFFFF},
        {"add itself", [](std::uint32_t* q) { qw_add(q, q, q); }, 0x1'80000000, 0x3'00000000},
        {"subtract itself", [](std::uint32_t* q) { qw_subtract(q, q, q); }, 0x1'80000000, 0},
        {"mul", [](std::uint32_t* q) { qw_mul_u32(q, q, 0x10); }, 0xF1'80000000, 0xF18'00000000},
        {"left", [](std::uint32_t* q) { qw_shift(q, 4); }, 0x1'80000001, 0x18'00000010},
        {"right", [](std::uint32_t* q) { qw_shift(q, -4); }, 0x18'00000010, 0x1'80000001},
        {"not at all", [](std::uint32_t* q) { qw_shift(q, 0); }, 0x18'00000010, 0x18'00000010},
        {"all out", [](std::uint32_t* q) { qw_shift(q, 64); }, 0x18'00000010, 0},
        {"all out", [](std::uint32_t* q) { qw_shift(q, INT32_MIN); }, 0x18'00000010, 0},
    };
    for (const auto& test : cases) {
        qword q = {static_cast<std::uint32_t>(test.before),
                   static_cast<std::uint32_t>(test.before >> 32)};
        test.act(q);
        EXPECT_EQ(std::uint64_t{qw_get_hi(q)} << 32 | qw_get_lo(q), test.after) << test.what;
    }
}

TEST(Qw, DividesAndComparesUnsigned) {
    qword a, b, result;
    qw_set(a, 0x80000000, 7);
    qw_set(b, 0x80000000, 0x80000000);
    EXPECT_EQ(qw_compare(a, b), -1);
    EXPECT_EQ(qw_compare(b, a), 1);
    qw_copy(b, a);
    EXPECT_EQ(qw_compare(a, b), 0);
    EXPECT_EQ(qw_div_u16(result, a, 0x10), 7);
    EXPECT_EQ(qw_get_hi(result), 0x08000000u);
    EXPECT_EQ(qw_shift_right(result, a, 2), 3);
    EXPECT_EQ(qw_get_lo(result), 1u);
    EXPECT_EQ(qw_shift_right(result, a, 64), 7);
    EXPECT_EQ(qw_get_hi(result), 0u);
}

TEST(BoundedCopy, KnowsItsDestination) {
    char to[] = "abcdef";
    EXPECT_EQ(memcpy_bounded(to, 3, "12345", 5), 3u);
    EXPECT_STREQ(to, "123def");
    EXPECT_EQ(memcpy_bounded(to, 3, "12345", 0), 0u);
    EXPECT_EQ(memmove_bounded(to + 1, 5, to, 4), 4u);
    EXPECT_STREQ(to, "1123df");
}

TEST(ServicesDeath, NullPointersAndAZeroDivisor) {
    qword q = {1, 1};
    EXPECT_FATAL(crc_16_calc(nullptr, 0), "crc:357:");
    EXPECT_FATAL(crc_32_calc(nullptr, 0, 0), "crc:797:");
    EXPECT_FATAL(qw_add(q, q, nullptr), "qw:408:");
    EXPECT_FATAL(qw_div_u16(q, q, 0), "qw:");
    EXPECT_FATAL(q_put(nullptr, nullptr), "queue:");
}

// ---- Queues

struct Item {
    q_link_type link;
    int number;
};

class Queue : public testing::Test {
  protected:
    Queue() {
        q_init(&queue);
        q_init(&other);
        for (int i = 0; i < 6; ++i) {
            items[i].number = i;
            q_link(&items[i], &items[i].link);
        }
    }
    void put(std::initializer_list<int> numbers, q_type& q) {
        for (const int i : numbers) q_put(&q, &items[i].link);
    }
    // What the queue holds, checked from both ends.
    static std::vector<int> numbers(q_type& q) {
        std::vector<int> result;
        q_link_type* last = &q.link;
        for (q_link_type* at = q.link.next; at != &q.link; at = at->next) {
            result.push_back(reinterpret_cast<Item*>(at)->number);
            last = at;
        }
        EXPECT_EQ(q.tail, last);
        EXPECT_EQ(q_cnt(&q), static_cast<int>(result.size()));
        return result;
    }
    static int number(void* item) {
        return item == nullptr ? -1 : static_cast<Item*>(item)->number;
    }

    q_type queue, other;
    Item items[6];
};
using Numbers = std::vector<int>;

TEST_F(Queue, FirstInFirstOut) {
    EXPECT_EQ(q_get(&queue), nullptr);
    EXPECT_EQ(q_last_get(&queue), nullptr);
    EXPECT_EQ(q_check(&queue), nullptr);
    put({0}, queue);
    EXPECT_EQ(number(q_get(&queue)), 0);
    EXPECT_EQ(items[0].link.next, nullptr);
    put({1, 2, 3}, queue);
    EXPECT_EQ(number(q_check(&queue)), 1);
    EXPECT_EQ(number(q_last_check(&queue)), 3);
    EXPECT_EQ(number(q_next(&queue, &items[2].link)), 3);
    EXPECT_EQ(q_next(&queue, &items[3].link), nullptr);
    EXPECT_EQ(number(q_last_get(&queue)), 3);
    EXPECT_EQ(numbers(queue), (Numbers{1, 2}));
}

TEST_F(Queue, InsertsAndDeletesAnywhere) {
    put({0, 1, 2}, queue);
    q_insert(&queue, &items[3].link, &items[0].link);
    q_insert(&queue, &items[4].link, &items[2].link);
    EXPECT_EQ(numbers(queue), (Numbers{3, 0, 1, 4, 2}));
    EXPECT_TRUE(q_delete_ext(&queue, &items[2].link));
    EXPECT_FALSE(q_delete_ext(&queue, &items[2].link));
    q_delete(&queue, &items[0].link);
    EXPECT_EQ(numbers(queue), (Numbers{3, 1, 4}));
    EXPECT_FATAL(q_insert(&queue, &items[0].link, &items[2].link), "queue:");
}

TEST_F(Queue, MovesAllItemsOfAnother) {
    put({0, 1}, queue);
    put({2, 3, 4}, other);
    q_m_put(&queue, &other);
    EXPECT_EQ(numbers(queue), (Numbers{0, 1, 2, 3, 4}));
    EXPECT_EQ(numbers(other), Numbers{});
    q_m_put(&queue, &other);
    q_m_put(&queue, &queue);
    put({5}, other);
    EXPECT_EQ(numbers(queue), (Numbers{0, 1, 2, 3, 4}));
    EXPECT_EQ(numbers(other), Numbers{5});
}

TEST_F(Queue, FindsAndDeletesByComparison) {
    const q_compare is_odd = [](void* item, void*) { return number(item) % 2; };
    const q_compare is = [](void* item, void* wanted) -> int {
        return number(item) == *static_cast<int*>(wanted);
    };
    const q_action mark = [](void* item, void* by) {
        static_cast<Item*>(item)->number += *static_cast<int*>(by);
    };
    int wanted = 4, hundred = 100;
    put({0, 1, 2, 3, 4}, queue);
    EXPECT_EQ(number(q_linear_search(&queue, is, &wanted)), 4);
    EXPECT_EQ(number(q_linear_delete_cb(&queue, is, &wanted, mark, &hundred)), 104);
    EXPECT_EQ(q_linear_delete_cb(&queue, is, &wanted, mark, &hundred), nullptr);
    EXPECT_EQ(q_linear_delete_cb(&queue, nullptr, nullptr, nullptr, nullptr), nullptr);
    q_linear_delete(&queue, is_odd, &hundred, mark);
    EXPECT_EQ(items[1].number, 101);
    EXPECT_EQ(numbers(queue), (Numbers{0, 2, 3}));
}

}  // namespace
