#include "camera/IspEngine/Fiske/CIspFDRegConfigFiske.h"

#include "arch/mmio.h"
#include "arch/tag.h"
#include "camera/IspEngine/Fiske/hardware_blocks.h"
#include "camera/IspEngine/common/CIspUUId.h"
#include "camera/IspEngine/common/SharedPools.h"
#include "camera/IspEngine/registers/face_detector.h"
#include "pellum/make.h"

namespace {

namespace detector = isp::face_detector;

/// Registers that lie together both in the image and in the hardware.
struct DetectorRun {
    std::uint32_t offset;
    std::uintptr_t address;
    std::uint32_t words;

    DetectorRun First() const { return {offset, address, 1}; }
    DetectorRun Rest() const { return {offset + 4, address + 4, words - 1}; }
};

constexpr DetectorRun core_run = {0x000, detector::core, 64};
constexpr DetectorRun pre_settings = {0x200, detector::pre_processing, 8};
constexpr DetectorRun pre_status = {0x220, detector::pre_processing + detector::status, 1};
constexpr DetectorRun pre_ninth = {0x224, detector::pre_processing + detector::ninth_setting, 1};
constexpr DetectorRun output_run(unsigned int bank) { return {0x100, detector::outputs(bank), 64}; }
constexpr DetectorRun map_run(unsigned int bank) { return {0x228, detector::maps(bank), 21}; }
constexpr DetectorRun map_tail_run(unsigned int bank) {
    return {0x27C, detector::maps(bank) + detector::map_tail, 3};
}

void load_runs(CIspFDRegConfigFiske& image, std::initializer_list<DetectorRun> runs) {
    for (const DetectorRun& run : runs)
        for (std::uint32_t at = 0; at < 4 * run.words; at += 4)
            image.Word(run.offset + at) = arch::read32(run.address + at);
}

void store_runs(const CIspFDRegConfigFiske& image, std::initializer_list<DetectorRun> runs) {
    for (const DetectorRun& run : runs)
        for (std::uint32_t at = 0; at < 4 * run.words; at += 4)
            arch::write32(run.address + at, image.Word(run.offset + at));
}

} // namespace

struct CIspFDRegConfigFiske::Shared {
    explicit Shared(unsigned int depth)
        : memory(SharedPools::SizeOf(regSize, depth), arch::tag("FDCO")),
          pRegPool(memory.Pool("NULL != pRegPool", "IspFDFiskeRegPool", regSize, depth)) {}

    SharedPools memory;
    const std::unique_ptr<CBufferPoolStatic> pRegPool;
};
CIspFDRegConfigFiske::Shared* CIspFDRegConfigFiske::shared_ = nullptr;

