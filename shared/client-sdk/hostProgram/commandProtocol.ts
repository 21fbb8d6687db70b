/** What the desktop sends to the host command-line program, and what it accepts in return. */
import * as z from "zod/mini";
import { matching } from "../validation/schemas.ts";
import { isVersion } from "../validation/values.ts";

export const CLI_SCHEMA = "corvane.cli.v1";

/** Precedes every public command: `--output json version show`, `agent verify`, `daemon stop`, … */
export const JSON_OUTPUT = ["--output", "json"] as const;

/** The foreground worker. Runs until SIGTERM, or until the process in `ownerPid` is gone. */
export const WORKER_COMMAND = "__corvane_desktop_runtime";
/** One JSON request on standard input, one JSON line on standard output. Runs with an empty environment. */
export const MACHINE_IDENTITY_COMMAND = "__corvane_runtime_machine_identity";
/** Takes a process id, and the hand-off connection as standard input. Runs with an empty environment. */
export const HANDOFF_PEER_COMMAND = "__corvane_runtime_handoff_peer";

/** Set for the worker only: values inherited by the desktop never reach a child. */
export const WORKER_VARIABLES = {
  bridgeToken: "CORVANE_DESKTOP_BRIDGE_TOKEN",
  handoffEndpoint: "CORVANE_RUNTIME_HANDOFF_ENDPOINT",
  handoffNonce: "CORVANE_RUNTIME_HANDOFF_NONCE",
  handoffBinding: "CORVANE_RUNTIME_HANDOFF_BINDING",
  ownerPid: "CORVANE_DESKTOP_OWNER_PID",
  embedded: "CORVANE_EMBEDDED_TASK_RUNTIME",
} as const;

/** Set for the worker and for every `daemon` command. */
export const PROGRAM_VARIABLES = {
  configDirectory: "CORVANE_CONFIG_DIR",
  agentRuntimePath: "CORVANE_AGENTIC_CLI_PATH",
  nodePath: "CORVANE_AGENTIC_NODE_PATH",
  nodeVersion: "CORVANE_AGENTIC_NODE_VERSION",
  signingKeyFile: "CORVANE_EXECUTION_SIGNING_KEY_FILE",
} as const;

/** The user's, or an API token of theirs; set for `daemon setup` only. */
export const DEVICE_ACCESS_TOKEN = "CORVANE_DESKTOP_ACCESS_TOKEN";

/** The failure codes that the desktop acts on; it passes all others through. */
export const CLI_DAEMON_NOT_RUNNING = "CLI_DAEMON_NOT_RUNNING";
export const CLI_DEVICE_NOT_CONFIGURED = "CLI_DEVICE_NOT_CONFIGURED";
export const RUNNER_CREDENTIAL_INVALID = "RUNNER_CREDENTIAL_INVALID";

export const CLI_FAILURE_CODE = /^[A-Z][A-Z0-9_]{2,100}$/;

const envelope = { schema: z.literal(CLI_SCHEMA), ok: z.literal(true) };

/** `version show`. The desktop runs it several times before each start of a worker, so it must be cheap. */
export const versionResponse = z.object({
  ...envelope,
  data: z.object({ version: matching(isVersion) }),
});

/** Every `daemon` command. */
export const messageResponse = z.object({ ok: z.literal(true), data: z.object({ message: z.string() }) });

/** Printed on standard error or standard output, with a non-zero exit code. */
export const failureResponse = z.object({
  error: z.object({ code: z.string().check(z.regex(CLI_FAILURE_CODE)) }),
});

export const handoffPeerResponse = z.strictObject({
  schemaVersion: z.literal(1),
  peerPid: z.int(),
  platform: z.enum(["macos", "windows"]),
  sameExecutable: z.literal(true),
  sameUser: z.literal(true),
});
