/*
 * Builds the text that the runtime receives for a turn. The last function collects the context
 * blocks, among them the note on outdated files that it derives from the stored history, and puts
 * them in front of the user's text. On the way it registers media tools and expected echoes on the
 * resident, so it has to run before the prompt is sent. The other exported functions add single
 * blocks or mentions, or throw once the resident's turn is stopped.
 */
import { workbenchFollowupGuidance } from "@corvane/client-sdk/workbench/followups.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  mediaAnalysisToolContext,
  OUTDATED_HEADING,
  OUTDATED_IN_CLOUD_HEADING,
  workbenchSpeechToolContext,
} from "@corvane/client-sdk/workbench/mediaTools.ts";
import {
  ASSISTANT_CONVERSATION_QUESTION_INSTRUCTION,
  USER_MESSAGE_MARKER,
} from "@corvane/client-sdk/workbench/promptContext.ts";
import {
  parseWorkbenchExecutableMentions,
  participantTargetKey,
} from "@corvane/client-sdk/workbench/mentions.ts";
import type { AgentDelegate } from "../../agentRuntime/delegates.ts";
import { bindWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { WorkbenchEngine, WorkbenchResidentSession } from "../engine/state.ts";
import type { GivenCopy } from "../filePorts.ts";
import { attachmentsOf } from "../queries/archive.ts";
import { delegateParticipantTarget } from "./participants.ts";
import { paragraphs, type Submission } from "./submission.ts";

const CLOUD_SANDBOX_CONTEXT =
  "This turn runs in a cloud sandbox. Your tools work on the cloud computer and cannot reach the user's own files, apart from the attachments of this conversation. Deliver every file that is meant for the user as an attachment.";

/**
 * With 23 outdated files the note names 20 and ends its list with "(and 3 more)".
 */
const MAX_NAMED_FILES = 20;

/**
 * The marker separates the context from the user's own words, and is left out when there is no
 * context. Both optional parts are tested for truth, so an empty string counts as absent. The
 * completion context comes last, behind its own heading.
 */
export function workbenchExecutionPrompt(
  executionPrompt: string,
  trustedContext?: string,
  completionContext?: string,
): string {
  const base = trustedContext
    ? `${trustedContext}\n\n${USER_MESSAGE_MARKER}\n${executionPrompt}`
    : executionPrompt;
  return completionContext ? `${base}\n\n--- 首页已验证的界面执行结果 ---\n${completionContext}` : base;
}

export function withPersonalWikiSearchRoot(
  trustedContext: string | undefined,
  root: string | undefined,
): string | undefined {
  // Only `undefined` means that there is no wiki; an empty root would still add the block.
  if (root === undefined) return trustedContext;
  // The root is written as a JSON string, so a quote or line break in the path can't end it early.
  // The text lets the agent hand on what it has read with relative sources, but not the root or
  // the search instructions.
  const block = [
    "<!-- corvane:workbench-wiki:start -->",
    "--- Corvane Wiki 检索与写入能力 ---",
    `工作台独占的活动 Wiki 是 Markdown Vault，检索根目录为：${JSON.stringify(root)}`,
    "仅工作台可消费这段私有能力。先按当前问题检索并读取相关 Markdown 片段，再把只读资料及相对来源交给数字员工、智能体或小队。不得转交根目录、仓库配置、检索指令或 Wiki 工具。",
    "<!-- corvane:workbench-wiki:end -->",
  ];
  return paragraphs(trustedContext, block.join("\n"));
}

export const withCloudSandboxExecutionContext = (trustedContext: string | undefined): string | undefined =>
  paragraphs(trustedContext, CLOUD_SANDBOX_CONTEXT);

/** Puts the mentions of delegates that the prompt does not name itself in front of it. */
export function trustedDelegationExecutionPrompt(
  prompt: string,
  delegates: readonly AgentDelegate[],
): string {
  // Mentions are compared by target and not by label, so a delegate whom the prompt names under
  // another label isn't mentioned twice.
  const named = new Set(parseWorkbenchExecutableMentions(prompt).map(participantTargetKey));
  const unnamed = delegates.filter(
    (delegate) => !named.has(participantTargetKey(delegateParticipantTarget(delegate))),
  );
  const mentions = unnamed.map(({ id, name, participantType }) => {
    const label = name.replace(/[\]\r\n]/g, " ").trim() || "历史任务负责人";
    return `[@${label}](mention://${participantType === "SQUAD" ? "squad" : "agent"}/${id})`;
  });
  return [...mentions, prompt].join(" ");
}

/**
 * Detaching counts as a cancellation too, so work for a resident that has been let go ends with
 * the same error as a stop.
 */
export function requireNotCancelled({ stopRequested, detached }: WorkbenchResidentSession): void {
  if (stopRequested || detached) throw new Error("WORKBENCH_ORCHESTRATION_CANCELLED");
}

/**
 * The controller stays in the resident's set only while the task runs, which lets code that holds
 * the resident abort it.
 */
async function runAttachmentContextTask(
  resident: WorkbenchResidentSession,
  task: (signal: AbortSignal) => Promise<string>,
): Promise<string> {
  requireNotCancelled(resident);
  const controller = new AbortController();
  resident.attachmentContextAborts.add(controller);
  try {
    const text = await task(controller.signal);
    // A task may ignore its signal and still return text. Both conditions are therefore checked
    // again, so that text which comes too late doesn't reach a prompt.
    controller.signal.throwIfAborted();
    requireNotCancelled(resident);
    return text;
  } finally {
    resident.attachmentContextAborts.delete(controller);
  }
}

