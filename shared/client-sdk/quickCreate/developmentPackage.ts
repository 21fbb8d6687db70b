/*
 * Decodes a development package, which is JSON with two file trees that refer to shared contents
 * by SHA-256, and checks its shape, its paths and those references. The scan view is built from
 * the checked package and turns it round, giving each stored content with the paths that use it.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { matching, sha256Hex } from "../validation/schemas.ts";
import { isString, parseJson } from "../validation/values.ts";
import { isCommitId } from "./development.ts";

export const DEVELOPMENT_PACKAGE_FORMAT = "corvane.development-input.v1";
const INVALID = "WORK_DEVELOPMENT_INPUT_INVALID";

/** Stays inside the folder it is unpacked to, and out of Git's own, under whatever name a file system gives that. */
export const isRepositoryPath = (path: unknown): path is string =>
  isString(path) &&
  path.split("/").every((segment) => !/^(?:|[. ]+|\.git[. ]*|git~\d)$|[\\:\p{Cc}\p{Cf}]/iu.test(segment));

const packageSchema = z.lazy(() => {
  const tree = z.array(
    z.object({ path: matching(isRepositoryPath), sha256: sha256Hex, executable: z.boolean() }),
  );
  return z.object({
    format: z.literal(DEVELOPMENT_PACKAGE_FORMAT),
    repositoryRef: z.string(),
    baseCommit: matching(isCommitId),
    baseline: tree,
    workspace: tree,
    /** Base64 by SHA-256, so that a file that both trees hold is stored once. */
    contents: z.record(z.string(), z.string()),
  });
});

export type DevelopmentPackage = z.infer<typeof packageSchema>;

export function parseDevelopmentPackage(bytes: Uint8Array): DevelopmentPackage {
  const parsed = parse(packageSchema, parseJson(new TextDecoder().decode(bytes)), INVALID);
  // The schema checks the trees and the contents apart. This ties them together, so that each tree
  // entry has a content to look up.
  if (
    ![...parsed.baseline, ...parsed.workspace].every(({ sha256 }) => Object.hasOwn(parsed.contents, sha256))
  ) {
    throw new Error(INVALID);
  }
  return parsed;
}

export function parseDevelopmentInputScanContents(bytes: Uint8Array) {
  const { baseline, workspace, contents } = parseDevelopmentPackage(bytes);
  const entries = Map.groupBy([...workspace, ...baseline], ({ sha256 }) => sha256);
  // Goes through the contents and not the trees, so a content that no tree refers to is still
  // returned, with no paths. A file that is the same at one path in both trees gives that path
  // once.
  return Object.entries(contents).map(([sha256, encoded]) => ({
    sha256,
    paths: [...new Set(entries.get(sha256)?.map(({ path }) => path))],
    bytes: Uint8Array.fromBase64(encoded),
  }));
}
