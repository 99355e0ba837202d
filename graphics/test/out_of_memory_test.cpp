// Vertex work needs more pages than its parameter buffer has.

#include "graphics/test/jobs.h"

namespace graphics_test {
namespace {

using testing::ElementsAre;

using OutOfMemory = Jobs;

// In the story the default draw appears as v and p: the vertex work fills pages of a parameter
// buffer, the render empties them, and sum() adds up what a render got. The buffer starts with one
// block of 32 pages, so 70 pages run out at 32 and again at 64. The host answers each question
// with one more block while the test waits, which leaves 96 pages.
TEST_F(OutOfMemory, TheHostIsAskedAndNewPagesLetTheWorkGoOn) {
    // Nothing is drawn into this buffer. It takes index 0, so that the one under test has index 1
    // and can't be mixed up with slot 0 in the events.
    driver.open_buffer(space);
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    ASSERT_TRUE(driver.wait(draw(buffer, 70).render));
    EXPECT_THAT(story, ElementsAre("v starts", "v out of memory", "v goes on", "v out of memory",
                                   "v goes on", "v done", "p starts", "p done"));
    // Both questions are about the same work and buffer, so only their number may differ.
    for (const std::uint32_t question : {0u, 1u}) {
        const wire::EventRecord& event = events.at(question);
        EXPECT_EQ(event.type, 7u);
        EXPECT_EQ(event.context, space.context());
        EXPECT_EQ(event.parameter_buffer, 1u);
        EXPECT_EQ(event.question, question);
        EXPECT_EQ(event.slot, 0u);
    }
    EXPECT_EQ(sum('p'), 70u);
    EXPECT_EQ(buffer.record().page_count, 96u);
    expect_rest();
}

TEST_F(OutOfMemory, AnAnswerIsHeardWhileTheGpuIsBeingDrained) {
    // A limit of 60 is below the slowest state, which stands for 100. The GPU is therefore off for
    // 40% of each period, here 0.8 of 2 ms.
    area->host_limits[0] = 60;
    power->period = 2;
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    const GpuTicket render = draw(buffer, 40).render;
    link.poll();
    // Five such periods pass without an answer. The story must stand still at the question, and
    // the answer that comes with the wait below must still reach the work.
    ignore_for(10'000);
    EXPECT_THAT(story, ElementsAre("v starts", "v out of memory"));
    ASSERT_TRUE(driver.wait(render));
    EXPECT_EQ(sum('p'), 40u);
    expect_rest();
}

TEST_F(OutOfMemory, TheAnswerZeroLeadsToAPartialRender) {
    // A buffer that is limited to one block can't grow, and the host would not be asked about it.
    // With this option it is asked and has to answer with zero pages.
    area->options.always_ask_host = 1;
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space, {.most_blocks = 1});
    boot();
    const GpuTicket render = draw(buffer, 40).render;
    ASSERT_TRUE(driver.wait(render));
    // The first 32 of the 40 pages are rendered early, which frees them for the other 8. So p runs
    // twice, the first time between the question and the moment v goes on.
    EXPECT_THAT(story, ElementsAre("v starts", "v out of memory", "p starts", "p done", "v goes on",
                                   "v done", "p starts", "p done"));
    EXPECT_EQ(count(wire::Event::out_of_memory), 1u);
    EXPECT_EQ(sum('p'), 40u);
    EXPECT_EQ(pixel.ring_records(render.stamp).command.render.partial_renders, 1u);
    // This counts the pages of both parts, 32 + 8, though the buffer holds no more than 32 at a
    // time.
    EXPECT_EQ(buffer.statistics().most_pages, 40u);
    expect_rest();
}

TEST_F(OutOfMemory, AHostThatHasNoMoreIsNotAskedButMayWantToKnow) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space, {.most_blocks = 1});
    boot();
    gpu.jam(gpu::out_of_memory_acknowledge.offset); // the firmware has to force it
    const GpuTicket render = draw(buffer, 100, 'p', {.reports_parts = true}).render;
    ASSERT_TRUE(driver.wait(render));
    EXPECT_EQ(sum('p'), 100u);
    // Parts of 32 pages make three partial renders out of 96 pages, and the last render gets the
    // remaining 4.
    EXPECT_EQ(std::ranges::count(story, "p done"), 4);
    EXPECT_EQ(count(wire::Event::out_of_memory), 0u);
    ASSERT_EQ(count(wire::Event::request), 1u);
    // The frame makes one request, not one for each partial render. Another event follows it, so
    // it is the last but one.
    const wire::EventRecord& request = events[events.size() - 2];
    EXPECT_EQ(request.reason, 0u);
    // The tag leads back to the frame: the stamp of its render is in the upper 32 bits, the row of
    // the pixel channel in the lower ones.
    EXPECT_EQ(request.tag, std::uint64_t{render.stamp} << 32 | pixel.row());
    expect_rest();
}

