/*
 * Turns a tool call into the card by which somebody allows it: a question, notes on how far a yes
 * reaches, rows of detail and a word for the act. The question is settled before the rows, because
 * a field that it already names needs no row. The command and the changes come first among the
 * rows, then the remaining fields, then the contents of named files. Several alike steps each get
 * a card from the same function, and these are merged into one. A connector's fields keep their
 * raw names, while other calls get translated labels and special rows.
 */
import type { Locale, MessageKey, Translate } from "@corvane/localization";
import { createFormatter } from "@corvane/localization/intl.ts";
import { connectorCallTitle } from "../connectors/connectorName.ts";
import { RISK_LEVELS } from "../agents/workers.ts";
import { REQUESTER_RECIPIENT } from "../messages/workMessageSends.ts";
import { localTimeZone } from "../automations/schedule.ts";
import { readAutomationToolCall } from "../automations/toolCall.ts";
import { parseSchedulePattern } from "../schedules/pattern.ts";
import { scheduleText, upcomingTimesText } from "../schedules/scheduleText.ts";
import { readJsonRecord } from "../text/embeddedJson.ts";
import { escapePattern } from "../text/patterns.ts";
import { visibleText } from "../text/visibleText.ts";
import { isOneOf, isRecord, isString, isTextList, valueAt, type ValueRecord } from "../validation/values.ts";
import type { ActionCard, ActionEntry } from "./actionCard.ts";
import { readAlikeSteps, type AlikeStep } from "./alikeSteps.ts";
import { coveredStepsText } from "./coveredSteps.ts";
import { changedFields, toolCallDiff } from "./fileChanges.ts";
import { readToolProtocol, type ToolCallHeader } from "./names.ts";
import { shellCommandText } from "./shellCommands.ts";
import { NAMED_CONTENTS, readStepFiles, stepFileEntry } from "./stepFiles.ts";

/** A longer title is no name of an act, but what somebody has written. */
const MAX_TITLE_LENGTH = 200;

type Act = MessageKey & `toolPermission.act.${string}`;

/**
 * What sets one tool's card apart from the general rules. Fields in `said` get no row, and the one
 * in `text` is shown as prose instead of as a labelled value.
 */
interface OwnTool {
  readonly act: Act;
  /** The field that others will read. */
  readonly text?: string;
  /** What the question says in words. */
  readonly said?: readonly string[];
  /** How far a yes reaches. */
  readonly reach?: MessageKey & `toolPermission.reach.${string}`;
}

/**
 * As a Map it finds nothing for a tool that is named like an object's built-in member, such as
 * "constructor". The undefined in the key type admits calls whose name can't be read.
 */
const OWN_TOOLS = new Map<string | undefined, OwnTool>(
  Object.entries({
    change_automation: { act: "toolPermission.act.change", said: ["action", "automationId"] },
    create_automation: { act: "toolPermission.act.turnOn", reach: "toolPermission.reach.automation" },
    create_digital_employee: { act: "toolPermission.act.create", said: ["name", "roleTitle"] },
    export_pdf: { act: "toolPermission.act.write" },
    generate_image: { act: "toolPermission.act.generate", reach: "toolPermission.reach.image" },
    generate_video: { act: "toolPermission.act.generate", reach: "toolPermission.reach.video" },
    kelt_api_request: { act: "toolPermission.act.send" },
    run_script: { act: "toolPermission.act.write" },
    send_work_message: { act: "toolPermission.act.send", text: "content" },
    skill_install: { act: "toolPermission.act.install" },
    skill_manage: { act: "toolPermission.act.allow", said: ["action", "name"] },
    start_orchestration: { act: "toolPermission.act.run" },
    wiki_archive: { act: "toolPermission.act.save" },
    wiki_import: { act: "toolPermission.act.save" },
    wiki_write: { act: "toolPermission.act.save", text: "markdown" },
    workbench_ui: { act: "toolPermission.act.allow", said: ["action", "target"] },
    copy_file: { act: "toolPermission.act.write" },
    write_document: { act: "toolPermission.act.write", said: ["decimals"] },
    write_file: { act: "toolPermission.act.write" },
  } satisfies Record<string, OwnTool>),
);

/** What a tool's `action` says, where one tool does several things. */
const ACTS_OF_ACTIONS = new Map<unknown, Act>([
  ["delete", "toolPermission.act.delete"],
  ["disable", "toolPermission.act.turnOff"],
  ["enable", "toolPermission.act.turnOn"],
  ["run", "toolPermission.act.run"],
  ["uninstall", "toolPermission.act.delete"],
]);

