#pragma once
// A dynamic pool for memory that the host names in a command instead of lending it.

#include "pellum/lending/CBufferPoolDynamic.h"

class CBufferPoolDynamicDummy final : public CBufferPoolDynamic {
  public:
    CBufferPoolDynamicDummy(const char* name, CObject* parent, CBufferPoolDynamicManager* manager,
                            bool cached, std::size_t id, int buffers, bool noWiring)
        : CBufferPoolDynamic(name, parent, manager, cached, id, static_cast<std::size_t>(buffers),
                             noWiring, true, true) {}

    using CBufferPoolDynamic::BufferLink;
};
