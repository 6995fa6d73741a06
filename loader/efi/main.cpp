#include "loader/efi/run.h"

int main() {
  EfiLoader::Run();
  return 1;
}