/** They needn't stand below a question that has them. */
const NAMING_FIELDS: readonly string[] = ["path", "query", "recipient", "source", "title"];

/**
 * A kind that is missing here ends in the general word for allowing.
 */
const ACTS_OF_KINDS = new Map<string, Act>([
  ["execute", "toolPermission.act.run"],
  ["edit", "toolPermission.act.edit"],
  ["delete", "toolPermission.act.delete"],
  ["read", "toolPermission.act.read"],
  ["fetch", "toolPermission.act.open"],
]);

/**
 * The first case that fits wins: a command, then addresses, then single tools, and the call's
 * title last. The result may still be too long for a question, which toolCallCard checks.
 */
function question(call: ToolCallHeader, fields: ValueRecord, command: string, t: Translate, locale: Locale) {
  const { protocolName, connectionName } = readToolProtocol(call);
  const { title: name, schedule, recipient, url, links, files } = fields;
  if (command) {
    // Outer blank lines don't count, inner ones do: "cd a\nls\n" is a script of 2 lines.
    const count = command.trim().split("\n").length;
    return count > 1 ? t("toolPermission.ask.script", { count }) : t("toolPermission.ask.command");
  }
  const address = isString(url) ? URL.parse(url) : undefined;
  if (call.kind === "fetch" && address) {
    // A link that doesn't parse is left out of both counts.
    const others = isTextList(links) ? links.flatMap((link) => URL.parse(link) ?? []) : [];
    const addresses = [address, ...others];
    // Counts the query parameters of all addresses together. One with "?x=1&y=2" and one without a
    // query make 2 addresses and a count of 2.
    const count = addresses.reduce((sum, { searchParams }) => sum + searchParams.size, 0);
    if (addresses.length > 1)
      return count > 0
        ? t("toolPermission.ask.addressesWithData", { addresses: addresses.length, count })
        : t("toolPermission.ask.addresses", { addresses: addresses.length });
    return count > 0
      ? t("toolPermission.ask.addressWithData", { host: address.host, count })
      : t("toolPermission.ask.address", { host: address.host });
  }
  if (protocolName === "kelt_api_request") return t("toolPermission.ask.kelt");
  if (protocolName === "send_work_message" && isString(recipient)) {
    const person = recipient === REQUESTER_RECIPIENT ? t("toolPermission.you") : recipient;
    const count = isTextList(files) ? files.length : 0;
    return count > 0
      ? t("toolPermission.ask.messageWithFiles", { recipient: person, count })
      : t("toolPermission.ask.message", { recipient: person });
  }
  if (protocolName === "create_automation" && isString(name) && isString(schedule))
    return t("toolPermission.ask.automation", {
      title: name,
      schedule: scheduleOf(schedule, fields, t, locale),
    });
  // A title that is too long or has line breaks isn't put into the question. toolCallCard gives it
  // a row of its own when there is no command.
  const title = isName(call.title) ? call.title : "";
  if (!title) return t("toolPermission.ask.step");
  return connectionName
    ? t("toolPermission.ask.connector", { title: connectorCallTitle(title, t) })
    : t("toolPermission.ask", { title });
}

/** As a whole: a copy to "key.pem.txt" doesn't name its source "key.pem". */
const isNamedIn = (question: string, text: string): boolean =>
  new RegExp(`(?<![\\w.~/\\\\-])${escapePattern(text)}(?![\\w/\\\\-]|\\.\\w)`).test(question);

const isName = (title: string) => title.length <= MAX_TITLE_LENGTH && !title.includes("\n");

/**
 * A schedule that runs once is told by its next time alone, others by their pattern in words.
 * Without a time zone in the fields, the local one applies.
 */
function scheduleOf(schedule: string, { timezone, once }: ValueRecord, t: Translate, locale: Locale): string {
  const [zone, format] = [isString(timezone) ? timezone : localTimeZone(), createFormatter(locale)];
  return once === true
    ? upcomingTimesText(schedule, zone, format, 1)
    : scheduleText(schedule, zone, t, format);
}

/**
 * A list with a line break in one of its items is shown as JSON, since joined lines would hide
 * where an item ends. Callers must leave out undefined, for which JSON.stringify gives no string.
 */
function valueText(value: unknown, t: Translate): string {
  if (value === true || value === false) return t(value ? "toolPermission.yes" : "toolPermission.no");
  if (isTextList(value) && !value.some((item) => item.includes("\n"))) return value.join("\n");
  return isString(value) ? value : JSON.stringify(value, undefined, 2);
}

/** More would be a table that nobody reads. */
const MAX_NAMED_LENGTH = 4_000;

