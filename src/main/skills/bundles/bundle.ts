/*
 * Holds the steps that make a consistent skill out of a list of files: check paths, move the root
 * to the manifest, read name and description, and refuse clashing paths. `normalizeUploadedRoot`
 * has to run before `completeBundle`, which looks for the manifest at the top. The files are not
 * changed in place; a changed one is a new object.
 */
import {
  hasSkillPathClash,
  importMediaType,
  isSkillManifestPath,
  normalizeSkillResourcePath,
  type SkillFileInput,
} from "@corvane/client-sdk/skills/files.ts";
import { withUtf8Markdown } from "@corvane/client-sdk/skills/markdownFiles.ts";
import { isValidSkillName, readSkillManifest, toSkillName } from "@corvane/client-sdk/skills/manifest.ts";

export interface BundleFile extends SkillFileInput {
  readonly approved: true;
}

export interface SkillBundle {
  readonly name: string;
  readonly description: string;
  readonly files: BundleFile[];
}

export const MANIFEST_MISSING = "DESKTOP_SKILL_MANIFEST_MISSING";
export const MULTIPLE_MANIFESTS = "DESKTOP_SKILL_MULTIPLE_MANIFESTS";
const NAME_INVALID = "DESKTOP_SKILL_NAME_INVALID";

export const safeImportPath = (path: string): string =>
  normalizeSkillResourcePath(path, "DESKTOP_SKILL_PATH_INVALID");

export const bundleFile = (
  path: string,
  bytes: Uint8Array,
  mediaType = importMediaType(path),
): BundleFile => ({
  path,
  content: bytes.toBase64(),
  mediaType,
  approved: true,
});

/** For a name as the user typed it. */
export function validateName(name: string): void {
  if (!isValidSkillName(name)) throw new Error(NAME_INVALID);
}

/** For a name that a bundle gives. */
export function cleanSkillName(text: string): string {
  const name = toSkillName(text);
  if (name === "") throw new Error(NAME_INVALID);
  return name;
}

/**
 * The slash is required, so a manifest at the top does not match.
 */
export const isNestedManifestPath = (path: string): boolean => path.toLowerCase().endsWith("/skill.md");

/** Lets a user choose the folder above a skill, or zip a skill inside a folder. */
export function normalizeUploadedRoot(files: BundleFile[]): BundleFile[] {
  const paths = files.map(({ path }) => path);
  if (paths.some(isSkillManifestPath)) return files;
  const depthOf = (path: string) => path.split("/").length;
  // The shallowest manifest marks the root. With "my/SKILL.md" (depth 2) and "my/sub/SKILL.md"
  // (depth 3), "my/" is removed and the other stays as "sub/SKILL.md". Two at the same least depth
  // leave no clear root.
  const [manifest, next] = paths
    .filter(isNestedManifestPath)
    .toSorted((one, other) => depthOf(one) - depthOf(other));
  // Left as it is; `skillMetadata` reports the missing manifest later.
  if (manifest === undefined) return files;
  if (next !== undefined && depthOf(next) === depthOf(manifest)) throw new Error(MULTIPLE_MANIFESTS);
  const prefix = manifest.slice(0, manifest.lastIndexOf("/") + 1);
  // Files outside the root keep their paths and may now clash: "top/a.txt" becomes "a.txt" beside
  // an existing "a.txt". `completeBundle` catches that.
  return files.map((file) =>
    file.path.startsWith(prefix) ? { ...file, path: safeImportPath(file.path.slice(prefix.length)) } : file,
  );
}

export function skillMetadata(files: readonly BundleFile[], fallback: string): Omit<SkillBundle, "files"> {
  const [manifest, ...others] = files.filter(({ path }) => isSkillManifestPath(path));
  if (!manifest) throw new Error(MANIFEST_MISSING);
  if (others.length > 0) throw new Error(MULTIPLE_MANIFESTS);
  const { name, description } = readSkillManifest(Buffer.from(manifest.content, "base64").toString());
  // The extension goes first, then the folders, with either kind of slash: "skills\tool.ZIP" gives
  // "tool".
  const fallbackName = fallback
    .replace(/\.(?:zip|md)$/i, "")
    .split(/[\\/]/)
    .at(-1);
  // The manifest's name wins over the file's. An empty string counts as no name, hence `||` and
  // not `??`.
  return { name: cleanSkillName(name || fallbackName || "imported-skill"), description };
}

function inUtf8(file: BundleFile): BundleFile {
  const bytes = Buffer.from(file.content, "base64");
  const known = withUtf8Markdown(file.path, file.mediaType, bytes);
  // The same buffer coming back means nothing was converted, so the file needs no new encoding.
  return known === bytes ? file : { ...file, content: known.toBase64() };
}

export function completeBundle(given: readonly BundleFile[], fallbackName: string): SkillBundle {
  // Has to come before the metadata, which is decoded as UTF-8.
  const files = given.map(inUtf8);
  const metadata = skillMetadata(files, fallbackName);
  // Paths clash if they differ just in case, or if one is a file where another needs a folder,
  // such as "a" and "a/b".
  if (hasSkillPathClash(files.map(({ path }) => path))) throw new Error("DESKTOP_SKILL_DUPLICATE_PATH");
  return { ...metadata, files };
}
