/*
 * Gives a model three tools to set up, list and change the user's automations, which the host
 * keeps: the tools check the input, ask for permission where something changes, and pass the
 * request on through `callHost`. They share the session's `knownRunbooks`, which holds by
 * automation id the instructions that the agent last read or wrote. Creating, reading one by id
 * and rewriting fill it, and new instructions are refused while it disagrees with the host's
 * record. Input is checked before the permission question, and the change itself is sent after it.
 */
import { createHash } from "node:crypto";
import path from "node:path";
import * as z from "zod/mini";
import {
  CORVANE_AUTOMATION_CONNECTORS_METHOD,
  CORVANE_CREATE_AUTOMATION_METHOD,
  CORVANE_MANAGE_AUTOMATION_METHOD,
} from "@corvane/client-sdk/automations/agentMethods.ts";
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import type { Schema } from "@corvane/client-sdk/validation/parse.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { callHost, ONLY_IN_APP } from "./callHost.ts";
import { isWithin } from "./files/paths.ts";
import { homeFolder, pathOf } from "./files/places.ts";
import { choice, count, flag, list, optional, text } from "./input.ts";
import { defineTool, ToolFailure, type ToolContext } from "./tool.ts";

const offersSchema = z.lazy(() =>
  z.object({
    connectors: z._default(
      z.array(
        z.object({
          serverId: z.string(),
          name: z.string(),
          ownerName: z.string(),
          target: z.string(),
          tools: z.array(z.string()),
        }),
      ),
      [],
    ),
  }),
);
const createdSchema = z.lazy(() =>
  z.object({ id: z.string(), title: z.string(), authorizationRequired: z.optional(z.boolean()) }),
);
/**
 * Only the title is certain. Without `runbook` there is nothing to compare before a rewrite, and
 * without `schedules` the automation counts as having no times.
 */
const foundSchema = z.lazy(() =>
  z.object({
    title: z.string(),
    runbook: z.optional(z.string()),
    version: z.optional(z.number()),
    schedules: z.optional(z.array(z.object({ schedule: z.string() }))),
  }),
);
/**
 * Accepts any object and keeps its fields, since the answer goes to the model as JSON in full. The
 * narrower schemas serve answers that the code itself reads.
 */
const resultSchema = z.lazy(() => z.record(z.string(), z.unknown()));

const SCHEDULE =
  'Five CRON fields in the time zone below, such as "0 9 * * 1-5" for every weekday at nine, or "0 9 * * 1#1" for the first Monday of each month: a day of the month and one of the week together mean either of them.';
const REFUSED =
  "What takes the user's permission is refused in a run, where nobody is asked: commands that do more than look, deletions, chat messages, files outside the folder and its readFolders, web pages that neither its instructions nor a search name, and changes of their reminders, wiki and the like. If the work needs one of these, tell the user before you set it up.";
const TIME_ZONE = 'An IANA time zone, such as "Asia/Shanghai"; the user\'s own by default.';

const readFolders = optional(
  list(
    text("Its whole path."),
    "The folders outside this one that the runs have to read, each as the instructions name it. They can't change anything there.",
  ),
);

/** As the user reads them, and the runs will find them. */
async function wholePaths(given: readonly string[] | undefined, { turn }: ToolContext) {
  // Resolves relative folders against the session's folder: "../notices/today" in /work/a becomes
  // /work/notices/today. One folder that is too broad fails the whole call. If none are given, the
  // result stays undefined instead of an empty list.
  const home = await homeFolder();
  return given?.map((each) => {
    const place = path.resolve(turn.session.cwd, pathOf(each));
    if (isWithin(place, home))
      throw new ToolFailure(
        "TOOL_INPUT_INVALID",
        `${each} is too much to be read. Name the folders in it that are needed.`,
      );
    return place;
  });
}

/** A model that has missed the response calls again with the same input. */
const keyOf = (input: object, { turn: { session, prompt } }: ToolContext): string =>
  createHash("sha256")
    .update(JSON.stringify([session.id, prompt.turnId, input]))
    .digest("hex");

