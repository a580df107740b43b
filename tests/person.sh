# What scripts that use the programs as a person does have in common: . person.sh BIN
set -u
umask 022 # some let other users at their files
bin=$(realpath "$1")
top=$(mktemp -d /tmp/zar-programs.XXXXXX)
server=
# Whoever has ended gets no signal: his number may be somebody else's by now.
trap 'kill $(jobs -pr) 2>/dev/null; rm -rf "$top"' EXIT
cd "$top" || exit 1
export ZAR_HOME=$top/home
failures=0
# Sanitizers tell here what they found in programs that run beside the test.
for options in ASAN_OPTIONS TSAN_OPTIONS; do export $options="log_path=$top/report:${!options:-}"; done

# holds WHAT COMMAND...: the command succeeds. Else its line is told, and the one that called its function.
holds() {
    local what=$1 lines="${BASH_LINENO[*]}"
    shift
    "$@" && return
    echo "FAILED in line ${lines% 0}: $what"
    sed 's/^/    /' said
    head -n 100 "$top"/report.* 2>/dev/null
    failures=$((failures + 1))
    return 1
}
# ends STATUS ARGUMENTS...: zarc ends so; what it says stands in the file "said"
ends() {
    timeout 1200 "$bin/zarc" "${@:2}" >said 2>&1 </dev/null
    local status=$?
    [ $status = "$1" ] || echo "zarc ${*:2}: status $status, not $1" >>said
    [ $status = "$1" ]
}
# killed_with_snapshot ARGUMENTS...: a zarc that dies once it has its snapshot
killed_with_snapshot() {
    rm -f taken
    "$bin/zarc" "$@" "-postsnapshotcmd=touch '$top/taken'; while [ -e '$top/taken' ]; do sleep 0.1; done" \
        >/dev/null 2>&1 &
    local run=$!
    until [ -e taken ] || ! kill -0 $run 2>/dev/null; do sleep 0.05; done
    kill -KILL $run
    wait $run 2>/dev/null
    rm -f taken
}
# Versions, deletions and images are told apart by seconds.
next_second() {
    local now
    now=$(date +%s)
    while [ "$(date +%s)" = "$now" ]; do sleep 0.02; done
}
# into_ntfs IMAGE COMMAND...: what the command does at "spot" is in the image; $ntfs has options of the mount. What writes there
# outlives its mount, so it is waited for.
into_ntfs() {
    ntfs-3g -o "no_detach${ntfs:+,$ntfs}" "$1" spot >/dev/null 2>&1 &
    local writer=$! status
    until mountpoint -q spot || ! kill -0 $writer 2>/dev/null; do sleep 0.02; done
    mountpoint -q spot && "${@:2}"
    status=$?
    umount spot
    wait $writer
    return $status
}
# Whoever looks at all disks, as root's backups in other tests do, keeps one busy for a moment.
umount() {
    local said limit=$((SECONDS + 300))
    until said=$(command umount "$@" 2>&1); do
        case $said in *busy*) [ $SECONDS -lt $limit ] && sleep 0.05 && continue ;; esac
        echo "$said" >&2
        return 1
    done
}
# made_here FOLDER: what tests keep in /tmp was made by this user. Anybody can choose what is called so, and with it the kernel
# that their machines run.
made_here() {
    [ -O "$1" ] && [ ! -L "$1" ] && return
    echo "$1 was made by somebody else: remove it."
    exit 1
}
says() { [ "$(grep -c -- "$1" said)" = "${2:-1}" ]; }
# forge STORE SQL: changes the store's catalogue, which looks untouched
forge() {
    python3 - "$@" <<'END'
import sqlite3, struct, sys
catalogue = sqlite3.connect(sys.argv[1] + '/catalogue.db')
catalogue.create_function('summed', -1, lambda sum, *row: sum)
catalogue.execute(sys.argv[2])
catalogue.commit()
catalogue.execute('PRAGMA wal_checkpoint(TRUNCATE)')
catalogue.close()
table = []
for value in range(256):
    for _ in range(8): value = value >> 1 ^ (value & 1) * 0x82F63B78
    table.append(value)
with open(sys.argv[1] + '/catalogue.db', 'r+b') as file:
    pages = file.read()
    size = struct.unpack('>H', pages[16:18])[0]
    for number in range(len(pages) // size):  # each ends with its checksum
        page = pages[number * size:(number + 1) * size - 4]
        crc = ~number & 0xFFFFFFFF
        for byte in page: crc = table[(crc ^ byte) & 255] ^ crc >> 8
        file.seek(number * size + size - 4)
        file.write(struct.pack('<I', ~crc & 0xFFFFFFFF if any(page) else 0))
END
}

# next_port: $port is one that this test has not had. Who has met a server there would take another one for a false one.
ports=($(shuf -i 20000-32000))
next_port() { port=${ports[-1]} && unset 'ports[-1]'; }
# serve FOLDER OPTION...: a server that $server names and "${to[@]}" leads to
serve() {
    local port limit=$((SECONDS + 300))
    for _ in 1 2 3 4 5; do
        next_port
        rm -f served
        "$bin/zarserver" "$@" -port=$port >served 2>&1 &
        server=$!
        to=(-tcpserveraddress=127.0.0.1 -tcpport=$port)
        until grep -qs Serving served || ! kill -0 $server 2>/dev/null || [ $SECONDS -gt $limit ]; do sleep 0.05; done
        grep -q Serving served && return
        grep -q "can't be used: another program" served || break  # a taken port is no failure
    done
    echo "FAILED: no server starts"
    cat served
    exit 1
}
