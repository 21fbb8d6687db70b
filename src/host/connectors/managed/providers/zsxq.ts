/*
 * Connects a command-line tool that is bound to one account, and offers it through a bridge script
 * and a skill. The install reuses an earlier login or runs a new one, saves the account id from
 * the tool's status and then proves it with a live call. Later authorisation checks repeat that
 * call against the saved id. Settings for disabled tools lie in a file with a version number,
 * which a save must match.
 */
import { readFile, rm } from "node:fs/promises";
import path from "node:path";
import type { McpConnectorInput, McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import {
  readLocalCliToolSettings,
  ZSXQ_CONNECTOR,
} from "../../../../main/connectors/localCliToolSettings.ts";
import { writeFileAtomically } from "../../../files/atomicWrite.ts";
import { readTextIfPresent } from "../../../files/readText.ts";
import { ACCESS_DENIED, AUTH_REQUIRED, CONFIGURATION_INVALID, fail, VERSION_CONFLICT } from "../codes.ts";
import type { RunCommand } from "../command.ts";
import { NO_AUTHORIZATION, POLL_AFTER_MS, writeWrapper, type ManagedInstallTask } from "../installTask.ts";
import { makeDirectory } from "../packages.ts";
import {
  connectedSkill,
  scriptServer,
  skillRules,
  wrapperCommandLine,
  type Connected,
  type ProviderContext,
  type Verified,
} from "../provider.ts";
import { readToolSettings, type ConnectionFiles } from "../state.ts";
import {
  isAccountId,
  isZsxqAuthorized,
  parseZsxqAuthorization,
  zsxqAccountId,
  zsxqEnvironment,
  zsxqProfileFiles,
} from "./zsxqAccount.ts";
import { installZsxqArtifacts, readZsxqSkillFiles } from "./zsxqArtifacts.ts";
import { zsxqToolDiscovery } from "./zsxqTools.ts";

/**
 * Matches a block at the very start only, with either kind of line ending. The lazy middle stops
 * at the first closing ---, so a later rule in the text survives.
 */
const FRONT_MATTER = /^---\r?\n[\s\S]*?\r?\n---\r?\n/;
const STATUS = ["auth", "status", "--json"];

function zsxqTool(run: RunCommand, executable: string, { profile }: ConnectionFiles) {
  const environment = zsxqEnvironment(profile);
  return {
    status: () => run(executable, STATUS, { environment }),
    beginLogin: () => run(executable, ["auth", "login", "--no-browser", "--no-wait"], { environment }),
    /** The first status after a login resumes it, and prints only progress. */
    waitForUser: (timeoutMs: number) => run(executable, STATUS, { environment, timeoutMs }),
    /** A real call proves the authorisation; the tool's status alone doesn't. */
    async verifyAccount(accountId: string | undefined): Promise<void> {
      const output = await run(executable, ["user", "+info", "--json"], { environment });
      if (zsxqAccountId(output) !== accountId) fail(AUTH_REQUIRED);
    },
  };
}

/** The tool's secrets stay in the system's keychain, where other clients may use them. */
async function forgetAccount(files: ConnectionFiles): Promise<void> {
  // With force, a missing file is no error, so this also works for a profile that never had a
  // login.
  await Promise.all(Object.values(zsxqProfileFiles(files)).map((file) => rm(file, { force: true })));
}

/**
 * Returns the last status text without judging it; the install still has to check it for
 * authorisation and an account id.
 */
async function authorize(task: ManagedInstallTask, tool: ReturnType<typeof zsxqTool>): Promise<string> {
  const { accounts, pendingAuthorization } = zsxqProfileFiles(task.files);
  // An earlier attempt may have failed after the user agreed, and another login would make a second key.
  const earlier = (await readTextIfPresent(accounts)) === undefined ? "" : await tool.status();
  if (isZsxqAuthorized(earlier)) return earlier;
  // Leftovers go before the new login, so that the pending details read below can only be its own.
  await forgetAccount(task.files);
  await tool.beginLogin();
  // The login command doesn't wait for the user. What the user needs is read from a file in the
  // profile, along with the time left to wait.
  const { authorizationUrl, userCode, timeoutMs } = parseZsxqAuthorization(
    await readFile(pendingAuthorization, "utf8"),
  );
  await task.presentAuthorization(authorizationUrl, { userCode, pollAfterMs: POLL_AFTER_MS });
  await tool.waitForUser(timeoutMs);
  // A second call is needed, because the output of the one before isn't a status.
  return tool.status();
}

/**
 * The order of the spreads matters: saved settings replace the connector's defaults, and the
 * fields after them replace both.
 */
const toolSettingsRecord = async ({ connection, state }: Connected): Promise<McpConnectorRecord> => ({
  ...ZSXQ_CONNECTOR,
  ...(await readToolSettings(connection.files)),
  id: state.connectionId,
  lifecycle: "ACTIVE",
  boundAgentCount: 0,
  allowedActions: ["READ", "USE", "UPDATE"],
});

/**
 * Whatever the reader throws becomes one error code.
 */
function disabledToolsOf(value: McpConnectorInput) {
  try {
    return readLocalCliToolSettings(value).disabledTools;
  } catch {
    return fail(CONFIGURATION_INVALID);
  }
}

/** Zsxq, through the vendor's command-line tool and bound to one account: an MCP server and a skill. */
export function zsxqProvider(context: ProviderContext) {
  async function renewWrapper({ connection: { files }, state }: Connected): Promise<void> {
    // Only a state saved with this very wrapper path may have the file written again.
    if (state.wrapper !== files.wrapper) fail(ACCESS_DENIED);
    await writeWrapper(context.resources, files);
  }

  return {
    async install(task: ManagedInstallTask): Promise<void> {
      const installed = await installZsxqArtifacts(context, task);
      const { profile } = task.files;
      await makeDirectory(profile);
      await task.save({ ...installed, profile, state: "verifying" });
      const tool = zsxqTool(task.run, installed.executable, task.files);
      const status = await authorize(task, tool);
      const externalAccountId = valueAt(parseJson(status), "data", "userId");
      // An authorised status without a usable account id isn't enough, as later checks compare
      // against that id.
      if (!isZsxqAuthorized(status) || !isAccountId(externalAccountId)) fail(AUTH_REQUIRED);
      await task.save({ ...NO_AUTHORIZATION, errorCode: undefined, state: "verifying", externalAccountId });
      // If the live call reports another account, this throws before the task connects.
      await tool.verifyAccount(externalAccountId);
      await task.connect();
      await task.announceCompleted();
    },

    async checkAuthorization({ connection: { files }, state, executable }: Verified): Promise<void> {
      // Refuses a state saved for another profile before the tool is started.
      if (state.profile !== files.profile) fail(ACCESS_DENIED);
      await zsxqTool(context.run, executable, files).verifyAccount(state.externalAccountId);
    },

    async skill(use: Verified) {
      const { directory, wrapper } = use.connection.files;
      const files = await readZsxqSkillFiles(context, directory);
      // Without a SKILL.md the text is empty, and the skill then ends with the wrapper's command
      // line.
      const upstream = files.find((file) => file.path === "SKILL.md")?.bytes.toString() ?? "";
      // The vendor's front matter is cut off, since connectedSkill puts its own at the top and a
      // second block would end up in the body.
      const skill = connectedSkill("zsxq-cli", use, [
        ...skillRules(use.owner, "zsxq-cli"),
        wrapperCommandLine(context.nodeExecutable, wrapper),
        upstream.replace(FRONT_MATTER, ""),
      ]);
      return { ...skill, files };
    },

    record: toolSettingsRecord,

    discover: async (use: Verified) => ({
      ...zsxqToolDiscovery(use.owner.locale),
      connector: await toolSettingsRecord(use),
    }),

    resolve: async (use: Verified) => {
      const { owner, connection, state } = use;
      // Comes first, so that a state with another wrapper path gets no server entry.
      await renewWrapper(use);
      const { disabledTools } = await readToolSettings(connection.files);
      const bridge = path.join(context.resources, "zsxq-bridge.mjs");
      const args = [bridge, connection.files.state, state.connectionId, owner.locale];
      // The disabled tools travel in _meta beside the server entry, as read from the settings file
      // at this moment.
      return {
        ...scriptServer(context, ZSXQ_CONNECTOR.name, args),
        _meta: { "corvane/allowedTools": [], "corvane/disabledTools": disabledTools },
      };
    },

    // The caller passes the version it last saw. With 3 stored, a save with 3 writes 4, and a
    // later save that still passes 3 fails with a version conflict.
    async saveToolSettings(use: Verified, value: McpConnectorInput, version: number) {
      const { files } = use.connection;
      if ((await readToolSettings(files)).version !== version) fail(VERSION_CONFLICT);
      // Checked before the wrapper or the settings are written, so invalid input changes neither.
      const disabledTools = disabledToolsOf(value);
      await renewWrapper(use);
      await writeFileAtomically(files.toolSettings, JSON.stringify({ disabledTools, version: version + 1 }));
      return toolSettingsRecord(use);
    },

    signOut: ({ connection }: Connected) => forgetAccount(connection.files),
  };
}
