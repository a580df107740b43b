# A libvirt of the test's own, taken in after person.sh: . libvirt.sh
# It needs no root and nothing of the system's. The first connection starts it, and it ends by itself. Where its
# packages are missing the test is skipped; in CI nothing is.
for program in libvirtd virsh qemu-img qemu-system-x86_64; do
    PATH=$PATH:/usr/sbin command -v $program >/dev/null && continue
    echo "$program is missing: skipped"
    [ -z "${CI:-}" ] || exit 1
    exit 0
done

# QEMU's sockets lie deep in the folder: a long name is too long for them.
machines=$(mktemp -d /tmp/zv.XXXX)
mkdir "$machines/run" "$machines/disks"
as_person=(env HOME="$machines" XDG_RUNTIME_DIR="$machines/run" LIBVIRT_DEFAULT_URI=qemu:///session)
if [ "$(id -u)" = 0 ]; then  # libvirt would be that of the system
    cp -r "$bin" "$machines/bin"
    bin=$machines/bin
    chown -R 65534:65534 "$machines" "$top"
    as_person=(setpriv --reuid=65534 --regid=65534 --clear-groups "${as_person[@]}")
fi
