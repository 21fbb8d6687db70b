/*
 * Turns the events of a conversation into terminal output. Streamed text is written piece by piece
 * and may leave the cursor in the middle of a line, whereas everything else takes whole lines; the
 * shared line state lets either follow the other without running together.
 */
import { styleText } from "node:util";
import type { WorkbenchStreamEvent } from "../../../src/main/workbench/engine/eventStream.ts";
import type { WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";

const SHOWN_LINES = 6;

const marks = { pending: "○", in_progress: "●", completed: "✓", failed: "✗" } as const;

/** Writes what happens in a conversation, one thing below the other, and texts as they come. */
export class Screen {
  #isInLine = false;
  #textKind: string | undefined;
  /**
   * The last status printed for each tool call, by its id.
   */
  readonly #shownTools = new Map<string, string>();

  line(text = ""): void {
    if (this.#isInLine) process.stdout.write("\n");
    process.stdout.write(`${text}\n`);
    this.#isInLine = false;
    this.#textKind = undefined;
  }

  quiet(text: string): void {
    this.line(styleText("dim", text));
  }

  show(update: WorkbenchStreamEvent): void {
    const { kind } = update;
    if (kind === "agent-message") this.#write(kind, update.text);
    else if (kind === "thought") this.#write(kind, styleText("dim", update.text));
    else if (kind === "tool-call" || kind === "tool-call-update") this.#showTool(update.toolCall);
    else if (kind === "plan") {
      for (const { status, content } of update.entries) this.quiet(`  ${marks[status]} ${content}`);
    } else if (kind === "diagnostic") this.quiet(update.message.trimEnd());
    else if (kind === "finished" && update.exitCode === 1) this.line(`! ${update.message}`);
  }

  #write(kind: string, text: string): void {
    // A thought followed by an answer starts a new line, while pieces of the same kind join up.
    if (this.#isInLine && kind !== this.#textKind) this.line();
    process.stdout.write(text);
    this.#textKind = kind;
    this.#isInLine = !text.endsWith("\n");
  }

  /** Once when it begins, and once with its result. */
  #showTool({ id, title, status, content = [] }: WorkbenchToolCall): void {
    // Updates that leave the status as it was print nothing.
    if (this.#shownTools.get(id) === status) return;
    this.#shownTools.set(id, status);
    this.line(styleText("cyan", `${marks[status]} ${title}`));
    if (status !== "completed" && status !== "failed") return;
    const lines = content.join("\n").trim().split("\n");
    for (const text of lines.slice(0, SHOWN_LINES)) if (text) this.quiet(`  ${text}`);
    // Nine lines of result show the first six and “… 3 more lines”; six lines show no such note.
    // Blank lines among the six are skipped but still count.
    if (lines.length > SHOWN_LINES) this.quiet(`  … ${lines.length - SHOWN_LINES} more lines`);
  }
}
