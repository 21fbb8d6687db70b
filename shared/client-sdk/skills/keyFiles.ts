import type { SkillFileInput } from "./files.ts";

/**
 * Files in which programs keep their user's keys. One that lies in a skill's folder by chance would reach all who
 * get the skill, so no import takes it along. Its owner can still add it to the skill by hand.
 */
const KEY_FILE =
  /(?:^|[\\/])(?:\.env(?:\.[^\\/]+)?|\.envrc|[._]netrc|\.npmrc|\.pypirc|\.pgpass|\.git-credentials|\.aws[\\/]credentials|id_(?:rsa|dsa|ecdsa|ed25519)|[^\\/]+\.(?:ppk|p12|pfx))$/i;
const EXAMPLE = /\.(?:example|sample|template|tmpl|dist|defaults?)$/i;
/** These may as well hold a public certificate, or slides. */
const KEY_OR_OTHER = /\.(?:pem|key)$/i;
const PRIVATE_KEY = /-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY-----/;

/** Its text decides, if this is so. */
export const mayBePrivateKey = (path: string): boolean => KEY_OR_OTHER.test(path);

export const isKeyFile = (path: string, text: string): boolean =>
  (KEY_FILE.test(path) && !EXAMPLE.test(path)) || (mayBePrivateKey(path) && PRIVATE_KEY.test(text));

/** Those that may hold keys, by their names. */
export const keyFilesIn = ({ files }: { readonly files: readonly { readonly path: string }[] }): string[] =>
  files.map(({ path }) => path).filter((path) => mayBePrivateKey(path) || isKeyFile(path, ""));

const textOf = ({ path, content }: SkillFileInput) =>
  mayBePrivateKey(path) ? new TextDecoder("latin1").decode(Uint8Array.fromBase64(content)) : "";

export function withoutKeyFiles<File extends SkillFileInput>(files: readonly File[]) {
  const { kept = [], keys = [] } = Object.groupBy(files, (file) =>
    isKeyFile(file.path, textOf(file)) ? "keys" : "kept",
  );
  return { files: kept, leftOut: keys.map(({ path }) => path) };
}
