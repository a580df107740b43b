# Installs the Debian packages that building and testing need, if any is missing.
# Sourced by the scripts at the top of the project.
packages="g++ cmake ninja-build mold pkg-config libgtest-dev libgmock-dev libbenchmark-dev
          libssl-dev libsqlite3-dev libxml2-dev libzstd-dev acl attr bindfs btrfs-progs xfsprogs sqlite3
          libvirt-dev libnbd-dev libfuse3-dev fuse3 libarchive-dev libssh2-1-dev"
# Machines for tests: nothing else needs them.
[ "${0##*/}" != test ] || packages="$packages libvirt-daemon libvirt-clients qemu-system-x86 qemu-utils libvhdi-utils ovmf swtpm swtpm-tools
                                           fdisk lvm2 fuse2fs ntfs-3g exfatprogs exfat-fuse"
# They open ports of this machine, which is not for everybody.
[ -z "${CI:-}" ] || packages="$packages openssh-server samba samba-vfs-modules smbclient iproute2"
# Programs for Windows machines, and what tries them.
[ -z "${CI:-}" ] || packages="$packages gcc-mingw-w64-x86-64-win32 wine64"
missing=""
for package in $packages; do
    [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing="$missing $package"
done
if [ -n "$missing" ]; then
    echo "Installing:$missing"
    root=""
    [ "$(id -u)" = 0 ] || root=sudo
    [ -z "$root" ] || command -v sudo >/dev/null || {
        echo "Only root can do that, and sudo is missing here: become root by 'su -', and begin again."
        exit 1
    }
    $root apt-get update -qq
    DEBIAN_FRONTEND=noninteractive $root apt-get install -y -qq --no-install-recommends $missing >/dev/null
fi
unset packages missing package root

# keep_libraries PROGRAM...: apt removes unasked what only came for another package. What these load stays, also
# when the packages go that were needed to build them.
keep_libraries() {
    local kept root=""
    command -v apt-mark >/dev/null || return 0
    kept=$(readelf -d "$@" 2>/dev/null | sed -n 's/.*(NEEDED).*\[\(.*\)\]/*\/\1/p' | sort -u | xargs -r dpkg-query -S 2>/dev/null |
        sed 's/:.*//' | sort -u | grep -Fx "$(apt-mark showauto)") || return 0
    [ "$(id -u)" = 0 ] || root=sudo
    $root apt-mark manual $kept >/dev/null
}
