/*
 * Turns messages into calls on one CRateControl, which the task refers to but doesn't own, so that
 * object must outlive it. The constructor spawns the task; CmdProcessor then picks a step by
 * opcode, runs it on a copy of the arguments and writes the copy back, which is how status and qp
 * reach the sender.
 */
#include "encoder/codec/CRateControlTask.h"

#include "encoder/print.h"

#include <cstring>

CRateControlTask::CRateControlTask(const char* name, CObject* parent, int priority,
                                   CRateControl& itsRateControl)
    : CMIRELFilterBase(name, parent, priority, 0, 1), rateControl(itsRateControl) {
    Spawn(4096, 0, nullptr, true);
}

int CRateControlTask::CmdProcessor(std::size_t opcode, std::size_t, std::size_t, void* arguments) {
    // A message's arguments aren't aligned.
    const auto with = [arguments](auto record, auto step) {
        std::memcpy(&record, arguments, sizeof(record));
        step(record);
        // Done for the commands without an answer too, so the arguments must be writable and hold
        // the whole record.
        std::memcpy(arguments, &record, sizeof(record));
    };
    switch (opcode) {
    case init:
        with(Init{}, [&](Init& it) { it.status = rateControl.Init(*it.params); });
        break;
    case chooseQp:
        with(ChooseQp{}, [&](ChooseQp& it) { it.qp = rateControl.RateControl(it.request); });
        break;
    case accumulate:
        with(Accumulate{}, [&](const Accumulate& it) {
            rateControl.Accumulate(it.sliceType, it.encodeOrder, it.displayOrder, it.statistics);
        });
        break;
    case updateBits:
        with(UpdateBits{}, [&](const UpdateBits& it) {
            rateControl.UpdateBits(it.encodeOrder, it.statistics, it.engine, it.pass);
        });
        break;
    default:
        encoderDebug("invalid rate control command\n");
    }
    return 0;
}
