/*
 * Sends a chat message in the name of one of the turn's delegates. The steps run in a fixed order:
 * choose the sender, upload the attachments, evaluate the text, make sure that the turn still
 * runs, and send. The evaluation needs the sender's id, and the idempotency key needs the resolved
 * attachments. Uploads are remembered for each session, so later messages can refer to them again.
 */
import { createHash } from "node:crypto";
import { fileURLToPath } from "node:url";
import {
  CORVANE_SEND_WORK_MESSAGE_METHOD,
  parseWorkMessageSendInput,
  resolveWorkMessageAttachments,
  workMessageSendIdentity,
  type WorkMessageAttachmentReference,
} from "@corvane/client-sdk/messages/workMessageSends.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import { readWorkMessageAttachment } from "../../groupChats/workMessageFile.ts";
import { requireShown } from "../../workbench/files/shownFiles.ts";
import { refuse } from "../readers.ts";
import type { AcpSession, AcpTurn } from "../state.ts";
import { failsWith } from "./failures.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";

const INVALID = "WORKBENCH_WORK_MESSAGE_INVALID";
const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
const UNAVAILABLE = "WORKBENCH_WORK_MESSAGE_UNAVAILABLE";

const sha256 = (...parts: readonly (string | Uint8Array)[]) =>
  parts.reduce((hash, part) => hash.update(part), createHash("sha256")).digest("hex");

/** Only somebody whom the user has brought into the turn writes messages. */
function chooseSender({ promptDelegates }: AcpTurn, employeeId: string | undefined): AgentDelegate {
  const candidates = promptDelegates.filter(({ participantType }) => participantType !== "SQUAD");
  // Counts distinct ids whatever their case, so a delegate that is listed twice is still one.
  // Without an employeeId, one id decides the sender; with two different ones nobody is chosen and
  // the message is refused.
  const ids = new Set(candidates.map(({ id }) => id.toLowerCase()));
  const wanted = employeeId ?? (ids.size === 1 ? candidates[0]?.id : undefined);
  const sender =
    wanted === undefined ? undefined : candidates.find((candidate) => isSameId(candidate.id, wanted));
  return sender ?? refuse("WORKBENCH_WORK_MESSAGE_EMPLOYEE_DENIED");
}

/** What a session has uploaded: the same file is uploaded once. */
const workMessageAttachments = new WeakMap<AcpSession, Map<string, WorkMessageAttachmentReference>>();

async function upload(
  { session, signal }: ToolCall,
  paths: readonly string[],
  shown: readonly string[] | undefined,
): Promise<WorkMessageAttachmentReference[]> {
  const host = session.agentExecutionHost;
  const sender = host?.workMessageSender;
  if (!host?.owner || !sender || !host.cwd) return refuse("WORK_MESSAGE_ATTACHMENT_UPLOAD_UNAVAILABLE");
  // Without a cloud sandbox this is undefined and the paths are read as given. Otherwise the files
  // are delivered first and read from where their file URIs point.
  const delivered = await host.cloudSandbox?.deliverAttachments?.(host.cwd, paths, signal);
  const local = delivered?.map(({ uri }) => fileURLToPath(uri)) ?? paths;
  const known = workMessageAttachments.get(session) ?? new Map<string, WorkMessageAttachmentReference>();
  // Stored before the first upload, so when a later file fails, those already uploaded are still
  // known at the next attempt.
  workMessageAttachments.set(session, known);
  const references: WorkMessageAttachmentReference[] = [];
  // One after the other, as the index also picks the hash in shown: the local paths must be in the
  // order of the requested ones.
  for (const [index, path] of local.entries()) {
    const file = await readWorkMessageAttachment(host.cwd, path);
    // Hashes the very bytes that are uploaded below, so the file can't change between this check
    // and the upload.
    if (shown) requireShown(sha256(file.bytes), shown[index]);
    // The name is part of the key: the same content under another name is uploaded again.
    const key = sha256(file.bytes, file.fileName);
    const reference =
      known.get(key) ?? (await sender.uploadWorkMessageAttachment(host.workspaceId, host.owner, file));
    known.set(key, reference);
    references.push(reference);
  }
  return references;
}

/** Under the gate that was last prepared for the sender. A message goes out whatever the evaluation says. */
async function evaluate({ replyEvaluationGates }: AcpTurn, senderId: string, content: string) {
  const prepared = [...replyEvaluationGates.values()].findLast(({ employeeId }) =>
    isSameId(employeeId, senderId),
  );
  const used = { provider: "", model: "" };
  // Without a prepared gate the whole chain is skipped, and a rejected check becomes undefined. In
  // both cases serve spreads undefined, which adds no field to the message.
  const receipt = await prepared?.gate
    .verify(content, prepared.evidence, used, "MESSAGE_DELIVERY")
    .catch(() => undefined);
  return receipt && { evaluationId: receipt.id };
}

/** A worker of the turn writes to a chat, in its own name and with the user's rights. */
export const receiveWorkMessageSendRequest: ReverseRequest = {
  method: CORVANE_SEND_WORK_MESSAGE_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  kind: "file",
  refusals: { invalid: INVALID, foreign: MISMATCH },
  async serve(call) {
    const { session, turn, params } = call;
    const host = session.agentExecutionHost;
    if (turn.mode === "PLAN") return refuse(MISMATCH);
    if (!host?.owner || !host.workMessageSender) return refuse(UNAVAILABLE);
    // The hashes in shown are taken out here, so they become part neither of the message nor of
    // its identity.
    const { shown, ...input } = parseWorkMessageSendInput(params);
    const { id: employeeId } = chooseSender(turn, input.employeeId);
    const resolved = await resolveWorkMessageAttachments(input, (paths) => upload(call, paths, shown));
    // Replaces the id that the agent wrote, if any, with the delegate's own spelling.
    const message = { ...resolved, employeeId };
    const evaluation = await evaluate(turn, employeeId, message.content);
    // The turn may have ended during the uploads or the evaluation. Nothing is awaited between
    // this check and the sending.
    if (session.turn !== turn) return refuse(MISMATCH);
    const source = turn.context.companionMemorySource;
    const anchor = [source?.sessionId ?? session.sessionId, source?.sourceSequence ?? turn.id];
    // The same message in the same turn gets the same key, and in another turn a different one.
    // The evaluation is left out, so a new evaluationId doesn't make a repeated message look new.
    const identity = JSON.stringify([...anchor, workMessageSendIdentity(message)]);
    const idempotencyKey = `work-message-${sha256(identity)}`;
    return host.workMessageSender.sendWorkMessage(host.workspaceId, host.owner, {
      ...message,
      ...evaluation,
      idempotencyKey,
    });
  },
  failure: failsWith("WORKBENCH_WORK_MESSAGE_FAILED"),
};
