# Lets everybody use FUSE while a script runs, whose machines and mount agent are not root's: . fuse.sh "$@"
if [ "$(id -u)" = 0 ] && [ -z "${OWN_FUSE:-}" ]; then
    node=$(mktemp -u /tmp/zar-fuse.XXXXXX)
    mknod "$node" c 10 229 && chmod 666 "$node" || exit 1
    OWN_FUSE=1 unshare -m bash -c 'mount --bind "$1" /dev/fuse && exec "${@:2}"' - "$node" "$0" "$@"
    status=$?
    rm -f "$node"
    exit $status
fi
