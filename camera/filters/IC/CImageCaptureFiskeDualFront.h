#pragma once
// The two front cameras: colour and infrared. The colour camera always leads; the infrared one
// follows only its timing, and keeps its own exposure. The bodies are in pairs/front.cpp.

#include "camera/filters/IC/CImageCaptureFiskePair.h"

class CImageCaptureFiskeDualFront final : public CImageCaptureFiskePair {
  public:
    CImageCaptureFiskeDualFront(const char* name, CObject* parent, int priority,
                                std::size_t channelBase, std::size_t chTot);
    ~CImageCaptureFiskeDualFront() override;

    int SignalProcessor(SEMA semaphore) override;

  private:
    using Self = CImageCaptureFiskeDualFront;
    static constexpr std::size_t masterCam = 0, slaveCam = 1;
    static const sCFSMElem MasterFSMDefinition[], SlaveFSMDefinition[];

    bool GroupCommand(std::size_t ch, std::int32_t opcode, void* arguments) override;
    void SyncControlSet(u32 control) override;
    std::size_t RolesAssign() override;
    void SlaveStart(std::size_t reference) override;
    void ExposuresApply(std::size_t reference, bool both) override;
    void BracketApply(std::size_t reference, sAEMetaDataExt& request, bool both) override;
    bool NextFrameCounts(std::size_t ch) const override;

    void ColorLensTell();
    void MasterFrameStart();
    void MasterFrameEnd();
    void SlaveFrameEnd();
    void WatchdogRestart();
    void OwnBurstFit(sAEMetaDataExt& request);
    static void FSMMasterErrHandleRestart(CImageCaptureFiskePair& pair);

    pellum::port::Timer* pErrorRestartTimer;
    SEMA errorRestartTimerSema;
};
