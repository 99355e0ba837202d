#pragma once
// One camera without the graph behind it: pools for its capture filter, and pipes at whose ends the
// caller stands. For the demonstration, the benchmark and the tests.

#include "camera/bases/HeldBuffer.h"
#include "camera/filters/IC/CImageCaptureWrapper.h"
#include "camera/records/frame_info.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/metadata.h"
#include "pellum/filters/CPipe.h"

class CBufferPoolStatic;

class RawCamera : public CObject {
  public:
    struct Frame {
        HeldBuffer raw, metadata, host;
        HeldBuffer second; ///< of two exposures
        sFrameExtraInfo info = {};

        explicit operator bool() const { return static_cast<bool>(metadata); }
        const sMetaData* operator->() const { return metadata.as<sMetaData>(); }
        HostBlock block() const { return HostBlock(host.get()); }
    };
    static constexpr std::size_t rawBuffers = 3;

    /// Starts the channel, and chooses the configuration with ten bits in a word of each pixel.
    RawCamera(CImageCaptureWrapper& wrapper, std::size_t camera, std::size_t channel,
              std::uint32_t configuration);
    ~RawCamera() override; ///< stopped, and with all frames let go

    // Its host's session.
    void Open();
    void Close();
    int Start(eStreamingMode mode = STREAMING_MODE_DMA);
    int Stop();
    /// Empty when none comes within so many milliseconds.
    Frame Next(int timeout = 200) { return Take(frames_, timeout); }
    static Frame Take(CPipe& pipe, int timeout);
    bool PoolsAreFull() const;

    CICBase& filter;
    const std::size_t channel;
    sCICConfigurationGet sensor = {};

  private:
    struct Pool {
        eCICPool pin;
        std::size_t buffers;
        CBufferPoolStatic* pool = nullptr;
        void* memory = nullptr;
    };
    void PoolCreate(Pool& pool, std::size_t size, std::size_t stride);

    CImageCaptureWrapper& wrapper_;
    const std::size_t camera_;
    const std::uint32_t configuration_;

    std::array<Pool, 3> pools_ = {
        {{CIC_POOL_RAW, rawBuffers}, {CIC_POOL_METADATA, 12}, {CIC_POOL_HOST_METADATA, 12}}};
    CPipe frames_{"Frames", nullptr, 4};
};
