/*
 * Decides whether a slot runs on a frame by walking through a repeating bit pattern at the speed
 * of the frame's time. IsSlotReadyToRun finds the slot's configuration and the camera's place in
 * it; for a new frame, decide_frame moves the place on, turns the running positions it passed into
 * credits and spends one for a run. Decisions are kept as bits, so asking again about a recent
 * frame doesn't advance the pattern twice. Tables and slots must be configured before the
 * questions start, as nothing here locks.
 */
#include "camera/common/services/CPipelineDecimationService.h"

#include "arch/saturate.h"

#include <bit>
#include <cmath>
#include <span>

namespace {

constexpr std::uint16_t slot_without_memory = 10; ///< is decided anew at every question
constexpr std::uint32_t remembered_frames = 32;

using Place = sDecimationConfig::Place;

/// How many of the positions before `end` run.
std::uint64_t runs_before(const sDecimationConfig& config, std::uint64_t end) {
    // A shift by 32 would be undefined, so from 32 positions on the whole pattern is counted. In a
    // longer period, the positions after the 32nd never run.
    const auto within_period = [&](std::uint64_t positions) {
        return std::popcount(positions < 32 ? config.pattern & ((1u << positions) - 1)
                                            : config.pattern);
    };
    // Whole periods first, then the rest. Pattern 0b101 with period 4 and end 10 gives 2 * 2 for
    // two periods plus 1 for the two positions left: 5, namely 0, 2, 4, 6 and 8.
    return end / config.period * within_period(config.period) + within_period(end % config.period);
}

/// Earns a credit for each running position that the frame's time passes.
void advance_pattern(const sDecimationConfig& config, Place& place, double frameTime) {
    const double reached = place.phase + frameTime;
    // One past the position reached, so that position counts as passed. nextPosition is the first
    // one not yet counted, and a frame that stays within a counted position earns nothing.
    const std::uint64_t end = std::uint64_t{arch::saturate<std::uint32_t>(reached)} + 1;
    if (end > place.nextPosition)
        place.credits += static_cast<std::uint32_t>(runs_before(config, end) -
                                                    runs_before(config, place.nextPosition));
    // Phase and nextPosition are wrapped together, which keeps them small on a long stream. With
    // period 4, phase 3 and a frame time of 2, positions 4 and 5 are counted, then the phase
    // becomes 1 and nextPosition 2. The period can't be 0 here, because AddOrModifyOneConfig
    // refuses it.
    place.phase = reached - std::floor(reached / config.period) * config.period;
    place.nextPosition = arch::saturate<std::uint32_t>(place.phase) + 1;
}

void decide_frame(const sDecimationConfig& config, Place& place, std::uint32_t frame,
                  float frameTime) {
    // A time that is NaN, infinite or not positive moves nothing; added to the phase, a NaN would
    // stay there for good.
    advance_pattern(config, place, std::isfinite(frameTime) && frameTime > 0 ? frameTime : 0);
    const bool slowFrame = config.threshold <= frameTime; // every such frame is due
    const bool runs = slowFrame || place.credits != 0;
    // A slow frame may earn several credits but can run only once, so the surplus is dropped
    // rather than spent on later, faster frames. Otherwise a run costs one credit, and `runs`
    // counts as 0 or 1.
    place.credits = slowFrame ? 0 : place.credits - runs;
    place.history = place.history << 1 | runs;
    place.lastFrame = frame;
}

} // namespace

CPipelineDecimationService::CPipelineDecimationService(const char* name, CObject* parent,
                                                       std::uint32_t maxTableNbr,
                                                       std::uint32_t maxConfigPerTable)
    : CObject(name, parent), tableNbr(maxTableNbr),
      configsPerTable_(static_cast<int>(maxConfigPerTable)),
      pConfig(maxTableNbr * maxConfigPerTable, "pConfig != NULL"),
      pTableConfig(maxTableNbr, "pTableConfig != NULL") {
    PELLUM_CHECK(ASSERT, maxTableNbr > 0);
    PELLUM_CHECK(ASSERT, maxConfigPerTable > 0);
    Publish(this);
}

void CPipelineDecimationService::TableSelect(std::uint32_t table, float rate) {
    if (table >= tableNbr) return;
    pTableConfig[table] = rate;
    currentTable_ = table;
}

