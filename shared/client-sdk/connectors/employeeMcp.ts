/*
 * Defines the requests about a digital employee's connectors and wraps a `send` function in one
 * method per action. The schema is the source of both the runtime check and the request type, so a
 * new action starts there.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { line, uuid } from "../validation/schemas.ts";
import { MAX_MCP_VALUE_LENGTH } from "./input.ts";

/** Whose secrets a digital employee's connector works with: its owner's, or those of whoever gives the task. */
export type McpCredentialMode = "SHARED" | "PERSONAL";

/**
 * `action` selects the variant, and strict objects refuse unknown keys: a "list" request with a
 * `serverId` fails.
 */
export const employeeMcpRequestSchema = z.lazy(() =>
  z.discriminatedUnion("action", [
    z.strictObject({ action: z.literal("list") }),
    z.strictObject({
      action: z.literal("setCredentialMode"),
      serverId: uuid,
      mode: z.enum(["SHARED", "PERSONAL"]),
    }),
    z.strictObject({
      action: z.literal("saveKeys"),
      serverId: uuid,
      values: z.record(line(128), line(MAX_MCP_VALUE_LENGTH)),
    }),
    z.strictObject({ action: z.literal("clearKeys"), serverId: uuid }),
  ]),
);

export type EmployeeMcpRequest = z.infer<typeof employeeMcpRequestSchema>;

export interface EmployeeMcpBinding {
  readonly serverId: string;
  readonly name: string;
  readonly catalogId?: string | undefined;
  readonly credentialMode: McpCredentialMode;
  /** The names of the connector's secrets. */
  readonly keys: readonly string[];
  readonly hasOwnKeys: boolean;
  readonly canManage: boolean;
}

/**
 * For values whose type isn't known yet; the result is narrowed to one of the four actions.
 */
export const validateEmployeeMcpRequest = (value: unknown): EmployeeMcpRequest =>
  parse(employeeMcpRequestSchema, value, "RUDUZOROR_MCP_INVALID");

/** Every request returns the employee's current connectors. */
export const employeeMcpActions = (
  send: (request: EmployeeMcpRequest) => Promise<readonly EmployeeMcpBinding[]>,
) => ({
  // These methods rely on their parameter types and don't run the schema, so length limits on keys
  // and values aren't applied here.
  list: () => send({ action: "list" }),
  setCredentialMode: (serverId: string, mode: McpCredentialMode) =>
    send({ action: "setCredentialMode", serverId, mode }),
  saveKeys: (serverId: string, values: Record<string, string>) =>
    send({ action: "saveKeys", serverId, values }),
  clearKeys: (serverId: string) => send({ action: "clearKeys", serverId }),
});

export type EmployeeMcpActions = ReturnType<typeof employeeMcpActions>;
