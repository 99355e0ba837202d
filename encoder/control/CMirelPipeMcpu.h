#pragma once

#include "encoder/registers.h"
#include "pellum/objects/CObject.h"

#include <cstdint>

/// The interrupt of one sub-processor. The programs raise two events, which are only counted.
class CMirelPipeMcpuISRManager : public CObject {
  public:
    CMirelPipeMcpuISRManager(const char* name, CObject* parent,
                             const encoder_reg::mcpu::Unit& unit);
    ~CMirelPipeMcpuISRManager() override;

    using CObject::Info;
    int Info() const override;

  private:
    static int RegisteredServiceRoutine(void* manager);

    const encoder_reg::mcpu::Unit& unit;
    std::uint32_t handle = 0;
    std::uint32_t events = 0;
};

/// One of the pipe's sub-processors: its memories, its program and its interrupt.
class CMirelPipeMcpu : public CObject {
  public:
    CMirelPipeMcpu(CObject* parent, encoder_reg::mcpu::Id id);

    void Init();
    void Start() const;
    void Stop() const;
    void WriteMCPUCtrl(std::uint32_t value) const;
    /// Runs the codec's program; `sel` asks for the second one of H.265, where the unit has two.
    void StartUnit(bool avc, bool sel, bool force);
    /// Only when the unit holds another one, or with `force`.
    void LoadFirmwareImageDynamic(bool avc, bool sel, bool force);

    /// Offsets are the register window's, lengths in bytes. Only whole words are copied.
    static void ReadDMem(std::uint32_t offset, std::uint32_t length, std::uint32_t* destination);
    static void WriteDMem(std::uint32_t offset, const std::uint32_t* source, std::uint32_t length);
    static constexpr auto ReadIMem = ReadDMem;
    static constexpr auto WriteIMem = WriteDMem;

    using CObject::Info;
    int Info() const override;

  private:
    static constexpr std::uint32_t kNoProgram = ~0u;

    void ClearRequests() const;

    const encoder_reg::mcpu::Id id;
    const encoder_reg::mcpu::Unit& unit;
    std::uint32_t loadedSlot = kNoProgram;
};
