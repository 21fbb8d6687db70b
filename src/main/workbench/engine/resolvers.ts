/*
 * Settles what a turn needs from outside before it runs: an authorised directory, attachments, the
 * requester's context, a wiki search root and a usable CLI. Results from the ports are checked
 * here before they are passed on. Directories, attachments and the CLI are required, so their
 * failures throw coded errors for the caller. The wiki is optional, and its failure is only
 * reported.
 */
import type { RequesterContext } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import { isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { defaultLocale, isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import type { AgenticCliDetection, ReadyAgenticCli } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import type { ConversationReaders } from "../../agentRuntime/executionHost.ts";
import { canReadWorkbenchSession } from "../../identity/ownerAccess.ts";
import type { ResolvedWorkbenchAttachment, WorkbenchAttachmentPort } from "../filePorts.ts";
import type { SessionHead } from "../records/liveSession.ts";
import { hasMessage, report } from "./failures.ts";
import type { WorkbenchEngine } from "./state.ts";
import { personalWikiSearchRoot, requesterContextText, validateReadyCli } from "./validation.ts";

type DirectoryRequest = WorkbenchDirectoryRequest & { readonly resumeSessionId?: string };

/** Whether a stored session proves that the user once granted this directory. */
async function wasGranted(engine: WorkbenchEngine, request: DirectoryRequest): Promise<boolean> {
  const { workspaceId, resumeSessionId } = request;
  // Path and bookmark must both match, so a stored session with the same path but another bookmark
  // proves nothing. For a missing `place` the first comparison already fails, as the requested
  // directory is always a string.
  const isRequested = (place?: Pick<SessionHead, "directory" | "directoryBookmark">) =>
    place?.directory === request.directory && place.directoryBookmark === request.directoryBookmark;
  // The directory of a remote record comes from the cloud, and grants nothing on this machine.
  const proves = (session?: SessionHead) =>
    session?.workspaceId === workspaceId &&
    canReadWorkbenchSession(session) &&
    ((!session.remoteRecord && isRequested(session)) || isRequested(session.projectLink));
  // A resumed session has to prove the grant by itself; other sessions in the workspace aren't
  // consulted for it.
  if (resumeSessionId !== undefined) return proves(await engine.records.loadSummary(resumeSessionId));
  // Records in memory are tried first, and the store is listed only if none of them proves the
  // grant. Listed sessions go through `proves` too, since a matching directory alone isn't enough.
  return (
    engine.records.cachedIn(workspaceId).some(({ head }) => proves(head)) ||
    (await engine.sessions.list(workspaceId, undefined, { directories: [request.directory] })).some(proves)
  );
}

/** Returns the directory's real path. Approvals live in memory, so after a restart stored sessions renew them. */
export async function authorizeRequestDirectory(
  engine: WorkbenchEngine,
  request: DirectoryRequest,
): Promise<string> {
  const { directory: path, directoryBookmark: bookmark } = request;
  try {
    return await engine.directories.authorizeDirectory(path, bookmark);
  } catch (error) {
    // Only a scope denial can be overcome by an earlier grant. Other errors, and a denial without
    // proof, reach the caller unchanged.
    if (!hasMessage(error, "DIRECTORY_SCOPE_DENIED") || !(await wasGranted(engine, request))) throw error;
    engine.directories.approve({ path, bookmark });
    // Asked again after the approval, because the caller needs the path that the authorizer
    // returns. A second failure isn't caught, so there is no loop.
    return engine.directories.authorizeDirectory(path, bookmark);
  }
}

/** Authorises a session's own directory, or another one that is claimed for it. */
export const authorizeSessionDirectory = (
  engine: WorkbenchEngine,
  session: SessionHead,
  { directory, directoryBookmark }: Pick<SessionHead, "directory" | "directoryBookmark"> = session,
): Promise<string> =>
  authorizeRequestDirectory(engine, {
    workspaceId: session.workspaceId,
    directory,
    directoryBookmark,
    resumeSessionId: session.id,
  });

export function requireAttachmentPort({ ports }: WorkbenchEngine): WorkbenchAttachmentPort {
  if (!ports.attachmentPort) throw new Error("WORKBENCH_ATTACHMENT_PICKER_UNAVAILABLE");
  return ports.attachmentPort;
}

export interface AttachmentSelection {
  readonly attachmentIds?: readonly string[];
  readonly desensitizationEnabled?: boolean;
}

export async function resolveAttachments(
  engine: WorkbenchEngine,
  directory: string,
  { attachmentIds: ids = [], desensitizationEnabled }: AttachmentSelection,
): Promise<ResolvedWorkbenchAttachment[]> {
  // Returns before the port is required, so a turn without attachments also works where no
  // attachment port is configured.
  if (ids.length === 0) return [];
  // Duplicates are refused here: the same id given twice makes a set of size 1 against a length of
  // 2.
  if (new Set(ids).size !== ids.length || !ids.every(isUuid)) throw new Error("WORKBENCH_ATTACHMENT_INVALID");
  const attachments = await requireAttachmentPort(engine).resolve(directory, ids, desensitizationEnabled);
  // The answer must match the request by position. For ids A and B, an answer of B, A is refused
  // just like A alone, so callers may pair ids and attachments by index.
  if (attachments.length !== ids.length || attachments.some(({ id }, index) => id !== ids[index])) {
    throw new Error("WORKBENCH_ATTACHMENT_SCOPE_DENIED");
  }
  return attachments;
}

/** Resolved for each turn and never stored. What the user says of themselves isn't for a whole room. */
export async function resolveRequesterContext(
  engine: WorkbenchEngine,
  workspaceId: string,
  readers: ConversationReaders,
): Promise<RequesterContext | undefined> {
  const given = await engine.ports.requesterContextResolver?.resolve(workspaceId);
  if (!given) return undefined;
  // Each text has its own length limit, passed as the second argument. A blank locale becomes
  // undefined, so that `requesterLocale` falls back to the default.
  const context = {
    displayName: requesterContextText(given.displayName, 100, false),
    aboutMe: readers === "room" ? "" : requesterContextText(given.aboutMe, 2000, true),
    enterpriseContext: requesterContextText(given.enterpriseContext, 8000, true),
    locale: requesterContextText(given.locale ?? "", 64, false) || undefined,
  };
  // If every field is blank, the caller gets undefined, the same as when no resolver is
  // configured, and not an empty context.
  return Object.values(context).some(Boolean) ? present(context) : undefined;
}

export const requesterLocale = (context: RequesterContext | undefined): Locale =>
  isSupportedLocale(context?.locale) ? context.locale : defaultLocale;

/** A turn never fails because the wiki is unavailable. */
export async function resolvePersonalWikiSearchRoot(
  engine: WorkbenchEngine,
  workspaceId: string,
): Promise<string | undefined> {
  try {
    // The check of the path runs inside the `try`, so an invalid answer is treated like a failed
    // resolver: the turn goes on without a root.
    return personalWikiSearchRoot(await engine.ports.personalWikiSearchRootResolver?.resolve(workspaceId));
  } catch (error) {
    // Not awaited, as `report` may take up to its timeout of 2000 ms and the turn shouldn't wait
    // for that.
    void report(engine, workspaceId, "WORKBENCH_PERSONAL_WIKI_SEARCH_ROOT_UNAVAILABLE", error);
    return undefined;
  }
}

export async function detectCli(engine: WorkbenchEngine): Promise<AgenticCliDetection> {
  const detection = await engine.cli.detect();
  // Only a ready detection is validated; the other kinds are returned as they are, for the caller
  // to act on.
  if (detection.kind === "ready") validateReadyCli(detection);
  return detection;
}

/** The result authorises one launch. */
export async function detectReadyCli(engine: WorkbenchEngine): Promise<ReadyAgenticCli> {
  const detection = await detectCli(engine);
  if (detection.kind === "ready") return detection;
  // A timeout gets a code of its own. An unverified CLI with another reason falls through to
  // `WORKBENCH_CLI_UNVERIFIED`, built from the kind in upper case with hyphens turned into
  // underscores.
  if (detection.kind === "unverified" && detection.reason === "timeout")
    throw new Error("WORKBENCH_CLI_VERIFICATION_TIMEOUT");
  throw new Error(`WORKBENCH_CLI_${detection.kind.toUpperCase().replaceAll("-", "_")}`);
}
