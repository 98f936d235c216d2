#!/usr/bin/env python3
"""Checks that a folder includes only those that its own list names, and that none use each other in a circle.

Usage: check_includes.py BUILD_FOLDER
The build folder's modules.txt holds "name folder: the modules it uses" for each module.
"""
import pathlib
import re
import sys

root = pathlib.Path(__file__).resolve().parent.parent
folders, uses = {}, {}
for line in (pathlib.Path(sys.argv[1]) / "modules.txt").read_text().splitlines():
    if line.strip():
        head, _, used = line.partition(":")
        name, folder = head.split()
        folders[name] = folder
        uses[name] = used.split()


def circle_from(name, path=()):
    """The modules that lead back to where they began, or nothing."""
    if name in path:
        return path[path.index(name):] + (name,)
    for other in uses.get(name, []):
        if found := circle_from(other, path + (name,)):
            return found
    return ()


def module_of(path):
    """The module with the longest folder that holds the path."""
    holders = [name for name, folder in folders.items() if path.startswith(folder + "/")]
    return max(holders, key=lambda name: len(folders[name]), default=None)


faults = 0
for name, folder in sorted(folders.items()):
    if circle := circle_from(name):
        sys.exit("These use each other in a circle: " + " -> ".join(circle))
    allowed = {name, *uses[name]}
    for file in sorted((root / folder).rglob("*")):
        path = str(file.relative_to(root))
        if file.suffix not in (".h", ".cpp") or module_of(path) != name:
            continue
        for number, text in enumerate(file.read_text(encoding="utf-8").splitlines(), 1):
            match = re.match(r'\s*#\s*include\s+"([^"]+)"', text)
            if not match:
                continue
            for candidate in (root / "app" / match[1], root / match[1]):
                if candidate.is_file():
                    included = str(candidate.relative_to(root))
                    target = module_of(included)
                    if target and target not in allowed:
                        faults += 1
                        print(f"{path}:{number} includes {included}, but {folder} may not use {folders[target]}")
                    break
sys.exit(1 if faults else 0)
