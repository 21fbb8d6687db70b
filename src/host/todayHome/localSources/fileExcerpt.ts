import { createHash } from "node:crypto";
import { constants, type Stats } from "node:fs";
import { lstat, open, realpath } from "node:fs/promises";
import path from "node:path";
import { isSecretName } from "@corvane/client-sdk/text/redaction.ts";

const MAX_PATH = 320;
const MAX_BYTES = 256 * 1024;
const MAX_TEXT = 6000;
const MIN_TEXT = 20;

const SENSITIVE_NAME =
  /(?:^|[._ -])(?:credentials?|secrets?|tokens?|passwords?|id_rsa)(?=[._ -]|$)|密码|凭据|密钥/i;

export const isBriefTextFile = (name: string): boolean =>
  /\.(?:txt|md|csv)$/i.test(name) && !SENSITIVE_NAME.test(name);

// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTER = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/;
const PRIVATE_KEY = /-----BEGIN [A-Z ]*PRIVATE KEY/;
/** A quote may close the label, as in JSON, and the label may end a longer name, as in DB_PASSWORD. */
const LABELLED = /([\w-]+)["']?[ \t]*[:=][ \t]*["']?[^\s"']{8,}/g;

const holdsCredential = (text: string): boolean =>
  PRIVATE_KEY.test(text) || text.matchAll(LABELLED).some(([, label = ""]) => isSecretName(label));

export interface LocalFileExcerpt {
  readonly text: string;
  readonly sha256: string;
  readonly capturedAt: string;
}

/** Another name of the same file may lie outside of the folder. */
const isPlainFile = (stat: Stats) => stat.isFile() && stat.nlink === 1 && stat.size <= MAX_BYTES;

async function read(root: string, relativePath: string): Promise<LocalFileExcerpt | undefined> {
  const segments = relativePath.split(/[/\\]/);
  const isNamed =
    relativePath.length <= MAX_PATH &&
    !path.isAbsolute(relativePath) &&
    // oxlint-disable-next-line no-control-regex
    !/[\u0000-\u001f:]/.test(relativePath) &&
    segments.every((segment) => segment !== "" && !segment.startsWith(".")) &&
    isBriefTextFile(segments.at(-1) ?? "");
  if (!isNamed || !(await lstat(root)).isDirectory()) return undefined;
  const realRoot = await realpath(root);
  let walked = root;
  for (const segment of segments) {
    walked = path.join(walked, segment);
    if ((await lstat(walked)).isSymbolicLink()) return undefined;
  }
  const file = await realpath(walked);
  const below = path.relative(realRoot, file);
  if (below === "" || path.isAbsolute(below) || below.split(path.sep)[0] === "..") return undefined;

  const named = await lstat(file);
  if (!isPlainFile(named)) return undefined;
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  await using handle = await open(file, flags);
  const before = await handle.stat();
  if (before.ino !== named.ino || before.dev !== named.dev || !isPlainFile(before)) return undefined;
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(before.size), 0, before.size, 0);
  const after = await handle.stat();
  const isUnchanged =
    after.mtimeMs === before.mtimeMs &&
    after.size === before.size &&
    bytesRead === before.size &&
    (await realpath(walked)) === file;
  if (!isUnchanged) return undefined;

  const whole = new TextDecoder("utf-8", { fatal: true }).decode(buffer);
  if (CONTROL_CHARACTER.test(whole) || holdsCredential(whole)) return undefined;
  const text = whole.slice(0, MAX_TEXT).trim();
  if (text.length < MIN_TEXT) return undefined;
  return {
    text,
    sha256: createHash("sha256").update(text).digest("hex"),
    capturedAt: new Date().toISOString(),
  };
}

/**
 * The beginning of a small text in a folder that the member has opened; nothing where there is any doubt. The brief
 * doesn't use it: the consent to its folders covers the names of files only.
 */
export const readTodayBriefLocalContent = (
  root: string,
  relativePath: string,
): Promise<LocalFileExcerpt | undefined> => read(root, relativePath).catch(() => undefined);
