/*
 * Runs the depth filter by itself, with two pipes and a few pools around it. The constructor binds
 * and starts the filter; load then has to give it the calibration, the references and the output's
 * size before measure can get a map. A measurement posts a frame to one pipe and waits at the
 * other, and what it keeps can be read until the next one. Files come from the host, which is
 * asked through the log and writes them to shared memory.
 */
#pragma once
// The depth filter with what surrounds it in the camera: the host's files, frames, and buffers for
// its maps.

#include "arch/tag.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/filters/PDE/demo/cards.h"
#include "camera/records/host/section_of_depth.h"
#include "chip/devices/power/power_manager.h"
#include "pellum/board.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/filters/buffer_message.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/port/port.h"

class DepthMaps : public CObject {
  public:
    static constexpr unsigned width = map_width, height = map_height, stride = map_stride;

    DepthMaps() : CObject("Maps", nullptr) {
        CPowerControlService::instance->SetPMUBaseAddress(
            reinterpret_cast<void*>(chip::IspPowerManager::address));
        maps_.AttachFilter(this);
        filter.BindInput(IR_CAM_CH, 0, CPDEPROC_INPUT_PROJECTOR, &frames_);
        filter.BindOutput(IR_CAM_CH, 0, CPDEPROC_OUTPUT_FRAME, &maps_);
        filter.BindBufferPool(IR_CAM_CH, 0, DepthOutputs::DEPTH, &pool_);
        filter.Start();
        filter.ChannelStart(IR_CAM_CH);
    }

    /// The memory stays the filter's.
    static sCIspDataFile from_factory(std::uint32_t type) {
        auto* const memory =
            static_cast<std::byte*>(CSharedMemory::Malloc(depth_file_room, arch::tag("FILE")));
        const auto address = static_cast<std::uint32_t>(pellum::board.address_of(memory));
        CLogger::Print(depth_file_format, type, std::size_t{address});
        // The host writes the file once it sees the line in the log, so the size can't be read
        // before this pause.
        pellum::port::sleep(2);
        std::uint32_t size;
        std::memcpy(&size, memory, sizeof(size));
        // The size fills the first bytes of the block, and the file begins 64 bytes in.
        return {type, address + static_cast<std::uint32_t>(depth_file_head), size};
    }
    bool load(std::initializer_list<std::uint32_t> modes) {
        using namespace chip::calibration;
        // The results are joined by OR, so a later success can't hide a failure. The output is
        // configured only if all of them were 0.
        int rc = filter.TarsaSetCalib(IR_CAM_CH, from_factory(calibration_file));
        for (const std::uint32_t mode : modes)
            for (unsigned i = 0; i < references_a_mode; ++i)
                rc |= filter.TarsaSetRef(IR_CAM_CH, from_factory(mode + i));
        const sPDEOutputConfig output = {.type = 4, .width = width, .height = height, .options = 0};
        return rc == 0 && filter.OutputConfig(IR_CAM_CH, output) == 0;
    }

    /// False: no map comes.
    bool measure(CBuffer* image, CBuffer* metadata, const sFrameExtraInfo& info) {
        constexpr int patience = 1000;
        // The old map goes first, so that a failed round doesn't leave it to be taken for a new
        // one.
        map_ = {};
        // A capture's own block has no room for the depth's section.
        block_ = HeldBuffer::From(&blocks_);
        // The block gets its directory before the filter gets the block, for the depth's section
        // is what report looks up afterwards.
        layout().write_directory(*block_.as<sCIspMetaDataShared>());
        CBuffer* const buffers[] = {image, metadata, block_.get()};
        const pellumMsg message = pellumMsgOfBuffers(0, buffers, info);
        pellumMsg answer;
        // Nothing is awaited unless the frame could be posted. Each of the two calls has the whole
        // patience to itself.
        if (frames_.Post(&message, patience) != 0 || maps_.Pend(&answer, patience) != 0)
            return false;
        for (CBuffer* const buffer : answer.buffers())
            map_ = HeldBuffer(buffer); // the last one is the map
        return static_cast<bool>(map_);
    }

    // Points into the map that is held, so the next measure ends its use.
    const std::byte* map() const { return map_.as<std::byte>(); }
    /// In millimetres; 0: unknown.
    unsigned at(unsigned x, unsigned y) const {
        // The stride of 1152 bytes makes 576 values a row: x = 10 in row 2 is value 1162.
        return map_.as<std::uint16_t>()[y * stride / 2 + x] / 8u;
    }
    const sCIspMetaDataSharedDepth& report() const {
        return *HostBlock(block_.get()).section<sCIspMetaDataSharedDepth>();
    }

  private:
    // The size of the blocks and their directory both come from this one layout, so they can't
    // disagree.
    static HostLayout layout() {
        HostLayout layout;
        layout.enable(sCIspMetaDataSharedDepth::section, true);
        return layout;
    }

    // A row's 552 values take 1104 bytes, which 64-byte alignment rounds up to 1152. A map thus
    // has 755,712 bytes.
    static constexpr std::size_t map_size_ = stride * height, alignment_ = 64, map_stride_ = stride;
    static constexpr int priority_ = 45;
    CBufferPoolStatic pool_{"Depth", nullptr, 2, 1, &map_size_, &alignment_, &map_stride_};
    // Has to stand before blocks_, which is given its address and is constructed after it.
    const std::size_t block_size_ = layout().size();
    CBufferPoolStatic blocks_{"Blocks", nullptr, 2, 1, &block_size_, &alignment_};
    CPipe frames_{"Frames", nullptr, 2}, maps_{"Maps", nullptr, 2};
    HeldBuffer block_, map_;

  public:
    // Declared last, so it is constructed after the pipes and pools that it is bound to, and
    // destroyed before them.
    CPDEProc filter{"PDE", nullptr, priority_, 0};
};
