/*
 * Runs a single key operation on files from the host and compares what it writes with recorded
 * results. Each file is held twice, as a working copy that the operation uses and as a reference
 * that stays untouched. The steps of Run depend on their order: the action's buffers are checked
 * against the configuration read before, and the comparison needs the number of keys that the
 * operation has found. A refusal ends the test and is logged, while a mismatch is only printed.
 */
#include "camera/IspEngine/agent/key_self_check.h"

#include "arch/tag.h"
#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "camera/IspEngine/agent/OperationRunner.h"
#include "camera/common/BufferDiff.h"
#include "camera/common/CDebugUtility.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CRoot.h"
#include "rtxc/arm.h"

#define TEST_SAYS(...) CLogger::Debug("MSG: ", nullptr, 0, __VA_ARGS__)

namespace {

using KeyOp = CIspOperationResKeyFiske;
using SharedBlock =
    std::unique_ptr<std::byte[], decltype([](std::byte* it) { CSharedMemory::Free(it); })>;

// The result is null when there is no memory, so callers test it. The deleter hands the block back
// to CSharedMemory, where it came from.
SharedBlock shared_block(std::size_t size) {
    return SharedBlock(static_cast<std::byte*>(CSharedMemory::Malloc(size, arch::tag("MISC"))));
}

struct TestFile {
    /// One that the host hasn't stays empty.
    isp::Refusal Load(CDebugUtility& files) {
        const std::size_t length = std::strlen(name);
        if (!files.getFileSize(name, length, size)) {
            // A size of 0 marks the file as absent: Run doesn't save it, and Bind refuses an
            // action that names it.
            size = 0;
            TEST_SAYS("Load %s failed", name);
            return nullptr;
        }
        ISP_REQUIRE_TEXT("fileDescs[i].size", size != 0);
        pData = shared_block(size);
        ISP_REQUIRE_TEXT("fileDescs[i].pData != nullptr", pData != nullptr);
        pRef = shared_block(size);
        ISP_REQUIRE_TEXT("fileDescs[i].pRef != nullptr", pRef != nullptr);
        TEST_SAYS("Load %s prepare", name);
        ISP_REQUIRE_TEXT("rc == 1", files.loadDataFile(name, length, pRef.get(), size));
        // An expected output starts as zeros. With the file's bytes in place, an operation that
        // wrote nothing would still pass.
        isExpectation ? std::memset(pData.get(), 0, size)
                      : std::memcpy(pData.get(), pRef.get(), size);
        // The engine works on memory, not on the processor's cache. This brings the copy out to
        // it, and leaves no dirty line that could later overwrite the engine's output.
        WriteBackInvalidateDataCacheRange(pData.get(), size);
        TEST_SAYS("Load %s done %zu bytes", name, size);
        return nullptr;
    }
    std::span<std::byte> Working() const { return {pData.get(), size}; }

    const char* name;
    bool isExpectation = false;
    unsigned long size = 0;
    SharedBlock pData = {}; ///< what the operation works on
    SharedBlock pRef = {};  ///< the file
};

class KeyFileTest {
  public:
    explicit KeyFileTest(int level) : level_(level) {}

    isp::Refusal Run() {
        CDebugUtility* const pDbg = CDebugUtility::instance;
        ISP_REQUIRE(NULL != pDbg);
        for (TestFile& file : fileDescs)
            ISP_TRY(file.Load(*pDbg));
        ISP_TRY(ReadOperation());
        ISP_TRY(ReadAction());
        ISP_TRY(Operate());
        for (const TestFile& file : fileDescs) {
            if (file.size == 0) continue;
            // Drops cached lines so that the processor reads what the engine has written. The
            // comparison below relies on this too, and so has to come after this loop.
            InvalidateDataCacheRange(file.pData.get(), file.size);
            CDebugUtility::saveDebugFile(file.pData.get(), file.size, "ref/%s", file.name);
            TEST_SAYS("Saved reference ref/%s", file.name);
        }
        // A failed comparison doesn't change the answer: null means that the test ran to its end,
        // not that it passed.
        for (std::size_t i = 0; i < numBufs_; ++i)
            CLogger::Debug("MSG: ", "execGPCommand", __LINE__, "%s Bufs[%d] verification",
                           IsAsExpected(i) ? "\033[32mPass\033[39m" : "\033[31mFail\033[39m",
                           static_cast<int>(i));
        return nullptr;
    }

