/*
 * Runs the depth filter against a simulated engine and gives tests the frames to feed it.
 * DepthStream::streaming() makes pools, pipes and the filter, binds them, starts the infrared
 * channel, runs the test's body and takes it all down again. Within the body a test loads a
 * calibration and reference pictures, configures the size, posts frames, and then reads report()
 * or takes the outputs off the pipes with sent(). The engine keeps the registers that the filter
 * writes, notes the memory of each pass at its start and raises the interrupt.
 */
#pragma once
// The depth filter between a test's frames and a test's pipes. The engine only notes what it is to
// do, and that all of it lies in buffers.

#include "camera/common/services/CPowerControlService.h"
#include "camera/common/services/test/services.h"
#include "camera/drivers/PDE/test/module.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "pellum/board.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/filters/buffer_message.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/port/port.h"

#include <set>

namespace camera::test {

// Stands at the engine's registers and works on no picture. A pass ends at once, within the write
// that starts it, unless `hangs` is set; then a test ends it with finish().
class ScriptedEngine final : public chip::Device {
  public:
    struct Range {
        std::uint32_t address;
        std::size_t size;
    };
    struct Pass {
        Range frame, reference;
        std::map<unsigned, Range> outputs; ///< by their enable bits
    };

    ScriptedEngine(chip::Machine& machine, chip::IspPowerManager& power, chip::Line& interrupt)
        : interrupt_(interrupt) {
        CPDEProc::engine = 0x22A400000;
        machine.attach(CPDEProc::engine, sizeof(registers), *this);
        power.connect(PowerDomain_Id_Fiske_TARSA, power_);
    }

    std::uint64_t read(std::uint64_t offset, unsigned) override {
        return registers.at(static_cast<std::uint32_t>(offset));
    }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        // A write here takes the interrupt back and is not kept as a register's value.
        if (offset == 0x1A0A8) return interrupt_.set(false);
        registers.at(static_cast<std::uint32_t>(offset)) = static_cast<std::uint32_t>(value);
        if ((offset == 0x40 || offset == 0x50) && value == 1) start();
    }

    void finish() { interrupt_.set(true); }

    tarsaRegs_t registers;
    std::deque<Pass> passes;
    // Called before the interrupt is raised, so it sees the registers as the filter left them for
    // this pass.
    std::function<void(const Pass&)> check;
    bool hangs = false;
    std::uint32_t matches = 20000;

  private:
    // The size is the word at 0x14 times the upper half of the word at 0x1C: 1280 and 480 << 16
    // give 614400 bytes.
    Range input(std::uint32_t block) const {
        return {registers.at(block + 0x10),
                std::size_t{registers.at(block + 0x14)} * (registers.at(block + 0x1C) >> 16)};
    }
    void start() {
        Pass pass = {input(0x1E040), input(0x1E068), {}};
        for (unsigned bit = 0; bit < 15; ++bit) {
            if ((registers.at(0x1A000) >> bit & 1) == 0) continue;
            // The first two blocks lie in the opposite order to their bits: bit 0 has its block at
            // 0x1F070, bit 1 at 0x1F040, and from bit 2 on, at 0x1F0A0, they follow in step.
            const std::uint32_t block = 0x1F040 + 0x30 * (bit < 2 ? 1 - bit : bit);
            pass.outputs[bit] = {registers.at(block + 0x14),
                                 std::size_t{registers.at(block + 0x18)} *
                                     (registers.at(block + 0x20) >> 16)};
        }
        passes.push_back(pass);
        if (check) check(pass);
        // Has to be there before the interrupt, as the filter may read it as soon as the pass
        // ends.
        registers.at(TARSA_PSB_DEPTH_BIN_0) = matches;
        if (!hangs) finish();
    }

    // Losing power clears the registers, so a filter that counts on values from before the loss is
    // found out. The notes of the passes stay.
    struct Power final : chip::Line {
        explicit Power(ScriptedEngine& it) : engine(it) {}
        void set(bool on) override {
            if (!on) engine.registers = {};
        }
        ScriptedEngine& engine;
    };

    chip::Line& interrupt_;
    Power power_{*this};
};

struct DepthStream : WithServices {
    static constexpr std::size_t infrared = IR_CAM_CH;
    static constexpr std::uint32_t sparse = CISP_PROJECTOR_SUBMODE_SPARSE,
                                   dense = CISP_PROJECTOR_SUBMODE_DENSE,
                                   flood = CISP_PROJECTOR_SUBMODE_IRFLOOD;
    using Edit = std::function<void(sMetaData&)>;

    // The buffers stay out of their pools for as long as this lives, so it must be gone before
    // streaming() ends.
    struct Sent {
        std::vector<HeldBuffer> buffers;
        std::uint32_t frame;
    };

    /// The infrared picture's size.
    std::uint16_t width = 640, height = 480;
    std::size_t buffers = 24; ///< in each pool
    std::size_t map_rows = 528;
    std::size_t points_size = 64064;

    static HostLayout layout() {
        HostLayout it;
        it.enable(sCIspMetaDataSharedDepth::section, true);
        it.enable(sCIspMetaDataSharedAE::section, true);
        return it;
    }

