#pragma once
// Phase detection for all cameras. From the focus pixels of each frame it finds how far the lens is
// out of focus, and tells the autofocus filter.

#include "camera/common/PooledMutex.h"
#include "camera/filters/Algorithm/PDAF/filter/commands.h"
#include "camera/records/channels.h"
#include "pellum/filters/CMultiFilter.h"

#include <memory>
#include <span>

struct sMetaData;
namespace PDAF {
class Cameras;
class Channel;
struct InFocusRoi;
struct Output;
} // namespace PDAF

/// Each message starts with the frame's metadata, but for the last.
enum eCPDAFInputPin : std::uint32_t {
    CPDAF_INPUT_PIN_FPCAFE,   ///< two pairs: a raw scaler's focus pixels, and its measures of cells
    CPDAF_INPUT_PIN_AFE,      ///< measures of cells alone
    CPDAF_INPUT_PIN_SHIFTMAP, ///< a map of shifts; the metadata is its third buffer
    CPDAF_INPUT_PIN_TOT,
};
enum eCPDAFOutputPin : std::uint32_t {
    CPDAF_OUTPUT_PIN_TO_CAF, ///< a CPDAFResult
    CPDAF_OUTPUT_PIN_AFE,    ///< where the front end should collect, an sPDAFWindow
    CPDAF_OUTPUT_PIN_TOT,
};
enum eCPDAFBufferPool : std::uint32_t {
    CPDAF_BUFFERPOOL_PDAFMETADATA,
    CPDAF_BUFFERPOOL_TOT,
};

struct sPDAFWindow {
    std::int32_t x, y, width, height;
    std::uint16_t verticalMode;
};

class CPDAF final : public CMultiFilter {
  public:
    using u8 = std::uint8_t;
    using u32 = std::uint32_t;

    CPDAF(const char* name, CObject* parent, int priority, std::size_t channels);
    ~CPDAF() override;

    // --- for other tasks ---
    int Cmd(sCIOObjectCmd* cmd, int timeout) override;
    int PropertyWrite(std::size_t channel, u32 id, u32 value, int timeout = PELLUM_FOR_EVER) {
        sCIOObjectCmd cmd = pdaf_command::PropertyWrite.build(*this, {channel, true}, id, value);
        return Cmd(&cmd, timeout);
    }
    /// No property can be read: the value stays as it is.
    int PropertyRead(std::size_t channel, u32 id, u32* value) {
        return pdaf_command::PropertyRead.send(*this, {channel, true}, id, value);
    }
    /// The host may have begun to help, or ceased to.
    int rpcSetupChanged() { return pdaf_command::rpcSetupChanged.send(*this, {true}); }
    int setMultiCamBehavior(PDAFMultiCamBehavior behavior) {
        return pdaf_command::setMultiCamBehavior.send(*this, {true}, behavior);
    }
    int configure(std::size_t channel, const PDAF::Sensor& sensor) {
        return pdaf_command::configure.send(*this, {channel, true}, sensor);
    }
    /// Looks at what the windows with a weight cover together.
    int setUserDefinedROI(std::size_t channel, std::span<const sCIspRectNormalized> windows,
                          std::span<const bool> weighted, bool wait);
    int setVisibleRect(std::size_t channel, const sCIspRectNormalized& it) {
        return pdaf_command::setVisibleRect.send(*this, {channel, true},
                                                 {it.x, it.y, it.width, it.height});
    }
    int focusHint(std::size_t channel) {
        sCIOObjectCmd cmd = pdaf_command::focusHint.build(*this, {channel, true});
        return Cmd(&cmd, 0);
    }
    int focusNow(std::size_t channel, const sAFFocusNow& request) {
        return pdaf_command::focusNow.send(*this, {channel, true}, request);
    }
    int control(std::size_t channel, std::size_t, const std::array<u8, 36>& data) {
        sCIOObjectCmd cmd = pdaf_command::control.build(*this, {channel, true}, data);
        return Cmd(&cmd, 0);
    }
    int setDebug(std::size_t channel, u32 what, bool enable) {
        return pdaf_command::setDebug.send(*this, {channel, true}, what, enable);
    }
    /// The camera is configured, and has focus pixels.
    bool isEnabled(std::size_t channel) const;

  private:
    using Head = camera::ChannelHead;

    void Started() override;
    void Stopped() override;
    void ChannelStarted(std::size_t channel) override;
    void ChannelStopped(std::size_t channel) override;

    // --- frames.cpp ---
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int SignalProcessor(SEMA signal) override;
    void TakeFrame(std::size_t ch, std::size_t pin, std::span<CBuffer* const> buffers);
    void prepareChannel(std::size_t ch, const sMetaData& meta);
    void ReportResult(std::size_t ch);
    void printTraces(std::size_t ch, u32 mask);

    // --- results.cpp ---
    void postOutput(std::size_t ch);
    void postOutputMultiCam();
    void postOutputToCAF(std::size_t ch, bool mute, const PDAF::Output& output);
    void OutputAFEProc(std::size_t ch);

    // --- commands.cpp, properties.cpp ---
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    void CmdPropertyWrite(const Head& head, u32 id, u32 value);
    void CmdPropertyRead(const Head&, u32, u32&) {}
    void CmdRPCSetupChanged(const camera::NowHead&);
    void CmdSetMultiCamBehavior(const camera::NowHead&, PDAFMultiCamBehavior behavior);
    void CmdConfigure(const Head& head, PDAF::Sensor sensor);
    void CmdSetUserDefinedROI(const Head& head, sBTRect windows, u8 type);
    void CmdSetVisibleRect(const Head& head, sBTRect rect);
    void CmdFocusHint(const Head& head);
    void CmdFocusNow(const Head& head, sAFFocusNow request);
    void CmdControl(const Head&, std::array<u8, 36>) {}
    void CmdSetDebug(const Head& head, u32 mask, bool enable);

    const std::unique_ptr<PDAF::Cameras> cameras_;
    PooledMutex mCmdMutex{"mCmdMutex != (PELLUMMUTEX)0"};
};
