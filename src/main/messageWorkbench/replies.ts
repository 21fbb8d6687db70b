import { createHash } from "node:crypto";
import { failureField, isForbiddenByRules } from "@corvane/client-sdk/errors/failures.ts";
import { NO_ANSWER } from "@corvane/client-sdk/groupChats/executions.ts";
import { MAX_MESSAGE_FILES } from "@corvane/client-sdk/groupChats/records.ts";
import { fullTextName, missingFilesNote, shortenText } from "@corvane/client-sdk/text/shorten.ts";
import type { Locale } from "@corvane/localization";
import { createTranslator } from "@corvane/localization/translator.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { askedAgentId } from "@corvane/client-sdk/workbench/delegates.ts";
import type { AgentMessageEntry, StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { isDeliveredCopy } from "@corvane/client-sdk/workbench/outputFiles.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { MessageAttachment } from "../../shared/groupChats/attachments.ts";

/** Of a message. One place is kept for an answer that is too long for it. */
const MAX_FILES = MAX_MESSAGE_FILES - 1;

const isAnswer = (entry: StructuredHistoryEntry): entry is AgentMessageEntry =>
  entry.kind === "agent-message" &&
  (entry.messagePhase === undefined || entry.messagePhase === "final_answer");

export const isNoAnswer = (entry: StructuredHistoryEntry): boolean =>
  isAnswer(entry) && entry.text.includes(NO_ANSWER);

interface ReplyTargets {
  /** Who was asked. */
  readonly targetIds: readonly string[];
  /** In whose name an actor's answer arrives; "*" stands for all others. */
  readonly replyActors: Readonly<Record<string, string>>;
  /** Nobody was asked by name. */
  readonly unasked?: boolean;
}

export interface ReplyDraft {
  readonly agentId: string;
  content: string;
  /** Somebody else has said it in the agent's place, such as the one who leads. */
  isByOther: boolean;
  /** What brings the answers of several together, by the one who leads. */
  closing?: string | undefined;
  readonly messages: AgentMessageEntry[];
}

/** In whose name a room gets what an actor of the conversation has said or made. */
export const replyAgent = (
  { replyActors }: Pick<ReplyTargets, "replyActors">,
  actorId: string,
): string | undefined => replyActors[actorId.toLowerCase()] ?? replyActors["*"];

/**
 * Each agent's last word, in the order in which they first spoke, with the messages that hold its files. What has
 * no author was said by the one who leads them; it stands for the first of those asked who has said nothing. Once all
 * of several have answered, it closes the last one's message.
 */
export function messageExecutionReplies(history: readonly StructuredHistoryEntry[], targets: ReplyTargets) {
  const { targetIds, unasked = false } = targets;
  const agentOf = (actorId: string) => replyAgent(targets, actorId);
  const isLed = targetIds.length > 1;
  const answers = history
    .filter(isAnswer)
    .map((entry) =>
      (unasked || (isLed && !entry.actor)) && isNoAnswer(entry) ? { ...entry, text: "" } : entry,
    );
  const answering = new Set(
    answers.flatMap(({ actor, text }) => (actor && text.trim() ? agentOf(actor.id) : [])),
  );
  const leader =
    targetIds.length === 0
      ? agentOf("")
      : targetIds.map(agentOf).find((agentId) => agentId !== undefined && !answering.has(agentId));
  const replies = new Map<string, Omit<ReplyDraft, "agentId">>();
  for (const entry of answers) {
    const agentId = entry.actor ? agentOf(entry.actor.id) : leader;
    if (agentId === undefined) continue;
    const reply = replies.get(agentId) ?? { content: "", isByOther: false, messages: [] };
    if (entry.text.trim()) {
      reply.content = entry.text;
      reply.isByOther = entry.actor?.id.toLowerCase() !== agentId;
    }
    reply.messages.push(entry);
    replies.set(agentId, reply);
  }
  const given = Array.from(replies, ([agentId, reply]): ReplyDraft => ({ agentId, ...reply })).filter(
    ({ content }) => content !== "",
  );
  const end = given.at(-1);
  if (leader === undefined && end) {
    const own = history.filter(isAnswer).filter(({ actor }) => !actor);
    const last = own.findLast(({ text }) => text.trim());
    if (isLed && last && !isNoAnswer(last)) end.closing = last.text;
    // The files that the leader has attached arrive in any case.
    end.messages.push(...own);
  }
  return given;
}

/**
 * Nobody sees on a phone what those say whom its assistant has asked, so they answer there, too: each time, as nothing
 * tells whether a later answer stands for an earlier one.
 */
export function phoneReplies(history: readonly StructuredHistoryEntry[]) {
  const asked = new Set(history.map(askedAgentId));
  const answers = history.filter(isAnswer).filter(({ text }) => text.trim());
  const last = answers.findLast(({ actor }) => !actor);
  const texts = answers.flatMap((entry) => {
    const { actor, text } = entry;
    if (!actor) return entry === last ? [text] : [];
    return asked.has(actor.id.toLowerCase()) ? [`${actor.name}:\n${text}`] : [];
  });
  return messageExecutionReplies(history, { targetIds: [], replyActors: { "*": "assistant" } }).map((reply) =>
    texts.length > 1 ? { ...reply, content: texts.join("\n\n") } : reply,
  );
}

interface ReplyFile {
  readonly path: string;
  readonly name?: string;
  readonly mediaType?: string;
}

export const replyFileName = ({ path, name }: ReplyFile): string =>
  (name ?? path).split(/[\\/]/).at(-1) || "file";

interface ReplyRange extends Partial<Pick<ReplyTargets, "replyActors">> {
  /** The turn's entries come after this one. */
  readonly fromSequence: number;
  readonly ended?: { readonly throughSequence: number } | undefined;
}

/** Each answer with the files that go with it. */
export function repliesWithFiles(
  { fromSequence, ended, replyActors = {} }: ReplyRange,
  drafts: readonly ReplyDraft[],
  session: Pick<StoredWorkbenchSession, "outputs" | "history"> | undefined,
) {
  const until = ended?.throughSequence ?? Infinity;
  const made = (session?.outputs?.files ?? []).filter(
    ({ path, change, historySequence = 0 }) =>
      change !== "deleted" &&
      change !== "moved" &&
      historySequence > fromSequence &&
      historySequence <= until &&
      !isDeliveredCopy(path),
  );
  /** What nobody of them has made goes with the last answer. */
  function giverOf({ historySequence }: (typeof made)[number]) {
    const maker = session?.history.find(({ sequence }) => sequence === historySequence)?.actor;
    const agentId = maker && replyAgent({ replyActors }, maker.id);
    return drafts.find((draft) => draft.agentId === agentId) ?? drafts.at(-1);
  }
  return drafts.map((draft) => {
    const { agentId, content, closing, messages } = draft;
    const attached = messages.flatMap(({ attachments = [] }) =>
      attachments.flatMap(({ path, name, mediaType }): ReplyFile[] =>
        path === undefined ? [] : [{ path, name, mediaType }],
      ),
    );
    // The latest come first there, and stay if there are too many; their readers expect letter 1 before letter 2.
    const own = made.filter((file) => giverOf(file) === draft);
    const latest = own.slice(0, MAX_FILES).sort((one, other) => one.updatedAt - other.updatedAt);
    return { agentId, content, closing, files: [...attached, ...latest, ...own.slice(MAX_FILES)] };
  });
}

interface ReplyUploads {
  readonly read: (path: string) => Promise<Uint8Array | undefined>;
  readonly upload: (file: MessageAttachment) => Promise<string>;
  /** What has been uploaded, by its content and name. */
  readonly uploaded: Record<string, string>;
  readonly save: () => Promise<void>;
}

/** Each file once, also when the answer is delivered again. */
async function uploadOnce(
  { fileName, mediaType, bytes }: MessageAttachment,
  { upload, uploaded, save }: ReplyUploads,
): Promise<string> {
  const key = createHash("sha256").update(bytes).update(fileName).digest("hex");
  if (uploaded[key] === undefined) {
    uploaded[key] = await upload({ fileName, mediaType, bytes });
    await save();
  }
  return uploaded[key];
}

/** Its own size is why the control plane or a phone's service won't have it; the answer and the other files arrive all the same. */
const isTooLarge = (failure: unknown): boolean => failureField(failure, "status") === 413;

/**
 * An answer as its reader gets it. What has no room in a message of that length goes along as a file; if there are too
 * many files, or too large ones, the answer says so.
 */
export async function uploadReply(
  {
    content,
    closing = "",
    files,
  }: Pick<ReplyDraft, "content" | "closing"> & { readonly files: readonly ReplyFile[] },
  { maximum, locale }: { readonly maximum: number; readonly locale: Locale },
  uploads: ReplyUploads,
): Promise<{ readonly content: string; readonly fileIds: readonly string[] }> {
  const ids = new Set<string>();
  const left: string[] = [];
  for (const file of new Map(files.map((each) => [each.path, each])).values()) {
    const fileName = replyFileName(file);
    if (ids.size === MAX_FILES) {
      left.push(fileName);
      continue;
    }
    const bytes = await uploads.read(file.path);
    if (!bytes) continue;
    const mediaType = attachmentUploadMediaType(fileName, file.mediaType);
    try {
      ids.add(await uploadOnce({ fileName, mediaType, bytes }, uploads));
    } catch (failure) {
      if (!isTooLarge(failure) && !isForbiddenByRules(failure)) throw failure;
      left.push(fileName);
    }
  }
  const missing = missingFilesNote(ids.size, left, locale);
  const join = (...texts: readonly string[]) => texts.filter(Boolean).join("\n\n");
  const heading = closing ? `**${createTranslator(locale)("groupChat.execution.together")}**` : "";
  const whole = join(content, heading, closing);
  if (join(whole, missing).length <= maximum) return { content: join(whole, missing), fileIds: [...ids] };
  const place = fullTextName(locale, whole);
  const wholeFile = { fileName: place, mediaType: "text/markdown", bytes: Buffer.from(whole) };
  const wholeId = await uploadOnce(wholeFile, uploads);
  // Whoever reads no more than the message needs what all of them come to.
  const room = maximum - join(heading, missing).length - 4;
  const end = shortenText(closing, room - Math.min(content.length, room / 2), { locale, place });
  const beginning = shortenText(content, room - end.length, { locale, place });
  return { content: join(beginning, heading, end, missing), fileIds: [wholeId, ...ids] };
}
