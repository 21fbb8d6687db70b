/*
 * Builds the tool server through which an MCP client runs commands and lists, reads and writes
 * files in one sandbox folder. Lease id and folder are bound when the server is made, so no tool
 * takes them as input. Tool input passes through `stringOf` before it reaches the command runner
 * or the file functions. Every tool is wrapped by `withCodes`, which decides what a failure may
 * say.
 */
import { isUtf8 } from "node:buffer";
import { readFile } from "node:fs/promises";
import { SANDBOX_TOOLS } from "@corvane/client-sdk/cloud/sandbox.ts";
import { isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ServedTool, ToolServer } from "@corvane/mcp/server.ts";
import { ApiError } from "../../module.ts";
import type { SandboxCommands } from "./commands.ts";
import { listFolder, locateFile, putFile } from "./files.ts";
import type { SandboxFolder } from "./leases.ts";

const MAX_OUTPUT_LENGTH = 40_000;
const MAX_UNTRUNCATED_OUTPUT_LENGTH = 1_000_000;
/** Encoded, it still fits a client's limit for one response. Larger files go through the download proxy. */
const MAX_READ_BYTES = 10 * 1024 * 1024;
const MAX_TEXT_BYTES = 2 * 1024 * 1024;

/**
 * `schema(["cmd"], { truncate: … })` describes two properties but requires only `cmd`: whatever
 * comes in through `others` stays optional.
 */
const schema = (strings: readonly string[], others: object = {}) => ({
  type: "object",
  properties: { ...Object.fromEntries(strings.map((name) => [name, { type: "string" }])), ...others },
  required: strings,
});

/**
 * Checks the value at the time of the call, whatever the schema has told the client.
 */
function stringOf(input: ValueRecord, name: string): string {
  const value = input[name];
  if (!isString(value)) throw new ApiError(400, "SANDBOX_INPUT_INVALID");
  return value;
}

/** The system's own messages name paths of this machine. */
const withCodes = (tool: ServedTool): ServedTool => ({
  ...tool,
  // An `ApiError` passes unchanged. Any other failure keeps just its code, such as
  // `SANDBOX_TOOL_FAILED:ENOENT`, with nothing after the colon if it has none.
  call: (input, signal) =>
    tool.call(input, signal).catch((failure: NodeJS.ErrnoException) => {
      throw failure instanceof ApiError ? failure : new Error(`SANDBOX_TOOL_FAILED:${failure.code ?? ""}`);
    }),
});

export function sandboxToolServer(
  leaseId: string,
  folder: SandboxFolder,
  commands: SandboxCommands,
): ToolServer {
  const tools: ServedTool[] = [
    {
      name: SANDBOX_TOOLS.execute,
      description: `Runs a shell command in ${folder.directory}.`,
      inputSchema: schema(["cmd"], { truncate: { type: "boolean" } }),
      async call(input, signal) {
        // Only a literal `false` raises the limit. A missing `truncate`, or the string "false",
        // keeps 40,000.
        const limit = input["truncate"] === false ? MAX_UNTRUNCATED_OUTPUT_LENGTH : MAX_OUTPUT_LENGTH;
        const { output, ...rest } = await commands.run(
          leaseId,
          folder,
          stringOf(input, "cmd"),
          limit,
          signal,
        );
        // A command that fails still returns its output; an exit code other than 0 merely marks
        // the result as an error.
        return {
          content: [{ type: "text", text: output }],
          structuredContent: rest,
          isError: rest.exitCode !== 0,
        };
      },
    },
    {
      name: SANDBOX_TOOLS.list,
      description: "Lists a folder: files with their sizes, and folders with a slash at the end.",
      inputSchema: schema(["path"]),
      annotations: { readOnlyHint: true },
      // `async` matters here: it turns a throw from `stringOf` into a rejection, which the catch
      // in `withCodes` can see.
      call: async (input) => listFolder(folder, stringOf(input, "path")),
    },
    {
      name: SANDBOX_TOOLS.read,
      description: "Reads a whole file: as text, or else as an embedded resource.",
      inputSchema: schema(["path"]),
      annotations: { readOnlyHint: true },
      async call(input) {
        const path = stringOf(input, "path");
        const bytes = await readFile(await locateFile(folder, path, MAX_READ_BYTES));
        // A zero byte is valid UTF-8, so it needs its own check to keep such binary files out of
        // the text answer. Text above 2 MiB also goes out as a resource.
        if (bytes.length <= MAX_TEXT_BYTES && isUtf8(bytes) && !bytes.includes(0)) return bytes.toString();
        // `encodeURI` throws on a lone surrogate, so `toWellFormed` replaces those first. Base64
        // makes the content a third longer: 9 MiB become 12.
        const resource = { uri: `sandbox:${encodeURI(path.toWellFormed())}`, blob: bytes.toString("base64") };
        return { content: [{ type: "resource", resource }] };
      },
    },
    {
      name: SANDBOX_TOOLS.write,
      description: "Writes a whole text file, with the folders that it needs.",
      inputSchema: schema(["path", "content"]),
      async call(input) {
        await putFile(folder, stringOf(input, "path"), stringOf(input, "content"));
        return "Written.";
      },
    },
  ];
  // Wrapping the finished list covers a tool that is added to it later.
  return { serverInfo: { name: "corvane-sandbox", version: "1" }, tools: tools.map(withCodes) };
}
