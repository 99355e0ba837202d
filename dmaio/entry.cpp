/*
 * Starts the application and returns 0 if it ever comes back.
 */
#include "dmaio/main.h"

int main() {
    dmaio::dma_app_main();
    return 0;
}
