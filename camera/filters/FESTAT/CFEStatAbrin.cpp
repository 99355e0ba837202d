// The object, its task and its signals.

#include "camera/filters/FESTAT/CFEStatAbrin.h"

#include "camera/common/SysUtil.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTimerPool.h"

CFEStatAbrin::CFEStatAbrin(const char* name, CObject* parent, int priority, std::size_t cmdDepth,
                           std::size_t channel, int statId)
    : CFEStat(name, parent, priority), channel_(channel), mStatId(statId),
      msgPool(static_cast<int>(cmdDepth), sizeof(sEntry), alignof(sEntry)),
      cmdQueue(&msgPool, this, cmdDepth), cmdDelayedQueue(&msgPool, this, cmdDepth),
      cmdDualBankDelayedQueue(&msgPool, this, cmdDepth) {
    PELLUM_CHECK(ASSERT, mStatId >= 0);
}

void CFEStatAbrin::Initialization(CFEStatsDrv& driver) {
    static constexpr const char* checks[signalCount] = {
        "semaTiledDone != (SEMA)0", "semaMiscDMADone != (SEMA)0",  "semaAEDone != (SEMA)0",
        "semaAWBDone != (SEMA)0",   "semaAFDone != (SEMA)0",       "semaLTMDone != (SEMA)0",
        "semaHRDone != (SEMA)0",    "semaAllStatsDone != (SEMA)0", "semaHWTimeout != (SEMA)0"};
    constexpr std::size_t stack = 6144;
    hDrv = &driver;
    pipe_.emplace(*this, channel_, driver);
    for (std::size_t i = 0; i < signals_.size(); ++i) {
        const bool signalAvail = CSignalPool::Instance()->Acquire();
        PELLUM_CHECK(ASSERT, signalAvail == true);
        signals_[i] = CSemaphorePool::Instance()->ObjectAcquire();
        PELLUM_CHECK_TEXT(ASSERT, checks[i], signals_[i] != 0);
    }
    hFSM.Create(statsFSMDefinition, this, "FSM", "hFSM != 0");
    pHWTimeoutTimer = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, pHWTimeoutTimer != 0);
    Spawn(stack, signals_.size(), signals_.data(), true);
    Setup();
}

void CFEStatAbrin::Finalization() { TearDown(); }

CFEStatAbrin::~CFEStatAbrin() { CTimerPool::Instance()->Return(pHWTimeoutTimer); }

void CFEStatAbrin::Started() {
    hFSM.Post(Event::START);
    CFEStat::Started();
}

void CFEStatAbrin::Stopped() {
    pipe_->ResetDecimationSetting();
    wasMaster_.reset();
    masterChanged_ = false;
    hFSM.Post(Event::STOP);
    CFEStat::Stopped();
}

// --- signals -------------------------------------------------------------------------------------

/// A semaphore doesn't count, and a frame's two passes may end before the task has run.
void CFEStatAbrin::PassEnded() {
    ++passesEnded_;
    Raise(semaFirstKind + int{ALL});
}

int CFEStatAbrin::SignalProcessor(SEMA semaphore) {
    static constexpr const char* kinds[] = {"AE", "AWB", "AF", "LTM", "HR"};
    const auto signal = std::ranges::find(signals_, semaphore) - signals_.begin();
    PELLUM_CHECK_TEXT(ASSERT, "0", signal < signalCount);
    const unsigned long long now = IspTimeCodeGet();
    if (signal == semaHWTimeout) {
        HardwareTimedOut();
    } else if (signal < semaFirstKind) {
        PELLUM_MESSAGE(debugLevel_, "%s: %s stat DONE @ %#llx", NameGet(),
                       signal == semaTiledDone ? "Tile" : "Misc", now);
    } else if (const auto kind = static_cast<int>(signal - semaFirstKind); kind != ALL) {
        PELLUM_MESSAGE(debugLevel_, "%s: %s stats collected @ %#llx, src(%#08llx).", NameGet(),
                       kinds[kind], now, InterruptsExpected(kind));
        hFSM.Post(Event{static_cast<int>(Event::STAT_COLLECTED_AE) + kind});
    } else {
        PELLUM_MESSAGE(debugLevel_, "%s: All stats collected @ %#llx.", NameGet(), now);
        for (int passes = passesEnded_.exchange(0); passes > 0; --passes)
            hFSM.Post(Event::STAT_COLLECTED);
    }
    return 0;
}

// --- for debugging -------------------------------------------------------------------------------

int CFEStatAbrin::Info() const {
    const PellumPrinter print = Outputter();
    const int result = CFEStat::Info();
    print("  channel = %d\n", static_cast<int>(channel_));
    hFSM.Log(print);
    const FrameDesc& frame = frameDescCurr;
    const bool busy = static_cast<bool>(frame.ref[CIC_BUFFER_METADATA]);
    if (busy) print("  Frame %d, Mode = %d\n", frame.Meta().frameCount, frame.Meta().format.path);
    print("  inputMode %d\n", streamingMode_);
    print("  completedControl 0x%x, control 0x%x \n", collected, expected);
    InterruptsInfo(print);

    const _FE_3A_Stats_Fiske& header = pipe_->Header();
    const auto windows = [&](const char* kind, const auto& sizes, const auto& enables) {
        for (std::size_t i = 0; i < std::size(sizes); ++i)
            print("  %s window [%zu]: w(%d), h(%d), enable (%s) \n", kind, i, sizes[i].width,
                  sizes[i].height, enables[i] ? "YES" : "NO");
    };
    windows("AE", header.aeWindowSize, header.aeWindowEnable);
    windows("AWB", header.awbWindowSize, header.awbWindowEnable);
    windows("AF", header.afWindowSize, header.afWindowEnable);
    print("  Tile window: w(%d), h(%d), [%d x %d] \n", header.tileRegionWidth,
          header.tileRegionHeight, header.numTilesX, header.numTilesY);

    const auto describe = [&](const HeldBuffer& it) {
        print("%p, BP = %s [%p]\n", static_cast<void*>(it.get()), it->Owner()->NameGet(),
              static_cast<void*>(it->Owner()));
    };
    print("  In use Buffers:\n    stats: ");
    frame.statsBuffer ? describe(frame.statsBuffer) : void(print("NONE\n"));
    busy ? print("    Input buffers: %zu\n", frame.ref.size()) : print("    Input buffers: NONE\n");
    for (std::size_t i = 0; i < frame.ref.size(); ++i)
        if (frame.ref[i]) {
            print("      [%zu]: ", i);
            describe(frame.ref[i]);
        }
    return result;
}

void CFEStatAbrin::DMAInfo() const {
    const _FE_3A_Stats_Fiske& header = pipe_->Header();
    Outputter()(" %s: misc %d tile %d, thumbnail %d, localhist %d, fpns %d\n", NameGet(),
                header.misc.offset, header.tiles.offset, header.thumbnail.offset,
                header.localHist.offset, header.fpns.offset);
}
