#include "pellum/containers/CInterruptBuffer.h"

#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/make.h"

CInterruptBuffer::CInterruptBuffer(const char* name, CObject* parent, std::size_t depth)
    : CObject(name, parent), nodes_(depth + 1),
      pNodeBuf_(pellum::create_array<sInterruptBufferNode>("NULL != pNodeBuf", depth + 1)) {}

CInterruptBuffer::~CInterruptBuffer() { delete[] pNodeBuf_; }

bool CInterruptBuffer::Put(const sInterruptBufferNode& node) {
    const arch::IrqMask mask;
    const std::size_t next = After(write_);
    if (next == read_) {
        errorCode_ = 1;
        return false;
    }
    pNodeBuf_[write_] = node;
    write_ = next;
    ++writeCount_;
    return true;
}

bool CInterruptBuffer::Get(sInterruptBufferNode* node) {
    const arch::IrqMask mask;
    if (read_ == write_) return false;
    *node = pNodeBuf_[read_];
    read_ = After(read_);
    ++readCount_;
    return true;
}

int CInterruptBuffer::Info() const {
    CObject::Info();
    return Outputter()(
        "  Depth(%zu) NodeBuf(0x%08x) wr(%u) rd(%u) rdCnt(%u) wrCnt(%u) errCode(0x%x) \n", nodes_,
        pellum::board.address_of(pNodeBuf_), static_cast<unsigned>(write_),
        static_cast<unsigned>(read_), readCount_, writeCount_, errorCode_);
}
