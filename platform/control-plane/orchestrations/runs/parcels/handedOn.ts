import { outputName } from "@corvane/client-sdk/orchestrations/flow/schemas.ts";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { collectUpstreamReferences } from "@corvane/client-sdk/orchestrations/references.ts";
import { answerText, valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { labelledText } from "@corvane/client-sdk/text/textBetween.ts";
import { isFilledText, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import { ANSWERING, isApproval, type Arrival } from "../component.ts";
import { attachedIn, fileIdsIn, withNewer } from "../components/files.ts";
import { isNothing } from "../components/instructions.ts";
import type { Frame, RunSituation } from "../context.ts";
import type { NodeState } from "../store.ts";
import { refusedText } from "../texts.ts";
import {
  allFiles,
  attemptsIn,
  distinct,
  filesAs,
  filesBehind,
  GONE,
  OWN,
  ownFiles,
  packed,
  reasonIn,
  valueOf,
  withoutAttempts,
  withoutDenied,
  withSources,
  type Parcel,
} from "./parcels.ts";
import { besideList, filesIn, frameWith, started } from "./started.ts";
import {
  ENTRIES,
  GIVING,
  isEndedBy,
  isJudged,
  isMadeOtherwise,
  isModels,
  isNotice,
  isStarted,
  isWrittenWithin,
  passesOn,
} from "./steps.ts";

/**
 * What goes from step to step. A step hands on what it has made, with all that led to it, and one that only decides hands on
 * what came to it, with what was said of that. Programs take the thing alone, and whoever reads gets all of it.
 */

/** What comes by several ways, each thing once. A file that somebody has corrected on one of them is replaced in all. */
export function met({ plane }: RunSituation, parcels: readonly Parcel[]): Parcel[] {
  const isGone = (id: string) => parcels.some(({ files }) => files[id] === GONE);
  const newest = parcels.map((each) => {
    if (!allFiles([each]).some(isGone)) return each;
    const newer = attachedIn({ plane }, ...parcels).filter((id) => each.files[id] === undefined);
    // Colleagues who work beside each other may each add a file of the same name.
    const outdated = Object.fromEntries(Object.entries(each.files).filter(([id]) => isGone(id)));
    const current = withNewer(plane, { ...each, files: outdated }, newer, false);
    return { ...current, files: { ...each.files, ...current.files } };
  });
  return distinct(newest);
}

/** What the earlier steps have handed on that a setting names. */
export const givenBy = (situation: RunSituation, around: Frame, setting: unknown): Parcel[] =>
  collectUpstreamReferences(setting).flatMap(({ sourceNodeId }) => {
    const frame = frameWith(around, sourceNodeId);
    const state = frame?.states.get(sourceNodeId);
    return frame && state?.outcome !== undefined ? handedOn(situation, frame, state) : [];
  });

/** For what is made from these things. Of what somebody has refused, those behind that read only why. */
const sourcesOf = ({ plan, run }: RunSituation, came: readonly Parcel[]): readonly Parcel[] =>
  withSources(withoutAttempts(came)).map((each) => {
    const { madeBy, refusal } = each;
    if (refusal === undefined || isStarted(plan, madeBy)) return each;
    return { madeBy, files: {}, value: refusedText(run, refusal) };
  });

function made(
  situation: RunSituation,
  { id: madeBy }: GraphNode,
  { outputs: { out: value, files } }: NodeState,
  came: readonly Parcel[],
): Parcel {
  const own = filesIn(situation, files, value);
  const newer = came.map((parcel) => withNewer(situation.plane, parcel, own, false));
  return {
    madeBy,
    value,
    files: { ...filesBehind(newer), ...filesAs(OWN, own) },
    about: sourcesOf(situation, newer),
    replyTo: reasonIn(came.map((each) => each.refusal ?? each.replyTo)),
  };
}

/**
 * What others have written in a loop's turn, where the loop goes on until the step is content with it. As with an approval,
 * that goes on, and what was said of it. Whoever gives files has made something.
 */
function judged(
  { plan, plane }: RunSituation,
  { turn, states }: Frame,
  { id }: GraphNode,
  { outputs: { out, files }, gives }: NodeState,
  came: readonly Parcel[],
): readonly Parcel[] {
  if (!turn || !isModels(plan, id) || fileIdsIn(files).length > 0 || !isEndedBy(plan, turn.loop, id))
    return [];
  const isWritten = ({ madeBy }: Parcel) => states.has(madeBy) && isWrittenWithin(plan, madeBy);
  const others = withSources(came.filter((each) => !isWritten(each)));
  // Another flow has asked somebody, who says no.
  const value = gives?.refusal ?? valueText(valueAt(out, "text") ?? out);
  return came.filter(isWritten).map((parcel) => ({
    ...withNewer(plane, parcel, gives ? attachedIn({ plane }, gives) : []),
    about: distinct([...(parcel.about ?? []), ...others]),
    judgements: [...(parcel.judgements ?? []), { madeBy: id, files: {}, value }],
    ...(gives?.refusal !== undefined && { refusal: gives.refusal }),
  }));
}

/** What a loop's turns give, or another flow. */
function madeWithin(
  situation: RunSituation,
  frame: Frame,
  node: GraphNode,
  { outputs: { out: value }, inputs, gives = { files: {} } }: NodeState,
  came: readonly Parcel[],
): Parcel {
  const { plan, run } = situation;
  const { id: madeBy, componentKey } = node;
  const { about = [], refusal, refused = [] } = gives;
  const told = refusal !== undefined && answerText(value) === refusal && refusedText(run, refusal);
  const parcel = { ...gives, ...(told && { text: told, shown: told, remarks: [] }), madeBy, value };
  const isCall = componentKey === "native.orchestration";
  // Nobody here knows the steps of another flow.
  const own = about.map((each) => (isCall ? { ...each, madeBy } : each));
  if (refusal !== undefined || refused.length > 0) {
    // Whoever is behind a condition that reads a refusal has to know of what, but does nothing with it.
    if (refusal !== undefined && plan.isRead("native.condition", madeBy))
      return {
        ...parcel,
        about: [...own, ...sourcesOf(situation, came).map((each) => ({ ...each, files: {} }))],
      };
    if (isCall || value === null) return { ...parcel, about: own };
  }
  const items = isCall ? undefined : inputs["collection"];
  const around = Array.isArray(items) ? besideList(situation, frame, came, items) : came;
  const lists = refused.length > 0 ? givenBy(situation, frame, plan.settingsOf(node)["collection"]) : [];
  const models = lists.flatMap((each) => (isModels(plan, each.madeBy) ? each.madeBy : []));
  // What was refused also stands in what a model has taken the list from. An agent might pay it all the same.
  if (models.length > 0) {
    const sources = sourcesOf(situation, around).filter((each) => !models.includes(each.madeBy));
    const about = sources.map((each) => ({ ...each, files: {}, isForPeople: true }));
    return { ...parcel, about: distinct([...own, ...about]) };
  }
  const files = packed([gives, { files: filesBehind(around) }]).files;
  return { ...parcel, files, about: distinct([...own, ...sourcesOf(situation, around)]) };
}

function approved(
  situation: RunSituation,
  { outputs: { comment, files }, outcome }: NodeState,
  came: readonly Parcel[],
): readonly Parcel[] {
  const label = outputName("comment", createTranslator(situation.run.locale));
  return came.map((each) => ({
    ...withNewer(situation.plane, each, filesIn(situation, files)),
    remarks: [
      ...(each.remarks ?? []),
      ...(isFilledText(comment) && comment !== each.value ? [labelledText(label, comment)] : []),
    ],
    refusal: outcome === "approved" ? undefined : valueText(comment),
    // Somebody wants it to go on.
    isLeftOut: false,
  }));
}

function pack(situation: RunSituation, frame: Frame, node: GraphNode, state: NodeState): readonly Parcel[] {
  const { plan, content } = situation;
  const { componentKey, id: madeBy } = node;
  const { outputs, outcome, gives } = state;
  if (ENTRIES.includes(componentKey)) return [started(situation, madeBy, outputs)];
  const { arrivals, parcels } = cameTo(situation, frame, node);
  const hasFailed = outcome === "error";
  const written = hasFailed ? [] : judged(situation, frame, node, state, parcels);
  if (written.length > 0) return written;
  if (gives && !hasFailed) return [madeWithin(situation, frame, node, state, parcels)];
  if (isNotice(plan, node)) return parcels;
  const own = [made(situation, node, state, parcels)];
  if (hasFailed || !passesOn(plan, node)) return own;
  // To a decision on nothing, there is only what was said.
  const hasSome = !isNothing(valueOf(parcels)) || ownFiles(parcels).length > 0;
  const came = hasSome ? parcels : own;
  if (componentKey === "native.member") return approved(situation, state, came);
  if (componentKey === "native.condition") {
    const isLeftOut = isMadeOtherwise(plan, state);
    return came.map((each) => ({ ...each, isLeftOut: isLeftOut || each.isLeftOut === true }));
  }
  // While a flow is tried, data may stand in the place of what came.
  if (content.policy?.mockOutputs[madeBy]) return own;
  if (componentKey !== "native.join") return came;
  const taken = JSON.stringify(outputs["source"]);
  return met(
    situation,
    arrivals.flatMap((each) => (taken.includes(each.sourceNodeId) ? each.parcels : [])),
  );
}

const known = new WeakMap<NodeState, readonly Parcel[]>();

/** What a finished step hands on. */
export function handedOn(situation: RunSituation, frame: Frame, state: NodeState): readonly Parcel[] {
  const node = situation.plan.byId.get(state.nodeId);
  const parcels = known.get(state) ?? (node ? pack(situation, frame, node, state) : []);
  known.set(state, parcels);
  return parcels;
}

/** What comes along an edge, which may choose a part of what the step has given. */
function along(
  situation: RunSituation,
  frame: Frame,
  { value, sourceNodeId: madeBy, port, status }: Omit<Arrival, "parcels">,
): readonly Parcel[] {
  const state = frame.states.get(madeBy);
  const node = situation.plan.byId.get(madeBy);
  if (!state || !node) return [];
  const parcels = handedOn(situation, frame, state);
  const { out, data = out } = state.outputs;
  if (value === out || value === data) return parcels;
  const whole = { ...packed(parcels), parts: undefined, madeBy, value };
  // Whoever takes over has to do what the step was to do, with all that had come to it.
  if (status === "FAILED" && port === "error") {
    const about = withSources(state.gives?.about ?? cameTo(situation, frame, node).parcels);
    return [{ ...whole, about, isFailure: true }];
  }
  const own = filesIn(situation, value);
  return [own.length > 0 ? { ...whole, files: { ...filesBehind(parcels), ...filesAs(OWN, own) } } : whole];
}

export function cameTo(situation: RunSituation, frame: Frame, node: GraphNode) {
  const { arrivals: given, hasSources } = situation.plan.arrivals(node, frame.states);
  const arrivals = given.map((arrival): Arrival => {
    const parcels = along(situation, frame, arrival);
    return { ...arrival, parcels, value: valueOf(parcels) };
  });
  const came = withoutDenied(
    met(
      situation,
      arrivals.flatMap(({ parcels }) => parcels),
    ),
  );
  return { arrivals, parcels: hasSources ? came : (frame.turn?.parcels ?? [started(situation)]) };
}

/** With what the last turn has brought, for each step that others then judge: by the facts alone, it would do the same again. */
export function triedBefore(
  { plan }: RunSituation,
  { turn }: Frame,
  node: GraphNode,
  came: readonly Parcel[],
): readonly Parcel[] {
  const [first, ...others] = came;
  if (!turn || !first || attemptsIn(came).length > 0 || !isJudged(plan, turn, node)) return came;
  return [{ ...first, about: [...(first.about ?? []), ...attemptsIn(turn.parcels)] }, ...others];
}

/** What expressions read as "input": of an approval, the answer. */
function namedInput(situation: RunSituation, frame: Frame, node: GraphNode): unknown {
  const { plan, content } = situation;
  const { arrivals, hasSources } = plan.arrivals(node, frame.states);
  if (!hasSources) return frame.turn?.variables["item"] ?? content.values;
  const values = arrivals.map((arrival): [string, unknown] => {
    const { sourceNodeId: id, value } = arrival;
    const source = plan.byId.get(id);
    if (!source || value !== frame.states.get(id)?.outputs["out"]) return [id, value];
    if (source.componentKey === "native.condition") return [id, namedInput(situation, frame, source)];
    return [
      id,
      source.componentKey === "native.user-input" ? valueOf(along(situation, frame, arrival)) : value,
    ];
  });
  return values.length > 1 ? Object.fromEntries(values) : values[0]?.[1];
}

const NAMES_ITEM = /(?:\{\{|\$\{)\s*loop\.item\s*\}/;

/** What there is to work on, where a thing only says why a step has failed, or what the task says already. */
function workedOn(parcel: Parcel): Parcel {
  const attempts = attemptsIn([parcel]);
  const about = parcel.about?.filter((each) => !attempts.includes(each)) ?? [];
  const first = about.find((each) => !each.isForPeople);
  if (!first) return parcel;
  return {
    ...first,
    files: packed([first, parcel]).files,
    about: [...about.filter((each) => each !== first), ...attempts],
    isBehind: true,
    ...(parcel.isFailure && { failure: parcel.value }),
  };
}

/** What has come to a step, as it goes on with it. */
export function incomingOf(situation: RunSituation, frame: Frame, node: GraphNode) {
  const { componentKey } = node;
  const { arrivals, parcels: came } = cameTo(situation, frame, node);
  // A flow doesn't give out what was refused, only why.
  const given = triedBefore(situation, frame, node, came).map((parcel) => {
    const { refusal: value } = parcel;
    const isReason = value !== undefined && GIVING.includes(componentKey);
    return isReason ? { ...parcel, value, text: undefined } : parcel;
  });
  const settings = situation.plan.settingsOf(node);
  const canRead =
    ANSWERING.includes(componentKey) &&
    componentKey !== "native.orchestration" &&
    !isApproval({ config: settings });
  const isItemNamed = NAMES_ITEM.test(JSON.stringify(settings));
  const isSaid = ({ madeBy, isFailure = false }: Parcel) =>
    isFailure || (isItemNamed && madeBy === frame.turn?.loop.id);
  const parcels = given.map((parcel) => (canRead && isSaid(parcel) ? workedOn(parcel) : parcel));
  return { arrivals, parcels, input: valueOf(given), named: namedInput(situation, frame, node) };
}
