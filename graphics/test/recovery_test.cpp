// The GPU doesn't get on.

#include "graphics/core/events.h"
#include "graphics/test/host.h"
#include "graphics/work/scheduler.h"

namespace graphics_test {
namespace {

using testing::Contains;
using testing::Not;
using testing::StartsWith;

struct Recovery : Graphics, testing::Test {
    Recovery() {
        config->power_management_1 = config->power_management_2 = 1;
        config->performance_states = 6;
        config->hang_detection = config->check_interval = 1;
        config->progress_period = 24000; // a millisecond
        power->period = 1000;
        power->power_controller.result = power->utilisation.result_override = 300;
        boot();
        queue(record->control_queue, {});
        kick();
        if (!host.wait([&] { return power->power_ups == 1; }))
            throw std::runtime_error("the GPU doesn't come up");
    }

    /// A slot works, as far as the firmware can see.
    void occupy_vertex_slot() {
        kqoDataMasterScheduler& vertex = scheduler(DataMaster::vertex);
        vertex.slot_groups[0] = 3;
        vertex.active_slots = 1;
        view(record->vertex)->slots[0].flag_a = 1;
    }
    void fault(std::uint32_t requestor, std::uint32_t context) {
        gpu[gpu::page_fault.offset] = 1 | requestor << 8 | context << 16;
        gpu[gpu::interrupt_status.offset] = gpu::interrupt::fault;
        wrapper.interrupt(interrupt_line::gpu).set(true);
    }
    bool wait_for_reset() {
        return host.wait([&] { return map_requests->reset_request == 1; });
    }
    const wire::EventRecord& last_event() {
        const std::uint32_t write = view(record->events.control)->write;
        return view(record->events.records)[(write + 255) % 256];
    }
};

TEST_F(Recovery, APageFaultNamesItsSlot) {
    map_requests->token = 0x77;
    auto& pixel = *view(record->pixel);
    pixel.slots[0].state = pixel.slots[2].state = 1;
    // Each slot has an address space of its own.
    gpu.on_write(gpu::pixel_slot.offset,
                 [&](std::uint64_t slot) { gpu[gpu::pixel_context.offset] = (slot + 10) << 8; });
    fault(0xff, 12);
    ASSERT_TRUE(wait_for_reset());
    EXPECT_EQ(status->state, 2u);
    EXPECT_EQ(status->fault_valid, 1u);
    EXPECT_EQ(status->data_master, 1u);
    EXPECT_EQ(status->slot, 2u);
    EXPECT_EQ(last_event().type, 4u);
    EXPECT_EQ(last_event().token, 0x77u);
    EXPECT_EQ(map_requests->token, 0x78u);

    // What the host says now waits until the firmware listens again.
    send(wire::HostMessage::Type::kick, 1);
    run_for(100);
    const std::uint32_t before = view(record->control_queue.control)->read;
    queue(record->control_queue, {});
    map_requests->reset_acknowledge = 1;
    ASSERT_TRUE(host.wait([&] { return map_requests->reset_acknowledge == 0; }));
    run_for(1500);
    EXPECT_EQ(view(record->control_queue.control)->read, before) << "the GPU isn't used any more";
    EXPECT_EQ(power->performance_state, 0u);
}

TEST_F(Recovery, AnUnexpectedRequestorIsLogged) {
    fault(6, 0);
    ASSERT_TRUE(wait_for_reset());
    EXPECT_EQ(status->fault_valid, 0u);
    EXPECT_THAT(log(), Contains("Unexpected page fault requestor (6)"));
}

TEST_F(Recovery, RegistersThatStandStillLeadToAReset) {
    occupy_vertex_slot();
    ASSERT_TRUE(wait_for_reset());
    EXPECT_EQ(status->vertex_failures, 1u);
    EXPECT_EQ(status->pixel_failures, 0u);
    EXPECT_EQ(status->hang_valid, 1u);
    EXPECT_EQ(status->data_master, 0u);
    EXPECT_EQ(status->slot, 0u);
    EXPECT_EQ(last_event().type, 4u);
}

TEST_F(Recovery, MovingOnesDoNot) {
    gpu.on_write(gpu::read_selector.offset, [&](std::uint64_t) { ++gpu[gpu::read_value.offset]; });
    occupy_vertex_slot();
    run_for(100'000);
    EXPECT_EQ(map_requests->reset_request, 0u);
    EXPECT_EQ(status->state, 0u);
    EXPECT_THAT(log(), Not(Contains(StartsWith("ERROR"))));
}

} // namespace
} // namespace graphics_test