export const createAutomation = defineTool({
  name: "create_automation",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Sets up work that is done at a set time, once or again and again, when the user asks for it. Nobody is there to be asked during a run, so the runbook must hold all that it needs to know.",
  fields: {
    title: text("A short name in the user's language, at most 160 characters."),
    runbook: text(
      `What to do in each run, as complete instructions in the user's language. A run can't read what is attached to this conversation: copy such files into the folder first or, where it works without the folder, write here what it needs of them. If a run needs such a file as it is on that day, let it work in the folder and name the file there: an attachment is a copy from when it was sent. ${REFUSED}`,
    ),
    schedule: text(SCHEDULE),
    once: optional(
      flag(
        'Whether it is done only at the first of these times, as for "tonight at eight". To move it to another day, delete it and set up a new one.',
      ),
    ),
    timezone: optional(text(TIME_ZONE)),
    executorName: optional(
      text(
        "The agent, digital employee or squad that does it, if the user has named one. A run has only the connectors of whoever does it, not those that the user has added to this conversation: if the work needs one of these, tell the user before you set it up. Of its connectors, it uses only the tools that are set to “Allow” in their lists: if the work needs others, tell the user that, too.",
      ),
    ),
    showInWorkspace: optional(
      flag(
        "Whether each run is a conversation in this folder on the user's computer, as by default. Otherwise it is a work item, which can't use the folder.",
      ),
    ),
    reuseConversation: optional(flag("Whether all runs share one conversation.")),
    readFolders,
    inCloud: optional(
      flag("Whether it works in the cloud, also while the user's computer is off, and without this folder."),
    ),
  },
  title: ({ title }, translate) => translate("createAutomation", { title }),
  async run(input, context) {
    // Without a word on the place, runs show in the workspace, and with `inCloud` true they don't;
    // an explicit `showInWorkspace` wins over both. `job` keeps the remaining fields, which go to
    // the host under their own names.
    const { inCloud, showInWorkspace = inCloud !== true, timezone = localTimeZone(), ...job } = input;
    const subject = JSON.stringify(input);
    const { executorName } = input;
    const folders = await wholePaths(input.readFolders, context);
    const asked = executorName === undefined ? {} : { executorName };
    // Asked for before the permission, because the card has to name the connectors. The same
    // answer later goes out as `connectorUse`, so what is sent is what the user was shown.
    const { connectors } = await callHost(context, CORVANE_AUTOMATION_CONNECTORS_METHOD, asked, offersSchema);
    const used = connectors.map(
      ({ name, ownerName, tools, target }) => `${name} (${ownerName}): ${[...tools, target].join(", ")}`,
    );
    // Shows what the input alone doesn't tell: defaults filled in, whole paths, and connectors if
    // there are any. It must stay before the call that creates.
    await context.permits.require("action", undefined, subject, () => ({
      showInWorkspace,
      timezone,
      readFolders: folders,
      ...(used.length > 0 && { connectors: used }),
    }));
    // `readFolders` after `...job` replaces the paths as the model wrote them.
    // `executionEnvironment` is left out, not set to "local", when the model hasn't said. The key
    // depends on session, turn and input, so a call repeated in this turn carries the same one,
    // and one in a later turn doesn't.
    const params = {
      ...job,
      ...(inCloud !== undefined && { executionEnvironment: inCloud ? "cloud" : "local" }),
      showInWorkspace,
      timezone,
      readFolders: folders,
      connectorUse: connectors.map(({ serverId, target, tools }) => ({ serverId, target, tools })),
      idempotencyKey: keyOf(input, context),
    };
    const { id, title, authorizationRequired } = await callHost(
      context,
      CORVANE_CREATE_AUTOMATION_METHOD,
      params,
      createdSchema,
    );
    // The agent wrote these instructions, so it may rewrite them without reading them first.
    // Should the host's record differ from the trimmed text, the next rewrite is refused and
    // brings the current text along.
    context.turn.session.knownRunbooks.set(id, job.runbook.trim());
    const remark = context.turn.prompt.assistantConversation ? ` ${ONLY_IN_APP}` : "";
    return {
      text: authorizationRequired
        ? `"${title}" (${id}) exists, but can't run yet: the user has to open it among the automations and allow it to act in their name. Don't create it again.`
        : `"${title}" (${id}) is set up. The user finds it, and what each run brings, among the automations. Nothing of that comes into this conversation: say so if it is expected here.${remark}`,
      shown: title,
    };
  },
});

export const listAutomations = defineTool({
  name: "list_automations",
  kind: "read",
  isReadOnly: true,
  description:
    "Lists the user's automations with their ids, times and at most their ten latest runs, the newest first.",
  fields: {
    automationId: optional(text("Only this one, with its whole instructions.")),
    query: optional(text("Words that the title or the instructions contain.")),
    page: optional(count("From 1.")),
  },
  title: (_, translate) => translate("listAutomations"),
  async run({ automationId, ...input }, context) {
    const wanted = automationId ? { operation: "get", automationId } : { operation: "list", ...input };
    const params = { input: wanted };
    const found = await callHost(context, CORVANE_MANAGE_AUTOMATION_METHOD, params, resultSchema);
    // Counts as read only when an id was given and its instructions came back. A plain list
    // doesn't, so a rewrite after it can still be refused.
    if (automationId && isString(found["runbook"]))
      context.turn.session.knownRunbooks.set(automationId, found["runbook"]);
    return { text: JSON.stringify(found) };
  },
});

