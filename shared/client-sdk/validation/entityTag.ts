import { isCount } from "./values.ts";

/** A record's version as the strong entity tag that a write carries; throws `code` for an invalid version. */
export function strongVersion(version: unknown, code: string): string {
  if (!isCount(version)) throw new Error(code);
  return `"${version}"`;
}
