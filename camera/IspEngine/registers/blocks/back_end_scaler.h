#pragma once
// Section 26: the scaler that also warps. Section 27: the auxiliary one with its pyramid, and
// section 41 its inputs from memory. Section 28: the way to the face detector.

#include "camera/IspEngine/registers/description.h"

namespace isp::back_end_scaler {

inline constexpr Section main = {
    .id = 26,
    .pieces =
        Pieces()
            .stages(0x4C000, {0, 0x10, 0x4D0}, 0x4F0)
            .then({reads(147, 0x7C288).compressible(), reads(149, 0x7C2D0).compressible().chroma(),
                   reads(151, 0x7C318), reads(152, 0x7C33C).chroma(), reads_linear(153, 0x7C360),
                   writes(154, 0x7C750).compressible(),
                   writes(156, 0x7C7A8).compressible().chroma(), writes(158, 0x7C800),
                   writes(159, 0x7C834).chroma()}),
    .results = {{0x7C7A4, 0x7C7A4}, {0x7C7FC, 0x7C7FC}}, // ends of compressed outputs
};

inline constexpr Section auxiliary = {
    .id = 27,
    .pieces =
        Pieces()
            .stages(0x58000, {0, 0x1C, 0x4AC}, 0x538)
            .then(
                {writes(162, 0x7C9D8).compressible(), writes(164, 0x7CA30).compressible().chroma(),
                 writes(166, 0x7CA88), writes(167, 0x7CABC).chroma(), writes(168, 0x7CAF0),
                 writes(169, 0x7CB24).chroma(), writes(170, 0x7CB58), writes(171, 0x7CB8C).chroma(),
                 writes(172, 0x7CBC0), writes(173, 0x7CBF4).chroma(), writes(174, 0x7CC28),
                 writes(175, 0x7CC5C).chroma()}),
    .results = {{0x7CA2C, 0x7CA2C}, {0x7CA84, 0x7CA84}}, // ends of compressed outputs
};

inline constexpr Section auxiliary_inputs = {
    .id = 41, .pieces = Pieces().then({reads(160, 0x7C428), reads(161, 0x7C44C).chroma()})};

inline constexpr Section interface = {
    .id = 28, .pieces = Pieces().then({Range{0x70000, 0x70014}, Range{0x7C120, 0x7C130}})};

} // namespace isp::back_end_scaler
