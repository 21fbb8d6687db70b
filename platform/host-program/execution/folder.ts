import { existsSync } from "node:fs";
import { mkdir, realpath, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import type {
  ExecutionAssignment,
  ExecutionInput,
  ExecutionSkill,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { DEVELOPMENT_PACKAGE_NAME, REPOSITORY_FOLDER } from "@corvane/client-sdk/quickCreate/development.ts";
import { workbenchOwnerKey } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isCount, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { EXECUTION_NOTES, startApprovalsFolder } from "@corvane/node/executionFolders.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { persist } from "../worker/runner.ts";
import type { Lease } from "./lease.ts";
import { noteFolderUse } from "./retention.ts";
import { unpackRepository, type Repository } from "./repository.ts";
import { digestOf, transfer } from "./transfers.ts";

export const SKILLS_FOLDER = ".skills";
export const INPUTS_FOLDER = "inputs";
/** In code points, of up to four bytes each. */
const MAX_STEM_LENGTH = 55;

export interface PlacedInput extends ExecutionInput {
  readonly path: string;
  /** It was not there when the execution last ran. */
  readonly isNew: boolean;
}

export interface ExecutionFolder {
  /** Where the agent works. The desktop finds it by attempt and fencing token. */
  readonly workspace: string;
  /** The agent runtime's own files, out of the agent's sight. */
  readonly sessionHome: string;
  /** Its owner's, whose later tasks needn't ask again. */
  readonly startApprovals?: string | undefined;
  readonly inputs: readonly PlacedInput[];
  readonly repository?: Repository | undefined;
}

/** Names come from users: this makes one path segment of any of them. */
export function safeName(name: string): string {
  const cleaned = name.replace(/[\p{Cc}/\\:*?"<>|]/gu, "_").replace(/[. ]+$/, "") || "_";
  const [, stem = cleaned, extension = ""] = /^(.+)(\.\w{1,12})$/.exec(cleaned) ?? [];
  return Array.from(stem).slice(0, MAX_STEM_LENGTH).join("") + extension;
}

async function writeSkill(workspace: string, { name, files }: ExecutionSkill): Promise<void> {
  const folder = path.join(workspace, SKILLS_FOLDER, safeName(name));
  for (const { path: relative, content, encoding } of files) {
    const file = path.resolve(folder, relative);
    if (!file.startsWith(folder + path.sep)) throw new Error("EXECUTION_SKILL_PATH_INVALID");
    await mkdir(path.dirname(file), { recursive: true });
    const mode = relative.includes("scripts/") ? 0o700 : 0o600;
    await writeFile(file, content, { encoding: encoding ?? "utf8", mode });
  }
}

async function download(
  lease: Lease,
  input: ExecutionInput,
  file: string,
  signal: AbortSignal,
): Promise<void> {
  const { runner, attemptId, reference } = lease;
  await persist(async () => {
    const { contentUri } = await runner.client.grantExecutionInputV2(
      ...runner.identity,
      attemptId,
      input.fileId,
      reference,
      { signal },
    );
    await transfer(runner, contentUri, { signal }, ({ body }) => writeFile(file, body ?? ""));
  }, signal);
  if ((await digestOf(file)) !== input.sha256) throw new Error("EXECUTION_INPUT_DIGEST_MISMATCH");
  if (input.createdAt) await utimes(file, new Date(), new Date(input.createdAt));
}

/** Creates the generation's folder, or completes it for a resumed execution. */
export async function prepareFolder(
  workspacesRoot: string,
  { attemptId, fencingToken, skills, inputs }: ExecutionAssignment,
  lease: Lease,
  signal: AbortSignal,
): Promise<ExecutionFolder> {
  if (!isUuid(attemptId) || !isCount(fencingToken)) throw new Error("EXECUTION_ASSIGNMENT_INVALID");
  const created = path.join(workspacesRoot, attemptId, String(fencingToken));
  await mkdir(path.join(created, "workspace"), { recursive: true, mode: 0o700 });
  const root = await realpath(created);
  await noteFolderUse(root, "working");
  const { owner } = lease.runner;
  // The desktop removes the folder with its owner.
  if (owner)
    await writeFile(path.join(root, EXECUTION_NOTES.owner), workbenchOwnerKey(owner), { mode: 0o600 });
  const workspace = path.join(root, "workspace");
  for (const skill of skills) await writeSkill(workspace, skill);

  const placed: PlacedInput[] = [];
  const taken = new Set<string>();
  // A changed "2-image.png" is delivered under that name, and has to find it again.
  const reserved = new Set(inputs.map(({ fileName }) => safeName(fileName).toLowerCase()));
  async function place(input: ExecutionInput): Promise<void> {
    const wanted = safeName(input.fileName);
    let name = wanted;
    const isFree = () =>
      !taken.has(name.toLowerCase()) && (name === wanted || !reserved.has(name.toLowerCase()));
    for (let copy = 2; !isFree(); copy += 1) name = `${copy}-${wanted}`;
    taken.add(name.toLowerCase());
    const file = path.join(workspace, INPUTS_FOLDER, name);
    const isNew = !existsSync(file);
    if (isNew) {
      const partial = path.join(root, "download");
      await download(lease, input, partial, signal);
      await mkdir(path.dirname(file), { recursive: true });
      await moveWhenFree(partial, file);
    }
    placed.push({ ...input, path: file, isNew });
  }
  const repositoryPrefix = `${REPOSITORY_FOLDER}/`;
  // What stands before the repository comes from another one.
  const attached = inputs.findIndex(({ fileName }) => fileName === DEVELOPMENT_PACKAGE_NAME);
  const isOfRepository = (input: ExecutionInput) =>
    input.place?.startsWith(repositoryPrefix) === true && inputs.indexOf(input) > attached;
  for (const input of inputs) if (!isOfRepository(input)) await place(input);
  const repository = await unpackRepository(placed, workspace);
  for (const input of inputs.filter(isOfRepository)) {
    const { place: relative = "" } = input;
    const file = path.join(workspace, relative);
    const sha256 = repository?.digests.get(file);
    const isPatched =
      repository?.earlierChanges?.digests[relative.slice(repositoryPrefix.length)] !== undefined;
    // A second copy may lack what others have changed, and what is changed there would be missing from the patch.
    if (sha256 !== input.sha256 && !isPatched) await place(input);
    else if (sha256) placed.push({ ...input, sha256, path: file, isNew: false });
  }
  return {
    workspace,
    sessionHome: path.join(root, "session"),
    startApprovals: owner && startApprovalsFolder(workspacesRoot, workbenchOwnerKey(owner)),
    inputs: placed,
    repository,
  };
}
