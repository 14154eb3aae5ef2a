#!/usr/bin/env bash
# demo_test.sh PROGRAM: the demo over a small shop, as somebody at a terminal meets it.
set -uo pipefail
demo=$1
orders=--orders=60000  # in a smaller shop, no lookups would pay
folder=$(mktemp -d)
trap 'kill $(jobs -p) 2>/dev/null; rm -rf "$folder"' EXIT
chmod 711 "$folder"  # the server may run as another user
mkdir "$folder/tmp"

fail() {
  echo "FAILED: $1"
  cat "$folder/out" "$folder/err"
  exit 1
}

# Whatever the demo starts inherits TMPDIR, and is known by it.
start() { TMPDIR=$folder/tmp "$demo" run "$@" >"$folder/out" 2>"$folder/err" & }
run() { start "$orders" "$@" && wait $!; }
shows() { grep -qE -e "$1" "$folder/out"; }
leftovers() { ls "$folder/tmp" && grep -lsxzF "TMPDIR=$folder/tmp" /proc/[0-9]*/environ; }
nothing_is_left() { [ -z "$(leftovers)" ]; }

eventually() {
  for _ in {1..600}; do
    "$@" && return
    sleep 0.1
  done
  return 1
}

run || fail "the tour"
for kind in motion aggregate 'Hash Join' 'Nested loop' sort limit 'Index scan' Unique; do
  shows "Pipelined $kind" || fail "the tour shows no $kind"
done

run "SELECT count(*), sum(id) FROM orders" || fail "a good query"
shows '^ +60000 +1800030000$' || fail "the answer to a good query"

run "SELECT colour FROM items" "SELECT count(*) FROM orders WHERE amount / (pieces - 1) > 9" "SELECT 6 * 7" &&
  fail "a mistake ends with success"
[ "$(cat "$folder/err")" = 'ERROR: column "colour" does not exist

ERROR: attempt to divide by zero' ] || fail "the errors"
shows '^ +42$' || fail "the query after a mistake"

run "SET extension.enable_custom_planner = off" "SELECT count(*) FROM items" || fail "a setting"
shows '^ +1000$' && ! shows 'Pipelined|CustomRemote' || fail "a query without the engine"
nothing_is_left || fail "left at the end: $(leftovers)"

TMPDIR=$folder/tmp "$demo" psql --orders=1 -At <<<"SELECT name FROM items WHERE id = 7; INSERT INTO items VALUES (0);" \
  >"$folder/out" 2>"$folder/err" || fail "psql"
shows '^green chair$' || fail "the answer of psql"
grep -q 'can only be read' "$folder/err" || fail "a table on a shard can be changed"
nothing_is_left || fail "left after psql: $(leftovers)"

# A terminal sends Ctrl-C to the whole process group of a job.
set -m
start "$orders" "SELECT count(*) FROM orders a, orders b, orders c"
eventually shows '^SELECT' || fail "the endless query doesn't start"
[ "$(leftovers | wc -l)" -gt 2 ] || fail "the demo's folders and processes aren't seen"
kill -INT -- -$!
wait $! && fail "Ctrl-C ends with success"
eventually nothing_is_left || fail "left after Ctrl-C: $(leftovers)"
