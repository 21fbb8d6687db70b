/*
 * Turns a plain text into a read-only mix of strings and chips, one chip for each {{…}} reference.
 */
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { describeVariable } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { VariableChip } from "./VariableChip.tsx";

/** A text to read, with its references as chips. */
export function ReferencedText({
  text,
  nodes,
}: {
  readonly text: string;
  readonly nodes: readonly GraphNode[];
}) {
  const t = useTranslate();
  return text.split(/(\{\{[^{}]+\}\})/).map((part, index) => {
    // The capturing group makes split keep the references at odd indexes: "Hi {{ a }}!" gives "Hi
    // ", "{{ a }}" and "!". A text that starts with a reference gets an empty string first, so the
    // rule still holds.
    if (index % 2 === 0) return part;
    const name = part.slice(2, -2).trim();
    const found = describeVariable(name, nodes, t);
    return (
      <VariableChip
        key={index}
        sourcePrefix={found?.chipPrefix ?? ""}
        label={found?.label ?? name}
        tone={found?.isBroken ? "danger" : "accent"}
      />
    );
  });
}
