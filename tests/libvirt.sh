# A libvirt of the test's own, with what person.sh has: . libvirt.sh BIN
# It needs no root and nothing of the system's: the first connection starts it. Root's would be that of the
# system, so root runs the whole test as somebody else. Without the packages for machines the test is skipped,
# but not where CI is set.
PATH=$PATH:/usr/sbin:/sbin
for program in libvirtd virsh qemu-img qemu-system-x86_64; do
    command -v $program >/dev/null && continue
    echo "Skipped: $program is missing"
    [ -z "${CI:-}" ] || exit 1
    exit 0
done

if [ "$(id -u)" = 0 ]; then
    nobody=(setpriv --reuid=65534 --regid=65534 --clear-groups ${may:+--inh-caps="$may" --ambient-caps="$may"})
    tests=$(realpath "$(dirname "$0")") programs=$(realpath "$1") copy=
    if ! "${nobody[@]}" test -r "$programs/qveenu.txt" -a -r "$tests/person.sh"; then
        copy=$(mktemp -d /tmp/zar-copy.XXXXXX)
        mkdir "$copy/bin"
        find "$programs" -maxdepth 1 -type f ! -name '*_test' -exec cp {} "$copy/bin" \;
        cp -r "$programs"/vm{krvvss,scan} "$copy/bin" 2>/dev/null
        cp -r "$tests" "$copy/tests"
        chmod -R a+rX "$copy"
        tests=$copy/tests programs=$copy/bin
    fi
    "${nobody[@]}" "$tests/$(basename "$0")" "$programs" "${@:2}"
    status=$?
    [ -z "$copy" ] || rm -rf "$copy"
    exit $status
fi

. "$(dirname "$0")/person.sh"
machines=$(mktemp -d /tmp/zv.XXXX)  # QEMU's sockets lie deep in it: a longer name would be too long for them
mkdir "$machines/run" "$machines/disks"
export HOME=$machines XDG_RUNTIME_DIR=$machines/run LIBVIRT_DEFAULT_URI=qemu:///session
unset XDG_CONFIG_HOME XDG_CACHE_HOME
# Else libvirt leaves a program that has stood still for half a minute, as some do that tests stop.
mkdir -p "$HOME/.config/libvirt"
echo "keepalive_interval = -1" >"$HOME/.config/libvirt/libvirtd.conf"

end_machines() {  # of all owners that the test has made
    local machine pid
    for pid in "$machines"/run/libvirt/libvirtd.pid "$machines"/*/run/libvirt/libvirtd.pid; do
        [ -e "$pid" ] || continue
        export XDG_RUNTIME_DIR=${pid%/libvirt/*}
        export HOME=${XDG_RUNTIME_DIR%/run}
        for machine in $(virsh list --name 2>/dev/null); do virsh destroy "$machine" >/dev/null 2>&1; done
        kill "$(cat "$pid" 2>/dev/null)" 2>/dev/null
    done
    rm -rf "$machines"
}
trap 'end_machines; kill $(jobs -pr) 2>/dev/null; rm -rf "$top"' EXIT

# On a busy computer libvirt takes longer to begin than a program waits for it.
await_libvirt() {
    local limit=$((SECONDS + 3000))
    until virsh list >said 2>&1 || [ $SECONDS -gt $limit ]; do sleep 0.1; done
}
