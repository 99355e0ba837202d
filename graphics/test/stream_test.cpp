// The command-stream processor, with streams written word by word.

#include "graphics/test/work.h"
#include "graphics/wire/stream.h"
#include "graphics/work/command_processor.h"
#include "graphics/work/scheduler.h"

namespace graphics_test {
namespace {

using namespace wire;
using std::uint32_t, std::uint64_t;
using testing::ElementsAre;
using Write = Graphics::Write;

// As a source, number 2 stands for an operand that follows in the stream, while 0 and 1 are the
// registers that the streams calculate with. What a test wants to see goes to scratch, where
// process() looks for it.
constexpr uint32_t immediate = 2, scratch = 0x1e000; ///< registers without a meaning

// Builds a stream by chained calls. The words come first, so the address of a Stream is also that
// of its first command. It has to start zeroed, as make() leaves it, because put() appends at
// size.
struct Stream {
    std::array<uint32_t, 100> words;
    std::size_t size;

    // An operand's type decides its length: 0u takes one word, uint64_t{0} or a pointer takes two.
    // A literal of the wrong type would shift everything behind it.
    template <typename... Operands>
    Stream& operator()(uint32_t header, Operands... operands) {
        put(header), (put(operands), ...);
        return *this;
    }
    /// One that has room for its header.
    Stream& record(uint32_t header, const auto& command) {
        // The record's own first word is the header's place, so the header is written after the
        // copy, which would otherwise overwrite it.
        const std::size_t first = size;
        put(command);
        words[first] = header;
        return *this;
    }
    // ALU operation 0 is AND and 1 is OR: AND with zero clears the register, then OR brings in the
    // value, whatever was there before.
    Stream& set(uint32_t reg, uint64_t value) {
        (*this)(KQO_CMD_ALU | 0 << 19 | reg << 23 | immediate << 27 | reg << 31, uint64_t{0});
        return (*this)(KQO_CMD_ALU | 1 << 19 | reg << 23 | immediate << 27 | reg << 31, value);
    }
    Stream& show(uint32_t reg) { return (*this)(KQO_CMD_WRITE_REG64 | reg << 8 | scratch << 12); }
    Stream& say(uint32_t value) {
        return (*this)(KQO_CMD_WRITE_REG32 | immediate << 8 | scratch << 12, value);
    }
    // The mask is relative to the slot that the stream gets: wait(0x10) is met by event 0x10 in
    // slot 0, by 0x20 in slot 1 and by 0x40 in slot 2.
    Stream& wait(uint32_t events) { return (*this)(KQO_CMD_WAIT_EVENTS | events << 6); }

  private:
    template <typename T>
    void put(T value) {
        // A 64-bit operand may start at an odd word, so its bytes are copied rather than stored
        // through a pointer that could be misaligned.
        std::memcpy(&words.at(size), &value, sizeof value);
        size += sizeof value / 4;
    }
};

struct Streams : Work {
    kqoDataMasterScheduler& pixel = scheduler(Scheduler::pixel);

