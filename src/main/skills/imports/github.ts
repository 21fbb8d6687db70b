/*
 * Builds skill bundles from GitHub repositories, either a whole skill folder or just a manifest.
 * For a repository link it settles the branch, lists the tree, picks the one folder that holds the
 * skill, and checks count and listed sizes before downloading its files in parallel. Links from
 * the directory site skip the listing and try a fixed series of folders for the manifest. Content
 * is fetched through the remote, which applies the host checks, the size limit and the mirror
 * fallback.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  importMediaType,
  isSkillManifestPath,
  isSkillUploadSystemPath,
  SKILL_MANIFEST,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_FILES,
  skillUploadFileByteLimit,
} from "@corvane/client-sdk/skills/files.ts";
import { SKILL_IMPORT_HOSTS as HOSTS } from "@corvane/client-sdk/skills/importSources.ts";
import { isCount, isRecord, valueAt } from "@corvane/client-sdk/validation/values.ts";
import {
  bundleFile,
  completeBundle,
  isNestedManifestPath,
  MANIFEST_MISSING,
  MULTIPLE_MANIFESTS,
  safeImportPath,
  type BundleFile,
  type SkillBundle,
} from "../bundles/bundle.ts";
import { pathSegments, REMOTE_NOT_FOUND, type Remote } from "./remote.ts";

const URL_INVALID = "DESKTOP_SKILL_GITHUB_URL_INVALID";
/**
 * Git stores a symbolic link as a blob whose content is the target's path, so downloading it would
 * give that path as the file's text.
 */
const SYMBOLIC_LINK_MODE = "120000";
const MAX_PARALLEL_DOWNLOADS = 6;

interface Repository {
  readonly owner: string;
  readonly name: string;
}

interface TreeFile {
  readonly path: string;
  readonly size: number;
  readonly isLink: boolean;
}

/**
 * A "/" inside a part is encoded as well: the branch "fix/a" becomes "fix%2Fa". Paths whose
 * folders must stay separate are split before they are passed in.
 */
const encodePath = (...parts: readonly string[]) => parts.map(encodeURIComponent).join("/");

const githubRawFileUrl = ({ owner, name }: Repository, branch: string, path: string) =>
  `https://${HOSTS.githubRaw}/${encodePath(owner, name, branch, ...path.split("/"))}`;

const repositoryUrl = ({ owner, name }: Repository) =>
  `https://${HOSTS.githubApi}/repos/${encodePath(owner, name)}`;

/**
 * Decoding comes after splitting, so an encoded "/" stays inside its segment. A malformed escape
 * such as "%zz" throws, and is reported under the caller's code.
 */
function decodedSegments(url: URL, code: string): string[] {
  try {
    return pathSegments(url).map(decodeURIComponent);
  } catch (cause) {
    throw new Error(code, { cause });
  }
}

async function githubDefaultBranch(remote: Remote, repository: Repository): Promise<string> {
  // Any failure here, such as a rate limit or an unreadable answer, leads to "main". A wrong guess
  // shows up later, when the tree or the manifest can't be fetched.
  const branch = valueAt(
    await remote.fetchJson(repositoryUrl(repository)).catch(() => undefined),
    "default_branch",
  );
  return typeof branch === "string" && branch !== "" ? branch : "main";
}

/**
 * Gives a list of one or none, so that flatMap drops unusable entries. A missing size counts as 0
 * and is made up for by the check on received bytes. The mirror's list is read without modes, so
 * none of its files count as links.
 */
const treeFile = (path: unknown, size: unknown, mode?: unknown): TreeFile[] =>
  typeof path === "string" && path !== ""
    ? [
        {
          path: path.replace(/^\/+/, ""),
          size: isCount(size) ? size : 0,
          isLink: mode === SYMBOLIC_LINK_MODE,
        },
      ]
    : [];

