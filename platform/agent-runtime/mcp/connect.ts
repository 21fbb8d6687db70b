import path from "node:path";
import {
  builtinIdOf,
  isStdioMcpServer,
  mcpServerValues,
  type McpServerRuntimeConfig,
  type RemoteMcpServer,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { McpChannel } from "@corvane/mcp/channel.ts";
import { builtinLaunch, serverEnvironment, stdioChannel, type Launch } from "@corvane/mcp/stdioChannel.ts";
import { startProgram, stopCommand } from "../tools/commands/shell.ts";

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

/** Nothing starts until the channel is opened. */
export async function channelTo(server: McpServerRuntimeConfig, cwd: string): Promise<McpChannel> {
  const start =
    process.platform === "win32"
      ? (await import("@corvane/mcp/windowsProgram.ts")).startWindowsProgram
      : ({ command, args, env }: Launch) => startProgram(command, args, cwd, env);
  const local = (launch: Launch) => stdioChannel(() => start(launch, cwd), stopCommand);
  const env = serverEnvironment(process.env, mcpServerValues(server));
  const builtinId = builtinIdOf(server);
  if (builtinId !== undefined)
    return local(builtinLaunch({ nodeExecutable: process.execPath, builtinServerEntry }, builtinId, env));
  return isStdioMcpServer(server) ? local({ ...server, env }) : remoteChannel(server);
}