    Stream& stream() { return make<Stream>(); }
    // Closes the program, so commands appended later would not be reached. Lower priority numbers
    // are served first, and slots is a mask: 7 admits all three pixel slots.
    void queue(uint32_t number, Stream& program, uint32_t priority = 0, uint32_t slots = 7) {
        program(end_of_stream);
        pixel.queues[number] = {address(&program), address(&program), 0, slots, nullptr};
        pixel.queue_priority[number] = priority;
        pixel.queue_slot_mask[number] = &(make<u32>() = slots);
        pixel.ready_queues |= 1u << number;
    }
    /// What the streams have shown or said.
    std::vector<uint64_t> process(uint32_t events = 0) {
        // Events join those still pending from earlier calls, so one can arrive before its stream
        // is able to use it.
        kqoGPUEvents |= events;
        graphics->writes.clear();
        kqoProcessCommand();
        std::vector<uint64_t> values;
        // The order of the writes is kept, which lets a test see how streams interleave. Writes to
        // other offsets, such as scratch + 8, are passed over.
        for (const auto& [offset, value] : graphics->writes)
            if (offset == scratch) values.push_back(value);
        return values;
    }
    // Reuses queue 0, so the program that was there before must have ended.
    std::vector<uint64_t> process(Stream& program) {
        queue(0, program);
        return process();
    }
};

TEST_F(Streams, Calculate) {
    run([&] {
        // As a shift count 0x46 is taken modulo 64: 70 becomes 6, so a << 6 loses the top bits and
        // leaves 0x3f00. Operation 5 leaves its target as it was, which is why register 0 is
        // preset.
        constexpr uint64_t a = 0xf0000000000000fc, b = 0x46, before = 0x1234;
        const uint64_t results[] = {0x44,  0xf0000000000000fe, 0xf0000000000000ba, a >> 6, 0x3f00,
                                    before};
        for (uint32_t operation = 0; operation < std::size(results); ++operation)
            EXPECT_THAT(
                process(stream()
                            .set(0, before)
                            .set(1, a)(KQO_CMD_ALU | operation << 19 | 1 << 23 | immediate << 27, b)
                            .show(0)),
                ElementsAre(results[operation]));
        // Here both sources are registers: 1 << 4 gives 0x10 in register 0. Adding 0xffff gives
        // 0x1000f in register 1; a sign-extended immediate would give 0xf.
        EXPECT_THAT(process(stream()
                                .set(0, 1)
                                .set(1, 4)(KQO_CMD_ALU | 4 << 19 | 1 << 27)(KQO_CMD_ADD_IMMEDIATE |
                                                                            0xffff << 11 | 1u << 31)
                                .show(1)),
                    ElementsAre(0x1000f));
    });
}

TEST_F(Streams, MoveValuesBetweenMemoryAndRegisters) {
    run([&] {
        auto& memory = make<std::array<uint64_t, 5>>();
        constexpr uint64_t wide = 0x1122334455667788;
        Stream& program = stream();
        program(KQO_CMD_STORE_MEM64 | immediate << 28, &memory[0], wide);
        program(KQO_CMD_LOAD_MEM32 | 1u << 31, &memory[0]).show(1);
        program(KQO_CMD_STORE_MEM32 | 1 << 28, &memory[1]);
        program.set(0, address(&memory));
        // Offset 20 is the upper half of memory[2], which therefore reads as 7 << 32 in the 64-bit
        // load from offset 16.
        program(KQO_CMD_STORE_INDEXED | immediate << 24, 20u, 7u);
        program(KQO_CMD_LOAD_INDEXED | 1 << 27 | 1u << 31, 16u).show(1);
        program(KQO_CMD_STORE_INDEXED | 1 << 24 | 1u << 31, 24u);
        program(KQO_CMD_COPY_REGS | 1 << 7, &memory[0], scratch + 8, 0u);
        // Mask and expected value: the top byte of the copied value is 0x11 and its low byte 0x88,
        // so both polls end at once. A copy of only 32 bits would fail the first.
        program(KQO_CMD_POLL_REG64 | (scratch + 8) << 12, uint64_t{0xff} << 56,
                uint64_t{0x11} << 56);
        program(KQO_CMD_POLL_REG32 | (scratch + 8) << 12, 0xffu, 0x88u);
        // Just the low byte, 0xcd, is written, turning 0x55667788 into 0x556677cd and leaving the
        // upper half for the copy back to memory[4].
        program(KQO_CMD_WRITE_REG8 | immediate << 8 | (scratch + 8) << 12, 0xabcdu);
        program(KQO_CMD_READ_REG32 | (scratch + 8) << 12).show(0);
        program(KQO_CMD_COPY_REGS | 1 << 6 | 1 << 7, &memory[4], scratch + 8, 0u);
        // A Stream serves as a plain list here, its first offset in the header's place. It needs
        // no end, as the command carries the count of 2.
        program(KQO_CMD_WRITE_REG_LIST | 2 << 24, &stream()(scratch, 1u, scratch, 2u));
        program(KQO_CMD_WRITE_REG_LIST | 2 << 22 | 2 << 24,
                &stream()(scratch, wide, scratch, wide + 1));
        EXPECT_THAT(process(program),
                    ElementsAre(0x55667788, 7ull << 32, 0x556677cd, 1, 2, wide, wide + 1));
        EXPECT_THAT(memory,
                    ElementsAre(wide, 0x55667788, 7ull << 32, 7ull << 32, 0x11223344556677cd));
    });
}

TEST_F(Streams, ReachPhysicalMemory) {
    u32* word = nullptr;
    // The page has to come from the host before the firmware runs, so run() must follow this
    // assignment.
    set_up = [&](Graphics& host) { word = reinterpret_cast<u32*>(host.make_page()); };
    run([&] {
        Stream& program = stream();
        program(KQO_CMD_MAP_REGION | 1 << 6 | 0x41b << 14 | 1 << 28 | 1 << 29,
                graphics->physical_of(word));
        // The mapped address arrives in register 1, which is the base of the store: offset 4 is
        // word[1], checked below through the host's own pointer.
        const uint64_t mapped =
            process(program(KQO_CMD_STORE_INDEXED | immediate << 24 | 1 << 28, 4u, 77u).show(1))
                .at(0);
        EXPECT_THAT(process(stream()(KQO_CMD_MAP_REGION | 1 << 6 | 1 << 29, mapped).show(1)),
                    ElementsAre(0));
        EXPECT_EQ(errors(), 0u);
    });
    EXPECT_EQ(word[1], 77u);
}

TEST_F(Streams, Branch) {
    run([&] {
        constexpr uint32_t conditional = 1 << 7;
        Stream& called = stream().say(50)(KQO_CMD_RETURN | 1u << 31).say(51)(KQO_CMD_RETURN);
        Stream& program = stream();
        // The target is in bytes from the start: 12 is the fourth word, just behind say(99). The
        // five bare numbers from there on are run as commands and have no visible effect.
        program(KQO_CMD_JUMP_ABSOLUTE | 12 << 8).say(99)(0)(41)(47)(52)(63).set(0, 4);
        program.show(0)(KQO_CMD_ALU | 3 << 19 | immediate << 27,
                        uint64_t{1})(KQO_CMD_TEST | 1u << 31);
        // Counted from the jump's own header, 20 bytes back is show(0). The loop shows 4, 2 and 1,
        // and falls through once the shift leaves 0.
        program(KQO_CMD_JUMP_RELATIVE | conditional | -20u << 8);
        // The condition is false now, so the first call is skipped. The second runs past the
        // conditional return and says 50 and 51. The opposite test then makes it true: the last
        // call is taken and returns after 50.
        program(KQO_CMD_CALL | 1 << 30, &called)(KQO_CMD_CALL, &called);
        program(KQO_CMD_TEST)(KQO_CMD_CALL | 1 << 30, &called);
        EXPECT_THAT(process(program), ElementsAre(4, 2, 1, 50, 51, 50));
    });
}

TEST_F(Streams, APollEndsWhenTheGpuIsHalted) {
    run([&] {
        kqoGPUHalted = true;
        // With a mask of 0 the poll can't ever see 1, so only the halt lets the stream go on.
        EXPECT_THAT(process(stream()(KQO_CMD_POLL_REG32 | scratch << 12, 0u, 1u).say(1)),
                    ElementsAre(1));
    });
}

TEST_F(Streams, GetSlotsByPriorityAndEndInOrderWithinAGroup) {
    run([&] {
        // Streams 2, 3 and 4 take slots 0, 1 and 2. Stream 0 has to wait for a free slot, and
        // stream 1, with all ones, doesn't start even when slots are free at the end.
        const uint32_t priorities[] = {5, ~0u, 3, 3, 4};
        for (uint32_t i = 0; i < std::size(priorities); ++i)
            queue(i, stream().say(i).wait(0x10).say(10 + i), priorities[i]);
        EXPECT_THAT(process(), ElementsAre(2, 3, 4));
        EXPECT_THAT(process(0x20), ElementsAre()) << "slot 1 is behind slot 0";
        // Without this, stream 0 would take the slot that stream 4 gives up and its 0 would appear
        // here.
        pixel.hold_new_work = 1;
        EXPECT_THAT(process(0x40), ElementsAre(14));
        pixel.hold_new_work = 0;
        // Event 0x20 came earlier, so 0x10 alone lets slot 0 finish and then slot 1 behind it.
        EXPECT_THAT(process(0x10), ElementsAre(12, 13, 0));
        EXPECT_EQ(kqoGPUEvents, 0u);
    });
}

TEST_F(Streams, OneMayEndTheTurnOfItsDataMaster) {
    run([&] {
        // The flagged end comes before the plain one that queue() appends, and it puts off stream
        // 1 to the next call although slots are free.
        queue(0, stream().say(1)(end_of_stream | 1u << 31));
        queue(1, stream().say(2));
        EXPECT_THAT(process(), ElementsAre(1));
        EXPECT_THAT(process(), ElementsAre(2));
    });
}

TEST_F(Streams, ARenderWaitsForTheSaveOfItsOwnSlotOnly) {
    run([&] {
        FinishPixel finish{};
        make_for(finish.waits_for_save) = 1;
        make_for(finish.is_partial);
        make_for(finish.renders_done);
        make_for(finish.completion.target);
        finish.completion.value = 9;
        finish.status.address = address(&pixel_record().slots);
        // The record is copied into the stream here, so its fields must be complete by now. Its
        // pointers still lead to the same words, which are read below.
        EXPECT_THAT(process(stream().record(KQO_CMD_FINISH_PIXEL, finish).say(1)), ElementsAre());
        // Bits 25 and 26 belong to the other two slots. They must neither release this render nor
        // be used up by it.
        EXPECT_THAT(process(6 << 24), ElementsAre());
        EXPECT_THAT(process(1 << 24), ElementsAre(1));
        EXPECT_EQ(kqoGPUEvents, 6u << 24);
        EXPECT_EQ(*finish.completion.target, 9u);
        EXPECT_EQ(*finish.renders_done, 1u);
    });
}

TEST_F(Streams, AStopLeavesWorkAloneThatHasEnded) {
    run([&] {
        for (uint32_t i = 0; i < 2; ++i)
            queue(i, stream().say(i).wait(0x10).say(10 + i));
        // Brings both streams to their waits, in slots 0 and 1, before the stop is queued.
        process();
        queue(2, stream()(KQO_CMD_STOP_SLOTS | 1 << 24 | 3 << 28, &pixel_record().slots,
                          uint64_t{0}, 0u, 0u));
        // Event 0x20 lets stream 1 reach its 11, while stream 0, still waiting, is run again from
        // its first command and says 0.
        EXPECT_THAT(process(0x20), ElementsAre(11, 0)) << "only the other starts anew";
    });
}

TEST_F(Streams, PartialRendersStoreWhatTheirSuccessorsLoad) {
    run([&] {
        // The same command serves all three cases and counts its partial renders, so their order
        // matters.
        auto& render = make<RenderCommand>();
        make_for(render.parameter_buffer);
        render.depth_control = 0x1f00000000000001;
        render.depth_load = render.depth_store[0] = 0xd0;
        render.store_program[0] = 0x50;
        render.reload_program[0] = 0x60;
        render.empty_tiles_last = 1;
        struct Case {
            uint32_t is_partial, programs, empty_tiles;
            uint64_t depth_control;
        };
        // The first, a further one, and the final render.
        for (const Case& each : {Case{1, 0x50, 1, 0x1000000000080001},
                                 {1, 0xb0, 0, 0x1000000000088001},
                                 {0, 0x60, 1, 0x1f00000000008001}}) {
            // Cleared so that a program left from the previous case can't count. The sum tells
            // which were set: 0x50 to store, 0x60 to reload, 0xb0 for both.
            write(Register32{0x15378}, 0);
            write(Register64{0x15368}, 0);
            render.started = each.is_partial;
            Stream& program = stream()(KQO_CMD_PARAMETER_SETUP | 1u << 31, &render);
            process(each.is_partial ? program(KQO_CMD_PARAMETER_SETUP, &render) : program);
            EXPECT_EQ(read(Register32{0x15378}) + read(Register64{0x15368}), each.programs);
            EXPECT_EQ(read(gpu::pixel_control) >> 16, each.empty_tiles);
            // Bit 19 is set in the partial renders and bit 15 in those that follow one. The top
            // byte 0x1f is cut to 0x10 until the final render.
            EXPECT_EQ(read(Register64{0x15318}), each.depth_control);
        }
        EXPECT_EQ(render.partial_renders, 2u);
        EXPECT_EQ(render.parameter_buffer->partial_renders, 2u);
    });
}

TEST_F(Streams, SaveAndRestoreContexts) {
    run([&] {
        auto& saved = make<kqoSavedContext>();
        write(Register64{0x16308}, 11);
        write(Register64{0x14618}, 12);
        write(Register64{0x17378}, 13);
        // This variant alone must not mark the context as valid; the pair below does.
        process(stream()(KQO_CMD_SAVE_CONTEXT | 2 << 28, &saved));
        EXPECT_EQ(saved.valid, 0u);
        process(stream()(KQO_CMD_SAVE_CONTEXT | 1 << 28, &saved)(KQO_CMD_SAVE_CONTEXT, &saved));
        EXPECT_EQ(saved.valid, 1u);
        saved.restart_address = 0x107;
        process(
            stream()(KQO_CMD_RESTORE_CONTEXT | 1 << 28, &saved)(KQO_CMD_RESTORE_CONTEXT, &saved));
        // process() has cleared the earlier writes, so the 13 at 0x17378 comes from the restore.
        // Other values return at a different offset than they were read from, such as 0x16308 to
        // 0x16108, and 0x107 arrives as 0x104.
        EXPECT_THAT(
            graphics->writes,
            testing::IsSupersetOf<Write>(
                {{0x16108, 11}, {0x14610, 12}, {0x10038, 0x10}, {0x17378, 13}, {0x14c20, 0x104}}));
    });
}

TEST_F(Streams, MarksStartTheTimelineOnce) {
    run([&] {
        SamplingRecord& sampling = kqoInitRecord->sampling;
        sampling.enabled = 1;
        sampling.flags = sampling_flag::interval;
        sampling.blocks[0].select_count = 3;
        auto& work = make<ComputeCommand>();
        work.type = 3;
        work.marks[0] = 5;
        work.marks[1] = 0x4000;
        const auto mark = [&] {
            process(stream()(KQO_CMD_WORK_MARK | 2 << 27 | 1u << 31, 7u, 8u, &work));
        };
        mark();
        // The marks share a register: 5 in the low half, and 0x4000 as 0x3fff in the upper one.
        EXPECT_THAT(graphics->writes, testing::IsSupersetOf<Write>({{0x14048, 0x3fff0005},
                                                                    {0x1fa10, 0x0200020002000200},
                                                                    {0x10ab8, 2},
                                                                    {0x1fa00, 1}}));
        work.type = 4;
        mark();
        // The exact list shows that the timeline isn't started again. Type 4 is a barrier, not
        // work for a data master, so it is reported, yet the operand 7 is still written.
        EXPECT_THAT(graphics->writes,
                    ElementsAre(Write{0x100e0, 0}, Write{0x108a8, 0xfeed000000000007}));
        EXPECT_THAT(graphics->log(), ElementsAre("Invalid command type (4)"));
    });
}

} // namespace
} // namespace graphics_test
