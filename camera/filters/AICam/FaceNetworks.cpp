#include "camera/filters/AICam/FaceNetworks.h"

#include "arch/tag.h"
#include "camera/common/rpc/CRPCClient.h"

FaceNetworks::FaceNetworks()
    : NeuralLink(arch::tag("acam"), {NEXO_NET_AICAM_SSD, NEXO_NET_KESTO_TRK_EXEMPLAR,
                                     NEXO_NET_KESTO_TRK_XCORR, NEXO_NET_KESTO_ATTR}) {}

bool FaceNetworks::Run(eAcV1Net net, std::initializer_list<std::uint64_t> buffers,
                       std::uint32_t procedure, std::uint32_t frame, bool errorNotify) {
    const Answer answer = NeuralLink::Run(net, {buffers.begin(), buffers.size()}, procedure, frame);
    if (answer == Answer::silent) {
        constexpr const char* texts[] = {"detNet timeout %d", "trkNet timeout Ex %d",
                                         "trkNet timeout xcorr %d", "attrNet timeout Ex %d"};
        PELLUM_ERROR(CNexoClient::instance->DbgLevelGet(), texts[net], frame);
        if (errorNotify && CRPCClient::instance != nullptr)
            CRPCClient::instance->ErrorNotification(10, 0, 0);
        Abandon();
    }
    return answer == Answer::done;
}
