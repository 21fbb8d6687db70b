/*
 * Checks incoming tool settings for the Zsxq connection, and builds the connector from the
 * constant, so that `disabledTools` is the one field taken from the input.
 */
import * as z from "zod/mini";
import type { McpConnectorInput } from "@corvane/client-sdk/connectors/records.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";

export const ZSXQ_TOOL_GROUPS = ["group", "topic", "note", "user", "api"] as const;

/** What the user's Zsxq connection always is; only its disabled tools change. */
export const ZSXQ_CONNECTOR = {
  name: "zsxq-cli",
  catalogId: "zsxq-cli",
  transport: "STDIO",
  command: "builtin-mcp://zsxq-cli",
  arguments: [],
  environmentReferences: {},
  timeoutMs: 120_000,
} as const satisfies McpConnectorInput;

/**
 * The literals make an edit of a fixed field fail instead of being silently ignored: `arguments:
 * ["x"]` does not fit the empty tuple.
 */
const settingsSchema = z.lazy(() =>
  z.object({
    name: z.literal(ZSXQ_CONNECTOR.name),
    catalogId: z.literal(ZSXQ_CONNECTOR.catalogId),
    transport: z.literal(ZSXQ_CONNECTOR.transport),
    command: z.literal(ZSXQ_CONNECTOR.command),
    timeoutMs: z.literal(ZSXQ_CONNECTOR.timeoutMs),
    arguments: z.tuple([]),
    environmentReferences: z.strictObject({}),
    configurationValues: z.optional(z.strictObject({})),
    disabled: z.optional(z.literal(false)),
    literalHeaders: z.optional(z.literal(false)),
    autoApprove: z.optional(z.tuple([])),
    disabledTools: z.array(z.enum(ZSXQ_TOOL_GROUPS)),
  }),
);

/**
 * Repeated groups are merged: `["topic", "topic"]` becomes `["topic"]`. An unknown group fails
 * with the code given here.
 */
export function readLocalCliToolSettings(value: unknown): McpConnectorInput {
  const { disabledTools } = parse(settingsSchema, value, "IPC_PAYLOAD_INVALID");
  return { ...ZSXQ_CONNECTOR, disabledTools: [...new Set(disabledTools)] };
}
