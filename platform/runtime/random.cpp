// Numbers that look random enough for identifiers; nothing secret may depend on them.
#include <cstdint>
#include <cstdlib>

static uint64_t state = 1;

extern "C" {

void srand(unsigned seed) {
  state = seed;
}

int rand() {
  state = state * 6364136223846793005 + 1442695040888963407;
  return int(state >> 33 & RAND_MAX);  // the high bits change the most
}

}  // extern "C"
