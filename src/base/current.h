// How the process-wide state of a room is reached: Present<T> and current<T>().
#pragma once

#include "platform/current.h"
