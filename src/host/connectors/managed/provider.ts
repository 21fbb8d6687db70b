/*
 * Sets out the contract that a managed connector fulfils and the helpers its implementations
 * share. An install is driven by a task, while later calls get the stored connection: Connected is
 * enough to sign out, and Verified adds an executable whose integrity has just been checked. The
 * helpers build the two forms in which agents get a tool, a server entry that runs a script under
 * Node and a skill text that holds a shell command line.
 */
import type { Environment, StdioMcpServer } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { createTranslator, matchLocale, type Translate } from "@corvane/localization";
import { RUN_AS_SCRIPT } from "@corvane/mcp/stdioChannel.ts";
import type { ConnectorOwner } from "../../../main/connectors/ports.ts";
import type { LocalConnectedSkill } from "../../../main/skills/ports.ts";
import type { RunCommand } from "./command.ts";
import type { ManagedConnection } from "./connection.ts";
import { scriptEnvironment } from "./environment.ts";
import type { ManagedInstallTask } from "./installTask.ts";
import type { ManagedOptions } from "./options.ts";
import type { ManagedConnectionState } from "./state.ts";

export interface ProviderContext extends ManagedOptions {
  /** Outside an install. */
  readonly run: RunCommand;
}

export interface Connected {
  readonly owner: ConnectorOwner;
  readonly connection: ManagedConnection;
  readonly state: ManagedConnectionState;
}

export interface Verified extends Connected {
  /** It has just passed the integrity check. */
  readonly executable: string;
}

export interface Provider {
  /** Ends with the state `connected`, or throws. */
  install(task: ManagedInstallTask): Promise<void>;
  /** Queries the tool, and throws unless the account is still authorised. Absent without an account. */
  checkAuthorization?(use: Verified): Promise<void>;
  /**
   * Absent when agents get no skill, as with the train provider.
   */
  skill?(use: Verified): Promise<LocalConnectedSkill>;
  /** Runs when the state is `not_connected` already. */
  signOut(use: Connected): Promise<void>;
}

export const translatorOf = ({ locale }: ConnectorOwner): Translate =>
  createTranslator(matchLocale([locale]));

/**
 * The filtered environment is turned from a record into a list of pairs, so { A: "1" } becomes [{
 * name: "A", value: "1" }].
 */
export const scriptServer = (
  { nodeExecutable, environment }: { nodeExecutable: string; environment: Environment },
  name: string,
  args: readonly string[],
): StdioMcpServer => ({
  name,
  command: nodeExecutable,
  args,
  env: Object.entries(scriptEnvironment(environment)).map(([key, value]) => ({ name: key, value })),
});

/** How an agent's shell runs the wrapper. */
export function wrapperCommandLine(node: string, wrapper: string, platform = process.platform): string {
  const isWindows = platform === "win32";
  // Single quotes keep both shells from expanding anything in a path. PowerShell takes a doubled
  // quote inside them, so it's becomes 'it''s'. A POSIX shell has no escape there, so the text is
  // closed, a double-quoted ' is added and the text is opened again.
  const quote = (text: string) => `'${text.replaceAll("'", isWindows ? "''" : `'"'"'`)}'`;
  // PowerShell can't put an assignment in front of a command as POSIX shells do, and it needs & to
  // run a quoted path.
  const prefix = isWindows ? `$env:${RUN_AS_SCRIPT}='1'; &` : `${RUN_AS_SCRIPT}=1`;
  return `${prefix} ${quote(node)} ${quote(wrapper)} <args>`;
}

export function skillRules(owner: ConnectorOwner, providerId: "wecom-mcp" | "zsxq-cli"): string[] {
  const t = translatorOf(owner);
  return [t("connectors.managed.skillRules"), t(`connectors.managed.${providerId}.skillRules`)];
}

const SKILL_NAMES = {
  "feishu-cli": "feishu-connected",
  "wecom-mcp": "wecom-connected",
  "zsxq-cli": "zsxq-connected",
} as const;

/**
 * An empty last paragraph leaves no blank lines behind, because the end is trimmed before the one
 * final newline is added.
 */
export function connectedSkill(
  providerId: keyof typeof SKILL_NAMES,
  { owner, state }: Connected,
  paragraphs: readonly string[],
): LocalConnectedSkill {
  const t = translatorOf(owner);
  const description = t(`connectors.managed.${providerId}.description`);
  // The description goes in unquoted, so its translations must be valid as a plain one-line YAML
  // value.
  const frontMatter = `---\nname: ${SKILL_NAMES[providerId]}\ndescription: ${description}\n---`;
  return {
    id: state.connectionId,
    name: t(`connectors.managed.${providerId}.name`),
    description,
    content: `${[frontMatter, ...paragraphs].join("\n\n").trimEnd()}\n`,
  };
}
