import { readAlikeSteps } from "@corvane/client-sdk/toolCalls/alikeSteps.ts";
import type { CoveredSteps } from "@corvane/client-sdk/toolCalls/coveredSteps.ts";
import { NAMED_CONTENTS, type NamedContent } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { isOneOf, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { CHECK_STEP_METHOD, readStepVerdict } from "@corvane/client-sdk/governance/stepChecks.ts";
import { permissionToolCall, toolUpdate, type ToolKind } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { askAbout, type Answer, type AskedCall, type SharedQuestion } from "./sharedQuestion.ts";
import { ToolFailure } from "./tool.ts";

/** Why a tool may need permission. A plain "change" inside the folder needs none unless the policy is "always"; an "action" installs, creates, sends or records in the user's name. */
export type Concern = "change" | "outside" | "delete" | "command" | "read-only" | "action" | "connector";

/** What one question covers of an order's further steps. Never another deletion, replacement or message. */
export interface Reach {
  /** The step isn't asked about where the order already allows any of this. */
  readonly coveredBy: readonly string[];
  /** What a yes allows for the rest of the order. */
  readonly allows?: string | undefined;
  /** Says so on the card. */
  readonly facts?: { readonly covers: CoveredSteps } | undefined;
  /** Where each change and command is asked about, only reading is covered. */
  readonly isReading: boolean;
  /** It isn't asked about together with others. */
  readonly isAlone?: boolean;
}

/** Commands and what is read are asked about on their own. */
const SHARED_CONCERNS = ["action", "connector", "delete", "outside", "read-only"] as const;

/** The turn ends after this many consecutive refusals. */
const REFUSALS_PER_TURN = 3;

/** The user has refused too often, so the turn ends. */
export class RefusedTurn extends ToolFailure {
  /** As the user has seen it. */
  readonly step: string;

  constructor(step: string) {
    super("TOOL_PERMISSION_DENIED", "The user stopped the work.");
    this.step = step;
  }
}

interface NamedFacts extends ValueRecord {
  readonly contents?: Readonly<Record<string, NamedContent>>;
}

export interface Step {
  readonly id: string;
  readonly name: string;
  readonly title: string;
  readonly kind: ToolKind;
  /** As the tool has parsed it: the user agrees to what it will use. */
  readonly input: unknown;
}

/** What the user allows in one turn. */
export class Permits {
  readonly #turn: Turn;
  readonly #translate: Translate;
  readonly #step: Step;
  readonly #shared: SharedQuestion | undefined;
  /** What the workspace's rules have been asked about; nothing until then. */
  #checked: { readonly title: string; readonly hasFacts: boolean; readonly isReviewed: boolean } | undefined;
  #readNamed: (() => Promise<NamedFacts>) | undefined;
  #noteAllowed: (() => Promise<void>) | undefined;
  #hasAllowedChanges = false;

  constructor(turn: Turn, translate: Translate, step: Step, shared?: SharedQuestion) {
    this.#turn = turn;
    this.#translate = translate;
    this.#step = step;
    this.#shared = shared;
  }

  /** For what the call does besides its own step. */
  forStep(step: Omit<Step, "id">): Permits {
    return new Permits(this.#turn, this.#translate, { ...step, id: this.#step.id });
  }

  /**
   * For a step that names something by its path, link or id: `read` tells what that is, and stands on every card
   * from now on. The step must use exactly what was read, and be one that `readsFirst`. `noteAllowed` is called once
   * the user has agreed to it.
   */
  show(read: () => Promise<NamedFacts>, noteAllowed?: () => Promise<void>): void {
    let facts: Promise<NamedFacts> | undefined;
    this.#readNamed = () => (facts ??= read());
    this.#noteAllowed = noteAllowed;
    this.#checked = undefined;
  }

  /** Whether the step runs what it names, instead of reading or sending it. */
  get runs(): boolean {
    return this.#step.kind === "execute";
  }

  get isChecked(): boolean {
    return this.#checked !== undefined;
  }

  /**
   * Throws if the workspace's rules refuse the step, also one that needs no permission. They hold where no
   * user decides. Returns whether somebody has agreed to it.
   */
  async check(title = this.#step.title, readFacts?: () => object | Promise<object>): Promise<boolean> {
    const checked = { title, hasFacts: readFacts !== undefined };
    this.#checked = { ...checked, isReviewed: false };
    if (!this.#turn.prompt.checksSteps) return false;
    const toolCall = await this.#describe(title, await readFacts?.());
    const response = await this.#await(() => this.#turn.request(CHECK_STEP_METHOD, { toolCall }));
    const { isAllowed, isReviewed = false, reason } = readStepVerdict(isRecord(response) ? response : {});
    if (!isAllowed) throw this.#refusal(reason ?? "This wasn't allowed. Go on without it.");
    this.#checked = { ...checked, isReviewed };
    return isReviewed;
  }

  /**
   * Resolves when the step is allowed, and throws otherwise. The "never" policy counts as a refusal.
   * A lasting refusal holds for exactly this `subject`, which is the title unless given.
   * `facts` stand on the card beside the input, or replace what the model calls them. `reach` says what an order's
   * earlier yes covers, and this one. Returns whether the user was asked: they may have decided before, or others for
   * them.
   */
  async require(
    concern: Concern,
    title = this.#step.title,
    subject = title,
    facts?: () => object | Promise<object>,
    reach?: Reach,
  ): Promise<boolean> {
    const { session } = this.#turn;
    const { allowed } = session.consent;
    if (!this.#checked && (await this.check(title, facts))) return false;
    const isDue = (session.approval === "always" && !this.#hasAllowedChanges) || concern !== "change";
    const checked = this.#checked;
    const isSeen = concern === "change" || (title === checked?.title && (!facts || checked.hasFacts));
    if (!isDue || (checked?.isReviewed && isSeen)) return false;
    if (session.approval === "never") {
      throw this.#refusal(
        "This needs the user's permission, and in this conversation they are never asked. Find another way, or tell them what to do.",
      );
    }
    const refusal = JSON.stringify([concern, subject]);
    if (session.lastingRefusals.has(refusal)) {
      throw this.#refusal("The user doesn't allow exactly this in this conversation, and isn't asked again.");
    }
    const canCover = reach !== undefined && (reach.isReading || session.approval !== "always");
    if (canCover && reach.coveredBy.some((each) => allowed.has(each))) return false;
    const told = canCover ? reach.facts : undefined;
    const isAlike = !reach?.isReading && reach?.isAlone !== true && isOneOf(concern, SHARED_CONCERNS);
    const { kind, reason, isShared } = await this.#ask(
      title,
      (facts || told) && { ...(await facts?.()), ...told },
      isAlike && session.approval !== "always" ? this.#shared : undefined,
    );
    if (kind === "allow_once") {
      this.#turn.refusals = 0;
      if (canCover && reach.allows !== undefined) allowed.add(reach.allows);
      await this.#noteAllowed?.();
      this.#turn.update(toolUpdate(this.#step.id, { status: "in_progress" }));
      return true;
    }
    // Nobody was asked, so nobody tires of it.
    if (reason !== undefined) throw this.#refusal(reason);
    if (kind === "reject_always") session.lastingRefusals.add(refusal);
    if (!isShared) this.#turn.refusals += 1;
    if (this.#turn.refusals >= REFUSALS_PER_TURN) throw new RefusedTurn(title);
    throw this.#refusal(
      "The user didn't allow this. Don't try it in another way: go on without it, or ask them.",
    );
  }

  /** Asks once about all that a call is about to write, where each change is asked about. */
  async requireChanges(title: string, facts: () => object | Promise<object>): Promise<void> {
    await this.require("change", title, title, facts);
    this.#hasAllowedChanges = true;
  }

  #refusal(forModel: string): ToolFailure {
    return new ToolFailure("TOOL_PERMISSION_DENIED", forModel);
  }

  async #describe(title: string, facts: object | undefined): Promise<AskedCall> {
    const { contents, ...others } = (await this.#readNamed?.()) ?? {};
    const named = { ...others, ...(contents && { [NAMED_CONTENTS]: contents }) };
    const isPlain = !facts && !this.#readNamed;
    const input = isPlain ? this.#step.input : { ...(this.#step.input as object), ...named, ...facts };
    // The card would show these in place of the call.
    if (readAlikeSteps(input).length > 0) throw new ToolFailure("TOOL_INPUT_INVALID", "This is no input.");
    return permissionToolCall(this.#step.id, title, { ...this.#step, input });
  }

  /** Until somebody has answered, the call has done nothing: it can be taken up when the work was interrupted. */
  async #await<Response>(answer: () => Promise<Response>): Promise<Response> {
    const { session } = this.#turn;
    session.record("tool.asked", { id: this.#step.id });
    const response = await answer();
    session.record("tool.answered", { id: this.#step.id });
    await session.remembered();
    return response;
  }

  async #ask(title: string, facts: object | undefined, shared: SharedQuestion | undefined): Promise<Answer> {
    const call = await this.#describe(title, facts);
    return this.#await(() =>
      shared?.isOpen ? shared.join(call) : askAbout(this.#turn, this.#translate, call),
    );
  }
}