TEST_F(OutOfMemory, TheBuffersOfAllFramesThatAreToldTogetherAreTakenBack) {
    // This holds the GPU on, so that a power-down plays no part in what happens to the buffers.
    area->keep_on = 1;
    chip::GpuParameterBuffer &small = driver.open_buffer(space, {.most_blocks = 1}),
                             &other = driver.open_buffer(space);
    boot();
    draw(small, 40, 'o', {.reports_parts = true});
    const GpuTicket last = draw(other, 20).render;
    ignore_for(10'000); // the first frame waits for an answer meanwhile
    EXPECT_THAT(story, testing::Contains("p done"));
    // Waiting for the last frame alone has to be enough to get both buffers back.
    ASSERT_TRUE(driver.wait(last));
    EXPECT_EQ(small.record().descriptor, wire::no_buffer);
    EXPECT_EQ(other.record().descriptor, wire::no_buffer);
}

// Each frame needs 60 pages of a buffer that can't have more than 32, so both depend on pages that
// are freed while they are still being worked on.
TEST_F(OutOfMemory, TwoFramesMayFillOneBufferTogether) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space, {.most_blocks = 1});
    GpuChannel &other_vertex = open(GpuDataMaster::vertex),
               &other_pixel = open(GpuDataMaster::pixel);
    boot();
    GpuJob render = job('q');
    // A render adds its own value to the pages it gets. With 0 the sum of q is its pages alone,
    // and the two frames make 60 + 60.
    render.value = 0;
    const GpuTicket other =
        driver.draw({other_vertex, other_pixel, buffer, job('u', 60), render}).render;
    const GpuTicket own = draw(buffer, 60).render;
    ASSERT_TRUE(driver.wait(own) && driver.wait(other));
    EXPECT_EQ(sum('p') + sum('q'), 120u);
    EXPECT_EQ(count(wire::Event::out_of_memory), 0u);
    expect_rest();
}

TEST_F(OutOfMemory, BothSlotsMayRunOutAtOnce) {
    chip::GpuParameterBuffer &buffer = driver.open_buffer(space),
                             &other_buffer = driver.open_buffer(space);
    GpuChannel &other_vertex = open(GpuDataMaster::vertex),
               &other_pixel = open(GpuDataMaster::pixel);
    boot();
    for (const std::uint32_t pages : {40, 70}) { // one block is too little, then two
        const GpuTicket other =
            driver.draw({other_vertex, other_pixel, other_buffer, job('u', pages), job('q')})
                .render;
        const GpuTicket own = draw(buffer, pages).render;
        ASSERT_TRUE(driver.wait(own) && driver.wait(other));
    }
    // For 40 pages each buffer grows from 32 to 64, and for 70 from 64 to 96. That is one question
    // for each buffer in each round, as the second round starts with what the first has added.
    EXPECT_EQ(count(wire::Event::out_of_memory), 4u);
    expect_rest();
}

