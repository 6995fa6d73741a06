#include "platform/system.h"

int main() {
  Platform::Print(u"Starting IA32 UEFI loader (v.%d.%d.%d)...\n", 1, 1, 307);
  return 1;
}
