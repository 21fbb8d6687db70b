import { stat } from "node:fs/promises";
import { pathToFileURL } from "node:url";
import { MAX_AGENT_ATTACHMENTS } from "@corvane/client-sdk/agents/limits.ts";
import type {
  StructuredHistoryEntry,
  WorkbenchMessageAttachment,
} from "@corvane/client-sdk/workbench/history.ts";
import type { PromptAttachment } from "../../agentRuntime/agentSession.ts";
import { resolveAttachments } from "../engine/resolvers.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import type { SessionHead } from "../records/liveSession.ts";
import { attachmentsOf } from "./archive.ts";

interface ConversationFile {
  readonly file: WorkbenchMessageAttachment;
  /** By an agent that works in a folder of its own. */
  readonly isMade: boolean;
}

/**
 * Each file as it was left last: under a known name, an agent has delivered that file's new version, unless the user has
 * sent several of that name, as pasted pictures are.
 */
function latestFiles(history: readonly StructuredHistoryEntry[]): ConversationFile[] {
  const files = new Map<string, ConversationFile>();
  for (const entry of history) {
    for (const file of attachmentsOf(entry)) {
      const isMade = entry.kind === "agent-message";
      if (isMade && (file.path === undefined || file.sourceSha256 === undefined)) continue;
      files.delete(file.id);
      files.set(file.id, { file, isMade });
    }
  }
  const byName = Map.groupBy(files.values(), ({ file }) => file.name);
  return [...files.values()].filter((each) => {
    const namesakes = byName.get(each.file.name) ?? [];
    const later = namesakes.slice(namesakes.indexOf(each) + 1);
    return each.isMade
      ? later.length === 0
      : !later.some(({ isMade }) => isMade) || namesakes.filter(({ isMade }) => !isMade).length > 1;
  });
}

/**
 * What an agent needs to go on with that works in a folder of its own, the latest at the end. `given` are the files that
 * the runtime's session has got: it may be younger than the conversation.
 */
export async function filesToGoOnWith(
  engine: WorkbenchEngine,
  { directory, directoryBookmark, desensitizationEnabled }: SessionHead,
  history: readonly StructuredHistoryEntry[],
  given: readonly PromptAttachment[],
): Promise<PromptAttachment[]> {
  async function open({ file, isMade }: ConversationFile): Promise<PromptAttachment | undefined> {
    const { id, name, mediaType, path = "" } = file;
    if (!isMade) {
      const chosen = { attachmentIds: [id], desensitizationEnabled: desensitizationEnabled ?? false };
      return given.find((each) => each.id === id) ?? (await resolveAttachments(engine, directory, chosen))[0];
    }
    const place = await engine.ports.resourcePort?.resolve(directory, directoryBookmark, path);
    if (place === undefined) return undefined;
    // The user may have changed it since.
    const { size } = await stat(place);
    return size > 0 ? { id, name, mediaType, size, uri: pathToFileURL(place).href } : undefined;
  }
  const known = new Set(history.flatMap(attachmentsOf).map(({ id }) => id));
  const latest = latestFiles(history).slice(-MAX_AGENT_ATTACHMENTS);
  // One that the user has deleted is no reason to do nothing.
  const opened = await Promise.all(latest.map((each) => open(each).catch(() => undefined)));
  return [
    ...opened.filter((file) => file !== undefined),
    // A message that was just put into the turn may not be recorded yet.
    ...given.filter(({ id }) => !known.has(id)),
  ].slice(-MAX_AGENT_ATTACHMENTS);
}
