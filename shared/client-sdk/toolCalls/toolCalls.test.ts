/*
 * Checks the functions that turn a recorded tool call into what a person reads: names and labels,
 * cleaned output, paths, diffs and the cards that ask for permission. Many tests build their input
 * with `call` and state only the fields that matter to the case. Labels come from the en-US
 * translator, so a change of wording there can fail tests here too. Apart from these two helpers
 * the tests share nothing, and the one that fakes the clock puts it back itself.
 */
import { readAutomationToolCall } from "../automations/toolCall.ts";
import { createTranslator } from "@corvane/localization";
import { expect, onTestFinished, test, vi } from "vitest";
import type { WorkbenchToolCall } from "../workbench/history.ts";
import { visibleText } from "../text/visibleText.ts";
import { actionEntriesText } from "./actionCard.ts";
import { calledPrograms } from "./calledPrograms.ts";
import { diffLines } from "./fileChanges.ts";
import { formatAnalysisDuration, toolActionLabel, webActivitySummary } from "./labels.ts";
import { toolCallName } from "./names.ts";
import { stepText } from "./stepText.ts";
import { toolCallCard } from "./toolCallCard.ts";
import { collectToolCallPaths, MAX_TOOL_CALL_PATHS } from "./paths.ts";
import { directoryListingResult, sanitizeToolOutput } from "./results.ts";
import { shellCommandRunningLabel, tokenizeShellCommand } from "./shellCommands.ts";

const t = createTranslator("en-US");
/**
 * The given fields are spread last and so override the defaults. `name` and `input` stay absent
 * unless a case sets them.
 */
const call = (fields: Partial<WorkbenchToolCall>): WorkbenchToolCall => ({
  id: "1",
  title: "",
  kind: "other",
  status: "completed",
  ...fields,
});

// Each row holds the fields, the name and the label. A name may come from the title ("run
// build_report") or the end of the id ("turn:skill_read"), while "Read file" yields none. "finish"
// has no name either, yet gets wording of its own. The edit row shows that a known name and path
// outweigh a title in another language. File URLs are percent-decoded and cut to their last part.
test.each<[Partial<WorkbenchToolCall>, string | undefined, string]>([
  [{ title: "run build_report" }, "build_report", "Use the tool build_report"],
  [{ title: "Read file" }, undefined, "Read file"],
  [{ id: "turn:skill_read" }, "skill_read", "Read a skill"],
  [{ name: "mcp__crm__find_lead" }, "mcp__crm__find_lead", "Use crm: find_lead"],
  [{ name: "mcp__connector-6929fc3a__find" }, "mcp__connector-6929fc3a__find", "Use find"],
  [
    {
      name: "read_file",
      kind: "read",
      input: { path: "file:///a/Angebot%20M%C3%BCller%20&%20S%C3%B6hne.txt" },
    },
    "read_file",
    "Read Angebot Müller & Söhne.txt",
  ],
  [
    { name: "mcp__crm__import", input: { file: "docs/leads.csv" } },
    "mcp__crm__import",
    "Use crm: import · leads.csv",
  ],
  [
    { name: "mcp__mcp-server-sql-lite__query", title: "mcp-server-sql-lite: query" },
    "mcp__mcp-server-sql-lite__query",
    "SQLite: query",
  ],
  [
    { name: "edit_file", kind: "edit", title: "修改 a.md", input: { path: "docs/a.md" } },
    "edit_file",
    "Edit a.md",
  ],
  [{ title: "finish" }, undefined, "Wrap up the goal"],
  [{}, undefined, "Use a tool"],
])("names and words %j", (fields, name, label) => {
  expect([toolCallName(call(fields)), toolActionLabel(call(fields), t)]).toEqual([name, label]);
});

// An empty list and undefined differ: an empty command has no tokens, but a pipe, a variable, a
// percent sign, a tab, an open quote or a quote inside a word makes the whole command unreadable.
// A quoted empty string still counts as a token.
test.each([
  ["& git status", ["git", "status"]],
  [`echo "a b" ''`, ["echo", "a b", ""]],
  ["", []],
  ...["ls | wc", "echo $x", "echo 5%", "a\tb", 'echo "open', 'a"b"'].map((command) => [command, undefined]),
] as [string, string[] | undefined][])("tokenizes %j", (command, tokens) => {
  expect(tokenizeShellCommand(command)).toEqual(tokens);
});

// The piped command is described by its first program, although `tokenizeShellCommand` refuses a
// line with a pipe. The last row shows that a label masks passwords too, even for a program
// without wording of its own.
test.each([
  ["grep -r todo src | head -5", "Searching for “todo”"],
  ["cat notes.md", "Reading notes.md"],
  ["ls -la docs", "Listing files in docs"],
  ["deploy --password=hunter2", "Running deploy --password=••••••••"],
])("describes the running command %s", (command, label) => {
  expect(shellCommandRunningLabel(call({ input: { command } }), t)).toBe(label);
});

