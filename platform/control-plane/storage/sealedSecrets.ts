import { createCipheriv, createDecipheriv, createHmac, randomBytes, randomUUID } from "node:crypto";
import { existsSync, linkSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { ApiError, type ControlPlane } from "../module.ts";

/**
 * Encrypts secrets that the control plane must use again, such as providers' keys. The key lies beside the
 * database, so a copy of the database alone reveals nothing. `context` binds a secret to its record.
 */

const IV_BYTES = 12;
const TAG_BYTES = 16;

type Storage = Pick<ControlPlane, "dataRoot" | "database">;

const keys = new WeakMap<object, Buffer>();

function loadKey(file: string): Buffer {
  if (!existsSync(file)) {
    // Linked into place, so that neither a crash nor a second process leaves half a key or replaces one.
    const temporary = `${file}.${randomUUID()}.tmp`;
    try {
      writeFileSync(temporary, randomBytes(32), { mode: 0o600, flush: true });
      linkSync(temporary, file);
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "EEXIST") throw failure;
    } finally {
      rmSync(temporary, { force: true });
    }
  }
  return readFileSync(file);
}

function keyOf({ database, dataRoot }: Storage): Buffer {
  const key = keys.get(database) ?? loadKey(path.join(dataRoot, "secrets.key"));
  keys.set(database, key);
  return key;
}

function seal(plane: Storage, context: string, secret: string, iv: Buffer): string {
  const cipher = createCipheriv("aes-256-gcm", keyOf(plane), iv).setAAD(Buffer.from(context));
  const content = Buffer.concat([cipher.update(secret, "utf8"), cipher.final()]);
  return Buffer.concat([iv, cipher.getAuthTag(), content]).toString("base64");
}

export const sealSecret = (plane: Storage, context: string, secret: string): string =>
  seal(plane, context, secret, randomBytes(IV_BYTES));

/** The same text each time, so that clients see whether a secret has changed. */
export function sealSteadily(plane: Storage, context: string, secret: string): string {
  const digest = createHmac("sha256", keyOf(plane))
    .update(JSON.stringify([context, secret]))
    .digest();
  return seal(plane, context, secret, digest.subarray(0, IV_BYTES));
}

export function openSecret(plane: Storage, context: string, sealed: string): string {
  const bytes = Buffer.from(sealed, "base64");
  try {
    const decipher = createDecipheriv("aes-256-gcm", keyOf(plane), bytes.subarray(0, IV_BYTES));
    decipher.setAAD(Buffer.from(context)).setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
    return Buffer.concat([
      decipher.update(bytes.subarray(IV_BYTES + TAG_BYTES)),
      decipher.final(),
    ]).toString();
  } catch {
    throw new ApiError(409, "STORED_SECRET_UNREADABLE");
  }
}
