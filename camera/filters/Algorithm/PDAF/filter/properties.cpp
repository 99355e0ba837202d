// The properties by which engineers watch phase detection, and interfere with it.

#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"

#include <optional>

using PDAF::Cameras, PDAF::Channel;

namespace {

using s32 = std::int32_t;
using u32 = std::uint32_t;

// Some of the gaps, such as 0x0785 and 0x0787, are ids of the table below. That table is searched
// first, so an id entered in both places would not reach the switch in CmdPropertyWrite.
enum Property : u32 {
    PROTOCOL = 0x0780,
    ENGINE_IMPL = 0x0782,
    LOGGING = 0x0783,
    MULTI_CAM_BEHAVIOR = 0x0784,
    RECORDED_ROIS = 0x0786,
    HISTO_IIR_OVERRIDE = 0x0788,
    TRACES = 0x0789,
    IGNORE_UPDATES = 0x078A,
    TEST = 0x078F,
    OBJECT_CATEGORY = 0x0790,
    INTENT = 0x0791,
};

/// Those that set a number of one camera's.
struct Number {
    u32 id;
    const char *name, *argument;
    // Gives a reference to the field itself, so that one loop can write whichever field the id
    // stands for.
    s32& (*of)(Channel& channel);
    bool isChoice = false; ///< -1, 0 or 1
};
constexpr Number numbers[] = {
    {0x0785, "setMaxWorkload", "workload", [](Channel& it) -> s32& { return it.workload.most; }},
    {0x0787, "setCorrEnable", "value", [](Channel& it) -> s32& { return it.workload.correlation; }},
    {0x078B, "setAFEVerticalMode", "verticalMode",
     [](Channel& it) -> s32& { return it.afeVerticalMode; }, true},
    {0x078C, "setFocusMapMaxWorkload", "workload",
     [](Channel& it) -> s32& { return it.focusMapMaxWorkload; }},
    {0x078D, "setFocusMapCorrEnable", "value",
     [](Channel& it) -> s32& { return it.focusMapCorrEnable; }},
    {0x078E, "setFocusMapMergeMethod", "value",
     [](Channel& it) -> s32& { return it.focusMapMergeMethod; }, true},
    {0x0792, "setWeightMapEnable", "value", [](Channel& it) -> s32& { return it.weightMapEnable; }},
};

/// Prints the name of a choice; nothing when there is none of that number.
template <typename Choice>
std::optional<Choice> choose(const char* property, std::span<const char* const> names, u32 value) {
    // The value is unsigned, so one meant as negative is refused here as well. With the three
    // protocol names, 2 is taken and 3 is ignored.
    if (value >= names.size()) {
        CLogger::Print("PDAF: %s(value=0x%08X) ignored\n", property, value);
        return {};
    }
    CLogger::Print("PDAF: %s(%s)\n", property, names[value]);
    // The cast takes the index as it stands, so the order of the names has to be that of the
    // numbering of Choice.
    return static_cast<Choice>(value);
}

// An empty result means that the number is unknown and the caller keeps what it had. UNSET is a
// value like the others and gets stored.
std::optional<PDAFMultiCamBehavior> behavior_of(u32 value) {
    constexpr const char* names[] = {"MASTER_ONLY", "WIDE_ONLY", "TELE_ONLY", "NONE", "ANY", "ALL"};
    constexpr u32 unset = ~0u, last = std::size(names);
    if (value == unset) {
        CLogger::Print("PDAF: multiCamBehavior(UNSET)\n");
        return PDAFMultiCamBehavior::UNSET;
    }
    // This line prints a dot after PDAF where the others print a colon, and filter_test.cpp
    // compares it letter by letter.
    if (value == last) {
        CLogger::Print("PDAF.multiCamBehavior(WIDE_MASTER)\n");
        return PDAFMultiCamBehavior::WIDE_MASTER;
    }
    // The numbers written are one below those of the enumeration: 0 is MASTER_ONLY and becomes 1,
    // 5 is ALL and becomes 6.
    const auto index = choose<u32>("multiCamBehavior", names, value);
    return index ? std::optional(PDAFMultiCamBehavior(*index + 1)) : std::nullopt;
}

/// The low byte is the state, the next the category; a negative one is all of them.
void enable_object_category(Cameras& cameras, u32 value) {
    // 0x02FF gives state -1 and category 2; 0xFF01 gives state 1 and category -1. The upper
    // sixteen bits fall away.
    const auto state = static_cast<std::int8_t>(value),
               category = static_cast<std::int8_t>(value >> 8);
    const char* const name = state < 0 ? "FORCED_OFF" : state == 0 ? "AUTO" : "FORCED_ON";
    if (category < 0) {
        std::ranges::fill(cameras.categoryStates, state);
        CLogger::Print("PDAF: enableObjectCategory(state=%s)\n", name);
    } else if (category < Cameras::categories) {
        cameras.categoryStates[category] = state;
        CLogger::Print("PDAF: enableObjectCategory(cat=%d, state=%s)\n", category, name);
    }
    // Runs in any case, even for a category out of range, which is neither stored nor printed.
    cameras.forceCategories();
}

void set_intent(Cameras& cameras, u32 value) {
    constexpr const char* names[] = {"auto", "VIDEO", "PHOTO"};
    // Just the low byte counts, and a number without a name becomes 0: 0x102 is PHOTO, 7 is auto.
    const u32 wanted = value & 0xFF, index = wanted < std::size(names) ? wanted : 0;
    CLogger::Print("PDAF: setIntent(%s)\n", names[index]);
    // Auto is stored as -1 and doesn't pass through setIntent. The others are one lower as an
    // Intent, since the names begin with auto: 2 is Intent(1).
    if (index == 0)
        cameras.intentOverride = -1;
    else
        cameras.setIntent(PDAF::Intent(index - 1));
}

} // namespace

