#pragma once
// The infrared camera's two detectors one behind the other, on the engine's model. The test has the
// frames and plays the accelerator.

#include "camera/IspEngine/agent/test/agent_rig.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/DCN/attention/CDcnAttnFiske.h"
#include "camera/filters/DCN/faces/CFDDcnProcFiske.h"
#include "camera/filters/DCN/test/accelerator.h"
#include "camera/filters/PDE/patterns.h"
#include "camera/records/frame_info.h"
#include "camera/records/host_section_depth.h"
#include "camera/records/host_sections.h"
#include "camera/records/host_sections_3a.h"
#include "chip/host/neural/builtin/pictures.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/buffer_message.h"

namespace camera::test {

struct Detectors : AgentRig {
    static constexpr std::uint32_t face_user = arch::tag("fdir"),
                                   attention_user = arch::tag("tmda");
    static constexpr std::size_t buffers = 16, alignment = 64;
    static constexpr std::size_t raw_stride = 1408, raw_size = raw_stride * 1315,
                                 small_stride = 448, small_size = small_stride * 256,
                                 meta_size = sizeof(sMetaData);
    using FD = sCIspMetaDataSharedFD;
    using Attention = sCIspMetaDataSharedAttention;

    /// In pixels of the small picture.
    struct Card {
        float x = 105, y = 112, size = 80;
        bool eyes_open = true;
        float brightness = 1;
        auto operator<=>(const Card&) const = default;
    };
    struct Picture {
        std::vector<std::uint16_t> small;
        std::vector<std::uint8_t> raw; ///< only when a small face needs it
    };

    struct Pool : CBufferPoolStatic {
        Pool(const char* name, std::size_t size, std::size_t stride)
            : CBufferPoolStatic(name, nullptr, buffers, 1, &size, &alignment, &stride) {}
    };

    struct Parts {
        Parts(const HostLayout& layout, std::uint32_t itsFlow)
            : blocks("Blocks", layout.size(), layout.size()), flow(itsFlow), layout_(layout) {
            exposure.AttachFilter(&reader);
            faces.BindInput(3, 0, 0, &infrared);
            faces.BindInput(3, 0, 1, &depths);
            faces.BindOutput(3, 0, CFDDCNPROC_OUTPUT_FRAME, &found);
            faces.BindOutput(3, 0, CFDDCNPROC_OUTPUT_FRAME_D, &passed);
            attention.BindInput(3, 0, 0, &found);
            attention.BindInput(3, 0, 1, &passed);
            attention.BindOutput(3, 0, CDCNPROC_OUTPUT_1, &exposure);
            for (CDcnProcFiske* const it :
                 {static_cast<CDcnProcFiske*>(&faces), static_cast<CDcnProcFiske*>(&attention)}) {
                it->Start();
                it->ChannelStart(3);
            }
        }
        ~Parts() {
            for (CDcnProcFiske* const it :
                 {static_cast<CDcnProcFiske*>(&faces), static_cast<CDcnProcFiske*>(&attention)}) {
                it->ChannelStop(3);
                it->Stop();
            }
            told();
            exposure.AttachFilter(nullptr);
            for (const Pool* const pool : {&raws, &metas, &blocks, &smalls})
                EXPECT_EQ(pool->BufferInPoolGet(), buffers) << pool->NameGet();
        }

        /// A frame that nothing has written to yet.
        struct Frame {
            HeldBuffer raw, meta, block, small;
            sMetaData& record() const { return *meta.as<sMetaData>(); }
            HostBlock host() const { return HostBlock(block.get()); }
        };
        Frame frame() {
            Frame it = {HeldBuffer::From(&raws), HeldBuffer::From(&metas),
                        HeldBuffer::From(&blocks), HeldBuffer::From(&smalls)};
            EXPECT_TRUE(it.raw && it.meta && it.block && it.small);
            std::memset(it.meta->DataPointer(), 0, meta_size);
            std::memset(it.block->DataPointer(), 0, it.block->Size());
            auto& header = *it.block.as<sCIspMetaDataShared>();
            layout_.write_directory(header);
            sMetaData& meta = it.record();
            header.frameCount = meta.frameCount = number++;
            meta.timestamp = 200'000 * number;
            meta.ae.bracketMode = 255;
            meta.ae.irMarker = static_cast<std::int32_t>(flow);
            meta.ae.strobePattern = 3;
            meta.projector.evaluation = CISP_PROJECTOR_SUBMODE_IRFLOOD;
            if (auto* const ae = it.host().section<sCIspMetaDataSharedAE>()) ae->requests = 1;
            return it;
        }
        void post(CPipe& pipe, const Frame& it) {
            CBuffer* const all[] = {it.raw.get(), it.meta.get(), it.block.get(), it.small.get()};
            const pellumMsg message = pellumMsgOfBuffers(0, all, sFrameExtraInfo{});
            EXPECT_EQ(pipe.Post(&message, PELLUM_FOR_EVER), 0);
            pellum::port::sleep(2);
        }
        /// How many frames exposure has been told of.
        std::size_t told() {
            std::size_t count = 0;
            for (pellumMsg message; exposure.Pend(&message, 0) == 0; ++count)
                HeldBuffer(message.buffers()[0]).Release();
            return count;
        }

