/*
 * Maps the error codes of connector requests to translation keys. Queries, mutations and forms of
 * the connector views pass this table along, so a given failure reads the same wherever it occurs.
 */
import type { ErrorTable } from "../data/errorMessage.ts";

/**
 * Codes may share a message: HOST_REQUIRED and DISCOVERY_CONFIGURATION both ask for a host, and
 * two credential codes both point to the variable. The managed card keeps its own hint for
 * RUDUZOROR_MCP_HOST_REQUIRED with the same key, so change both together.
 */
export const connectorErrors: ErrorTable = {
  RUDUZOROR_MCP_APPROVAL_REQUIRED: "connectors.error.approvalRequired",
  RUDUZOROR_MCP_ARGUMENTS_INVALID: "connectors.error.arguments",
  RUDUZOROR_MCP_AUTH_REQUIRED: "digitalEmployees.mcp.authorizeRequired",
  RUDUZOROR_MCP_COMMAND_INVALID: "connectors.error.command",
  RUDUZOROR_MCP_DISCOVERY_CONFIGURATION: "connectors.error.hostRequired",
  RUDUZOROR_MCP_DISCOVERY_CONNECTION: "connectors.error.connection",
  RUDUZOROR_MCP_DISCOVERY_CREDENTIAL: "connectors.error.variable",
  RUDUZOROR_MCP_DISCOVERY_EXIT: "connectors.error.programEnded",
  RUDUZOROR_MCP_DISCOVERY_PROGRAM: "connectors.error.programMissing",
  RUDUZOROR_MCP_DISCOVERY_PROTOCOL: "connectors.error.protocol",
  RUDUZOROR_MCP_DISCOVERY_REMOTE: "connectors.error.remote",
  RUDUZOROR_MCP_DISCOVERY_TIMEOUT: "connectors.error.timeout",
  RUDUZOROR_MCP_ENVIRONMENT_INVALID: "connectors.error.environment",
  RUDUZOROR_MCP_HOST_REQUIRED: "connectors.error.hostRequired",
  RUDUZOROR_MCP_NAME_INVALID: "connectors.error.name",
  RUDUZOROR_MCP_SHARED_SECRET: "connectors.error.sharedSecret",
  RUDUZOROR_MCP_TIMEOUT_INVALID: "connectors.error.timeoutRange",
  RUDUZOROR_MCP_USER_KEY_REQUIRED: "digitalEmployees.mcp.keyRequired",
  RUDUZOROR_MCP_VALUE_REQUIRED: "connectors.error.valueRequired",
  WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE: "connectors.error.variable",
};
