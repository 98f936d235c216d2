#!/usr/bin/env python3
"""Turns the message file into the class that holds one operation for each message.

Usage: generate_strings.py MESSAGES.json OUTPUT_FOLDER

The file names each message by its operation and gives its texts by locale. "arguments" lists the values
that the operation takes, in their order, each "text" or "integer"; a text shows one as {name}. English and
Simplified Chinese are required. What zh_TW lacks it shows in zh, what another locale lacks in English.
"""
import json
import pathlib
import re
import sys

LOCALES = ["ar", "de", "en", "es", "fr", "hi", "id", "ja", "ko", "pt", "ru", "th", "tr", "vi", "zh", "zh_TW"]
KINDS = {"text": "const QString&", "integer": "int"}
# Messages whose names C++ keeps for itself have operations that end in an underscore.
RESERVED = {"auto", "register"}


def without_duplicates(pairs):
    names = [name for name, _ in pairs]
    for name in names:
        if names.count(name) > 1:
            sys.exit(f'"{name}" stands there twice')
    return dict(pairs)


def placeholders(text):
    return set(re.findall(r"{(.*?)}", text))


def check(key, message):
    arguments = message.get("arguments", {})
    for name, kind in arguments.items():
        if kind not in KINDS:
            sys.exit(f'{key}: the argument "{name}" is neither text nor integer')
    for locale, language in (("en", "English"), ("zh", "Chinese")):
        if not message.get(locale):
            sys.exit(f"{key}: the {language} text is missing")
    for locale in message.keys() - {"arguments"}:
        if locale not in LOCALES:
            sys.exit(f'{key}: there is no locale "{locale}"')
        for name in placeholders(message[locale]) - arguments.keys():
            sys.exit(f"{key}: {{{name}}} in the text for {locale} is no argument")
        for name in placeholders(message["en"]) - placeholders(message[locale]):
            sys.exit(f"{key}: the text for {locale} lacks {{{name}}}")
        if arguments and re.search(r"%L?\d", message[locale]):
            sys.exit(f"{key}: the text for {locale} has a % before a digit")


def text_for(locale, message):
    return message.get(locale) or message["zh" if locale == "zh_TW" else "en"]


def literal(message, locale):
    text = text_for(locale, message)
    for number, name in enumerate(message.get("arguments", {}), 1):
        text = text.replace(f"{{{name}}}", f"%{number}")
    return json.dumps(text, ensure_ascii=False)


def declaration(key, message, prefix=""):
    shown = placeholders(message["en"])
    parameters = ", ".join(
        f"{KINDS[kind]} {name if not prefix or name in shown else ''}".rstrip()
        for name, kind in message.get("arguments", {}).items())
    return f"QString {prefix}{key}{'_' if key in RESERVED else ''}({parameters}) const"


def definition(index, key, message):
    shown = placeholders(message["en"])
    values = ", ".join(name if kind == "text" else f"QString::number({name})"
                       for name, kind in message.get("arguments", {}).items() if name in shown)
    joined = f".arg({values})" if values else ""
    return f"{declaration(key, message, 'AppLocalizations::')} {{ return text({index}){joined}; }}"


def header(messages):
    operations = "\n".join(f"    // {message['en']}".replace("\n", " ") + f"\n    {declaration(key, message)};"
                           for key, message in messages.items())
    return f"""// Made by the build from the message file; texts are changed there.
#pragma once

#include <QString>
#include <span>

namespace vossik {{

// The client's messages in one locale.
class AppLocalizations {{
public:
    static std::span<const AppLocalizations> all();

    QString localeName() const {{ return QString::fromLatin1(m_localeName); }}

{operations}

private:
    constexpr AppLocalizations(const char* localeName, const char* const* texts)
        : m_localeName(localeName), m_texts(texts) {{}}
    QString text(int index) const {{ return QString::fromUtf8(m_texts[index]); }}

    const char* m_localeName;
    const char* const* m_texts;
}};

}} // namespace vossik
"""


def source(messages):
    texts = "\n".join(
        f"static const char* const {locale}[] = {{\n"
        + "\n".join(f"    {literal(message, locale)}," for message in messages.values()) + "\n};"
        for locale in LOCALES)
    objects = ", ".join(f'{{"{locale}", {locale}}}' for locale in LOCALES)
    definitions = "\n".join(definition(index, *item) for index, item in enumerate(messages.items()))
    return f"""#include "l10n/app_localizations.h"

namespace vossik {{

{texts}

std::span<const AppLocalizations> AppLocalizations::all() {{
    static constexpr AppLocalizations objects[] = {{{objects}}};
    return objects;
}}

{definitions}

}} // namespace vossik
"""


def write(path, text):
    # What has not changed keeps its time, so that a new translation does not rebuild every screen.
    if not path.exists() or path.read_text(encoding="utf-8") != text:
        path.write_text(text, encoding="utf-8")


if __name__ == "__main__":
    file, folder = pathlib.Path(sys.argv[1]), pathlib.Path(sys.argv[2])
    messages = json.loads(file.read_text(encoding="utf-8"), object_pairs_hook=without_duplicates)
    for key, message in messages.items():
        check(key, message)
    folder.mkdir(parents=True, exist_ok=True)
    write(folder / "app_localizations.h", header(messages))
    write(folder / "app_localizations.cpp", source(messages))
