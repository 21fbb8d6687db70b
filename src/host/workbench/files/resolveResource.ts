import { access, constants, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { hasControlCharacter, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import { currentWorkbenchAccess, workbenchOwnerDirectory } from "../../../main/identity/ownerAccess.ts";
import { isInside, relativeSlashPath } from "../../files/containment.ts";
import { hasCode } from "../../files/durable.ts";
import { HIDDEN_AREA, workbenchAttachmentRoot } from "./places.ts";

export interface ResolvedWorkbenchResource {
  readonly name: string;
  /** The absolute real path. */
  readonly path: string;
  /** From the real working directory, with "/" separators. */
  readonly relativePath: string;
  readonly size: number;
}

const INVALID = "WORKBENCH_RESOURCE_INVALID";
const UNAVAILABLE = "WORKBENCH_RESOURCE_UNAVAILABLE";
const SCOPE_DENIED = "WORKBENCH_RESOURCE_SCOPE_DENIED";
const MAX_PATH_LENGTH = 4096;

const OWNER_DIRECTORIES =
  "owners-v1|sessions|thread-goals|attachments|agent-graphs|loops|tasks|subagents|teammates|mailboxes|background|jobs|artifacts";
/** The parts of the hidden area that belong to one owner or another. */
const OWNER_INTERNAL = new RegExp(
  String.raw`^\.corvane-agentic[\\/](?:(?:${OWNER_DIRECTORIES})(?:[\\/]|$)|(?:memory\.jsonl|goal\.json)(?:\.|$))`,
  "i",
);

function requestedPath(input: string): string {
  let requested = input.trim();
  try {
    if (/^file:/i.test(requested)) requested = fileURLToPath(requested);
  } catch {
    throw new Error(INVALID);
  }
  if (!requested || requested.length > MAX_PATH_LENGTH || hasControlCharacter(requested))
    throw new Error(INVALID);
  return requested;
}

/** The path of a `file:` URL without credentials; fails for every other URI. */
export function localFilePath(uri: string): string {
  const url = URL.parse(uri);
  if (url?.protocol !== "file:" || url.username || url.password) throw new Error(INVALID);
  return fileURLToPath(url);
}

/** Pages and stored records may name an attachment without its owner: it is then the bound owner's. */
export function ownedWorkbenchAttachmentPath(root: string, input: string): string {
  if (!currentWorkbenchAccess() || path.isAbsolute(input)) return input;
  const [hidden, area, id, ...rest] = input.split(/[\\/]+/);
  if (hidden !== HIDDEN_AREA || area !== "attachments" || !isUuid(id)) return input;
  if (rest.length === 0 || rest.some((segment) => /^\.{0,2}$/.test(segment))) return input;
  return path.join(workbenchAttachmentRoot(root), id, ...rest);
}

function isOtherOwnersState(root: string, file: string): boolean {
  const owner = currentWorkbenchAccess()?.owner;
  if (!owner || !OWNER_INTERNAL.test(path.relative(root, file))) return false;
  const ownPlaces = [
    workbenchAttachmentRoot(root),
    workbenchOwnerDirectory(path.join(root, HIDDEN_AREA), owner),
  ];
  return !ownPlaces.some((place) => isInside(place, file));
}

/** Resolves a path or `file:` URL from outside to a readable regular file inside the working directory. */
export async function resolveWorkbenchResource(
  cwd: string,
  input: string,
): Promise<ResolvedWorkbenchResource> {
  const requested = requestedPath(input);
  const root = await realpath(cwd);
  const wanted = path.resolve(root, ownedWorkbenchAttachmentPath(root, requested));
  if (isOnOtherComputer(root, wanted)) throw new Error(SCOPE_DENIED);
  const file = await realpath(wanted).catch((error: unknown) => {
    throw hasCode(error, "ENOENT", "ENOTDIR", "EACCES", "EPERM") ? new Error(UNAVAILABLE) : error;
  });
  if (!isInside(root, file) || isOtherOwnersState(root, file)) throw new Error(SCOPE_DENIED);
  const [status] = await Promise.all([stat(file), access(file, constants.R_OK)]).catch(() => []);
  if (!status?.isFile()) throw new Error(UNAVAILABLE);
  return {
    name: path.basename(file),
    path: file,
    relativePath: relativeSlashPath(root, file),
    size: status.size,
  };
}

/** Notes and archives may embed a task's products and attachments, never the workbench's own state. */
export async function resolvePersonalWikiReferencedFile(
  cwd: string,
  input: string,
): Promise<ResolvedWorkbenchResource> {
  const resource = await resolveWorkbenchResource(cwd, input);
  if (/^\.corvane-agentic\/(?!(?:delegated-)?deliveries\/|attachments\/)/i.test(resource.relativePath)) {
    throw new Error(SCOPE_DENIED);
  }
  return resource;
}
