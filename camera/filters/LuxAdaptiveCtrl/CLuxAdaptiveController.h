#pragma once
// Turns the scene's light into knobs of the pipeline, by one small table for each. Algorithm
// control has one for each channel; only its task calls. Ids are below LA_TABLE_ID_TOT.

#include "camera/records/tuning.h"
#include "pellum/objects/CObject.h"

class CLuxAdaptiveController final : public CObject {
  public:
    enum Mode : std::uint32_t { MANUAL, AUTO }; ///< any other value is manual too
    struct Operation {
        std::uint32_t mode = MANUAL;
        std::uint8_t manualLevel = 128;
    };

    using CObject::CObject;

    /// Everything is as after construction.
    void Reset();

    void SetLuxScale(eLuxScale scale) { scale_ = scale; }
    void GetLuxScale(eLuxScale* scale) const { *scale = scale_; }
    /// The level is the lux on the scale of the tables.
    void SetLuxLevel(std::uint16_t lux);
    void GetLuxLevel(std::uint16_t* level) const { *level = m_luxLevel; }

    /// False: it has more points than room, and the old one stays.
    bool SetLATable(std::size_t id, const sLATable* table);
    void GetLATable(std::size_t id, sLATable* table) const { *table = Of(id).table; }
    void SetLABias(std::size_t id, const sLATableBias* bias) { Of(id).bias = *bias; }
    void GetLABias(std::size_t id, sLATableBias* bias) const { *bias = Of(id).bias; }
    Operation& OperationOf(std::size_t id) { return Of(id).operation; }

    /// A bias on the light changes the stored level. An empty table gives the manual level.
    std::uint8_t CalculateKnobFromCurrentLux(std::size_t id);
    /// For a frame: from the table or the manual level, as the mode says.
    std::uint8_t Knob(std::size_t id, std::uint16_t lux);

    using CObject::Info;
    int Info() const override;

  private:
    struct Purpose {
        sLATable table = {};
        sLATableBias bias = {};
        Operation operation;
    };
    const Purpose& Of(std::size_t id) const;
    Purpose& Of(std::size_t id);

    Purpose purposes_[LA_TABLE_ID_TOT];
    eLuxScale scale_ = LUX_SCALE_LOG2;
    std::uint16_t m_luxLevel = 0;
};
