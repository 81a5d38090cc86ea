#include "core/services/diag/diagcomm/diagcomm.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/debugtools/dog/dog.h"
#include "core/kernel/testing.h"
#include "core/services/diag/diagcomm/pools.h"
#include "core/services/diag/diagcomm/testing.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/timer/testing.h"

namespace {

using testing_diagcomm::host;

// The body is the diagnostic task.
void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_timer::start();
        dog_init();
        diag_signals_init();
        sio_register_driver(&testing_diagcomm::kPort);
        diagcomm_sio_init();
        body();
    });
}

TEST(Diagcomm, PoolsHoldTheirItems) {
    run([] {
        constexpr struct {
            diagdsm_pool pool;
            unsigned items, bytes;
        } kPools[] = {{kDiagdsmHostReceive, 13, 2048},    {kDiagdsmHostTransmit, 13, 8192},
                      {kDiagdsmPeripheral, 13, 8192},     {kDiagdsmDuplicates1, 30, 0},
                      {kDiagdsmControlReceive, 5, 2048},  {kDiagdsmCommand, 5, 2048},
                      {kDiagdsmCommandReceive, 13, 2048}, {kDiagdsmCommandTransmit, 13, 2048},
                      {kDiagdsmDuplicates2, 15, 0},       {kDiagdsmDuplicates3, 30, 0}};
        for (const auto& [pool, items, bytes] : kPools) {
            EXPECT_EQ(diagdsm_get(pool).item_count, items);
            EXPECT_EQ(diagdsm_get(pool).item_size, bytes);
        }
    });
}

TEST(Diagcomm, OpensAndCloses) {
    run([] {
        host.refused_opens = 1;
        EXPECT_FALSE(diagcomm_sio_open(0x102));
        EXPECT_FALSE(diagbuf_get_port()->connected());
        host.calls.clear();
        EXPECT_TRUE(diagcomm_sio_open(0x102));
        EXPECT_EQ(host.calls, "open 8 0 10 4 6 49 ");
        EXPECT_TRUE(diagbuf_get_port()->connected());

        host.calls.clear();
        EXPECT_TRUE(diagcomm_sio_open(0x102));
        EXPECT_EQ(host.calls, "close open 8 0 10 4 6 49 ");
        host.calls.clear();
        diagcomm_sio_close();
        EXPECT_EQ(host.calls, "flush close ");
        EXPECT_FALSE(diagbuf_get_port()->connected());
    });
}

TEST(Diagcomm, HoldsTheServiceOffWhenItsPoolIsNearlyEmpty) {
    run([] {
        diagcomm_sio_open(0x102);
        host.reads = false;
        diagbuf_port& port = *diagbuf_get_port();
        while (!port.buffer(kDiagbufRing).empty()) port.send(kDiagbufRing, 10);
        EXPECT_EQ(host.waiting.size(), 11u);  // two are left: the level is passed with the 11th
        EXPECT_EQ(diagcomm_sio_drop_count(kDiagbufRing), 1u);

        osal_reset_sigs(&diag_thread, ~0U);
        for (int i = 0; i < 2; ++i) host.read_one();
        EXPECT_TRUE(port.buffer(kDiagbufRing).empty());
        EXPECT_FALSE(diag_signal_waits(kDiagFlowOn));
        host.read_one();
        EXPECT_TRUE(diag_signal_waits(kDiagFlowOn));
        EXPECT_EQ(port.buffer(kDiagbufRing).size(), 8192u);
        diagcomm_sio_reset_counts();
        EXPECT_EQ(diagcomm_sio_drop_count(kDiagbufRing), 0u);
    });
}

TEST(Diagcomm, WhatIsNotSentGoesWithTheHost) {
    run([] {
        diagcomm_sio_open(0x102);
        host.reads = false;
        diagbuf_port& port = *diagbuf_get_port();
        const std::uint32_t session = port.session();
        port.buffer(kDiagbufResponses);
        port.buffer(kDiagbufResponses);
        port.send(kDiagbufResponses, 5);
        EXPECT_EQ(dsm_length_packet(host.waiting.at(0)), 8197u);
        host.read_one();

        port.buffer(kDiagbufResponses);
        host.connect(false);
        EXPECT_TRUE(diag_signal_waits(kDiagPortEvent));
        EXPECT_NE(port.session(), session);
        EXPECT_FALSE(port.connected());
        port.send(kDiagbufResponses, 5);
        EXPECT_FALSE(diagcomm_sio_conn_changed());
        EXPECT_EQ(host.waiting.size(), 0u);
        EXPECT_EQ(diagdsm_get(kDiagdsmHostTransmit).free_count, 13);

        // Also when the next one is there at once.
        host.connect(true);
        dsm_item_type* packet = dsm_new_buffer(&diagdsm_get(kDiagdsmHostTransmit));
        dsm_enqueue(host.stream.tx_queue, &packet);
        host.connect(false);
        host.connect(true);
        EXPECT_TRUE(diagcomm_sio_conn_changed());
        EXPECT_EQ(diagdsm_get(kDiagdsmHostTransmit).free_count, 13);
    });
}

TEST(Diagcomm, WhatWasBegunInAnotherFramingIsNotSent) {
    run([] {
        diagcomm_sio_open(0x102);
        diagbuf_port& port = *diagbuf_get_port();
        port.buffer(kDiagbufRing);
        diagbuf_set_framing(diagbuf_framing::kVersion);
        port.send(kDiagbufRing, 5);
        EXPECT_EQ(host.received, "");
        port.buffer(kDiagbufRing);
        port.send(kDiagbufRing, 5);
        EXPECT_EQ(host.received.size(), 5u);
    });
}

}  // namespace
