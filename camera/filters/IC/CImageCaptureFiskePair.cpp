#include "camera/filters/IC/CImageCaptureFiskePair.h"

#include "camera/filters/IC/CImageCaptureFiskeStub.h"
#include "camera/filters/IC/core/common.h"

namespace {

enum PairProperty : std::uint32_t {
    pair_interface = 1288,
    pair_sync_control = 1331,
    pair_exposure_ratio = 1332,
    pair_clock_master = 1333,
    pair_preview_master = 1334,
    pair_second_exposure_ratio = 1336,
    pair_long_exposure = 1341,
    pair_ignored = 1349,
};
constexpr std::uint32_t sync_stop = 2;

} // namespace

CImageCaptureFiskePair::CImageCaptureFiskePair(const char* name, CObject* parent, int priority,
                                               std::size_t channelBase, std::size_t chTot,
                                               const Names& names, bool boardNames)
    : CImageCaptureWrapper(name, parent, priority, channelBase, chTot), names_(names),
      boardNames_(boardNames) {
    PELLUM_CHECK(PRE, chTot <= cameras);
}

CImageCaptureFiskeStub& CImageCaptureFiskePair::Camera(std::size_t ch) const {
    return static_cast<CImageCaptureFiskeStub&>(*hIC[ch]);
}

void CImageCaptureFiskePair::InstallDevices() {
    constexpr int priority = 60;
    for (std::size_t i = 0; i < in_.channels; ++i) {
        const std::size_t channel = channelBaseNumber + i;
        const char* const boardName = ic::connectivity(channel).name;
        hIC[i] = new (std::nothrow) CImageCaptureFiskeStub(
            boardNames_ && *boardName ? boardName : names_[i], this, priority, channel, this);
        PELLUM_CHECK(ASSERT, hIC[i] != 0);
        Camera(i).InstallDevices();
    }
}

bool CImageCaptureFiskePair::GroupCommand(std::size_t ch, std::int32_t opcode, void* arguments) {
    if (opcode == ic_command::CaptureStop.opcode) {
        Camera(ch).deferredAE.updateFlags = 0;
        pendingZoom[ch].reset();
    }
    const bool write = opcode == ic_command::PropertyWrite.opcode;
    if (!write && opcode != ic_command::PropertyRead.opcode) return false;
    auto* const words = static_cast<std::byte*>(arguments) + sizeof(camera::ChannelHead);
    const auto [id, value] = camera::load<std::array<std::uint32_t, 2>>(words);
    if (write) return PropertyWrite(ch, id, value);
    const std::optional<std::uint32_t> answer = PropertyRead(id);
    if (answer) std::memcpy(words + sizeof(id), &*answer, sizeof(*answer));
    return answer.has_value();
}

/// Masters are named by their channels.
bool CImageCaptureFiskePair::PropertyWrite(std::size_t ch, std::uint32_t id, std::uint32_t value) {
    const std::size_t named = value - channelBaseNumber;
    switch (id) {
    case pair_interface:
        Camera(ch).SelectSifInterface(value);
        break;
    case pair_sync_control:
        if (value != sync_stop) CAMERA_REFUSE("%s: the cameras can't run in step", NameGet());
        break;
    case pair_clock_master:
        // An infrared camera can only follow.
        if (named < (channelBaseNumber == 0 ? in_.channels : 1))
            ClockSyncMasterCam = named;
        else
            CAMERA_REFUSE("Unsupported clock master %d", value);
        break;
    case pair_preview_master:
        if (named < in_.channels)
            masterCamPreview = named;
        else
            CAMERA_REFUSE("Unsupported preview master %d", value);
        break;
    case pair_exposure_ratio:
        exposureRatio[0] = static_cast<float>(value) / 256;
        break;
    case pair_second_exposure_ratio:
        exposureRatio[1] = static_cast<float>(value) / 256;
        break;
    case pair_long_exposure:
        longExposure = value != 0;
        break;
    case pair_ignored:
        break;
    default:
        return false;
    }
    return true;
}

std::optional<std::uint32_t> CImageCaptureFiskePair::PropertyRead(std::uint32_t id) const {
    switch (id) {
    case pair_sync_control:
        return syncMode;
    case pair_preview_master:
        return masterCamPreview;
    case pair_long_exposure:
        return longExposure;
    default:
        return {};
    }
}
