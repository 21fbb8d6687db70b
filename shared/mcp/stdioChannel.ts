import type { ChildProcess } from "node:child_process";
import { StringDecoder } from "node:string_decoder";
import type { Environment, NamedValue } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { parseGivenJson } from "@corvane/client-sdk/validation/values.ts";
import type { McpChannel } from "./channel.ts";

/** Set to "1", it makes the application's own executable a plain script runtime. */
export const RUN_AS_SCRIPT = "CORVANE_RUN_AS_NODE";

const INHERITED_ENVIRONMENT = [
  "PATH",
  "Path",
  "SystemRoot",
  "WINDIR",
  "COMSPEC",
  "PATHEXT",
  "TEMP",
  "TMP",
  "TMPDIR",
  "HOME",
  "USERPROFILE",
  "APPDATA",
  "LOCALAPPDATA",
  "XDG_CONFIG_HOME",
  "LANG",
  "LANGUAGE",
  "LC_ALL",
  "TZ",
  "HTTPS_PROXY",
  "HTTP_PROXY",
  "NO_PROXY",
];

/** An exited server's last response may still be in the pipe, which its children may hold open. */
const DRAIN_MS = 250;

/** With these codes a shell reports a program that is missing or can't be run. */
const NOT_STARTED = [126, 127, 9009];

export interface Launch {
  readonly command: string;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
}

export interface BuiltinServers {
  readonly nodeExecutable: string;
  readonly builtinServerEntry: string;
}

export const serverEnvironment = (inherited: Environment, values: readonly NamedValue[]) =>
  Object.fromEntries([
    ...INHERITED_ENVIRONMENT.flatMap((name) => (inherited[name] ? [[name, inherited[name]] as const] : [])),
    ...values.map(({ name, value }) => [name, value] as const),
  ]);

export const builtinLaunch = (servers: BuiltinServers, id: string, env: Launch["env"]): Launch => ({
  command: servers.nodeExecutable,
  args: [servers.builtinServerEntry, id, "stdio"],
  env: { ...env, [RUN_AS_SCRIPT]: "1" },
});

/** A failing parse is slow, and servers print log lines between their messages. */
const looksLikeMessage = (line: string): boolean => /^\s*\{.*"(?:id|method)"/s.test(line);

/** One JSON message a line. `start` pipes all three streams; `stop` ends the child and what it has started. */
export function stdioChannel(
  start: () => ChildProcess,
  stop: (child: ChildProcess) => Promise<unknown>,
): McpChannel {
  let child: ChildProcess | undefined;
  return {
    async open(listener) {
      const decoder = new StringDecoder("utf8");
      const lines = new LineSplitter();
      const started = (child = start());
      const ended = () => listener.ended(NOT_STARTED.includes(started.exitCode ?? 0) ? "PROGRAM" : "EXIT");
      const endSoon = () => void setTimeout(ended, DRAIN_MS).unref();
      child.on("error", () => listener.ended("PROGRAM")).on("exit", endSoon);
      // How the program has ended says more than the write that fails because of it.
      child.stdin?.on("error", endSoon);
      child.stderr?.resume();
      child.stdout?.on("close", endSoon).on("data", (chunk: Buffer) => {
        if (!listener.admits(chunk.length)) return;
        lines.append(decoder.write(chunk));
        for (let line = lines.next(); line !== undefined; line = lines.next()) {
          if (looksLikeMessage(line)) listener.message(parseGivenJson(line.trim()));
        }
      });
    },
    send: (message) =>
      new Promise((resolve) => {
        child?.stdin?.write(`${JSON.stringify(message)}\n`, (error) => error ?? resolve());
      }),
    async close() {
      if (!child) return;
      child.stdin?.end();
      child.stdout?.destroy();
      await stop(child).catch(() => undefined);
      child.stderr?.destroy();
    },
  };
}
