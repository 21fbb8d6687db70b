/** The wrapper through which agents run a connected tool. A copy lies in each connection's directory. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { ZSXQ_TOOL_GROUPS } from "../../../../main/connectors/localCliToolSettings.ts";
import { ACCESS_DENIED, fail, TOOL_DISABLED } from "../codes.ts";
import { childEnvironment, isolatedEnvironment } from "../environment.ts";
import { WECOM_SERVICES, wecomEnvironment } from "../providers/wecomTools.ts";
import { requireBoundAccount, zsxqEnvironment } from "../providers/zsxqAccount.ts";
import { connectionFiles, readToolSettings, verifyFile, type ManagedConnectionState } from "../state.ts";
import { endChild, readConnectedState, runProgram } from "./program.ts";

/**
 * These groups run without the `--as user` that the others get.
 */
const FEISHU_LOCAL_GROUPS = ["skills", "schema", "whoami"];
const FEISHU_USER_GROUPS = [
  "calendar",
  "docs",
  "task",
  "api",
  "drive",
  "wiki",
  "sheets",
  "base",
  "im",
  "mail",
  "meeting",
  "vc",
  "minutes",
  "contact",
  "markdown",
  "slides",
];
/**
 * The wrapper sets both options itself, so a caller may not. `--as` and `--as=bot` match,
 * `--assign` doesn't.
 */
const FEISHU_IDENTITY_OPTION = /^--(?:profile|as)(?:=|$)/;
const REDIRECTING_OPTION = /^--(?:config|profile|base-url|auth-endpoint|access-token|header)(?:=|$)/;
const INFO_OPTIONS = ["--help", "--version"];

// Not `import.meta`, which resolves links: the state names the directory as the host knows it.
const [, script = "", ...args] = process.argv;
/**
 * Without arguments the group is "", which neither of the Feishu lists nor INFO_OPTIONS holds.
 */
const [group = "", action] = args;
const files = connectionFiles(path.dirname(script));
/**
 * Looks at every argument, including the values of other options, so a text that itself begins
 * with such an option is refused too.
 */
const hasOption = (pattern: RegExp) => args.some((arg) => pattern.test(arg));

/**
 * Decides by provider whether the command may run, and returns what it runs with. Each refusal
 * throws, so a returned value means admission. A state without a profile admits nothing.
 */
async function admit(state: ManagedConnectionState): Promise<{ prefix?: string[]; env: Environment }> {
  const profile = state.profile ?? fail(ACCESS_DENIED);
  switch (state.providerId) {
    case "feishu-cli": {
      const isLocal = FEISHU_LOCAL_GROUPS.includes(group);
      if (!(isLocal || FEISHU_USER_GROUPS.includes(group)) || hasOption(FEISHU_IDENTITY_OPTION))
        fail(ACCESS_DENIED);
      // The prefix goes before the caller's arguments: `docs get` runs as `--profile <profile>
      // --as user docs get`, but `skills list` as `--profile <profile> skills list`.
      const prefix = ["--profile", profile, ...(isLocal ? [] : ["--as", "user"])];
      return { prefix, env: childEnvironment(process.env) };
    }
    case "wecom-mcp": {
      // An info option must stand alone here: `--version` passes, `--version x` doesn't.
      const isIntrospection =
        (group === "schema" && (action === "list" || action === "get")) ||
        (args.length === 1 && INFO_OPTIONS.includes(group));
      if (!(isIntrospection || WECOM_SERVICES.includes(group)) || hasOption(REDIRECTING_OPTION))
        fail(ACCESS_DENIED);
      return { env: { ...isolatedEnvironment(process.env), ...wecomEnvironment(profile) } };
    }
    case "zsxq-cli": {
      // Comes before the other checks, so that a disabled group is reported as disabled and not as
      // denied.
      if ((await readToolSettings(files)).disabledTools.includes(group)) fail(TOOL_DISABLED);
      // Only the first argument counts, so `--help note` is admitted.
      const isAdmitted = [...ZSXQ_TOOL_GROUPS, ...INFO_OPTIONS].includes(group);
      if (profile !== files.profile || !isAdmitted || hasOption(REDIRECTING_OPTION)) fail(ACCESS_DENIED);
      // Reads the account again for each command, so a profile that now holds another account is
      // refused before the tool starts.
      await requireBoundAccount(files, state);
      return { env: { ...isolatedEnvironment(process.env), ...zsxqEnvironment(profile) } };
    }
    default:
      return fail(ACCESS_DENIED);
  }
}

// The order matters: the state is read first, the command is admitted against it, and the
// executable is verified last, right before it starts.
await runProgram(async () => {
  const state = (await readConnectedState(files)) ?? fail(ACCESS_DENIED);
  const { prefix = [], env } = await admit(state);
  const executable = await verifyFile(state);
  // Otherwise a cancelled post would still be sent.
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"]) process.on(signal, () => endChild(tool, 2_000));
  // The handlers above may name `tool` before this line, because signals are delivered only after
  // this synchronous stretch has finished.
  const tool = spawn(executable, [...prefix, ...args], { env, stdio: "inherit", windowsHide: true });
  // Also rejects on the child's "error" event, so a tool that can't start ends as a code through
  // runProgram.
  await once(tool, "exit");
  // The exit code is null when a signal ended the tool, which must not look like success.
  process.exitCode = tool.exitCode ?? 1;
});
