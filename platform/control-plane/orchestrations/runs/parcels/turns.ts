import { isDeepStrictEqual } from "node:util";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import { listIn } from "@corvane/client-sdk/orchestrations/saidData.ts";
import { memberNames } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isFilledText, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import { textBehind } from "../components/instructions.ts";
import type { Frame, RunSituation } from "../context.ts";
import type { NodeState } from "../store.ts";
import { joinTexts, textForIn } from "../texts.ts";
import { cameTo, givenBy, handedOn, met, triedBefore } from "./handedOn.ts";
import {
  allFiles,
  ATTEMPT,
  attemptsIn,
  CALLER,
  distinct,
  filesAs,
  filesBehind,
  OWN,
  ownFiles,
  packed,
  GONE,
  saidIn,
  withSources,
  type Parcel,
} from "./parcels.ts";
import { besideList, filesIn, started } from "./started.ts";
import { isStarted } from "./steps.ts";

/** What a loop's turns begin with, and what they and flows end with. */

/** Of each text that has led to an element of a loop's list, which may have a thousand. */
const MAX_KEPT = 10_000;

/** What each turn of a loop begins with. */
export function turnsOf(
  situation: RunSituation,
  frame: Frame,
  loop: GraphNode,
  items: readonly unknown[] | undefined,
): (index: number, last: Parcel | undefined) => readonly Parcel[] {
  const came = triedBefore(situation, frame, loop, cameTo(situation, frame, loop).parcels);
  // One that goes on until something holds works on what came to it, and gets better by what was said last time.
  if (!items)
    return (_index, last) =>
      came.map((parcel, place) => ({
        ...parcel,
        refusal: undefined,
        isLeftOut: false,
        about: [...(parcel.about ?? []), ...(last && place === 0 ? attemptOf(situation, loop, last) : [])],
      }));
  const given = givenBy(situation, frame, situation.plan.settingsOf(loop)["collection"]);
  // An earlier loop has given the list, with what belongs to each element.
  const { parts } =
    [...given, ...came].find((each) => each.parts && isDeepStrictEqual(listIn(each.value), items)) ?? {};
  const beside = besideList(situation, frame, came, items).map((each) => ({ ...each, isAround: true }));
  const refused = Object.entries(filesBehind(came)).filter(([, need]) => need === GONE);
  const around = { ...Object.fromEntries(refused), ...filesBehind(beside) };
  return (index) => {
    const value = items[index];
    const part = parts?.[index];
    // Of a colleague, the others read the name.
    const text = isRecord(value) ? memberNames(value) : undefined;
    const files = { ...around, ...filesAs(OWN, filesIn(situation, value)), ...part?.files };
    const about = distinct([...(part?.about ?? []), ...beside, ...attemptsIn(came)]);
    return [
      { ...(text !== undefined && { text, shown: text }), ...part, files, about, madeBy: loop.id, value },
    ];
  };
}

/** What the last turn has brought, with what was said of it. */
function attemptOf(situation: RunSituation, loop: GraphNode, last: Parcel): readonly Parcel[] {
  const { plan, run, content } = situation;
  const { bodyOf } = graphStructure(plan.graph);
  const t = createTranslator(run.locale);
  const textFor = textForIn(situation);
  const steps = new Set([loop.id, ...bodyOf(loop).map(({ id }) => id)]);
  const texts = withSources([last])
    .filter(({ madeBy }) => steps.has(madeBy))
    .flatMap((each) => [
      textBehind(content.values, each, textFor("asked", saidIn(each), true)),
      ...(each.remarks ?? []),
    ]);
  const filled = [...new Set(texts.map(trimText))].filter(isFilledText);
  if (filled.length === 0) return [];
  const value = joinTexts(content, [t("orchestration.run.lastAttempt"), ...filled]);
  return [{ madeBy: ATTEMPT, files: last.files, value }];
}

/** What a loop's turn or a flow ends with. `states`: the steps that give something, none where all of it is left out. */
export function endOf(situation: RunSituation, frame: Frame) {
  const { plan } = situation;
  const { downstreamOf } = graphStructure(plan.graph);
  // A run that has waited knows its steps in no order.
  const steps = plan.steps(frame.turn?.loop.id).flatMap(({ id }) => frame.states.get(id) ?? []);
  const done = steps.filter(({ status }) => status === "COMPLETED");
  const reached = steps.flatMap(({ nodeId, status }) => (status === "SKIPPED" ? [] : [nodeId]));
  const last = done.filter(({ nodeId }) => !reached.some((id) => downstreamOf([nodeId]).has(id)));
  const given = (state: NodeState) => handedOn(situation, frame, state);
  const ends = [
    // Of several who decide beside each other, one can refuse.
    last.filter((state) => given(state).some(({ refusal }) => refusal !== undefined)),
    frame.turn ? [] : done.filter(({ nodeId }) => plan.byId.get(nodeId)?.componentKey === "native.output"),
    last,
  ].find(({ length }) => length > 0);
  const all = met(situation, (ends ?? []).flatMap(given)).map((parcel) => ended(situation, frame, parcel));
  const parcels = all.filter(({ isLeftOut }) => !isLeftOut);
  return {
    last: done.at(-1),
    states: (ends ?? []).filter((state) => given(state).some(({ isLeftOut }) => !isLeftOut)),
    parcels,
    whole: packed(parcels.length > 0 ? parcels : all),
  };
}

/** What goes beyond a loop's turn or a flow: nothing that somebody has refused, also where others have worked on that. */
function ended(situation: RunSituation, { turn }: Frame, parcel: Parcel): Parcel {
  const { plan, run } = situation;
  const { refusal, replyTo } = parcel;
  // Whoever goes on there has what had come to the loop, or was given to the flow.
  const isOwn = ({ madeBy, isAround = false }: Parcel) =>
    madeBy !== ATTEMPT &&
    !isAround &&
    (turn !== undefined || (madeBy !== CALLER && !isStarted(plan, madeBy)));
  const isElement = turn?.variables["item"] !== undefined;
  const about = (parcel.about ?? []).filter(isOwn).map((each) => {
    const { value } = each;
    const isLong = isElement && isString(value) && value.length > MAX_KEPT;
    return isLong ? { ...each, value: shortenText(value, MAX_KEPT, run) } : each;
  });
  // A loop that goes on until something holds tries again with what was refused.
  const isOver = turn === undefined || isElement;
  if (!isOver || (refusal === undefined && replyTo === undefined)) return { ...parcel, about };
  const own = ownFiles([parcel]);
  const given = turn ? ownFiles(turn.parcels) : allFiles([started(situation)]);
  const gone = [...own, ...given].filter((id) => refusal !== undefined || !own.includes(id));
  return { ...parcel, about: [], files: { ...filesAs(OWN, own), ...filesAs(GONE, gone) } };
}