/** Which of its times a new one takes the place of. Those that the model doesn't name must not go with it. */
function replacedTimes(times: readonly string[], given = ""): readonly string[] {
  // With the times "0 9 * * 1-5" and "30 17 * * 5" and nothing given, `named` stays empty and the
  // call fails with both listed. With one time or none, leaving it out means "all".
  const named = given || (times.length > 1 ? "" : "all");
  if (named === "all") return times;
  if (named === "none") return [];
  if (times.includes(named)) return [named];
  throw new ToolFailure(
    "TOOL_INPUT_INVALID",
    `Say in "replaces" which of its times the new one takes the place of, "all" or "none". It has: ${times.join("; ")}`,
  );
}

export const changeAutomation = defineTool({
  name: "change_automation",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Switches one of the user's automations on or off, runs it once now, gives it other times or other instructions, or deletes it, when the user asks for that.",
  fields: {
    automationId: text("Its id, from list_automations."),
    action: choice(["enable", "disable", "run", "reschedule", "rewrite", "delete"], "What to do."),
    schedule: optional(text(`For "reschedule". ${SCHEDULE}`)),
    timezone: optional(text(TIME_ZONE)),
    replaces: optional(
      text(
        'For "reschedule" of one with several times: which of them the new one takes the place of, as list_automations gives it; or "all". "none" adds it to them.',
      ),
    ),
    newRunbook: optional(
      text(
        `For "rewrite": all that it is to do in each run, in the place of its earlier instructions. Read these first, with list_automations and its id. ${REFUSED}`,
      ),
    ),
    readFolders,
    title: optional(text('For "rewrite": another name. By itself, it leaves the instructions as they are.')),
  },
  title: (_, translate) => translate("changeAutomation"),
  async run(input, context) {
    const manage = <Result>(params: object, schema: Schema<Result>) =>
      callHost(context, CORVANE_MANAGE_AUTOMATION_METHOD, { input: params }, schema);
    const { action: operation, newRunbook, replaces: named, readFolders: given, ...change } = input;
    const folders = newRunbook ? await wholePaths(given, context) : undefined;
    const { automationId } = change;
    if (operation === "rewrite" && !newRunbook && !change.title)
      throw new ToolFailure("TOOL_INPUT_INVALID", '"rewrite" needs "newRunbook", "title" or both.');
    const { knownRunbooks } = context.turn.session;
    // The user agrees to what its record says, not to what the model calls it.
    const found = await manage({ operation: "get", automationId }, foundSchema);
    const { title, runbook, schedules = [] } = found;
    // Refuses new instructions from a model that doesn't know the present ones, so that adding a
    // line can't drop the rest. Given "Count the complaints, too." alone, it answers with the
    // record's text, to be sent again in full. A record without a runbook and a change of name
    // alone pass.
    if (operation === "rewrite" && newRunbook && runbook && knownRunbooks.get(automationId) !== runbook) {
      // Noted before the failure, because the message itself shows the model the text. The next
      // call passes this check unless the record has changed in between.
      knownRunbooks.set(automationId, runbook);
      throw new ToolFailure(
        "TOOL_INPUT_INVALID",
        `You haven't read its instructions as they are now. Call again, with all of them that is to stay:\n${runbook}`,
      );
    }
    const times = schedules.map(({ schedule }) => schedule);
    const replaces = operation === "reschedule" ? replacedTimes(times, named) : undefined;
    // Whoever stops it needn't read what it did.
    const runs = operation === "enable" || operation === "reschedule" || operation === "run";
    // The version read above goes along, so that the host can compare it with its own. Disabling
    // and deleting send none.
    const expectedVersion = runs || operation === "rewrite" ? found.version : undefined;
    // Set before the question below, so that the user can see what will run. With "none",
    // `replaces` is an empty list, which is truthy: the field is then given as undefined.
    if (runs)
      context.permits.show(async () => ({
        runbook,
        ...(replaces && { replaces: replaces.length > 0 ? replaces : undefined }),
      }));
    // The title comes from the record. The translation key is built from the action, so a new
    // action needs its own text, as "enable" has `enableAutomation`.
    await context.permits.require(
      "action",
      context.translate(`${operation}Automation`, { title }),
      JSON.stringify(input),
      folders && (() => ({ readFolders: folders })),
    );
    // A second run would do the work twice, so a call repeated in the same turn carries the same
    // key.
    const idempotencyKey = operation === "run" ? keyOf(input, context) : undefined;
    // An empty `newRunbook` goes out as undefined, not as empty instructions, while an empty
    // `replaces` is sent as it is: the new time then joins the others.
    const changed = await manage(
      {
        operation,
        ...change,
        replaces,
        runbook: newRunbook || undefined,
        readFolders: folders,
        expectedVersion,
        idempotencyKey,
      },
      resultSchema,
    );
    // Stands after the host's answer, so a change that fails or is refused leaves the earlier text
    // as the known one.
    if (operation === "rewrite" && newRunbook) knownRunbooks.set(automationId, newRunbook.trim());
    const remark = operation === "rewrite" && !newRunbook ? "\nOnly its name has changed." : "";
    return { text: JSON.stringify(changed) + remark, shown: title };
  },
});