// Looks for the id in the table first, then in the switch. An id found in neither is passed over
// in silence.
void CPDAF::CmdPropertyWrite(const Head& head, u32 id, u32 value) {
    Cameras& cameras = *cameras_;
    const std::size_t ch = head.channel;
    // The same bits read as signed, so that a written ~0 arrives as -1.
    const auto number = static_cast<s32>(value);
    // May be null; a number for this channel is then printed but not stored.
    Channel* const channel = cameras.at(ch);
    for (const auto& it : numbers) {
        if (it.id != id) continue;
        if (it.isChoice && (number < -1 || number > 1))
            return CAMERA_REFUSE("%s: %s can't be %d", NameGet(), it.name, number);
        CLogger::Print("PDAF: %s(ch=%zu, %s=%d)\n", it.name, ch, it.argument, number);
        if (channel != nullptr) it.of(*channel) = number;
        return;
    }
    switch (id) {
    case PROTOCOL: {
        constexpr const char* names[] = {"LOCAL", "REMOTE_BLOCKING", "REMOTE_NON_BLOCKING"};
        if (const auto it = choose<PDAF::PixelEngine::Protocol>("protocol", names, value))
            cameras.pool.protocol = *it;
        break;
    }
    case ENGINE_IMPL: {
        constexpr const char* names[] = {"SCALAR", "NEON64"};
        if (const auto it = choose<u32>("engineImpl", names, value)) cameras.pool.engineImpl = *it;
        break;
    }
    case LOGGING:
        CLogger::Print("PDAF: logging(0x%08X)\n", value);
        cameras.setLogging(value);
        break;
    case MULTI_CAM_BEHAVIOR:
        if (const auto it = behavior_of(value)) cameras.behaviorOverride = *it;
        break;
    case RECORDED_ROIS:
        CLogger::Print("PDAF: recordedROIs(0x%08X)\n", value);
        cameras.recordedROIs = value;
        break;
    case HISTO_IIR_OVERRIDE:
        CLogger::Print("PDAF: histoIIRoverride(%d)\n", number);
        cameras.histoIIRoverride = number;
        break;
    case TRACES:
        CLogger::Print("PDAF: traces(ch=%zu, 0x%08X)\n", ch, value);
        cameras.traces[ch] = value;
        break;
    case IGNORE_UPDATES:
        CLogger::Print("PDAF: setIgnoreUpdates(ch=%zu, %s)\n", ch, value != 0 ? "YES" : "NO");
        if (channel != nullptr) channel->ignoreUpdates = value != 0;
        break;
    case TEST:
        CLogger::Print("PDAF: setTest(value=%d)\n", number);
        PDAF::Debug::Metadata::mark = value;
        break;
    case OBJECT_CATEGORY:
        enable_object_category(cameras, value);
        break;
    case INTENT:
        set_intent(cameras, value);
        break;
    default:
        break; // others' properties come by, too
    }
}