    /// Buffers of one size in the host's memory, which all have to come back.
    struct Pool {
        Pool(const char* name, std::size_t count, std::size_t size, std::size_t stride = 0)
            : bytes(CBufferPoolStatic::PoolSizeGet(count, 1, &size, &alignment)),
              memory(CSharedMemory::Malloc(bytes, 0)), buffers(count),
              pool(name, nullptr, memory, bytes, count, 1, &size, &alignment, &stride) {}
        ~Pool() { EXPECT_EQ(pool.BufferInPoolGet(), buffers) << pool.NameGet(); }
        static constexpr std::size_t alignment = 64;
        const std::size_t bytes;
        void* const memory;
        const std::size_t buffers;
        CBufferPoolStatic pool;
    };

    /// The infrared camera streams.
    void streaming(const std::function<void()>& body) {
        serve([&] {
            CPowerControlService::instance->SetPMUBaseAddress(
                reinterpret_cast<void*>(chip::IspPowerManager::address));
            // A picture 640 wide gives 1280 bytes, already a multiple of 64; one of 600 would give
            // 1200 and be rounded up to 1216.
            const std::size_t stride = arch::round_up(std::size_t{width} * 2, 64);
            Pool images("Images", buffers, stride * height, stride),
                metas("Metas", buffers, sizeof(sMetaData)),
                blocks("Blocks", buffers, layout().size()),
                maps("Maps", buffers, 1152 * map_rows, 1152),
                points("Points", buffers, points_size, points_size);
            // Indexed by channel number below, so the two rear channels have to be 0 and 1.
            CPipe rear_frames[] = {{"Wide", nullptr, 32}, {"Tele", nullptr, 32}};
            CPipe frames("In", nullptr, 32), sink("Sink", nullptr, 32), faces("Faces", nullptr, 32),
                capture("Capture", nullptr, 32);
            CObject reader("Reader", nullptr);
            for (CPipe* const pipe : {&sink, &faces, &capture})
                pipe->AttachFilter(&reader);
            pools = {&images, &metas, &blocks};
            wide = &rear_frames[0], tele = &rear_frames[1];
            in = &frames, to_sink = &sink, to_faces = &faces, to_capture = &capture;
            {
                // The inner scope destroys the filter before the pipes and pools that it is bound
                // to.
                CPDEProc it("PDE", nullptr, 50, 0);
                filter = &it;
                it.BindInput(infrared, 0, CPDEPROC_INPUT_PROJECTOR, in);
                for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
                    it.BindInput(rear, 0, CPDEPROC_INPUT_STEREO, &rear_frames[rear]);
                it.BindOutput(infrared, 0, CPDEPROC_OUTPUT_FRAME, to_sink);
                it.BindOutput(infrared, 0, CPDEPROC_OUTPUT_DEPTH, to_faces);
                it.BindOutput(infrared, 0, CPDEPROC_OUTPUT_IC, to_capture);
                for (std::uint32_t slot = 0; slot < DepthOutputs::SLOTS; ++slot)
                    it.BindBufferPool(infrared, 0, slot,
                                      slot == DepthOutputs::GMS ? &points.pool : &maps.pool);
                it.Start();
                it.ChannelStart(infrared);
                body();
                // The channel stops first, so that it sends nothing new while the pipes are
                // emptied. What stays in a pipe would be missing from its pool.
                it.ChannelStop(infrared);
                sent(*to_sink), sent(*to_faces);
                for (pellumMsg message; to_capture->Pend(&message, 0) == 0;) {
                }
                it.Stop();
                it.BindInput(infrared, 0, CPDEPROC_INPUT_PROJECTOR, nullptr);
                for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
                    it.BindInput(rear, 0, CPDEPROC_INPUT_STEREO, nullptr);
            }
            for (CPipe* const pipe : {&sink, &faces, &capture})
                pipe->AttachFilter(nullptr);
            // The files go last, since the filter is given their addresses and may read them until
            // it is gone.
            for (void* const file : files_)
                CSharedMemory::Free(file);
        });
    }

