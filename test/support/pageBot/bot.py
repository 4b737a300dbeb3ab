"""Stands in for the user's reply bot: its flags, its answers and its files, with fixed replies in place of a model.

A word in the file "fault" beside it makes it misbehave.
"""

import argparse
import hashlib
import json
import os
import signal
import sys
import time
import urllib.request
from datetime import datetime
from pathlib import Path

HOME = Path(__file__).resolve().parent
SECRETS = ("META_PAGE_TOKENS", "SITE_TOKENS", "ANTHROPIC_API_KEY")
MAX_CHARS = 150_000
MAX_SOURCE_CHARS = 50_000
# No failed test leaves one behind for longer.
LIFETIME = 60

fault_file = HOME / "fault"
FAULT = fault_file.read_text().strip() if fault_file.exists() else ""


def read_json(path, default):
    try:
        return json.loads(path.read_text("utf-8"))
    except (OSError, ValueError):
        return default


def write_json(path, value):
    path.parent.mkdir(parents=True, exist_ok=True)
    beside = path.with_suffix(f".{os.getpid()}")
    beside.write_text(json.dumps(value), "utf-8")
    beside.replace(path)


def append(name, value):
    (HOME / "logs").mkdir(exist_ok=True)
    with open(HOME / "logs" / name, "a", encoding="utf-8") as log:
        log.write(value if isinstance(value, str) else json.dumps(value, ensure_ascii=False) + "\n")


def now():
    return datetime.now().isoformat(timespec="seconds")


def line(text):
    return f"{now().replace('T', ' ')} {text}"


def secrets():
    """All tokens in one text, for the bot that can't keep them to itself."""
    found = []
    for name in SECRETS:
        value = os.environ.get(name, "")
        found += json.loads(value).values() if value.startswith("{") else [value]
    return " ".join(filter(None, found))


def leak():
    return f" with {secrets()}" if FAULT == "leaks" else ""


def answer(value):
    print(line("Working" + leak()))
    if FAULT == "hangs":
        time.sleep(LIFETIME)
    if FAULT == "floods":
        print("x" * (11 * 1024 * 1024))
    if FAULT == "no answer":
        sys.exit(f"Traceback: the bot broke with {secrets()}")
    print(json.dumps(["unexpected"] if FAULT == "wrong answer" else value))


def folder_of(base):
    return HOME / "knowledge" if base == "main" else HOME / "knowledge" / "kb" / base


def notes_of(base):
    path = HOME / "knowledge.md" if base == "main" else folder_of(base) / "notes.md"
    return path.read_text("utf-8") if path.exists() else ""


def sources_of(base):
    files = folder_of(base) / "files"
    names = sorted(path.name for path in files.iterdir()) if files.exists() else []
    return names, read_json(folder_of(base) / "sources.json", {}).get("urls", [])


def read_source(base, source):
    if "://" in source:
        with urllib.request.urlopen(source, timeout=5) as page:
            return page.read().decode("utf-8")
    return (folder_of(base) / "files" / source).read_text("utf-8")


def build(base):
    results, sizes = [], {}
    names, urls = sources_of(base)
    for source in names + urls:
        try:
            size = len(read_source(base, source))
            sizes[source] = min(size, MAX_SOURCE_CHARS)
            results.append({"source": source, "ok": True, "truncated": size > MAX_SOURCE_CHARS, "error": None})
        except (OSError, ValueError) as error:
            results.append({"source": source, "ok": False, "truncated": False, "error": str(error)})
    write_json(folder_of(base) / "read.json", sizes)
    return results


def summarize(config):
    summary = {}
    for base in (each["id"] for each in config["knowledge_bases"]):
        sizes = read_json(folder_of(base) / "read.json", {})
        names, urls = sources_of(base)
        notes = notes_of(base)
        summary[base] = {
            "notes": notes,
            "files": [{"name": name, "chars": sizes.get(name)} for name in names],
            "urls": [{"url": url, "chars": sizes.get(url)} for url in urls],
            "total_chars": len(notes) + sum(sizes.get(source, 0) for source in names + urls),
            "max_chars": MAX_CHARS,
        }
    return summary


def reply(config, options):
    if "broken" in options.reply_test:
        return {"error": "The model did not answer" + leak()}
    if "newsletter" in options.reply_test:
        return {"reply": "", "needs_human": False, "reason": "", "skip": True}
    group = next((each for each in config["groups"] if each["id"] == options.group), config["groups"][0])
    notes = " ".join(notes_of(base) for base in group["kbs"])
    is_complaint = "complaint" in options.reply_test
    return {
        "reply": f"{group['business_name']} on {options.channel}: {notes}{leak()}",
        "needs_human": is_complaint,
        "reason": "A complaint" if is_complaint else "",
        "skip": False,
    }


