# Settings of the kernel with which building and testing go well, where they may be changed.
# Sourced by ./test and .ci/run.

# As on machines with systemd. Else the numbers of processes come again within a minute, and who ends a program
# of his that has ended already ends somebody else's.
{ echo 4194304 >/proc/sys/kernel/pid_max; } 2>/dev/null || true

# As Debian has it. In a virtual machine small pages are dear: a compiler takes twice the time with them.
{ echo always >/sys/kernel/mm/transparent_hugepage/enabled; } 2>/dev/null || true