// Terminal colours and the window title vanish, including the title's text. A masked value ends at
// the comma or, in JSON, at its closing quote, so a value with a space is hidden whole and the
// JSON around it stays readable.
test.each([
  ["\u001b[31mred\u001b[0m\u001b]0;title\u0007", "red"],
  ["bearer k9Qx2mZ7", "Bearer ••••••••"],
  ["password=k9Qx2mZ7,user=ann", "password=••••••••,user=ann"],
  ['{"password":"two k9Qx2mZ7","a":1}', '{"password":"••••••••","a":1}'],
  ["client_secret=k9Qx2mZ7", "client_secret=••••••••"],
])("sanitises %j", (text, shown) => expect(sanitizeToolOutput(text)).toBe(shown));

test("collects paths: declared ones win, remote ones and deep ones are ignored", () => {
  // The declared path appears once despite its duplicate, and the path in the second argument is
  // left out because declared ones exist.
  expect(collectToolCallPaths('{"previewPaths":["a.md","a.md"]}', "see docs/b.md")).toEqual(["a.md"]);
  // The slash before the drive letter goes. A file URL that names a host counts as remote, just
  // like a web address.
  expect(
    collectToolCallPaths(["file:///C:/work/a.txt", "file://server/a.txt", "https://x.test/a.png"]),
  ).toEqual(["C:/work/a.txt"]);
  expect(collectToolCallPaths([[[[[[["deep.txt"]]]]]]])).toEqual([]);
  expect(collectToolCallPaths(Array.from({ length: 20 }, (_, index) => `${index}.txt`))).toHaveLength(
    MAX_TOOL_CALL_PATHS,
  );
});

test("summarises listings, web activity and durations", () => {
  // Of 30 entries 18 remain, so 12 are listed. The final line break does not count as a 31st
  // entry.
  expect(directoryListingResult(call({ content: ["a\n".repeat(30)] }))).toMatchObject({
    remaining: 18,
    total: 30,
  });
  expect(directoryListingResult(call({ output: "Empty directory." }))).toMatchObject({
    reported: true,
    total: 0,
  });
  expect(webActivitySummary(["in_progress", "failed"], t)).toBe("2 in all · 1 running · 1 not completed");
  // 3725 seconds are 3600 + 2 × 60 + 5. Fractions are cut off, so 59.9 does not become a minute,
  // and a negative duration counts as zero.
  expect([3725, 59.9, -1].map((seconds) => formatAnalysisDuration("en-US", seconds, t))).toEqual([
    "1h 2m 5s",
    "59s",
    "0s",
  ]);
});

test("a diff keeps the common lines between changes", () => {
  const marks = { added: "+", removed: "-", kept: " " };
  // A replaced line shows its removal before its addition, and "c" stays between two changes
  // instead of being removed and added again.
  expect(diffLines("a\nb\nc\nd\ne", "a\nB\nc\ne\nf").map(({ change, text }) => marks[change] + text)).toEqual(
    [" a", "-b", "+B", " c", "-d", " e", "+f"],
  );
  // The two edits lie 2986 unchanged lines apart. A diff that only trimmed the common start and
  // end would report all of those as changed.
  const long = Array.from({ length: 3000 }, (_, index) => `line ${index}`);
  const edited = long.with(3, "first").with(2990, "last");
  const changed = diffLines(long.join("\n"), edited.join("\n")).filter(({ change }) => change !== "kept");
  expect(changed.map(({ text }) => text)).toEqual(["line 3", "first", "line 2990", "last"]);
});

// The name decides the action, so the "x" in the first input does not replace "create". Input may
// also be JSON text, a timezone that is no string is dropped, and a call that only lists
// automations yields undefined.
test.each([
  ["corvane_create_automation", { title: "Weekly", action: "x" }, { action: "create", title: "Weekly" }],
  [
    "change_automation",
    '{"action":"reschedule","schedule":"0 9 * * *","timezone":5}',
    { action: "reschedule", schedule: "0 9 * * *" },
  ],
  ["create_automation", undefined, { action: "create" }],
  ["list_automations", { action: "list" }, undefined],
])("%s says what becomes of an automation", (name, input, expected) => {
  expect(readAutomationToolCall({ id: "1", title: "", kind: "other", name, input })).toEqual(expected);
});

test("the programs of a script are found, wherever their calls hide", () => {
  // Words that must not count as programs are the comment, the quoted "a; wget" and the
  // here-document's body. The assignment and `sudo -n` give way to python3, while the substitution
  // inside quotes and the command after the here-document's opening do count.
  const script = `# rm
set -e; A=1 sudo -n python3 "a; wget" 2>&1 | tee log
for file in *; do curl "$(head -1 "$file")" > out; done
cat <<'END' && "/opt/My App/run"
shutdown
END
ls`;
  // Searching from the reported offset lets it point at an opening quote just before the name. The
  // result must still be the first place where the name stands as a whole word.
  expect([...calledPrograms(script)].map(([name, offset]) => [name, script.indexOf(name, offset)])).toEqual(
    ["set", "python3", "tee", "curl", "head", "cat", "/opt/My App/run", "ls"].map((name) => [
      name,
      script.search(new RegExp(`(?<!\\w)${name}(?!\\w)`)),
    ]),
  );
});

