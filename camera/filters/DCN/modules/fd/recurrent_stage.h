#pragma once

#include "camera/filters/DCN/modules/fd/buffers.h"

struct FwDetectorGruConfigInternal {
    std::uint32_t imgWidth, imgHeight, numSteps;
};

/// A gated recurrent unit that all cells of a picture share. It starts from nothing at each call.
class FwDetectorGru {
  public:
    /// Weights for the input and for the state, packed, and a bias.
    struct Gate {
        FwDetectorBuffer W, U, b;
    };
    enum GateIndex { reset, update, candidate, gate_count };

    /// Weights and scratch memory have to stay.
    bool start(const FwDetectorGruConfigInternal& cfg, const Gate (&gates)[gate_count],
               const FwDetectorBuffer& scratch);
    void stop() { *this = {}; }

    /// `outputs` has one for each step.
    bool process(const FwDetectorBuffer& input, const FwDetectorBuffer* outputs);

    static constexpr std::uint32_t minScratchBufferBytes(std::uint32_t height, std::uint32_t width,
                                                         std::uint32_t inputs,
                                                         std::uint32_t hidden) {
        const std::uint32_t weights = (inputs > hidden ? inputs : hidden) * hidden * 4;
        const std::uint32_t states = hidden * width * height * 16;
        return weights > states ? weights : states;
    }

  private:
    void Activate(GateIndex gate, const FwDetectorBuffer& input, const FwDetectorBuffer* state,
                  const FwDetectorBuffer& out) const;

    std::uint32_t m_numInputChannels = 0, m_imgWidth = 0, m_imgHeight = 0, numSteps = 0;
    Gate gates_[gate_count];
    FwDetectorBuffer h_, r_, z_, c_; ///< a row for each cell
};
