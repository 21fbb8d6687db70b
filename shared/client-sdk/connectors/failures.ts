import { failureCode } from "../errors/failures.ts";
import { isOneOf } from "../validation/values.ts";

const CREDENTIAL_MESSAGES = {
  RUDUZOROR_MCP_AUTH_REQUIRED: "digitalEmployees.mcp.authorizeRequired",
  RUDUZOROR_MCP_USER_KEY_REQUIRED: "digitalEmployees.mcp.keyRequired",
  RUDUZOROR_MCP_WORKBENCH_CONFIGURATION_REQUIRED: "digitalEmployees.mcp.configureRequired",
  EXECUTION_MCP_WORKBENCH_CONFIGURATION_REQUIRED: "digitalEmployees.mcp.configureRequired",
  WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE: "connectors.workbench.credentialError",
} as const;

/** What keeps an agent from starting because of a connector that was chosen for its conversation. */
const START_MESSAGES = {
  ...CREDENTIAL_MESSAGES,
  RUDUZOROR_MCP_ACCESS_DENIED: "connectors.workbench.runtimeError",
  RUDUZOROR_MCP_DISABLED: "connectors.workbench.runtimeError",
  RUDUZOROR_MCP_HOST_REQUIRED: "connectors.workbench.runtimeError",
  WORKBENCH_MCP_SELECTION_INVALID: "connectors.workbench.runtimeError",
  WORKBENCH_MCP_UNAVAILABLE: "connectors.workbench.runtimeError",
} as const;

/** The message key for such a failure, whose text may have more around its code. */
export function connectorStartErrorKey(text: string) {
  const codes: readonly string[] = text.match(/\b[A-Z]+_MCP_[A-Z_]+\b/g) ?? [];
  const code = codes.find((each): each is keyof typeof START_MESSAGES => Object.hasOwn(START_MESSAGES, each));
  return code && START_MESSAGES[code];
}

export type McpCredentialCode = keyof typeof CREDENTIAL_MESSAGES;

/** The failure's code, when it means that the user still has to supply a connector's credential. */
export function mcpRuntimeCredentialErrorCode(failure: unknown): McpCredentialCode | undefined {
  const code = failureCode(failure);
  return isOneOf(code, Object.keys(CREDENTIAL_MESSAGES) as McpCredentialCode[]) ? code : undefined;
}

/** The message key for a credential failure, or for its code. */
export function employeeMcpErrorKey(failure: unknown) {
  const code = mcpRuntimeCredentialErrorCode(failure);
  return code ? CREDENTIAL_MESSAGES[code] : "connectors.workbench.runtimeError";
}

/** A code of the connector family passes; every other failure becomes the fallback. */
export function mcpProblemCode(failure: unknown, fallback: string): string {
  const code = failureCode(failure);
  return code !== undefined && /^RUDUZOROR_MCP_[A-Z_]+$/.test(code) ? code : fallback;
}
