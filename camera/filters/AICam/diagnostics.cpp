#include "camera/filters/AICam/diagnostics.h"

#include "camera/bases/HeldBuffer.h"
#include "camera/common/services/CProcWindowService.h"
#include "pellum/objects/CLogger.h"

void AcV1PrintResult(const AcV1Result& result, int level) {
    if (level < 40) return;
    for (const AcV1Object& it : result.Objects()) {
        CLogger::Debug("MSG: ", nullptr, 0,
                       "\tId: %d, type: %d (%.1f %.1f %.1f %.1f) c %d pose (%d %d) s %d", it.id,
                       it.type, double{it.x}, double{it.y}, double{it.width}, double{it.height},
                       it.confidence, it.roll, it.yaw, it.smile);
        PELLUM_MESSAGE(level, "\t\tblinkLeft: %d", it.blinkLeft);
        PELLUM_MESSAGE(level, "\t\tblinkRight: %d", it.blinkRight);
        for (const auto& [name, rect] :
             {std::pair{"eyeRectLeft", it.eyeRectLeft}, {"eyeRectRight", it.eyeRectRight}}) {
            PELLUM_MESSAGE(level, "\t\t%s x: %f", name, double{rect.x});
            PELLUM_MESSAGE(level, "\t\t%s y: %f", name, double{rect.y});
            PELLUM_MESSAGE(level, "\t\t%s width: %f", name, double{rect.width});
            PELLUM_MESSAGE(level, "\t\t%s height: %f", name, double{rect.height});
        }
        PELLUM_MESSAGE(level, "\t\thasPoseData: %i", it.hasPoseData);
        PELLUM_MESSAGE(level, "\t\thasEyeData: %i", it.hasEyeData);
        PELLUM_MESSAGE(level, "\t\thasBlinkData: %i", it.hasBlinkData);
        PELLUM_MESSAGE(level, "\t\thasSmileData: %i", it.hasSmileData);
    }
}

void AcV1WindowInfo(std::size_t channel, std::uint32_t frame, int level) {
    const CProcWindowService* const windows = CProcWindowService::instance;
    if (level < 50 || windows == nullptr) return;
    const auto ch = static_cast<std::uint8_t>(channel);
    CLogger::Print("WindowCrop Info ch %zu fr %d\n", channel, frame);
    struct Window {
        const char* name;
        eProcWindowCrop crop;
        eProcWindowSize size;
    };
    for (const auto& [name, crop, size] :
         {Window{"PreviewSecondary", PROC_WINDOW_CROP_BES1, PROC_WINDOW_SIZE_BES1},
          Window{"Preview", PROC_WINDOW_CROP_BES0, PROC_WINDOW_SIZE_BES0},
          Window{"Raw", PROC_WINDOW_CROP_SENSOR, PROC_WINDOW_SIZE_SENSOR}}) {
        const sProcWindowRect& rect = *windows->ProcWindowAbsoluteCropGet(ch, crop, frame);
        const sProcWindowSize& output = *windows->ProcWindowOutputSizeGet(ch, size, frame);
        CLogger::Print("%20s Rect (%4d %4d %4d %4d) Size (%4d %4d)\n", name, rect.x, rect.y,
                       rect.width, rect.height, output.width, output.height);
    }
}

void PrintBuffers(std::span<const HeldBuffer> buffers, const sFrameExtraInfo& info, int level) {
    PELLUM_MESSAGE(level, "Frame (%d %d)", info.width, info.height);
    for (std::size_t i = 0; i < buffers.size(); ++i) {
        if (!buffers[i]) continue;
        const std::span<const CBuffer::Plane> planes = buffers[i]->Planes();
        for (std::size_t plane = 0; plane < planes.size(); ++plane)
            PELLUM_MESSAGE(level, "\t Bufs[%d][%zu] size %zu stride %zu", static_cast<int>(i),
                           plane, planes[plane].size, planes[plane].stride);
    }
}

void NoteTestVectors(bool wanted) {
    if (wanted)
        CLogger::Debug("MSG: ", nullptr, 0, "%s not enabled", "\033[31mKESTO_TEST_VECTOR\033[39m");
}
