/*
 * Registers the object with the execution loop, which must exist by then, because loop_ is copied
 * from mInstance when construction begins.
 */
#include "neural/nexoEngine/exeLoop/CNexoEngineClient.h"

CNexoEngineClient::CNexoEngineClient(const char* name, CObject* parent, std::uint32_t jobCount,
                                     std::uint32_t priorityCount, EngineCallBack callback)
    : CObject(name, parent) {
    PELLUM_CHECK_TEXT(PRE, "mInstance", loop_ != nullptr);
    userId_ = loop_->RegisterClient(jobCount, priorityCount, callback);
    PELLUM_CHECK(ASSERT, userId_ != (uint32_t)(-1));
}
