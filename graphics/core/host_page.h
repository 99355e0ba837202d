#pragma once
// A page of the host's memory that the firmware looks at for a moment.

#include "graphics/wire/initialisation.h"
#include "kernel/memory/mc.h"

#include <cstdint>

namespace graphics {

class HostPage {
  public:
    explicit HostPage(std::uint64_t physical, std::uint32_t flags = kor_mc::exclusive);
    ~HostPage();
    HostPage(const HostPage&) = delete;
    HostPage& operator=(const HostPage&) = delete;

    kor_status status() const { return status_; } ///< why there is none
    template <typename T>
    const T* at(std::size_t offset) const {
        return reinterpret_cast<const T*>(data_ + offset);
    }

  private:
    std::uintptr_t data_ = 0;
    kor_mc_cookie cookie_ = KOR_MC_INVALID_COOKIE;
    kor_status status_;
};

} // namespace graphics
