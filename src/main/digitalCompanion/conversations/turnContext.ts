/*
 * Prepares what the agent gets along with a message: a token for the home page's tools, reference
 * material and the trusted instructions. prepareHomeTools runs first, and its instructed context
 * goes into composeContext. A message steered into a running turn goes on with that turn's token
 * and gets none of its own; other messages register a new one if the tools are there. Whoever
 * receives a token has to register or clear it.
 */
import type { TodayHomeAgentContext } from "@corvane/client-sdk/todayHome/agentContext.ts";
import {
  CONCISE_ANSWER_INSTRUCTION,
  currentMomentInstruction,
  HOME_TOOL_RULES,
  homeReferenceMaterial,
  homeTurnInstruction,
  keltSetupInstructions,
  todayHomeTodoSnapshotDetail,
} from "@corvane/client-sdk/todayHome/turnInstructions.ts";
import { WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS } from "@corvane/client-sdk/workbench/promptContext.ts";
import type {
  DigitalCompanionRecoveryOptions,
  DigitalCompanionSendOptions,
} from "../../../shared/digitalCompanion/types.ts";
import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import type { CompanionFrame, CompanionRecall, RecalledCompanion } from "../frame.ts";
import type { HomePorts, KeltSetup } from "../home/homePorts.ts";
import type { HomeTurns } from "../home/homeTurns.ts";
import type { CompanionScope } from "../ports.ts";
import type { Previous, Subject } from "./subject.ts";

const TOOLS_UNAVAILABLE = "TODAY_HOME_TOOL_UNAVAILABLE";

/** Nobody has verified them yet. */
function withoutSnapshots(context: TodayHomeAgentContext): TodayHomeAgentContext {
  // Copies the remaining fields, so the caller's context keeps its snapshots.
  const { todoSnapshot: _, todoSnapshots: __, ...rest } = context;
  return rest;
}

/**
 * Everything that one attempt at a turn needs. Sending and recovering both build it, and a send
 * that falls back to a new conversation builds a second one.
 */
export interface Turn {
  readonly scope: CompanionScope;
  readonly place: WorkbenchDirectoryRequest;
  readonly prompt: string;
  readonly userText: string;
  readonly subject: Subject;
  readonly previous: Previous | undefined;
  /**
   * The policy may be absent, as it is when a send continues an existing session.
   */
  readonly companion: RecalledCompanion;
  /**
   * Only a send can carry a delivery. A recovery has none and also never counts as continuing.
   */
  readonly options: DigitalCompanionRecoveryOptions & Pick<DigitalCompanionSendOptions, "delivery">;
  readonly keltSetup?: KeltSetup | undefined;
}

interface ContextParts {
  readonly recall: CompanionRecall | undefined;
  readonly home: HomePorts;
  readonly homeTurns: HomeTurns;
}

/** What the agent is told and given with a message. */
export function turnContexts(frame: CompanionFrame, { recall, home, homeTurns }: ContextParts) {
  /** The home page's tools for the turn, with what the message refers to. */
  async function prepareHomeTools({ scope, place, prompt, subject, previous, options, keltSetup }: Turn) {
    const { workspaceId, actorId } = scope;
    const { directory } = place;
    const { context, selected, isAnalysis } = subject;
    const { tools } = home;
    const bare = context && withoutSnapshots(context);
    const materialOf = (from: TodayHomeAgentContext | undefined, content?: string) =>
      (from && homeReferenceMaterial(from, content)) || undefined;
    // The result when nothing could be verified: no token, and material made without the
    // snapshots.
    const untouched = { token: undefined, instructed: context, material: materialOf(bare) };
    if (!tools) {
      // A setup can't do its work without the tools, so it fails here, while an ordinary message
      // goes on without them.
      if (keltSetup) throw new Error(TOOLS_UNAVAILABLE);
      return untouched;
    }
    const { workbench } = await frame.workbench();
    const history = previous ? await workbench.history(previous.id) : [];

    // The message joins a turn that is still running. Only "queue" avoids this path; an undefined
    // delivery takes it too.
    if (previous?.isContinuing && options.delivery !== "queue") {
      if (keltSetup) throw new Error(TOOLS_UNAVAILABLE);
      const running = homeTurns.runningIn(previous.id, workspaceId);
      if (!running) return untouched;
      // The running turn learns of the new prompt before its token is used to verify the context.
      await tools.continueTurn(workspaceId, directory, running.token, prompt, history);
      const verified = context?.todoSnapshots?.length
        ? await tools.verifiedContext(workspaceId, directory, running.token, context)
        : undefined;
      // release compares the latest user message with the stored prompt. With the old prompt kept,
      // the tools could stay registered after the turn had ended.
      homeTurns.continueWith(previous.id, running, prompt);
      return verified
        ? { ...untouched, material: materialOf(verified, todayHomeTodoSnapshotDetail(verified)) }
        : untouched;
    }

    // True as soon as one reason applies. isAnyRunning looks at all workspaces, so a running turn
    // elsewhere counts as well.
    const preserveExisting =
      isAnalysis ||
      homeTurns.isAnyRunning() ||
      previous?.isContinuing === true ||
      (previous?.session?.queuedMessages?.length ?? 0) > 0;
    // The context is spread last, so its fields override the defaults: a section of "unified"
    // replaces "partner". Without a context the defaults stand.
    const token = await tools.setTurn({
      workspaceId,
      prompt,
      // The companion's own window shows no page, and its member reads the tools' questions all the same.
      homeContext: { version: 1, section: "partner", cards: [], locale: scope.locale, ...context },
      directory,
      history,
      preserveExisting,
      keltSetup,
      expectedActorId: actorId,
    });
    try {
      if (selected?.kind !== "card" && selected?.kind !== "todo") return { ...untouched, token };
      // A reference that can't be read costs only its detail. A failing verification below,
      // however, ends the turn.
      const reference = await tools
        .readSelectedReference(workspaceId, directory, token)
        .catch(() => undefined);
      const verified = await tools.verifiedContext(workspaceId, directory, token);
      return {
        token,
        instructed: verified ?? context,
        material: materialOf(verified ?? bare, reference?.detail),
      };
    } catch (failure) {
      // The caller never sees the token if this throws, so it has to be cleared here.
      homeTurns.clear(workspaceId, token);
      throw failure;
    }
  }

  async function composeContext(
    { scope, companion, prompt, subject: { context }, previous, options, keltSetup }: Turn,
    instructed: TodayHomeAgentContext | undefined,
    isPersonal: boolean,
  ): Promise<string> {
    let text = options.responseStyle === "concise" ? CONCISE_ANSWER_INSTRUCTION : "";
    if (context) text += `\n\n${HOME_TOOL_RULES}${currentMomentInstruction(context)}`;
    if (instructed) text += homeTurnInstruction(prompt, instructed);
    // Assigns instead of appending: the setup instructions replace the style, the tool rules and
    // the turn instruction.
    if (keltSetup) text = keltSetupInstructions(keltSetup.applicationId);
    if (!isPersonal || !recall) return text;
    // The persona gets what the instructions leave, less one character for the line break that
    // joins them. Instructions of 3,000 characters therefore take 3,001 off the limit.
    const maxCharacters = WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS - text.length - 1;
    const sessionId = previous?.session?.id;
    const persona = await recall.runtimeContext(scope, companion, prompt, { sessionId, maxCharacters });
    // An empty part is dropped before joining, so no stray line break remains.
    return [persona, text].filter(Boolean).join("\n");
  }

  return { prepareHomeTools, composeContext };
}
