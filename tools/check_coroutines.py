#!/usr/bin/env python3
"""Finds coroutines whose frame outlives what they use: lambdas with captures, and parameters that may be temporaries.

Usage: check_coroutines.py BUILD_FOLDER
Looks at the sources that differ from the main branch, committed or not; on the main branch itself, from the commit
before. In a clone without any of these there is nothing to compare with, and all is well.
A parameter like `Clock& clock` may stay a reference: services outlive their tasks, and no temporary binds to it.
"""
import concurrent.futures
import os
import pathlib
import re
import subprocess
import sys

CHECKS = ("-*,cppcoreguidelines-avoid-capturing-lambda-coroutines,"
          "cppcoreguidelines-avoid-reference-coroutine-parameters")
root = pathlib.Path(__file__).resolve().parent.parent


def git(*arguments):
    result = subprocess.run(["git", *arguments], cwd=root, capture_output=True, text=True)
    return result.stdout.split() if result.returncode == 0 else []


def base():
    """The commit that the present state is compared with, or nothing."""
    head = git("rev-parse", "HEAD")
    for name in ("origin/main", "main"):
        if (found := git("merge-base", "HEAD", name)) and found != head:
            return found
    return git("rev-parse", "--verify", "--quiet", "HEAD~1")


def sources(build):
    """The changed sources, and those that share the name of a changed header, as far as this system builds them."""
    compared = base()
    changed = set(git("diff", "--name-only", "--diff-filter=d", *compared) if compared else [])
    changed |= set(git("ls-files", "--others", "--exclude-standard"))
    # The stand-in core has coroutines of another kind, which start when they are awaited.
    changed = {str(pathlib.Path(name).with_suffix(".cpp")) for name in changed
               if name.endswith((".cpp", ".h")) and not name.startswith("standins/core/")}
    commands = (build / "compile_commands.json").read_text(encoding="utf-8")
    return sorted(name for name in changed if (root / name).is_file() and f"/{name}\"" in commands)


def faults_in(build, source):
    command = ["clang-tidy-19", "--quiet", "-p", str(build), f"--checks={CHECKS}",
               f"--header-filter={re.escape(str(root))}/(app|engine|runner|tests)/.*", source]
    output = subprocess.run(command, cwd=root, capture_output=True, text=True).stdout
    for line in output.splitlines():
        found = re.match(r"(.+?):(\d+):(\d+): (?:warning|error): (.*)", line)
        if not found:
            continue
        path, row, column, message = found[1], int(found[2]), int(found[3]), found[4]
        text = pathlib.Path(path).read_text(encoding="utf-8").splitlines()[row - 1][column - 1:]
        is_service = "reference-coroutine-parameters" in message and not re.match(r"const\b|[^,&]*&&", text)
        if not is_service:
            yield f"{os.path.relpath(path, root)}:{row}: {message}"


build = pathlib.Path(sys.argv[1]).resolve()
with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
    faults = sorted({fault for found in pool.map(lambda name: list(faults_in(build, name)), sources(build))
                     for fault in found})
print("\n".join(faults), end="\n" if faults else "")
sys.exit(1 if faults else 0)
