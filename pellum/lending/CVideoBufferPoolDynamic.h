#pragma once
// A dynamic pool of frames. Its buffers don't remember that they were shown to the host.

#include "pellum/lending/CBufferPoolDynamic.h"

class CVideoBufferPoolDynamic : public CBufferPoolDynamic {
  public:
    CVideoBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager,
                            bool cached, std::size_t id, std::size_t buffers, bool noWiring,
                            bool perBufferSizes)
        : CBufferPoolDynamic(name, parent, manager, cached, id, buffers, noWiring, false,
                             perBufferSizes) {}
};
