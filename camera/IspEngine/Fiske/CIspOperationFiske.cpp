#include "camera/IspEngine/Fiske/CIspOperationFiske.h"

#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "pellum/board.h"
#include "rtxc/arm.h"

#include <cstring>

CIspOperationFiske::CIspOperationFiske(const char* name, CObject* parent, const Block& block,
                                       std::span<std::byte> sharedMemory)
    : CIspHWRegConfigFiske(name, parent, 0, false, true), pipe{block.source, 1, 0, {block.section}},
      primitiveId(block.primitiveId),
      program_(sharedMemory.first(std::max(sharedMemory.size(), readBackSize) - readBackSize)) {
    pipeSel[block.pipeSelIndex] = block.pipeSelValue;
}

std::span<std::byte> CIspOperationFiske::SharedMemory(const char* text, void* memory,
                                                      std::size_t size, std::size_t wanted) {
    PELLUM_CHECK_TEXT(PRE, text, memory != nullptr);
    PELLUM_CHECK_TEXT(PRE, "sharedMemorySize == sizeof(SharedMemObject)", size == wanted);
    return {static_cast<std::byte*>(memory), size};
}

std::size_t CIspOperationFiske::SizeOf(std::size_t whole, std::size_t* pWrite, std::size_t* pRead) {
    if (pWrite != nullptr) *pWrite = whole - readBackSize;
    if (pRead != nullptr) *pRead = readBackSize;
    return whole;
}

int CIspOperationFiske::AccessTable(unsigned, std::uint32_t*, unsigned, unsigned, unsigned, bool) {
    return 0;
}
int CIspOperationFiske::AccessTable(unsigned, std::uint16_t*, unsigned, unsigned, unsigned, bool) {
    return 0;
}
int CIspOperationFiske::AccessTable(unsigned, std::uint8_t*, unsigned, unsigned, unsigned, bool) {
    return 0;
}

// --- the program ---------------------------------------------------------------------------------

void CIspOperationFiske::SetPackets(std::span<const Run> runs) {
    std::memset(program_.data(), 0, program_.size());
    auto* packet = reinterpret_cast<PIODMA_Generic_PacketHeader_u*>(program_.data());
    for (const Run& run : runs)
        CPIODMA::GeneratebackGenericPIO(packet++, true, run.entries == 0, false, true,
                                        pellum::board.address_of(&program_[run.at]),
                                        run.registers.first,
                                        run.entries != 0 ? 4 * run.entries : run.registers.bytes());
    numPIOPackets = static_cast<unsigned int>(runs.size());
}

CIspOperationFiske::Values CIspOperationFiske::ValuesOf(const Run& run, std::uint32_t base) const {
    return {reinterpret_cast<std::uint32_t*>(&program_[run.at]), run.registers.first, base};
}

void CIspOperationFiske::WriteRegisterFromGenericPIO(unsigned int bankIdIn) {
    using Packet = PIODMA_Generic_PacketHeader_u;
    CIspHWRegConfigFiske& bank = Bank(bankIdIn);
    lastBank = bankIdIn;
    ++bankCount[bankIdIn];
    ISP_LOG(100, "numPIOPackets %d", numPIOPackets);

    const std::span packets(reinterpret_cast<Packet*>(program_.data()), numPIOPackets);
    for (Packet& packet : packets)
        packet.set_destination_space(Packet::Space{bankIdIn});
    WriteBackDataCacheRange(program_.data(), program_.size());
    bank.WriteProgram(packets.data(), static_cast<unsigned int>(packets.size_bytes() / 4),
                      pipe.sectionList[0]);
    for (Packet& packet : packets)
        packet.set_destination_space(Packet::bank_0);
}

// --- buffers -------------------------------------------------------------------------------------

void CIspOperationFiske::_sBufferInfo::Info(int level) const {
    PELLUM_MESSAGE(level, "buf w %d h %d s %zu fm %d p %p active %d", width, height, stride, format,
                   baseAddr, active);
}

void CIspOperationFiske::DisableChannels(CISPLogicalDMAManagerFiske* pDmaManager) const {
    PELLUM_CHECK(ASSERT, NULL != pDmaManager);
    pDmaManager->DisableAllDMABySource(pipe.source);
}

