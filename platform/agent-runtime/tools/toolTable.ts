import { setImmediate as nextTurn } from "node:timers/promises";
import { delegationTools } from "../delegation/delegationTools.ts";
import { createDigitalEmployee, startOrchestration } from "../delegation/employees.ts";
import { runGraph } from "../graph/runGraph.ts";
import type { Turn } from "../sessions/turn.ts";
import { askUser } from "./askUser.ts";
import { lookAtCommand, runCommand } from "./commands/runCommand.ts";
import { changeAutomation, createAutomation, listAutomations } from "./automations.ts";
import { controlScreen } from "./controlScreen.ts";
import { canPrint, exportPdf, viewPages } from "./documents/documentTools.ts";
import { copyFile } from "./files/copyFile.ts";
import { writeDocument } from "./documents/writeDocument.ts";
import { deleteFile } from "./files/deleteFile.ts";
import { editFile } from "./files/editFile.ts";
import { listFiles } from "./files/listFiles.ts";
import { readFile } from "./files/readFile.ts";
import { searchFiles } from "./files/searchFiles.ts";
import { writeFile } from "./files/writeFile.ts";
import { finish } from "./finish.ts";
import { knowledgeDocuments, knowledgeRead, knowledgeSearch } from "./knowledge/knowledgeTools.ts";
import { analyzeMedia, localGenerationTools, transcribeAudio } from "./media/mediaTools.ts";
import { memoryForget, memoryImport, memorySave, memorySearch } from "./memory/memoryTools.ts";
import { homeApprovalTools, homeTodoTools, homeTools } from "./home/homeTools.ts";
import { keltTools } from "./kelt.ts";
import { lookAtScreen } from "./lookAtScreen.ts";
import { searchHistory } from "./searchHistory.ts";
import { sendMessage } from "./sendMessage.ts";
import { skillHubSearch, skillInstall, skillManage } from "./skills/manageSkills.ts";
import { hasSkills, skillList, skillMaterialize, skillRead } from "./skills/skillTools.ts";
import type { Tool } from "./tool.ts";
import { toolSearch } from "./toolSearch.ts";
import { updatePlan } from "./updatePlan.ts";
import { webFetch, webSearch } from "./web/webTools.ts";
import { wikiArchive, wikiFolders, wikiImport, wikiList, wikiRead, wikiWrite } from "./wiki/wikiTools.ts";

interface ToolRow {
  /** A function for tools that are known only at run time. It is called before every step. */
  readonly tools: readonly Tool[] | ((turn: Turn) => Promise<readonly Tool[]>);
  /** The client capability that the host must have announced, in at least `version` (default 1). */
  readonly capability?: string;
  readonly version?: number;
  /** For conditions that are no capability: a session setting, a run mode. */
  readonly when?: (turn: Turn) => boolean;
  /** Whether the tools can be called in this turn. They are in the model's list before that. */
  readonly during?: (turn: Turn) => boolean;
}

const sandboxTools = async (turn: Turn) => (await import("../cloud/tools.ts")).sandboxTools(turn);

const isLocal = ({ session }: Turn): boolean => !session.settings.cloud;

const isGraphNode = ({ session }: Turn): boolean => session.parent !== undefined && !session.role;

async function connectorTools(turn: Turn): Promise<readonly Tool[]> {
  const { McpServers } = await import("../mcp/servers.ts");
  // A session that was closed meanwhile would never close its servers.
  turn.signal.throwIfAborted();
  const { session } = turn;
  return (session.mcp ??= new McpServers(session.mcpServers, session.takeKeptServers())).tools(turn);
}

const hasConnectors = ({ session }: Turn): boolean => session.mcpServers.length > 0;

const searchTools = async (turn: Turn) =>
  toolSearch(
    turn.session.mcpServers.map(({ name }) => name),
    async () => (await toolsFor(turn)).callable.filter(({ connector }) => connector !== undefined),
  );

