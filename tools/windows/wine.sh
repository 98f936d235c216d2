#!/usr/bin/env bash
# Runs a Windows program and shows its output. The programs that Wine starts beside it keep that output open when it
# has ended, and a reader of a pipe would wait for them: hence the file.
output=$(mktemp)
wine "$@" </dev/null >"$output" 2>&1 &
tail -f -n +1 -s 0.1 --pid=$! "$output"
wait $!
code=$?
rm "$output"
exit $code
