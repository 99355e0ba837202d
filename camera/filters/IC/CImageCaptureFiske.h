#pragma once
// The capture filter of the Fiske generation: its interrupts, its buffers, and the arming of its
// sensor interface. The bodies are in fiske/.

#include "camera/drivers/FE/routing.h"
#include "camera/filters/IC/CImageCaptureAbrin.h"
#include "pellum/buffers/CBufferPoolProxy.h"

class CImageCaptureFiske : public CImageCaptureAbrin {
  public:
    /// With `run` it gets a task of its own.
    CImageCaptureFiske(const char* name, CObject* parent, int priority, std::size_t channel,
                       bool run);
    ~CImageCaptureFiske() override;

    using CObject::Info;
    int Info() const override;

    /// Builds the drivers of the camera's blocks as the board is wired, unless it has them.
    void InstallDevices() override;
    /// While capture is stopped.
    void SelectSifInterface(std::size_t interface);

  protected:
    void InterruptsRegister() override;
    void InterruptsControl(bool disable, int which) override;
    void InterruptsUnregister() override;
    void SignalProcess(ic::Signal signal) override;

    bool RawBufferRequest(bool fallback) override;
    bool SensorInterfaceGo() override;
    void SensorInterfaceUnArm() override;
    bool CheckBusySource() override;
    bool CheckDestinations(u32 tries) override;
    void VisionResizeSetup() override;
    void SifCompressedSizeProcess(CBuffer* hostMetaData) override;
    void InitSifrBuffer() override;
    u32 RawHeightGet(u32 height) override { return height << IsSifrOn(); }
    void GetThumbOutputDMA() override;

  private:
    /// What completes a frame in memory.
    enum : u32 { DONE_IMAGE = 0x1, DONE_SIDEBAND = 0x2, DONE_THUMBNAIL = 0x80 };

    void AxiErrorISR(u32 status, u32 source);
    void SensorInterfaceISR(u32 status, u32 source);
    void SrcDoneISR(u32 status, u32 source);
    void SideBandOutISR(u32 status, u32 source);
    void SideBandInISR(u32 status, u32 source);
    void MIPIInterruptCallback(u32 status);
    template <auto handler>
    void Listen(std::size_t source);
    void DMACollect(u32 done);
    bool CapturedFrameIsCutOff() const;

    HeldBuffer RawBufferTake(eCICPool pool, u32 rows);
    void RawDMAProgram(u32 rows);
    void SifrBufferLink();
    bool NonImageBufferRequest();
    bool IsSifrFrameDisableInDMA() const;
    eDataSource Source() const {
        return static_cast<eDataSource>(DATA_SOURCE_VELMO_SENS0 + sifIndex);
    }

    // The task writes them before it arms a frame, the interrupts from then on.
    u32 intCollectDMA = 0, intCollectedDMA = 0;
    bool sourceDone = false;

    std::array<int, 8> isrHandles = {};
    u32 rtosStrobeISRHandle = 0;
    struct SideBand {
        u32 in, out;
        u64 errorTime;
    };
    std::array<SideBand, 4> sideBands = {};
    CBufferPoolProxy* proxyPool; ///< shows the second exposure within a raw frame
};