/** The mirror lists the files when the API is rate-limited or cuts its list short. */
async function githubRepositoryTree(
  remote: Remote,
  repository: Repository,
  branch: string,
): Promise<TreeFile[]> {
  const treeUrl = `${repositoryUrl(repository)}/git/trees/${encodePath(branch)}?recursive=1`;
  // A failed request is handled like a truncated list: both move on to the mirror. A failure of
  // the mirror isn't caught, and ends the import.
  const response = await remote.fetchJson(treeUrl).catch(() => undefined);
  const tree = valueAt(response, "tree");
  if (Array.isArray(tree) && valueAt(response, "truncated") !== true) {
    return tree
      .filter(isRecord)
      .flatMap(({ type, path, size, mode }) => (type === "blob" ? treeFile(path, size, mode) : []));
  }
  const version = `${encodePath(repository.owner, repository.name)}@${encodePath(branch)}`;
  const files = valueAt(
    await remote.fetchJson(`https://${HOSTS.mirrorApi}/v1/package/gh/${version}/flat`),
    "files",
  );
  if (!Array.isArray(files)) throw new Error("DESKTOP_SKILL_GITHUB_TREE_INVALID");
  return files.filter(isRecord).flatMap(({ name, size }) => treeFile(name, size));
}

/** The skill's folder with a closing "/", or "" for the root. */
function githubSkillDirectory(tree: readonly TreeFile[], linked: string, repositoryName: string): string {
  const manifests = tree
    .map(({ path }) => path)
    .filter((path) => isSkillManifestPath(path) || isNestedManifestPath(path));
  // If several of the folders hold a manifest, the first in the tree's order wins, not the first
  // folder in the argument list.
  const inOneOf = (...folders: string[]) =>
    manifests.find((path) =>
      folders.some((folder) => path.toLowerCase() === `${folder}/skill.md`.toLowerCase()),
    );
  // A folder named in the link must hold a manifest itself; no other folder is tried in its place.
  if (linked !== "") {
    if (!inOneOf(linked)) throw new Error(MANIFEST_MISSING);
    return `${linked}/`;
  }
  // A manifest at the root makes the whole repository the skill, even if nested manifests exist.
  if (manifests.some(isSkillManifestPath)) return "";
  const preferred = inOneOf(
    ...["skills", ".agents/skills", ".claude/skills"].map((root) => `${root}/${repositoryName}`),
  );
  const manifest = preferred ?? manifests[0];
  if (manifest === undefined) throw new Error(MANIFEST_MISSING);
  // A single manifest is accepted wherever it lies. With two or more and no preferred folder the
  // choice would be arbitrary, so the import stops.
  if (!preferred && manifests.length > 1) throw new Error(MULTIPLE_MANIFESTS);
  // Cuts after the last "/": "skills/tools/SKILL.md" gives "skills/tools/".
  return manifest.slice(0, manifest.lastIndexOf("/") + 1);
}

function parseGitHubLink(url: URL): { repository: Repository; branch?: string; folder: string } {
  // For "/acme/tools/tree/main/skills/pdf" the owner is "acme", the name "tools", the branch
  // "main" and the folder "skills/pdf".
  const [owner, repositoryName = "", kind, branch, ...rest] = decodedSegments(url, URL_INVALID);
  const name = repositoryName.replace(/\.git$/, "");
  if (!owner || !name) throw new Error(URL_INVALID);
  const repository = { owner, name };
  if (kind === undefined) return { repository, folder: "" };
  if (kind !== "tree" && kind !== "blob") throw new Error("DESKTOP_SKILL_GITHUB_PATH_INVALID");
  if (branch === undefined) throw new Error("DESKTOP_SKILL_GITHUB_BRANCH_MISSING");
  // For a file link, pop also takes the file name off, so what remains in the list is the
  // manifest's folder.
  if (kind === "blob" && !isSkillManifestPath(rest.pop() ?? ""))
    throw new Error("DESKTOP_SKILL_GITHUB_FILE_INVALID");
  return { repository, branch, folder: rest.join("/") };
}

/** Returns a check for each file in turn. */
function sizeBudget(): (path: string, size: number) => void {
  let total = 0;
  return (path, size) => {
    // Sizes equal to a limit pass, here and for the total below.
    if (size > skillUploadFileByteLimit(importMediaType(path)))
      throw new Error(`DESKTOP_SKILL_FILE_TOO_LARGE:${path}`);
    total += size;
    if (total > SKILL_UPLOAD_MAX_BUNDLE_BYTES) throw new Error("DESKTOP_SKILL_REMOTE_BUNDLE_TOO_LARGE");
  };
}

