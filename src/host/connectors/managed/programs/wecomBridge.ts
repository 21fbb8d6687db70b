/** An MCP server that offers each WeCom method of the prepared catalog as a tool. */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { isRecord, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { serveMcp, textResult } from "@corvane/mcp/server.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import { AUTH_REQUIRED, DISCOVERY_PROTOCOL, fail, INSTALL_INTEGRITY, OPERATION_FAILED } from "../codes.ts";
import { isolatedEnvironment } from "../environment.ts";
import {
  isWecomMethodName,
  MAX_WECOM_TOOLS,
  WECOM_SERVICES,
  wecomEnvironment,
} from "../providers/wecomTools.ts";
import { connectionFiles, verifyFile } from "../state.ts";
import { codeOf, MAX_OUTPUT_BYTES, readConnectedState, runProgram, runTool } from "./program.ts";

function isCatalogEntry(entry: unknown): entry is { readonly name: string } {
  const name = valueAt(entry, "name");
  const isAdmitted = isWecomMethodName(name) && WECOM_SERVICES.some((each) => name.startsWith(`${each}.`));
  return isAdmitted && isRecord(valueAt(entry, "inputSchema"));
}

/**
 * The expected digest comes from the command line, so the bridge offers only the catalog it was
 * started for. Size and digest are checked before the content is parsed.
 */
async function readCatalog(file: string, digest: string) {
  const bytes = await readFile(file);
  if (bytes.length > MAX_OUTPUT_BYTES || sha256Bytes(bytes) !== digest) fail(INSTALL_INTEGRITY);
  const entries = parseJson(bytes.toString());
  if (!Array.isArray(entries) || entries.length === 0 || entries.length > MAX_WECOM_TOOLS)
    fail(DISCOVERY_PROTOCOL);
  // One bad entry rejects the whole catalog instead of being left out.
  return entries.every(isCatalogEntry) ? entries : fail(DISCOVERY_PROTOCOL);
}

async function startWecomMcpBridge(statePath = "", connectionId = "", catalogHash = ""): Promise<void> {
  const files = connectionFiles(path.dirname(statePath));
  const env = { ...isolatedEnvironment(process.env), ...wecomEnvironment(files.profile) };
  const tools = await readCatalog(files.toolCatalog, catalogHash);

  // Runs at the start and before each listing and tool run, so a disconnect or a changed
  // executable also stops a bridge that is already running. The connection id has to match too: a
  // new connection in the same directory doesn't revive an old bridge.
  async function authorizedExecutable(): Promise<string> {
    const state = await readConnectedState(files);
    const isOwn = state?.providerId === "wecom-mcp" && state.connectionId === connectionId;
    return isOwn && state.profile === files.profile ? verifyFile(state) : fail(AUTH_REQUIRED);
  }

  /** The input travels as one JSON argument, so it can't become an option. Standard error never leaves. */
  async function call(name: string, input: object, signal: AbortSignal): Promise<object> {
    const args = [...name.split("."), "--json", JSON.stringify(input)];
    const { succeeded, stdout, problem } = await runTool(await authorizedExecutable(), args, env, signal);
    // A problem such as a timeout hides any partial output. Otherwise the tool's output is passed
    // on even when it failed, and only a silent run gets "{}" or the general code.
    return textResult(problem ?? (stdout || (succeeded ? "{}" : OPERATION_FAILED)), !succeeded);
  }

  // Fails the start at once, before a client is served.
  await authorizedExecutable();
  await serveMcp({
    serverInfo: { name: "wecom-mcp", version: "1.0.0" },
    listTools: () => authorizedExecutable().then(() => tools),
    async callTool(params, { signal }) {
      // An unknown tool or an input that isn't an object rejects the request. From `call` on,
      // failures become results, with only their code as the text.
      const tool = tools.find(({ name }) => name === params["name"]);
      const input = params["arguments"] ?? {};
      if (!tool || !isRecord(input)) fail("RUDUZOROR_MCP_INVALID");
      return call(tool.name, input, signal).catch((failure: unknown) => textResult(codeOf(failure), true));
    },
  });
}

await runProgram(() => startWecomMcpBridge(...process.argv.slice(2)));
