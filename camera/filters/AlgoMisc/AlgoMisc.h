#pragma once
// Calculators that turn tuning values into register values. The system configurator builds and
// deletes the one object.

class AlgoMisc {
  public:
    static void CreateInstance();
    virtual ~AlgoMisc() { mpInstance = nullptr; }

    static inline AlgoMisc* mpInstance = nullptr;
};