TEST_F(OutOfMemory, PagesThatAnEarlierRenderWillFreeAreWaitedFor) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    // Of the 32 pages u leaves 2 free, and o holds the other 30 while it runs. The 20 pages of v
    // can't fit before o is done.
    driver.draw({vertex, pixel, buffer, job('u', 30), job('o', 100)});
    ASSERT_TRUE(wait_for("o starts"));
    ASSERT_TRUE(driver.wait(draw(buffer, 20).render));
    EXPECT_THAT(story, ElementsAre("u starts", "u done", "o starts", "v starts", "v out of memory",
                                   "o done", "v goes on", "v done", "p starts", "p done"));
    // The buffer could grow, but pages are already on their way back, so v waits for them and the
    // host hears nothing.
    EXPECT_EQ(count(wire::Event::out_of_memory), 0u);
    EXPECT_EQ(sum('p'), 20u);
    expect_rest();
}

// The second frame can be rendered in parts only behind the first.
TEST_F(OutOfMemory, AProgramWithTwoBuffersCanBeStopped) {
    area->options.stop_test_mask = area->options.stop_test_interval = 1;
    // Eight blocks are 256 pages, enough for the 200 of u. The 40 pages of the next frame are too
    // many for the 32 of its buffer.
    chip::GpuParameterBuffer &large = driver.open_buffer(space, {.blocks = 8}),
                             &small = driver.open_buffer(space, {.most_blocks = 1});
    boot();
    driver.draw({vertex, pixel, large, job('u', 200), job('o')});
    ASSERT_TRUE(driver.wait(draw(small, 40).render));
    EXPECT_EQ(sum('p'), 40u);
    expect_rest();
}

TEST_F(OutOfMemory, PagesThatComeWithADrawAreAddedWhileOthersAreInUse) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    driver.draw({vertex, pixel, buffer, job('u', 30), job('o', 100)});
    ASSERT_TRUE(wait_for("o starts"));
    // At this point 30 of the 32 pages are in use. The new block makes 2 + 32 = 34 free ones,
    // exactly what the next draw needs, so v would run out if a single page were lost.
    buffer.grow();
    ASSERT_TRUE(driver.wait(draw(buffer, 34).render));
    EXPECT_THAT(story, testing::Not(testing::Contains("v out of memory")));
    // This is 30 pages from u and the 100 that o adds itself.
    EXPECT_EQ(sum('o'), 130u);
    EXPECT_EQ(sum('p'), 34u);
    expect_rest();
}

TEST_F(OutOfMemory, WorkThatTheHostAbortsStartsAnew) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    const chip::GpuDrawTickets work = draw(buffer, 40);
    // The request is made before the test starts to wait, so v finds it while it has no memory. It
    // stops one run only: the second run goes on after its own question.
    vertex.ring_records(work.vertex.stamp).command.vertex.stop_requested = 1;
    ASSERT_TRUE(driver.wait(work.render));
    EXPECT_THAT(story, ElementsAre("v starts", "v out of memory", "v stops", "v starts",
                                   "v out of memory", "v goes on", "v done", "p starts", "p done"));
    EXPECT_EQ(sum('p'), 40u);
    expect_rest();
}

/// The host aborts vertex work for which there is no memory.
struct Aborted : OutOfMemory {
    // The record is looked up in the ring of the vertex channel, so the ticket has to be that of
    // vertex work submitted there, not of a render or of urgent work.
    void abort(const GpuTicket& work) {
        vertex.ring_records(work.stamp).command.vertex.stop_requested = 1;
    }
    GpuTicket draw_urgently() {
        return driver.draw({urgent_vertex, urgent_pixel, urgent_buffer, job('w'), job('s')}).render;
    }
    // These are opened while the fixture is constructed, so they exist before a test calls boot().
    GpuChannel& urgent_vertex = open(GpuDataMaster::vertex, 0);
    GpuChannel& urgent_pixel = open(GpuDataMaster::pixel, 0);
    chip::GpuParameterBuffer& urgent_buffer = driver.open_buffer(space);
    // Two blocks are 64 pages. The buffer can grow once, and after that only a render can free
    // pages.
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space, {.most_blocks = 2});
};

