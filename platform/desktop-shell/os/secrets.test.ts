/*
 * Tests encryption against a keyring in memory, whose open flag acts as the lock. Several Secrets
 * on one keyring stand for several runs of the application, which share only the stored text.
 */
import { expect, test } from "vitest";
import type { Keyring } from "./keyring.ts";
import { Secrets } from "./secrets.ts";

function memoryKeyring(): Keyring & { kept: string | undefined; open: boolean } {
  return {
    kept: undefined,
    open: true,
    async available() {
      return this.open;
    },
    async read() {
      return this.kept;
    },
    async write(text) {
      this.kept = text;
    },
  };
}

test("secrets decrypt in a later run, but only unmodified and with the same key", async () => {
  const keyring = memoryKeyring();
  const text = "пароль 密码 🔑";
  const secrets = new Secrets(() => keyring);
  // Both start while the keyring is still empty, and equal texts must give different bytes.
  const [bytes, again] = await Promise.all([secrets.encrypt(text), secrets.encrypt(text)]);
  expect(bytes).not.toEqual(again);
  expect(Buffer.from(bytes).includes(text)).toBe(false);
  expect(await new Secrets(() => keyring).decrypt(bytes)).toBe(text);

  const changed = Uint8Array.from(bytes);
  // A single flipped bit has to be enough for a refusal.
  changed[changed.length - 1]! ^= 1;
  await expect(secrets.decrypt(changed)).rejects.toThrow();
  await expect(secrets.decrypt(bytes.subarray(0, 20))).rejects.toThrow("no secret");
  // Here memoryKeyring is itself the factory and gives a new, empty keyring, so the key differs.
  await expect(new Secrets(memoryKeyring).decrypt(bytes)).rejects.toThrow("authenticate");
});

test("a locked keyring is not read until it is unlocked", async () => {
  const keyring = memoryKeyring();
  const secrets = new Secrets(() => keyring);
  keyring.open = false;
  await expect(secrets.encrypt("a")).rejects.toThrow("not available");
  expect(keyring.kept).toBeUndefined();
  // The same object has to work now, so the earlier refusal must not be remembered.
  keyring.open = true;
  expect(await secrets.decrypt(await secrets.encrypt("a"))).toBe("a");
});
