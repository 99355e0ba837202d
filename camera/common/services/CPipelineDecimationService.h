#pragma once
// Decides on which frames a decimated stage, a slot, runs. A slot has a pattern of positions on
// which it runs; each frame moves it on by the frame's time, measured in positions, so that the
// stage keeps its rate at any frame rate. There is a table of slots for each class of frame rates.
// Cameras share the patterns, and each has its own place in them.
//
// No lock: slots are configured at set-up, and each is asked by one task. A caller may keep the two
// indices to save the search; -1 stands for "not known" and for the current table.

#include "camera/common/HeapArray.h"
#include "camera/common/services/Singleton.h"
#include "camera/records/channels.h"
#include "pellum/objects/CObject.h"

#include <algorithm>
#include <array>

struct sDecimationConfig {
    std::uint16_t slot;
    std::uint8_t subId;
    bool valid;
    std::uint32_t period, pattern;
    float threshold; ///< positions from run to run, on average

    /// Where a camera's frames are in the pattern.
    struct Place {
        double phase;
        std::uint32_t nextPosition, credits;
        std::uint32_t lastFrame;
        std::uint32_t history; ///< bit k: it ran k decisions ago
    };
    std::array<Place, ISP_CAMERA_CHANNEL_TOT> places;
};

class CPipelineDecimationService final : public CObject,
                                         public Singleton<CPipelineDecimationService> {
  public:
    CPipelineDecimationService(const char* name, CObject* parent, std::uint32_t maxTableNbr,
                               std::uint32_t maxConfigPerTable);
    int Info() const override { return 0; }

    /// Makes a table the current one; `rate` is its positions a second. Ignores one that isn't
    /// there.
    void TableSelect(std::uint32_t table, float rate);
    float CurrentRateGet() const { return pTableConfig[currentTable_]; }
    /// In positions, at a rate with 8 fraction bits. A camera that is faster than the table, which
    /// goes by the slowest, keeps all of its frames.
    float FrameTime(std::uint32_t frameRate) const {
        return frameRate != 0
                   ? std::max(1.0f, CurrentRateGet() * 256 / static_cast<float>(frameRate))
                   : 1;
    }

    sDecimationConfig* FindConfigHandler(std::uint16_t slot, std::uint8_t subId, int& configIndex,
                                         int& configTable);
    /// A slot that exists keeps its place in the pattern. -1 for a full table or a period of 0.
    int AddOrModifyOneConfig(std::uint16_t slot, std::uint32_t, std::uint32_t pattern,
                             std::uint32_t period, int& configIndex, int& configTable);
    int AddOrModifyOneConfig(std::uint16_t slot, std::uint32_t pattern, std::uint32_t period,
                             int configTable = -1) {
        int index = -1;
        return AddOrModifyOneConfig(slot, 0, pattern, period, index, configTable);
    }
    int GetConfigSetting(std::uint16_t slot, int& configIndex, int& configTable,
                         std::uint32_t& pattern, std::uint32_t& period);

    /// A new stream counts its frames anew.
    void ChannelRestart(std::size_t channel);

    /// A slot without a configuration always runs, with a threshold of -1. The last 32 frames get
    /// the same answer again; frame 0 counts as decided, against.
    bool IsSlotReadyToRun(std::uint16_t slot, std::uint8_t subId, std::uint32_t frame,
                          float& threshold, int& configIndex, float frameTime, int& configTable,
                          std::size_t channel = 0);
    bool IsSlotReadyToRun(std::uint16_t slot, std::uint32_t frame, float frameTime,
                          std::size_t channel = 0) {
        float threshold;
        int index = -1, table = -1;
        return IsSlotReadyToRun(slot, 0, frame, threshold, index, frameTime, table, channel);
    }

  private:
    sDecimationConfig* Table(int table) const { return &pConfig[table * configsPerTable_]; }

    const std::uint32_t tableNbr;
    const int configsPerTable_;
    HeapArray<sDecimationConfig> pConfig;
    HeapArray<float> pTableConfig; ///< each table's rate
    std::uint32_t currentTable_ = 0;
};
