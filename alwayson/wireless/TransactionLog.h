#pragma once
// The steps of the charger's bus transactions as lines of text.

#include "alwayson/OSPRY/bus/bus_operation.h"

class TransactionLog {
  public:
    using Sink = void (*)(void* context, const char* line);

    /// After the transaction, with what its reads have brought.
    OSPRYResult write(BusOperations steps, OSPRYBytes received);

    Sink sink = nullptr;
    void* context = nullptr;

  private:
    void writeBytes(const char* first, const char* further, OSPRYBytes bytes);
    void writeError(const char* operation);

    std::uint16_t count_ = 0;
};
