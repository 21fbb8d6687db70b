/*
 * Reads the optional `actor` extension from a message's `_meta` and checks it field by field. A
 * missing actor gives undefined, but one that is there and malformed, null included, is refused
 * with a single error code. The record is closed, so a key beyond the four listed refuses it as
 * well.
 */
import { hasOnlyKeys, isOneOf, isRecord, present } from "@corvane/client-sdk/validation/values.ts";
import {
  workbenchActorTypes,
  workbenchWorkerKinds,
  type WorkbenchAgentActor,
} from "@corvane/client-sdk/workbench/history.ts";
import { readProtocolIdentifier, readProtocolString, refuse } from "../readers.ts";
import { corvaneExtensions } from "./extensions.ts";

const INVALID = "WORKBENCH_ACP_ACTOR_INVALID";
const KEYS = ["id", "name", "type", "workerKind"];

/** Who says or does something, where that isn't the agent of the conversation itself. */
export function parseCorvaneActor(meta: unknown): WorkbenchAgentActor | undefined {
  const { actor } = corvaneExtensions(meta);
  if (actor === undefined) return undefined;
  if (!isRecord(actor) || !hasOnlyKeys(actor, KEYS)) return refuse(INVALID);
  const { type, workerKind } = actor;
  if (!isOneOf(type, workbenchActorTypes)) return refuse(INVALID);
  if (workerKind !== undefined && !isOneOf(workerKind, workbenchWorkerKinds)) return refuse(INVALID);
  // A name of blanks trims to the empty string, which is falsy and so refused.
  return present({
    id: readProtocolIdentifier(actor["id"], 128, INVALID),
    name: readProtocolString(actor["name"], 100, INVALID).trim() || refuse(INVALID),
    type,
    workerKind,
  });
}
