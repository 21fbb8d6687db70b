import { createClientUuid } from "../validation/identifiers.ts";
import { isString } from "../validation/values.ts";
import { toEnteredText } from "./jsonRecord.ts";
import type {
  ValueFlowBasics,
  ValueFlowBinding,
  ValueFlowDefinitionInput,
  ValueFlowMetric,
  ValueFlowOperation,
  ValueFlowStage,
} from "./records.ts";

type Saved<Item> = Omit<Item, "id" | "position"> & { readonly id?: string | undefined };

/** One change of a draft. Without an id, or for a binding without what it replaces, something is added. */
export type ValueFlowEdit =
  | ({ readonly kind: "basics" } & ValueFlowBasics)
  | ({ readonly kind: "stage" } & Saved<ValueFlowStage>)
  | ({ readonly kind: "operation" } & Saved<ValueFlowOperation>)
  | ({ readonly kind: "metric" } & Saved<ValueFlowMetric>)
  | ({ readonly kind: "binding"; readonly replaces?: ValueFlowBinding } & ValueFlowBinding)
  | { readonly kind: "move"; readonly id: string; readonly by: 1 | -1 }
  | { readonly kind: "remove"; readonly id: string }
  | { readonly kind: "removeBinding"; readonly binding: ValueFlowBinding };

const numbered = <Item extends object>(items: readonly Item[]) =>
  items.map((item, position) => ({ ...item, position }));

/** Replaces the item with this id, or appends it. */
function saved<Item extends { readonly id: string }>(items: readonly Item[], item: Item): Item[] {
  return items.some(({ id }) => id === item.id)
    ? items.map((each) => (each.id === item.id ? { ...each, ...item } : each))
    : [...items, item];
}

function moved<Item extends { readonly id: string }>(items: readonly Item[], id: string, by: number): Item[] {
  const from = items.findIndex((item) => item.id === id);
  const to = from + by;
  if (from < 0 || to < 0 || to >= items.length) return [...items];
  const rest = items.toSpliced(from, 1);
  return rest.toSpliced(to, 0, items[from] as Item);
}

/** Bindings have no id, and their places change when somebody else removes one. */
const isSame = (binding: ValueFlowBinding) => (other: ValueFlowBinding) =>
  binding.stageId === other.stageId && binding.key === other.key && binding.value === other.value;

/** The document after an edit, with positions that count from zero and nothing of a removed stage left. */
export function editValueFlowDocument(
  { name, description, timeZone, stages, bindings, metrics, operations }: ValueFlowDefinitionInput,
  entered: ValueFlowEdit,
): ValueFlowDefinitionInput {
  const next = { name, description, timeZone, stages, bindings, metrics, operations };
  const newId = createClientUuid;
  const edit = Object.fromEntries(
    Object.entries(entered).map(([key, value]) => [key, isString(value) ? toEnteredText(value) : value]),
  ) as unknown as ValueFlowEdit;
  const last = Number.MAX_SAFE_INTEGER;
  /** Somebody else may have removed it while a form was open. */
  const requireStage = (stageId: string) => {
    if (!stages.some(({ id }) => id === stageId)) throw new Error("DESKTOP_VALUE_FLOW_NOT_FOUND");
  };
  switch (edit.kind) {
    case "basics":
      Object.assign(next, { name: edit.name, description: edit.description, timeZone: edit.timeZone });
      break;
    case "stage": {
      const { id = newId(), name: stageName, completionEvidenceRequired } = edit;
      const position = stages.find((stage) => stage.id === id)?.position ?? last;
      next.stages = saved(stages, { id, name: stageName, position, completionEvidenceRequired });
      break;
    }
    case "operation": {
      const { id = newId(), stageId, name: operationName, required } = edit;
      requireStage(stageId);
      const position = operations.find((operation) => operation.id === id)?.position ?? last;
      next.operations = saved(operations, { id, stageId, name: operationName, position, required });
      break;
    }
    case "metric": {
      const { id = newId(), name: metricName, aggregation } = edit;
      next.metrics = saved(metrics, { id, name: metricName, aggregation });
      break;
    }
    case "binding": {
      const { replaces, stageId, key, value } = edit;
      requireStage(stageId);
      const index = replaces ? bindings.findIndex(isSame(replaces)) : -1;
      next.bindings = bindings.toSpliced(index < 0 ? bindings.length : index, 1, { stageId, key, value });
      break;
    }
    case "removeBinding": {
      const index = bindings.findIndex(isSame(edit.binding));
      if (index >= 0) next.bindings = bindings.toSpliced(index, 1);
      break;
    }
    case "move": {
      const stageId = operations.find(({ id }) => id === edit.id)?.stageId;
      next.stages = moved(stages, edit.id, edit.by);
      next.operations = [
        ...operations.filter((operation) => operation.stageId !== stageId),
        ...moved(
          operations.filter((operation) => operation.stageId === stageId),
          edit.id,
          edit.by,
        ),
      ];
      break;
    }
    case "remove": {
      const isKept = ({ id }: { readonly id: string }) => id !== edit.id;
      next.stages = stages.filter(isKept);
      next.metrics = metrics.filter(isKept);
      next.operations = operations.filter((operation) => isKept(operation) && operation.stageId !== edit.id);
      next.bindings = bindings.filter(({ stageId }) => stageId !== edit.id);
    }
  }
  return {
    ...next,
    stages: numbered(next.stages),
    operations: next.stages.flatMap(({ id }) =>
      numbered(next.operations.filter(({ stageId }) => stageId === id)),
    ),
  };
}
