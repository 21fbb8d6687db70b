import * as z from "zod/mini";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { integer } from "@corvane/client-sdk/validation/schemas.ts";

const serversSchema = z.lazy(() => {
  const names = z.optional(z.array(z.string()));
  const pairs = z._default(z.array(z.object({ name: z.string(), value: z.string() })), []);
  const common = {
    name: z.string(),
    _meta: z.optional(
      z.object({
        "corvane/connectorId": z.optional(z.string()),
        "corvane/allowedTools": names,
        "corvane/disabledTools": names,
        "corvane/literalHeaders": z.optional(z.literal(true)),
        "corvane/autoApprove": names,
        "corvane/ownKey": z.optional(z.literal(true)),
        "corvane/timeoutMs": z.optional(integer(1, 900_000)),
        "corvane/foreign": z.optional(z.object({ hostVariables: z.array(z.string()) })),
      }),
    ),
  };
  return z.array(
    z.union([
      z.object({ ...common, type: z.enum(["sse", "http"]), url: z.string(), headers: pairs }),
      z.object({ ...common, command: z.string(), args: z._default(z.array(z.string()), []), env: pairs }),
    ]),
  );
});

/** The `mcpServers` of a session or a delegate. */
export const readMcpServers = (value: unknown): readonly McpServerRuntimeConfig[] =>
  value === undefined || (Array.isArray(value) && value.length === 0)
    ? []
    : parse(serversSchema, value, "WORKBENCH_MCP_UNAVAILABLE");
