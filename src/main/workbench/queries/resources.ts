/*
 * Checks a request for a file against the directory or session it names and hands the result to
 * the resource port. Operations and previews alike first demand the port, then take the working
 * directory, bookmark and path from authorizeResourceRequest. A bookmark with the cloud prefix
 * goes a stricter way: the path must match one recorded in this computer's own copy of the
 * session. If that ends in null, a preview returns null while the other operations throw.
 */
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  CLOUD_WORKBENCH_BOOKMARK_PREFIX,
  cloudWorkbenchSessionDirectory,
} from "@corvane/client-sdk/workbench/cloudSessions.ts";
import { isPlatformCopyPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import { readExecutionToolImagePaths } from "@corvane/client-sdk/workItems/toolImages.ts";
import type { WorkbenchResourceRequest } from "../../../shared/workbench/inputs.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { authorizeRequestDirectory } from "../engine/resolvers.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import type { WorkbenchResourcePort } from "../filePorts.ts";
import { attachmentsOf } from "./archive.ts";

export interface AuthorizedResource {
  readonly cwd: string;
  readonly bookmark: string;
  readonly path: string;
}

const withSlashes = (path: string) => path.replaceAll("\\", "/");

/** The recorded path that a request means. A path that arrives from the cloud never grants a new local read. */
export function localWorkbenchResourcePath(
  { promptAttachments = [], history }: StoredWorkbenchSession,
  requestedPath: string,
): string | undefined {
  // Both sides are compared with forward slashes, so a request for out/a.txt finds a recorded
  // out\a.txt. The recorded spelling is returned, not the requested one.
  const requested = withSlashes(requestedPath);
  for (const { id, name, path, relativePath = name } of [
    ...promptAttachments,
    ...history.flatMap(attachmentsOf),
  ]) {
    // Skipped before either comparison, so such an attachment cannot be reached by its id either.
    if (path === undefined || isPlatformCopyPath(path)) continue;
    // An attachment can be asked for by its recorded path or by the place of its copy. With id 7,
    // name a.txt and no relativePath, .corvane-agentic/attachments/7/a.txt also yields the
    // recorded path.
    if (requested === withSlashes(path) || requested === `.corvane-agentic/attachments/${id}/${relativePath}`)
      return path;
  }
  // Reached only when no attachment matched. The iterator is lazy, so tool outputs are read one
  // entry at a time until a path fits.
  return history
    .values()
    .flatMap((entry) => {
      if (entry.kind !== "tool" || entry.toolCall.status !== "completed") return [];
      return readExecutionToolImagePaths(entry.toolCall.output, entry.toolCall.content, entry.toolCall.input);
    })
    .find((path) => withSlashes(path) === requested);
}

/** `null` for a file of a cloud session that its local copy does not know. */
export async function authorizeResourceRequest(
  engine: WorkbenchEngine,
  request: WorkbenchResourceRequest,
): Promise<AuthorizedResource | null> {
  const { workspaceId, directory, directoryBookmark: bookmark } = request;
  if (!bookmark.startsWith(CLOUD_WORKBENCH_BOOKMARK_PREFIX)) {
    return { cwd: await authorizeRequestDirectory(engine, request), bookmark, path: request.path };
  }
  const sessionId = bookmark.slice(CLOUD_WORKBENCH_BOOKMARK_PREFIX.length);
  const owner = currentWorkbenchAccess()?.owner;
  // The directory must be the one derived from the bookmark's id, so the bookmark of one session
  // cannot be paired with the directory of another. Without a current owner the first test already
  // fails.
  if (
    owner?.workspaceId !== workspaceId ||
    !isUuid(sessionId) ||
    directory !== cloudWorkbenchSessionDirectory(sessionId)
  ) {
    throw new Error("WORKBENCH_RESOURCE_SCOPE_DENIED");
  }
  const local = await engine.sessions.loadLocalResourceSession?.(sessionId);
  // A session that was not found fails the id test, since undefined differs from sessionId. These
  // cases give null instead of the scope error above.
  if (
    local?.id !== sessionId ||
    local.remoteRecord ||
    local.workspaceId !== workspaceId ||
    !sameWorkbenchOwner(owner, local.ownerScope)
  )
    return null;
  const path = localWorkbenchResourcePath(local, request.path);
  if (path === undefined) return null;
  // What is approved comes from the local record and not from the request, and it must be approved
  // before the next call authorizes it.
  engine.directories.approve({ path: local.directory, bookmark: local.directoryBookmark });
  return {
    cwd: await engine.directories.authorizeDirectory(local.directory, local.directoryBookmark),
    bookmark: local.directoryBookmark,
    path,
  };
}

const resourceUnavailable = () => new Error("WORKBENCH_RESOURCE_UNAVAILABLE");

function requireResourcePort({ ports }: WorkbenchEngine): WorkbenchResourcePort {
  if (!ports.resourcePort) throw resourceUnavailable();
  return ports.resourcePort;
}

type Operation = "open" | "copy" | "reveal" | "save" | "version" | "readForKnowledge" | "resolve";

/**
 * The type parameter ties the result to the operation named. The cast is needed because TypeScript
 * does not narrow the port's methods by a generic key.
 */
export async function callResourcePort<Name extends Operation>(
  engine: WorkbenchEngine,
  operation: Name,
  request: WorkbenchResourceRequest,
): Promise<Awaited<ReturnType<WorkbenchResourcePort[Name]>>> {
  const port = requireResourcePort(engine);
  const resource = await authorizeResourceRequest(engine, request);
  if (!resource) throw resourceUnavailable();
  return (await port[operation](resource.cwd, resource.bookmark, resource.path)) as Awaited<
    ReturnType<WorkbenchResourcePort[Name]>
  >;
}

/** Whether a conversation that sends files only redacted works in this directory. */
async function isRedacted(engine: WorkbenchEngine, workspaceId: string, directories: readonly string[]) {
  const cached = engine.records.cachedIn(workspaceId).map(({ head }) => head);
  const stored = await engine.sessions.list(workspaceId, undefined, { directories });
  // The directories are tested again here because the cached heads were picked by workspace alone.
  return [...cached, ...stored].some(
    ({ directory, desensitizationEnabled }) => desensitizationEnabled && directories.includes(directory),
  );
}

export async function previewResource(engine: WorkbenchEngine, request: WorkbenchResourceRequest) {
  const port = requireResourcePort(engine);
  const resource = await authorizeResourceRequest(engine, request);
  if (!resource) return null;
  const { workspaceId, directory } = request;
  const { cwd, bookmark, path } = resource;
  // For a cloud session the requested directory and the authorized one differ, so a redacted
  // conversation in either counts.
  return port.preview(
    workspaceId,
    cwd,
    bookmark,
    path,
    await isRedacted(engine, workspaceId, [directory, cwd]),
  );
}
