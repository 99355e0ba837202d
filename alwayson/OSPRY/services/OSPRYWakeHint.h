#pragma once
// Carries other services' hints to the host, and the hub's analytics.

#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"

class OSPRYWakeHint final : public OSPRYService {
  public:
    OSPRYWakeHint() { analytics_.attach(this); }

    OSPRYResult getPropertyByName(const char* name, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;

  private:
    OSPRYCobdExtension::Table table_{};
    OSPRYCobdExtension analytics_{table_};
};

void OSPRY_wakehint_send();
