#include "kernel/image.h"

namespace {
constexpr kor_image image{.client_version = "4 KB pages, both halves"};
}
KOR_IMAGE(image)
