/*
 * Sends a table of agent requests through one fake session and records which services they reach,
 * to pin down how that depends on who reads and who watches. The fake services write into the
 * shared set calls, which reachIn empties before each request name and copies after it. The first
 * test ties the table to reverseRequests and shows that the rows work at all. The other three
 * repeat the run for a room, a phone and an automation, and compare what is reached and which
 * refusals come back.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { TODAY_HOME_TOOL_NAMES } from "@corvane/client-sdk/todayHome/agentTools/names.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test, vi } from "vitest";
import type { AgentSessionHandle, PromptTurnContext } from "../../../main/agentRuntime/agentSession.ts";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { openFakeSession } from "../testing/fakeAgent.ts";
import { reverseRequests } from "./table.ts";

/**
 * Hoisted because vi.mock is moved above the imports, and its factory refers to this set.
 */
const calls = vi.hoisted(() => new Set<string>());
// The screenshot is a function of a module and not a service of the host, so the proxy below can't
// note it. The rest of the module stays real.
vi.mock(import("../../digitalCompanion/employeeScreenshot.ts"), async (load) => ({
  ...(await load()),
  captureEmployeeScreenshot: async () => {
    calls.add("screen");
    return { png: "" };
  },
}));

/** Whatever the host offers: each call is noted by its name, or by what it is asked to do. */
const service = (host: string) =>
  new Proxy(
    {},
    {
      // A service seems to have whatever method is looked for, so checks for a missing one pass.
      // Reading a method notes nothing; only calling it does.
      get(_, name) {
        // The turn is about no to-do.
        if (name === "isReadOnlyTurn") return undefined;
        return async (...given: unknown[]) => {
          // Tells apart calls of one method: an argument with operation "list" is noted as
          // "manageAutomationFromWorkbench list". An operation that is an object, as in
          // generate_media, isn't a string and is passed over.
          const command = given.map((each) => valueAt(each, "operation")).find(isString);
          // The context's preparation says in its last argument that others read, other calls in a
          // field of an argument. Either one takes the place of the operation in the note.
          const isForAll =
            (name === "prepareDigitalEmployeeContext" && given.at(-1) === true) ||
            given.some((each) => valueAt(each, "isReadByOthers") === true);
          const detail = isForAll ? "for all readers" : command;
          // Several services have a method of this name, so the host's name goes before it, as in
          // "knowledgeTool.invoke".
          const called = name === "invoke" ? `${host}.invoke` : [name, detail].filter(Boolean).join(" ");
          // The second argument is the home tool's name, so each tool is noted by itself, such as
          // corvane_list_todos, and not as one common method.
          calls.add(name === "invokeForModel" ? String(given[1]) : called);
          return {};
        };
      },
    },
  );

/**
 * Serves as the id of the employee, the skill, the automation and the orchestration alike.
 */
const id = "00000000-0000-4000-8000-000000000001";
const mia = { id, name: "Mia", participantType: "AGENT", workerKind: "DIGITAL_EMPLOYEE" };
/**
 * The rows for run_agent and refresh_agent_delegate name this delegate with the same
 * configurationVersion, 3.
 */
const writer = { id: "w", name: "Writer", provider: "CV_AGENT", model: "", configurationVersion: 3 };
/**
 * The size is that of the text "notes", five bytes, which reachIn writes to a file of this name.
 */
const file = { id: "file", name: "notes.md", uri: "file:///notes.md", mediaType: "text/markdown", size: 5 };
const skill = { skillId: id, expectedVersion: 1 };
const reading = { ...skill, resource: "SKILL.md", offset: 0, maxChars: 100 };
const note = { title: "Plan", parentPath: "", bodyMarkdown: "Later" };
const automation = {
  title: "Report",
  runbook: "Write it",
  schedule: "0 9 * * *",
  timezone: "UTC",
  showInWorkspace: false,
  idempotencyKey: "key",
};
const url = { source: "https://skills.example/tidy", conflictResolution: "FAIL" };

