import { choiceReader, readNullableString } from "../ipc/payload.ts";

export const readRuduzororKind = choiceReader("kind", ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD"]);

export const readKnowledgeDecision = choiceReader("decision", ["ACTIVE", "REJECTED"]);

export const readKnowledgeVisibility = choiceReader("visibility", ["WORKSPACE", "OWNER", "CUSTOM"]);

const readAgentOrEmployee = choiceReader("resourceKind", ["AGENT", "DIGITAL_EMPLOYEE"]);

/** An agent, unless the page says otherwise. */
export const readAgentResourceKind = (payload: unknown) =>
  readNullableString(payload, "resourceKind") === undefined ? "AGENT" : readAgentOrEmployee(payload);
