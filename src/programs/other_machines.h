// Backups of other machines in the place where one's own are looked for.
#pragma once

namespace zar {

class Client;
class Console;
struct CommandLine;

// For who found nothing, or asked what there is: other machines' backups lie there, too. It opens sessions of
// its own, so those of the command have ended.
void tellOfOtherMachines(Client& client, Console& console, const CommandLine& line);

}  // namespace zar
