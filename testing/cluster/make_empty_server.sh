#!/bin/sh
# make_empty_server.sh FOLDER PROGRAMS: the data of a server without tables. PostgreSQL refuses root.
set -e
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
if [ "$(id -u)" -eq 0 ]; then
  chown nobody "$folder"
  as_user='setpriv --reuid=nobody --regid=nogroup --clear-groups'
fi
cd "$folder"
$as_user "$2/initdb" --pgdata="$folder/data" --username=postgres --auth=trust --encoding=UTF8 --locale=C \
  --wal-segsize=1 --no-sync >"$folder/log" || { cat "$folder/log"; exit 1; }
rm -rf "$1"
cp -r "$folder/data" "$1"
