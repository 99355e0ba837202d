// The filter on the engine's model. Its nodes find what they are told to; the networks end at once,
// or never.

#include "arch/tag.h"
#include "camera/IspEngine/agent/test/agent_rig.h"
#include "camera/bases/post.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/test/client.h"
#include "camera/filters/AICam/AcV1FrameInput.h"
#include "camera/filters/AICam/CAICamProcKesto1.h"
#include "camera/filters/AICam/CutPipe.h"
#include "camera/filters/AICam/procedures.h"
#include "camera/filters/AICam/test/fake_nodes.h"
#include "camera/filters/nexo/test/lonely_link.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/test/meanwhile.h"
#include "pellum/buffers/CBufferPoolStatic.h"

#include <atomic>
#include <cmath>
#include <gmock/gmock.h>
#include <random>

namespace camera::test {
namespace {

using testing::ElementsAre, testing::HasSubstr;
using Bytes = std::vector<std::byte>;

// procedure_for answers with an index, and procedure n holds n + 1 objects. With bits 3 and 9
// enabled (0x208), 3 objects need index 2 and get 3, while 5 objects need index 4 and get 9. If no
// enabled one is large enough, the largest enabled one is taken: 5 objects with mask 6 get 2, and
// the rest have no room. An empty mask gives the last procedure, and 7 objects among 5 procedures
// are cut to index 4.
TEST(FaceProcedures, TheSmallestThatIsLargeEnoughIsTaken) {
    const struct {
        std::uint32_t objects, procedures, enabled, expected;
    } cases[] = {{3, 10, 0x3FF, 2}, {3, 10, 0x208, 3}, {5, 10, 0x208, 9}, {3, 10, 1, 0},
                 {3, 10, 0, 9},     {7, 5, 0x1F, 4},   {0, 10, 0x3FF, 0}, {5, 10, 6, 2}};
    for (const auto& [objects, procedures, enabled, expected] : cases)
        EXPECT_EQ(procedure_for(objects, procedures, enabled), expected) << objects << enabled;
}

// The frame keeps its proportions and is limited either by width or by height, with fractions
// dropped: 1920x1080 becomes 597 wide and 597 * 1080 / 1920 = 335 high, while the upright
// 3024x4032 is limited to a height of 448 and becomes 336 wide.
TEST(FaceInput, AFrameFitsIntoTheNetworksInput) {
    const struct {
        std::uint32_t width, height, detWidth, detHeight, level;
    } cases[] = {{1920, 1080, 597, 335, 0},
                 {4032, 3024, 597, 447, 1},
                 {3024, 4032, 336, 448, 1},
                 {9600, 5400, 597, 335, AcV1FrameInput::numLevels}};
    // The expected level is an index into the pyramid. The answer numLevels is one past the last
    // index and means that no level suits the frame, so a caller has to compare before it uses the
    // level.
    for (const auto& [width, height, detWidth, detHeight, level] : cases) {
        AcV1FrameInput it;
        it.pyrInputFrameWidth = width;
        it.pyrInputFrameHeight = height;
        // Level 0 is already half the frame: a width of 1920 gives 960, then 480.
        for (std::uint32_t l = 0; l < AcV1FrameInput::numLevels; ++l)
            it.pyr.widths[l] = width >> (l + 1);
        it.Complete();
        EXPECT_EQ(it.detWidth, detWidth) << width;
        EXPECT_EQ(it.detHeight, detHeight) << width;
        EXPECT_EQ(it.DetectionLevel(), level) << width;
    }
}

TEST(FaceTracker, ARecordedStateIsPutBackOnlyWhenItIsOne) {
    AcV1AlgorithmContainer nodes(false);
    nodes.StartTrk();
    const auto file = std::make_unique<sCIspKestoDebugTrkExtState>();
    nodes.TrkSaveExtState(*file);
    EXPECT_EQ(nodes.TrkRestoreExtState(*file), 0);
    AcTrkV1NodeState state;
    std::memcpy(&state, file->data, sizeof(state));
    // Takes a fresh copy of the recorded state for each change and gives it one plausible face of
    // 9x9, so that a refusal can come only from the change under test. The node's state lies at
    // the start of the data, which is why it can be copied out and back with memcpy.
    const auto refused = [&](auto change) {
        auto changed = std::make_unique<sCIspKestoDebugTrkExtState>(*file);
        AcTrkV1NodeState it = state;
        it.numTrkObjects = 1;
        it.trkObjects[0].object.width = it.trkObjects[0].object.height = 9;
        change(it, changed->header);
        std::memcpy(changed->data, &it, sizeof(it));
        return nodes.TrkRestoreExtState(*changed) != 0;
    };
    // The control case: without a change the copy is accepted, or the refusals below would prove
    // nothing.
    EXPECT_FALSE(refused([](auto&, auto&) {}));
    EXPECT_TRUE(refused([](auto& it, auto&) { it.numTrkObjects = 11; }));
    EXPECT_TRUE(refused([](auto& it, auto&) { it.trkObjects[0].trackInd = 5; }));
    // As a signed number this would be -1, which a check for the upper limit alone would let
    // through if it were made on signed values.
    EXPECT_TRUE(refused([](auto& it, auto&) { it.trkObjects[0].trackInd = 0xFFFFFFFF; }));
    // The limit for trackInd depends on trackingSkipped. Slot 5 is refused above while the flag is
    // zero; with the flag set, slots up to 9 are taken and 10 is refused.
    const auto crowded = [](std::uint32_t slot) {
        return [=](auto& it, auto&) {
            it.trackingSkipped = 1;
            it.trkObjects[0].trackInd = slot;
        };
    };
    EXPECT_FALSE(refused(crowded(9)));
    EXPECT_TRUE(refused(crowded(10)));
    // Comparisons with NaN are false, so a range check has to be written such that a NaN fails it.
    EXPECT_TRUE(refused([](auto& it, auto&) { it.trkObjects[0].object.x = NAN; }));
    EXPECT_TRUE(refused([](auto& it, auto&) { it.trkObjects[0].exemplarRoi.width = NAN; }));
    // The header is checked too. An offset of 368000 leaves 640 of the 368640 data bytes for the
    // block, and a block of 8 bytes can't hold the node's state.
    EXPECT_TRUE(refused([](auto&, auto& header) { header.memBlocks[0].offset = 368000; }));
    EXPECT_TRUE(refused([](auto&, auto& header) { header.memBlocks[0].numBytes = 8; }));
    nodes.StopAttr();
}

// The recorded state may lie in memory that the host can still write to. The restore therefore has
// to check and use one and the same copy: if it read the count again after the check, 11 faces
// could slip in where 0 had been checked.
TEST(FaceTracker, OnlyAStateThatHasBeenCheckedIsPutBack) {
    AcV1AlgorithmContainer nodes(false);
    nodes.StartTrk();
    const auto file = std::make_unique<sCIspKestoDebugTrkExtState>(),
               now = std::make_unique<sCIspKestoDebugTrkExtState>();
    nodes.TrkSaveExtState(*file);
    const auto faces_in = [](sCIspKestoDebugTrkExtState& it) {
        return std::atomic_ref(reinterpret_cast<AcTrkV1NodeState*>(it.data)->numTrkObjects);
    };
    // The count flips between 0, which is accepted, and 11, which is refused. The short empty loop
    // lets each value stand for a while, so that a flip can fall between a check and a later read;
    // the asm statement keeps the compiler from removing the loop.
    const Meanwhile host([&](unsigned round) {
        faces_in(*file) = round % 2 * 11;
        for (int n = 0; n < 300; ++n)
            asm volatile("");
    });
    std::uint32_t most = 0;
    // A restore may be refused, depending on the moment. After one that succeeds, the state is
    // saved again to see what the tracker really took over, and that must be the 0 faces that
    // passed the check.
    for (int n = 0; n < 200'000; ++n)
        if (nodes.TrkRestoreExtState(*file) == 0) {
            nodes.TrkSaveExtState(*now);
            most = std::max(most, faces_in(*now).load());
        }
    EXPECT_EQ(most, 0u);
    nodes.StopAttr();
}

using FaceCuts = AgentRig;

// The piece has 16 source rows but 24 output rows at a step of one, so the last 8 rows lie beyond
// its source. They must repeat row 15 although the picture goes on below it: output row 20 has to
// be 4 * 15 = 60, not the 80 that stands in row 20 of the picture.
TEST_F(FaceCuts, APieceEndsWithItsOwnRows) {
    with_engine([] {
        constexpr std::uint32_t stride = 64, rows = 32;
        constexpr std::uint16_t one = 1 << 14;
        const LentPicture picture(stride, rows);
        picture.Wipe(128); // grey
        // Luma row y holds 4 * y, which tells a row by its value and stays within a byte for 32
        // rows (at most 124).
        for (std::uint32_t y = 0; y < rows; ++y)
            std::memset(picture.Row(y), static_cast<int>(4 * y), stride);
        AcV1FrameInput input;
        input.luma[0].address = reinterpret_cast<std::uintptr_t>(picture.Row(0));
        // The chroma plane starts right behind the last luma row and keeps the 128 from Wipe.
        input.chroma[0].address = reinterpret_cast<std::uintptr_t>(picture.Row(rows));
        input.pyr.strides[0][0] = input.pyr.strides[0][1] = stride;

        AcV1CropResizeCfg piece = {};
        piece.isValid = 1;
        piece.srcWidth = piece.dstWidth = 32;
        piece.srcHeight = 16;
        piece.dstHeight = 24;
        // Steps are fixed-point numbers with 14 fractional bits. Chroma advances by half a sample
        // for each output pixel because it has half the resolution.
        piece.xStepY = piece.yStepY = one;
        piece.xStepC = piece.yStepC = one / 2;
        const Lent out(CutPipe::Stride(piece.dstWidth) * piece.dstHeight);
        CutPipe pipe;
        ASSERT_EQ(pipe.Create(nullptr), 0);
        pipe.Cut(input, piece, reinterpret_cast<std::uintptr_t>(out.bytes.data()));
        for (std::uint32_t y = 0; y < piece.dstHeight; ++y)
            EXPECT_EQ(out.bytes[y * CutPipe::Stride(piece.dstWidth) + 1],
                      4 * std::min(y, piece.srcHeight - 1))
                << y;
    });
}

// The fixture for the whole filter. A test calls run_with_client, makes its Parts in the body, and
// calls bind when networks should be there; without bind the filter runs with no accelerator.
// Parts must be gone before the body ends, since the client is deleted right after it.
struct FaceFilter : AgentRig {
    static constexpr std::uint32_t width = 256, height = 192;
    static constexpr std::size_t meta_size = sizeof(sMetaData), alignment = 64;
    // A level's chroma is the next plane, which is as wide.
    static constexpr std::size_t strides[] = {128, 64, 64, 64},
                                 chroma_strides[] = {256, 128, 64, 64};
    // The luma planes start at half the frame, 128x96. Chroma plane 0 belongs to the full frame,
    // so the chroma of luma plane n is plane n + 1: 128x48 for the 128x96 level.
    static constexpr std::size_t sizes[] = {128 * 96, 64 * 48, 64 * 24, 64 * 12},
                                 chroma_sizes[] = {256 * 96, 128 * 48, 64 * 24, 64 * 12};
    static constexpr std::size_t alignments[] = {64, 64, 64, 64};

    struct Parts {
        // The default size has room for the results alone. Tests that want debug data pass
        // 3019264, which is the 12672 bytes of results and 3006592 bytes of debug data.
        explicit Parts(std::size_t resultSize = sizeof(sCIspKestoResults))
            : results("Results", nullptr, 2, 1, &resultSize, &alignment) {
            out.AttachFilter(&metas);
            filter.BindInput(0, 0, 0, &in);
            filter.BindOutput(0, 0, 0, &out);
            filter.BindBufferPool(0, 0, 0, &results);
            filter.Start();
            filter.ChannelStart(0);
        }
        // Four pools of two buffers each make 8. Every test thus checks at its end that no frame,
        // failed or not, has kept a buffer; a HeldBuffer in a test has to be released before its
        // Parts go.
        ~Parts() {
            filter.ChannelStop(0);
            filter.Stop();
            out.AttachFilter(nullptr);
            EXPECT_EQ(metas.BufferInPoolGet() + lumas.BufferInPoolGet() +
                          chromas.BufferInPoolGet() + results.BufferInPoolGet(),
                      8);
        }
        void send() {
            const HeldBuffer meta = HeldBuffer::From(&metas), luma = HeldBuffer::From(&lumas),
                             chroma = HeldBuffer::From(&chromas);
            sMetaData& it = *meta.as<sMetaData>();
            std::memset(static_cast<void*>(&it), 0, sizeof(it));
            // Counted up before use, so the first frame is number 1 and it.frame is the number of
            // the frame sent last.
            it.frameCount = ++frame;
            // The first luma plane is filled with the low byte of the frame number, by which the
            // debug data test recognises the picture.
            std::memset(luma->DataPointer(), static_cast<int>(frame), sizes[0]);
            it.timestamp = frame * 200'000;
            sFrameExtraInfo info = {};
            info.bTwoBytes = twoBytes;
            info.width = width >> twoBytes;
            info.height = height;
            info.pyramidLevels = levels;
            post_buffers(&in, sent, {meta.get(), nullptr, luma.get(), chroma.get()}, info);
        }
        /// How many faces the host is told; -1: nothing comes.
        int receive(int timeout = 10) {
            // A result with 0 faces and no result at all are different outcomes: the first returns
            // 0, the second -1. On -1, told keeps the bytes of the result before.
            pellumMsg message;
            if (out.Pend(&message, timeout) != 0) return -1;
            const HeldBuffer result(message.buffers()[0]);
            const auto* const bytes = static_cast<const std::byte*>(result->DataPointer());
            // The bytes are copied because the buffer returns to its pool at the end of this call,
            // and the next frame may overwrite it.
            told.assign(bytes, bytes + result->Payload());
            return static_cast<int>(result.as<sCIspKestoResults>()->numFaces);
        }
        int pass() { return send(), receive(); }

        // Members are destroyed in reverse order, so the pools outlive the pipes and the filter
        // that hold their buffers.
        CBufferPoolStatic metas{"Metas", nullptr, 2, 1, &meta_size, &alignment};
        CBufferPoolStatic lumas{"Lumas", nullptr, 2, 4, sizes, alignments, strides};
        CBufferPoolStatic chromas{"Chromas",  nullptr,       2, 4, chroma_sizes,
                                  alignments, chroma_strides};
        CBufferPoolStatic results;
        CPipe in{"In", nullptr, 4}, out{"Out", nullptr, 4};
        CAICamProcKesto1 filter{"AICam", nullptr, 60, 96, 4};
        std::size_t sent = 0;
        std::uint32_t frame = 0;
        std::uint8_t levels = 4; ///< of the pyramid that are the frame's own
        bool twoBytes = false;   ///< to a sample, in half as many columns
        Bytes told;
    };

    // Points the fake nodes at this fixture's orders before the engine starts. The region service
    // exists before the client and goes after it. There are two faces by default, and only the
    // first is given an id and a size here.
    void run_with_client(const std::function<void()>& body) {
        FakeNodes::now = &nodes;
        nodes.faces.resize(2);
        nodes.faces[0].id = 7;
        nodes.faces[0].width = nodes.faces[0].height = 50;
        with_engine([&] {
            const auto regions = std::make_unique<CROIService>("ROI", nullptr, 0, 0);
            client = new CNexoClient("NexoClient", nullptr, 50);
            body();
            delete client;
        });
    }

    void bind() {
        neighbour.bind_with_networks(
            *client, {4, 5, 6, 7}, [](std::uint32_t slot) { return slot == 4 ? 1'089'536u : 64u; });
    }

    LonelyLink neighbour{machine};
    CNexoClient* client = nullptr;
    FakeNodes nodes;
};

// The filter answers frames before the accelerator is bound, with 0 faces. Frame 3 is the first
// with networks and looks for faces, frames 4 to 7 follow them, and frame 8 looks again, which
// makes two detections.
TEST_F(FaceFilter, FramesPassWithoutTheAcceleratorAndFacesComeWithIt) {
    run_with_client([&] {
        Parts it;
        EXPECT_EQ(it.pass(), 0);
        EXPECT_EQ(it.pass(), 0);
        bind();
        EXPECT_EQ(it.pass(), 2);
        _sROIInfoNode node;
        ASSERT_EQ(CROIService::instance->GetLatest(eROIIndex_Face, &node, 0), 0);
        EXPECT_EQ(node.frameNo, 3u);

        // Four frames are only followed, then faces are looked for again.
        for (int n = 0; n < 5; ++n)
            EXPECT_EQ(it.pass(), 2);
        EXPECT_EQ(nodes.detections, 2);

        unbind_neural_link(0);
        EXPECT_EQ(it.pass(), 0);
        // When the link ends, an entry without windows is published, so that readers of the
        // service don't go on using the last faces.
        ASSERT_EQ(CROIService::instance->GetLatest(eROIIndex_Face, &node, 0), 0);
        EXPECT_EQ(node.numWindows, 0u);
        bind();
        EXPECT_EQ(it.pass(), 2);
        // With three levels the fourth plane isn't this frame's own. The frame is dropped without
        // a result, rather than being answered with 0 faces.
        it.levels = 3;
        EXPECT_EQ(it.pass(), -1) << "the last one shows an older frame";
    });
}

// A frame that waits for a network must end when the link does. The wait lasts longer than 900 by
// itself, so an answer within 250 of the unbinding shows that the unbinding ended it. Three rounds
// show that nothing is left behind that would disturb the next link.
TEST_F(FaceFilter, AFrameAtWorkOutlivesTheEndOfTheLink) {
    run_with_client([&] {
        Parts it;
        bind();
        EXPECT_EQ(it.pass(), 2);
        for (int round = 0; round < 3; ++round) {
            client->PropertyWrite(CNexoClient::bypassProperty, 0); // the accelerator has crashed
            it.send();
            EXPECT_EQ(it.receive(900), -1);
            const std::uint64_t start = machine.now();
            unbind_neural_link(0);
            EXPECT_EQ(it.receive(), 0);
            EXPECT_LT(double(machine.now() - start) / 24'000, 250);
            EXPECT_EQ(it.pass(), 0);
            bind();
            EXPECT_EQ(it.pass(), 2);
        }
    });
}

// Detection succeeds, but the network for tracking doesn't end. The two faces found must then be
// withheld, and the frame still gets a result with 0 faces once the link is gone, without a second
// detection.
TEST_F(FaceFilter, FacesThatCouldNotBeFollowedAreNotTold) {
    run_with_client([&] {
        Parts it;
        bind();
        // The accelerator crashes once it has found them.
        nodes.onDetection = [&] { client->PropertyWrite(CNexoClient::bypassProperty, 0); };
        it.send();
        EXPECT_EQ(it.receive(500), -1);
        unbind_neural_link(0);
        EXPECT_EQ(it.receive(), 0);
        EXPECT_EQ(nodes.detections, 1);
    });
}

// Here nothing unbinds the link, so the filter has to give up by itself. Together with the 900
// above this places its limit between 900 and 1200. Afterwards frames are answered within the
// usual 10, and binding anew is enough to get faces again.
TEST_F(FaceFilter, AnAcceleratorThatIsSilentIsLeftAloneUntilItIsBoundAgain) {
    run_with_client([&] {
        Parts it;
        bind();
        client->PropertyWrite(CNexoClient::bypassProperty, 0);
        it.send();
        EXPECT_EQ(it.receive(1200), 0);
        EXPECT_EQ(it.pass(), 0) << "the next frame doesn't wait";
        unbind_neural_link(0);
        bind();
        EXPECT_EQ(it.pass(), 2);
    });
    EXPECT_THAT(log, HasSubstr("detNet timeout 1"));
}

// After a timeout the network may still write to its buffer, so the block must be kept until the
// late answer arrives and then be freed. The number of blocks therefore stays the same after a
// timeout and falls by one after the answer, in each of the 18 rounds; a drift would show a leak
// or a block freed too early.
TEST_F(FaceFilter, AnAcceleratorThatAnswersLateCostsNoBuffers) {
    run_with_client([&] {
        Parts it;
        bind();
        sCDMediaBusManagerRecvBufMsg answer = {};
        answer.bufNbr = 1;
        // The filter's next one has the same index.
        void* const buffer = client->GetIpcSharedBuffer(64, answer.bufIndex[0]);
        client->ReturnIpcSharedBuffer(buffer, answer.bufIndex[0]);
        EXPECT_EQ(it.pass(), 2);
        client->PropertyWrite(CNexoClient::bypassProperty, 0);
        const std::size_t blocks = host.memory().blocks().size();
        for (int frame = 0; frame < 18; ++frame) {
            it.send();
            EXPECT_EQ(it.receive(1200), 0);
            EXPECT_EQ(host.memory().blocks().size(), blocks) << "a network may write to it";
            sNexoIpcProgCallSubPacket call{
                .hdr = {0, neural::link::called, arch::tag("acam"), sizeof(call)}};
            CNexoClient::SAPServiceCallBackFunc(&answer, sizeof(answer), &call, sizeof(call),
                                                client);
            pellum::port::sleep(2);
            ASSERT_EQ(host.memory().blocks().size(), blocks - 1) << frame;
        }
        client->PropertyWrite(CNexoClient::bypassProperty, 1);
        EXPECT_EQ(it.pass(), 2);
    });
}

// 0x1B15 turns tracking off and on. Two frames with tracking make one detection and two tracker
// runs, since the frame that detects is tracked as well. The two without it add a detection each
// and no tracker run, and a change of the faces shows at once.
TEST_F(FaceFilter, WithoutTrackingFacesAreLookedForInEveryFrame) {
    run_with_client([&] {
        Parts it;
        bind();
        EXPECT_EQ(it.pass(), 2);
        EXPECT_EQ(it.pass(), 2);
        it.filter.PropertyWrite(0, 0x1B15, 0);
        nodes.faces.clear();
        EXPECT_EQ(it.pass(), 0);
        nodes.faces.resize(3);
        EXPECT_EQ(it.pass(), 3);
        EXPECT_EQ(nodes.detections, 3);
        EXPECT_EQ(nodes.tracked, 2);
        it.filter.PropertyWrite(0, 0x1B15, 1);
        EXPECT_EQ(it.pass(), 3) << "the tracker begins anew";
        EXPECT_EQ(nodes.detections, 4);
    });
}

// Bit 9 acts on the write and not on a change of value: the same value is written twice and
// restarts twice. Without it the tracker would go on with the old faces, as their new number is
// seen only by a detection.
TEST_F(FaceFilter, TheHostHasFacesLookedForAnew) {
    constexpr std::uint32_t restart = 1 << 9, detectAlways = 0x1B16;
    run_with_client([&] {
        Parts it;
        bind();
        EXPECT_EQ(it.pass(), 2);
        EXPECT_EQ(it.pass(), 2);
        for (const int faces : {3, 4}) {
            nodes.faces.resize(faces);
            it.filter.PropertyWrite(0, 0x1B02, restart);
            EXPECT_EQ(it.pass(), faces);
            EXPECT_EQ(it.pass(), faces) << "it restarts once";
        }
        EXPECT_TRUE(nodes.detectsAlways);
        // This write leads to a new tracker, as the flag is handed over when one is made.
        it.filter.PropertyWrite(0, detectAlways, 0);
        EXPECT_EQ(it.pass(), 4);
        EXPECT_FALSE(nodes.detectsAlways);
    });
}

// The faces are withdrawn from the region service by the write itself, before another frame comes.
// While bypassed, frames give no result at all, which differs from 0 faces.
TEST_F(FaceFilter, ABypassedCameraShowsNobodyUntilTheHostEndsThat) {
    constexpr std::uint32_t bypass = 0x1B01, on = 2;
    run_with_client([&] {
        Parts it;
        bind();
        EXPECT_EQ(it.pass(), 2);
        _sROIInfoNode node;
        EXPECT_EQ(CROIService::instance->GetLatest(eROIIndex_Face, &node, 0), 0);
        it.filter.PropertyWrite(0, bypass, on);
        EXPECT_NE(CROIService::instance->GetLatest(eROIIndex_Face, &node, 0), 0);
        EXPECT_EQ(it.pass(), -1);
        it.filter.PropertyWrite(0, bypass, 0);
        EXPECT_EQ(it.pass(), 2);
    });
}

TEST_F(FaceFilter, BehindANewStreamFacesAreLookedForAnew) {
    run_with_client([&] {
        Parts it;
        bind();
        const std::pair<const char*, std::function<void()>> pauses[] = {
            {"no tracking",
             [&] {
                 it.filter.PropertyWrite(0, 0x1B15, 0);
                 it.pass();
                 it.filter.PropertyWrite(0, 0x1B15, 1);
             }},
            {"a new stream", [&] { it.filter.ChannelStop(0), it.filter.ChannelStart(0); }},
        };
        for (const auto& [text, pause] : pauses) {
            EXPECT_EQ(it.pass(), 2);
            EXPECT_EQ(it.pass(), 2);
            pause();
            // Read after the pause, because the pause without tracking makes a detection of its
            // own. The frames so far are too few for the regular fifth one, so the next detection
            // can only come from the pause.
            const int before = nodes.detections;
            EXPECT_EQ(it.pass(), 2);
            EXPECT_EQ(nodes.detections, before + 1) << text;
        }
    });
}

// The value 1 leaves just the batch for one face, like the case {3, 10, 1, 0} of procedure_for.
// The second face then gets no smile and isn't followed: the fake tracker moves a face by a pixel
// for each frame, so the first is at 2 and the second stays at 1 from the frame before.
TEST_F(FaceFilter, FacesBeyondTheLargestBatchGetNothingFromItsNetwork) {
    constexpr std::uint32_t describes = 0x1B14, describing = 0x1B0D, following = 0x1B0E;
    run_with_client([&] {
        Parts it;
        bind();
        it.filter.PropertyWrite(0, describes, 1);
        EXPECT_EQ(it.pass(), 2); // the networks come with all their batches
        it.filter.PropertyWrite(0, describing, 1);
        it.filter.PropertyWrite(0, following, 1);
        EXPECT_EQ(it.pass(), 2);
        const auto& told = *reinterpret_cast<const sCIspKestoResults*>(it.told.data());
        const auto& [first, second] = std::tie(told.unscaledFaces[0], told.unscaledFaces[1]);
        EXPECT_EQ(first.smile, 55);
        EXPECT_EQ(second.smile, 0);
        EXPECT_EQ(first.face.x, 2);
        EXPECT_EQ(second.face.x, 1);
    });
}

// Refused memory is a passing state: frames are answered with 0 faces, and the next one after
// memory is back gets its faces without a new binding. A network that stays silent is given up
// until it is bound again.
TEST_F(FaceFilter, AHostWithoutMemoryGetsFacesLater) {
    run_with_client([&] {
        Parts it;
        bind();
        host.memory().refuses = 1;
        EXPECT_EQ(it.pass(), 0);
        EXPECT_EQ(it.pass(), 0);
        host.memory().refuses = 0;
        EXPECT_EQ(it.pass(), 2);
    });
}

TEST_F(FaceFilter, DebugDataGoesIntoBuffersThatHaveRoomForIt) {
    run_with_client([&] {
        bind();
        {
            // The host has asked for debug data, but these buffers hold only the results. The
            // reported size grows, and the frame still gets its faces without the data.
            Parts small;
            small.filter.PropertyWrite(0, 0x1B02, 1 << 4);
            EXPECT_EQ(small.filter.MetaDataSize(0), 3019264u);
            EXPECT_EQ(small.filter.MetaDataSize(1), 12672u);
            EXPECT_EQ(small.pass(), 2);
        }
        Parts it(3019264);
        it.filter.PropertyWrite(0, 0x1B02, 1 << 3);
        it.send();
        pellumMsg message;
        ASSERT_EQ(it.out.Pend(&message, 10), 0);
        const HeldBuffer buffer(message.buffers()[0]);
        const auto& results = *buffer.as<sCIspKestoResults>();
        const auto& debug = *reinterpret_cast<const sCIspKestoDebugData*>(&results + 1);
        EXPECT_EQ(results.dbgDataOffset, 12672u);
        EXPECT_EQ(debug.version, 1);
        // The sections start at 256 and are rounded up to 64 bytes: 256 + 1966144 + 491584 +
        // 130624 for the pictures, then 49216 for the stages, gives 2637824.
        EXPECT_EQ(debug.sections[KESTO_DEBUG_TRK_EXT_STATE].offset, 2637824u);
        const auto section = [&](eKestoDebugSection id) {
            return reinterpret_cast<const std::uint8_t*>(&debug) + debug.sections[id].offset;
        };
        const auto& stages =
            *reinterpret_cast<const sCIspKestoDebugAcResult*>(section(KESTO_DEBUG_AC_RESULT));
        // Detection and tracking have both run in this first frame. The last two stages stay
        // unwritten because the networks that describe faces weren't asked for.
        EXPECT_THAT(stages.isWritten, ElementsAre(1, 1, 1, 1, 0, 0));
        const std::uint8_t* const picture = section(KESTO_DEBUG_PYR0);
        EXPECT_EQ(std::count(picture, picture + std::ptrdiff_t{sizes[0]}, it.frame),
                  std::ptrdiff_t{sizes[0]});
    });
}

// The host can write to a result buffer while the filter works on the frame. The count and the
// size of the result must come from the filter's own memory and not be read back from the buffer.
TEST_F(FaceFilter, WhatTheHostWritesIntoItsBufferMeanwhileLeadsNowhere) {
    run_with_client([&] {
        bind();
        Parts it;
        void* blocks[2];
        {
            // Both buffers are held at once to learn both addresses, since either may be used for
            // the frame. The scope gives them back before the frame is sent.
            const HeldBuffer both[] = {HeldBuffer::From(&it.results),
                                       HeldBuffer::From(&it.results)};
            std::ranges::transform(both, blocks,
                                   [](const auto& held) { return held->DataPointer(); });
        }
        nodes.onDetection = [&] {
            for (void* const block : blocks)
                std::memset(block, 0x11, sizeof(sCIspKestoResults));
        };
        EXPECT_EQ(it.pass(), 2);
        EXPECT_EQ(it.told.size(), sizeof(sCIspKestoResults));
    });
}

// A result with debug data is served as a file and run again in place of the camera's picture. The
// recorded frame is one that was followed, so its replay depends on the recorded tracker state and
// makes no detection.
TEST_F(FaceFilter, ARecordedFrameIsLookedAtAgain) {
    constexpr std::uint32_t withDebugData = 1 << 3, replay = 0x1B10;
    chip::RpcServer server{host};
    run_with_client([&] {
        const Client rpc;
        bind();
        for (AcV1Object& face : nodes.faces)
            face.width = face.height = 50;
        Parts it(3019264);
        it.filter.PropertyWrite(0, 0x1B02, withDebugData);
        EXPECT_EQ(it.pass(), 2);
        EXPECT_EQ(it.pass(), 2); // followed, but not found
        const Bytes recorded = it.told;
        it.twoBytes = true;
        EXPECT_EQ(it.pass(), 2);
        const Bytes ofTwoBytes = it.told;
        it.twoBytes = false;
        const auto results = [](const Bytes& from) {
            return *reinterpret_cast<const sCIspKestoResults*>(from.data());
        };
        const auto pass = [&](const Bytes& file) {
            // send raises the frame number first, hence the + 1 in the name. The assignment
            // replaces the whole set of files, so an output from an earlier replay can't be taken
            // for the new one.
            server.files = {{"/Replay/ac-" + std::to_string(it.frame + 1) + ".kstm", file}};
            it.send();
            return it.receive(100);
        };
        // Five frames include a detection, which finds nobody. The tracker is empty from then on,
        // and the faces in a replay can come from the file alone.
        nodes.faces.clear();
        for (int n = 0; n < 5; ++n)
            it.pass();
        EXPECT_EQ(it.pass(), 0);

        it.filter.PropertyWrite(0, replay, 1);
        const int before = nodes.detections;
        EXPECT_EQ(pass(recorded), 2);
        EXPECT_EQ(nodes.detections, before);
        EXPECT_EQ(std::memcmp(results(it.told).faces, results(recorded).faces,
                              sizeof(sCIspKestoResults::faces)),
                  0);
        EXPECT_EQ(server.files["replay-output-" + std::to_string(it.frame) + ".kstm"], it.told);

        it.twoBytes = true;
        EXPECT_EQ(pass(ofTwoBytes), 2);
        it.twoBytes = false;

        // Others don't make a list.
        EXPECT_EQ(pass({}), -1);
        EXPECT_EQ(pass(Bytes(recorded.begin(), recorded.end() - 1)), -1);
        EXPECT_EQ(pass(Bytes(recorded.size() + 65536)), -1);
        // Overwrites four bytes of a good recording, so that a single field is wrong at a time.
        const auto change = [&](std::size_t at, std::uint32_t value) {
            Bytes changed = recorded;
            std::memcpy(&changed.at(at), &value, sizeof(value));
            return pass(changed);
        };
        // Sections start 8 bytes into the debug data, behind the version and the total size.
        // level0 is the header of the first picture, behind 0x140000 bytes of luma and 0xA0000 of
        // chroma in a section that starts at 256.
        constexpr std::size_t debug = sizeof(sCIspKestoResults), sections = debug + 8,
                              level0 = debug + 256 + 0x1E0000;
        // In turn: a foreign version, no debug data, pictures not marked as there, an offset that
        // wraps around 32 bits once a size is added, and a width, a height and a stride that don't
        // fit the room.
        for (const auto& [at, value] : {std::pair{std::size_t{0}, 7u},
                                        {offsetof(sCIspKestoResults, dbgDataOffset), 0u},
                                        {debug, 0u},
                                        {sections + 4, 0xFFFFFF00u},
                                        {level0, 0u},
                                        {level0 + 4, 1u << 20},
                                        {level0 + 8, 1u << 31}})
            EXPECT_EQ(change(at, value), -1) << at;
        std::mt19937 random(1);
        for (int n = 0; n < 15; ++n) {
            const std::size_t places[] = {debug, level0, debug + 2637824};
            // Random words go into the debug header, the picture's header or the tracker's state.
            // The outcome of these isn't checked, as some may hit unused bytes; what counts is
            // that the good recording replays afterwards.
            change(places[random() % 3] + random() % 400 / 4 * 4, random());
        }
        EXPECT_EQ(pass(recorded), 2);
    });
}

// The number counts frames in which faces are looked for. The three frames without networks use
// none of it up; of the next twelve, frames 1, 6 and 11 detect, and the first two of these are
// saved with 1 + 6 files each.
TEST_F(FaceFilter, TheHostGetsTheInputsOfAsManyFramesAsItWants) {
    constexpr std::uint32_t saveInputs = 0x1B05;
    constexpr std::size_t planes = 6;
    chip::RpcServer server{host};
    run_with_client([&] {
        const Client rpc;
        Parts it;
        const auto pass = [&] { return it.send(), it.receive(100); };
        it.filter.PropertyWrite(0, saveInputs, 2);
        for (int n = 0; n < 3; ++n)
            EXPECT_EQ(pass(), 0);
        EXPECT_EQ(server.files.size(), 0u) << "nobody looks for faces";
        bind();
        for (int n = 0; n < 12; ++n)
            EXPECT_EQ(pass(), 2);
        EXPECT_EQ(nodes.detections, 3);
        EXPECT_EQ(server.files.size(), 2 * (1 + planes));
    });
}

TEST_F(FaceFilter, AnyPropertyAndAnyFrameIsTaken) {
    run_with_client([&] {
        Parts it;
        bind();
        std::mt19937 random(1);
        for (int n = 0; n < 300; ++n) {
            // Half of the values are arbitrary and half are 0 to 3, so that switches and small
            // counts are hit often. The first argument goes up to 4, although only channel 0 is
            // started.
            it.filter.PropertyWrite(random() % 5, 0x1B00 + random() % 0x62,
                                    random() % 2 ? random() : random() % 4);
            if (n % 6 != 0) continue;
            it.send();
            it.receive();
        }
        // Results that came too late for the receive above are taken out here; otherwise their
        // buffers would be absent from the count when Parts goes.
        while (it.receive() >= 0) {
        }
    });
}

} // namespace
} // namespace camera::test