void CIspOperationFiske::Move(CISPLogicalDMA& dma, const _sBufferInfo& picture,
                              std::uint32_t dmaFormat, std::uint32_t pixelSize) {
    const auto leftOver =
        static_cast<std::uint32_t>(picture.Address() % isp::dma::address_alignment);
    PELLUM_CHECK(ASSERT, (leftOver % pixelSize == 0));
    dma.addr = picture.Address() - leftOver;
    dma.offsetX = leftOver / pixelSize;
    dma.offsetY = 0;
    dma.width = static_cast<std::uint16_t>(picture.width);
    dma.height = static_cast<std::uint16_t>(picture.height);
    dma.stride = static_cast<std::uint16_t>(picture.stride);
    dma.pixelFormat = eDMAPixelFormat{dmaFormat};
    dma.packType = FE_PIXEL_UNPACKED;
    dma.Enable(true);
}

// --- a run ---------------------------------------------------------------------------------------

std::optional<double> CIspOperationFiske::StartAndWait(CIspOperationRuntimeResourceFiske& resource,
                                                       const sCIspBuffer* pResult,
                                                       unsigned int queue, int timeout) {
    constexpr int longestQueue = 20; // in units of the time-out
    const std::uint64_t start = IspTimeCodeGet();
    const unsigned int before = ProgramsSent();
    resource.pIspClient->StartAnOperatoin(this, resource.dmaId, *resource.semaProcDone,
                                          const_cast<sCIspBuffer*>(pResult), 0, queue);
    for (int left = longestQueue; pellum::port::wait(*resource.semaProcDone, timeout) != PELLUM_OK;
         --left) {
        if (left == 0) return {};
        // The block has had its turn at last: from now on it has the time-out once more.
        if (ProgramsSent() != before) left = 1;
    }
    return static_cast<double>(IspTimeCodeGet() - start) / ISP_TIME_CODES_PER_MS;
}

void CIspOperationFiske::ReportTimeOut(const char* block, int timeout) const {
    static constexpr std::pair<const char*, std::uint32_t> registers[] = {
        {"BusySrc", 0x348}, {"BusyDst", 0x34C}, {"srcDoneIrqEn", 0x84}, {"srcDoneIrq", 0x88}};
    PELLUM_ERROR(debugLevel_, "%s timeout after 100ms %d", block, timeout);
    PELLUM_ERROR(debugLevel_, "%s lastbank %d bankCount (%d %d)", block, lastBank, bankCount[0],
                 bankCount[1]);
    for (const auto& [name, offset] : registers)
        PELLUM_ERROR(debugLevel_, "%s %s %d", block, name, ReadBank(0, offset));
}

std::uint32_t CIspOperationFiske::ReadBank(unsigned int bankId, std::uint32_t offset) {
    std::uint32_t value = 0;
    Bank(bankId).ReadRegValue(offset, value);
    return value;
}

sCIspVisPipeMMSResult CIspOperationFiske::ReadMeasured(unsigned int bankId, std::uint32_t base,
                                                       const isp::vision::Measured& registers,
                                                       std::uint32_t component) {
    const auto read = [&](isp::Field<> field) {
        return field.of(ReadBank(bankId, base + field[component].offset));
    };
    const auto wide = [&](isp::Field<> low, isp::Field<> high) {
        return read(low) | std::uint64_t{read(high)} << 32;
    };
    return {read(registers.count), static_cast<std::uint16_t>(read(registers.range.x)),
            static_cast<std::uint16_t>(read(registers.range.y)),
            wide(registers.sum_low, registers.sum_high),
            wide(registers.squares_low, registers.squares_high)};
}

void CIspOperationFiske::WriteResult(const void* pContext, const void* record, std::size_t size) {
    void* const pData = static_cast<const sCIspBuffer*>(pContext)->data;
    PELLUM_CHECK(ASSERT, pData);
    // The hardware may have written the rest of these cache lines.
    WriteBackInvalidateDataCacheRange(pData, size);
    std::memcpy(pData, record, size);
    WriteBackInvalidateDataCacheRange(pData, size);
}
