/*
 * Serves what an agent asks about skills, from searching and previewing to installing, reading and
 * removing them. skillTool wraps each tool's description into a ReverseRequest that finds the
 * session's host and gives the tool a call with `use`, the way to the operations of
 * personalSkillInstaller. Small readers check the parameters and refuse bad ones with the tool's
 * own code before an operation is called. Reads and previews pass their result through
 * forSameTurn, because the turn may end while they wait. A preview and the install that follows it
 * share a prepared skill, which is kept per turn.
 */
import { randomUUID } from "node:crypto";
import { MAX_SKILL_PATH_LENGTH } from "@corvane/client-sdk/skills/files.ts";
import { parseSkillHubSource } from "@corvane/client-sdk/skills/importSources.ts";
import { MAX_SKILL_READ_CHARS } from "@corvane/client-sdk/skills/records.ts";
import { isRequestedWindow } from "@corvane/client-sdk/skills/textWindow.ts";
import {
  CORVANE_APPROVE_PERSONAL_SKILL_METHOD,
  CORVANE_INSTALL_PERSONAL_SKILL_METHOD,
  CORVANE_LIST_PERSONAL_SKILLS_METHOD,
  CORVANE_LIST_WORKSPACE_SKILLS_METHOD,
  CORVANE_MATERIALIZE_PERSONAL_SKILL_METHOD,
  CORVANE_PREVIEW_SKILL_METHOD,
  CORVANE_READ_ASSIGNED_SKILL_METHOD,
  CORVANE_READ_PERSONAL_SKILL_METHOD,
  CORVANE_READ_WORKSPACE_SKILL_METHOD,
  CORVANE_SEARCH_SKILL_HUB_METHOD,
  CORVANE_SET_PERSONAL_SKILL_ENABLED_METHOD,
  CORVANE_UNINSTALL_PERSONAL_SKILL_METHOD,
  workbenchSkillChunkSchema,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  hasOnlyKeys,
  isOneOf,
  isSameId,
  isUuid,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { invocationOf } from "../../../main/agentRuntime/delegates.ts";
import type { AgentExecutionHost, PersonalSkillInstaller } from "../../../main/agentRuntime/executionHost.ts";
import type { PreparedSkill } from "../../../main/skills/imports/imports.ts";
import { readWorkbenchSkillUpload } from "../../skills/packageReader.ts";
import { resolveWorkbenchResource } from "../../workbench/files/resolveResource.ts";
import { protocolInteger, readProtocolBoolean, readProtocolString, refuse } from "../readers.ts";
import type { AcpTurn } from "../state.ts";
import { failsWith } from "./failures.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";

/**
 * Used as the foreign code of each tool, and also for a hub search with unexpected keys and for
 * results whose turn is over.
 */
const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
/**
 * Shared by the hub search and by installs from the hub, which name it in place of the general
 * install code.
 */
const HUB_UNAVAILABLE = "WORKBENCH_SKILL_HUB_UNAVAILABLE";
const INSTALL_UNAVAILABLE = "WORKBENCH_PERSONAL_SKILL_INSTALL_UNAVAILABLE";
const PERSONAL_UNAVAILABLE = "WORKBENCH_PERSONAL_SKILL_LIBRARY_UNAVAILABLE";
const WORKSPACE_UNAVAILABLE = "WORKBENCH_WORKSPACE_SKILL_LIBRARY_UNAVAILABLE";

/**
 * What a tool's serve receives: the protocol's call, completed by skillTool.
 */
interface SkillCall extends ToolCall {
  /**
   * Found once by skillTool, so the tools needn't handle a session without a host.
   */
  readonly host: AgentExecutionHost;
  /** The code for bad parameters. */
  readonly invalid: string;
  /** An operation of the skills service; fails with the tool's code when the host doesn't offer it. */
  readonly use: <Name extends keyof PersonalSkillInstaller>(
    name: Name,
    code?: string,
  ) => NonNullable<PersonalSkillInstaller[Name]>;
}

/**
 * The picked fields go into the ReverseRequest as they are; skillTool uses up the others.
 */
interface SkillTool extends Pick<ReverseRequest, "method" | "usersOwn" | "kind"> {
  /** The code for bad parameters. */
  readonly invalid: string;
  /**
   * The code when the session has no execution host, and the default of `use` when the host lacks
   * an operation.
   */
  readonly unavailable: string;
  /**
   * Handed to failsWith, which makes the request's failure from it.
   */
  readonly message: string;
  readonly serve: (call: SkillCall) => Promise<unknown>;
}

/**
 * Takes apart the description so that only the protocol's own fields remain in `request`. The
 * codes, the message and the inner serve are then bound into the ReverseRequest.
 */
function skillTool({ invalid, unavailable, message, serve, ...request }: SkillTool): ReverseRequest {
  return {
    ...request,
    refusals: { invalid, foreign: MISMATCH },
    failure: failsWith(message),
    serve(call) {
      // Comes before any parameter is read, so without a host even a malformed request gets the
      // unavailable code. The code relies on refuse not returning.
      const host = call.session.agentExecutionHost ?? refuse(unavailable);
      // Hands out the bare function, so an operation is called without the installer as its `this`
      // and mustn't depend on it. Looking it up doesn't call it yet, so a tool can find out early
      // that an operation is missing.
      const use: SkillCall["use"] = (operation, code = unavailable) =>
        host.personalSkillInstaller?.[operation] ?? refuse(code);
      return serve({ ...call, host, invalid, use });
    },
  };
}

/** What was read for one turn must not reach the next. */
const forSameTurn = <Result>({ session, turn }: ToolCall, result: Result): Result =>
  session.turn === turn ? result : refuse(MISMATCH);

/**
 * Returns a tuple so that callers can spread it behind the workspace id, in the order that the
 * operations take. A version may be 0 and has no upper bound.
 */
function readSkillVersion({ params, invalid }: SkillCall): [skillId: string, expectedVersion: number] {
  const { skillId, expectedVersion } = params;
  return [
    isUuid(skillId) ? skillId : refuse(invalid),
    protocolInteger(expectedVersion, 0, Infinity, invalid),
  ];
}

/**
 * The tuple's order is that of the read operations' last three arguments. maxChars must be at
 * least 1, so a window of no characters is refused, while offset is only bounded from below.
 */
function readWindow({ params, invalid }: SkillCall): [resource: string, offset: number, maxChars: number] {
  return [
    readProtocolString(params["resource"], MAX_SKILL_PATH_LENGTH, invalid),
    protocolInteger(params["offset"], 0, Infinity, invalid),
    protocolInteger(params["maxChars"], 1, MAX_SKILL_READ_CHARS, invalid),
  ];
}

/**
 * Makes the serve function for either library. The operation and the layer must name the same one,
 * since the text is read through the first and the cloud copy is made by the second.
 */
const readLibrarySkill =
  (operation: "readPersonalForWorkbench" | "readWorkspaceForWorkbench", layer: "PERSONAL" | "WORKSPACE") =>
  async (call: SkillCall) => {
    // Looked up before the parameters are read, so a missing library is reported even if they are
    // bad as well.
    const read = call.use(operation);
    const [skillId, expectedVersion] = readSkillVersion(call);
    const window = await read(call.host.workspaceId, skillId, expectedVersion, ...readWindow(call));
    // Runs only once the read has succeeded. Without a cloud sandbox, or if it can't materialize
    // skills, staged is undefined and the window is returned as it was read.
    const staged = await call.host.cloudSandbox?.materializeSkill?.({ skillId, expectedVersion, layer });
    return forSameTurn(
      call,
      staged ? { ...window, cloudSkillDirectory: staged.cloudSkillDirectory } : window,
    );
  };

/**
 * Reads a skill that belongs to one of the turn's delegates. Unlike the library reads it goes
 * through the host's executor, must first find out whose skill it is, and checks the answer
 * against the request before passing it on.
 */
async function readAssignedSkill(call: SkillCall) {
  const { host, turn, signal } = call;
  const { executor, cloudSandbox } = host;
  // The executor isn't covered by `use`, so its missing operation is refused here.
  if (!executor?.readAssignedSkill) return refuse("WORKBENCH_AGENT_SKILL_LIBRARY_UNAVAILABLE");
  const [given, expectedVersion] = readSkillVersion(call);
  // Gives the executor and the sandbox one spelling of the id, however the agent wrote it.
  const skillId = given.toLowerCase();
  const [resource, offset, maxChars] = readWindow(call);
  // A delegate counts only if it has the skill in exactly the expected version. If version 1 is
  // asked for and one delegate has 1 and another 2, the first is the owner. If both have 1, the
  // owner would be ambiguous and the request is refused, as it is when nobody has it.
  const [owner, ...others] = turn.promptDelegates.filter(({ skills }) =>
    skills?.some(({ id, version }) => isSameId(id, skillId) && version === expectedVersion),
  );
  if (!owner || others.length > 0) return refuse("WORKBENCH_AGENT_SKILL_SCOPE_DENIED");
  // An execution target, where the delegate has one, takes the place of the delegate's own id.
  const workerId = owner.executionTargetId ?? owner.id;
  const { workerKind } = owner;
  const invocation = invocationOf(owner);

  // From here on a mismatch lies in the executor's answer and not in the agent's parameters, so it
  // gets another code than call.invalid.
  const invalid = "WORKBENCH_AGENT_SKILL_RESOURCE_INVALID";
  // The host's directory is passed only when there is no cloud sandbox. With one, the skill is
  // staged by materializeSkill further down.
  const result = await executor.readAssignedSkill({
    workspaceId: host.workspaceId,
    workerId,
    skillId,
    expectedVersion,
    resource,
    offset,
    maxChars,
    kind: workerKind,
    invocation,
    runtimeWorkspace: cloudSandbox ? undefined : host.cwd,
    signal,
  });
  const window = parse(workbenchSkillChunkSchema, result, invalid);
  // The answer must be the very window that was asked for. With offset 0 and 4 returned
  // characters, nextOffset must be 4 if there is more, and must be absent if there isn't;
  // otherwise an agent that reads on from nextOffset could skip or repeat text.
  const isRequested =
    isSameId(window.id, skillId) &&
    window.layer === "assigned" &&
    window.version === expectedVersion &&
    isRequestedWindow(window, offset, maxChars) &&
    window.nextOffset === (window.hasMore ? offset + window.returnedChars : undefined);
  if (!isRequested) return refuse(invalid);

  // squadInvocation is left out altogether when the owner has no invocation, rather than being set
  // to undefined.
  const request = {
    skillId,
    expectedVersion,
    workerId,
    workerKind,
    ...(invocation && { squadInvocation: invocation }),
  };
  const staged = await cloudSandbox?.materializeSkill?.({ ...request, layer: "ASSIGNED" });
  // Both values come from the same place: from the staging if it took place, otherwise from the
  // executor's window.
  const { cloudSkillDirectory, runtimePreparation } = staged ?? window;
  return forSameTurn(call, { ...window, cloudSkillDirectory, runtimePreparation });
}

/**
 * Checks the parameters that every kind of install shares. A missing sourceKind means URL, but
 * conflictResolution has no default, so leaving it out is refused. The source is still only a
 * string here; prepareSkill interprets it by its kind.
 */
function readInstall(params: ValueRecord, invalid: string) {
  const { sourceKind = "URL", conflictResolution: resolution, toolCallId } = params;
  // The length is checked before trimming, so surrounding spaces count towards the 2000.
  const source = readProtocolString(params["source"], 2000, invalid).trim();
  // Optional and only checked; it isn't part of the result.
  if (toolCallId !== undefined) readProtocolString(toolCallId, 256, invalid);
  return isOneOf(sourceKind, ["URL", "LOCAL", "SKILL_HUB"]) && isOneOf(resolution, ["FAIL", "RENAME"])
    ? { source, sourceKind, resolution }
    : refuse(invalid);
}

/** Reads all of the skill that is to be installed. */
async function prepareSkill({ session, host, params, invalid, use }: SkillCall): Promise<PreparedSkill> {
  // Without an installer at all, this code is given before the parameters are looked at.
  if (!host.personalSkillInstaller) refuse(INSTALL_UNAVAILABLE);
  const { source, sourceKind, resolution } = readInstall(params, invalid);
  const { workspaceId, cwd } = host;
  if (sourceKind === "SKILL_HUB") {
    // Names the hub's code, since a host may install from other sources and still not offer the
    // hub.
    return use("prepareSkillHubForWorkbench", HUB_UNAVAILABLE)(workspaceId, parseSkillHubSource(source));
  }
  // Looked up before the files are read, so that no upload is read for a host that can't import
  // it.
  const prepare = use("prepareImport");
  if (sourceKind === "LOCAL") {
    // The source and the files found under it are resolved against the host's working directory.
    const files = await readWorkbenchSkillUpload(cwd, source, (file) => resolveWorkbenchResource(cwd, file));
    // Reading the files takes time, in which the session's turn may have ended; nothing is
    // prepared then.
    if (!session.turn) refuse(MISMATCH);
    return prepare(workspaceId, files, resolution);
  }
  const { protocol, username, password, port } = new URL(source);
  if (!["https:", "http:"].includes(protocol) || username || password || port) refuse(invalid);
  return prepare(workspaceId, source, resolution);
}

/** What the user is looking at while they are asked whether it shall be installed. */
const previews = new WeakMap<AcpTurn, Map<unknown, PreparedSkill>>();

/**
 * Has two modes. With a skillId it shows a skill that the library already has; without one it
 * prepares the given source and keeps it, so that installSkill can install just what was shown.
 */
async function previewSkill(call: SkillCall) {
  const { turn, host, params } = call;
  if (params["skillId"] !== undefined) {
    const read = call.use("previewPersonalForWorkbench");
    return forSameTurn(call, { preview: "", ...(await read(host.workspaceId, ...readSkillVersion(call))) });
  }
  const prepared = await prepareSkill(call);
  // One turn can have several previews open. The map hangs on the turn object, so an id is known
  // only in the turn that made it, and the entries can be collected together with the turn.
  const known = previews.get(turn) ?? new Map<unknown, PreparedSkill>();
  previews.set(turn, known);
  const preview = randomUUID();
  known.set(preview, prepared);
  // Only these parts go to the agent. The prepared skill itself, with its install function, stays
  // in the map under the preview id.
  const { name, contents, leftOut } = prepared;
  return forSameTurn(call, { preview, name, contents, leftOut });
}

/**
 * With a preview id the kept skill is installed and the source isn't read again. An id that is
 * unknown, used up or from another turn is refused as a bad parameter.
 */
async function installSkill(call: SkillCall) {
  const { preview } = call.params;
  const prepared =
    preview === undefined
      ? await prepareSkill(call)
      : (previews.get(call.turn)?.get(preview) ?? refuse(call.invalid));
  // Removed before install runs, so an id works once, even if the installation then fails. Without
  // a preview id there is nothing to delete.
  previews.get(call.turn)?.delete(preview);
  return prepared.install();
}

/**
 * Puts a personal skill where the agent can work with its files: through the cloud sandbox if that
 * can materialize skills, otherwise through the installer's own operation, in the session's scope.
 */
async function materialize(call: SkillCall) {
  const { host, session, use } = call;
  if (!host.cloudSandbox?.materializeSkill) {
    const write = use("materializePersonalForWorkbench");
    return write(host.workspaceId, session.personalSkillMaterializationScopeId, ...readSkillVersion(call));
  }
  const [skillId, expectedVersion] = readSkillVersion(call);
  const staged = await host.cloudSandbox.materializeSkill({ skillId, expectedVersion, layer: "PERSONAL" });
  const directory = staged.cloudSkillDirectory;
  // In the cloud one directory serves as both root and work directory.
  return forSameTurn(call, { ...staged, layer: "personal", rootPath: directory, workDirectory: directory });
}

const receiveSkillHubSearchRequest = skillTool({
  method: CORVANE_SEARCH_SKILL_HUB_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  invalid: "WORKBENCH_ACP_SKILL_HUB_SEARCH_INVALID",
  unavailable: HUB_UNAVAILABLE,
  message: "WORKBENCH_SKILL_HUB_SEARCH_FAILED",
  async serve({ host, params, invalid, use }) {
    // sessionId is a parameter like the others and has to be allowed here. Any further key is
    // answered as a mismatch, not as a bad search.
    if (!hasOnlyKeys(params, ["sessionId", "query"])) refuse(MISMATCH);
    const search = use("searchSkillHubForWorkbench");
    // A missing query searches with an empty string; one that isn't a string, such as 5, is
    // refused.
    const { query = "" } = params;
    return { skills: await search(host.workspaceId, typeof query === "string" ? query : refuse(invalid)) };
  },
});

const receiveSkillPreviewRequest = skillTool({
  method: CORVANE_PREVIEW_SKILL_METHOD,
  // Depends on the mode of previewSkill: only a preview by skillId shows something of the user's
  // own library. Neither mode installs anything.
  usersOwn: ({ skillId }) => ({ tells: skillId === undefined ? "nothing" : "personal", changes: false }),
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_INSTALL_INVALID",
  unavailable: INSTALL_UNAVAILABLE,
  message: "个人技能安装失败",
  serve: previewSkill,
});

const receivePersonalSkillInstallRequest = skillTool({
  method: CORVANE_INSTALL_PERSONAL_SKILL_METHOD,
  usersOwn: { tells: "nothing", changes: true },
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_INSTALL_INVALID",
  unavailable: INSTALL_UNAVAILABLE,
  message: "个人技能安装失败",
  async serve(call) {
    // Picks the fields that the agent gets; whatever else the installer returns is left out.
    const { id, layer, name, description, version } = await installSkill(call);
    return layer === "personal"
      ? { id, layer, name, description, version }
      : refuse("WORKBENCH_PERSONAL_SKILL_SCOPE_MISMATCH");
  },
});

const receivePersonalSkillApproveRequest = skillTool({
  method: CORVANE_APPROVE_PERSONAL_SKILL_METHOD,
  usersOwn: { tells: "personal", changes: true },
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_APPROVAL_INVALID",
  unavailable: "WORKBENCH_PERSONAL_SKILL_APPROVAL_UNAVAILABLE",
  message: "个人技能脚本批准失败",
  // The spread supplies the skill id and the expected version behind the workspace id.
  serve: (call) => call.use("approvePersonalForWorkbench")(call.host.workspaceId, ...readSkillVersion(call)),
});

const receivePersonalSkillListRequest = skillTool({
  method: CORVANE_LIST_PERSONAL_SKILLS_METHOD,
  usersOwn: { tells: "personal", changes: false },
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_LIST_INVALID",
  unavailable: PERSONAL_UNAVAILABLE,
  message: "个人技能目录读取失败",
  // Only a literal true makes the listing urgent. Other values, such as 1 or "true", count as
  // false and aren't refused.
  serve: async ({ host, params, use }) => ({
    skills: await use("listPersonalForWorkbench")(host.workspaceId, params["isUrgent"] === true),
  }),
});

const receivePersonalSkillReadRequest = skillTool({
  method: CORVANE_READ_PERSONAL_SKILL_METHOD,
  usersOwn: { tells: "personal", changes: false },
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_READ_INVALID",
  unavailable: PERSONAL_UNAVAILABLE,
  message: "个人技能资源读取失败",
  serve: readLibrarySkill("readPersonalForWorkbench", "PERSONAL"),
});

const receiveWorkspaceSkillListRequest = skillTool({
  method: CORVANE_LIST_WORKSPACE_SKILLS_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  invalid: "WORKBENCH_ACP_WORKSPACE_SKILL_LIST_INVALID",
  unavailable: WORKSPACE_UNAVAILABLE,
  message: "工作区技能目录读取失败",
  serve: async ({ host, params, use }) => ({
    skills: await use("listWorkspaceForWorkbench")(host.workspaceId, params["isUrgent"] === true),
  }),
});

/**
 * Shares its serve function with the personal read; the codes, the message and usersOwn are what
 * differ.
 */
const receiveWorkspaceSkillReadRequest = skillTool({
  method: CORVANE_READ_WORKSPACE_SKILL_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  invalid: "WORKBENCH_ACP_WORKSPACE_SKILL_READ_INVALID",
  unavailable: WORKSPACE_UNAVAILABLE,
  message: "工作区技能资源读取失败",
  serve: readLibrarySkill("readWorkspaceForWorkbench", "WORKSPACE"),
});

/**
 * The one skill tool that sets a kind. Its unavailable code is the same that readAssignedSkill
 * gives when the executor can't read skills.
 */
const receiveAssignedSkillReadRequest = skillTool({
  method: CORVANE_READ_ASSIGNED_SKILL_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  kind: "ui",
  invalid: "WORKBENCH_ACP_ASSIGNED_SKILL_READ_INVALID",
  unavailable: "WORKBENCH_AGENT_SKILL_LIBRARY_UNAVAILABLE",
  message: "数字员工技能资源读取失败",
  serve: readAssignedSkill,
});

const receivePersonalSkillMaterializeRequest = skillTool({
  method: CORVANE_MATERIALIZE_PERSONAL_SKILL_METHOD,
  usersOwn: { tells: "personal", changes: false },
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_MATERIALIZE_INVALID",
  unavailable: "WORKBENCH_PERSONAL_SKILL_MATERIALIZATION_UNAVAILABLE",
  message: "个人技能包物化失败",
  serve: materialize,
});

const receivePersonalSkillUninstallRequest = skillTool({
  method: CORVANE_UNINSTALL_PERSONAL_SKILL_METHOD,
  usersOwn: { tells: "personal", changes: true },
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_UNINSTALL_INVALID",
  unavailable: "WORKBENCH_PERSONAL_SKILL_UNINSTALL_UNAVAILABLE",
  message: "个人技能卸载失败",
  serve: (call) => call.use("deletePersonalForWorkbench")(call.host.workspaceId, ...readSkillVersion(call)),
});

const receivePersonalSkillEnabledRequest = skillTool({
  method: CORVANE_SET_PERSONAL_SKILL_ENABLED_METHOD,
  usersOwn: { tells: "personal", changes: true },
  invalid: "WORKBENCH_ACP_PERSONAL_SKILL_ENABLED_INVALID",
  unavailable: "WORKBENCH_PERSONAL_SKILL_ENABLED_UNAVAILABLE",
  message: "个人技能状态修改失败",
  // The new state follows the id and version as the last argument. All are read before the
  // operation is called, so a bad `enabled` changes nothing.
  serve: (call) =>
    call.use("setPersonalEnabledForWorkbench")(
      call.host.workspaceId,
      ...readSkillVersion(call),
      readProtocolBoolean(call.params["enabled"], call.invalid),
    ),
});

/**
 * The request table spreads this list, so a tool that isn't entered here can't be reached by an
 * agent.
 */
export const skillTools: readonly ReverseRequest[] = [
  receiveSkillHubSearchRequest,
  receiveSkillPreviewRequest,
  receivePersonalSkillInstallRequest,
  receivePersonalSkillApproveRequest,
  receivePersonalSkillListRequest,
  receivePersonalSkillReadRequest,
  receiveWorkspaceSkillListRequest,
  receiveWorkspaceSkillReadRequest,
  receiveAssignedSkillReadRequest,
  receivePersonalSkillMaterializeRequest,
  receivePersonalSkillUninstallRequest,
  receivePersonalSkillEnabledRequest,
];