/** Each request with what makes it do its work. A new one needs a row, and shows below what it reaches where. */
const REQUESTS: Readonly<Record<string, readonly object[]>> = {
  check_request: [
    { method: "corvane/session/write_personal_wiki_note", params: { parentPath: "" } },
    { method: "corvane/session/today_home_tool", params: { name: "corvane_create_reminder" } },
  ],
  check_step: [{ toolCall: { toolCallId: "1", title: "Write", kind: "edit", rawInput: {} } }],
  // It only asks, and only where others read.
  use_own_logins: [{}],
  workbench_ui: [{ command: { action: "open", target: "outputs" } }],
  transcribe_audio: [{ attachmentId: "file" }],
  open_chat_file: [{ fileId: "film" }],
  analyze_media: [{ input: { attachmentId: "file", question: "What?" } }],
  generate_media: [{ operation: { action: "read", jobId: "job" } }],
  // It needs a computer in the cloud, and gives out what was made there.
  deliver_cloud_attachments: [],
  run_agent: [{ agentId: "w", provider: "CV_AGENT", model: "", configurationVersion: 3, prompt: "Write" }],
  refresh_agent_delegate: [{ agentId: "w", name: "Writer", configurationVersion: 3 }],
  send_work_message: [{ recipient: "me", content: "Done", employeeId: id }],
  employee_reply_evaluation: [{ action: "prepare", employeeId: id, turnKey: "t", query: "Go" }],
  prepare_employee_context: [{ employeeId: id, taskBrief: "Go" }],
  preview_employee_orchestration: [{ employeeId: id, orchestrationId: id }],
  start_employee_orchestration: [{ employeeId: id, orchestrationId: id, input: "Go" }],
  create_digital_employee: [{ name: "Bo", roleTitle: "Clerk", responsibilities: "All", instructions: "Do" }],
  list_automation_connectors: [{}],
  create_automation: [automation],
  manage_automation: [
    { input: { operation: "list" } },
    { input: { operation: "get", automationId: id } },
    { input: { operation: "delete", automationId: id } },
  ],
  search_companion_memory: [{ query: "tea" }],
  add_companion_memory: [{ content: "Drinks tea" }],
  delete_companion_memory: [{ id: "memory" }],
  preview_companion_memory: [{ sourcePath: "notes.md" }],
  import_companion_memory: [{ importId: "import" }],
  knowledge_tool: [{ name: "retrieve_evidence", input: { query: "flights" } }],
  list_personal_wiki_directories: [{}],
  list_personal_wiki_entries: [{ path: "" }],
  read_personal_wiki_document: [{ path: "plan.md" }],
  write_personal_wiki_note: [note],
  archive_personal_wiki_conversation: [{ title: "Talk", parentPath: "" }],
  import_personal_wiki_file: [{ sourcePath: "notes.md", parentPath: "" }],
  search_skill_hub: [{ query: "tidy" }],
  preview_skill: [url, skill],
  install_personal_skill: [url],
  approve_personal_skill: [skill],
  list_personal_skills: [{}],
  read_personal_skill: [reading],
  list_workspace_skills: [{}],
  read_workspace_skill: [reading],
  read_assigned_skill: [reading],
  materialize_personal_skill: [skill],
  uninstall_personal_skill: [skill],
  set_personal_skill_enabled: [{ ...skill, enabled: false }],
  today_home_tool: TODAY_HOME_TOOL_NAMES.map((name) => ({ name, input: {} })),
  employee_screenshot: [{ employeeId: id }],
  kelt_tool: [{ name: "kelt_api_request", input: {} }],
  kelt_profile_import: [
    {
      profile: { profile: "", baseUrl: "", userId: "", tenantName: "", tirvexId: "", cookieHeader: "" },
    },
  ],
};

/**
 * The satisfies clause makes the type check fail when a name here is no longer a key of the host.
 * Without it the proxy would be set under a name that nothing reads.
 */
const SERVICES = [
  "executor",
  "personalSkillInstaller",
  "digitalEmployeeCreator",
  "automationCreator",
  "workMessageSender",
  "personalWikiTool",
  "companionMemoryTool",
  "knowledgeTool",
  "mediaGenerationTool",
  "keltTool",
  "todayHomeTool",
] as const satisfies readonly (keyof AgentExecutionHost)[];