test("what can't be seen shows as its code, and emojis stay whole", () => {
  // The joiner is kept inside an emoji, which would fall apart without it, but shown as a code
  // between digits. Tabs stay, and a Windows line break becomes a single one.
  expect(visibleText("a\u200bb\u202ec\r\n\t👩🏽‍💻 ❤️ 1\u200d2\u3164")).toBe(
    "a\\u{200b}b\\u{202e}c\n\t👩🏽‍💻 ❤️ 1\\u{200d}2\\u{3164}",
  );
});

// The number is how many entries the card lists. In the first two rows the source's name also
// occurs within the target path, so finding it there is no reason to leave the source out. Only an
// identical path is.
test.each([
  ["key.pem", "/srv/public/key.pem.txt", 1],
  ["a", "/srv/public/a", 1],
  ["notes.md", "notes.md", 0],
])("the card of a copy of %s to %s says what is copied", (source, path, shown) => {
  const copy = call({ name: "copy_file", kind: "edit", title: `Write ${path}`, input: { source, path } });
  expect(toolCallCard(copy, t, "en-US").entries).toHaveLength(shown);
});

test("the card of an automation that makes tasks says who reads them", () => {
  const contextWith = (input: object) =>
    toolCallCard(call({ name: "create_automation", input }), t, "en-US").context;
  const asked = t("toolPermission.reach.automation");
  // Showing tasks in the workspace is not enough for the second notice, which appears only
  // together with `inCloud`.
  expect(contextWith({ showInWorkspace: true })).toEqual([asked]);
  expect(contextWith({ showInWorkspace: true, inCloud: true })).toEqual([
    asked,
    t("toolPermission.reach.tasks"),
  ]);
});

test("the card of an automation that is to run once names that time only", () => {
  // Noon UTC on January 1 is 20:00 in Shanghai, so the schedule, 20:00 on January 2, next falls
  // exactly a day later. Only `Date` is faked, which leaves real timers running.
  vi.useFakeTimers({ now: Date.UTC(2027, 0, 1, 12), toFake: ["Date"] });
  // Registered before the first expectation, so the clock is restored even when one fails.
  onTestFinished(() => void vi.useRealTimers());
  const input = { title: "Report", schedule: "0 20 2 1 *", timezone: "Asia/Shanghai", once: true };
  const { question, entries } = toolCallCard(call({ name: "create_automation", input }), t, "en-US");
  // `\s` also accepts the narrow no-break space that some versions of `Intl` put before PM.
  expect(question).toMatch(/^Let “Report” run by itself \(Sat, Jan 2, 8:00\sPM\)\?$/);
  expect(entries).toContainEqual({ kind: "field", label: "Only once", value: "Yes" });
});

test("the card of a connector that was never renamed has the name that its user sees", () => {
  // The title only repeats the technical names. The card replaces the connector's part and keeps
  // the tool's.
  const trains = call({ name: "mcp__12306-mcp__search_trains", title: "12306-mcp: search_trains" });
  expect(toolCallCard(trains, t, "en-US").question).toBe("Use 12306 rail tickets: search_trains?");
});

test("rules and administrators read a command alone, and its settings beside it", () => {
  const input = { command: "npm run build", seconds: 600, keepRunning: true };
  // `toMatchObject` compares the length of arrays, so there must be exactly two settings, though
  // the second one's label is left open.
  expect(stepText(call({ name: "run_command", kind: "execute", input }), t, "en-US")).toMatchObject({
    target: "npm run build",
    settings: [{ label: "Seconds", value: "600" }, { value: "Yes" }],
  });
});

test("what a connector gets is listed by name, without JSON, and a command on one line", () => {
  const start = { dateTime: "9:00", attendees: [{ email: "ann@acme.cn", optional: true }] };
  const textOf = (name: string, input: object) =>
    actionEntriesText(toolCallCard(call({ name, title: "Meet", input }), t, "en-US").entries);
  // Nested keys are joined into one label, and list items are counted from 1.
  expect(textOf("mcp__calendar__create", { start })).toBe(
    "start · dateTime: 9:00\nstart · attendees · 1 · email: ann@acme.cn\nstart · attendees · 1 · optional: Yes",
  );
  // Only the argument with spaces and quotes is quoted and escaped, so the borders between
  // arguments stay visible.
  expect(textOf("kelt_api_request", { args: ["todo", "comment", "5", 'I "agree"'] })).toBe(
    'todo comment 5 "I \\"agree\\""',
  );
});
