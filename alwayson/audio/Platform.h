#pragma once
// This board's audio graph.
//
//     'lpai':  'pdm0' -> 'in0 ' -> 'mbx0'     the host
//                               -> 'kesh'     another service
//                               -> 'rms '     the level meter, which is no member
//     'hpai':  'pdm1', 'dunv'                 whose image 'lpfw' keeps

#include "alwayson/audio/graph/VemraZEPHAudioNodeBase.h"

namespace audio::Platform {

/// Builds the nodes and maps their hardware. Once, when the heap is there.
OSPRYResult init(const VemraZEPHAudioNodeVector*& nodes, const VemraZEPHAudioNodeVector*& clients);

} // namespace audio::Platform
