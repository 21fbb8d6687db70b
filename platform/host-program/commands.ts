/*
 * Turns the words of a command line into an action and gives its result as a flat record of
 * strings. Words that begin with "daemon" are passed on to `runDaemonCommand`; two fixed phrases
 * are answered here, and the rest is refused by an error whose message is a code.
 */
import { hash } from "node:crypto";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { agentRuntimeEntry } from "@corvane/client-sdk/hostProgram/manifests.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { sha256Hex } from "@corvane/client-sdk/validation/schemas.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import { runDaemonCommand } from "./daemon.ts";
import { findAgentRuntime } from "./installation.ts";
import { HOST_PROGRAM_VERSION } from "./version.ts";

const runtimeManifest = z.extend(agentRuntimeEntry, {
  version: z.string(),
  files: z.record(z.string(), sha256Hex),
});

async function verifyAgentRuntime() {
  const folder = findAgentRuntime();
  if (folder === undefined) throw new Error("CLI_AGENT_RUNTIME_MISSING");
  // A file that can't be read counts as empty, instead of ending the check with a file system
  // error.
  const read = (file: string) => readFile(path.join(folder, file)).catch(() => "");
  const manifest = tryParse(runtimeManifest, parseJson(String(await read("manifest.json"))));
  if (!manifest) throw new Error("CLI_AGENT_RUNTIME_INVALID");
  // The entrypoint comes last, so its own digest wins over one that `files` gives under the same
  // name, and it is checked even when `files` is empty.
  const files = Object.entries({ ...manifest.files, [manifest.entrypoint]: manifest.entrypointSha256 });
  for (const [file, digest] of files) {
    // `hash` gives lower-case hex, so the manifest's digest is lowered before they are compared.
    if (hash("sha256", await read(file)) !== digest.toLowerCase())
      throw new Error("CLI_AGENT_RUNTIME_INVALID");
  }
  return { integrity: "verified", version: manifest.version };
}

export async function runCommand(words: readonly string[]): Promise<Record<string, string>> {
  if (words[0] === "daemon") return { message: await runDaemonCommand(words.slice(1)) };
  // The whole phrase has to match: "version show x" is refused.
  switch (words.join(" ")) {
    case "version show":
      return { version: HOST_PROGRAM_VERSION };
    case "agent verify":
      return verifyAgentRuntime();
    default:
      throw new Error("CLI_COMMAND_UNSUPPORTED");
  }
}
