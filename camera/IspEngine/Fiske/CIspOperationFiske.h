#pragma once
// A job for one small block, which its caller runs outside the pipeline of frames. In place of a
// register image it brings a program for the register DMA: packets, and behind them the values that
// they write, in shared memory that its creator provides.
//
// Not thread-safe. Its configuration must stay as it is while it runs.

#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/IspEngine/common/refusal.h"
#include "camera/IspEngine/common/requests.h"
#include "camera/wire/general_process.h"

class CIspOperationRuntimeResourceFiske;
class CISPLogicalDMA;

namespace isp::vision {
struct Measured;
}

/// A picture, or a record, as callers hand it to an operation.
struct sCIspBuffer {
    void* data = nullptr;
    std::uint32_t planes = 1;
    std::uint32_t width = 0, height = 0, stride = 0;
    std::uint16_t format = 0;
    struct {
        std::uint16_t bufferId = 0; ///< the operation's slot for it
    } info = {};
};
static_assert(sizeof(sCIspBuffer) == 32);

class CIspOperationFiske : public CIspHWRegConfigFiske {
  public:
    struct _sBufferInfo {
        _sBufferInfo() = default;
        explicit _sBufferInfo(const sCIspBuffer& it)
            : stride(it.stride), baseAddr(it.data), format(it.format), width(it.width),
              height(it.height), active(true) {}
        void Info(int level) const;
        std::uintptr_t Address() const { return reinterpret_cast<std::uintptr_t>(baseAddr); }

        std::size_t stride = 0;
        void* baseAddr = nullptr;
        std::uint32_t format = 0, width = 0, height = 0;
        bool active = false;
    };
    /// By slot; the empty ones aren't active.
    using Buffers = std::span<const _sBufferInfo>;

    /// Null for a plain image.
    static CIspOperationFiske* From(CIspHWRegConfig* pConfig) {
        auto* const image = static_cast<CIspHWRegConfigFiske*>(pConfig);
        return image->noRegBuffer ? static_cast<CIspOperationFiske*>(image) : nullptr;
    }

    /// On the server's task, once the bank is the operation's.
    virtual void WriteRegisterFromPIO(unsigned int bankId) { WriteRegisterFromGenericPIO(bankId); }
    /// For those who start the operation themselves.
    virtual void PrepareDMANew(CISPLogicalDMAManagerFiske* /*pDmaManager*/, Buffers) {}
    unsigned int LastBankGet() const { return lastBank; }

    // It has no registers and no tables.
    void WriteRegValue(std::uint32_t, std::uint32_t) override {}
    void ReadRegValue(std::uint32_t, std::uint32_t&) override {}
    void LoadRegisterSettings(const void*, std::size_t) override { PELLUM_CHECK(ASSERT, 0); }
    int AccessTable(unsigned, std::uint32_t*, unsigned, unsigned, unsigned, bool) override;
    int AccessTable(unsigned, std::uint16_t*, unsigned, unsigned, unsigned, bool) override;
    int AccessTable(unsigned, std::uint8_t*, unsigned, unsigned, unsigned, bool) override;
    const void* GetTableBaseAddress(unsigned int) const override { return nullptr; }
    void ResetTableCfg(unsigned int) override {}
    void CopySectionFrom(CIspHWRegConfig*, unsigned int, bool, bool, bool) override {}
    void CopyTableFrom(CIspHWRegConfig*, unsigned int, bool, bool) override {}
    void ResetSection(unsigned int) override {}
    void UpdatePartVer(unsigned int) override {}
    bool CmpTableFrom(CIspHWRegConfig*, unsigned int) override { return false; }
    bool CmpSegmentFrom(CIspHWRegConfig*, unsigned int) override { return false; }
    bool CmpSectionFrom(CIspHWRegConfig*, unsigned int, bool) override { return false; }
    void DumpSectionRegister(unsigned int) override {}
    void DumpTableRegister(unsigned int) override {}
    void DumpConfig(CBundle*) override {}

    const sIspPipe pipe;
    const eGeneralProcessPrimitive primitiveId;

  protected:
    /// The block, and how it is fed from memory.
    struct Block {
        eDataSource source;
        std::uint8_t section;
        std::uint8_t pipeSelIndex, pipeSelValue;
        eGeneralProcessPrimitive primitiveId = GPISP_GC_PRIMITIVE_NONE;
    };
    /// The last bytes of the shared memory, which no program uses.
    static constexpr std::size_t readBackSize = 256;

    /// Registers whose values lie in the shared memory from byte `at` on; a packet writes them.
    struct Run {
        std::uint32_t at;
        isp::Range registers;
        /// Not 0: so many values all go to the first register, a table's port.
        std::uint32_t entries = 0;
    };
    /// For isp::set(), with offsets from `base` on.
    struct Values {
        std::uint32_t& operator[](std::uint32_t offset) const {
            return words[(base + offset - first) / 4];
        }
        std::uint32_t read(std::uint32_t offset) const { return (*this)[offset]; }
        void write(std::uint32_t offset, std::uint32_t value) const { (*this)[offset] = value; }

        std::uint32_t* words;
        std::uint32_t first, base;
    };

    CIspOperationFiske(const char* name, CObject* parent, const Block& block,
                       std::span<std::byte> sharedMemory);

    /// Checks what a constructor was given; `text` is the check of the address.
    static std::span<std::byte> SharedMemory(const char* text, void* memory, std::size_t size,
                                             std::size_t wanted);
    static std::size_t SizeOf(std::size_t whole, std::size_t* pWrite, std::size_t* pRead);

    /// Begins a new program, in which all values are 0.
    void SetPackets(std::span<const Run> runs);
    Values ValuesOf(const Run& run, std::uint32_t base) const;

    void DisableChannels(CISPLogicalDMAManagerFiske* pDmaManager) const;
    /// Has a channel move a picture that begins anywhere.
    static void Move(CISPLogicalDMA& dma, const _sBufferInfo& picture, std::uint32_t dmaFormat,
                     std::uint32_t pixelSize);

    /// Answers the milliseconds that it took, or nothing when `timeout` is up. The time for which
    /// it waits behind others' requests doesn't count, unless the engine stands still.
    std::optional<double> StartAndWait(CIspOperationRuntimeResourceFiske& resource,
                                       const sCIspBuffer* pResult, unsigned int queue, int timeout);
    /// What all blocks have to say when they haven't ended.
    void ReportTimeOut(const char* block, int timeout) const;
    static std::uint32_t ReadBank(unsigned int bankId, std::uint32_t offset);
    static sCIspVisPipeMMSResult ReadMeasured(unsigned int bankId, std::uint32_t base,
                                              const isp::vision::Measured& registers,
                                              std::uint32_t component);
    /// Into the buffer that was given as the context, which may lie anywhere in the host's memory.
    static void WriteResult(const void* pContext, const void* record, std::size_t size);

  private:
    void WriteRegisterFromGenericPIO(unsigned int bankId);
    unsigned int ProgramsSent() const { return bankCount[0] + bankCount[1]; }

    const std::span<std::byte> program_;
    unsigned int numPIOPackets = 0;
    unsigned int lastBank = 0;
    unsigned int bankCount[isp::bank_count] = {};
};