export async function downloadGitHubSkill(remote: Remote, url: URL): Promise<SkillBundle> {
  const { repository, folder, ...link } = parseGitHubLink(url);
  const branch = link.branch ?? (await githubDefaultBranch(remote, repository));
  const tree = await githubRepositoryTree(remote, repository, branch);
  const prefix = githubSkillDirectory(tree, folder, repository.name);
  // The prefix ends in "/", so "skills/tools/" doesn't take in "skills/tools-old/a.md". The full
  // path is kept as the source for the download, while the bundle gets the path relative to the
  // skill's folder. Sorting puts the manifest first and the rest by path, whatever order the list
  // came in.
  const entries = tree
    .filter(({ path, isLink }) => !isLink && path.startsWith(prefix))
    .map(({ path, size }) => ({ source: path, size, path: safeImportPath(path.slice(prefix.length)) }))
    .filter(({ path }) => !isSkillUploadSystemPath(path))
    .toSorted(
      (one, other) =>
        Number(isSkillManifestPath(other.path)) - Number(isSkillManifestPath(one.path)) ||
        one.path.localeCompare(other.path, "en"),
    );
  if (entries.length < 1 || entries.length > SKILL_UPLOAD_MAX_FILES) {
    throw new Error("DESKTOP_SKILL_REMOTE_FILE_COUNT_INVALID");
  }
  // Refuses a skill that is too large by its listed sizes before any file is downloaded.
  const checkListed = sizeBudget();
  for (const { path, size } of entries) checkListed(path, size);

  // Needs its own total, as the first check has already added up the listed sizes. Counting real
  // bytes covers files whose size was missing from the list.
  const checkReceived = sizeBudget();
  const files: BundleFile[] = [];
  // Shared by the workers. A generator, so that the first failure ends it for all of them.
  const queue = (function* () {
    yield* entries.entries();
  })();
  async function download(): Promise<void> {
    for (const [index, { source, path }] of queue) {
      const bytes = await remote.fetchLimited(githubRawFileUrl(repository, branch, source));
      checkReceived(path, bytes.length);
      // Stored by index, because downloads finish in any order and the sorted order has to
      // survive.
      files[index] = bundleFile(path, bytes);
    }
  }
  // The workers take files from the same queue until it is empty, so a slow file holds up just one
  // of them. When this resolves, every entry has been stored.
  await Promise.all(Array.from({ length: MAX_PARALLEL_DOWNLOADS }, download));
  return completeBundle(files, repository.name);
}

/**
 * The content is stored under the manifest's name, whatever the file is called at its address.
 */
export const bundleFromSingleFile = async (
  remote: Remote,
  address: string,
  fallback: string,
): Promise<SkillBundle> =>
  completeBundle([bundleFile(SKILL_MANIFEST, await remote.fetchLimited(address))], fallback);

/** The directory site names a repository and a skill; only the manifest is imported. */
export async function downloadSkillsShSkill(remote: Remote, url: URL): Promise<SkillBundle> {
  const invalid = "DESKTOP_SKILL_SKILLS_SH_URL_INVALID";
  const [owner, name, skill, ...rest] = decodedSegments(url, invalid);
  if (!owner || !name || !skill || rest.length > 0) throw new Error(invalid);
  const branch = await githubDefaultBranch(remote, { owner, name });
  // The order is the priority: the first folder with a manifest is taken, and the root comes last.
  for (const folder of [
    `skills/${skill}/`,
    `.claude/skills/${skill}/`,
    `plugin/skills/${skill}/`,
    `${skill}/`,
    "",
  ]) {
    try {
      const address = githubRawFileUrl({ owner, name }, branch, folder + SKILL_MANIFEST);
      const bundle = await bundleFromSingleFile(remote, address, skill);
      // The root manifest may belong to a different skill, so it counts only if its name matches
      // the one in the link, ignoring case. Elsewhere the folder's name is evidence enough.
      if (folder !== "" || bundle.name.toLowerCase() === skill.toLowerCase()) return bundle;
    } catch (failure) {
      // Only a missing file moves the search on. A timeout or a server error says nothing about
      // whether the file exists, so it ends the import.
      if (failureText(failure) !== REMOTE_NOT_FOUND) throw failure;
    }
  }
  throw new Error("DESKTOP_SKILL_SKILLS_SH_NOT_FOUND");
}
