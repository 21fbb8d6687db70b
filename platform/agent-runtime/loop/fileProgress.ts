import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { WritingProgress } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import type { StreamedToolCall } from "../model/response.ts";
import { Throttle } from "../protocol/throttle.ts";
import { toolCall, toolUpdate, type ToolKind, type ToolReport } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { ToolFailure } from "../tools/tool.ts";
import { failureReport } from "../tools/failureReport.ts";

const WRITING_TOOLS = new Set(["write_document", "write_file"]);
const SHOW_EVERY_MS = 1_000;
const PATH = /"path"\s*:\s*("(?:[^"\\]|\\.)*")/;
/** A shorter one is written before anybody has read its name. */
const MIN_LENGTH = 500;
/** It comes first; the text behind it is long. */
const PATH_WITHIN = 4_096;
const ESCAPED = /\\(.)/gs;

/** The others are no steps of their own, or ask the user something as soon as they are seen. */
const ANNOUNCED_KINDS: ReadonlySet<ToolKind> = new Set([
  "read",
  "edit",
  "delete",
  "search",
  "execute",
  "fetch",
]);

const cancelled = (turn: Turn): ToolReport => failureReport(turn, new ToolFailure("TOOL_CANCELLED", ""));

/** What people see of a call, if it can be carried out. */
export type StepOf = (
  call: StreamedToolCall,
) => (ToolReport & { readonly title: string; readonly kind: ToolKind }) | undefined;

/** One file whose text is still coming. */
class GrowingFile {
  readonly #id: string;
  readonly #turn: Turn;
  readonly #translate: Translate;
  readonly #progress: Throttle;
  #isShown = false;
  #lines = 1;
  #read = 0;

  constructor(id: string, turn: Turn, translate: Translate) {
    this.#id = id;
    this.#turn = turn;
    this.#translate = translate;
    this.#progress = new Throttle(SHOW_EVERY_MS, () =>
      turn.update(toolUpdate(id, { output: { writtenLines: this.#lines } satisfies WritingProgress })),
    );
  }

  /** Its input is JSON that isn't complete yet. */
  grow({ name, input }: StreamedToolCall, beforeShown: () => void): void {
    ESCAPED.lastIndex = this.#read;
    for (let match = ESCAPED.exec(input); match; match = ESCAPED.exec(input)) {
      if (match[1] === "n") this.#lines += 1;
      this.#read = ESCAPED.lastIndex;
    }
    // What follows has no whole escape; its last character may begin one.
    this.#read = Math.max(this.#read, input.length - 1);
    if (this.#isShown) return this.#progress.trigger();
    if (input.length < MIN_LENGTH) return;
    const path = parseJson(PATH.exec(input.slice(0, PATH_WITHIN))?.[1] ?? "");
    if (typeof path !== "string") return;
    this.#isShown = true;
    beforeShown();
    const title = this.#translate("write", { name: path });
    this.#turn.update(
      toolCall(this.#id, { title, name, kind: "edit", status: "in_progress", input: { path } }),
    );
    this.#progress.trigger();
  }

  stop(): void {
    this.#progress.stop();
  }

  discard(): void {
    this.stop();
    if (this.#isShown) this.#turn.update(toolUpdate(this.#id, cancelled(this.#turn)));
  }
}

/** Names the files that a response writes, and shows them grow: a long one takes minutes. */
export class FileProgress {
  readonly #files = new Map<string, GrowingFile>();
  /** The response's other calls so far, which nobody sees yet. */
  readonly #others = new Map<string, StreamedToolCall>();
  /** Those that were shown, as they come before a file. */
  readonly #announced = new Set<string>();
  readonly #turn: Turn;
  readonly #translate: Translate;
  readonly #stepOf: StepOf;

  constructor(turn: Turn, translate: Translate, stepOf: StepOf) {
    this.#turn = turn;
    this.#translate = translate;
    this.#stepOf = stepOf;
  }

  follow(call: StreamedToolCall): void {
    if (!WRITING_TOOLS.has(call.name)) return void this.#others.set(call.id, call);
    const file = this.#files.get(call.id) ?? new GrowingFile(call.id, this.#turn, this.#translate);
    this.#files.set(call.id, file);
    file.grow(call, () => this.#announceOthers());
  }

  /** The calls are carried out now, or never. */
  end(isCarriedOut: boolean): void {
    for (const file of this.#files.values())
      if (isCarriedOut) file.stop();
      else file.discard();
    if (!isCarriedOut)
      for (const id of this.#announced) this.#turn.update(toolUpdate(id, cancelled(this.#turn)));
    this.#files.clear();
    this.#announced.clear();
  }

  /** The transcript keeps the order in which it first hears of steps. */
  #announceOthers(): void {
    for (const call of this.#others.values()) {
      const step = this.#stepOf(call);
      if (!step || !ANNOUNCED_KINDS.has(step.kind)) continue;
      this.#announced.add(call.id);
      this.#turn.update(toolCall(call.id, { status: "pending", ...step }));
    }
    this.#others.clear();
  }
}