// The next frame's vertex work is in the other slot by then.
TEST_F(Aborted, WorkStaysInFrontOfTheNext) {
    boot();
    // The 70 pages are 6 more than the buffer can ever have, so this frame has to be rendered in
    // parts, and the next one shares its buffer.
    const chip::GpuDrawTickets work = draw(buffer, 70);
    abort(work.vertex);
    const GpuTicket next = draw(buffer, 40, 'q').render;
    ASSERT_TRUE(driver.wait(work.render) && driver.wait(next));
    EXPECT_EQ(sum('p') + sum('q'), 110u);
    expect_rest();
}

// The second frame can be rendered in parts only behind the first, and couldn't stop for it.
TEST_F(Aborted, WorkMayHaveABufferThatIsFullLikeTheNextFrames) {
    chip::GpuParameterBuffer& small = driver.open_buffer(space, {.most_blocks = 1});
    boot();
    // Each round aborts the other of the two frames. The sums run on through both rounds: 2 * (70
    // + 40) = 220.
    for (const bool aborts_second : {false, true}) {
        const chip::GpuDrawTickets first = draw(buffer, 70), second = draw(small, 40, 'q');
        abort(aborts_second ? second.vertex : first.vertex);
        ASSERT_TRUE(driver.wait(first.render) && driver.wait(second.render)) << aborts_second;
    }
    EXPECT_EQ(sum('p') + sum('q'), 220u);
    expect_rest();
}

TEST_F(Aborted, WorkThatWasStoppedBeforeStartsFromNothing) {
    config->progress_period = 170 * ticks_per_microsecond;
    area->options.stop_test_mask = area->options.stop_test_interval = 1;
    boot();
    const chip::GpuDrawTickets work = draw(buffer, 40);
    abort(work.vertex);
    ASSERT_TRUE(driver.wait(work.render)) << machine.stop_text();
    // Pages of the stopped run that were still counted would make this more than 40.
    EXPECT_EQ(sum('p'), 40u);
    expect_rest();
}

TEST_F(Aborted, WorkThatIsBeingStoppedStillGetsMemory) {
    boot();
    driver.draw({vertex, pixel, buffer, job('u', 30), job('o', 100)});
    ASSERT_TRUE(wait_for("o starts"));
    // With 30 pages held by o, v gets 2 of its 20 and then waits. The urgent draw and the abort
    // must come in that state, hence the waits for the story before each step.
    const chip::GpuDrawTickets work = draw(buffer, 20);
    ASSERT_TRUE(wait_for("v out of memory"));
    const GpuTicket urgent = draw_urgently();
    run_for(100);
    abort(work.vertex);
    ASSERT_TRUE(driver.wait(urgent) && driver.wait(work.render));
    EXPECT_EQ(sum('p'), 20u);
    expect_rest();
}

TEST_F(OutOfMemory, AnAnswerForWorkThatTheHostThenAbortsCountsForNoOther) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    const chip::GpuDrawTickets work = draw(buffer, 40);
    // The old listener is moved into the new one and runs first, so that the count includes the
    // event in hand. Two questions are refused and the work is aborted each time, and the third is
    // answered. If the count were taken before the old listener ran, the third would be refused as
    // well.
    driver.listener = [&, heard = std::move(driver.listener)](const wire::EventRecord& event) {
        heard(event);
        driver.refuses = count(wire::Event::out_of_memory) <= 2;
        if (driver.refuses)
            vertex.ring_records(work.vertex.stamp).command.vertex.stop_requested = 1;
    };
    ASSERT_TRUE(driver.wait(work.render));
    EXPECT_THAT(story, ElementsAre("v starts", "v out of memory", "v stops", "v starts",
                                   "v out of memory", "v stops", "v starts", "v out of memory",
                                   "v goes on", "v done", "p starts", "p done"));
    expect_rest();
}

} // namespace
} // namespace graphics_test