  private:
    // Places in fileDescs. Buffer ids count from FIRST_PICTURE, so bufferId 2 means fileDescs[4].
    enum { OPERATIONS, ACTIONS, FIRST_PICTURE };

    isp::Refusal ReadOperation() {
        isp::Items<isp::ListedOperation> operations;
        ISP_TRY(isp::read_list(fileDescs[OPERATIONS].Working(), operations));
        ISP_REQUIRE_TEXT("i < pOpListHdr->tot", !operations.All().empty());
        // Only the list's first operation is tested; more entries are ignored. ReadAction does the
        // same with the actions.
        const isp::ListedOperation* const pOpItem = &operations.All().front();
        TEST_SAYS("opId %d szCfg %d pId %d", pOpItem->opId, pOpItem->sizeOfConfig,
                  GPISP_GC_PRIMITIVE_VELMO_RES_KEY);
        ISP_REQUIRE(pOpItem->sizeOfConfig == sizeof(CIspOperationResKeyFiske::Config));
        // Copied because the list goes away with this function, while Bind and Operate still need
        // the configuration.
        cfg = pOpItem->config;
        KeyOp::InfoKeyConfig(cfg, 50);
        return KeyOp::Check(cfg);
    }

    isp::Refusal ReadAction() {
        isp::Items<isp::ListedAction> actions;
        ISP_TRY(isp::read_list(fileDescs[ACTIONS].Working(), actions));
        ISP_REQUIRE_TEXT("pActHdr", !actions.All().empty());
        const isp::ListedAction* const pActItem = &actions.All().front();
        ISP_REQUIRE(pActItem->nbrOfBuffer == GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT);
        // Without pixels the search never ends.
        ISP_REQUIRE(pActItem->bufferList[RES_KEY_INPUT].is_used());
        // Slots that aren't in use are left out, so a place in opbufs can differ from the slot:
        // with slots 0 and 2 in use, slot 2 lands in opbufs[1]. Bind therefore stores the slot as
        // the buffer's id.
        for (std::uint16_t slot = 0; slot < pActItem->nbrOfBuffer; ++slot)
            if (pActItem->bufferList[slot].is_used())
                ISP_TRY(Bind(slot, pActItem->bufferList[slot]));
        return nullptr;
    }

    isp::Refusal Bind(std::uint16_t slot, const sCIspActionBuffer& it) {
        const std::uint64_t bytes = std::uint64_t{it.height} * it.stride;
        TEST_SAYS("ActionBuf %d offset %d w %d h %d s %d fmt %d ", slot, it.offset, it.width,
                  it.height, it.stride, it.format);
        // Only the list of points has this rule, 4 bytes for each key that the configuration
        // allows: a keyOutMax of 1000 needs 4000 bytes. It is why ReadOperation must have filled
        // cfg before.
        ISP_REQUIRE_TEXT("pActItem->bufferList[i].height * pActItem->bufferList[i].stride >= 4 * "
                         "cfg.key.keyOutMax",
                         slot != RES_KEY_POINTS || bytes >= 4 * std::uint64_t{cfg.key.keyOutMax});
        // There are three picture files, and this keeps the index below inside fileDescs.
        ISP_REQUIRE_TEXT("pActItem->bufferList[i].bufferId <= 2", it.bufferId <= 2);
        const TestFile& file = fileDescs[FIRST_PICTURE + it.bufferId];
        ISP_REQUIRE_TEXT("fileDescs[fileId].pData != nullptr", file.size != 0);
        // An entry at offset 4096 with 16 rows of 512 bytes needs a file of at least 12288.
        if (it.offset + bytes > file.size) {
            PELLUM_ERROR(level_, "Buffer %d sz %zu", it.bufferId, file.size);
            return "Insufficient buf. size: Action Buffer out of bound";
        }
        const auto place = OperationRunner::Place::In(file.Working(), it);
        ISP_TRY(KeyOp::Check(slot, place.picture, place.room));
        // The same offset in the untouched copy. It is stored before numBufs_ goes up, so
        // expected_ and opbufs share their index.
        expected_[numBufs_] = {file.pRef.get() + it.offset, place.room};
        opbufs[numBufs_++] = {
            place.picture.baseAddr, 1, it.width, it.height, it.stride, it.format, {slot}};
        return nullptr;
    }

