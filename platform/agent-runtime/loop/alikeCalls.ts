import type { ToolRequest } from "../sessions/messages.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { unwrapCall } from "../tools/toolSearch.ts";
import type { ToolSet } from "../tools/toolTable.ts";
import { describeCall, findTool } from "./callTool.ts";

/**
 * The calls of an answer in their order, those together that take one question. Of several changes of one file, each
 * begins with what the one before has left.
 */
export function alikeCalls(
  turn: Turn,
  tools: ToolSet,
  requests: readonly ToolRequest[],
  translate: Translate,
): ToolRequest[][] {
  const groups: ToolRequest[][] = [];
  let known = new Set<string>();
  let latest: string | undefined;
  for (const request of requests) {
    const tool = findTool(turn, tools.callable, request);
    const step = tool?.sharesQuestion && describeCall(turn, tools, request, translate);
    const subject = step ? (step.kind === "edit" ? step.title : unwrapCall(request).input) : "";
    if (step && step.name === latest && !known.has(subject)) {
      groups.at(-1)?.push(request);
      known.add(subject);
    } else {
      groups.push([request]);
      known = new Set([subject]);
    }
    latest = step ? step.name : undefined;
  }
  return groups;
}