        Pool raws{"Raws", raw_size, raw_stride}, metas{"Metas", meta_size, meta_size},
            smalls{"Smalls", small_size, small_stride}, blocks;
        CPipe infrared{"In", nullptr, 20}, depths{"Depths", nullptr, 8}, found{"FD2AD", nullptr, 8},
            passed{"FD2AD_D", nullptr, 8}, exposure{"FD2AE", nullptr, 64};
        CObject reader{"Reader", nullptr};
        CFDDcnProcFiske faces{"FDDcn", nullptr, 80, 96, 4};
        CDcnAttnFiske attention{"ADDcn", nullptr, 79, 96, 4};
        std::uint32_t number = 0, flow;

      private:
        const HostLayout layout_;
    };

    Detectors() {
        offer.platform = 194;
        for (const std::size_t section :
             {FD::section, Attention::section, std::size_t{44}, std::size_t{CISP_META_DATA_CRC}})
            layout.enable(section, true);
    }

    void with_detectors(const std::function<void()>& body) {
        with_engine([&] {
            const auto regions = std::make_unique<CROIService>("ROI", nullptr, 0, 0);
            client = new CNexoClient("NexoClient", nullptr, 50);
            {
                const auto made = std::make_unique<Parts>(layout, flow);
                parts = made.get();
                body();
            }
            delete client;
        });
    }
    void bind() { accelerator.bind(*client, {face_user, attention_user}); }

    static const Picture& picture_of(const Card& card) {
        static std::map<Card, Picture> known;
        Picture& it = known[card];
        if (!it.small.empty()) return it;
        using chip::builtin::paint;
        it.small.resize(small_size / 2);
        const auto surfaces =
            chip::builtin::card_on_wall(card.x, card.y, card.size, card.eyes_open);
        const chip::builtin::Bytes bytes = paint(surfaces, chip::builtin::face::input);
        for (std::uint32_t y = 0; y < 256; ++y)
            for (std::uint32_t x = 0; x < 216; ++x)
                it.small[y * small_stride / 2 + x] = static_cast<std::uint16_t>(std::min(
                    16383.0f,
                    card.brightness * 32 *
                        static_cast<float>(
                            bytes[chip::builtin::offset_of(chip::builtin::face::input, x, y)])));
        if (card.size >= 75) return it;
        constexpr auto whole = chip::builtin::picture(1104, 1312, 1);
        const chip::builtin::Bytes pixels = paint(surfaces, {0, 0, 215.4f, 256}, whole);
        it.raw.resize(raw_size);
        for (std::uint32_t y = 0; y < 1312; ++y)
            for (std::uint32_t x = 0; x < 1104; x += 4) {
                // Four samples of 10 bits, half of the range.
                std::uint64_t word = 0;
                for (std::uint32_t n = 0; n < 4; ++n)
                    word |= std::uint64_t(pixels[chip::builtin::offset_of(whole, x + n, y)])
                            << (10 * n + 1);
                std::memcpy(&it.raw[(y + 2) * raw_stride + x / 4 * 5], &word, 5);
            }
        return it;
    }

    Parts::Frame draw(const Card& card) {
        Parts::Frame it = parts->frame();
        const Picture& picture = picture_of(card);
        std::memcpy(it.small->DataPointer(), picture.small.data(), small_size);
        if (!picture.raw.empty()) std::memcpy(it.raw->DataPointer(), picture.raw.data(), raw_size);
        return it;
    }
    /// Until all networks have answered.
    void work() {
        while (!accelerator.calls.empty())
            answer(0);
    }
    void answer(std::size_t n) {
        if (accelerator.calls[n].record.progCallPacket.hdr.userId == face_user)
            accelerator.answer(parts->faces, n);
        else
            accelerator.answer(parts->attention, n);
    }
    Parts::Frame see(const Card& card) {
        Parts::Frame it = draw(card);
        parts->post(parts->infrared, it);
        work();
        return it;
    }

    Accelerator accelerator{machine};
    CNexoClient* client = nullptr;
    Parts* parts = nullptr;
    HostLayout layout;
    std::uint32_t flow = KVZ_FLOW_ATTENTION;
};

} // namespace camera::test
