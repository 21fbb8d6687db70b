import path from "node:path";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { Environment } from "../../processes/searchPath.ts";

/** The key that a development build shares with a control plane on this machine. The desktop never reads it. */
export function resolveDesktopExecutionSigningKeyFile(
  serverUrl: string,
  environment: Environment,
  packaged: boolean,
  temporaryDirectory: string,
  userId: number | undefined,
): string | undefined {
  const explicit = environment["CORVANE_EXECUTION_SIGNING_KEY_FILE"]?.trim();
  if (explicit) return explicit;
  const url = URL.parse(serverUrl);
  const isLocal = url?.protocol === "http:" && ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
  if (packaged || !isCount(userId) || !isLocal) return undefined;
  return path.join(temporaryDirectory, `corvane-development-secrets-${userId}`, "execution-signing.key");
}
