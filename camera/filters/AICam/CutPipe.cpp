#include "camera/filters/AICam/CutPipe.h"

#include "arch/tag.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"

CutPipe::~CutPipe() {
    resource_.reset();
    operation_.reset();
    if (memory_ != nullptr) CSharedMemory::Free(memory_);
}

int CutPipe::Create(CObject* parent) {
    using Operation = CIspOperationCvPipeFiske;
    if (resource_ != nullptr) return 0;
    const std::size_t size = Operation::GetPIOMemroySize();
    if (memory_ == nullptr) memory_ = CSharedMemory::Malloc(size, arch::tag("MISC"));
    if (memory_ != nullptr && operation_ == nullptr)
        operation_ = pellum::try_make<Operation>("CVOp", parent, nullptr, memory_, size);
    if (operation_ != nullptr) resource_ = pellum::try_make<Operation::RunTimeResource>();
    if (resource_ == nullptr) return -1;
    Operation::resetConfig(config_);
    const int rc = resource_->Acquire();
    PELLUM_CHECK(ASSERT, rc == 0);
    return 0;
}

void CutPipe::Cut(const AcV1FrameInput& input, const AcV1CropResizeCfg& it, std::uint64_t to) {
    const std::uint32_t l = it.pyrIndex;
    if (!it.isValid || l >= AcV1FrameInput::numLevels) return;
    const auto width = static_cast<std::uint16_t>(it.srcWidth & ~1u),
               height = static_cast<std::uint16_t>(it.srcHeight);
    config_.inputWidth = width;
    config_.inputHeight = height;
    config_.inputFormat = 4;
    config_.outWidth = it.dstWidth;
    config_.outHeight = it.dstHeight;
    config_.xInitY = it.xStartY, config_.xInitC = it.xStartC;
    config_.yInitY = it.yStartY, config_.yInitC = it.yStartC;
    config_.xStepY = it.xStepY, config_.xStepC = it.xStepC;
    config_.yStepY = it.yStepY, config_.yStepC = it.yStepC;
    config_.csc = {1,
                   0,
                   {0, -32768, -32768},
                   {},
                   {},
                   {0xFFFF, 0xFFFF, 0xFFFF},
                   {4096, 0, 5743, 4096, -1410, -2925, 4096, 7285, 4096}};
    operation_->setConfig(config_);

    const std::uint16_t format =
        input.pyr.format != 0 ? DMA_PIXEL_FORMAT_YCC42010_2PLANE : DMA_PIXEL_FORMAT_YCC4208_2PLANE;
    const auto plane = [&](std::uint64_t address, std::uint32_t stride) {
        return sCIspBuffer{reinterpret_cast<void*>(address), 1, width, height, stride, format};
    };
    operation_->Operate(*resource_,
                        {plane(input.luma[l].address + it.lumaOffset, input.pyr.strides[l][0]),
                         plane(input.chroma[l].address + it.chromaOffset, input.pyr.strides[l][1]),
                         {reinterpret_cast<void*>(to),
                          1,
                          it.dstWidth,
                          it.dstHeight,
                          Stride(it.dstWidth),
                          DMA_PIXEL_FORMAT_ARGB8888,
                          {CVPIPE_BUFFER_OUTPUT}},
                         {}});
}
