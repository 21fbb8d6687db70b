import { isBuiltinSkillCommandName } from "@corvane/client-sdk/skills/builtinSkills.ts";
import type { AvailableCommand } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import type { AgenticCliRequest } from "../../agentRuntime/agenticCli.ts";
import { authorizeRequestDirectory, detectReadyCli } from "../engine/resolvers.ts";
import type { WorkbenchEngine } from "../engine/state.ts";

/** The limit of the runtime protocol's command list. */
const MAX_COMMANDS = 200;

/** Each call detects the runtime again, because a detection authorises one launch. */
export async function authorizeLaunch(
  engine: WorkbenchEngine,
  request: WorkbenchDirectoryRequest,
): Promise<AgenticCliRequest> {
  const cwd = await authorizeRequestDirectory(engine, request);
  return { verifiedCli: await detectReadyCli(engine), cwd };
}

const isSelectable = ({ source, skillLayer, name }: AvailableCommand) =>
  (source === "personal-skill" && skillLayer === "personal") ||
  (source === "skill" && skillLayer === "builtin" && isBuiltinSkillCommandName(name));

export function mergeWorkbenchCommands(
  personal: readonly AvailableCommand[],
  runtime: readonly AvailableCommand[],
): AvailableCommand[] {
  const commands = new Map<string, AvailableCommand>();
  for (const command of [...personal, ...runtime].filter(isSelectable)) {
    const key = `${command.source}:${command.invocation ?? command.name}`.toLocaleLowerCase("en-US");
    if (!commands.has(key)) commands.set(key, command);
  }
  return [...commands.values()].slice(0, MAX_COMMANDS);
}

export async function listCommands(
  engine: WorkbenchEngine,
  request: WorkbenchDirectoryRequest,
): Promise<AvailableCommand[]> {
  const cwd = await authorizeRequestDirectory(engine, request);
  const [personal, runtime] = await Promise.all([
    engine.cli.listPersonalSkillCommands(request.workspaceId).catch(() => []),
    detectReadyCli(engine).then((verifiedCli) => engine.cli.commands({ verifiedCli, cwd })),
  ]);
  return mergeWorkbenchCommands(personal, runtime);
}