/** A row for each value, however deep it lies: nobody has to read JSON. */
function namedValues(label: string, value: unknown, t: Translate): ActionEntry[] {
  // A list of texts stays one row, and so does an empty record. Under the label "L",
  // {"a":[{"b":1}]} becomes one row "L · a · 1 · b" with the value "1": list positions count from
  // 1.
  const isList = Array.isArray(value) && !isTextList(value);
  const members = isRecord(value) || isList ? Object.entries(value) : [];
  if (members.length === 0) return [{ kind: "field", label, value: valueText(value, t) }];
  return members.flatMap(([name, member]) =>
    namedValues(`${label} · ${isList ? Number(name) + 1 : name}`, member, t),
  );
}

/**
 * The words are joined by spaces later, so one that has a space or is empty needs quotes to remain
 * visible as one word.
 */
const quoted = (word: string): string =>
  /^[\w@%+=:,./-]+$/.test(word) ? word : `"${word.replace(/["\\]/g, "\\$&")}"`;

/** Of several like calls, each stands there whole. */
function alikeCard(
  call: ToolCallHeader,
  steps: readonly AlikeStep[],
  t: Translate,
  locale: Locale,
): ActionCard {
  // A step's own fields replace those of the call, and the rest, such as the kind, is shared.
  const cards = steps.map((step) => ({ step, card: toolCallCard({ ...call, ...step }, t, locale) }));
  // Gives the value that all cards share, or undefined as soon as two differ.
  const only = <Value>(values: readonly Value[]) => (new Set(values).size === 1 ? values[0] : undefined);
  const hasSameQuestion = only(cards.map(({ card }) => card.question)) !== undefined;
  const entries = cards.flatMap(({ step, card }): readonly ActionEntry[] => {
    const path = valueAt(step.input, "path");
    // The question to a single one has said where it lies.
    if (call.kind === "delete" && card.entries.length === 0 && isString(path))
      return [{ kind: "file", path }];
    // Three steps with the same question and a command each give three command rows without the
    // question between them. When the questions differ, or a card has no rows, the question stands
    // above as text.
    const isSaid = hasSameQuestion && card.entries.length > 0;
    return [...(isSaid ? [] : [{ kind: "text", text: card.question } as const]), ...card.entries];
  });
  // A note that several steps share is told once.
  const context = [...new Set(cards.flatMap(({ card }) => card.context ?? []))];
  const { connectionName } = readToolProtocol(call);
  const title = isName(call.title) ? call.title : "";
  const question = title
    ? t("toolPermission.ask", { title: connectionName ? connectorCallTitle(title, t) : title })
    : t("toolPermission.ask.step");
  // When the acts differ, such as deleting and running, the button can't name one of them, so the
  // general word for allowing stands in.
  return {
    question: visibleText(question),
    ...(context.length > 0 && { context }),
    entries,
    act: only(cards.map(({ card }) => card.act)) ?? t("toolPermission.act.allow"),
  };
}