/** Every tool that the model may be offered, and when. */
export const TOOL_TABLE: readonly ToolRow[] = [
  {
    tools: [
      listFiles,
      readFile,
      searchFiles,
      writeFile,
      editFile,
      copyFile,
      deleteFile,
      runCommand,
      lookAtCommand,
    ],
    when: isLocal,
  },
  { tools: sandboxTools, when: (turn) => !isLocal(turn) },
  { tools: [viewPages, writeDocument], when: isLocal },
  { tools: [exportPdf], when: (turn) => isLocal(turn) && canPrint() },
  { tools: [updatePlan, askUser], when: (turn) => !isGraphNode(turn) },
  { tools: [searchHistory], when: ({ session }) => !session.parent },
  { tools: [runGraph], when: ({ prompt }) => prompt.mode === "GRAPH" },
  {
    tools: [finish],
    when: ({ session }) => !session.parent,
    during: ({ prompt }) => prompt.mode === "GOAL",
  },
  { tools: [skillList, skillRead], when: hasSkills },
  { tools: [skillInstall], capability: "personalSkillLibrary" },
  { tools: [skillMaterialize], capability: "personalSkillLibrary", version: 2 },
  { tools: [skillManage], capability: "personalSkillLibrary", version: 5 },
  { tools: [skillHubSearch], capability: "skillHub" },
  { tools: [webSearch, webFetch] },
  { tools: [transcribeAudio, analyzeMedia], capability: "mediaTools" },
  { tools: localGenerationTools, capability: "mediaTools", when: isLocal },
  { tools: async (turn) => delegationTools(turn), when: ({ roster }) => roster.length > 0 },
  {
    tools: [createDigitalEmployee],
    capability: "digitalEmployeeControl",
    when: ({ session }) => session.role === undefined,
  },
  {
    tools: [startOrchestration],
    capability: "digitalEmployeeControl",
    // The host refuses those whom the user hasn't addressed themselves.
    when: ({ roster, session: { role } }) =>
      role
        ? role.depth === 0 && role.delegate.workerKind === "DIGITAL_EMPLOYEE"
        : roster.some(({ workerKind }) => workerKind === "DIGITAL_EMPLOYEE"),
  },
  { tools: [createAutomation], capability: "automationControl" },
  { tools: [listAutomations, changeAutomation], capability: "automationControl", version: 2 },
  // Whoever works for the agent has no business with what the user's companion knows.
  {
    tools: [memorySearch, memorySave, memoryForget],
    capability: "companionMemory",
    when: ({ session }) => !session.parent,
  },
  {
    tools: [memoryImport],
    capability: "companionMemoryImport",
    when: (turn) => isLocal(turn) && !turn.session.parent,
  },
  // They act on what the user has asked for, and only this agent talks with them.
  { tools: homeTools, capability: "todayHomeTools", when: ({ session }) => !session.parent },
  { tools: homeTodoTools, capability: "todayHomeTodos", when: ({ session }) => !session.parent },
  {
    tools: homeApprovalTools,
    capability: "todayHomeAutoApproval",
    when: ({ session }) => !session.parent,
  },
  // Whoever works for the agent has no business with its user's login.
  { tools: keltTools, capability: "keltTools", when: ({ session }) => !session.parent },
  { tools: [knowledgeSearch, knowledgeDocuments, knowledgeRead], capability: "knowledgeTools" },
  { tools: [wikiList], capability: "personalWikiList" },
  { tools: [wikiRead], capability: "personalWikiRead" },
  { tools: [wikiFolders, wikiWrite], capability: "personalWikiWrite" },
  { tools: [wikiImport], capability: "personalWikiWrite", when: isLocal },
  { tools: [wikiArchive], capability: "personalWikiConversationArchive" },
  {
    tools: [sendMessage],
    capability: "workMessageControl",
    // Somebody of the team has to write it.
    when: ({ roster, session }) => roster.length > 0 || session.role !== undefined,
  },
  { tools: [controlScreen], capability: "workbenchUi" },
  {
    tools: [lookAtScreen],
    capability: "employeeScreenshot",
    when: ({ session }) => session.role?.delegate.workerKind === "DIGITAL_EMPLOYEE",
  },
  { tools: searchTools, when: hasConnectors },
  { tools: connectorTools, when: hasConnectors },
];

/** Describes the tools before the first model request needs them, and lets other work go first. */
export async function describeTools(): Promise<void> {
  for (const { tools } of TOOL_TABLE) {
    if (typeof tools === "function") continue;
    for (const tool of tools) {
      await nextTurn();
      // Made when it is first read.
      Reflect.get(tool, "parameters");
    }
  }
}

function isOffered({ capability, version = 1, when }: ToolRow, turn: Turn): boolean {
  const isAnnounced = capability === undefined || turn.session.hasCapability(capability, version);
  return isAnnounced && (when?.(turn) ?? true);
}

export interface ToolSet {
  readonly all: readonly Tool[];
  /** Those that can be called in this turn. */
  readonly callable: readonly Tool[];
}

export async function toolsFor(turn: Turn): Promise<ToolSet> {
  const rows = TOOL_TABLE.filter((row) => isOffered(row, turn));
  const groups = await Promise.all(
    rows.map(async ({ tools, during }) => ({
      tools: typeof tools === "function" ? await tools(turn) : tools,
      isCallable: during?.(turn) ?? true,
    })),
  );
  const callable = groups.flatMap(({ tools, isCallable }) => (isCallable ? tools : []));
  return {
    all: groups.flatMap(({ tools }) => tools),
    callable: callable.filter(({ isReadOnly }) => isReadOnly || turn.prompt.mode !== "PLAN"),
  };
}
