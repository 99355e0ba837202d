/*
 * Hands control to the neural side's station, and never gets it back.
 */
#include "camera/neighbour/neural_side.h"

int main() { neighbour::neural_main(); }
