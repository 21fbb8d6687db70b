import { isDeepStrictEqual } from "node:util";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { outputName } from "@corvane/client-sdk/orchestrations/flow/schemas.ts";
import { isExpression } from "@corvane/client-sdk/orchestrations/configuration.ts";
import {
  isFilledText,
  isRecord,
  isString,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import { DECIDING, isApproval, type Arrival, type NodeContext, type RunComponent } from "./component.ts";
import { attachedFileIds, fileIdsIn } from "./components/files.ts";
import { startTexts } from "./components/instructions.ts";
import type { Frame, RunSituation } from "./context.ts";

interface Incoming {
  readonly arrivals: readonly Arrival[];
  /** For a step that names nothing else. */
  readonly input: unknown;
  /** What expressions read as "input": of an approval, the answer. */
  readonly named: unknown;
}

/** What they are asked to sort goes on with what they say of it. */
const SORTING = ["native.llm", "native.ai-worker", "native.digital-employee"];
/** "Complaint", or "Urgent: 8 of 10". More than that says itself what it is about. */
const MAX_SORT_LENGTH = 60;

/** Whether somebody or a model is told what to do without any value by its name, and so has to see all of a form. */
const readsAll = (
  { componentKey }: GraphNode,
  component: RunComponent | undefined,
  settings: ValueRecord,
): boolean => {
  // Whatever the called flow begins with gets what came in.
  if (componentKey === "native.orchestration")
    return !isExpression(JSON.stringify([settings["input"], settings["fields"]]));
  const read = Object.entries(component?.readableFields ?? {});
  return (
    read.some(([, audience]) => audience !== "people") &&
    !read.some(([field]) => isExpression(JSON.stringify(settings[field])))
  );
};

const isNothing = (value: unknown) =>
  value === null ||
  value === undefined ||
  value === "" ||
  (isRecord(value) && Object.keys(value).length === 0);

const inputOf = (arrivals: readonly Arrival[]): unknown =>
  arrivals.length <= 1
    ? arrivals[0]?.value
    : Object.fromEntries(arrivals.map(({ sourceNodeId, value }) => [sourceNodeId, value]));

/** What came to a node, as it goes on with it. */
export function incomingOf(
  { plane, run, content, plan }: RunSituation,
  { states, turn }: Frame,
  node: GraphNode,
  component: RunComponent | undefined,
  textFor: NodeContext["textFor"],
): Incoming {
  const known = new Map<string, Incoming>();
  const needsFields = readsAll(node, component, plan.settingsOf(node));

  /** An edge may choose a part of it. A join gives its "data". */
  function isWhole({ sourceNodeId, value }: Arrival): boolean {
    const { out, data = out } = states.get(sourceNodeId)?.outputs ?? {};
    return value === out || value === data;
  }

  /** A form without a text gives its fields: a step that names none of them would know nothing of them. */
  function formText(arrival: Arrival, withFields: boolean): unknown {
    const { sourceNodeId, value } = arrival;
    if (value !== "" && !(withFields && isWhole(arrival))) return value;
    const fields = states.get(sourceNodeId)?.outputs["fields"];
    const { about } = content.values;
    const shown = { fields, ...(withFields && { about }) };
    const lines = startTexts({ values: shown, textFor }).map(({ line }) => line);
    return [value, ...lines].filter(isFilledText).join("\n\n");
  }

  function remarksOf({ sourceNodeId }: Arrival): string[] {
    const comment = states.get(sourceNodeId)?.outputs["comment"];
    const label = outputName("comment", createTranslator(run.locale));
    return isFilledText(comment) ? [`${label}: ${comment}`] : [];
  }

  /** What was asked about stays as it is, for conditions and lists. */
  const approved = (arrival: Arrival, asked: unknown): Partial<Arrival> =>
    arrival.status !== "COMPLETED" || isNothing(asked)
      ? { value: arrival.value }
      : { value: asked, remarks: remarksOf(arrival) };

  const isStart = (value: unknown) => isDeepStrictEqual(value, content.values);
  const startLines = () => startTexts({ values: content.values, textFor }).map(({ line }) => line);

  /** A condition on "Is it a complaint?" would hand on the "yes" alone, and nobody could answer the letter. */
  function sorted({ sourceNodeId, value, status, files }: Arrival): Pick<Arrival, "remarks" | "handedOn">[] {
    const source = plan.byId.get(sourceNodeId);
    const isSort = isString(value) && value.length <= MAX_SORT_LENGTH && status === "COMPLETED";
    if (!needsFields || !isSort || !source || !SORTING.includes(source.componentKey)) return [];
    const { arrivals, input } = at(source);
    const texts = isStart(input) ? startLines() : [textFor("asked", input)];
    // It may have sorted what another has sorted before.
    const remarks = [...texts, ...arrivals.flatMap((each) => each.remarks)].filter(isFilledText);
    // What it has made takes their place. What the run was started with isn't for everybody who has something to do.
    const isMade = fileIdsIn(files).length > 0;
    return [
      { remarks, handedOn: isMade ? [] : attachedFileIds({ plane, arrivals, values: content.values }) },
    ];
  }

  const approves = (node: GraphNode) => isApproval({ config: plan.settingsOf(node) });
  function passesOn({ sourceNodeId }: Arrival): boolean {
    const source = plan.byId.get(sourceNodeId);
    return source !== undefined && (approves(source) || DECIDING.includes(source.componentKey));
  }

  /** What two colleagues approve beside each other is one letter. Beside others, what a run starts with is a text. */
  function together(arrivals: readonly Arrival[]): unknown {
    const isRepeated = (each: Arrival, index: number) =>
      passesOn(each) &&
      arrivals.some(
        (other, place) => (place < index || !passesOn(other)) && isDeepStrictEqual(other.value, each.value),
      );
    const own = arrivals.filter((each, index) => !isRepeated(each, index));
    if (own.length < 2) return inputOf(own);
    return inputOf(
      own.map((each) => (isStart(each.value) ? { ...each, value: startLines().join("\n\n") } : each)),
    );
  }

  /** What a join has taken, with all of a form: it has stored the text alone. */
  function joined({ id }: GraphNode, arrivals: readonly Arrival[]): unknown {
    const from = states.get(id)?.outputs["source"];
    return together(
      arrivals.filter(
        ({ sourceNodeId }) => valueAt(from, "nodeId") === sourceNodeId || valueAt(from, sourceNodeId),
      ),
    );
  }

  /** A flow doesn't give out what was refused, only why. */
  const isRefusal = ({ sourceNodeId }: Arrival): boolean => {
    const source = plan.byId.get(sourceNodeId);
    return (
      ["native.output", "native.end"].includes(node.componentKey) &&
      source !== undefined &&
      approves(source) &&
      states.get(sourceNodeId)?.outcome === "rejected"
    );
  };

  function handOn(arrival: Arrival): Arrival {
    if (arrival.isForm) return { ...arrival, value: formText(arrival, needsFields) };
    const source = plan.byId.get(arrival.sourceNodeId);
    if (source?.componentKey === "native.loop") return { ...arrival, remarks: remarksOf(arrival) };
    if (!source || !passesOn(arrival)) return arrival;
    const isApproved = approves(source);
    const { arrivals, input } = at(source);
    const passed = source.componentKey === "native.join" ? joined(source, arrivals) : input;
    const about = source.componentKey === "native.condition" ? arrivals.flatMap(sorted) : [];
    const { value = isNothing(passed) ? arrival.value : passed, remarks = [] } = isApproved
      ? approved(arrival, input)
      : {};
    return {
      ...arrival,
      value: isWhole(arrival) ? value : arrival.value,
      remarks: [
        ...about.flatMap((each) => each.remarks),
        ...arrivals.flatMap((each) => each.remarks),
        ...remarks,
      ],
      isForm: arrivals.some(({ isForm }) => isForm),
      handedOn: [
        ...arrivals.flatMap(({ files, handedOn }) => [files, ...handedOn]),
        ...about.flatMap(({ handedOn }) => handedOn),
      ],
    };
  }

  function nameArrival(arrival: Arrival): Arrival {
    if (arrival.isForm) return { ...arrival, value: formText(arrival, false) };
    const source = plan.byId.get(arrival.sourceNodeId);
    const isPassed = source?.componentKey === "native.condition" && isWhole(arrival);
    return isPassed ? { ...arrival, value: at(source).named } : arrival;
  }

  function at(target: GraphNode): Incoming {
    const found = known.get(target.id);
    if (found) return found;
    const { arrivals: given, hasSources } = plan.arrivals(target, states);
    const arrivals = given.map((each) => (target === node && isRefusal(each) ? each : handOn(each)));
    const started = turn?.variables["item"] ?? content.values;
    const input = hasSources ? together(arrivals) : started;
    const named = hasSources ? inputOf(given.map(nameArrival)) : started;
    const incoming = { arrivals, input, named };
    known.set(target.id, incoming);
    return incoming;
  }

  return at(node);
}
