/*
 * Turns an untyped skill bundle into files with normalized paths and decoded bytes, or throws at
 * the first broken rule. The shape is checked first, then the total size, then one file after
 * another, and last the paths as a set. Base64 decoding and hashing are passed in by the caller,
 * so the code needs no platform API for them.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { count, list } from "../validation/schemas.ts";
import {
  base64ByteLength,
  hasSkillPathClash,
  isSkillManifestPath,
  normalizeSkillResourcePath,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_FILES,
} from "./files.ts";

export interface SkillResource {
  readonly path: string;
  readonly mediaType: string;
  readonly sha256: string;
  readonly size: number;
  readonly bytes: Uint8Array;
}

export interface SkillBundleOptions {
  readonly expectedVersion: number;
  readonly requireApproved?: boolean;
  /** Every failure's code begins with it. */
  readonly errorPrefix: string;
  readonly decodeBase64: (content: string) => Uint8Array;
  readonly sha256Hex: (bytes: Uint8Array) => string;
}

const filesSchema = z.lazy(() =>
  list(
    z.object({
      path: z.string(),
      mediaType: z.string(),
      content: z.string(),
      // JSON can't hold bytes, so the sender can't supply this.
      decoded: z.optional(z.object({ bytes: z.instanceof(Uint8Array), sha256: z.string() })),
      sha256: z.string(),
      skillVersion: count,
      approved: z.optional(z.boolean()),
    }),
    SKILL_UPLOAD_MAX_FILES,
    1,
  ),
);

/** Checks the files that the control plane sent, before any of them is written to a disk. */
export function validateSkillResourceBundle(raw: unknown, options: SkillBundleOptions): SkillResource[] {
  const failure = (reason: string) => new Error(`${options.errorPrefix}_${reason}`);
  const files = parse(filesSchema, raw, `${options.errorPrefix}_BUNDLE_INVALID`);
  // Sizes are worked out from the base64 text, so an oversized bundle is refused before its
  // content is decoded.
  const total = files.reduce(
    (sum, { content, decoded }) => sum + (decoded?.bytes.length ?? base64ByteLength(content)),
    0,
  );
  if (total > SKILL_UPLOAD_MAX_BUNDLE_BYTES) throw failure("BUNDLE_TOO_LARGE");
  const resources = files.map((file) => {
    const path = normalizeSkillResourcePath(file.path, `${options.errorPrefix}_PATH_INVALID`);
    // One file of another version fails the whole bundle, so versions are never mixed in a result.
    if (file.skillVersion !== options.expectedVersion) throw failure("VERSION_CHANGED");
    // A missing flag counts as not approved.
    if (options.requireApproved && !file.approved) throw failure("FILE_NOT_APPROVED");
    const bytes = file.decoded?.bytes ?? options.decodeBase64(file.content);
    const sha256 = file.decoded?.sha256 ?? options.sha256Hex(bytes);
    // Only the declared digest is lowercased, so `sha256Hex` has to return lowercase hex.
    if (sha256 !== file.sha256.toLowerCase()) throw failure("DIGEST_MISMATCH");
    return { path, mediaType: file.mediaType, sha256, size: bytes.length, bytes };
  });
  // Clashes and the manifest concern the set, so they wait until the path of the last file is
  // normalized.
  const paths = resources.map(({ path }) => path);
  if (hasSkillPathClash(paths)) throw failure("PATH_INVALID");
  if (!paths.some(isSkillManifestPath)) throw failure("MANIFEST_MISSING");
  return resources;
}
