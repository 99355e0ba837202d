// AGENT_ROUNDS sets how many requests the random host sends, AGENT_SEED which.

#include "arch/round_up.h"
#include "camera/IspEngine/agent/test/agent_rig.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/IspEngine/test/engine_rig.h"

#include <random>

namespace camera::test {
namespace {

// A host that damages valid requests with mutate() before it sends them and again while they run.
// stays_inside() judges what the channels of a started job can reach.
struct RandomHost : AgentRig {
    /// Overwrites a few of the bytes that matter: those that aren't 0, and their neighbours.
    void mutate(std::span<std::uint8_t> bytes) {
        constexpr std::uint8_t edges[] = {0, 1, 2, 4, 7, 8, 16, 18, 19, 64, 127, 128, 255};
        // One to three bytes change in a call, as random() % 3 gives 0 to 2. The span must not be
        // empty, since its size is the divisor.
        for (unsigned n = 1 + random() % 3; n != 0; --n) {
            std::size_t at = random() % bytes.size();
            // Up to 200 more draws look for a byte that isn't 0. The limit ends the search in an
            // all-zero block, where the last place drawn is used.
            for (int tries = 0; tries < 200 && bytes[at] == 0; ++tries)
                at = random() % bytes.size();
            // The write lands 0 to 3 bytes behind the byte found and wraps at the end, so zeros
            // beside a used byte can change, too.
            bytes[(at + random() % 4) % bytes.size()] =
                random() % 2 != 0 ? edges[random() % std::size(edges)] : random();
        }
    }

    /// Whether all that the channel can touch lies inside one of the request's buffers.
    bool stays_inside(const chip::isp::Job& job, std::uint32_t id) const {
        const auto inside = [&](std::uint64_t from, std::uint64_t to) {
            // The range must fit into one buffer as a whole; two that happen to adjoin don't count
            // together.
            return std::ranges::any_of(buffers, [&](std::span<std::uint8_t> it) {
                const auto start = reinterpret_cast<std::uintptr_t>(it.data());
                return from >= start && to <= start + it.size();
            });
        };
        const isp::Channel& channel = isp::map.channels[id];
        if (channel.bytes == isp::dma::linear_bytes) {
            const std::uint64_t from = get(job.bank, isp::dma::linear_address.in(channel.offset));
            return inside(from,
                          from + 4ul * get(job.bank, isp::dma::linear_size.in(channel.offset)));
        }
        const chip::isp::Plane it = chip::isp::plane_of(job.bank, id);
        if (it.compressed)
            return inside(it.address, it.header_end) && inside(it.payload, it.payload_end);
        // An empty plane touches nothing. Leaving here also keeps the height - 1ul below from
        // wrapping around when offset_y and height are 0.
        if (it.width == 0 || it.height == 0) return true;
        // Unpacked samples take whole bytes, so 10 bits count as 16. A row of 101 such samples
        // ends after 202 bytes, a packed one after (1010 + 7) / 8 = 127.
        const std::uint64_t bits = it.packed ? it.bits : arch::round_up(it.bits, 8);
        return inside(it.address + it.offset_x * bits / 8,
                      it.address + (it.offset_y + it.height - 1ul) * it.stride +
                          ((it.offset_x + it.width) * bits + 7) / 8);
    }

