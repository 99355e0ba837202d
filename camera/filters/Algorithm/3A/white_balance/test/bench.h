/*
 * Puts the filter between pipes that the test feeds and empties itself, with a simulated scene as
 * the source of statistics. A test changes the scene's members, calls frame() or frames(), and
 * gets copies of whatever reached the two outputs along with the host's section. Each call shoots
 * the scene, fills three pooled buffers, posts them and gives the filter time to run. The
 * destructor checks that every buffer has found its way back.
 */
#pragma once
// The filter before the small scene, with the test in the place of statistics, capture and
// algorithm control.

#include "camera/bases/HeldBuffer.h"
#include "camera/bases/post.h"
#include "camera/drivers/Algorithm/3A/white_balance/test/rig.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/system/test/board.h"
#include "pellum/buffers/CBufferPoolStatic.h"

namespace camera::test {

class WhiteBalanceBench {
  public:
    /// What a frame has led to.
    struct Outcome {
        std::optional<sAWBMetaData> to_capture, to_algorithms;
        sCIspMetaDataSharedAWB host;
    };

    explicit WhiteBalanceBench(eAWBMultiChUseCase useCase = AWB_MULTICH_BACK_DUAL)
        : filter("AWB", nullptr, 60, useCase) {
        for (CPipe* const pipe : {&to_capture, &to_algorithms})
            pipe->AttachFilter(&results);
        filter.BindInput(0, 0, CAWB_INPUT_0, &first);
        filter.BindOutput(0, 0, CAWB_OUTPUT_0, &to_capture);
        filter.BindOutput(0, 0, CAWB_OUTPUT_1, &to_algorithms);
        filter.BindBufferPool(0, 0, CAWB_POOL_0, &results);
        // Pipes and pool are bound before the start, and a later change of the inputs needs
        // restart() to be counted.
        filter.Start();
        filter.ChannelStart(0);
        scene.meta.masterCam = scene.meta.masterCamPreview = 1;
    }
    ~WhiteBalanceBench() {
        // The filter is stopped and the pipes are detached before the pools are counted; a buffer
        // still held anywhere makes the counts fall short.
        filter.Stop();
        for (CPipe* const pipe : {&to_capture, &to_algorithms})
            pipe->AttachFilter(nullptr);
        EXPECT_EQ(results.BufferInPoolGet(), result_count);
        EXPECT_EQ(inputs.BufferInPoolGet(), input_count);
    }

    void restart() {
        filter.ChannelStop(0);
        filter.ChannelStart(0);
    }

    /// `flash` is the measurement phase.
    Outcome frame(std::uint32_t flash = 1) {
        scene.meta.flash.measurementPhase = flash;
        scene.Shoot();
        return send(first);
    }
    sAWBMetaData frames(int count) {
        // All but the last frame are shot for their effect alone. If the last yields nothing, the
        // answer is an all-zero record, in which a temperature reads as 0.
        while (--count > 0)
            frame();
        return frame().to_capture.value_or(sAWBMetaData{});
    }

    /// The scene's last frame.
    Outcome send(CPipe& pipe) {
        const HeldBuffer statistics = HeldBuffer::From(&inputs), meta = HeldBuffer::From(&inputs),
                         block = HeldBuffer::From(&inputs);
        *meta.as<sMetaData>() = scene.meta;
        // The buffers are used again and again, so leftovers of earlier frames are cleared.
        std::memset(statistics->DataPointer(), 0, input_size);
        std::memset(block->DataPointer(), 0, input_size);
        HostLayout layout(statistics_size);
        layout.enable(CISP_META_DATA_STATS, statistics_from_host);
        layout.write_directory(*block.as<sCIspMetaDataShared>());
        const HostBlock host(block.get());
        // The statistics lie in just one place, the host's block or the buffer of their own, and
        // the other stays zero.
        std::memcpy(statistics_from_host ? host.bytes(CISP_META_DATA_STATS, 4).data()
                                         : statistics->DataPointer(),
                    &scene.Header(), statistics_size);
        // Runs on a finished, valid block, just before it is posted, so a test can spoil any part
        // of it.
        if (tamper) tamper(host);

        EXPECT_TRUE(post_buffers(&pipe, sent_, {statistics.get(), meta.get(), block.get()}, 0));
        // Gives the filter its turn; the outputs are then read without waiting.
        pellum::port::sleep(1);
        const auto* const section = host.section<sCIspMetaDataSharedAWB>();
        return {take(to_capture), take(to_algorithms),
                section ? *section : sCIspMetaDataSharedAWB{}};
    }

    static constexpr int result_count = 3, input_count = 9;
    static constexpr std::size_t result_size = sizeof(sAWBMetaData), input_size = 0x20000,
                                 alignment = 64;

    awb::test::ColourScene scene;
    // Reads the scene, so it must stay declared after it.
    const std::uint32_t statistics_size = scene.Header().statBufferSizeTotal;
    bool statistics_from_host = false;
    std::function<void(const HostBlock&)> tamper;

    CBufferPoolStatic results{"Results", nullptr, result_count, 1, &result_size, &alignment};
    CBufferPoolStatic inputs{"Inputs", nullptr, input_count, 1, &input_size, &alignment};
    CPipe first{"First", nullptr, 1}, second{"Second", nullptr, 1};
    CPipe to_capture{"AWB2IC", nullptr, 2}, to_algorithms{"AWB2Algo", nullptr, 2};
    // Declared last and so destroyed first, while the pools and pipes it uses still exist.
    CAWBVemra filter;

  private:
    static std::optional<sAWBMetaData> take(CPipe& pipe) {
        pellumMsg message;
        if (pipe.Pend(&message, 0) != 0) return {};
        EXPECT_EQ(message.buffers().size(), 3u);
        // Copies the record out; the temporary holder then lets go of the buffer.
        return *HeldBuffer(message.buffers()[0]).as<sAWBMetaData>();
    }

    std::size_t sent_ = 0;
};

} // namespace camera::test
