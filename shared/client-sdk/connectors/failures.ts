import { failureCode } from "../errors/failures.ts";
import { isOneOf } from "../validation/values.ts";

const CREDENTIAL_MESSAGES = {
  RUDUZOROR_MCP_AUTH_REQUIRED: "digitalEmployees.mcp.authorizeRequired",
  RUDUZOROR_MCP_USER_KEY_REQUIRED: "digitalEmployees.mcp.keyRequired",
  RUDUZOROR_MCP_WORKBENCH_CONFIGURATION_REQUIRED: "digitalEmployees.mcp.configureRequired",
  EXECUTION_MCP_WORKBENCH_CONFIGURATION_REQUIRED: "digitalEmployees.mcp.configureRequired",
  WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE: "connectors.workbench.credentialError",
} as const;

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
