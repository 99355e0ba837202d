#pragma once
// Gets the key points that the vision hardware has found in each frame. It sets the detector for
// the frames to come, gives the host the list, and shows the strongest ones.

#include "camera/bases/command.h"
#include "camera/filters/Algorithm/Keypoint/CKeypoint.h"
#include "camera/filters/Algorithm/Keypoint/adapt.h"
#include "camera/records/geometry.h"

#include <array>
#include <span>

struct sFrameExtraInfo;
struct sKeyPointWord;
struct sMetaData;

class CKeypointFiske final : public CKeypoint {
    using u32 = std::uint32_t;

  public:
    enum Property : u32 {
        PRINT_ONCE = 0x1280,
        ISP_PROPERTY_KEYPOINT_RESET_THRESH = 0x1281,
        RESPONSE_SHIFT = 0x1283,
        KEY_OUT_SHIFT = 0x1284,
        FIXED_THRESHOLD = 0x1285,
        DISPLAY = 0x1286,
        MAG_LOW = 0x1287,
        MAG_HIGH = 0x1288,
        ADAPTIVE = 0x1289,
        KEY_OUT_SHIFT_ADAPT = 0x1290,
    };

    /// `msgCount` is the graph's; messages don't wait here.
    CKeypointFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                   std::size_t channels);

    int PropertyWrite(std::size_t channel, u32 id, u32 value) {
        return propertyWrite.send(*this, {channel, true}, id, value);
    }
    int PropertyRead(std::size_t channel, u32 id, u32* value) {
        return propertyRead.send(*this, {channel, true}, id, value);
    }

    void Started() override;
    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  private:
    static constexpr camera::Command<camera::ChannelHead, u32, u32> propertyWrite{0};
    static constexpr camera::Command<camera::ChannelHead, u32, camera::Answer<u32>> propertyRead{1};

    /// A frame's key points, as far as they lie in their buffer.
    struct Found {
        const sVisionKeypointOutput& record;
        std::span<const sKeyPointWord> points;
    };
    struct Channel : sKeypointState {
        u32 waited = 0; ///< frames since the last setting, without its effect
    };

    void CmdPropertyWrite(const camera::ChannelHead& head, u32 id, u32 value);
    void CmdPropertyRead(const camera::ChannelHead& head, u32 id, u32& value);

    static bool IsNewest(Channel& state, u32 configId);
    void Adapt(std::size_t channel, const sMetaData& meta, const Found& found, CBuffer* host);
    void Print(const sMetaData& meta, const Found& found, u32 maxMag) const;
    void UpdateKeyROI(const sMetaData& meta, const Found& found,
                      const sFrameExtraInfo* extra) const;

    std::array<Channel, CKEYPOINT_CHANNEL_TOT> keypointState;
};
