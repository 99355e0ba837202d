/*
 * Runs crops through one pipe of the ISP into a buffer that the next crop overwrites. Create() has
 * to succeed before SetFocusPixels() and Cut(); it reserves one shared block for the operation and
 * the crop behind it. config_ outlives each crop: SetFocusPixels() changes its part for the crops
 * to come, while Cut() sets scaling and measuring anew and then runs the operation.
 */
#include "camera/filters/DCN/attention/CropPipe.h"

#include "arch/round_up.h"
#include "arch/tag.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"

using Operation = CIspOperationVisPipeFiske;

namespace {
constexpr unsigned int pipe_id = 1;
constexpr std::size_t crop_bytes = 2 * CropPipe::size * CropPipe::size;
} // namespace

CropPipe::~CropPipe() {
    // Reset by hand, because the members would otherwise be destroyed after this body, when the
    // memory that the operation was built on is already free.
    resource_.reset();
    operation_.reset();
    if (memory_ != nullptr) CSharedMemory::Free(memory_);
}

int CropPipe::Create(CObject* parent) {
    if (operation_ != nullptr) return 0;
    // The crop begins at the next multiple of 64: behind 1000 bytes of the operation's it is at
    // 1024. It takes 2 * 128 * 128 = 32768 bytes itself.
    const std::size_t own = Operation::GetPIOMemroySize(), place = arch::round_up(own, 64);
    memory_ = CSharedMemory::Malloc(place + crop_bytes, arch::tag("MISC"));
    // operation_ is still null, so a later call tries again.
    if (memory_ == nullptr) return -1;
    crop_ = static_cast<std::byte*>(memory_) + place;
    Operation::configReset(config_);
    operation_ = pellum::make<Operation>("pVispipeOp", "Attn", parent, nullptr, memory_, own);
    resource_ = pellum::make<Operation::RunTimeResource>("pVispipeOp");
    const int rc = resource_->Acquire();
    PELLUM_CHECK(ASSERT, rc == 0);
    return 0;
}

void CropPipe::SetFocusPixels(const PDAF::ISP::PDP* params, std::int16_t blackLevel) {
    constexpr std::uint32_t first_register = 0x6002C; // of the focus pixels' block
    auto& pdp = config_.pipe[pipe_id].pdp;
    pdp.enable = params != nullptr;
    if (params == nullptr) return;
    CISPPDPDrvFiske& driver = *resource_->hPDP;
    driver.PDPBypass(false);
    driver.PDPSetParams(*params, 0, 0);
    driver.PDPSetBlackLevel(blackLevel);
    pdp.tblSize = std::size(params->gainTable);
    static_assert(sizeof(params->gainTable) <= sizeof(pdp.gainMem));
    std::ranges::copy(params->gainTable, pdp.gainMem);
    // Read after the driver's calls, so that config_ gets what they have set: the first register
    // from 0x6002C, the second from 0x60030.
    for (std::uint32_t at = first_register; std::uint32_t & it : pdp.registers) {
        resource_->pRegConfig->ReadRegValue(at, it);
        at += 4;
    }
}

void CropPipe::Cut(const sCIspBuffer& from, const FwDetectorCropResizeCfg& it,
                   const FwDetectorAdPreProcMmsCfg* window, sCIspVisPipeMMSResult* measured) {
    PELLUM_CHECK(ASSERT, it.dstInitX == 0 && it.dstInitY == 0);
    PELLUM_CHECK(ASSERT, it.dstWidth == size && it.dstHeight == size);
    // Width and height share a word: 1104 by 1312 gives 0x05200450.
    Operation::configRes(config_,
                         {from.width | from.height << 16, size, size,
                          static_cast<std::uint32_t>(it.srcInitX),
                          static_cast<std::uint32_t>(it.srcInitY), it.srcStepX, it.srcStepY,
                          it.scaleX, it.scaleY, it.rsModeX != 0, it.rsModeY != 0},
                         pipe_id);
    // Configured without a window too: the zeroes replace what an earlier crop has left in
    // config_.
    sCIspGeneralProcessParamVisPipeMMS mms = {};
    if (window != nullptr) {
        mms.enable = 1;
        mms.xStart = window->x, mms.yStart = window->y;
        mms.xSize = window->width, mms.ySize = window->height;
        // The lower bound goes into the low half: 16 and 1000 give 0x03E80010.
        mms.valid = window->minValue | std::uint32_t{window->maxValue} << 16;
    }
    Operation::configMms(config_, mms, pipe_id);
    operation_->setConfig(config_);
    // The second output counts when there is a window, so measured must be given with it.
    const sCIspBuffer outputs[] = {{crop_, 1, size, size, 2 * size, CISP_INPUT_FORMAT_RAW14},
                                   {measured}};
    operation_->Operate(*resource_, &from, outputs, 1, window != nullptr ? 2 : 1);
}

int CropPipe::SelfTest(CObject* parent, int level) {
    constexpr std::uint32_t across = 512;
    constexpr std::size_t bytes = across * across;
    const std::size_t own = arch::round_up(Operation::GetPIOMemroySize(), 64);
    auto* const memory =
        static_cast<std::byte*>(CSharedMemory::Malloc(own + 2 * bytes, arch::tag("TEST")));
    if (memory == nullptr) return -1;
    {
        // This scope ends before the next one begins, so the place is given back and then taken a
        // second time.
        Operation::RunTimeResource resource;
        const int rc = resource.Acquire();
        PELLUM_CHECK(ASSERT, rc == 0);
        const Operation operation("test", parent, nullptr, memory, own);
    }
    {
        const auto config = pellum::make<Operation::Config>("config");
        Operation::RunTimeResource resource;
        const int rc = resource.Acquire();
        PELLUM_CHECK(ASSERT, rc == 0);
        Operation operation("resizeTest", parent, nullptr, memory, own);
        operation.DbgLevelSet(level);
        Operation::ResizeConfig resize;
        Operation::getResizeConfig(resize,
                                   {across | across << 16, across, across, 0, 0, across, across});
        Operation::configReset(*config);
        Operation::configRes(*config, resize, pipe_id);
        operation.setConfig(*config);
        const auto picture = [&](std::size_t at) {
            return sCIspBuffer{memory + at, 1, across, across, across, CISP_INPUT_FORMAT_RAW8};
        };
        // Both pictures are 512 by 512, so the size stays as it is. Nobody fills the source or
        // looks at the result: what counts is that the operation comes back.
        const sCIspBuffer source = picture(own), destination = picture(own + bytes);
        operation.Operate(resource, &source, &destination, 1, 1);
    }
    CSharedMemory::Free(memory);
    return 0;
}
