import { isDeepStrictEqual } from "node:util";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import { isExpression } from "@corvane/client-sdk/orchestrations/configuration.ts";
import { memberNames } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isNothing } from "../components/instructions.ts";
import { listIn, typedList } from "@corvane/client-sdk/orchestrations/saidData.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isFilledText, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import type { Frame, RunSituation } from "../context.ts";
import { filesIn, triedBefore, withoutAttempts } from "./handingOn.ts";
import { cameTo, ENTRIES, frameWith, givenBy, handedOn, started } from "./incoming.ts";
import {
  ATTEMPT,
  attemptsIn,
  distinct,
  filesBehind,
  filesFor,
  forAll,
  FOR_ALL,
  FOR_DECISIONS,
  FOR_NOBODY,
  FOR_WORK,
  packed,
  saidIn,
  triedWith,
  withAbout,
  type Parcel,
} from "./parcels.ts";
import type { RunPlan } from "../plan.ts";
import type { NodeState } from "../store.ts";
import { joinTexts, textForIn } from "../texts.ts";

/** What a loop's turns begin with, and what they and flows end with. */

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
        ...(last && place === 0 && withAttempt(situation, parcel, last)),
      }));
  const given = givenBy(situation, frame, situation.plan.settingsOf(loop)["collection"]);
  // An earlier loop has given the list, with what belongs to each element.
  const { parts } =
    [...given, ...came].find((each) => each.parts && isDeepStrictEqual(listIn(each.value), items)) ?? {};
  const around = filesBehind(FOR_WORK, came);
  const attempts = attemptsIn(came);
  const about = [
    ...(isChosen(situation, loop, given, items)
      ? materialIn(situation, frame, withoutAttempts(came), items)
      : []),
    ...attempts,
  ];
  return (index) => {
    const value = items[index];
    const own = filesIn(situation, value);
    const files = own.length > 0 ? forAll(own) : around;
    // Of a colleague, the others read the name.
    const text = isRecord(value) ? memberNames(value) : undefined;
    const known = text === undefined ? {} : { text, shown: text };
    const part = parts?.[index];
    const all = [...(part?.about ?? about), ...(part?.about ? attempts : [])];
    return [{ files, ...known, ...part, ...(all.length > 0 && { about: all }), madeBy: loop.id, value }];
  };
}

/** Whether somebody has typed what the step gives. */
export const isPersons = ({ byId }: RunPlan, id: string): boolean =>
  [...ENTRIES, "native.member"].includes(byId.get(id)?.componentKey ?? "");

/** Whether a list only says for what each turn is, as languages or a form's files do. What is to be done comes beside it. */
function isChosen(
  situation: RunSituation,
  loop: GraphNode,
  given: readonly Parcel[],
  items: readonly unknown[],
): boolean {
  const { plan } = situation;
  if (!isExpression(JSON.stringify(plan.settingsOf(loop)["collection"]))) return true;
  const isName = (item: unknown) =>
    isString(item) || memberNames(item) !== undefined || filesIn(situation, item).length > 0;
  return given.length > 0 && given.every(({ madeBy }) => isPersons(plan, madeBy)) && items.every(isName);
}

/** What comes to such a loop beside its list. Whoever works for one of several reads nothing of the others. */
function materialIn(
  situation: RunSituation,
  frame: Frame,
  came: readonly Parcel[],
  items: readonly unknown[],
): readonly Parcel[] {
  const isList = (value: unknown) => isDeepStrictEqual(isString(value) ? typedList(value) : value, items);
  const own = filesIn(situation, items);
  // Of a form's files, each turn has its own. What others say is of all.
  const isEntry = ({ madeBy }: Parcel) =>
    ENTRIES.includes(situation.plan.byId.get(madeBy)?.componentKey ?? "");
  const things =
    own.length > 0
      ? withAbout(FOR_DECISIONS, came)
          .filter(isEntry)
          .map((each) => ({ ...each, about: [] }))
      : came;
  const others = things.flatMap((parcel) => {
    if (isList(parcel.value)) return parcel.about ?? [];
    const files = Object.fromEntries(Object.entries(parcel.files).filter(([id]) => !own.includes(id)));
    const { out, fields } = frameWith(frame, parcel.madeBy)?.states.get(parcel.madeBy)?.outputs ?? {};
    if (!isRecord(fields)) return { ...parcel, files };
    const left = Object.entries(fields).filter(([, value]) => !isList(value));
    return {
      ...parcel,
      ...started(situation, parcel.madeBy, { out, fields: Object.fromEntries(left) }),
      files,
    };
  });
  return others
    .filter((each) => !isNothing(each.text ?? each.value) || filesFor(FOR_ALL, [each]).length > 0)
    .map((each) => ({ ...each, need: FOR_ALL, isMaterial: true }));
}

