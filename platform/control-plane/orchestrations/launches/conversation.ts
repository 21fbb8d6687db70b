/*
 * Writes launches and their results into a cloud session whose origin marks it as kept here.
 * `recordLaunch` adds the question and can create the session; `recordResult` adds the answer, but
 * only to a session that exists. Both go through `append`, which reads the transcript, adds the
 * message and puts the context entry back at the end.
 */
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import type { CloudTranscriptEntry } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import { CLOUD_CONTEXT_MARKER, CLOUD_ORCHESTRATION_MARKER } from "@corvane/client-sdk/cloud/transcript.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { WorkbenchOrchestrationMessage } from "@corvane/client-sdk/orchestrations/launches.ts";
import { platformCopyPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import { findSession, writeSession } from "../../cloud/sessions/records.ts";
import { readBatch, type SessionOwner } from "../../cloud/sessions/transcripts.ts";
import type { ControlPlane } from "../../module.ts";

/**
 * A conversation that holds nothing but launches has no agent, and no desktop that keeps it. So it is kept here, for
 * every desktop of its owner to list, until a message to an agent takes it over.
 */

const ORIGIN = "ORCHESTRATION";
const MAX_TITLE = 100;

interface Message {
  readonly role: "USER" | "ASSISTANT";
  readonly text: string;
  readonly details: object;
}

/** Leaves alone what has become an agent's. */
function append(
  plane: ControlPlane,
  owner: SessionOwner,
  sessionId: string,
  message: Message,
  context?: WorkbenchOrchestrationMessage["context"],
): void {
  const found = findSession(plane, owner, sessionId);
  const current = found?.record;
  // The origin is the only sign of who keeps the session. Another one means that neither questions
  // nor answers are added any more.
  if (found && current?.origin !== ORIGIN) return;
  const at = plane.now();
  const earlier = found ? readBatch(plane, found.key, 0).entries : [];
  // The context always comes last.
  const last = earlier.at(-1);
  // A new session gets message 1, marker 2 and context 3. The next message then removes 3 and
  // writes message 4, marker 5 and the same context as 6.
  const sequence = (last?.sequence ?? 0) + 1;
  const event = (offset: number, text: string): CloudTranscriptEntry => ({
    sequence: sequence + offset,
    at,
    role: "EVENT",
    text,
  });
  // The given context may replace the first three values, but not `dedicated`, which comes after
  // it.
  const situation = {
    projectPath: null,
    executionLocation: "local",
    mode: "DEFAULT",
    ...context,
    dedicated: true,
  };
  // The title stays that of the first message, and an answer leaves the prompt as it was.
  // `updatedAt` rises even if the clock doesn't: after 1000, a write at 1000 gets 1001.
  writeSession(plane, owner, sessionId, {
    origin: ORIGIN,
    title: current?.title ?? previewText(message.text.replace(/\s+/g, " "), MAX_TITLE),
    prompt: message.role === "USER" ? message.text : (current?.prompt ?? ""),
    state: "completed",
    createdAt: at,
    updatedAt: Math.max(at, (current?.updatedAt ?? 0) + 1),
    expectedUpdatedAt: current?.updatedAt,
    transcript: {
      entries: [
        { ...message, sequence, at, details: JSON.stringify(message.details) },
        event(1, `${CLOUD_ORCHESTRATION_MARKER}{}`),
        last && current
          ? { ...last, sequence: sequence + 2 }
          : event(2, CLOUD_CONTEXT_MARKER + JSON.stringify(situation)),
      ],
      base: current && { revision: current.revision, removed: last ? [last.sequence] : [] },
    },
  });
}

export function recordLaunch(
  plane: ControlPlane,
  owner: SessionOwner,
  sessionId: string,
  { messageId, prompt, dedicated, context }: WorkbenchOrchestrationMessage,
  names: readonly string[],
): void {
  // A launch without a prompt is shown by the names of what it starts.
  const text = prompt || names.join(", ");
  if (dedicated) append(plane, owner, sessionId, { role: "USER", text, details: { messageId } }, context);
}

/** What a run gives is its answer in the conversation. */
export function recordResult(
  plane: ControlPlane,
  owner: SessionOwner,
  sessionId: string,
  text: string,
  files: readonly FileRecord[],
): void {
  // A launch that wasn't dedicated creates no session, so its answer may have nowhere to go.
  if (!findSession(plane, owner, sessionId)) return;
  const attachments = files.map(({ id, fileName: name, mediaType, length: size }) => {
    const path = platformCopyPath({ id, name });
    return { id, name, mediaType, size, path };
  });
  const details = attachments.length > 0 ? { attachments } : {};
  append(plane, owner, sessionId, { role: "ASSISTANT", text, details });
}
