/** An MCP server that offers the Zsxq tool's command groups, and runs each call through the wrapper. */
import { readFile } from "node:fs/promises";
import path from "node:path";
import {
  hasControlCharacter,
  hasExactKeys,
  isRecord,
  isTextList,
} from "@corvane/client-sdk/validation/values.ts";
import { serveMcp, textResult } from "@corvane/mcp/server.ts";
import {
  AUTH_REQUIRED,
  CANCELLED,
  CONFIGURATION_INVALID,
  fail,
  OPERATION_FAILED,
  TOOL_DISABLED,
} from "../codes.ts";
import { scriptEnvironment } from "../environment.ts";
import { requireBoundAccount } from "../providers/zsxqAccount.ts";
import { zsxqToolDiscovery } from "../providers/zsxqTools.ts";
import { connectionFiles, readToolSettings, WRAPPER_FILE } from "../state.ts";
import { readConnectedState, runProgram, runTool } from "./program.ts";

/**
 * Takes exactly one key: `{"args":["+list"]}` passes, while a missing object, a further key or an
 * item that isn't text fails. An empty list is allowed.
 */
function readArguments(input: unknown): string[] {
  const args = isRecord(input) && hasExactKeys(input, ["args"]) ? input["args"] : undefined;
  return isTextList(args) && !args.some(hasControlCharacter) ? args : fail(CONFIGURATION_INVALID);
}

async function startZsxqMcpBridge(statePath = "", connectionId = "", locale = ""): Promise<void> {
  const files = connectionFiles(path.dirname(statePath));
  const { tools } = zsxqToolDiscovery(locale);
  // Read once from the bridge's own directory, as the measure for the copy in the connection's
  // directory.
  const packagedWrapper = await readFile(path.join(import.meta.dirname, WRAPPER_FILE));

  /** Returns the disabled tools. The wrapper checks the executable. */
  async function checkAuthorization(): Promise<readonly string[]> {
    const state = await readConnectedState(files);
    const isOwn = state?.providerId === "zsxq-cli" && state.connectionId === connectionId;
    // The state must name this connection, and the profile and wrapper of this very directory.
    if (!isOwn || state.profile !== files.profile || state.wrapper !== files.wrapper) fail(AUTH_REQUIRED);
    // Compares the content, because the bridge is about to run this copy. One that was altered or
    // comes from another build is refused.
    if (!packagedWrapper.equals(await readFile(files.wrapper))) fail(AUTH_REQUIRED);
    await requireBoundAccount(files, state);
    return (await readToolSettings(files)).disabledTools;
  }

  // An unauthorized bridge ends here with a code, before it serves anyone.
  await checkAuthorization();
  await serveMcp({
    serverInfo: { name: "zsxq-cli", version: "1" },
    async listTools() {
      const disabled = await checkAuthorization();
      return tools.filter(({ name }) => !disabled.includes(name));
    },
    // Everything up to runTool throws and so rejects the request. After that, failures are
    // returned as results.
    async callTool(params, { signal, isRepeated }) {
      const disabled = await checkAuthorization();
      const args = readArguments(params["arguments"]);
      const { name } = tools.find((tool) => tool.name === params["name"]) ?? fail(CONFIGURATION_INVALID);
      if (disabled.includes(name)) fail(TOOL_DISABLED);
      // Refused before a second process starts, since the same command could otherwise take effect
      // twice.
      if (isRepeated) fail(CANCELLED);
      // The name comes first, so the wrapper reads it as the group: `note` with ["+list"] runs as
      // `note +list`. The arguments after it are checked there for options that aren't admitted.
      const { succeeded, stdout, stderr } = await runTool(
        process.execPath,
        [files.wrapper, name, ...args],
        scriptEnvironment(process.env),
        signal,
      );
      // Of standard error only a code is picked out, such as the one the wrapper writes when it
      // refuses. Other text there stays inside the bridge.
      const withoutOutput = succeeded
        ? "{}"
        : (/RUDUZOROR_MCP_[A-Z_]+/.exec(stderr)?.[0] ?? OPERATION_FAILED);
      // Output takes precedence even after a failure, so what the tool printed itself isn't
      // replaced by a code.
      return textResult(stdout || withoutOutput, !succeeded);
    },
  });
}

await runProgram(() => startZsxqMcpBridge(...process.argv.slice(2)));
