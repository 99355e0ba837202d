#pragma once

#include "camera/drivers/Timer/CISPTimer.h"

class CISPTimerFiske : public CISPTimer {
  public:
    using CISPTimer::CISPTimer;
};
