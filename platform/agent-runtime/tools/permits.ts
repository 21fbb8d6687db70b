import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { permissionToolCall, toolUpdate, type ToolKind } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Words } from "../texts/words.ts";
import { ToolFailure } from "./tool.ts";

/** Why a tool may need permission. A plain "change" inside the folder needs none unless the policy is "always"; an "action" installs, creates, sends or records in the user's name. */
export type Concern = "change" | "outside" | "delete" | "command" | "read-only" | "action" | "connector";

/** So often in a row the user says no before the agent stops bothering them. */
const REFUSALS_PER_TURN = 3;

/** The user has refused so much that the turn ends. */
export class RefusedTurn extends ToolFailure {
  constructor() {
    super("TOOL_PERMISSION_DENIED", "The user stopped the work.");
  }
}

export interface Step {
  readonly id: string;
  readonly name: string;
  readonly title: string;
  readonly kind: ToolKind;
  readonly input: unknown;
}

/** What the user allows in one turn. */
export class Permits {
  readonly #turn: Turn;
  readonly #words: Words;
  readonly #step: Step;

  constructor(turn: Turn, words: Words, step: Step) {
    this.#turn = turn;
    this.#words = words;
    this.#step = step;
  }

  /** Goes on when the step may be done, and fails otherwise. Whoever is never to be asked has never agreed. */
  async require(concern: Concern, title = this.#step.title): Promise<void> {
    const { session } = this.#turn;
    const isDue = session.approval === "always" || concern !== "change";
    if (!isDue) return;
    if (session.approval === "never") {
      throw this.#refusal(
        "This needs the user's permission, and in this conversation they are never asked. Find another way, or tell them what to do.",
      );
    }
    if (session.refusedConcerns.has(concern)) {
      throw this.#refusal("The user doesn't allow this in this conversation, and isn't asked again.");
    }
    const kind = await this.#ask(title);
    if (kind === "allow_once") {
      this.#turn.refusals = 0;
      this.#turn.update(toolUpdate(this.#step.id, { status: "in_progress" }));
      return;
    }
    if (kind === "reject_always") session.refusedConcerns.add(concern);
    this.#turn.refusals += 1;
    if (this.#turn.refusals >= REFUSALS_PER_TURN) throw new RefusedTurn();
    throw this.#refusal(
      "The user didn't allow this. Don't try it in another way: go on without it, or ask them.",
    );
  }

  #refusal(forModel: string): ToolFailure {
    return new ToolFailure("TOOL_PERMISSION_DENIED", forModel);
  }

  async #ask(title: string): Promise<string> {
    const words = this.#words;
    const answer = await this.#turn.request("session/request_permission", {
      toolCall: permissionToolCall(this.#step.id, title, this.#step),
      options: [
        { optionId: "allow_once", name: words("allowOnce"), kind: "allow_once" },
        { optionId: "reject_once", name: words("reject"), kind: "reject_once" },
        { optionId: "reject_always", name: words("rejectAlways"), kind: "reject_always" },
      ],
    });
    const outcome = isRecord(answer) && isRecord(answer.outcome) ? answer.outcome : {};
    return outcome.outcome === "selected" ? String(outcome.optionId) : "reject_once";
  }
}
