import {
  builtinMcpId,
  findMcpCatalogDefinition,
  TRAIN_COMMAND,
} from "@corvane/client-sdk/connectors/catalog.ts";
import { validateMcpConnectorInput } from "@corvane/client-sdk/connectors/input.ts";
import { STORED_VALUE_REFERENCE, type McpConnectorInput } from "@corvane/client-sdk/connectors/records.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Member } from "../agents/services.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { sealSecret } from "../storage/sealedSecrets.ts";
import {
  mayEdit,
  mcpServerRecords,
  serverDenied,
  serverInvalid,
  storedKeys,
  storedValues,
  updateServer,
  valuesContext,
  type Server,
  type Values,
} from "./store.ts";

/** An input is whole: a stored value that it doesn't refer to is dropped. */
function parseInput(body: unknown, current?: Server): McpConnectorInput {
  let input: McpConnectorInput;
  try {
    input = validateMcpConnectorInput(body);
  } catch (failure) {
    throw new ApiError(400, (failure as Error).message);
  }
  const keepsAddress = input.command === current?.command && input.transport === current.transport;
  const isKnown =
    findMcpCatalogDefinition(input.catalogId) !== undefined ||
    input.command === TRAIN_COMMAND ||
    keepsAddress;
  if (!isKnown && (input.catalogId ?? builtinMcpId(input.command)) !== undefined) throw serverInvalid();
  return input;
}

function fieldsOf(plane: ControlPlane, id: string, input: McpConnectorInput, stored: Values) {
  const { configurationValues: given = {}, ...rest } = input;
  const references = Object.keys(given).map((key) => [key, STORED_VALUE_REFERENCE] as const);
  const fields = {
    disabled: false,
    disabledTools: [],
    autoApprove: [],
    literalHeaders: false,
    ...rest,
    environmentReferences: { ...input.environmentReferences, ...Object.fromEntries(references) },
  };
  const known = new Map(Object.entries({ ...stored, ...given }));
  const values = storedKeys(fields).map((key) => [key, known.get(key)] as const);
  if (values.some(([, value]) => value === undefined))
    throw new ApiError(400, "RUDUZOROR_MCP_VALUE_REQUIRED");
  const json = JSON.stringify(Object.fromEntries(values));
  return { ...fields, sealedValues: values.length ? sealSecret(plane, valuesContext(id), json) : "" };
}

export function storeConnector(
  plane: ControlPlane,
  member: Member,
  id: string,
  input: McpConnectorInput,
): Server {
  const fields = fieldsOf(plane, id, input, {});
  const ownership = { ownerActorId: member.actorId, lifecycle: "ACTIVE", isPrivate: true } as const;
  return mcpServerRecords.create(plane, member, "McpServerRegistered", { ...fields, ...ownership }, id);
}

export const createConnector = (plane: ControlPlane, member: Member, body: unknown): Server =>
  storeConnector(plane, member, newId(), parseInput(body));

/** The rest of it stays as its owner has left it: another address would get the key. */
function switchedOnly(body: unknown, { disabled = false }: Server): Pick<Server, "disabled"> {
  const wanted = valueAt(body, "disabled") === true;
  if (wanted === disabled) throw serverDenied();
  return { disabled: wanted };
}

export const updateConnector = (
  plane: ControlPlane,
  member: Member,
  id: string,
  tag: string,
  body: unknown,
) =>
  updateServer(plane, member, { id, tag, eventType: "McpServerUpdated", stops: true }, (current) => {
    if (!mayEdit(member, current)) return switchedOnly(body, current);
    const input = parseInput(body, current);
    if (input.catalogId !== current.catalogId) throw serverInvalid();
    const fields = fieldsOf(plane, current.id, input, storedValues(plane, current));
    // Every member may bind a server of the workspace, and would get the values.
    if (fields.sealedValues && !current.isPrivate) throw new ApiError(400, "RUDUZOROR_MCP_SHARED_SECRET");
    const isOwner = current.ownerActorId === member.actorId;
    return isOwner ? fields : { ...fields, autoApprove: current.autoApprove };
  });
