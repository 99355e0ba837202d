#pragma once
// What the dot projector shows in a frame.

#include "camera/records/faces/flow.h"
#include "camera/records/metadata.h"

#include <cstdint>

/// As the frame's record has it in `projector.evaluation`.
enum eCIspProjectorSubMode : std::uint32_t {
    CISP_PROJECTOR_SUBMODE_NONE = 0,
    CISP_PROJECTOR_SUBMODE_SPARSE = 1,
    CISP_PROJECTOR_SUBMODE_DENSE = 2,
    CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER = 3,
    CISP_PROJECTOR_SUBMODE_DENSE_LOWPOWER = 4,
    CISP_PROJECTOR_SUBMODE_LIGHTCODING_MAX = 5,
    CISP_PROJECTOR_SUBMODE_IRFLOOD = 0x1000, ///< light without dots
};

inline const char* name_of(eCIspProjectorSubMode mode) {
    constexpr const char* names[] = {"NONE",           "SPARSE", "DENSE", "SPARSE_LOWPOWER",
                                     "DENSE_LOWPOWER", "MAX"};
    return mode < std::size(names) ? names[mode] : "IRFLOOD";
}

inline eCIspProjectorSubMode pattern_of(const sMetaData& meta) {
    return eCIspProjectorSubMode{meta.projector.evaluation};
}
inline bool has_dots(eCIspProjectorSubMode mode) {
    return mode != CISP_PROJECTOR_SUBMODE_NONE && mode < CISP_PROJECTOR_SUBMODE_LIGHTCODING_MAX;
}
inline bool is_dense(eCIspProjectorSubMode mode) {
    return mode == CISP_PROJECTOR_SUBMODE_DENSE || mode == CISP_PROJECTOR_SUBMODE_DENSE_LOWPOWER;
}

/// A dark or flooded frame.
inline bool is_without_dots(eCIspProjectorSubMode mode) {
    return mode == CISP_PROJECTOR_SUBMODE_NONE || mode == CISP_PROJECTOR_SUBMODE_IRFLOOD;
}
/// By which a frame is measured. One without dots has the strobe type of those beside it.
inline eCIspProjectorSubMode measured_pattern_of(const sMetaData& meta) {
    if (const eCIspProjectorSubMode shown = pattern_of(meta); !is_without_dots(shown)) return shown;
    switch (meta.ae.probeMode) {
    case 4:
        return CISP_PROJECTOR_SUBMODE_DENSE;
    case 6:
        return CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER;
    case 7:
        return CISP_PROJECTOR_SUBMODE_DENSE_LOWPOWER;
    default:
        return CISP_PROJECTOR_SUBMODE_SPARSE;
    }
}

/// Which of its two code words the projector was told to add to its dots; 0: none.
inline std::uint32_t code_word_of(const sMetaData& meta) { return meta.ae.strobeSubMode; }

inline eKVZFlow face_flow_of(const sMetaData& meta) {
    return eKVZFlow{static_cast<std::uint32_t>(meta.ae.irMarker)};
}
inline const char* name_of(eKVZFlow flow) {
    constexpr const char* names[] = {"AUTHENTICATION", "ENROLLMENT", "ATTENTION",
                                     "AUTHENTICATION_W_COACHING"};
    return flow < std::size(names) ? names[flow] : "INVALID";
}

/// What a frame was asked for: `ae.bracketMode`.
enum eFrameRequest : std::uint8_t {
    REQUEST_COACHING = 11, ///< flood light, before a face is recognised
    REQUEST_CALIBRATION = 13,
    REQUEST_CALIBRATION_2 = 18,
};
inline bool is_for_calibration(const sMetaData& meta) {
    return meta.ae.bracketMode == REQUEST_CALIBRATION ||
           meta.ae.bracketMode == REQUEST_CALIBRATION_2;
}
