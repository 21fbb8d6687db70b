import { isDeepStrictEqual } from "node:util";
import { automationPrompt, runbookIn, startedWith } from "@corvane/client-sdk/automations/prompt.ts";
import { listIn, saidData, typedList } from "@corvane/client-sdk/orchestrations/saidData.ts";
import { queriedRows } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isFilledText, isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { findFile } from "../../../files/fileStore.ts";
import { fileIdsIn, filesStartedWith } from "../components/files.ts";
import { isNothing, startTexts } from "../components/instructions.ts";
import type { Frame, RunSituation } from "../context.ts";
import { textForIn } from "../texts.ts";
import {
  BEHIND,
  CALLER,
  filesAs,
  OWN,
  ownFiles,
  withoutAttempts,
  withSources,
  type Parcel,
} from "./parcels.ts";
import { isStarted } from "./steps.ts";

/** What a run and the turns of its loops begin with. */

/** The rows of other systems have such ids, too. */
export const filesIn = ({ plane }: RunSituation, ...values: unknown[]): string[] =>
  values.flatMap((value) => (isString(value) ? [] : fileIdsIn(value))).filter((id) => findFile(plane, id));

/** The nearest frame in which the node has run. */
export const frameWith = (frame: Frame | undefined, id: string): Frame | undefined =>
  !frame || frame.states.has(id) ? frame : frameWith(frame.turn?.parent, id);

/** What the run was started with, as its first step gives it. `leave` says what readers get of it. */
export function started(
  situation: RunSituation,
  madeBy = "",
  { out: given, fields }: ValueRecord = {},
  leave = (value: unknown): unknown => value,
): Parcel {
  const { values, madeFrom = [] } = situation.content;
  const isKnown = (id: string) => findFile(situation.plane, id) !== undefined;
  const files = {
    ...filesAs(OWN, filesStartedWith(values).filter(isKnown)),
    ...filesAs(BEHIND, madeFrom.filter(isKnown)),
  };
  const value = given ?? values;
  // What an outside system has sent.
  if (!fields && !isDeepStrictEqual(value, values)) return { madeBy, files, value: leave(value) };
  const textFor = textForIn(situation);
  const textIn = (all: unknown, isAsTyped = true) =>
    startTexts({ values: isRecord(all) ? all : {}, textFor }, isAsTyped)
      .map(({ line }) => line)
      .join("\n\n");
  const { about: told, ...own } = values;
  const all = leave(fields ? { input: value, fields } : own);
  return {
    madeBy,
    files,
    about: isFilledText(told) ? [{ madeBy: CALLER, files: {}, value: told }] : [],
    // A form without a text gives its fields: a step that names none of them would know nothing of them.
    value: fields && !isFilledText(value) ? textIn({ fields }) : value,
    text: textIn(all),
    shown: textIn(all, false),
  };
}

/** Values without the list that a loop goes through, and without others that hold some of the same. */
function withoutList(items: readonly unknown[]): (value: unknown) => unknown {
  const known = new Set(items.map((item) => JSON.stringify(item)));
  const isOfOthers = (list: unknown) =>
    Array.isArray(list) && list.some((each) => known.has(JSON.stringify(each)));
  return function leave(value): unknown {
    // An automation's text ends with what it was called with, which may hold the list among other things.
    if (isString(value) && runbookIn(value) !== value) {
      const sent = saidData(value) ?? startedWith(value);
      const left = leave(sent);
      if (isDeepStrictEqual(left, sent)) return value;
      // Whoever has called it gives no instructions, also with the rest.
      return automationPrompt(runbookIn(value), { payload: isNothing(left) ? "" : JSON.stringify(left) });
    }
    const isList = isString(value)
      ? isOfOthers(listIn(value)) || isDeepStrictEqual(typedList(value), items)
      : isOfOthers(queriedRows(value) ?? value);
    if (isList) return undefined;
    if (!isRecord(value)) return value;
    const all = Object.entries(value).map(([name, each]) => [name, leave(each)] as const);
    const left = all.filter(([, each]) => each !== undefined);
    // Beside a called flow's list, there may be only empty fields.
    const isEmpty = left.every(([, each]) => isNothing(each) || isDeepStrictEqual(each, []));
    return isEmpty && left.length < all.length ? undefined : Object.fromEntries(left);
  };
}

/** What has come to a loop beside its list. Whoever works for one of several reads nothing of the others. */
export function besideList(
  situation: RunSituation,
  frame: Frame,
  came: readonly Parcel[],
  items: readonly unknown[],
): readonly Parcel[] {
  const own = filesIn(situation, items);
  const leave = withoutList(items);
  return withSources(withoutAttempts(came))
    .map((each) => {
      const { madeBy } = each;
      const files = Object.fromEntries(Object.entries(each.files).filter(([id]) => !own.includes(id)));
      if (!isStarted(situation.plan, madeBy)) return { ...each, files, value: leave(each.value) };
      const outputs = frameWith(frame, madeBy)?.states.get(madeBy)?.outputs;
      const { value, text, shown } = started(situation, madeBy, outputs, leave);
      return { ...each, files, ...(text === undefined ? { value } : { text, shown }) };
    })
    .filter((each) => !isNothing(each.text ?? each.value) || ownFiles([each]).length > 0);
}