    std::mt19937 random{EngineRig::count_from("AGENT_SEED", 1)};
    std::vector<std::span<std::uint8_t>> buffers;
};

TEST_F(RandomHost, EveryRequestRunsInsideItsBuffersOrIsRefused) {
    const unsigned rounds = EngineRig::count_from("AGENT_ROUNDS", 400);
    model.set_detail(chip::Detail{8});
    std::span<std::uint8_t> meddled;
    model.on_start = [&](const chip::isp::Job& job) {
        constexpr std::uint32_t strip_buffer = 153;
        for (const std::uint8_t id : isp::map.sections[job.sections[26] ? 26 : 31].channels) {
            const isp::Channel& it = isp::map.channels[id];
            const bool is_channel = it.bytes == isp::dma::linear_bytes || isp::dma::layout_of(it);
            if (is_channel && id != strip_buffer && job.is_enabled(id)) {
                ASSERT_TRUE(stays_inside(job, id)) << "channel " << +id;
            }
        }
        // The block changes again once a job has started, so whatever is read from it later in the
        // same request can differ from what was read before.
        if (!meddled.empty()) mutate(meddled);
    };
    with_agent([&] {
        const Dots dots;
        const LentPicture in(320, 72), out(320, 72);
        const Lent points(2 * gp::key_bytes(32) + 4096);
        buffers = {dots.bytes, in.bytes, out.bytes, points.bytes};

        std::vector<gp::Action> searches = {
            {1, gp::key_slots(Dots::entry, 1, 0, 32)},
            {gp::local(1), gp::key_slots(Dots::entry, 1, gp::key_bytes(32), 32)}};
        // The blur begins behind the two sets of 32 keys, at 2 * key_bytes(32), which leaves it
        // the last 4096 bytes of points.
        searches[1].slots[RES_KEY_BLUR_0] = {1,  2 * gp::key_bytes(32),  64, 64,
                                             32, CISP_INPUT_FORMAT_RAW16};
        sCIspCmdChGeneralProcessCompressConfig compressed = {}, plain = {};
        compressed.param.outputCompressEn = 1;
        for (sCIspCompressPlaneConfig& it : compressed.param.outputCompressCfg[0])
            it = {CISP_COMPRESS_TILE_MODE_16x8, 0, 0, 128, 256, 256, 9984, 0, 1};
        const gp::Warp tiles = gp::Warp()
                                   .add({2, 2, 140, 70}, {0, 0, 128, 64}, gp::turn(3, 64, 32), 32)
                                   .add({128, 0, 128, 64}, {130, 4, 128, 64}, std::nullopt);
        const gp::Bytes good[] = {
            gp::operation_list(std::vector<gp::Operation>{{Dots::config(), 1}, {Dots::config()}}),
            gp::action_list(searches), gp::parameter_block({.warp = tiles}),
            gp::parameter_block({.warp = tiles, .compression = compressed.param})};
        // These lent copies get damaged, while good keeps the bytes to restore them from. Places 0
        // and 1 go out as a pair, 2 and 3 each in a request of their own.
        const Lent sent[] = {Lent(good[0]), Lent(good[1]), Lent(good[2]), Lent(good[3])};

        std::size_t refused = 0;
        for (unsigned round = 0; round < rounds && !HasFailure(); ++round) {
            const std::size_t which = random() % std::size(sent), jobs = model.jobs_done();
            mutate(meddled = sent[which].bytes);
            if (which < 2)
                post_lists(sent[0], sent[1], dots, points);
            else
                user->Post({in.Link(*user).get(), out.Link(*user).get(),
                            user->Link({sent[which].Plane()}).get()});
            // The agent's task is free while a worker waits for the engine.
            if (random() % 4 == 0)
                user->agent.PropertyWrite(0, CIspEngineAgent::PROPERTY_VISION_DUAL_BANK,
                                          random() % 2);
            if (random() % 4 == 0)
                user->agent.StripProcessingCompressConfigSet(random() % 4 == 0 ? &compressed
                                                                               : &plain);
            user->Await();
            refused += model.jobs_done() == jobs;
            // The block is restored after Await(), because until then a starting job may still
            // damage it.
            std::memcpy(sent[which].bytes.data(), good[which].data(), good[which].size());
            log.clear();
        }
        // With 400 rounds, 41 to 359 must end without a job done, so a run in which nearly all
        // requests pass or nearly all are refused fails.
        EXPECT_GT(refused, rounds / 10);
        EXPECT_LT(refused, rounds * 9 / 10);

        // Some requests have named the picture as an output.
        const Dots fresh;
        buffers.push_back(fresh.bytes);
        // With nothing left to meddle with, the last request runs undamaged. Its 25 points show
        // that the agent still works after all the bad ones.
        meddled = {};
        post_lists(sent[0], sent[1], fresh, points);
        user->Await();
        EXPECT_EQ(points_in(points, gp::key_bytes(32)).points.size(), 25u);
    });
}

} // namespace
} // namespace camera::test
