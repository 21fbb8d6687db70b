/*
 * Builds a preview of an instruction text on demand and shows it in a sheet. A click runs the
 * mutation, which takes the text, the model id and what contextOf gathers from the graph, passes
 * them to the catalogue's previewInstruction and keeps the answer in `shown`. The sheet stays open
 * as long as that state is defined, and closing it drops the answer.
 */
import { namesValues } from "@corvane/client-sdk/orchestrations/configuration.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { canonicalVariableReference } from "@corvane/client-sdk/orchestrations/variables/labels.ts";
import { describeVariable } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import Eye from "lucide-react/icons/eye";
import { useState } from "react";
import { CopyButton } from "../../../components/buttons/CopyButton.tsx";
import { Sheet } from "../../../components/overlays/Sheet.tsx";
import { useMutation } from "../../../data/useMutation.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { failureSentence } from "../../commands/mutationError.ts";
import { useInspector, type Inspector } from "../context.ts";
import { TextActionButton } from "./TextActionButton.tsx";

/**
 * matchAll throws without the g flag. It works on a copy of the pattern, so sharing this constant
 * carries no lastIndex from one call to the next.
 */
const REFERENCE = /\{\{([^{}]+)\}\}/g;

/**
 * Which value holds the worker's id, by component key.
 */
const WORKER_FIELDS = new Map<string, string>([
  ["native.ai-worker", "agent_id"],
  ["native.digital-employee", "employee_id"],
  ["native.squad", "squad_id"],
]);

/** What the step's text stands among when it runs. */
function contextOf(
  { graph: { nodes, edges }, node, values }: Inspector,
  prompt: string,
  t: ReturnType<typeof useTranslate>,
) {
  // Pairs of name and readable label. "{{ a }}" gives the key "a", and a name used twice ends up
  // as one entry in Object.fromEntries.
  const references = [...prompt.matchAll(REFERENCE)].map(([, expression = ""]) => {
    const name = expression.trim();
    const found = describeVariable(canonicalVariableReference(name), nodes, t);
    // An empty prefix is filtered out, so that no label starts with the separator. A name that
    // can't be described stands for itself.
    return [name, found ? [found.chipPrefix, found.label].filter(Boolean).join(" · ") : name] as const;
  });
  // Only the first edge into the step counts. A step without one gets no `input`.
  const source = edges.find(({ targetNodeId }) => targetNodeId === node.id)?.sourceNodeId;
  const sourceNode = nodes.find(({ id }) => id === source);
  const schema = values[node.componentKey === "native.llm" ? "outputSchema" : "result_schema"];
  // An llm step has its schema passed on only while structured output is switched on. Other steps
  // pass theirs whenever it is a record.
  const hasSchema = node.componentKey !== "native.llm" || values["structuredOutput"] === true;
  const worker = valueText(values[WORKER_FIELDS.get(node.componentKey) ?? ""]);
  return {
    componentKey: node.componentKey,
    references: Object.fromEntries(references),
    ...(worker && { workerId: worker }),
    // A text that says what it needs is given nothing else.
    ...(sourceNode && !namesValues(prompt) && { input: nodeName(sourceNode, nodes, t) }),
    ...(hasSchema && isRecord(schema) && { resultSchema: schema }),
  };
}

/** Shows the text as the model, agent or squad will receive it. */
export function InstructionPreviewButton({ field }: { readonly field: string }) {
  const t = useTranslate();
  const inspector = useInspector();
  const { values, catalogue } = inspector;
  const prompt = valueText(values[field]);
  // Undefined means closed; an empty answer would still open the sheet.
  const [shown, setShown] = useState<string>();
  const { previewInstruction } = catalogue;
  const preview = useMutation(
    async () =>
      setShown(
        await previewInstruction?.(prompt, valueText(values["modelId"]), contextOf(inspector, prompt, t)),
      ),
    { errors: (failure) => failureSentence(failure, t, t("orchestration.instruction.failed")) },
  );
  // Comes after the hooks, which React needs to run in the same order on each render.
  if (!previewInstruction) return undefined;
  return (
    <>
      <TextActionButton
        icon={Eye}
        label={t("orchestration.instruction.preview")}
        busy={preview.isPending}
        disabled={!prompt.trim()}
        onClick={() => preview.mutate()}
      />
      {shown !== undefined && (
        <Sheet
          size="large"
          title={t("orchestration.instruction.title")}
          description={t("orchestration.instruction.description")}
          onClose={() => setShown(undefined)}
        >
          <CopyButton text={shown} className="float-right ml-2" />
          <p className="wrap-anywhere whitespace-pre-wrap select-text">{shown}</p>
        </Sheet>
      )}
    </>
  );
}
