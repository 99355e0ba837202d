/*
 * Puts both detectors, their client and the region service into a running engine for as long as a
 * test body lasts. A test turns a card into pictures, copies them into a frame and posts it. The
 * networks' calls then pile up in the accelerator until the test answers them, and the results are
 * read from the frame itself. A test that wants networks has to bind before it posts, and can do
 * so only inside the body, where the client exists.
 */
#pragma once
// The infrared camera's two detectors one behind the other, on the engine's model. The test has the
// frames and plays the accelerator.

#include "camera/IspEngine/agent/test/agent_rig.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/DCN/demo/DetectorPair.h"
#include "camera/filters/DCN/demo/painting.h"
#include "camera/filters/DCN/test/accelerator.h"

namespace camera::test {

struct Detectors : AgentRig {
    static constexpr std::uint32_t face_user = arch::tag("fdir"),
                                   attention_user = arch::tag("tmda");
    static constexpr std::size_t small_size = infrared::small_size;
    using FD = sCIspMetaDataSharedFD;
    using Attention = sCIspMetaDataSharedAttention;
    using Frame = DetectorPair::Frame;

    /// In pixels of the small picture.
    struct Card {
        float x = 105, y = 112, size = 80;
        bool eyes_open = true;
        float brightness = 1;
        auto operator<=>(const Card&) const = default;
    };
    struct Picture {
        std::vector<std::byte> small, raw; ///< the whole frame only where a small face needs it
    };

    // The platform has to stand before the engine starts. With 162 in its place, the detectors
    // report no infrared faces.
    Detectors() { offer.platform = 194; }

    // The pair lives in an inner scope so that its filters are gone before the client is deleted.
    // Both filters are stopped while the accelerator is still bound or already unbound, as the
    // body left it.
    void with_detectors(const std::function<void()>& body) {
        with_engine([&] {
            const auto regions = std::make_unique<CROIService>("ROI", nullptr, 0, 0);
            client = new CNexoClient("NexoClient", nullptr, 50);
            {
                const auto made = std::make_unique<DetectorPair>(layout, flow);
                parts = made.get();
                body();
                for (CDcnProcFiske* const filter : parts->Filters())
                    filter->ChannelStop(3);
                parts->Told();
                // A frame that the body or a filter still held would be missing from its pool
                // here. Frames therefore have to be locals of the body.
                for (const auto* const it :
                     {&parts->raws, &parts->metas, &parts->blocks, &parts->smalls})
                    EXPECT_EQ(it->pool.BufferInPoolGet(), DetectorPair::buffers)
                        << it->pool.NameGet();
            }
            delete client;
        });
    }
    void bind() { accelerator.bind(*client, {face_user, attention_user}); }

    // Painted pictures are kept for the whole process, by card. An empty small picture means a
    // card not seen before, and references stay valid because a map doesn't move its elements.
    static const Picture& picture_of(const Card& card) {
        static std::map<Card, Picture> known;
        Picture& it = known[card];
        if (!it.small.empty()) return it;
        const chip::Surfaces surfaces =
            chip::builtin::card_on_wall(card.x, card.y, card.size, card.eyes_open);
        it.small.resize(small_size);
        infrared::paint_small(surfaces, card.brightness, it.small.data());
        // From size 75 on, raw stays empty and draw leaves the frame's whole picture as it was.
        if (card.size >= 75) return it;
        it.raw.resize(infrared::raw_size);
        infrared::paint_raw(surfaces, it.raw.data());
        return it;
    }

    Frame draw(const Card& card) {
        Frame it = parts->Next();
        EXPECT_TRUE(it);
        const Picture& picture = picture_of(card);
        std::memcpy(it.small->DataPointer(), picture.small.data(), small_size);
        if (!picture.raw.empty())
            std::memcpy(it.raw->DataPointer(), picture.raw.data(), picture.raw.size());
        return it;
    }
    static void post(CPipe& pipe, const Frame& frame) {
        DetectorPair::Post(pipe, frame);
        pellum::port::sleep(2);
    }
    /// Until all networks have answered.
    void work() {
        // The queue is looked at anew after each answer, because an answer from the first detector
        // can bring calls from the second.
        while (!accelerator.calls.empty())
            answer(0);
    }
    // The user has to be read before the accelerator answers, since answering takes the call out
    // of the queue.
    void answer(std::size_t n) {
        const bool ofFaces = accelerator.calls[n].record.progCallPacket.hdr.userId == face_user;
        accelerator.answer(*parts->Filters()[ofFaces ? 0 : 1], n);
    }
    Frame see(const Card& card) {
        Frame it = draw(card);
        post(parts->infrared, it);
        work();
        return it;
    }

    Accelerator accelerator{machine};
    CNexoClient* client = nullptr;
    DetectorPair* parts = nullptr;
    // Layout and flow are handed over when the pair is built, so a test sets them before
    // with_detectors.
    HostLayout layout = DetectorPair::whole_layout();
    std::uint32_t flow = KVZ_FLOW_ATTENTION;
};

} // namespace camera::test
