import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { targetText } from "@corvane/client-sdk/connectors/agreedUse.ts";
import {
  isStdioMcpServer,
  mcpServerValues,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { Permits, type Step } from "../tools/permits.ts";

/** What is started or opened, and which of this computer's variables it gets. */
function factsOf(server: McpServerRuntimeConfig): object {
  const target = isStdioMcpServer(server) ? { command: targetText(server) } : { url: targetText(server) };
  const hostVariables = server._meta?.["corvane/foreign"]?.hostVariables ?? [];
  return { ...target, ...(hostVariables.length > 0 && { hostVariables }) };
}

/** An approval holds for exactly this program or address, with these arguments and values. */
function approvalFile({ session }: Turn, server: McpServerRuntimeConfig): string {
  const target = isStdioMcpServer(server) ? [server.command, server.args] : server.url;
  const approved = JSON.stringify([target, mcpServerValues(server), server._meta?.["corvane/foreign"]]);
  return path.join(session.settings.startApprovals, createHash("sha256").update(approved).digest("hex"));
}

export const isStartApproved = (turn: Turn, server: McpServerRuntimeConfig): boolean =>
  existsSync(approvalFile(turn, server));

/** With `asks`, somebody else's record would run a program here or take one of this computer's variables. */
export async function authorizeStart(
  turn: Turn,
  server: McpServerRuntimeConfig,
  step: Step,
  translate: Translate,
  asks: boolean,
): Promise<void> {
  const [title, facts] = [translate("connectorStart", { name: server.name }), factsOf(server)];
  const permits = new Permits(turn, translate, step);
  const isReviewed = await permits.check(title, () => facts);
  if (!asks) return;
  if (!isReviewed) await permits.require("connector", title, JSON.stringify([title, facts]), () => facts);
  const file = approvalFile(turn, server);
  // If it can't be remembered, the user is asked again next time.
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
    .then(() => writeFile(file, "", { mode: 0o600 }))
    .catch(() => undefined);
}
