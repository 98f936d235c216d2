#!/usr/bin/env python3
"""Cuts the icon font down to the icons that app/ui/common/icons.h names.

Usage: cut_icon_font.py FOLDER
FOLDER is the unpacked npm package lucide-static. To add an icon, write its name and its code from
font/codepoints.json into icons.h and run this again. Needs Debian's fonttools.
"""
import pathlib
import re
import subprocess
import sys

common = pathlib.Path(__file__).resolve().parent.parent / "app/ui/common"
source = pathlib.Path(sys.argv[1])
codes = re.findall(r"= 0x([0-9A-F]{4})", (common / "icons.h").read_text())
subprocess.run(["fonttools", "subset", source / "font/lucide.ttf", "--unicodes=" + ",".join(codes), "--no-hinting",
                "--drop-tables+=GSUB", f"--output-file={common}/icons/lucide.ttf"], check=True)
(common / "icons/LICENSE").write_bytes((source / "LICENSE").read_bytes())
