/*
 * Runs one channel of a capture filter and hands out its raw frames one by one. The constructor
 * opens the channel first, because the image pool is sized from the sensor data that this fills
 * in, then binds three pools and an output. Start and Stop may follow, and Take turns a pipe's
 * message into a frame.
 */
#include "camera/filters/IC/demo/RawCamera.h"

#include "arch/tag.h"
#include "camera/common/SysUtil.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"

RawCamera::RawCamera(CImageCaptureWrapper& wrapper, std::size_t camera, std::size_t channel,
                     std::uint32_t configuration)
    : CObject("RawCamera", nullptr), filter(*wrapper.CaptureFilterGet(camera)), channel(channel),
      wrapper_(wrapper), camera_(camera), configuration_(configuration) {
    Open();
    // The size of an image one line high serves as the stride, and times the height as the buffer
    // size.
    const std::size_t stride =
        RawImageBufferSizeGet(sensor.width, 1, FE_PIXEL_FORMAT_RAW10, FE_PIXEL_UNPACKED);
    PoolCreate(pools_[0], stride * sensor.height, stride);
    PoolCreate(pools_[1], sizeof(sMetaData), 0);
    PoolCreate(pools_[2], filter.MetaDataSizeGet(channel), 0);
    frames_.AttachFilter(this);
    filter.BindOutput(channel, 0, CIC_OUTPUT_0, &frames_);
}

void RawCamera::Open() {
    wrapper_.ChannelStartAsync(camera_);
    // The start is asynchronous, so the configuration is read and set only after this wait.
    wrapper_.WaitForAsyncStartDone(camera_);
    filter.ConfigurationGet(channel, configuration_, &sensor, CONTEXT_SWITCH_CONFIG_NONE);
    filter.ConfigurationSet(channel, configuration_, true);
    filter.SensorInterfaceConfig(channel, FE_PIXEL_FORMAT_RAW10, FE_PIXEL_UNPACKED, false, false);
}

void RawCamera::Close() { filter.ChannelStop(channel); }

void RawCamera::PoolCreate(Pool& pool, std::size_t size, std::size_t stride) {
    constexpr std::size_t alignment = 64;
    constexpr std::uint32_t tag = arch::tag("RAWC");
    const std::size_t bytes = CBufferPoolStatic::PoolSizeGet(pool.buffers, 1, &size, &alignment);
    // The pool is built inside this block, which therefore has to outlive it.
    pool.memory = CSharedMemory::Malloc(bytes, tag);
    PELLUM_CHECK(ASSERT, pool.memory != 0);
    pool.pool =
        pellum::create<CBufferPoolStatic>("pool.pool != 0", "Pool", nullptr, pool.memory, bytes,
                                          pool.buffers, 1, &size, &alignment, &stride);
    filter.BindBufferPool(channel, 0, pool.pin, pool.pool);
}

RawCamera::~RawCamera() {
    // The filter has pointers to the output and the pools, so it stops and lets go of them before
    // they are deleted.
    Close();
    filter.BindOutput(channel, 0, CIC_OUTPUT_0, nullptr);
    frames_.Drop();
    frames_.AttachFilter(nullptr);
    for (const Pool& pool : pools_) {
        filter.BindBufferPool(channel, 0, pool.pin, nullptr);
        delete pool.pool;
        CSharedMemory::Free(pool.memory);
    }
}

int RawCamera::Start(eStreamingMode mode) {
    int rc = filter.StreamingModeSet(channel, mode, true);
    // A step runs only if the one before returned 0; earlier ones aren't undone.
    if (rc == 0) rc = filter.CaptureStart(channel);
    return rc == 0 ? filter.StreamingStart(channel) : rc;
}

int RawCamera::Stop() {
    constexpr int limit = 5000;
    const int rc = filter.CaptureStop(channel, limit);
    // Queued frames go even if the stop failed.
    frames_.Drop();
    return rc;
}

RawCamera::Frame RawCamera::Take(CPipe& pipe, int timeout) {
    pellumMsg message;
    if (pipe.Pend(&message, timeout) != 0) return {};
    // Every buffer gets a holder, though the frame keeps only four; the other holders end with
    // this call.
    std::array<HeldBuffer, PELLUMMSG_REF_MAX> held;
    std::ranges::transform(message.buffers(), held.begin(),
                           [](CBuffer* buffer) { return HeldBuffer(buffer); });
    return {held[CIC_BUFFER_RAW], held[CIC_BUFFER_METADATA], held[CIC_BUFFER_HOST_METADATA],
            held[CIC_BUFFER_SIFR], camera::load<sFrameExtraInfo>(message.references.extra)};
}

bool RawCamera::PoolsAreFull() const {
    // One buffer still out, say 3 of 4 present, makes this false.
    return std::ranges::all_of(pools_, [](const Pool& pool) {
        return std::cmp_equal(pool.pool->BufferInPoolGet(), pool.buffers);
    });
}
