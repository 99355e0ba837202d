// Properties. One that isn't in the table is ignored, and reads as 0.

#include "camera/wire/properties.h"
#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

using Property = camera::Property<Descr>;

// Stores through the accessor `field`, cast to the type of the member it yields. No range is
// checked: a bool member turns any nonzero value into true, and a narrower integer keeps just the
// low bits.
template <auto field>
void assign(Descr& d, u32 value) {
    field(d) = static_cast<std::remove_reference_t<decltype(field(d))>>(value);
}
// Makes an entry that can be written and read back. Entries that are given just an id and a setter
// have no reader.
template <auto field>
constexpr Property readable(u32 id) {
    return {id, assign<field>, [](const Descr& d) -> u32 { return field(d); }};
}

/// For debugging: a frame's steps run only as far as the host allows. The first write arms this.
void StepsAllow(Descr& d, u32 value) {
    // This first write just stores the number, 0 included, and starts no step by itself.
    if (!d.stepBudget) {
        d.stepBudget = value;
        return;
    }
    // A 0 would make `value - 1` below wrap round to 4294967295, a budget that in practice never
    // ends.
    ALGO_REQUIRE(d, value > 0);
    // Once armed, a write outside multi-step processing changes nothing but the log. The same
    // goes, without a message, for states other than the two below.
    if (!d.currMultiStepInfo.bOnGoing) {
        PELLUM_ALGO_ERROR(d.owner->DbgLevelGet(), "Not in multi-step processing mode!");
    } else if (State(d) == ALGOCTRL_GO_WAITING) {
        PELLUM_TRACE(d.owner->DbgLevelGet(), " No pendng step and it's time to run processrawgo");
        d.stepBudget = 0;
    } else if (State(d) == ALGOCTRL_READY) {
        // The step that the event asks for is already paid for here: a write of 3 leaves 2.
        d.stepBudget = value - 1;
        Event(d, ALGOCTRL_PROCESS_NEXT_STEP);
    }
}

// The written value doesn't matter. The budget goes first, so that the step that was held back
// starts without one.
void StepsFree(Descr& d, u32) {
    d.stepBudget.reset();
    HeldStepStart(d);
}

void TopicSwitch(Descr& d, u32 value) {
    // Decimal 101 is 0x65, which would otherwise switch on topic 5. That topic can still be
    // reached with 0x15.
    constexpr u32 help = 101;
    constexpr const char* topics[] = {"stillCap", "multiPass", "cmd",      "io",      "gdc",
                                      "depth",    "awbreflow", "negStats", "hdrScore"};
    if (value != help) {
        u32& mask = d.shared->dbgTopicMask;
        // The low four bits choose the topic's bit and the next four whether it is on: 0x12 sets
        // bit 2, 0x02 clears it.
        mask = (mask & ~(1u << value % 16)) | u32{(value & 0xF0) != 0} << value % 16;
        return;
    }
    CLogger::Print("debugging tracing control property value for different use cases:\n");
    // The printed codes run from 0x10 to 0x18, which are the very values that switch topics 0 to 8
    // on.
    for (u32 code = 0x10; const char* const topic : topics)
        CLogger::Print("  0x%x: %s\n", code++, topic);
}

/// A fixed crop for the wide camera's depth input: its place, or its size.
template <bool size>
void CropFix(Descr& d, u32 value) {
    // One call carries either the place or the size, and the other argument says to leave that
    // half alone. A written 0xFFFFFFFF therefore can't be told from it.
    constexpr u32 unchanged = ~0u;
    if (CDistDrv* const distortion = d.owner->DistortionDriverGet())
        distortion->DbgFixedCropWindow(size ? unchanged : value, size ? value : unchanged);
}

// 0x1400 writes the depth switch of all flows but reads back the video flow's. After PDEEnable has
// set the two apart, the value read says nothing of stills.
constexpr Property algo_properties[] = {
    readable<ALGO_FIELD(paramBES.visOn)>(camera::property::stabilisation),
    readable<ALGO_FIELD(paramBES.visEffect)>(0x080B),
    {0x1400, [](Descr& d, u32 value) { std::ranges::fill(d.pdeEnable, value != 0); },
     [](const Descr& d) -> u32 { return d.pdeEnable[ALGOCTRL_FLOW_VIDEO]; }},
    readable<ALGO_FIELD(paramVision.dpmEnable)>(0x1401),
    readable<ALGO_FIELD(paramVision.bDynamicGDC)>(0x1402),
    readable<ALGO_FIELD(paramVision.option)>(0x1403),
    readable<ALGO_FIELD(paramNoiClr.ccmHalfScale)>(0x1404),
    {0x1405, CropFix<false>},
    {0x1406, CropFix<true>},
    {0x140B, assign<ALGO_FIELD(paramNoiClr.bSqrtToneCurve)>},
    readable<ALGO_FIELD(paramVision.bUseBESforPDEScaling)>(0x140C),
    readable<ALGO_FIELD(paramNoiClr.ltmMetaDataPadded)>(0x140D),
    readable<ALGO_FIELD(paramNoiClr.ltmOption)>(0x140E),
    readable<ALGO_FIELD(paramVision.pdeUseMappedCrop)>(0x140F),
    readable<ALGO_FIELD(paramVision.rawResizeEnable)>(0x1410),
    readable<ALGO_FIELD(paramVision.keyEnable)>(0x1413),
    {0x1414, assign<ALGO_FIELD(paramVision.visPipeProfileId)>},
    {0x1415, StepsAllow},
    {0x1416, StepsFree},
    {camera::property::reprocess_as_still, assign<ALGO_FIELD(shared->reprocessAsStill)>},
    {0x1418, TopicSwitch},
    {0x1423, assign<ALGO_FIELD(rawOut2Disable)>},
};

void PropertyWrite(Descr& d, u32 id, u32 value) {
    camera::write_property(algo_properties, d, id, value);
}

void PropertyRead(Descr& d, u32 id, u32& value) {
    // Sets the answer on failure too, so the host doesn't read back what its record held before.
    if (!camera::read_property(algo_properties, d, id, value)) value = 0;
}

} // namespace

// Does nothing unless a multi-step frame is under way and the channel is ready, so a caller
// needn't know whether a step is being held.
void HeldStepStart(Descr& d) {
    if (d.currMultiStepInfo.bOnGoing && State(d) == ALGOCTRL_READY)
        Event(d, ALGOCTRL_PROCESS_NEXT_STEP);
}

constinit const Handlers property_handlers{
    row<PropertyWrite>(algo_command::PropertyWrite),
    row<PropertyRead>(algo_command::PropertyRead),
};

} // namespace algo
