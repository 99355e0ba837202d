/*
 * Sorts the buffers of a network's description by type and turns the largest of each type into the
 * three sizes in the model info, which stay as they were when the description is refused.
 */
#include "camera/filters/nexo/CNexoUtils.h"

#include "pellum/objects/CLogger.h"

#include <algorithm>

bool InfoProgramDesc(const sNexoProgramDescription& progDesc, CNexoModelInfo& modelInfo,
                     int dbgLevel) {
    std::uint32_t count[eCQelBufferDescriptorType_Max] = {};
    std::uint32_t largest[eCQelBufferDescriptorType_Max] = {};
    // A message has maxNexoIpcBufMsg places, so a description with exactly that many buffers is
    // already one too many.
    if (progDesc.numIoBuffers >= maxNexoIpcBufMsg) return false; // the program comes before them
    for (std::uint32_t j = 0; j < progDesc.numIoBuffers; ++j) {
        const sCQelBufferDescriptor& it = progDesc.iobufs[j];
        PELLUM_MESSAGE(dbgLevel, " Buf[%d] valid %d, id %d, type %d, sz %d", j, it.valid(),
                       it.bufIndex, it.type, it.size);
        // The type is an index into both arrays below, so it has to be checked first.
        if (it.type >= eCQelBufferDescriptorType_Max) return false;
        ++count[it.type];
        largest[it.type] = std::max(largest[it.type], it.size);
    }
    for (std::uint32_t type = 0; type < eCQelBufferDescriptorType_Max; ++type)
        PELLUM_MESSAGE(dbgLevel, " Type[%d] count %d, max %d", type, count[type], largest[type]);
    if (count[eCQelBufferDescriptorType_OutputBuffer] != 1 ||
        count[eCQelBufferDescriptorType_IntermediateBuffer] != 1)
        return false;
    // Inputs of 100 and 300 bytes give 300, not their sum; a network without inputs passes with 0.
    modelInfo.inputBufSize = largest[eCQelBufferDescriptorType_InputBuffer];
    modelInfo.intermediateBufSize = largest[eCQelBufferDescriptorType_IntermediateBuffer];
    modelInfo.outputBufSize = largest[eCQelBufferDescriptorType_OutputBuffer];
    return true;
}
