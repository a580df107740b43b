#!/bin/sh
# Notes which processors this computer has, for sign-ons to tell: hbjscan -o FILE [-c CONFIGURATION]
# Where nothing is known the file says so, too: without one every command would look again.
set -eu
[ "${1-}" = -o ] && [ -n "${2-}" ] || { echo "hbjscan -o FILE" >&2; exit 2; }
new=$(mktemp "$2.XXXXXX")
{
    LC_ALL=C lscpu || true
    for card in /sys/class/net/*/device; do
        [ ! -e "$card" ] || read -r address <"${card%device}address" && echo "Card: ${address-}"
    done
} 2>/dev/null | awk -F ': *' '
    { gsub(/[<>&]/, ""); sub(/^ */, ""); if (!($1 in facts)) facts[$1] = $2 }
    $1 == "Card" && $2 { cards = cards "<PermanentAddress>" substr($0, 7) "</PermanentAddress>\n" }
    END {
        vendor = facts["Vendor ID"]
        sub(/^Authentic|^Genuine/, "", vendor)
        # "Intel(R) Xeon(R) CPU E5-2690 v4 @ 2.60GHz": the Xeon E5-2690 v4 of Intel.
        model = facts["Model name"]
        gsub(/\([RTM]+\)| CPU| [0-9]+-Core Processor| *@.*/, "", model)
        if (index(model, vendor " ") == 1) model = substr(model, length(vendor) + 2)
        family = model
        sub(/ .*/, "", family)
        model = substr(model, length(family) + 2)
        print "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<Hardware>"
        sockets = "Architecture" in facts ? (facts["Socket(s)"] > 1 ? facts["Socket(s)"] : 1) : 0
        for (i = 0; i < sockets; ++i)
            print "<PhysicalProcessor version=\"1\">\n<Manufacturer>" vendor "</Manufacturer>\n<Family>" \
                family "</Family>\n<Type>" model "</Type>\n<CorePerPackageCount>" \
                facts["Core(s) per socket"] "</CorePerPackageCount>\n</PhysicalProcessor>"
        print "<HypervisorType>" facts["Hypervisor vendor"] "</HypervisorType>"
        print cards "</Hardware>"
    }' >"$new" && mv -fT "$new" "$2" || { rm -f "$new"; exit 1; }
