"""A message file that would show a wrong text, or none, stops the build and says which message it is.

Usage: generate_strings_test.py GENERATOR
"""
import pathlib
import subprocess
import sys
import tempfile

CASES = [
    ('{"save": {"en": "Save", "zh": "保存"}, "save": {"en": "Save", "zh": "储存"}}', '"save" stands there twice'),
    ('{"save": {"en": "Save", "en": "Keep", "zh": "保存"}}', '"en" stands there twice'),
    ('{"save": {"zh": "保存"}}', "save: the English text is missing"),
    ('{"save": {"en": "Save", "zh": ""}}', "save: the Chinese text is missing"),
    ('{"save": {"en": "Save", "zh": "保存", "gr": "x"}}', 'save: there is no locale "gr"'),
    ('{"why": {"arguments": {"reason": "text"}, "en": "Why: {reason}", "zh": "原因：{cause}"}}',
     "why: {cause} in the text for zh is no argument"),
    ('{"why": {"arguments": {"reason": "text"}, "en": "Why: {reason}", "zh": "原因：{reason}", "ar": "?"}}',
     "why: the text for ar lacks {reason}"),
    ('{"why": {"arguments": {"reason": "text"}, "en": "Why: {reason}", "zh": "原因：{reason} %1"}}',
     "why: the text for zh has a % before a digit"),
    ('{"why": {"arguments": {"reason": "number"}, "en": "Why: {reason}", "zh": "原因：{reason}"}}',
     'why: the argument "reason" is neither text nor integer'),
]

faults = 0
with tempfile.TemporaryDirectory() as folder:
    file, made = pathlib.Path(folder, "messages.json"), pathlib.Path(folder, "made")
    for text, complaint in CASES:
        file.write_text(text, encoding="utf-8")
        run = subprocess.run([sys.executable, sys.argv[1], file, made], capture_output=True, encoding="utf-8")
        if run.returncode == 0 or run.stderr.strip() != complaint or made.exists():
            faults += 1
            print(f"{text}\n  expected: {complaint}\n  got: {run.returncode}, {run.stderr}")
sys.exit(1 if faults else 0)