/** All that a tool call does, in the words of who must allow it. */
export function toolCallCard(call: ToolCallHeader, t: Translate, locale: Locale): ActionCard {
  // This comes before any field is read: the steps return here one by one through alikeCard.
  const alike = readAlikeSteps(call.input);
  if (alike.length > 0) return alikeCard(call, alike, t, locale);
  const { protocolName, connectionName } = readToolProtocol(call);
  // A call without a readable name has no connection either, so it counts as own but finds no
  // entry in the table.
  const isOwn = connectionName === undefined;
  const tool = isOwn ? OWN_TOOLS.get(protocolName) : undefined;
  const {
    [NAMED_CONTENTS]: contents,
    runsMore,
    covers,
    ...given
  }: ValueRecord = readJsonRecord(call.input) ?? {};
  // Only own tools have these from the product; elsewhere they are fields like any other.
  const hasMore = isOwn && protocolName === "run_command" && runsMore === true;
  const covered = isOwn ? coveredStepsText(covers, t) : [];
  // The two fields that were taken out come back as ordinary ones unless they have become context.
  // A `runsMore` of "yes", or one from a different tool, thus still gets its row.
  const fields: ValueRecord = {
    ...given,
    ...(!hasMore && runsMore !== undefined && { runsMore }),
    ...(covered.length === 0 && covers !== undefined && { covers }),
  };
  // In a call of another kind a `command` field is no command to be run; it gets its row from
  // entriesOf.
  const command = call.kind === "execute" ? shellCommandText(call) : "";
  const worded = question(call, fields, command, t, locale);
  // A long recipient or schedule can make the question too long or break its line. The general one
  // then takes its place, and as it doesn't name those fields, they get rows below.
  const asked = isName(worded) ? worded : t("toolPermission.ask.step");

  // The tests run from special to general, and the first that fits decides. An empty list means
  // that the question has already said it.
  function entriesOf(name: string, value: unknown): ActionEntry[] {
    const text = valueText(value, t);
    if (isOwn && isString(value)) {
      if (name === "command") return [{ kind: "command", text }];
      if (name === "url" && URL.canParse(text)) return [{ kind: "address", url: text }];
      if (name === tool?.text) return [{ kind: "text", text }];
      // Compared with the question as finally asked: with "a.md" in it, a path "a.md" gets no row,
      // but after the fallback to the general question it does.
      if (NAMING_FIELDS.includes(name) && isNamedIn(asked, text)) return [];
    }
    if (call.kind === "fetch" && isOwn && name === "links" && isTextList(value))
      return value.map((url) => (URL.canParse(url) ? { kind: "address", url } : { kind: "text", text: url }));
    const isMessage = protocolName === "send_work_message";
    const isFiles = (isMessage && name === "files") || (protocolName === "delete_file" && name === "paths");
    if (isFiles && isTextList(value)) return value.map((path) => ({ kind: "file", path }));
    if (isOwn && name === "args" && isTextList(value))
      return [{ kind: "command", text: value.map(quoted).join(" ") }];
    // The name comes from the input, so the key may not exist. A translation equal to its key
    // counts as missing, and the field's own name becomes the label.
    const key = `toolPermission.field.${isMessage && name === "employeeId" ? "sender" : name}` as MessageKey;
    const known = isOwn ? t(key) : name;
    const label = known === key ? name : known;
    if (readAutomationToolCall(call) && name === "schedule") {
      const words = scheduleOf(text, fields, t, locale);
      // Its next times don't tell all of a schedule that has no words.
      const isCustom = parseSchedulePattern(text).kind === "CUSTOM";
      // Words that the question has are not repeated, but a custom pattern is always added. If
      // neither remains, there is no row.
      const value = [...(asked.includes(words) ? [] : [words]), ...(isCustom ? [text] : [])].join(" · ");
      return value ? [{ kind: "field", label, value }] : [];
    }
    if (isOwn && name === "risk" && isOneOf(value, RISK_LEVELS))
      return [{ kind: "field", label, value: t(`toolPermission.risk.${value}`) }];
    // Measured on the indented JSON. Beyond the limit the value stays whole in one row instead of
    // being split into many.
    return text.length > MAX_NAMED_LENGTH
      ? [{ kind: "field", label, value: text }]
      : namedValues(label, value, t);
  }

  const diff = toolCallDiff(call);
  // Fields that the changes show or that the table lists as said get no row.
  const shown = new Set([...changedFields(call), ...(tool?.said ?? [])]);
  // Follows the order in shellCommandText, where `command` goes before `cmd`. Only the field that
  // supplied the command is marked, so with both present `cmd` still gets a row.
  if (command) shown.add(isString(fields["command"]) || isTextList(fields["command"]) ? "command" : "cmd");
  const entries: ActionEntry[] = [];
  if (!isName(call.title) && !command) entries.push({ kind: "text", text: call.title });
  if (command) entries.push({ kind: "command", text: command });
  if (diff) entries.push({ kind: "changes", lines: diff });
  for (const [name, value] of Object.entries(fields))
    if (!shown.has(name) && value !== undefined) entries.push(...entriesOf(name, value));
  entries.push(...readStepFiles(contents).map((file) => stepFileEntry(file, t, locale)));
  // With `change_automation`, the action "disable" gives the word for turning off, while an action
  // that the map lacks falls back to the tool's own act. For tools that don't list `action` as
  // said, it is an ordinary field and doesn't change the act.
  const named = tool?.said?.includes("action") ? ACTS_OF_ACTIONS.get(fields["action"]) : undefined;
  const act =
    named ?? tool?.act ?? (isOwn ? ACTS_OF_KINDS.get(call.kind) : undefined) ?? "toolPermission.act.allow";
  // The comparisons are strict: a missing `showInWorkspace` isn't false, so it adds no note.
  const makesTasks =
    protocolName === "create_automation" &&
    (fields["inCloud"] === true || fields["showInWorkspace"] === false);
  const context = [
    ...(hasMore ? [t("toolPermission.reach.more")] : []),
    ...(tool?.reach ? [t(tool.reach)] : []),
    ...(makesTasks ? [t("toolPermission.reach.tasks")] : []),
    ...covered,
  ];
  // visibleText is applied only now, so the tests above compared the fields with the question as
  // it was worded.
  return { question: visibleText(asked), ...(context.length > 0 && { context }), entries, act: t(act) };
}
