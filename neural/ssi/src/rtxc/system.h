#pragma once
// Numbered system objects for work tasks: mutexes, counting semaphores, message queues, and records
// of shared memory. For tasks only. An operation on a number that names nothing fails its soft
// check and does nothing.

#include <cstdint>

extern "C" {

using mutexId_t = long;
using semaId_t = int;
using msgQId_t = int;
inline constexpr mutexId_t mutexId_Invalid = -1;
inline constexpr semaId_t semaId_Invalid = -1;
inline constexpr msgQId_t msgQId_Invalid = -1;
inline constexpr int MAXSEMANBR = 64;
inline constexpr int MAXMSGQNBR = 64;

/// Bring all tables and the registry of work threads up and down.
void eispPellumInit();
void eispPellumDeInit();

void mutexInit();
void mutexDeInit();
mutexId_t mutexCreate(); ///< its holder may take it again
void mutexTake(mutexId_t mutex);
void mutexGive(mutexId_t mutex);
void mutexDelete(mutexId_t mutex);

void semaInit();
void semaDeInit();
semaId_t semaCreate(std::uint64_t count);
void semaGive(semaId_t semaId);
int semaTake(semaId_t semaId, bool wait); ///< -1: the count is 0
void semaDelete(semaId_t semaId);

void msgQInit();
void msgQDeInit();
msgQId_t msgQCreate(std::uint32_t width, std::uint32_t depth);
int msgQSend(msgQId_t msgQ, const void* message, std::uint32_t msgSize); ///< waits for room
/// Doesn't wait: -1 when there is none. The size goes in as the buffer's and comes back as the
/// width.
int msgQRecv(msgQId_t msgQ, void* message, std::uint32_t* pMsgSize);
void msgQDelete(msgQId_t msgQ);

void memObjectInit();
void memObjectDeInit(); ///< frees the blocks that are still on record
}

/// Holds such a mutex while it lives.
class MutexHold {
  public:
    explicit MutexHold(mutexId_t mutex) : mutex_(mutex) { mutexTake(mutex); }
    ~MutexHold() { mutexGive(mutex_); }
    MutexHold(const MutexHold&) = delete;
    MutexHold& operator=(const MutexHold&) = delete;

  private:
    const mutexId_t mutex_;
};
