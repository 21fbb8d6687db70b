import type { ShellSecrets } from "../../../platform/desktop-shell/index.ts";

const PREFIX = "sealed:v1:";

/** The form of a key for a file, or `undefined` where the system has no usable secret store. */
export async function sealKey(secrets: ShellSecrets, key: string): Promise<string | undefined> {
  if (key === "" || key.startsWith(PREFIX)) return key;
  if (!(await secrets.available())) return undefined;
  return PREFIX + Buffer.from(await secrets.encrypt(key)).toString("base64");
}

/** A key that was stored unsealed is returned as it is. */
export async function unsealKey(secrets: ShellSecrets, stored: string): Promise<string> {
  return stored.startsWith(PREFIX)
    ? secrets.decrypt(Buffer.from(stored.slice(PREFIX.length), "base64"))
    : stored;
}
