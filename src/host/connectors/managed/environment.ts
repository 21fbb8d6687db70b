/*
 * Picks the variables that child processes may see from an explicit list, so whatever else the
 * application's environment holds is not passed on to a tool.
 */
import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { RUN_AS_SCRIPT } from "@corvane/mcp/stdioChannel.ts";

const TOOL_VARIABLES = [
  "PATH",
  "Path",
  "SystemRoot",
  "WINDIR",
  "COMSPEC",
  "TEMP",
  "TMP",
  "TMPDIR",
  "HOME",
  "USERPROFILE",
  "APPDATA",
  "LOCALAPPDATA",
  "LANG",
  "LC_ALL",
  "HTTPS_PROXY",
  "HTTP_PROXY",
  "NO_PROXY",
];

/**
 * A variable that is missing or empty is left out altogether, not passed on as an empty string.
 */
const pick = (source: Environment, names: readonly string[]): Record<string, string> =>
  Object.fromEntries(names.flatMap((name) => (source[name] ? [[name, source[name]]] : [])));

/** For a tool whose configuration directory is named by a variable of its own. */
export const isolatedEnvironment = (source: Environment) => pick(source, TOOL_VARIABLES);

export const childEnvironment = (source: Environment) => pick(source, [...TOOL_VARIABLES, "XDG_CONFIG_HOME"]);

/**
 * The added variable comes last, so a value from the source can't replace it.
 */
export const scriptEnvironment = (source: Environment) => ({
  ...childEnvironment(source),
  [RUN_AS_SCRIPT]: "1",
});
