/*
 * Handles requests about reminders, remembered facts and the daily brief, and sets up the login
 * for the office platform. A typical task reads the user's wish with a parser from the client SDK,
 * throws NotDone with a question if something is lacking, yields a tool call and words the answer
 * from the result. Tool output arrives as text, so it is parsed as JSON and read through checks
 * that accept any shape. Tasks are rerun with the results so far, which matters most for
 * forgetting, where an earlier result changes afterwards.
 */
import { isNamedBy } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { memoryRequestIn } from "@corvane/client-sdk/digitalCompanion/memory/requestsInWords.ts";
import { briefTimeIn, reminderIn } from "@corvane/client-sdk/spokenRequests/homeRequests.ts";
import {
  isRecord,
  isString,
  parseJson,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "../texts.ts";
import { NotDone, use, type Steps, type TaskContext } from "./task.ts";

/**
 * Caps the reminders after they have been fetched, but for facts it is sent to the tool as the
 * limit.
 */
const MAX_LISTED = 10;
const HALF_A_YEAR_MS = 182 * 86_400_000;

/**
 * Words the time of a reminder as the tool reports it: daily, weekly or on one date. The clock
 * time is inserted as it stands, without conversion between time zones.
 */
function describe(reminder: unknown, { locale, translate }: TaskContext): string {
  const { recurrence, localDate, localTime, weekDay } = (isRecord(reminder) ? reminder : {}) as ValueRecord;
  const time = isString(localTime) ? localTime : "";
  if (recurrence === "DAILY") return translate("everyDay", { time });
  const isWeekly = recurrence === "WEEKLY";
  // 2024 began with a Monday.
  const date = new Date(isWeekly ? Date.UTC(2024, 0, Number(weekDay)) : `${String(localDate)}T00:00:00Z`);
  // "December 30", said on the day after, is a year away.
  const year = date.getTime() - Date.now() > HALF_A_YEAR_MS ? "numeric" : undefined;
  // A weekly reminder shows only its weekday: `weekDay` 1 becomes January 1, 2024, a Monday, and 7
  // becomes the Sunday of that week. For a dated one an undefined `year` makes the formatter leave
  // the year out.
  const form = isWeekly ? { weekday: "long" } : { year, month: "long", day: "numeric", weekday: "short" };
  // The date was built as midnight UTC, so it must be formatted in UTC too. In a zone west of it,
  // the day before would be shown.
  const day = date.toLocaleDateString(locale, { ...form, timeZone: "UTC" } as Intl.DateTimeFormatOptions);
  return translate(isWeekly ? "everyWeek" : "onDay", { day, time });
}

export function* remind(context: TaskContext): Steps {
  const { translate } = context;
  const { title, ...when } = reminderIn(context);
  // The time is checked before the title, so a request that lacks both is first asked for the
  // time. Either a clock time or a number of minutes from now will do.
  if (when.time === undefined && when.inMinutes === undefined) throw new NotDone(translate("remindWhen"));
  if (title === undefined) throw new NotDone(translate("remindOfWhat"));
  const result = parseJson(yield* use("remind", { title, ...when }));
  // The answer describes the reminder that the tool has stored, not the request, so "in 20
  // minutes" is confirmed with a real day and time.
  const reminder = valueAt(result, "reminderReceipt", "reminder");
  const answer = translate("reminderSet", { when: describe(reminder, context), title });
  // The tool's note is for whoever writes from a phone.
  return valueAt(result, "note") === undefined ? answer : `${answer}\n\n${translate("remindedInApp")}`;
}

export function* reminders(context: TaskContext): Steps {
  const result = parseJson(yield* use("reminders", {}));
  const items = valueAt(result, "items");
  // Entries without a next time to fire are not coming any more and are left out before the limit
  // applies.
  const coming = (Array.isArray(items) ? items : []).filter(
    (item) => valueAt(item, "nextFireAt") !== undefined,
  );
  if (coming.length === 0) return context.translate("noReminders");
  const lines = coming
    .slice(0, MAX_LISTED)
    .map(
      (item) => `- ${describe(item, context)}${context.translate("colon")}${String(valueAt(item, "title"))}`,
    );
  return [context.translate("reminderList"), "", ...lines].join("\n");
}

export function* remember({ values, translate }: TaskContext): Steps {
  // `text` wins over `sought` if both are set; the same order holds when forgetting.
  const content = (values["text"] ?? values["sought"] ?? "").trim();
  yield* use("remember", { content });
  return translate("remembered");
}

/** The facts that the tool lists, one JSON value a line. */
const factsIn = (result: string) =>
  result.split("\n").flatMap((line) => {
    // Only lines that open a JSON object can be facts; remarks of the tool are passed over. An
    // object without a string id and string content is dropped as well, so callers can rely on
    // both.
    const fact = line.startsWith("{") ? parseJson(line) : undefined;
    const [id, content] = [valueAt(fact, "id"), valueAt(fact, "content")];
    return isString(id) && isString(content) ? [{ id, content }] : [];
  });
/**
 * A fact may span several lines; joining them keeps it to one bullet.
 */
const listed = (facts: ReturnType<typeof factsIn>) =>
  facts.map(({ content }) => `- ${content.replaceAll("\n", " ")}`);

export function* recall({ translate }: TaskContext): Steps {
  const facts = factsIn(yield* use("recall", { limit: MAX_LISTED }));
  if (facts.length === 0) return translate("nothingKnown");
  return [translate("known"), "", ...listed(facts)].join("\n");
}

/** What "what you know about my cat" names; undefined for all that is known of the user. */
function namedIn(query: string): string | undefined {
  // Puts the query into a whole "forget" request in each of the four languages, so that the parser
  // for such requests works out what is meant. The first reading that is a request to forget
  // decides, even if its `forget` is undefined, which stands for everything. If none is
  // recognised, the query is used as it is.
  const requests = [`忘掉${query}`, `forget ${query}`, `${query}忘れてください`, `${query} 잊어줘`];
  const found = requests.map(memoryRequestIn).find((request) => request && "forget" in request);
  return found && "forget" in found ? found.forget : query;
}

/** Once the facts are forgotten, the agent runtime takes them out of what the search has found. */
const LEFT_OUT = /^\[.* left out here\.\]$/m;

/**
 * The word boundaries keep "sand" in one piece, while the other joiners split without spaces
 * around them. "my car and my lunch" gives "my car" and "my lunch".
 */
const SEVERAL = /\s*(?:\band\b|和|以及|そして|그리고|[,，、])\s*/i;

/**
 * Forgetting works by id, so the facts are recalled first, narrowed down here to those that the
 * query names, and then passed on to the "forget" tool.
 */
export function* forget({ values, translate }: TaskContext): Steps {
  const query = namedIn((values["text"] ?? values["sought"] ?? "").trim());
  // Without a query the key is left out altogether, which asks for facts of any content.
  const result = yield* use("recall", { limit: 100, ...(query !== undefined && { query }) });
  const found = factsIn(result);
  // Filters `found` rather than collecting per name, so a fact that fits two names appears once.
  const namedBy = (...names: readonly string[]) =>
    found.filter((fact) => names.some((name) => isNamedBy(name, fact)));
  // The whole phrase is tried first. Only if it names no fact is it split, and then a fact that
  // fits one of the parts is enough.
  const whole = query === undefined ? found : namedBy(query);
  // "My car and my lunch" are rarely in one fact.
  const facts = whole.length > 0 ? whole : namedBy(...(query?.split(SEVERAL) ?? []));
  // After the facts are forgotten, the rerun sees a recall result from which they have been taken
  // out, so `facts` can be empty although the task succeeded. The remark about what was left out
  // tells this from a query that never matched; without the test the user would read that nothing
  // was found.
  if (facts.length === 0 && !LEFT_OUT.test(result))
    return query === undefined ? translate("nothingKnown") : translate("unknownFact", { text: query });
  yield* use("forget", { ids: facts.map(({ id }) => id) });
  return translate("forgotten");
}

export function* briefTime({ values, translate }: TaskContext): Steps {
  const wish = briefTimeIn(values);
  if (!wish) throw new NotDone(translate("briefWhen"));
  // One request moves one edition; the computed key below sends only that one, so the other is not
  // mentioned to the tool.
  const { edition, time } = wish;
  yield* use("briefTime", { [edition]: time });
  return translate(edition === "morning" ? "morningBriefSet" : "eveningBriefSet", { time });
}

/** Installs the office platform's tool, repairs it if need be, and opens the login. */
export function* setUpOfficePlatform(applicationId: string, translate: Translate): Steps {
  // The phases share one tool and differ only in `phase`. The parsed result is left unknown, so
  // the caller tests its fields strictly.
  function* call(phase: string): Steps<unknown> {
    return parseJson(yield* use("authorizeTodo", { applicationId, phase }));
  }
  // `result` holds the answer of the latest phase. Repair runs only if the installation offers it,
  // and the login opens only after an `ok`. If installation fails without a repair, authorisation
  // is skipped and the same result leads to the error below.
  let result = yield* call("install");
  if (valueAt(result, "repairAvailable") === true) result = yield* call("repair");
  if (valueAt(result, "ok") === true) result = yield* call("authorize");
  if (valueAt(result, "ok") === true) return translate("officeReady");
  const step = valueAt(result, "step");
  // A result that names no step is taken as a login that was not completed. A named step means
  // that setting up failed there, and the reason is added if it is a string: "copy" and "disk
  // full" give "copy: disk full".
  if (!isString(step)) throw new NotDone(translate("officeClosed"));
  const reason = [step, valueAt(result, "reason")].filter(isString).join(": ");
  throw new NotDone(translate("officeFailed", { reason }));
}
