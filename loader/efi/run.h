#pragma once

namespace EfiLoader {

// Runs the loader once: the configuration beside its image, its jobs, then its action. Comes back
// only when nothing was started or what was started has ended; a failure has been saved and shown
// by then.
void Run();

}  // namespace EfiLoader
