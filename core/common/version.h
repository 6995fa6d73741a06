#pragma once

// The version is 1.1 and this number. Error records carry it in the name of their module.
#define VANTREL_BUILD 307
