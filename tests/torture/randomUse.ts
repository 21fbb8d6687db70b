/**
 * `npm run node -- tests/torture/randomUse.ts [MINUTES] [SEED]`: two accounts use one workspace on two
 * desktops. They open pages, press whatever can be pressed, fill fields with hostile texts and drop files,
 * while hosts, agents and the control plane are killed and connections cut. It prints every uncaught error,
 * every record that was saved and is gone, every process left behind, and the folders that grow.
 */
import "../support/build.ts";
import { spawn, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as delay } from "node:timers/promises";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { DesktopProject } from "@corvane/client-sdk/projects/records.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { Page } from "playwright-core";
import { createControlPlane, type RunningControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { killProcesses } from "../support/application.ts";
import { startConnection } from "../support/connection.ts";
import { readFilesBelow } from "../support/files.ts";
import { addMember } from "../support/members.ts";
import { seedWorkforce } from "../support/agents.ts";
import { seedChats } from "../tour/seeds/chats.ts";
import { contractReview, runnableReview } from "../tour/seeds/contractReview.ts";
import { seedKnowledge } from "../tour/seeds/knowledgeLibraries.ts";
import { seedMeetings } from "../tour/seeds/meetings.ts";
import { seedTodayHome } from "../tour/seeds/todayHome.ts";
import { seedWiki } from "../tour/seeds/wiki.ts";
import {
  skipIntroductions,
  startSignedInApplication,
  type SignedInApplication,
} from "../support/signedInApplication.ts";
import { agentRuntimePids, until } from "../support/workbench.ts";

const PAUSE_MS = 300;
const ANSWER_LIMIT_MS = 90_000;
const START_LIMIT_MS = 300_000;
const SETTLING_MS = 30_000;
/**
 * On average one step in 60. With the pause of 300 ms after a step, that is at least 18 s of use
 * between two.
 */
const DISASTER_EVERY = 60;
const MEASURE_EVERY_MS = 120_000;

const ROUTES = `/home /home?section=unified /work /work?view=archived /inbox /my-issues /my-issues?view=board
  /my-issues?view=table /my-issues?view=swimlane /projects /agents /skills /skills?tab=builtin
  /skills?tab=workspace /squads /autopilots /orchestrations /orchestrations?view=runs
  /orchestrations?view=templates /orchestrations?view=trash /orchestrations?view=triggers /group-chat /chat
  /digital-employees?create=1 /external-todos /feedback /knowledge /knowledge/personal /knowledge/collaborations
  /knowledge/libraries /knowledge/recycle-bin /knowledge/search /mcp-hub /meetings /members /organizations /runs
  /runtimes /search /settings /settings/knowledge /settings?tab=ai-model /settings?tab=audit-log
  /settings?tab=desensitization /settings?tab=guardrails /settings?tab=orchestration-settings
  /settings?tab=members /settings?tab=production-logs /settings?tab=unified-todos /usage /billing /value-streams
  /value-streams?view=settings /value-streams?section=dashboard /wiki /data-analysis /notifications
  /skills/recorder /mcp-hub?mode=oauth /settings/knowledge?view=contributions /settings/knowledge?view=limits
  /settings?tab=desensitization-admin /settings?tab=digital-companion /settings?tab=general /settings?tab=github
  /settings?tab=groups /settings?tab=integrations /settings?tab=notifications /settings?tab=open-platform
  /settings?tab=org-sync /settings?tab=positions /settings?tab=preferences /settings?tab=profile
  /settings?tab=repositories /settings?tab=tokens /settings?tab=updates /nothing-here
  /issues/none /runs/%00 /projects/..%2f..%2f /work/%E2%80%AE`.split(/\s+/);

/** The page of one record, by the table of its id. */
const RECORD_ROUTES = {
  work_items: "/issues/",
  projects: "/projects/",
  workers: "/digital-employees/",
  skills: "/skills/",
  squads: "/squads/",
  automations: "/autopilots/",
  orchestrations: "/orchestrations/",
  executions: "/runs/",
  meetings: "/meetings?meeting=",
  chat_rooms: "/group-chat?room=",
  knowledge_documents: "/knowledge/documents/",
  knowledge_libraries: "/knowledge/libraries/",
  value_flow_instances: "/value-streams?instance=",
};

/**
 * Appears only if a shell runs one of the texts below. The process id keeps a file of another run
 * from counting.
 */
const MARK = path.join(tmpdir(), `corvane-injected-${process.pid}`);
/**
 * They strain length, writing direction, invisible and control characters, half a surrogate pair,
 * markup, paths, object keys, and numbers and dates out of range. If the markup is run as such,
 * its thrown error shows up as a page error.
 */
const TEXTS = [
  "Buy milk",
  "预算 2027",
  "Create notes.md with buy milk",
  "x".repeat(100_000),
  "很长的名字".repeat(300),
  "שלום \u202Eעולם\u202C مرحبا",
  "\u200B\u200D\uFEFF",
  " \t\n ",
  '<img src=x onerror="throw Error(\'injected\')"><script>throw Error("injected")</script>',
  "![x](javascript:alert(1)) [a](file:///etc/passwd) <b>**not closed",
  `"'\`; touch ${MARK}; $(touch ${MARK}) | touch ${MARK} &`,
  "'; DROP TABLE accounts; --",
  "% _ \\ %' OR 1=1",
  "../../../etc/passwd",
  "C:\\Windows\\..\\con.txt",
  "a/b\\c:d*e?f|g",
  "👩‍👩‍👧‍👦🏳️‍🌈é\u0301\u0301\u0301\u0301",
  "\u0000\u0001\u0007\u001B[31m\u007F",
  "\uD800 half",
  "__proto__",
  "constructor",
  "{{name}} ${name} %s %d {0}",
  "-1",
  "1e309",
  "0",
  "99999999999999999999",
  "2027-02-30",
  "null",
  "@ # / /formal",
  "```\n```\n~~~\n| a | b |\n|-|-|",
  "http://127.0.0.1:9/",
  "a@b",
];

/** What would end the user's session, membership or application, or leads away from the shared workspace. */
const FORBIDDEN =
  /new workspace|新建工作空间|sign.?out|log.?out|quit|close (?:the )?(?:account|window)|delete (?:the )?(?:workspace|account)|leave|minimi|退出|登出|注销|关闭窗口|关闭账号|删除(?:工作区|账号)|离开|最小化|移出|remove from workspace/i;

/** What a host may log while its connection is cut or the control plane is down. */
const EXPECTED =
  /CONTROL_PLANE_(?:UNREACHABLE|TIMEOUT)|DESKTOP_REALTIME_(?:FALLBACK|DEGRADED)|AUTH_SERVICE_UNAVAILABLE|CLOUD_SESSIONS_TIMEOUT|GATEWAY_UPSTREAM_ERROR|fetch failed|other side closed|UND_ERR_SOCKET|STEP_POLICY_UNAVAILABLE/;

/**
 * Runs inside the page and is therefore text. An element counts only if the point at its centre
 * hits it, something in it or something around it, so what a dialog covers is left out, as it
 * would be for a mouse.
 */
const CONTROLS = `(() => {
  const found = [];
  const selector = "button, a[href], [role=button], [role=tab], [role^=menuitem], [role=option], [role=checkbox], [role=switch], [role=radio], [role=treeitem], summary, input, textarea, [contenteditable=true], select";
  for (const element of document.querySelectorAll(selector)) {
    if (element.disabled || element.ariaDisabled === "true") continue;
    const { x, y, width, height } = element.getBoundingClientRect();
    const [left, top] = [x + width / 2, y + height / 2];
    const hit = width > 3 && height > 3 && document.elementFromPoint(left, top);
    if (!hit || !(element.contains(hit) || hit.contains(element))) continue;
    const isField = element.matches("textarea, [contenteditable=true], input:not([type=checkbox], [type=radio], [type=file], [type=button], [type=submit], [type=range], [type=color])");
    const name = element.ariaLabel || element.innerText || element.placeholder || element.title || element.tagName;
    found.push({ left, top, isField, name: name.trim().slice(0, 60) });
  }
  return found;
})()`;

/**
 * One entry of what CONTROLS returns. The position is the centre within the visible page, where
 * the mouse will click, and the name is what FORBIDDEN is tested against.
 */
interface Control {
  readonly left: number;
  readonly top: number;
  readonly isField: boolean;
  readonly name: string;
}

/**
 * The three events share one DataTransfer and come in the order of a real drag. The name is
 * inserted as JSON, so quotes in it can't end the script's string. If nothing is at the point any
 * more, the body gets the drop.
 */
const dropFile = (name: string, left: number, top: number) => `(() => {
  const target = document.elementFromPoint(${left}, ${top}) ?? document.body;
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(["Some text\\n\\u0000"], ${JSON.stringify(name)}, { type: "text/plain" }));
  for (const type of ["dragenter", "dragover", "drop"])
    target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
})()`;

const FILE_NAMES = [
  "notes.md",
  "a\u202Efdp.exe",
  "'; rm x.txt",
  "表.xlsx",
  "x.pdf",
  "<b>.html",
  "no extension",
];

const disasters = new Map<string, number>();
const countDisaster = (kind: string) => disasters.set(kind, (disasters.get(kind) ?? 0) + 1);

/** Repeated findings count once, however their numbers and ids differ. */
class Findings {
  readonly #counts = new Map<string, number>();
  readonly #start = Date.now();

  add(kind: string, text: string, trail: readonly string[] = []): void {
    // Ids are tried before plain digits, which would otherwise break them into pieces. "step 12
    // failed" and "step 7 failed" both become "step # failed" and share one count.
    const key = `${kind}: ${text}`
      .replaceAll(/[0-9a-f]{8}-[0-9a-f-]{27}|[0-9a-f]{32}|\d+/g, "#")
      .slice(0, 300);
    const count = (this.#counts.get(key) ?? 0) + 1;
    this.#counts.set(key, count);
    // The first of its kind is printed at once with the steps before it. Later ones only raise the
    // count that print shows at the end.
    if (count > 1) return;
    const seconds = Math.round((Date.now() - this.#start) / 1000);
    console.log(`\n[${seconds} s] ${kind}: ${text.slice(0, 3000)}`);
    if (trail.length > 0) console.log(`    after: ${trail.join(" → ").replaceAll("\n", " ")}`);
  }

  print(): void {
    console.log(`\n${this.#counts.size} findings`);
    for (const [key, count] of this.#counts) console.log(`${count} × ${key.replaceAll("\n", " ")}`);
  }
}

/**
 * Below those that the system gives to outgoing connections: while nothing listens, a client that keeps trying
 * could otherwise be given this very port, and would then be connected with itself.
 */
async function freePort(): Promise<number> {
  // Starts at a port that depends on the process, such as 22345 for process 12345, so programs
  // running side by side seldom try the same one, and goes up until one can be opened.
  for (let port = 20_000 + (process.pid % 10_000); ; port += 1) {
    const server = createServer().listen(port, "127.0.0.1");
    // A port in use emits an error instead, which makes the wait reject and the search go on.
    const isFree = await once(server, "listening").then(
      () => true,
      () => false,
    );
    // Closed again, because the control plane's own process has to open this port.
    server.close();
    if (isFree) return port;
  }
}

/** The control plane as a program of its own, which can be killed. This process only shares its data. */
async function startPlaneProgram(findings: Findings) {
  const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-random-plane-"));
  const data = createControlPlane({ dataRoot, passwordHashCost: 16 });
  // Chosen once, so that the control plane comes back at the same address after each restart.
  const port = await freePort();
  const baseUrl = `http://127.0.0.1:${port}`;
  const main = path.resolve(import.meta.dirname, "../../dist/control-plane/main.js");
  let child: ChildProcess;
  // Tells an intended end from a crash. It has to be set before the signal is sent, or the exit
  // would be reported as a finding.
  let isStopping = false;
  async function start(): Promise<void> {
    isStopping = false;
    child = spawn(process.execPath, [main, "--data", dataRoot, "--port", String(port)], {
      stdio: ["pipe", "pipe", "pipe"],
    });
    const lines: string[] = [];
    // Taking the lines out while reporting them keeps the timers below from reporting them again.
    const report = () => lines.length > 0 && findings.add("control plane", lines.splice(0).join("\n"));
    for (const stream of [child.stdout, child.stderr]) {
      if (!stream) continue;
      createInterface({ input: stream }).on("line", (line) => {
        // An indented line or a closing brace continues the message before it, such as a stack
        // trace. Any other line begins a new message, so what was gathered is reported first. The
        // timer does this for the last message, which has no successor.
        if (!/^\s|^}/.test(line)) report();
        lines.push(line);
        setTimeout(report, 500).unref();
      });
    }
    child.on(
      "exit",
      (code, signal) => isStopping || findings.add("control plane ended", `${code} ${signal}`),
    );
    // Any response will do, even an error status; fetch rejects only if it gets none.
    const answers = () =>
      fetch(`${baseUrl}/openapi`).then(
        () => true,
        () => false,
      );
    await until("the control plane answers", answers, START_LIMIT_MS);
  }
  async function stop(signal: NodeJS.Signals): Promise<void> {
    isStopping = true;
    // If the process is already gone, no signal can be sent and no further exit would come, so
    // there is nothing to wait for.
    if (child.kill(signal)) await once(child, "exit");
  }
  await start();
  // Queries go straight to the shared data, while requests go to the address of the separate
  // process.
  const plane: RunningControlPlane = { ...data, baseUrl: () => baseUrl };
  return {
    plane,
    start,
    stop,
    async [Symbol.asyncDispose]() {
      // The process has to be gone before the data is closed, and both before the folder is
      // removed.
      await stop("SIGKILL");
      await data.close();
      rmSync(dataRoot, { recursive: true, force: true });
    },
  };
}

interface Size {
  files: number;
  bytes: number;
}

/** Of the folders down to a depth, with all that is below them. */
function measure(root: string, depth: number, prefix = "", sizes = new Map<string, Size>()) {
  // Sums what lies below this folder at any depth. Only the names down to the given depth get an
  // entry of their own; what is deeper counts in the folders above it.
  const own: Size = { files: 0, bytes: 0 };
  let entries: ReturnType<typeof readEntries> = [];
  try {
    // The folder may vanish after its parent was listed, as the desktops are running. It then
    // counts as empty.
    entries = readEntries(root);
  } catch {
    // Gone meanwhile.
  }
  for (const entry of entries) {
    const full = path.join(root, entry.name);
    const name = path.join(prefix, entry.name);
    if (entry.isDirectory()) {
      const { files, bytes } = measure(full, depth - 1, name, sizes).own;
      own.files += files;
      own.bytes += bytes;
      if (depth > 0) sizes.set(name, { files, bytes });
    } else {
      own.files += 1;
      // A file that has gone since the listing still counts as a file, with no bytes.
      own.bytes += statSync(full, { throwIfNoEntry: false })?.size ?? 0;
    }
  }
  return { own, sizes };
}

const readEntries = (folder: string) => readdirSync(folder, { withFileTypes: true });

/** Returns what a log has gained since the last call. It starts anew when it has become too long. */
function followLog(file: string): () => Record<string, unknown>[] {
  // Counted in bytes, hence the work on a buffer: characters outside ASCII take several bytes.
  let position = 0;
  return () => {
    const content = existsSync(file) ? readFileSync(file) : Buffer.alloc(0);
    if (content.length < position) position = 0;
    // Stops after the last newline. With 100 bytes and the last newline at index 79, reading ends
    // at 80, and the half-written line waits for the next call.
    const end = content.lastIndexOf("\n") + 1;
    const lines = content.subarray(position, end).toString().split("\n").filter(Boolean);
    position = Math.max(position, end);
    return lines.map((line) => JSON.parse(line) as Record<string, unknown>);
  };
}

/**
 * Plays one person at one desktop. The functions share the recent steps, the saved records, the
 * deletions that were requested and the conversations that were not listed after a restart.
 * Playing fills these, and verify judges them at the end.
 */
function desktopUser(
  label: string,
  app: SignedInApplication,
  connection: Awaited<ReturnType<typeof startConnection>>,
  findings: Findings,
  seed: number,
) {
  // A generator for each person, so the choices of one don't shift with the other's pace.
  const { below } = createRandom(seed);
  const any = <Item>(items: readonly Item[]) => items[below(items.length)] as Item;
  const trail: string[] = [];
  const note = (step: string) => {
    // Holds the last eight steps, which a new finding prints as its way there.
    trail.push(step);
    if (trail.length > 8) trail.shift();
  };
  // Made once for the whole run, so its position carries over restarts and old entries aren't
  // reported again.
  const newEvents = followLog(path.join(app.instance.userData, "diagnostics", "application.jsonl"));
  // For each saved record's id, how to ask for it again.
  const saved = new Map<string, () => Promise<boolean>>();
  const deletions: string[] = [];
  /** One of another desktop can't be listed without a connection. */
  const missing = new Map<string, string>();
  // Request lines are picked out of what the desktop sends. If one that may remove something
  // contains a record's id, that record's absence is no loss.
  connection.onSent = (text) => {
    for (const [line] of text.matchAll(/^(?:DELETE|POST|PUT|PATCH) \S+/gm))
      if (/^DELETE|archive|delete|trash|recall|dissolve/i.test(line)) deletions.push(line);
  };

  function watch(): void {
    // A restart brings a new browser context without these handlers, so restart calls this again.
    const context = app.page.context();
    context.on("weberror", (error) =>
      findings.add(`${label} page error`, String(error.error().stack), trail),
    );
    context.on("console", (message) => {
      if (message.type() !== "error") return;
      findings.add(`${label} console`, message.text(), trail);
    });
    // With a handler attached, Playwright leaves a dialog open until it is answered, and the page
    // would stand still.
    context.on("dialog", (dialog) => void dialog.dismiss().catch(() => undefined));
  }
  watch();

  // Compares the conversations listed before and after. The processes have to be gone before the
  // new start, or leftovers of the old one couldn't be told from it.
  async function restart(signal: NodeJS.Signals): Promise<void> {
    // If the desktop no longer answers, the list is empty and nothing is compared afterwards.
    const sessions = await withLimit(
      app.invoke<StoredWorkbenchSession[]>("workbench.list", app.workspace.id),
    ).catch(() => []);
    await app.quit(signal);
    // What is still running after 30 s is reported and then killed, so it can't disturb the next
    // start.
    await until("its processes are gone", () => app.instance.leftovers().length === 0, 30_000).catch(() => {
      findings.add(`${label} left processes after ${signal}`, app.instance.leftovers().join(" "), trail);
      killProcesses(app.instance.leftovers());
    });
    // By its name the new window is known.
    app.plane.sql.run`UPDATE workspaces SET name = ${app.workspace.name} WHERE id = ${app.workspace.id}`;
    await app.restart().catch((failure: unknown) => findings.add(`${label} restart`, String(failure), trail));
    watch();
    // If this list can't be had, that is the finding, and no conversation is marked as missing.
    const after = await withLimit(
      app.invoke<StoredWorkbenchSession[]>("workbench.list", app.workspace.id),
    ).catch((failure: unknown) => {
      findings.add(`${label} conversations`, String(failure), trail);
      return undefined;
    });
    if (!Array.isArray(sessions))
      findings.add(`${label} got no list of conversations`, String(sessions), trail);
    else
      for (const { id, title } of after ? sessions : [])
        if (!after?.some((each) => each.id === id)) missing.set(id, title ?? "");
  }

  // Gives up waiting after 90 s with NO_ANSWER, by which use recognises a desktop that hangs. The
  // work itself isn't stopped and may still finish.
  const withLimit = async <Value>(work: Promise<Value>): Promise<Value> => {
    const stop = new AbortController();
    const late = delay(ANSWER_LIMIT_MS, undefined, { signal: stop.signal }).then(() => {
      throw new Error("NO_ANSWER");
    });
    try {
      return await Promise.race([work, late]);
    } finally {
      // Aborting clears the timer, which would otherwise run on for up to 90 s after each step. It
      // also makes the timer's promise reject, which the empty catch takes up.
      stop.abort();
      late.catch(() => undefined);
    }
  };

  async function save(): Promise<void> {
    const { id: workspaceId } = app.workspace;
    // The number tells apart records that were given the same text.
    const name = `${any(TEXTS).slice(0, 60)} ${below(1e6)}`;
    if (below(2) === 0) {
      const fields = { description: any(TEXTS).slice(0, 2000), status: "PLANNED", visibility: "PRIVATE" };
      const created = { name, ...fields, assigneeId: app.actorId, sharingTargets: [] };
      // The record is remembered only after the call has returned. One whose creation failed was
      // promised to nobody and can't be lost.
      const { id } = await app.invoke<DesktopProject>("projects.create", workspaceId, created);
      saved.set(id, () => app.invoke("projects.get", workspaceId, id).then(() => true));
    } else {
      const room = { title: name, description: "", visibility: "PRIVATE", kind: "GROUP", participants: [] };
      const { id } = await app.invoke<ListedRoom>("groupChats.createRoom", workspaceId, room);
      await app.invoke("groupChats.sendMessage", workspaceId, id, any(TEXTS).slice(0, 5000) || "x");
      // Remembered only once the message has been accepted as well; the later check asks for the
      // room alone.
      saved.set(id, () => app.invoke("groupChats.getRoom", workspaceId, id).then(() => true));
    }
  }

  async function verify(): Promise<void> {
    for (const [id, title] of missing) {
      // Asks for the conversation by its id now that the connection is restored, since its absence
      // from the list after a restart may have had another cause.
      const found = await app.invoke<StoredWorkbenchSession[]>("workbench.list", app.workspace.id, id);
      const isDeleted = deletions.some((line) => line.includes(id));
      if (found.length === 0 && !isDeleted) findings.add(`${label} lost a conversation`, `${id} ${title}`);
    }
    for (const [id, find] of saved) {
      const failure = await withLimit(find()).then(
        () => undefined,
        (reason: unknown) => String(reason),
      );
      // Only an answer that there is no such record counts. A timeout or a cut connection says
      // nothing about whether it still exists.
      if (failure === undefined || !/NOT_FOUND|404/.test(failure)) continue;
      saved.delete(id);
      const isDeleted = deletions.some((line) => line.includes(id));
      if (!isDeleted) findings.add(`${label} lost a record`, `${id} ${failure}`, trail);
    }
  }

  function anyRoute(): string {
    // Two draws in three give a fixed page, the third a record of this workspace. A table without
    // records falls back to a fixed page.
    if (below(3) > 0) return any(ROUTES);
    const [table, route] = any(Object.entries(RECORD_ROUTES));
    const ids = app.plane.database
      .prepare(`SELECT id FROM ${table} WHERE workspace_id = ?`)
      .all(app.workspace.id);
    return ids.length > 0 ? `${route}${String(any(ids)["id"])}` : any(ROUTES);
  }

  async function act(page: Page): Promise<void> {
    // Of the 16 draws, 0 opens a page, 1 presses a key, 2 drops a file, 3 to 8 fill a field and 9
    // to 15 press something. Without a field on the page, 3 to 8 press as well.
    const kind = below(16);
    if (kind === 0) {
      const route = anyRoute();
      note(route);
      // With only eight ids, tabs are soon added under ids that are already in use.
      const id = `tab-${below(8)}`;
      await app.invoke("tabs.apply", app.workspace.id, {
        kind: "add",
        tab: { id, route, title: route },
      });
      await app.invoke("tabs.apply", app.workspace.id, { kind: "activate", tabId: id });
      // Waits only until the new document begins to load, so the next step meets a half-built
      // page.
      if (below(3) === 0) await page.reload({ waitUntil: "commit" });
      return;
    }
    if (kind === 1)
      return await page.keyboard.press(
        any(["Escape", "Tab", "Enter", "Control+k", "Control+z", "Alt+ArrowLeft", "ArrowDown"]),
      );
    const controls = (await page.evaluate<Control[]>(CONTROLS)).filter(({ name }) => !FORBIDDEN.test(name));
    // Something without controls may cover the page; Escape can close it.
    if (controls.length === 0) return await page.keyboard.press("Escape");
    const fields = controls.filter(({ isField }) => isField);
    if (kind === 2) {
      const { left, top, name } = any(controls);
      note(`drop on ${name}`);
      return await page.evaluate(dropFile(any(FILE_NAMES), left, top));
    }
    const isFilling = fields.length > 0 && kind < 9;
    const { left, top, name } = any(isFilling ? fields : controls);
    if (isFilling) {
      const text = any(TEXTS);
      note(`fill ${name} with ${JSON.stringify(text.slice(0, 20))}`);
      await page.mouse.click(left, top);
      // Selects what the field holds, so the text replaces it.
      await page.keyboard.press("Control+a");
      // Inserted in one go without key presses, which would take very long for the text of 100,000
      // characters.
      await page.keyboard.insertText(text);
      if (below(3) === 0) await page.keyboard.press("Enter");
    } else {
      note(`press ${name}`);
      await page.mouse.click(left, top, { button: below(25) === 0 ? "right" : "left" });
    }
  }

  async function disaster(): Promise<void> {
    // Two entries each for host and connection make them twice as likely as quit and runtime.
    const kind = any(["host", "host", "quit", "runtime", "connection", "connection"]);
    note(`DISASTER ${kind}`);
    countDisaster(kind);
    if (kind === "host") await restart("SIGKILL");
    else if (kind === "quit") await restart("SIGTERM");
    else if (kind === "runtime") killProcesses(agentRuntimePids(app));
    else {
      // The cut lasts from 2 to just under 22 s and isn't waited for, so the person goes on using
      // the desktop without a connection.
      connection.isLost = true;
      setTimeout(() => connection.restore(), 2000 + below(20_000));
    }
  }

  return {
    restart,
    verify,
    // Returns the number of steps. An error in one doesn't end the loop: it is sorted below, and
    // use goes on until the time is over.
    async use(isOver: () => boolean): Promise<number> {
      let steps = 0;
      for (; !isOver(); steps += 1) {
        try {
          const pages = app.page.context().pages();
          // The main window isn't closed by the steps themselves, so its absence is a finding.
          // Killing and restarting gives the next step a window again.
          if (app.page.isClosed() || pages.length === 0) {
            const urls = pages.map((page) => page.url()).join(" ");
            const processes = app.instance.leftovers().length;
            findings.add(`${label} window gone`, `${processes} processes, other pages: ${urls}`, trail);
            await restart("SIGKILL");
            continue;
          }
          const page = below(4) === 0 ? any(pages) : app.page;
          await withLimit(act(page));
          // Further windows are closed now and then; the main one is spared, as its absence would
          // be reported above.
          if (page !== app.page && below(10) === 0) await page.close();
          // A failure is ignored because the connection may be cut at this moment. What matters is
          // that acknowledged records stay.
          if (below(30) === 0) await withLimit(save()).catch(() => undefined);
          if (below(DISASTER_EVERY) === 0) await disaster();
        } catch (failure) {
          const text = String((failure as Error).stack);
          // Pages navigate and close under the user's hands, and some addresses are refused.
          if (text.includes("NO_ANSWER")) {
            findings.add(`${label} does not respond`, text, trail);
            await restart("SIGKILL");
          } else if (!/closed|navigat|destroyed|detached|Invalid URL|TAB_ROUTE_INVALID/.test(text))
            findings.add(`${label} step`, text, trail);
        }
        // Read after failed steps too, so that an entry is reported close to the steps that led to
        // it.
        for (const event of newEvents()) {
          const text = JSON.stringify(event);
          // Completed work and what a cut connection explains are skipped; the rest is a finding
          // under its code or, without one, its kind.
          if (event["outcome"] === "completed" || EXPECTED.test(text)) continue;
          findings.add(`${label} log ${String(event["code"] ?? event["kind"])}`, text, trail);
        }
        await delay(PAUSE_MS);
      }
      return steps;
    },
  };
}

/**
 * Gives the random use an orchestration and a run to open. The graph has to be in place before the
 * run starts.
 */
async function seedOrchestration({ invoke, workspace }: SignedInApplication): Promise<void> {
  const { id } = await invoke<OrchestrationDefinition>(
    "orchestrations.create",
    workspace.id,
    "合同风险登记",
    "",
  );
  const { viewport } = contractReview;
  const graph = { type: "REPLACE_GRAPH", viewport, ...runnableReview };
  await invoke("orchestrations.apply", workspace.id, id, graph);
  const input = { fields: { supplier: "Acme" } };
  await invoke("orchestrations.startRun", workspace.id, id, input, 2, crypto.randomUUID());
}

/**
 * Seeds a workspace, lets both desktops use it while the control plane is stopped and folders are
 * measured, and then checks what was saved. The workspace and the second account are deleted last,
 * because the checks before need them.
 */
async function playRandomly(minutes: number, seed: number): Promise<void> {
  const findings = new Findings();
  // Used for the control plane's interruptions alone; the two desktops have generators from the
  // following seeds.
  const random = createRandom(seed);
  // Declared first and so ended last, after the desktops and their connections that depend on it.
  await using program = await startPlaneProgram(findings);
  const { plane } = program;
  using ownConnection = await startConnection();
  using otherConnection = await startConnection();
  // Each desktop gets the address of its own connection in place of the control plane's, so one
  // can be cut off while the other goes on.
  const through = (connection: typeof ownConnection) => (baseUrl: string) => {
    connection.target = baseUrl;
    return connection.address;
  };
  // Keeps npm and pip from fetching packages over the network.
  const environment = { npm_config_offline: "true", PIP_NO_INDEX: "1" };
  await using own = await startSignedInApplication({
    locale: "en-US",
    environment,
    connectThrough: through(ownConnection),
    controlPlane: plane,
  });
  const workspace = own.workspace;
  await seedTodayHome(own);
  const wiki = await seedWiki(own);
  // Wraps the removal so that it also happens if a later step throws.
  using _wiki = { [Symbol.dispose]: () => rmSync(wiki.parent, { recursive: true, force: true }) };
  await seedOrchestration(own);
  await seedChats(own);
  await seedMeetings(own);
  await seedKnowledge(own);
  await seedWorkforce(own);
  const actorId = addMember(plane, workspace.id, "bo@example.com", "Bo", "ADMIN");
  // Done before Bo's desktop starts, so that it opens without them.
  await skipIntroductions(own.client, workspace.id, openLoginSession(plane, actorId).accessToken);
  await using other = await startSignedInApplication({
    environment,
    connectThrough: through(otherConnection),
    sameAccountAs: { plane, actorId, workspace },
  });
  const desktops = [
    desktopUser("Ann", own, ownConnection, findings, seed + 1),
    desktopUser("Bo", other, otherConnection, findings, seed + 2),
  ];

  // Set after the seeding, so the minutes count use alone.
  const end = Date.now() + minutes * 60_000;
  const isOver = () => Date.now() > end;
  const measured: Map<string, Size>[] = [];
  const measureAll = () => {
    const sizes = new Map<string, Size>();
    measure(own.instance.folder, 4, "Ann", sizes);
    measure(other.instance.folder, 4, "Bo", sizes);
    measure(plane.dataRoot, 3, "plane", sizes);
    measured.push(sizes);
  };
  const disturb = async () => {
    while (!isOver()) {
      // Between one and three minutes pass before each interruption. The time is checked again
      // afterwards, because the control plane has to stay up for the checks at the end.
      await delay(60_000 + random.below(120_000));
      if (isOver()) break;
      await program.stop(random.below(2) === 0 ? "SIGKILL" : "SIGTERM");
      countDisaster("control plane");
      await delay(random.below(5000));
      // Returns once the control plane answers, so the next pause begins with a working one.
      await program.start();
    }
  };
  const watchFolders = async () => {
    // Measures at the start and then every two minutes. Near the end the pause shrinks to the time
    // left, such as 50 s, so that this loop doesn't hold up the others.
    for (; !isOver(); await delay(Math.min(MEASURE_EVERY_MS, Math.max(1000, end - Date.now())))) measureAll();
  };
  const [own1, other1] = await Promise.all([
    desktops[0]?.use(isOver),
    desktops[1]?.use(isOver),
    disturb(),
    watchFolders(),
  ]);
  console.log(`\n${own1} and ${other1} steps; ended:`, Object.fromEntries(disasters));
  // A cut from the last disaster may still be in force, and the checks below need answers from the
  // control plane.
  ownConnection.restore();
  otherConnection.restore();
  for (const desktop of desktops) {
    // The restart compares the conversations once more, and verify then asks a freshly started
    // desktop and not one that may hold records in memory.
    await desktop.restart("SIGTERM");
    await desktop.verify();
  }
  if (existsSync(MARK)) findings.add("injection", "A text was run as a command");
  // Taken after the restarts, so the last measurement also shows what a fresh start clears away.
  measureAll();
  printGrowth(measured);

  await own.invoke("identity.deleteWorkspace", workspace.id);
  // The other desktop has to learn of the deletion on its own. If it doesn't in time, that is a
  // finding and the checks go on.
  await until("the other desktop has left the workspace", async () => {
    const state = await other.invoke<object>("identity.status");
    return !JSON.stringify(state).includes(workspace.id);
  }).catch((failure: unknown) => findings.add("deleted workspace", String(failure)));
  // Gives the control plane and both desktops time to remove what belonged to the workspace before
  // it is searched for.
  await delay(SETTLING_MS);
  // Looks in the control plane's tables and in both desktops' files. What it finds is printed but
  // not added to the findings.
  const reportMentions = (what: string, id: string) => {
    for (const place of [
      ...tablesWith(plane, id),
      ...filesWith(own.instance.userData, id),
      ...filesWith(other.instance.userData, id),
    ])
      console.log(`${what} is still in ${place}`);
  };
  reportMentions("The deleted workspace", workspace.id);
  // Only after the workspace was searched for, so that the second search shows what closing the
  // account leaves behind.
  await other.invoke("identity.deleteAccount");
  await delay(SETTLING_MS);
  reportMentions("The closed account", actorId);
  findings.print();
}

function tablesWith({ database }: RunningControlPlane, id: string): string[] {
  // Virtual tables are left out.
  const tables = database
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND sql NOT LIKE 'CREATE VIRTUAL%'")
    .all();
  return tables.flatMap(({ name }) => {
    const statement = database.prepare(`SELECT * FROM "${String(name)}"`);
    // An integer too large for a JavaScript number would otherwise make the reading throw.
    statement.setReadBigInts(true);
    // Only text is searched, also when the id is part of something longer such as JSON; numbers
    // and binary columns don't count.
    const mentions = (value: unknown) => typeof value === "string" && value.includes(id);
    const count = statement.all().filter((row) => Object.values(row).some(mentions)).length;
    return count > 0 ? [`${count} rows of ${String(name)}`] : [];
  });
}

/**
 * An id in the path counts as much as one in the content, since folders may be named by it.
 */
const filesWith = (folder: string, id: string): string[] =>
  readFilesBelow(folder, () => true).flatMap(({ file, content }) =>
    file.includes(id) || content.includes(id) ? [file] : [],
  );

function printGrowth(measured: readonly Map<string, Size>[]): void {
  const last = measured.at(-1) ?? new Map<string, Size>();
  console.log("\nFolders that kept growing (files, KiB):");
  for (const [name, size] of last) {
    // A folder that didn't exist yet at some measurement counts as empty there. One that is gone
    // by the last isn't listed.
    const series = measured.map((sizes) => sizes.get(name) ?? { files: 0, bytes: 0 });
    // The second measurement is the base, so what the first minutes create doesn't count as
    // growth. With a single measurement there is nothing to compare.
    const [first] = series.slice(1);
    // Listed from 20 files or 1 MiB more than the base: a folder that goes from 5 files to 25
    // appears, one that goes to 24 doesn't, unless its bytes grew enough.
    if (!first || (size.files < first.files + 20 && size.bytes < first.bytes + 1024 * 1024)) continue;
    console.log(
      `${name}: ${series.map(({ files, bytes }) => `${files}/${Math.round(bytes / 1024)}`).join(" ")}`,
    );
  }
}

// Nothing starts when another module imports this one.
if (import.meta.main) {
  const [minutes = 60, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
  console.log(`${minutes} minutes, seed ${seed}`);
  await playRandomly(minutes, seed);
}
