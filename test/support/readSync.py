"""Reads and writes a sync account without the browser, from what its server holds and the user's passphrase.

Takes {"email", "passphrase", "keys", "collection", "rows", "seal"} as JSON from standard input, where "seal" has the
plaintexts of new items, and answers {"opened", "sealed"}.
"""

import base64
import hashlib
import hmac
import json
import os
import subprocess
import sys
import unicodedata


def aes(mode, key, data, *options):
    command = ["openssl", "enc", f"-aes-256-{mode}", "-nopad", "-K", key.hex(), *options]
    return subprocess.run(command, input=data, capture_output=True, check=True).stdout


def ghash(key, data):
    """The polynomial hash of GCM, bit by bit."""
    factor = int.from_bytes(key, "big")
    total = 0
    for start in range(0, len(data), 16):
        total ^= int.from_bytes(data[start : start + 16], "big")
        product, power = 0, factor
        for bit in range(127, -1, -1):
            if total >> bit & 1:
                product ^= power
            power = power >> 1 ^ (0xE1 << 120 if power & 1 else 0)
        total = product
    return total.to_bytes(16, "big")


def filled(data):
    return data + bytes(-len(data) % 16)


def tag_of(key, nonce, hidden, context):
    lengths = (len(context) * 8).to_bytes(8, "big") + (len(hidden) * 8).to_bytes(8, "big")
    blocks = aes("ecb", key, bytes(16) + nonce + b"\0\0\0\1")
    digest = ghash(blocks[:16], filled(context) + filled(hidden) + lengths)
    return bytes(a ^ b for a, b in zip(digest, blocks[16:]))


def cipher(key, nonce, data):
    return aes("ctr", key, data, "-iv", nonce.hex() + "00000002")


def open_box(key, box, context):
    nonce, hidden, tag = box[:12], box[12:-16], box[-16:]
    if not hmac.compare_digest(tag, tag_of(key, nonce, hidden, context.encode())):
        raise ValueError("not authentic")
    return cipher(key, nonce, hidden)


def seal_box(key, data, context):
    nonce = os.urandom(12)
    hidden = cipher(key, nonce, data)
    return nonce + hidden + tag_of(key, nonce, hidden, context.encode())


def derive(key, purpose):
    """HKDF of one block, without salt."""
    pseudorandom = hmac.digest(bytes(32), key, "sha256")
    return hmac.digest(pseudorandom, f"corvella-sync/{purpose}/v1".encode() + b"\1", "sha256")


def unlock(passphrase, email, keys):
    secret = unicodedata.normalize("NFKC", passphrase).encode()
    settings = keys["kdf_params"]
    wrap_key = hashlib.scrypt(
        secret,
        salt=base64.b64decode(keys["salt"]),
        n=settings["N"],
        r=settings["r"],
        p=settings["p"],
        maxmem=2**30,
        dklen=32,
    )
    return open_box(wrap_key, base64.b64decode(keys["wrapped_key"]), f"corvella-sync/wrap/v1|{email}")


def main():
    asked = json.load(sys.stdin)
    keys, collection = asked["keys"], asked["collection"]
    sync_key = unlock(asked["passphrase"], asked["email"], keys)
    check = hmac.digest(derive(sync_key, "check"), b"corvella-sync/key-check/v1", "sha256")
    assert check == base64.b64decode(keys["key_check"]), "wrong key check"
    item_key, id_key = derive(sync_key, "enc"), derive(sync_key, "mac")

    def context(item_id):
        return f"corvella-sync/item/v1|{keys['key_gen']}|{collection}|{item_id}"

    def seal(item):
        digest = hmac.digest(id_key, f"{collection}|{item['k']}".encode(), "sha256")
        item_id = base64.urlsafe_b64encode(digest).decode().rstrip("=")
        data = json.dumps(item).encode()
        data = data.ljust(-(-len(data) // 256) * 256)
        return {"id": item_id, "ciphertext": base64.b64encode(seal_box(item_key, data, context(item_id))).decode()}

    opened = [
        json.loads(open_box(item_key, base64.b64decode(row["ciphertext"]), context(row["id"])))
        for row in asked.get("rows", [])
    ]
    print(json.dumps({"opened": opened, "sealed": [seal(item) for item in asked.get("seal", [])]}))


main()
