#pragma once

#include "camera/filters/DCN/NeuralLink.h"

enum eAcV1Net : std::uint32_t {
    AC_V1_NET_UID_DET,
    AC_V1_NET_UID_TRK_EXEMPLAR,
    AC_V1_NET_UID_TRK_XCORR,
    AC_V1_NET_UID_ATTR,
    AC_V1_NET_UID_TOT,
};

class FaceNetworks : public NeuralLink {
  public:
    FaceNetworks();
    /// False: the link has gone, or the accelerator has stayed silent for a second.
    bool Run(eAcV1Net net, std::initializer_list<std::uint64_t> buffers, std::uint32_t procedure,
             std::uint32_t frame, bool errorNotify);
};
