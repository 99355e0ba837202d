#pragma once
// A pool for frames that the host names in a command instead of lending them.

#include "pellum/lending/CVideoBufferPoolDynamic.h"

class CVideoBufferPoolDynamicDummy final : public CVideoBufferPoolDynamic {
  public:
    CVideoBufferPoolDynamicDummy(const char* name, CObject* parent,
                                 CBufferPoolDynamicManager* manager, bool cached, std::size_t id,
                                 int buffers, bool noWiring)
        : CVideoBufferPoolDynamic(name, parent, manager, cached, id,
                                  static_cast<std::size_t>(buffers), noWiring, true) {}

    using CBufferPoolDynamic::BufferLink;
};