    isp::Refusal Operate() {
        TEST_SAYS("Prepare KEY resource sharedMem size %d", int{KeyOp::sharedMemorySize()});
        // Declared before the operation, which is thus destroyed first and never outlives its
        // memory.
        const SharedBlock pSharedMem = shared_block(KeyOp::sharedMemorySize());
        ISP_REQUIRE(pSharedMem);
        CIspOperationRuntimeResourceFiske resource;
        resource.Acquire(KeyOp::ISRKeyProcDone);
        TEST_SAYS("Create KEY operation");
        KeyOp operation("KeyOp", CRoot::Instance(), &cfg, pSharedMem.get(),
                        KeyOp::sharedMemorySize());
        TEST_SAYS("Start Key operation");
        operation.Operate(resource, opbufs, numBufs_);
        // Taken now because the operation ends with this function, and IsAsExpected needs the
        // count to know how much of the list is valid.
        keyCount_ = operation.KeyCountGet();
        TEST_SAYS("Finish Key operation");
        TEST_SAYS("[keyTest] keyCount %d\n", keyCount_);
        return nullptr;
    }

    bool IsAsExpected(std::size_t index) const {
        const sCIspBuffer& it = opbufs[index];
        const isp::HostBytes expected = expected_[index];
        // The bytes of a row without its padding: 640 samples of RAW16 make 1280. Points and
        // result are compared as one run, so their height stays 1.
        std::size_t width = it.width * (it.format == CISP_INPUT_FORMAT_RAW16 ? 2 : 1), height = 1;
        // Only the keys that were found are compared; what lies behind them in the buffer doesn't
        // count. The limit keeps the comparison inside the reference if the count is larger than
        // the file has room for.
        if (it.info.bufferId == RES_KEY_POINTS)
            width = std::min(keyCount_ * sizeof(sKeyPointWord), expected.size());
        else if (it.info.bufferId == RES_KEY_RESULT)
            width = sizeof(sCIspResKeyResult);
        else
            height = it.height;
        sBufferDiffStat stat;
        BufferDiff(it.data, expected.data(), width, height, it.stride, stat, level_);
        return stat.numDiff == 0;
    }

    const int level_;
    // The order has to match the enum above. The flag marks the two files that the operation is
    // expected to produce.
    TestFile fileDescs[5] = {{"operationbuf.bin"},
                             {"actionbuf.bin"},
                             {"iobuf0.bin"},
                             {"iobuf1.bin", true},
                             {"iobuf2.bin", true}};
    KeyOp::Config cfg = {};
    sCIspBuffer opbufs[KeyOp::slots];
    isp::HostBytes expected_[KeyOp::slots]; ///< from each of them to its file's end
    std::size_t numBufs_ = 0;
    std::uint32_t keyCount_ = 0;
};

} // namespace

void execGPCommand(const CObject& caller) {
    // The whole test is a temporary, so its working and reference blocks are given back when this
    // statement ends.
    isp::log_refusal(caller, KeyFileTest(caller.DbgLevelGet()).Run());
}
