/*
 * Counts the open Unmask() calls of each interrupt source in maskCount, and passes a completion on
 * to the callbacks while that count isn't 0.
 */
#include "camera/IspEngine/common/CIspEngineClient.h"

void CIspEngineClient::Unmask(eQispInterruptSource source) {
    PELLUM_CHECK(ASSERT, (size_t)source < INTERRUPT_SRC_TOTAL);
    ++maskCount[source];
}

void CIspEngineClient::Mask(eQispInterruptSource source) {
    PELLUM_CHECK(ASSERT, (size_t)source < INTERRUPT_SRC_TOTAL);
    // Without this check, one Mask() too many would wrap the unsigned count and leave the source
    // open.
    PELLUM_CHECK(ASSERT, maskCount[source] > 0);
    --maskCount[source];
}

bool CIspEngineClient::ISRCallbackWithSource(void* client, eQispInterruptSource source,
                                             unsigned int status, unsigned int reqId,
                                             unsigned int userId) {
    const auto& self = *static_cast<CIspEngineClient*>(client);
    if (self.maskCount[source] != 0) self.callbacks_.Call(source, status, reqId, userId);
    return true;
}
