// Reads cost matrices, each after its size, and writes the rows that their columns got.

#include "camera/filters/AICam/nodes/munkres.h"

#include <cstdio>

int main() {
    std::uint32_t size, rows[10];
    float costs[100];
    while (std::fread(&size, sizeof(size), 1, stdin) == 1) {
        if (size > 10 || std::fread(costs, sizeof(float) * size, size, stdin) != size) return 1;
        bmMunkres(costs, size, rows);
        std::fwrite(rows, sizeof(rows[0]), size, stdout);
    }
}
