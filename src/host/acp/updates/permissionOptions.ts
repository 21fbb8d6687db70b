/*
 * Reads the options of a permission request, all or nothing: one bad option refuses the whole
 * list. The list must hold 1 to 20 options, and their order is kept.
 */
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import {
  workbenchPermissionKinds,
  type WorkbenchPermissionOption,
} from "@corvane/client-sdk/workbench/agent.ts";
import { readProtocolIdentifier, readProtocolString, refuse, requireRecord } from "../readers.ts";

const INVALID = "WORKBENCH_ACP_PERMISSION_INVALID";
const MAXIMUM_OPTIONS = 20;

function parseOption(value: unknown): WorkbenchPermissionOption {
  const { optionId, name, kind } = requireRecord(value, INVALID);
  return {
    id: readProtocolIdentifier(optionId, 256, INVALID),
    name: readProtocolString(name, 512, INVALID),
    kind: isOneOf(kind, workbenchPermissionKinds) ? kind : refuse(INVALID),
  };
}

/** All options that the agent offers for its request; not all of them are shown to the user. */
export function parsePermissionOptions(value: unknown): readonly WorkbenchPermissionOption[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAXIMUM_OPTIONS) return refuse(INVALID);
  const options = value.map(parseOption);
  // Ids must be distinct, since an id is what tells options apart. Two options with id "a" give a
  // set of size 1 against a length of 2, and are refused.
  return new Set(options.map(({ id }) => id)).size === options.length ? options : refuse(INVALID);
}
