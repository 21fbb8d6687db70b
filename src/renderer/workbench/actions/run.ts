import { CONTEXT_ID_PATTERN } from "@corvane/client-sdk/desensitization/governanceSchemas.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import {
  CLOUD_WORKBENCH_BOOKMARK_PREFIX,
  cloudWorkbenchSessionDirectory,
} from "@corvane/client-sdk/workbench/cloudSessions.ts";
import {
  hasLocalGrant,
  isDesktopRemoteWorkbenchDirectory,
  type WorkbenchDirectory,
} from "@corvane/client-sdk/workbench/directory.ts";
import type {
  LocalWorkbenchSession,
  RecoverySettings,
  WorkbenchRunRequest,
} from "@corvane/product-ui/workbench/types.ts";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import { hasWorkbenchErrorCode } from "../errors.ts";
import type { WorkbenchInitialization } from "../initialization.ts";
import { directoryRequest, mapDirectory, mapWorkbenchSession, toDirectory } from "../mapping.ts";

const TAKEN_OVER = "WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT";

type Bridge = Pick<DesktopBridgeApi, "directories" | "workbench">;
export type ContinuationCache = Map<string, WorkbenchDirectory>;

const cacheKey = ({ path, authorizationId, binding }: WorkbenchDirectory) =>
  JSON.stringify([path, authorizationId, binding]);

/**
 * A local directory in which to go on. A logical path is never granted as it is: a remote session gets a
 * managed folder, and a project needs a stored grant or the user's choice of that same path.
 */
export async function desktopWorkbenchContinuationDirectory(
  directories: Bridge["directories"],
  cache: ContinuationCache,
  directory: WorkbenchDirectory,
): Promise<WorkbenchDirectory> {
  const known = hasLocalGrant(directory) ? directory : cache.get(cacheKey(directory));
  if (known) return known;
  const resolved = isDesktopRemoteWorkbenchDirectory(directory)
    ? mapDirectory(await directories.createManaged(), "conversation")
    : mapDirectory(await directories.pick(directory.path), directory.binding);
  if (!resolved) throw new Error("WORKBENCH_DIRECTORY_SELECTION_CANCELLED");
  cache.set(cacheKey(directory), resolved);
  return resolved;
}

/** As another device's conversation names its own. */
const remoteDirectory = (sessionId: string): WorkbenchDirectory => ({
  path: cloudWorkbenchSessionDirectory(sessionId),
  authorizationId: CLOUD_WORKBENCH_BOOKMARK_PREFIX + sessionId,
  binding: "conversation",
});

interface RunContext {
  readonly bridge: Bridge;
  readonly workspaceId: string;
  readonly initialization: WorkbenchInitialization;
  readonly continuations: ContinuationCache;
  /** Says why a folder is about to be asked for. */
  readonly explainPicker: (reason: unknown) => void;
}

/** Starts a run, and tries once more when the directory's grant has lapsed or the folder is gone. */
export async function runWorkbenchSession(
  { bridge, workspaceId, initialization, continuations, explainPicker }: RunContext,
  request: WorkbenchRunRequest,
): Promise<LocalWorkbenchSession> {
  const { directory, assistantConversation, sensitivePromptConfirmed, ...fields } = request;
  const resolve = () => desktopWorkbenchContinuationDirectory(bridge.directories, continuations, directory);
  const attempt = async (place: WorkbenchDirectory, changes?: Partial<typeof fields>) =>
    mapWorkbenchSession(
      await bridge.workbench.run(
        present({
          ...fields,
          ...changes,
          ...directoryRequest(workspaceId, place),
          directoryBinding: place.binding,
          assistantConversation: assistantConversation || undefined,
          sensitivePromptConfirmed: sensitivePromptConfirmed || undefined,
        }),
      ),
    );

  let resolved: WorkbenchDirectory | undefined;
  try {
    const session = await attempt((resolved = await resolve()));
    continuations.clear();
    return session;
  } catch (error) {
    initialization.invalidateEnvironment();
    initialization.invalidateCatalogs();
    // The message returns to its field with its files, which lie in this directory.
    if (resolved && fields.resumeSessionId && hasWorkbenchErrorCode(error, TAKEN_OVER))
      continuations.set(cacheKey(remoteDirectory(fields.resumeSessionId)), resolved);
    const lapsed = hasWorkbenchErrorCode(error, "DIRECTORY_SCOPE_DENIED");
    const gone = !lapsed && hasWorkbenchErrorCode(error, "DIRECTORY_UNAVAILABLE");
    if (lapsed || gone) continuations.delete(cacheKey(directory));
    if (lapsed ? !resolved : !gone || fields.resumeSessionId === undefined) throw error;

    const remote = isDesktopRemoteWorkbenchDirectory(directory);
    if ((gone || remote) && fields.attachmentIds.length > 0)
      throw new Error("WORKBENCH_ATTACHMENT_RESELECT_REQUIRED", { cause: error });
    // No folder on this machine has a remote session's path, so there is nothing to pick.
    if (remote) return attempt(await resolve());
    explainPicker(error);
    const picked = await (lapsed ? bridge.directories.pick(directory.path) : bridge.directories.pick());
    if (!picked) throw error;
    // In another folder the message starts a new task.
    const asNewTask = {
      sessionId: fields.clientMessageId,
      resumeSessionId: undefined,
      expectedClarificationId: undefined,
      delivery: undefined,
    };
    return attempt(toDirectory(picked, directory.binding), lapsed ? {} : asNewTask);
  }
}

/** Runs a failed session's turn again. Null when the user cancels the choice of a folder. */
export async function recoverWorkbenchSession(
  { directories, workbench }: Bridge,
  sessionId: string,
  currentDirectory: WorkbenchDirectory | undefined,
  { assistantConversation, model, reasoningEffort }: RecoverySettings = {},
): Promise<LocalWorkbenchSession | null> {
  const directory = currentDirectory ?? mapDirectory(await directories.pick());
  if (!directory) return null;
  const contextId = `session:${sessionId}`;
  const request = present({
    sessionId,
    directory: directory.path,
    directoryBookmark: directory.authorizationId,
    // Its attachments are prepared again, under the conversation's policy.
    desensitizationContextId: CONTEXT_ID_PATTERN.test(contextId) ? contextId : undefined,
    assistantConversation: assistantConversation || undefined,
    model,
    reasoningEffort: model && reasoningEffort,
  });
  return mapWorkbenchSession(await workbench.recover(request));
}
