// What the engine finds in this library by name: all functions of the table, declared as it says.
#pragma once

#include "vm/model/host_functions.h"

namespace zar {

#define FUNCTION(name, ...) extern "C" __attribute__((visibility("default"))) hostCall::name##_t name;
#define FACTORY(type) FUNCTION(new##type)
#include "vm/model/host_functions_table.h"
#undef FUNCTION
#undef FACTORY

}  // namespace zar