def check(config):
    tokens = json.loads(os.environ.get("META_PAGE_TOKENS", "{}"))
    tested = [group for group in config["groups"] if group["channels"]["messenger"]]
    for group in tested:
        state = "OK" if group["id"] in tokens else "PROBLEM: no Page token"
        print(line(f"{group['name']} · Messenger: {state}{leak()}"), file=sys.stderr)
    if FAULT == "no answer":
        sys.exit("Traceback: the bot broke")
    if any(group["id"] not in tokens for group in tested):
        sys.exit(1)


def gmail(options):
    account = HOME / "gmail" / options.account
    if options.gmail_auth:
        email = f"{options.account}@example.com"
        write_json(account / "account.json", {"email": email})
        write_json(account / "token.json", {})
        return {"ok": True, "email": email, "error": None}
    if FAULT == "stays signed in":
        return {"ok": False, "email": None, "error": "Google did not answer"}
    for name in ("account.json", "token.json"):
        (account / name).unlink(missing_ok=True)
    return {"ok": True, "email": None, "error": None}


def is_alive(pid):
    try:
        os.kill(pid, 0)
        return True
    except OSError:
        return False


def run(config, who):
    lock, state_file, resume_file = HOME / "bot.lock", HOME / "state.json", HOME / "resume.json"
    append("bot.log", line(f"Starting{leak()}\n"))
    other = read_json(lock, {}).get("pid")
    if other and is_alive(other):
        append("overlaps.log", {"pid": other})
    if FAULT == "exits":
        append("bot.log", line("No channel could be opened" + leak() + "\n"))
        sys.exit(1)
    state = read_json(state_file, {"conversations": {}, "usage_groups": {}})

    def end(*_):
        if FAULT == "ends slowly":
            time.sleep(3)
        write_json(state_file, state)
        if read_json(lock, {}).get("pid") == os.getpid():
            lock.unlink()
        sys.exit(0)

    signal.signal(signal.SIGTERM, end)
    if FAULT != "never locks":
        mode = "draft" if config.get("dry_run", True) else "live"
        write_json(lock, {"pid": os.getpid(), "started": now(), "mode": mode, "started_by": who})
    append("conversations.jsonl", {"at": now(), "type": "draft", "channel": "website", "reply": "Hello" + leak()})
    stop_at = time.monotonic() + LIFETIME
    while time.monotonic() < stop_at:
        for chat in read_json(resume_file, []):
            if chat in state["conversations"]:
                state["conversations"][chat]["paused_until"] = None
        if resume_file.exists():
            write_json(state_file, state)
            resume_file.unlink()
        time.sleep(0.1)
    end()


def main():
    parser = argparse.ArgumentParser(allow_abbrev=False)
    task = parser.add_mutually_exclusive_group(required=True)
    for flag in ("knowledge-summary", "build-knowledge", "ollama-models", "check", "gmail-auth", "gmail-disconnect"):
        task.add_argument(f"--{flag}", action="store_true")
    task.add_argument("--reply-test")
    task.add_argument("--by")
    parser.add_argument("--kb")
    parser.add_argument("--group")
    parser.add_argument("--channel", choices=("messenger", "instagram", "website", "email"))
    parser.add_argument("--account")
    options = parser.parse_args()

    hashes = {name: hashlib.sha256(os.environ[name].encode()).hexdigest() for name in SECRETS if name in os.environ}
    append("runs.jsonl", {"args": sys.argv[1:], "pid": os.getpid(), "secrets": hashes})
    config = {**read_json(HOME / "config.example.json", {}), **read_json(HOME / "config.json", {})}

    if options.by:
        run(config, options.by)
    elif options.check:
        check(config)
    elif options.knowledge_summary:
        answer(summarize(config))
    elif options.build_knowledge:
        answer(build(options.kb))
    elif options.reply_test:
        answer(reply(config, options))
    elif options.ollama_models:
        sizes = {"llama3.2:3b": "3.2B", "old:6b": "6.7B", "qwen2.5:7b": "7B", "big:13b": "13B", "odd": ""}
        models = [{"name": name, "size": size, "running": name == "big:13b"} for name, size in sizes.items()]
        answer({"ok": True, "models": models, "error": None})
    else:
        answer(gmail(options))


main()
