#pragma once
// What a client asks of the engine. Requests move by value: no record is shared between tasks.

#include "camera/IspEngine/registers/map.h"
#include "camera/drivers/FE/routing.h"

class CIspHWRegConfig;
class CIspFDRegConfig;
class CISPLogicalDMAManagerFiske;

/// A connection's callbacks run on the execution loop's task.
struct sIspEngineConnection {
    using Completion = bool (*)(void* owner, unsigned int userId);
    using Interrupt = bool (*)(void* owner, eQispInterruptSource source, unsigned int status,
                               unsigned int reqId, unsigned int userId);
    void* owner;
    Completion completion;
    Interrupt interrupt;
};

/// One data source and the sections that it runs through.
struct sIspPipe {
    eDataSource source;
    unsigned int nbrOfSectionUsed = 0;
    unsigned int nbrOfFDSectionUsed = 0;
    std::uint8_t sectionList[ISPHWFISKESectionId_MaxNbr] = {};
    std::uint8_t fdSectionList[4] = {};

    std::span<const std::uint8_t> Sections() const { return {sectionList, nbrOfSectionUsed}; }
};

struct _sISPEngineUserRequestCmd {
    int connId;
    unsigned int reqId; ///< all ones: an operation
    unsigned int userId;
    unsigned int queueId;
    unsigned int priorityId; ///< 0 is the highest
    CIspHWRegConfig* pConfig;
    CIspFDRegConfig* pFDConfig = nullptr;
    CISPLogicalDMAManagerFiske* pDmaManager = nullptr;
    void* pUserData = nullptr; ///< for an operation's results
    sIspPipe pipe;
};