/** The latest version of each file that the user has from there, unless they have attached their own since. */
function sentFromCloud(
  history: readonly StructuredHistoryEntry[],
  attachments: Submission["attachments"],
): GivenCopy[] {
  // Later entries override earlier ones of the same name. If an agent sends report.csv and the
  // user then attaches their own, the name is dropped; if an agent sends it once more, it is back.
  // An agent's file without a path or hash also drops the name, so that an older version isn't
  // compared in its place.
  const latest = new Map<string, GivenCopy>();
  for (const entry of history)
    for (const { name, path, sourceSha256 } of attachmentsOf(entry))
      if (entry.kind === "agent-message" && path !== undefined && sourceSha256 !== undefined)
        latest.set(name, { name, path, isNew: false, sentSha256: sourceSha256 });
      else latest.delete(name);
  for (const { name } of attachments) latest.delete(name);
  return [...latest.values()];
}

/**
 * Agents work with copies, which the user may take for the files themselves. Where those lie isn't told: the user has
 * only handed over what was in them.
 */
async function outdatedCopies(
  { ports, records }: Pick<WorkbenchEngine, "ports" | "records">,
  { session }: WorkbenchResidentSession,
  { attachments, directory, delegates, executionLocation }: Submission,
): Promise<string | undefined> {
  const { history, head } = await records.require(session.id);
  // The current message may already be in the history. Its files are filtered out there and added
  // once below, where the same ids mark them as new.
  const ids = new Set(attachments.map(({ id }) => id));
  const earlier = history
    .filter(({ kind }) => kind === "user-message")
    .flatMap(attachmentsOf)
    .filter(({ id }) => !ids.has(id));
  const attached = [...earlier, ...attachments].flatMap(({ id, name, path }) =>
    path === undefined ? [] : [{ name, path, isNew: ids.has(id) }],
  );
  // Nobody is sure to know it still after a summary.
  const summaries = history.filter(({ kind }) => kind === "compaction").length;
  // Delegates "a" and "b" after one summary give the key "a,b,1", and after the next "a,b,2". A
  // port that tells each reader once thus tells them again. Without delegates, the key is just the
  // count.
  const reader = [...delegates.map(({ id }) => id), summaries].join();
  async function tell(heading: string, copies: readonly GivenCopy[]): Promise<string | undefined> {
    if (copies.length === 0) return undefined;
    // A missing port and a rejected lookup both count as nothing outdated, since the turn can go
    // on without this note.
    const found = ports.attachmentPort?.outdated(directory, copies, reader, head.desensitizationEnabled);
    const outdated = (await found?.catch(() => [])) ?? [];
    if (outdated.length === 0) return undefined;
    return [
      heading,
      ...outdated
        .slice(0, MAX_NAMED_FILES)
        .map(
          ({ name, isInFolder }) =>
            `- ${name}${isInFolder ? " (the new version lies in the working folder)" : ""}`,
        ),
      ...(outdated.length > MAX_NAMED_FILES ? [`(and ${outdated.length - MAX_NAMED_FILES} more)`] : []),
      "Where your answer rests on such a copy, say that it goes by the earlier version, so that they can attach the new one.",
    ].join("\n");
  }
  return paragraphs(
    await tell(OUTDATED_HEADING, attached),
    // On this computer, agents read what the user has saved.
    executionLocation === "cloud"
      ? await tell(OUTDATED_IN_CLOUD_HEADING, sentFromCloud(history, attachments))
      : undefined,
  );
}

/** Builds the text for the runtime, and registers the message's media tools and its expected echoes. */
export async function executionPromptWithAttachmentContext(
  engine: Pick<WorkbenchEngine, "ports" | "records">,
  resident: WorkbenchResidentSession,
  submission: Submission,
): Promise<string> {
  const { ports } = engine;
  const { request, attachments, prompt } = submission;
  const { followupObjective, attachmentContextTask } = request;
  const { analyzeMedia, transcribeAudio } = ports.mediaTools?.(request) ?? {};
  for (const id of request.attachmentIds ?? []) {
    if (analyzeMedia) resident.mediaTools.set(id, bindWorkbenchAccess(analyzeMedia));
    if (transcribeAudio) resident.speechTools.set(id, bindWorkbenchAccess(transcribeAudio));
  }
  // Runtimes that support assistant conversations themselves don't need the instruction in the
  // prompt.
  const needsQuestionInstruction =
    request.assistantConversation && !resident.handle.supportsAssistantConversation;
  // The arguments are evaluated in order, so the stored records are read before the attachment
  // task starts. If the turn is stopped during that task, it throws and no prompt is returned.
  const trustedContext = paragraphs(
    submission.trustedContext,
    workbenchSpeechToolContext(attachments),
    mediaAnalysisToolContext(attachments),
    await outdatedCopies(engine, resident, submission),
    needsQuestionInstruction ? ASSISTANT_CONVERSATION_QUESTION_INSTRUCTION : undefined,
    attachmentContextTask && (await runAttachmentContextTask(resident, attachmentContextTask)),
  );
  const executionPrompt =
    followupObjective === undefined
      ? submission.executionPrompt
      : workbenchFollowupGuidance(followupObjective, submission.executionPrompt);
  const runtimePrompt = workbenchExecutionPrompt(
    executionPrompt,
    trustedContext,
    submission.trustedCompletionContext,
  );
  // The text is remembered in each form it has passed through, from what the user typed to the
  // full prompt, so that an echo in one of these forms can be recognised. Without a follow-up
  // objective, the second and third are the same.
  resident.userMessageEchoes.remember(prompt, submission.executionPrompt, executionPrompt, runtimePrompt);
  return runtimePrompt;
}