/** What the last turn has brought stands beside what the next one works on. */
function withAttempt(situation: RunSituation, parcel: Parcel, last: Parcel): Partial<Parcel> {
  const said = withAbout(FOR_WORK, [last]).filter(({ madeBy }) => ![ATTEMPT, parcel.madeBy].includes(madeBy));
  const texts = said.flatMap((each) => {
    const text = trimText(textForIn(situation)("asked", saidIn(each), true));
    return [text, ...(each.remarks ?? []).filter((remark) => !text.includes(remark))];
  });
  const filled = [...new Set(texts)].filter(isFilledText);
  if (filled.length === 0) return {};
  const label = createTranslator(situation.run.locale)("orchestration.run.lastAttempt");
  const attempt = {
    ...packed([last]),
    verdicts: packed(said).verdicts,
    about: [],
    madeBy: ATTEMPT,
    value: joinTexts(situation.content, [label, ...filled]),
  };
  return triedWith(parcel, [{ ...attempt, need: FOR_ALL }]);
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
  const all = distinct((ends ?? []).flatMap(given)).map((parcel) => ended(situation, frame, parcel));
  const parcels = all.filter(({ isLeftOut }) => !isLeftOut);
  return {
    last: done.at(-1),
    states: (ends ?? []).filter((state) => given(state).some(({ isLeftOut }) => !isLeftOut)),
    parcels,
    whole: packed(parcels.length > 0 ? parcels : all),
  };
}

/**
 * A loop's steps work on what it goes through. Whoever has something to do behind it gets what they have made, or what a
 * colleague has said yes to.
 */
function aboutBehind(plan: RunPlan, loopId: string | undefined, parcel: Parcel): readonly Parcel[] {
  const isDecided = plan.byId.get(parcel.madeBy)?.componentKey === "native.member";
  const about = parcel.about?.filter(({ madeBy, isMaterial }) => madeBy !== ATTEMPT && !isMaterial) ?? [];
  return about.map((each) => {
    const thing = { ...each, about: aboutBehind(plan, loopId, each) };
    return each.madeBy === loopId && !isDecided && filesFor(FOR_ALL, [each]).length > 0
      ? { ...thing, files: filesBehind(FOR_WORK, [each]), need: FOR_WORK }
      : thing;
  });
}

/** What goes beyond a loop's turn or a flow: nothing that somebody has refused, also where others have worked on that. */
function ended(situation: RunSituation, { turn }: Frame, parcel: Parcel): Parcel {
  const { refusal, replyTo } = parcel;
  const about = aboutBehind(situation.plan, turn?.loop.id, parcel);
  // A loop that goes on until something holds tries again with what was refused.
  const isOver = turn === undefined || turn.variables["item"] !== undefined;
  if (!isOver || (refusal === undefined && replyTo === undefined)) return { ...parcel, about };
  const own = filesFor(FOR_ALL, [parcel]);
  const given = turn ? filesFor(FOR_ALL, turn.parcels) : filesFor(FOR_WORK, [started(situation)]);
  const gone = [...own, ...given].filter((id) => refusal !== undefined || !own.includes(id));
  return {
    ...parcel,
    about: [],
    files: { ...forAll(own), ...Object.fromEntries(gone.map((id) => [id, FOR_NOBODY] as const)) },
  };
}