/**
 * Plays a user who allows every question once. The loop ends only when the session's events do, so
 * whoever calls this must not wait for it.
 */
async function clickOnEverything(session: AgentSessionHandle) {
  for await (const event of session.events)
    if (event.kind === "permission-request")
      await session.resolvePermission(event.request.requestId, "allow_once");
}

/** What all requests together reach in one turn, and the refusals that the agent reads. */
async function reachIn(place: Partial<AgentExecutionHost>, context: Partial<PromptTurnContext> = {}) {
  const cwd = await temporaryFolder();
  // The rows with a sourcePath name this file.
  await writeFile(path.join(cwd, "notes.md"), "notes");
  // The caller's place is spread last, so a test can replace what is set here or add to it, as
  // with readers.
  const { agent, session } = await openFakeSession({
    ...Object.fromEntries(SERVICES.map((name) => [name, service(name)])),
    cwd,
    directoryBookmark: "bookmark",
    owner: { tenantId: "t", workspaceId: "workspace", actorId: "ann" },
    todayHomeTurnToken: "home",
    ...place,
  });
  const turn = service("turn") as Required<PromptTurnContext>;
  // Taken out one by one because the proxy has no keys of its own: spreading it into the context
  // would copy nothing.
  const { checkStep, workbenchUi, transcribeAudio, analyzeMedia, openChatFile, readConversationArchive } =
    turn;
  const order = "Import notes.md into your memories";
  // The caller's context comes last here too; an automation is made by adding automationRunId.
  const turnContext = {
    checkStep,
    workbenchUi,
    transcribeAudio,
    analyzeMedia,
    openChatFile,
    readConversationArchive,
    companionMemorySource: { sessionId: "s", sourceSequence: 1 },
    userText: order,
    ...context,
  };
  // Mia's skill has the id and version 1 that the skill rows ask for.
  const delegates = [{ ...mia, skills: [{ id, version: 1 }] }, writer] as unknown as AgentDelegate[];
  const options = { delegates, attachments: [file], turnContext };
  // Nobody answers this prompt, so the turn stays open while the requests come in. The catch keeps
  // a later rejection from counting as unhandled.
  session.prompt(order, options).catch(() => undefined);
  // The requests below belong to the turn, so the prompt must have reached the agent first.
  await agent.hear();
  void clickOnEverything(session);
  const reached = new Map<string, string[]>();
  const refusals = new Set<string>();
  for (const [name, requests] of Object.entries(REQUESTS)) {
    // Emptied for each name and not for each row, so the rows of one name add up:
    // manage_automation gathers list, get and delete.
    calls.clear();
    for (const params of requests) {
      // One request at a time: calls is shared, and with two under way a call could be noted under
      // the wrong name.
      const { error } = await agent.ask(`corvane/session/${name}`, { sessionId: "session-1", ...params });
      const message = String(valueAt(error, "message"));
      // Codes such as those of refuseUsersOwn are gathered. Another error isn't reported here and
      // shows, if at all, as a call that is missing.
      if (message.startsWith("TOOL_")) refusals.add(message);
    }
    // A copy, since the same set is emptied for the next name.
    reached.set(name, [...calls]);
  }
  // The set drops repeats and keeps the order of the first calls. The lists expected below are
  // compared in that order, so a row that moves in REQUESTS moves its lines there as well.
  return { reached, all: new Set([...reached.values()].flat()), refusals: [...refusals] };
}

/**
 * Splits at line breaks together with the indentation around them; spaces within a line stay, as
 * in "executeMention for all readers".
 */
const lines = (text: string) => text.trim().split(/\s*\n\s*/);

test("the requests below are all that there are, and each does its work for a user who watches", async () => {
  const names = Object.keys(REQUESTS).map((name) => `corvane/session/${name}`);
  // Fails both for a handler without a row and for a row whose handler is gone.
  expect(names.toSorted()).toEqual([...reverseRequests.keys()].toSorted());
  const { reached, refusals } = await reachIn({});
  const idle = [...reached].flatMap(([name, found]) => (found.length === 0 ? name : []));
  // A further idle name would mean that its row is turned away before doing any work. The tests
  // below would then miss its calls for a reason that has nothing to do with readers.
  expect([idle, refusals]).toEqual([["use_own_logins", "deliver_cloud_attachments"], []]);
});

