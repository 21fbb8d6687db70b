import { setImmediate as nextTurn } from "node:timers/promises";
import { delegationTools } from "../delegation/delegationTools.ts";
import { createDigitalEmployee, startOrchestration } from "../delegation/employees.ts";
import { runGraph } from "../graph/runGraph.ts";
import type { Turn } from "../sessions/turn.ts";
import { askUser } from "./askUser.ts";
import { lookAtCommand, runCommand } from "./commands/runCommand.ts";
import { changeAutomation, createAutomation, listAutomations } from "./automations.ts";
import { controlScreen } from "./controlScreen.ts";
import { canPrint } from "./documents/brokers.ts";
import { exportPdf, viewPages } from "./documents/documentTools.ts";
import { copyFile } from "./files/copyFile.ts";
import { writeDocument } from "./documents/writeDocument.ts";
import { deleteFile } from "./files/deleteFile.ts";
import { editFile } from "./files/editFile.ts";
import { listFiles } from "./files/listFiles.ts";
import { openChatFile } from "./files/openChatFile.ts";
import { readFile } from "./files/readFile.ts";
import { searchFiles } from "./files/searchFiles.ts";
import { writeFile } from "./files/writeFile.ts";
import { finish } from "./finish.ts";
import { knowledgeDocuments, knowledgeRead, knowledgeSearch } from "./knowledge/knowledgeTools.ts";
import { analyzeMedia, localGenerationTools, transcribeAudio } from "./media/mediaTools.ts";
import { memoryForget, memoryImport, memorySave, memorySearch } from "./memory/memoryTools.ts";
import { offerToRemember, remembersRules } from "./memory/offerToRemember.ts";
import { homeApprovalTools, homeTodoTools, homeTools } from "./home/homeTools.ts";
import { keltTools } from "./kelt.ts";
import { lookAtScreen } from "./lookAtScreen.ts";
import { searchHistory } from "./searchHistory.ts";
import { runScript } from "./scripts/runScript.ts";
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
  /** What they are for, when few tasks need them: the model then finds them by a search. */
  readonly topic?: string;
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

async function searchTools(turn: Turn): Promise<readonly Tool[]> {
  const topics = TOOL_TABLE.flatMap((row) => (row.topic && isOffered(row, turn) ? row.topic : []));
  const connectors = turn.session.mcpServers.map(({ name }) => name);
  return toolSearch([...new Set(topics)], connectors, async () => {
    const listed = new Set(turn.session.conversation.offeredTools?.map(({ name }) => name));
    const { callable } = await toolsFor(turn);
    const tools = callable.filter(({ name, connector }) => connector !== undefined || !listed.has(name));
    return { tools, missing: turn.session.mcp?.missing() ?? [] };
  });
}

const SKILLS = "more skills";
const AUTOMATIONS = "automations";
const MEMORY = "what is remembered of the user";
const TODOS = "to-dos and approvals";
const WIKI = "the user's wiki";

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
      runScript,
      runCommand,
      lookAtCommand,
    ],
    when: isLocal,
  },
  { tools: [openChatFile], capability: "chatFiles", when: isLocal },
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
  { tools: [skillInstall], capability: "personalSkillLibrary", topic: SKILLS },
  { tools: [skillMaterialize], capability: "personalSkillLibrary", version: 2, topic: SKILLS },
  { tools: [skillManage], capability: "personalSkillLibrary", version: 5, topic: SKILLS },
  { tools: [skillHubSearch], capability: "skillHub", topic: SKILLS },
  { tools: [webSearch, webFetch] },
  {
    tools: [transcribeAudio, analyzeMedia],
    capability: "mediaTools",
    topic: "recordings, pictures and videos",
  },
  {
    tools: localGenerationTools,
    capability: "mediaTools",
    when: isLocal,
    topic: "making pictures and videos",
  },
  { tools: async (turn) => delegationTools(turn), when: ({ roster }) => roster.length > 0 },
  {
    tools: [createDigitalEmployee],
    capability: "digitalEmployeeControl",
    when: ({ session }) => session.role === undefined,
    topic: "new digital employees",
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
  { tools: [createAutomation], capability: "automationControl", topic: AUTOMATIONS },
  {
    tools: [listAutomations, changeAutomation],
    capability: "automationControl",
    version: 2,
    topic: AUTOMATIONS,
  },
  // Whoever works for the agent has no business with what the user's companion knows.
  {
    tools: [memorySearch, memorySave, memoryForget],
    capability: "companionMemory",
    topic: MEMORY,
    when: ({ session }) => !session.parent,
  },
  { tools: [offerToRemember], when: remembersRules },
  {
    tools: [memoryImport],
    capability: "companionMemoryImport",
    topic: MEMORY,
    when: (turn) => isLocal(turn) && !turn.session.parent,
  },
  // They act on what the user has asked for, and only this agent talks with them.
  {
    tools: homeTools,
    capability: "todayHomeTools",
    when: ({ session }) => !session.parent,
    topic: "reminders, the daily brief and the home page",
  },
  {
    tools: homeTodoTools,
    capability: "todayHomeTodos",
    when: ({ session }) => !session.parent,
    topic: TODOS,
  },
  {
    tools: homeApprovalTools,
    capability: "todayHomeAutoApproval",
    topic: TODOS,
    when: ({ session }) => !session.parent,
  },
  // Whoever works for the agent has no business with its user's login.
  {
    tools: keltTools,
    capability: "keltTools",
    when: ({ session }) => !session.parent,
    topic: "the office platform Kelt",
  },
  {
    tools: [knowledgeSearch, knowledgeDocuments, knowledgeRead],
    capability: "knowledgeTools",
    topic: "the company's knowledge",
  },
  { tools: [wikiList], capability: "personalWikiList", topic: WIKI },
  { tools: [wikiRead], capability: "personalWikiRead", topic: WIKI },
  { tools: [wikiFolders, wikiWrite], capability: "personalWikiWrite", topic: WIKI },
  { tools: [wikiImport], capability: "personalWikiWrite", when: isLocal, topic: WIKI },
  { tools: [wikiArchive], capability: "personalWikiConversationArchive", topic: WIKI },
  {
    tools: [sendMessage],
    capability: "workMessageControl",
    // Somebody of the team has to write it.
    when: ({ roster, session }) => roster.length > 0 || session.role !== undefined,
  },
  { tools: [controlScreen], capability: "workbenchUi", topic: "this application's window" },
  {
    tools: [lookAtScreen],
    capability: "employeeScreenshot",
    when: ({ session }) => session.role?.delegate.workerKind === "DIGITAL_EMPLOYEE",
  },
  { tools: searchTools },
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
  /** Each belongs to one purpose. The model finds those with a topic by a search. */
  readonly groups: readonly { readonly tools: readonly Tool[]; readonly topic: string | undefined }[];
  /** Those that can be called in this turn. */
  readonly callable: readonly Tool[];
}

export async function toolsFor(turn: Turn): Promise<ToolSet> {
  const rows = TOOL_TABLE.filter((row) => isOffered(row, turn));
  const groups = await Promise.all(
    rows.map(async ({ tools, during, topic }) => ({
      topic,
      tools: typeof tools === "function" ? await tools(turn) : tools,
      isCallable: during?.(turn) ?? true,
    })),
  );
  const callable = groups.flatMap(({ tools, isCallable }) => (isCallable ? tools : []));
  return {
    all: groups.flatMap(({ tools }) => tools),
    groups,
    callable: callable.filter(({ isReadOnly }) => isReadOnly || turn.prompt.mode !== "PLAN"),
  };
}
