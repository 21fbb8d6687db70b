// Plain JavaScript: what starts the application from a checkout runs it on whatever Node the machine has.
import { createHmac, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";

/**
 * By this key, which only its user can read, a control plane knows the desktop that belongs to it. It lies with
 * the control plane's data; whoever of the two comes first makes it.
 * @param {string} folder
 * @returns {string}
 */
export function readDesktopKey(folder) {
  const file = path.join(folder, "desktop-key");
  const known = existsSync(file) && readFileSync(file, "utf8");
  // A power failure may have left it empty.
  if (known) return known;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const draft = `${file}.${process.pid}`;
  writeFileSync(draft, randomBytes(32).toString("base64url"), { mode: 0o600 });
  renameSync(draft, file);
  return readFileSync(file, "utf8");
}

/**
 * By this answer to a question of the moment, a control plane shows that it has the key. Any program of this computer
 * may listen on its port before it does, and would be told the key and the logins.
 * @param {string} key
 * @param {string} question
 */
export const proofOfKey = (key, question) => createHmac("sha256", key).update(question).digest("base64url");

export const PROOF_HEADER = "x-corvane-desktop-key-proof";