test("in a room, where others read, agents reach nothing that is the user's own", async () => {
  // For a room, refusalCode looks first at whether anything is told, so even what is private is
  // refused with this one code and not with TOOL_ONLY_IN_APP.
  const { all, refusals } = await reachIn({ readers: "room" });
  expect(refusals).toEqual(["TOOL_OTHERS_READ"]);
  expect([...all]).toEqual(
    lines(`
      checkStep
      workbenchUi
      transcribeAudio
      openChatFile
      analyzeMedia
      mediaGenerationTool.invoke
      executeMention for all readers
      resolve
      sendWorkMessage
      createEmployeeReplyGate
      prepareDigitalEmployeeContext for all readers
      previewEmployeeOrchestration
      startEmployeeOrchestrationFromWorkbench for all readers
      createDigitalEmployeeFromWorkbench
      listConnectorsFromWorkbench
      createAutomationFromWorkbench
      invokeOpenly
      searchSkillHubForWorkbench
      prepareImport
      listWorkspaceForWorkbench
      readWorkspaceForWorkbench
      readAssignedSkill
    `),
  );
});

test("on phones, agents read neither memories, wiki nor private documents, but save what is theirs", async () => {
  const { all, refusals } = await reachIn({ readers: "phone" });
  expect(refusals).toEqual(["TOOL_ONLY_IN_APP"]);
  // Lists what a user in the application reaches and a phone doesn't, so a line that disappears
  // means that phones reach more. Notes are compared as text: "executeMention" and "executeMention
  // for all readers" count as two different calls.
  expect([...(await reachIn({})).all].filter((call) => !all.has(call))).toEqual(
    lines(`
      executeMention
      prepareDigitalEmployeeContext
      startEmployeeOrchestrationFromWorkbench
      searchWorkbenchMemories
      deleteWorkbenchMemory
      knowledgeTool.invoke
      listWorkbenchWikiDirectories
      listWorkbenchWikiEntries
      readWorkbenchWikiDocument
    `),
  );
});

test("an automation, which nobody watches, changes nothing that is the user's own", async () => {
  // Nobody else reads here, so private things may still be told, and only the check for changes
  // refuses. That is why manageAutomationFromWorkbench appears with list and get but not with
  // delete.
  const { all, refusals } = await reachIn({}, { automationRunId: "run" });
  expect(refusals).toEqual(["TOOL_UNATTENDED"]);
  expect([...all]).toEqual(
    lines(`
      checkStep
      workbenchUi
      transcribeAudio
      openChatFile
      analyzeMedia
      mediaGenerationTool.invoke
      executeMention
      resolve
      sendWorkMessage
      createEmployeeReplyGate
      prepareDigitalEmployeeContext
      previewEmployeeOrchestration
      startEmployeeOrchestrationFromWorkbench
      listConnectorsFromWorkbench
      manageAutomationFromWorkbench list
      manageAutomationFromWorkbench get
      searchWorkbenchMemories
      previewWorkbenchMemoryImport
      knowledgeTool.invoke
      listWorkbenchWikiDirectories
      listWorkbenchWikiEntries
      readWorkbenchWikiDocument
      searchSkillHubForWorkbench
      prepareImport
      previewPersonalForWorkbench
      listPersonalForWorkbench
      readPersonalForWorkbench
      listWorkspaceForWorkbench
      readWorkspaceForWorkbench
      readAssignedSkill
      materializePersonalForWorkbench
      corvane_read_visible_page
      corvane_read_card
      corvane_read_home_settings
      corvane_read_brief_editions
      corvane_list_reminders
      corvane_list_todos
      corvane_read_todo
      corvane_read_todo_workflow
      corvane_search_todo_history
      corvane_list_reject_targets
      corvane_read_auto_approval
      screen
      keltTool.invoke
    `),
  );
});