    /// A file of the host's, which stays.
    sCIspDataFile file(std::uint32_t type, std::span<const std::byte> bytes) {
        // The copy has to outlive this call, because the filter is given only its address;
        // streaming() frees it at the end.
        void* const memory = CSharedMemory::Malloc(bytes.size(), 0);
        std::ranges::copy(bytes, static_cast<std::byte*>(memory));
        files_.push_back(memory);
        return {type, pellum::board.address_of(memory), static_cast<std::uint32_t>(bytes.size())};
    }
    /// The dots on a wall at a temperature, as they are or a few lines short.
    int reference(std::uint32_t mode, std::uint32_t index, double temperature,
                  std::size_t lacking = 0) {
        const double scale = mode == dense ? 1 : 0.8;
        // At 640 by 480 the dense picture has 640 * 480 / 2 = 153600 bytes; the sparse one, at 0.8
        // of each side, 512 * 384 / 2 = 98304.
        const auto size = static_cast<std::size_t>(scale * width * scale * height / 2);
        // The 20 bytes at the end hold the index, the mode and the temperature, 16 in all, and
        // four zeros. `lacking` shortens only the part before them.
        std::vector<std::byte> bytes(size - lacking + 20);
        std::byte* end = bytes.data() + bytes.size() - 20;
        for (const std::uint32_t word : {index, mode})
            std::memcpy(end, &word, 4), end += 4;
        std::memcpy(end, &temperature, sizeof(temperature));
        return filter->TarsaSetRef(infrared, file(0x100 + mode * 27 + index, bytes));
    }
    int calibrate() { return calibrate(module(width, height)); }
    int calibrate(const sCIspCmdChTarsaCalibration& calibration) {
        return filter->TarsaSetCalib(infrared,
                                     file(255, std::as_bytes(std::span(&calibration, 1))));
    }
    void configure(std::uint16_t columns = 552, std::uint16_t rows = 512,
                   std::uint32_t options = 0) {
        EXPECT_EQ(filter->OutputConfig(infrared, {4, columns, rows, options}), 0);
    }
    void ready() {
        calibrate();
        for (const std::uint32_t mode : {sparse, dense})
            for (const std::uint32_t index : {0, 1, 2})
                reference(mode, index, 20 + 20.0 * index);
        configure();
    }

    /// Frames are numbered from 1.
    void frame(std::uint32_t pattern, float temperature = 25, const Edit& edit = nullptr) {
        post(*in, [&](sMetaData& meta) {
            meta.projector.evaluation = pattern;
            meta.projector.temperature = temperature;
            if (edit) edit(meta);
        });
    }
    /// `finish` is for the host's block and the buffers.
    /// What the camera has seen; otherwise nothing.
    std::function<void(CBuffer&)> expose;
    void post(CPipe& pipe, const Edit& edit,
              const std::function<void(std::vector<CBuffer*>&)>& finish = nullptr) {
        const auto image = HeldBuffer::From(&pools[0]->pool),
                   record = HeldBuffer::From(&pools[1]->pool),
                   block = HeldBuffer::From(&pools[2]->pool);
        // If a pool is empty the test fails here and nothing is posted.
        ASSERT_TRUE(image && record && block);
        if (expose) expose(*image.get());
        // The buffers are used again and again, so both records are cleared of what an earlier
        // frame left.
        sMetaData& meta = *record.as<sMetaData>() = {};
        std::memset(block->DataPointer(), 0, block->Size());
        auto& header = *block.as<sCIspMetaDataShared>();
        // The host's sections are found by the directory, so it has to be written after the
        // clearing and before anyone asks for a section.
        layout().write_directory(header);
        header.frameCount = meta.frameCount = ++number;
        meta.format.pixelFormat = FE_PIXEL_FORMAT_RAW10;
        meta.format.packType = FE_PIXEL_UNPACKED;
        meta.ae.irMarker = KVZ_FLOW_NONE;
        meta.ae.bracketMode = 255;
        edit(meta);
        // Points into the buffer and copies nothing, so report() shows what the filter writes
        // there after the frame is posted.
        last_block = HostBlock(block->DataPointer(), block->Size());
        // The filter knows the buffers by this order. `finish` may change the list, for instance
        // to leave the host's block out.
        std::vector<CBuffer*> all = {image.get(), record.get(), block.get()};
        if (finish) finish(all);
        sFrameExtraInfo info = {};
        info.frameCount = number;
        info.kind = kind;
        const pellumMsg message = pellumMsgOfBuffers(0, all, info);
        EXPECT_EQ(pipe.Post(&message, PELLUM_FOR_EVER), 0);
        // Gives the filter time to work on the frame, so that a test can look at report() at once.
        pellum::port::sleep(2);
    }
    const sCIspMetaDataSharedDepth& report() const {
        return *last_block.section<sCIspMetaDataSharedDepth>();
    }

    static std::vector<Sent> sent(CPipe& pipe) {
        std::vector<Sent> all;
        for (pellumMsg message; pipe.Pend(&message, 0) == 0;) {
            Sent& it = all.emplace_back();
            for (CBuffer* const buffer : message.buffers())
                it.buffers.emplace_back(buffer);
            it.frame = load<sFrameExtraInfo>(message.references.extra).frameCount;
        }
        return all;
    }

    CPDEProc* filter = nullptr;
    CPipe *in = nullptr, *wide = nullptr, *tele = nullptr, *to_sink = nullptr, *to_faces = nullptr,
          *to_capture = nullptr;
    std::array<Pool*, 3> pools = {}; ///< images, records, the host's blocks
    std::uint32_t number = 0;
    eFrameKind kind = FRAME_KIND_PREVIEW; ///< of the frames that are posted
    HostBlock last_block;

  private:
    std::vector<void*> files_;
};

// The machine and the board belong to the base, which is built before the engine and outlives it.
struct DepthRig : DepthStream {
    ScriptedEngine engine{machine, board.power_manager(),
                          wrapper.core().interrupt(chip::InterruptController::external + 14)};
};

} // namespace camera::test
