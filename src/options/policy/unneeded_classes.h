// Classes say how long what is stored is kept. Who stores nothing needs none, and another server or store may
// lack those that the options name.
#pragma once

namespace zar {

struct clientOptions;

// Those of INCLUDE lines and DIRMC mean the default one from here on.
void optForgetClasses(clientOptions& options);

}  // namespace zar
