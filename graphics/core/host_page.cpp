#include "graphics/core/host_page.h"

namespace graphics {

HostPage::HostPage(std::uint64_t physical, std::uint32_t flags) {
    status_ = KOR_mc_register_remote(physical, wire::host_page, &data_, &cookie_, flags);
    if (status_ == KOR_ST_OK) status_ = KOR_mc_assume(cookie_);
}

HostPage::~HostPage() {
    if (cookie_ == KOR_MC_INVALID_COOKIE) return;
    KOR_mc_release(cookie_);
    _kor_mc_unregister(cookie_);
}

} // namespace graphics
