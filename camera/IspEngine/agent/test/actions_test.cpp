/*
 * Sends whole requests through the agent and compares what arrives in the lent output with what
 * the dots of the input picture must give. The fixture builds the two lists, lends them with a
 * fresh picture and waits for the end, so each test can look at the output and the log right after
 * a run. Global operations stay in the agent from one run to the next, and the tests rely on that.
 * The last test feeds the same lists to the self-test through files instead.
 */
#include "camera/IspEngine/agent/test/agent_rig.h"
#include "camera/common/test/client.h"

namespace camera::test {
namespace {

struct Actions : AgentRig {
    using Place = std::pair<int, int>;
    static constexpr std::uint16_t most = 64;
    // The room that one search takes in the output: search number n writes from byte n * part on.
    static constexpr std::uint32_t part = gp::key_bytes(most);

    // The input is buffer 0 and the output buffer 1, in the order in which post_lists hands them
    // over.
    static gp::Action search(std::uint32_t operation, std::uint32_t number = 0) {
        return {operation, gp::key_slots(Dots::entry, 1, number * part, most)};
    }
    static std::vector<Place> places_of(const gp::KeyPoints& found) {
        std::vector<Place> places;
        for (const sKeyPointWord it : found.points)
            places.emplace_back(it.x, it.y);
        return places;
    }
    // The picture is a temporary. It lives until run_lists returns, which is after the agent has
    // finished with it.
    void run(std::vector<gp::Operation> operations, std::vector<gp::Action> actions,
             const Lent& output) {
        run_lists(gp::operation_list(operations), gp::action_list(actions), Dots(), output);
    }
};

TEST_F(Actions, EachDotIsAKeyPointUnlessItsTilesThresholdIsRaised) {
    with_agent([&] {
        const Lent out(2 * part);
        gp::KeyConfig raised = Dots::config();
        // The configuration takes the row first, so this is the tile in column 3 and row 1. Its
        // dot lies at (12 + 72 + 1, 12 + 20 + 3) = (85, 35).
        raised.key.responseMapThreshold[1][3] = 60000;
        run({{Dots::config()}, {raised}}, {search(gp::local(0)), search(gp::local(1), 1)}, out);

        std::vector<Place> dots;
        for (int tile = 0; tile < 25; ++tile)
            dots.push_back(Dots::at(tile % 5, tile / 5));
        const gp::KeyPoints all = points_in(out), fewer = points_in(out, part);
        // The order of the points is left open, so the places are compared as sets.
        EXPECT_THAT(places_of(all), testing::UnorderedElementsAreArray(dots)) << log;
        std::erase(dots, Dots::at(3, 1));
        EXPECT_THAT(places_of(fewer), testing::UnorderedElementsAreArray(dots));
        for (int x = 0; x < 5; ++x)
            for (int y = 0; y < 5; ++y) {
                // The result counts by column first, the other way round from the thresholds.
                EXPECT_EQ(+all.result.tileCount[x][y], 1);
                EXPECT_EQ(+fewer.result.tileCount[x][y], x == 3 && y == 1 ? 0 : 1);
            }
    });
}

TEST_F(Actions, EightOfThemGiveTheSameBytesWithOneBankAndWithTwo) {
    std::size_t byBank[2] = {};
    // Counts the jobs of all runs in this test by the bank they start on.
    model.on_start = [&](const chip::isp::Job& job) { ++byBank[job.bank.number()]; };
    with_agent([&] {
        std::vector<gp::Operation> operations;
        std::vector<gp::Action> actions;
        for (std::uint32_t i = 0; i < 8; ++i) {
            // Limits of 1, 4, 7 and so on up to 22 stay below the 25 dots, so each search must
            // stop at its own limit. Mixed-up settings or outputs would show in the counts.
            operations.push_back({Dots::config(3 * i + 1)});
            actions.push_back(search(gp::local(i), i));
        }
        const Lent single(8 * part), dual(8 * part);
        run(operations, actions, single);
        // Nothing is in flight here, because run has waited for the first request to end.
        user->agent.PropertyWrite(0, CIspEngineAgent::PROPERTY_VISION_DUAL_BANK, 1);
        run(operations, actions, dual);
        // A request without actions writes nothing, so the output of the run before it is still
        // there to compare.
        run(operations, {}, dual);
        EXPECT_EQ(single.Copy(), dual.Copy());
        for (std::uint32_t i = 0; i < 8; ++i)
            EXPECT_EQ(points_in(dual, i * part).points.size(), 3 * i + 1);
        // Four is half of the eight searches in one run.
        EXPECT_GE(byBank[1], 4u);
        user->agent.PropertyWrite(0, CIspEngineAgent::PROPERTY_STATISTICS, 1);
        // The request without actions counts as well, which makes three.
        EXPECT_THAT(said(), HasSubstr("Tot request 3, duration"));
    });
}

TEST_F(Actions, GlobalOperationsKeepTheirOwnSettingsAndAllCanBeThereAtOnce) {
    with_agent([&] {
        const Lent out(2 * part);
        run({{Dots::config(3), 3}}, {}, out);
        run({{Dots::config(9), 9}}, {}, out);
        // This request brings no operations. It finds numbers 3 and 9 as the two requests before
        // it left them.
        run({}, {search(3), search(9, 1)}, out);
        EXPECT_EQ(points_in(out).points.size(), 3u);
        EXPECT_EQ(points_in(out, part).points.size(), 9u);

        std::vector<gp::Operation> globals, locals;
        std::vector<gp::Action> actions;
        // 256 is the most that one request may bring, and the identifiers 0 to 255 fill all the
        // global places. Numbers 3 and 9 are replaced on the way.
        for (std::uint32_t i = 0; i < 256; ++i) {
            globals.push_back({Dots::config(i % 20), i});
            locals.push_back({Dots::config(i % 11)});
            actions.push_back({gp::local(i), {Dots::entry}}); // fewer than seven buffers
        }
        // Only the last local and the last global operation get an output. Their limits are 255 %
        // 11 = 2 and 255 % 20 = 15.
        actions.back() = search(gp::local(255));
        // Now there are 257 actions: the limit of 256 holds for operations, not for actions.
        actions.push_back(search(255, 1));
        run(globals, {}, out);
        run(locals, actions, out);
        EXPECT_EQ(points_in(out).points.size(), 255u % 11);
        EXPECT_EQ(points_in(out, part).points.size(), 255u % 20);
        // Local operation 0 of the request before had a limit of 0; this one has 2.
        run({{Dots::config(2)}}, {search(gp::local(0))}, out);
        EXPECT_EQ(points_in(out).points.size(), 2u) << "each request brings its own local ones";
    });
}

// Breaks one rule at a time in a request that is otherwise good, and looks for that rule's text in
// the log. The request would also change global operation 5, so a refusal that came too late would
// leave a trace.
TEST_F(Actions, ARefusedRequestChangesNoOperationAndTouchesNothing) {
    struct Request {
        // The first operation is global and the second local. The action's local(1) means the
        // place in this list, so local(0) would hit the global one and local(2) would lie behind
        // the end.
        std::vector<gp::Operation> operations = {{Dots::config(7), 5}, {Dots::config()}};
        std::vector<gp::Action> actions = {search(5), search(gp::local(1))};
        /// Words to overwrite in the finished lists, by their byte.
        std::map<std::size_t, std::uint32_t> inOperations = {}, inActions = {};
        sCIspActionBuffer& slot(std::size_t number) { return actions[1].slots[number]; }
    };
// The macro takes any number of arguments because the commas in a braced list would otherwise
// split the change. Its lambda captures nothing and so fits a plain function pointer.
#define BREAK(...) [](Request& it) { __VA_ARGS__; }
    // In both lists byte 0 holds the count and bytes 4 and 8 the two offsets; the second operation
    // begins at 284. The offset 0xFFFFFFC0 is chosen to wrap: with the picture's 13824 bytes a
    // 32-bit sum would give 13760 and seem to fit.
    const std::pair<const char*, void (*)(Request&)> cases[] = {
        {"tot <= maxOpNbrPerRequest", BREAK(it.inOperations[0] = 257)},
        {"offset[i+1]", BREAK(it.inOperations[8] = 283)},
        {"<= totalSize", BREAK(it.inOperations[8] = 0xFFFFFFF0)},
        {"primitiveId", BREAK(it.inOperations[284 + 4] = 6)},
        {"sizeOfConfig >=", BREAK(it.inOperations[284 + 12] = 255)},
        {"pOpItem->opId < maxGlobalOpNbr", BREAK(it.operations[1].id = 256)},
        {"cfg.usingRes == 0", BREAK(it.operations[1].config.usingRes = 1)},
        {"cfg.key.bypassGlobLUT == 1", BREAK(it.operations[0].config.key.bypassGlobLUT = 0)},
        {"actBufSize > (", BREAK(it.inActions[0] = 0x80000000)},
        {"<= actBufSize", BREAK(it.inActions[8] = 1400)},
        {"ACTION_LOCAL_ID", BREAK(it.inActions[752] = 0)},
        {"nbrOfBuffer <=", BREAK(it.actions[1].slots.emplace_back())},
        {"NULL != globalOp[opId]", BREAK(it.actions[1].operation = 6)},
        {"i < pOpListHdr->tot", BREAK(it.actions[1].operation = gp::local(2))},
        {"OPERATION_LOCAL_ID", BREAK(it.actions[1].operation = gp::local(0))},
        {"BUFFER_INVALID_ID", BREAK(it.slot(0).bufferId = 2)},
        {"[RES_KEY_INPUT].is_used()",
         BREAK(it.slot(0).bufferId = SCISPCMDCHGPGP_BUFFER_INVALID_ID)},
        {"buffer.width != 0", BREAK(it.slot(0).width = 0)},
        {"buffer.height != 0", BREAK(it.slot(0).height = 0)},
        {"RAW8 || fmt", BREAK(it.slot(0).format = 5)},
        {"leftOver % pixelSize", BREAK(it.slot(0) = {0, 1, 128, 4, 32, CISP_INPUT_FORMAT_RAW16})},
        {"stride>>6", BREAK(it.slot(0).stride = 100)},
        {"out of bound", BREAK(it.slot(0).offset = 1)},
        {"out of bound", BREAK(it.slot(0).offset = 0xFFFFFFC0)},
        {"out of bound", BREAK(++it.slot(RES_KEY_POINTS).height)},
        {"out of bound", BREAK(it.slot(RES_KEY_RESULT).offset = part - 57)},
    };
#undef BREAK
    with_agent([&] {
        const Lent out(part);
        // Operation 5 gets a limit of 2, while the requests to be refused bring 7 for it.
        run({{Dots::config(2), 5}}, {}, out);
        const std::size_t before = stores();
        for (const auto& [text, change] : cases) {
            Request it;
            change(it);
            // Takes the list by value, so the words are overwritten in a copy that has its final
            // size and offsets.
            const auto patched = [](gp::Bytes list, const auto& words) {
                for (const auto& [at, word] : words)
                    std::memcpy(&list[at], &word, sizeof(word));
                return list;
            };
            run_lists(patched(gp::operation_list(it.operations), it.inOperations),
                      patched(gp::action_list(it.actions), it.inActions), Dots(), out);
            EXPECT_THAT(said(), HasSubstr(text));
        }
        // No refused request may have reached the registers of either bank, not even with its good
        // first action.
        EXPECT_EQ(stores(), before);
        EXPECT_TRUE(out.IsUnwritten());

        gp::Action wholeResult = {5, std::vector<sCIspActionBuffer>(7)};
        wholeResult.slots[RES_KEY_INPUT] = Dots::entry;
        // With the whole flag the 9999 has no effect: the result is found at the buffer's first
        // byte.
        wholeResult.slots[RES_KEY_RESULT] = {sCIspActionBuffer::whole | 1, 9999};
        wholeResult.slots[RES_KEY_RESPONSE].bufferId = sCIspActionBuffer::whole | 1;
        run({}, {wholeResult}, out);
        // Two points, not seven: operation 5 is still as it was before the refused requests.
        EXPECT_EQ(+points_in(out).result.keyCount, 2u);
    });
}

TEST_F(Actions, TheFileTestPassesFailsAndLeavesNothingBehind) {
    chip::RpcServer server(host);
    with_agent([&] {
        Client client;
        const auto file_of = [](const Lent& it) {
            const std::span bytes = std::as_bytes(it.bytes);
            return gp::Bytes(bytes.begin(), bytes.end());
        };
        // Writing the property runs the self-test to its end. The number of memory blocks must be
        // the same afterwards, whether it passes, fails or gives up early.
        const auto outcome = [&] {
            const std::size_t blocks = host.memory().blocks().size();
            user->agent.PropertyWrite(0, CIspEngineAgent::PROPERTY_KEY_FILE_TEST, 0);
            EXPECT_EQ(host.memory().blocks().size(), blocks);
            return said();
        };
        const std::vector<gp::Operation> operations = {{Dots::config()}};
        std::vector<gp::Action> actions = {search(gp::local(0))};
        // The expected output comes from the agent itself, run with the same lists and picture.
        const Lent expected(part);
        run(operations, actions, expected);
        // There is no iobuf2.bin. That is logged, but it neither stops the test nor fails the
        // check of buffer 2.
        server.files = {{"operationbuf.bin", gp::operation_list(operations)},
                        {"actionbuf.bin", gp::action_list(actions)},
                        {"iobuf0.bin", file_of(Dots())},
                        {"iobuf1.bin", file_of(expected)}};
        EXPECT_THAT(outcome(), testing::AllOf(HasSubstr("Load iobuf2.bin failed"),
                                              HasSubstr("keyCount 25"), Not(HasSubstr("Fail")),
                                              HasSubstr("Pass\033[39m Bufs[2] verification")));
        EXPECT_EQ(gp::key_points_in(server.files["ref/iobuf1.bin"]).points.size(), 25u);

        // A single flipped bit must be enough to fail. The changes to the files add up from here
        // on.
        server.files["iobuf1.bin"][64 + 99] ^= std::byte{1};
        EXPECT_THAT(outcome(), HasSubstr("Fail\033[39m Bufs[1] verification"));
        // The expected file also sets the size of the output buffer, so one byte less makes the
        // action's slots reach past its end.
        server.files["iobuf1.bin"].pop_back();
        EXPECT_THAT(outcome(), HasSubstr("Action Buffer out of bound"));
        // A refused list must end the self-test before the operation starts, as must a missing one
        // below.
        actions[0].slots[RES_KEY_INPUT].bufferId = SCISPCMDCHGPGP_BUFFER_INVALID_ID;
        server.files["actionbuf.bin"] = gp::action_list(actions);
        EXPECT_THAT(outcome(), testing::AllOf(HasSubstr("[RES_KEY_INPUT].is_used()"),
                                              Not(HasSubstr("Start Key operation"))));
        server.files.erase("actionbuf.bin");
        EXPECT_THAT(outcome(), testing::AllOf(HasSubstr("Load actionbuf.bin failed"),
                                              Not(HasSubstr("Start Key operation"))));
    });
}

} // namespace
} // namespace camera::test
