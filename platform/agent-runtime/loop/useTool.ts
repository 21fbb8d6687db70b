import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { ToolRequest } from "../sessions/conversation.ts";
import { toolCall, toolUpdate } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Words } from "../texts/words.ts";
import { Permits, RefusedTurn } from "../tools/permits.ts";
import { ToolFailure, type Tool, type ToolResult } from "../tools/tool.ts";

/** The client shows a beginning; the model has it all. */
const SHOWN_CHARACTERS = 4_000;

const shownText = (text: string): string =>
  text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}…` : text;

/** What is no bug of ours goes back to the model, which can do something about it. */
function describe(failure: unknown): ToolFailure {
  if (failure instanceof ToolFailure) return failure;
  const { code, message } = failure as NodeJS.ErrnoException;
  return new ToolFailure(code ? `It failed: ${code}` : message);
}

/** Runs one tool as the model asks for it, and tells the client about it from beginning to end. */
export async function useTool(
  turn: Turn,
  tools: readonly Tool[],
  { id, name, input: text }: ToolRequest,
  words: Words,
): Promise<ToolResult> {
  const tool = tools.find((each) => each.name === name);
  const input = parseJson(text || "{}");
  if (!tool) {
    turn.update(toolCall(id, { title: words("unknownTool"), status: "failed" }));
    return { text: `There is no tool ${name}. There are: ${tools.map((each) => each.name).join(", ")}` };
  }
  const { kind } = tool;
  const report = { name, kind, input };
  let hasBegun = false;
  try {
    const { title, run } = tool.prepare(input, words);
    turn.update(toolCall(id, { title, status: "in_progress", ...report }));
    hasBegun = true;
    const result = await run({
      turn,
      signal: turn.signal,
      words,
      permits: new Permits(turn, words, { id, title, kind, input }),
      show: (shown) => turn.update(toolUpdate(id, { text: shown })),
    });
    const { shown = result.text, shownInput, awaitsUser, resources } = result;
    turn.update(
      toolUpdate(id, {
        status: "completed",
        text: shownText(shown),
        resources,
        input: shownInput,
        awaitsUser,
      }),
    );
    return result;
  } catch (failure) {
    if (!hasBegun) turn.update(toolCall(id, { title: name, status: "in_progress", ...report }));
    const { message, shown } = describe(failure);
    const hasReason = !turn.signal.aborted && !(failure instanceof RefusedTurn);
    turn.update(toolUpdate(id, { status: "failed", text: hasReason ? shownText(shown) : undefined }));
    turn.signal.throwIfAborted();
    if (failure instanceof RefusedTurn) throw failure;
    // A tool's output may read like anything; this tells the model that there is none.
    return { text: `Failed: ${message}` };
  }
}
