/*
 * Connects a command-line tool from a package registry that keeps its sign-in in a profile
 * directory of the connection. The same command wrapper serves the install, with the task's
 * runner, and later calls, with the context's. The install signs in if needed and tries out
 * discovery before it connects. Later, resolve prepares a catalog of complete schemas, shares it
 * among calls on the same connection object, and passes its digest to the bridge script.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { isWecomAuthorizationUrl } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import type { McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../../../files/atomicWrite.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import { ACCESS_DENIED, AUTH_REQUIRED, fail, HOST_REQUIRED } from "../codes.ts";
import type { CommandOptions, RunCommand } from "../command.ts";
import { NO_AUTHORIZATION, POLL_AFTER_MS, type ManagedInstallTask } from "../installTask.ts";
import { installRegistryPackage, makeDirectory } from "../packages.ts";
import {
  connectedSkill,
  scriptServer,
  skillRules,
  wrapperCommandLine,
  type Connected,
  type ProviderContext,
  type Verified,
} from "../provider.ts";
import { readRelease, WECOM_CLI_VERSION } from "../release.ts";
import { parseWecomDiscovery, wecomEnvironment, wecomMethodInputSchema } from "./wecomTools.ts";

const NAME = "wecom-mcp";
const MAX_PACKAGE_BYTES = 30 * 1024 * 1024;
const SCHEMA_WORKERS = 6;

function wecomTool(run: RunCommand, executable: string, profile: string) {
  // The environment comes after the caller's options, so these can't point the tool at another
  // profile.
  const command = (args: readonly string[], options?: CommandOptions) =>
    run(executable, args, { ...options, environment: wecomEnvironment(profile) });
  return {
    // Only this one word counts, apart from surrounding white space; other output means not
    // authorised.
    isAuthorized: async () =>
      (await command(["auth", "show", "--status"], { timeoutMs: 15_000 })).trim() === "authorized",
    // Five and a half minutes, as the command has to last while the user agrees in a browser.
    authorize: (onUrl: (url: string) => Promise<void>) =>
      command(["auth", "init", "--noninteractive", "--no-browser"], { timeoutMs: 330_000, onUrl }),
    discover: async () => parseWecomDiscovery(await command(["schema", "list"], { timeoutMs: 60_000 })),
    inputSchema: async (name: string) =>
      wecomMethodInputSchema(parseJson(await command(["schema", "get", name])), name),
  };
}

export const wecomRecord = ({ state }: Connected): McpConnectorRecord => ({
  id: state.connectionId,
  name: NAME,
  catalogId: NAME,
  transport: "STDIO",
  command: `builtin-mcp://${NAME}`,
  arguments: [],
  environmentReferences: {},
  timeoutMs: 120_000,
  version: 0,
  lifecycle: "ACTIVE",
  boundAgentCount: 0,
  allowedActions: ["READ", "USE"],
});

/** WeCom, through the vendor's command-line tool. Agents get it as an MCP server and as a skill. */
export function wecomProvider(context: ProviderContext) {
  // For calls after the install, which have no task and so use the context's runner.
  const toolOf = ({ executable, connection }: Verified) =>
    wecomTool(context.run, executable, connection.files.profile);

  /** Done here, so that the bridge lists complete schemas without starting the tool. Returns the digest. */
  async function prepareWecomCatalog(use: Verified): Promise<string> {
    const tool = toolOf(use);
    // A copy that the workers empty together. No await stands between taking an entry and testing
    // it, so two workers never get the same one.
    const pending = [...(await tool.discover()).tools];
    const entries: { name: string; description: string; inputSchema: object }[] = [];
    async function work(): Promise<void> {
      for (let next = pending.shift(); next; next = pending.shift()) {
        const { name, description } = next;
        // The entry is added once its schema has arrived, so the list fills in order of completion
        // and not of discovery.
        entries.push({ name, description, inputSchema: await tool.inputSchema(name) });
      }
    }
    // After a failure, the other workers find nothing left.
    await Promise.all(Array.from({ length: SCHEMA_WORKERS }, work)).finally(() => pending.splice(0));
    // Sorting by name undoes the chance order of the workers; otherwise the same tools could give
    // another text, and so another digest, on each run.
    const text = JSON.stringify(entries.sort((one, other) => (one.name < other.name ? -1 : 1)));
    await writeFileAtomically(use.connection.files.toolCatalog, text);
    // The digest is of the text just written, and is returned only after the write has succeeded.
    return sha256Bytes(text);
  }

  return {
    async install(task: ManagedInstallTask): Promise<void> {
      const { registry, assets } = (await readRelease(context.resources)).wecom;
      const installed = await installRegistryPackage(context, task, {
        registry,
        vendor: "wecom",
        version: WECOM_CLI_VERSION,
        asset: assets[context.platformKey] ?? fail(HOST_REQUIRED),
        maxBytes: MAX_PACKAGE_BYTES,
        otherFiles: ["LICENSE", "README.md", "package.json"],
      });
      const { profile } = task.files;
      await makeDirectory(profile);
      await task.save({ ...installed, profile, state: "verifying" });
      const tool = wecomTool(task.run, installed.executable, profile);
      // A profile that is still authorised from an earlier install skips the whole sign-in.
      if (!(await tool.isAuthorized())) {
        // An address that isn't a WeCom authorisation page is passed over, and the command keeps
        // running.
        await tool.authorize(async (url) => {
          if (isWecomAuthorizationUrl(url))
            await task.presentAuthorization(url, { pollAfterMs: POLL_AFTER_MS });
        });
        await task.save({ ...NO_AUTHORIZATION, errorCode: undefined, state: "verifying" });
        // The end of the command alone isn't taken as consent; the tool is asked again.
        if (!(await tool.isAuthorized())) fail(AUTH_REQUIRED);
        await task.announceVerified();
      }
      // Called for its errors only: a malformed or empty catalog fails the install before it
      // connects.
      await tool.discover();
      await task.connect();
      await task.announceCompleted();
    },

    async checkAuthorization(use: Verified): Promise<void> {
      // The tool would run with the connection's own profile, so a state saved for a different one
      // is refused before the tool starts.
      if (use.state.profile !== use.connection.files.profile) fail(ACCESS_DENIED);
      if (!(await toolOf(use).isAuthorized())) fail(AUTH_REQUIRED);
    },

    skill: async (use: Verified) =>
      connectedSkill(NAME, use, [
        ...skillRules(use.owner, NAME),
        wrapperCommandLine(context.nodeExecutable, use.connection.files.wrapper),
      ]),

    discover: (use: Verified) => toolOf(use).discover(),

    resolve: async (use: Verified) => {
      const { connection, state } = use;
      // The promise is stored and not its result, so calls that arrive during the preparation wait
      // for the same one instead of starting another.
      const catalog = (connection.toolCatalog ??= prepareWecomCatalog(use));
      const digest = await catalog.catch((failure: unknown) => {
        // Removing the failed promise lets the next call try again. The comparison spares a newer
        // one that another call may have stored meanwhile.
        if (connection.toolCatalog === catalog) connection.toolCatalog = undefined;
        throw failure;
      });
      const bridge = path.join(context.resources, "wecom-bridge.mjs");
      return scriptServer(context, NAME, [bridge, connection.files.state, state.connectionId, digest]);
    },

    /** The tool has no sign-out, so nothing is revoked with WeCom itself. */
    signOut: ({ connection }: Connected) =>
      rm(path.join(connection.files.profile, "credentials.enc"), { force: true }),
  };
}
