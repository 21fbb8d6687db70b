import { createHash, hash } from "node:crypto";
import { mkdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import {
  builtinIdOf,
  isStdioMcpServer,
  mcpServerValues,
  type McpServerRuntimeConfig,
  type RemoteMcpServer,
  type StdioMcpServer,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { McpChannel } from "@corvane/mcp/channel.ts";
import type { McpRoot } from "@corvane/mcp/client.ts";
import { builtinLaunch, serverEnvironment, stdioChannel, type Launch } from "@corvane/mcp/stdioChannel.ts";
import type { Session } from "../sessions/session.ts";
import type { Settings } from "../sessions/settings.ts";
import { startProgram, stopCommand } from "../tools/commands/shell.ts";
import { READ_FILES_MEMORY } from "./builtin/readFiles.ts";

/** Beside this file in a checkout; in the build, this file is a chunk beside the `mcp` folder. */
const builtinServerEntry = path.join(
  import.meta.dirname,
  import.meta.filename.endsWith(".ts") ? "builtin/main.ts" : "mcp/builtin-server.js",
);

async function remoteChannel(server: RemoteMcpServer): Promise<McpChannel> {
  const [{ httpChannel }, { serverFetch }] = await Promise.all([
    import("@corvane/mcp/httpChannel.ts"),
    import("./serverFetch.ts"),
  ]);
  return httpChannel(server, serverFetch);
}

/**
 * `npx`, `python -m` and Windows itself take a program from the current folder first, and the conversation's may
 * be a stranger's. What a server writes beside itself is still there next time.
 */
async function ownFolder({ home }: Settings, { command, args }: StdioMcpServer): Promise<string> {
  const name = createHash("sha256")
    .update(JSON.stringify([command, args]))
    .digest("hex")
    .slice(0, 16);
  const folder = path.join(home, "connectors", name);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Nothing starts until the channel is opened. */
export async function channelTo(
  server: McpServerRuntimeConfig,
  { cwd, settings, parent, outputFolder }: Pick<Session, "cwd" | "settings" | "parent" | "outputFolder">,
): Promise<McpChannel> {
  const start =
    process.platform === "win32"
      ? (await import("@corvane/mcp/windowsProgram.ts")).startWindowsProgram
      : ({ command, args, env }: Launch, folder: string) => startProgram(command, args, folder, env);
  const local = (launch: Launch, folder: string) => stdioChannel(() => start(launch, folder), stopCommand);
  const env = serverEnvironment(process.env, mcpServerValues(server));
  const builtinId = builtinIdOf(server);
  if (builtinId !== undefined) {
    const name = hash("sha256", server._meta?.["corvane/connectorId"] ?? server.name);
    // A sub-agent begins anew each time.
    if (!parent) env[READ_FILES_MEMORY] = path.join(outputFolder, "connectors", name);
    const servers = { nodeExecutable: process.execPath, builtinServerEntry };
    return local(builtinLaunch(servers, builtinId, env), cwd);
  }
  return isStdioMcpServer(server)
    ? local({ ...server, env }, await ownFolder(settings, server))
    : remoteChannel(server);
}

async function isFolder(argument: string): Promise<boolean> {
  const named = argument.replace(/^~(?=[\\/]|$)/, homedir);
  const found = path.isAbsolute(named) ? await stat(named).catch(() => undefined) : undefined;
  return found?.isDirectory() ?? false;
}

/**
 * The conversation's folder, for a program that asks. One that was given a folder gets none: file servers would
 * change theirs for it. Neither do remote servers, which have no business with this computer's paths.
 */
export async function rootsFor(
  server: McpServerRuntimeConfig,
  cwd: string,
): Promise<readonly McpRoot[] | undefined> {
  if (!isStdioMcpServer(server) || builtinIdOf(server) !== undefined) return undefined;
  if ((await Promise.all(server.args.map(isFolder))).includes(true)) return undefined;
  return [{ uri: pathToFileURL(cwd).href, name: path.basename(cwd) }];
}