sDecimationConfig* CPipelineDecimationService::FindConfigHandler(std::uint16_t slot,
                                                                 std::uint8_t subId,
                                                                 int& configIndex,
                                                                 int& configTable) {
    // The current table's number is written back to the caller, who stays with that table if the
    // variable is passed in again after a TableSelect.
    if (configTable < 0) configTable = static_cast<int>(currentTable_);
    PELLUM_CHECK(ASSERT, configTable < (int32_t)tableNbr);
    sDecimationConfig* const table = Table(configTable);
    const auto is_it = [&](int i) {
        return table[i].slot == slot && table[i].subId == subId && table[i].valid;
    };
    // The caller's index is only a hint and is used if the slot is really there. Otherwise the
    // search below replaces it, or leaves -1 when the slot isn't found.
    if (configIndex >= 0 && configIndex < configsPerTable_ && is_it(configIndex))
        return &table[configIndex];
    configIndex = -1;
    for (int i = 0; i < configsPerTable_; ++i)
        if (is_it(i)) return &table[configIndex = i];
    return nullptr;
}

int CPipelineDecimationService::AddOrModifyOneConfig(std::uint16_t slot, std::uint32_t,
                                                     std::uint32_t pattern, std::uint32_t period,
                                                     int& configIndex, int& configTable) {
    if (period == 0) return -1;
    const std::uint32_t count = std::popcount(pattern);
    // A pattern can't have more running positions than its period has positions.
    PELLUM_CHECK(ASSERT, count <= period);
    sDecimationConfig* config = FindConfigHandler(slot, 0, configIndex, configTable);
    if (config == nullptr) {
        sDecimationConfig* const table = Table(configTable);
        // A new slot takes the first entry that isn't valid. An existing one skips this, and its
        // places aren't touched below.
        config =
            std::ranges::find(table, table + configsPerTable_, false, &sDecimationConfig::valid);
        if (config == table + configsPerTable_) return -1;
        configIndex = static_cast<int>(config - table);
    }
    config->period = period;
    config->pattern = pattern;
    // Period 9 with 3 running positions gives 3. An empty pattern gives infinity, which avoids the
    // division by 0 and which no finite frame time reaches, so such a slot never runs.
    config->threshold =
        count != 0 ? static_cast<float>(static_cast<double>(period) / count) : INFINITY;
    config->slot = slot;
    config->valid = true;
    return 0;
}

int CPipelineDecimationService::GetConfigSetting(std::uint16_t slot, int& configIndex,
                                                 int& configTable, std::uint32_t& pattern,
                                                 std::uint32_t& period) {
    const sDecimationConfig* const config = FindConfigHandler(slot, 0, configIndex, configTable);
    if (config == nullptr) return -1;
    pattern = config->pattern;
    period = config->period;
    return 0;
}

void CPipelineDecimationService::ChannelRestart(std::size_t channel) {
    const std::size_t configs = std::size_t{tableNbr} * static_cast<unsigned>(configsPerTable_);
    // Covers the slots of every table and not just the current one, so no old place comes back
    // when the table changes.
    for (sDecimationConfig& config : std::span(pConfig.get(), configs))
        config.places[channel] = {};
}

bool CPipelineDecimationService::IsSlotReadyToRun(std::uint16_t slot, std::uint8_t subId,
                                                  std::uint32_t frame, float& threshold,
                                                  int& configIndex, float frameTime,
                                                  int& configTable, std::size_t channel) {
    sDecimationConfig* const config = FindConfigHandler(slot, subId, configIndex, configTable);
    if (config == nullptr) {
        threshold = -1;
        return true;
    }
    // A channel beyond the last shares the last one's place.
    Place& place = config->places[std::min(channel, config->places.size() - 1)];
    // A frame newer than the last, or 32 or more behind it, is decided as new; the second case
    // covers a frame counter that starts again. The order of the two tests matters, as the
    // unsigned difference would wrap for a newer frame.
    const bool decided = frame <= place.lastFrame && place.lastFrame - frame < remembered_frames;
    if (!decided || slot == slot_without_memory) decide_frame(*config, place, frame, frameTime);
    // After a new decision lastFrame equals the frame, so bit 0 is read. If 98, 99 and 100 were
    // decided in turn, asking about 98 again reads bit 2.
    const bool runs = (place.history >> (place.lastFrame - frame) & 1) != 0;
    // Left as it was when the slot doesn't run, so the caller may read it only after a true
    // answer.
    if (runs) threshold = config->threshold;
    return runs;
}
