#pragma once
// Finds the features from which the host tracks how the device moves: it runs the host's actions on
// a small picture of every frame, into a buffer that goes to the host with the frame's metadata.

#include "camera/IspEngine/agent/lists.h"
#include "camera/bases/command.h"
#include "camera/records/channels.h"
#include "camera/wire/general_process_commands.h"
#include "pellum/filters/CMultiFilter.h"

#include <memory>

class OperationRunner;
struct sFrameExtraInfo;

enum eVioOutputPin : std::uint32_t {
    VIO_OUTPUT_PIN_0,
};

class CVioProcFiske final : public CMultiFilter {
  public:
    using u32 = std::uint32_t;
    /// The most bytes that the blob, the reserve and the dump may have, each.
    static constexpr u32 largestSection = 32 << 20;

    CVioProcFiske(const char* name, CObject* parent, int priority, u32 word, std::size_t channels);
    ~CVioProcFiske() override;

    // --- for other tasks; they take effect between two frames. -1: refused ---
    /// The filter keeps a copy of the list. A list that is refused leaves the one before it.
    int SetConfig(std::size_t ch, eCIspVioConfigType type, const std::byte* list, u32 size) {
        return setConfig.send(*this, {ch, true}, type, list, size);
    }
    int SetParameters(std::size_t ch, const sCIspCmdChVioRunTimeParam& it) {
        return setParameters.send(*this, {ch, true}, it.frameDecimation, it.responseThreshold);
    }
    /// Has no effect.
    int PropertyWrite(std::size_t ch, u32 id, u32 value) {
        return propertyWrite.send(*this, {ch, true}, id, value);
    }
    int SetBlobSize(std::size_t ch, u32 size) { return setBlobSize.send(*this, {ch, true}, size); }
    int SetReserveSize(std::size_t ch, u32 reserve, u32 dump) {
        return setReserveSize.send(*this, {ch, true}, reserve, dump);
    }
    /// The filter has a client of the engine while any channel is enabled.
    int SetEnable(std::size_t ch, u32 control) {
        return setEnable.send(*this, {ch, true}, control);
    }

    // --- for the task that sets them ---
    u32 GetEnable(std::size_t ch) const { return channels_[ch].enable; }
    u32 GetOutputSize(std::size_t ch) const;

    void BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override;

  private:
    using Head = camera::ChannelHead;
    static constexpr camera::Command<Head, eCIspVioConfigType, const std::byte*, u32> setConfig{0};
    static constexpr camera::Command<Head, u32, u32> setParameters{1}, propertyWrite{2},
        setReserveSize{4};
    static constexpr camera::Command<Head, u32> setBlobSize{3}, setEnable{5};

    struct Channel {
        /// With the dump at its largest.
        sCIspVioOutputHeader Header() const;

        isp::Items<isp::ListedOperation> operations;
        isp::Items<isp::ListedAction> actions;
        bool hasOperations = false, hasActions = false;
        u32 blobSize = 0, reserveSize = 0, dumpSize = 0;
        sCIspVioShared shared = {6, sCIspCmdChVioRunTimeParam::unchanged};
        u32 enable = 0;
        u32 dropped = 0; ///< outputs that the host was too slow for
    };

    void CmdSetConfig(const Head& head, eCIspVioConfigType type, const std::byte* list, u32 size);
    void CmdSetParameters(const Head& head, u32 frameDecimation, u32 responseThreshold);
    void CmdPropertyWrite(const Head&, u32, u32) {}
    void CmdSetBlobSize(const Head& head, u32 size);
    void CmdSetReserveSize(const Head& head, u32 reserve, u32 dump);
    void CmdSetEnable(const Head& head, u32 control);

    bool IsSetUp(std::size_t ch) const;
    void UpdateThreshold(std::size_t ch);
    /// `running` gets the time at which the host's actions begin.
    isp::Refusal Process(std::size_t ch, const CBuffer& image, const sFrameExtraInfo& frame,
                         std::span<std::byte> output, std::uint64_t& running);

    std::array<Channel, ISP_CAMERA_CHANNEL_TOT> channels_;
    std::unique_ptr<OperationRunner> runner_;
};
