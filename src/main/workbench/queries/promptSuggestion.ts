import { containsCredentialLikeText } from "@corvane/client-sdk/text/redaction.ts";
import {
  validateWorkbenchPromptSuggestionRequest,
  workbenchPromptSuggestionMessages,
} from "@corvane/client-sdk/workbench/promptSuggestions.ts";
import { authorizeSessionDirectory } from "../engine/resolvers.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import type { SessionHead } from "../records/liveSession.ts";
import { readHistoryPage } from "./history.ts";

function canTakeSuggestion(
  engine: WorkbenchEngine,
  { id, state, desensitizationEnabled, queuedMessages }: SessionHead,
): boolean {
  const resident = engine.active.get(id);
  // Pages request it as soon as they see "completed", while the turn is still taking its last steps.
  const isWorking =
    resident && ((resident.turnInProgress && !resident.finishing) || resident.permissions.size > 0);
  return (
    state === "completed" &&
    !desensitizationEnabled &&
    !queuedMessages?.length &&
    !engine.queuedSubmissions.has(id) &&
    !isWorking
  );
}

/** What was asked for last. Several windows may show a conversation, and a page may be loaded anew. */
const latest = new WeakMap<
  WorkbenchEngine,
  { readonly key: string; readonly suggestion: Promise<string | null> }
>();

/** Fails only for a bad request; whatever goes wrong with the model gives `null`. */
export async function suggestPrompt(engine: WorkbenchEngine, input: unknown): Promise<string | null> {
  const request = validateWorkbenchPromptSuggestionRequest(input);
  if (!request) throw new Error("IPC_PAYLOAD_INVALID");
  const session = await engine.records.requireSummary(request.sessionId);
  const { id, workspaceId, remoteRecord, directoryBookmark, updatedAt: version } = session;
  const { path, authorizationId } = request.directory;
  const scopeDenied = () => new Error("DIRECTORY_SCOPE_DENIED");
  if (authorizationId !== directoryBookmark) throw scopeDenied();
  const port = engine.ports.promptSuggestionPort;
  if (!port) return null;
  const isSameDirectory = remoteRecord
    ? path === session.directory
    : (await authorizeSessionDirectory(engine, session)) ===
      (await authorizeSessionDirectory(engine, session, { directory: path, directoryBookmark }));
  if (!isSameDirectory) throw scopeDenied();

  const isUnchanged = async () => {
    const latest = await engine.records.loadSummary(id);
    return latest?.updatedAt === version && canTakeSuggestion(engine, latest);
  };
  const check = async () =>
    (await isUnchanged()) &&
    (await port.isContextUnprotected(workspaceId, id)) &&
    (!remoteRecord || (await port.matchesCloudVersion(workspaceId, id, version))) &&
    isUnchanged();
  const isEligible = () => check().catch(() => false);

  if (!(await isEligible())) return null;
  const messages = workbenchPromptSuggestionMessages(
    (await readHistoryPage(engine, id, { limit: 100 })).entries,
  );
  if (messages.length === 0 || messages.some(({ text }) => containsCredentialLikeText(text))) return null;
  const model = request.model ?? session.model;
  const key = JSON.stringify([id, messages, request.locale, request.purpose, model]);
  const known = latest.get(engine);
  const answer =
    known?.key === key
      ? known.suggestion
      : port
          .suggest(workspaceId, messages, request.locale, model, isEligible, request.purpose)
          .catch(() => null);
  latest.set(engine, { key, suggestion: answer });
  const suggestion = await answer;
  return suggestion !== null && (await isEligible()) ? suggestion : null;
}
