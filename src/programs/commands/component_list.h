// What the writers of a machine keep in order: of this one, or of another one by its agent.
#pragma once

#include <functional>
#include <string_view>

#include "c2c/agent_work.h"
#include "programs/console.h"

namespace zar {

// Of one writer, or of all. What can't be asked is told; rc::notFound when there is nothing of that name.
Rc listComponents(Console& console, std::u16string_view writer,
                  const std::function<Rc(const FoundComponent&)>& take);

void showComponent(Console& console, const FoundComponent& component);

}  // namespace zar