void CIspFDRegConfigFiske::Init(unsigned int depthRegPool) {
    PELLUM_CHECK(ASSERT, depthRegPool >= 20);
    PELLUM_CHECK_TEXT(ASSERT, "0 == staticInit", shared_ == nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pUUId", CIspUUId::instance != nullptr);
    shared_ = pellum::make<Shared>("NULL != pRegPool", depthRegPool).release();

    const auto image = [](const char* check, const char* name, unsigned int bank, bool mapped) {
        return pellum::make<CIspFDRegConfigFiske>(check, name, nullptr, bank, mapped).release();
    };
    PELLUM_CHECK(ASSERT, NULL == pDefaultHWRegValue);
    pHWBank = {image("NULL != pHWBank[0]", "DefaultFDFiskeHWBank0", 0, true),
               image("NULL != pHWBank[1]", "DefaultFDFiskeHWBank1", 1, true)};
    // A new image copies the default one, so the default one itself gets the hardware's values.
    pDefaultHWRegValue = pHWBank[0];
    pDefaultHWRegValue = image("NULL != pDefaultHWRegValue", "DefaultFDFiskeHWRegValue", 0, false);
}

void CIspFDRegConfigFiske::Destroy() {
    PELLUM_CHECK_TEXT(ASSERT, "staticInit", shared_ != nullptr);
    delete std::exchange(pDefaultHWRegValue, nullptr);
    for (CIspFDRegConfig*& bank : pHWBank)
        delete std::exchange(bank, nullptr);
    delete std::exchange(shared_, nullptr);
}

CIspFDRegConfigFiske::CIspFDRegConfigFiske(const char* name, CObject* parent, unsigned int bankIdIn,
                                           bool isHwMappedIn)
    : CIspFDRegConfig(name, parent, bankIdIn, isHwMappedIn) {
    PELLUM_CHECK_TEXT(ASSERT, "staticInit", shared_ != nullptr);
    PELLUM_CHECK(ASSERT, bankId < 2);
    if (isHwMapped) return;
    pRegBuf = shared_->pRegPool->Get(PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, NULL != pRegBuf);
    pRegBuf->PayloadSet(regSize);
    baseAddr = static_cast<std::uint32_t*>(pRegBuf->DataPointer());
    std::fill_n(baseAddr, regSize / 4, 0); // no bank brings the pre-processing words
    PELLUM_CHECK(ASSERT, NULL != pDefaultHWRegValue);
    for (unsigned int section = 0; section < QHFD_MAX_ITEM; ++section)
        CopySectionFrom(pDefaultHWRegValue, section, true, true, false);
}

CIspFDRegConfigFiske::~CIspFDRegConfigFiske() {
    if (pRegBuf != nullptr) pRegBuf->Release();
}

void CIspFDRegConfigFiske::CopySectionFrom(CIspFDRegConfig* Src, unsigned int sectionId, bool, bool,
                                           bool preProcessing) {
    PELLUM_CHECK(ASSERT, NULL != Src);
    PELLUM_CHECK(ASSERT, sectionId < QHFD_MAX_ITEM);
    const auto& source = *static_cast<CIspFDRegConfigFiske*>(Src);
    if (!isp::has_face_detector() || (isHwMapped && source.isHwMapped)) return;
    if (isHwMapped) return WriteToHW(source, sectionId, preProcessing);
    if (sectionId > QHFD_PRE) return;
    if (source.isHwMapped) return ReadFromHW(sectionId, preProcessing);

    constexpr std::uint32_t starts[] = {0, 4 * core_run.words, regSize};
    const std::uint32_t first = starts[sectionId];
    std::copy_n(&source.Word(first), (starts[sectionId + 1] - first) / 4, &Word(first));
}

void CIspFDRegConfigFiske::ReadFromHW(unsigned int sectionId, bool preProcessing) {
    if (sectionId == QHFD_CORE) return load_runs(*this, {core_run});
    if (preProcessing) ReadResultFromHW(sectionId, bankId);
    load_runs(*this, {map_run(bankId), map_tail_run(bankId), output_run(bankId)});
}

void CIspFDRegConfigFiske::WriteToHW(const CIspFDRegConfigFiske& source, unsigned int sectionId,
                                     bool preProcessing) {
    PELLUM_CHECK_TEXT(ASSERT, "0", sectionId <= QHFD_PRE);
    if (sectionId == QHFD_CORE) return store_runs(source, {core_run});
    if (!preProcessing)
        return store_runs(source, {map_run(bankId).Rest(), map_tail_run(bankId),
                                   map_run(bankId).First(), output_run(bankId)});
    store_runs(source, {pre_settings, pre_ninth});
    arch::write32(detector::pre_processing + detector::bank_select, bankId << 1);
}

void CIspFDRegConfigFiske::ResetSection(unsigned int sectionId) {
    if (!isp::has_face_detector()) return;
    PELLUM_CHECK(ASSERT, !isHwMapped);
    PELLUM_CHECK(ASSERT, NULL != pDefaultHWRegValue);
    CopySectionFrom(pDefaultHWRegValue, sectionId, true, true, false);
}

void CIspFDRegConfigFiske::ReadResultFromHW(unsigned int, unsigned int) {
    PELLUM_CHECK(ASSERT, !isHwMapped);
    if (isp::has_face_detector()) load_runs(*this, {pre_settings, pre_status, pre_ninth});
}
