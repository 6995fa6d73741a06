#pragma once

#include <string>

namespace EfiLoader {

// Lets a person change the kernel's command line when the first key that is waiting is "e". Answers
// true when the new line was confirmed; else the old one stays.
bool EditKernelCommandLine(std::string& command_line);

}  // namespace EfiLoader
