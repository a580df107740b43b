# A PostgreSQL cluster of a test's own: . cluster.sh BIN
. "$(dirname "$0")/person.sh"
programs=$(ls -d /usr/lib/postgresql/*/bin 2>/dev/null | tail -1)
if [ "$(id -u)" != 0 ] || [ ! -x "$programs/initdb" ] || ! id postgres >/dev/null 2>&1; then
    echo "Skipped: needs root and PostgreSQL"
    exit 0
fi
chmod 755 "$top"
mkdir shop sockets more
chown postgres shop sockets more
as() { (cd / && runuser -u postgres -- "$@"); }
query() { as psql -qAt -h "$top/sockets" -p "$1" -d postgres -c "$2"; }
start() { as "$programs/pg_ctl" -s -w -t 600 -l "$top/sockets/log" -D "$1" -o "-F -p $2 -k $top/sockets -h ''" start >&2; }
stop() { as "$programs/pg_ctl" -s -t 600 -m immediate -D "$1" stop; }

cluster=$top/shop/data$$  # clusters of other tests run beside it
name=$(basename "$cluster")
as "$programs/initdb" --no-sync -D "$cluster" >/dev/null 2>&1
start "$cluster" 5432
trap 'stop "$cluster"; rm -rf "$top"' EXIT
query 5432 "CREATE TABLESPACE more LOCATION '$top/more'"
query 5432 "CREATE TABLE t(b text) TABLESPACE more; CREATE TABLE total(n int); INSERT INTO total VALUES(0)"
