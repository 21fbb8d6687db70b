/** A connection's files, which the host writes and its wrapper and bridge read. */
import path from "node:path";
import * as z from "zod/mini";
import {
  MANAGED_CONNECTION_STATES,
  type ManagedConnectionView,
} from "@corvane/client-sdk/connectors/managed.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { parse, tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson, textOf } from "@corvane/client-sdk/validation/values.ts";
import { ZSXQ_TOOL_GROUPS } from "../../../main/connectors/localCliToolSettings.ts";
import { sha256, sha256Bytes } from "../../files/digests.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import { CONFIGURATION_INVALID, fail, INSTALL_INTEGRITY } from "./codes.ts";

/** Holds all connections of one owner, with their sign-ins. */
export const connectionsFolder = (
  root: string,
  { tenantId, workspaceId, actorId }: WorkbenchOwnerScope,
): string => path.join(root, sha256Bytes([tenantId, workspaceId, actorId].join(":")));

/**
 * The ending makes Node load the file as an ES module without a package.json beside it.
 */
export const WRAPPER_FILE = "invoke.mjs";

/**
 * Builds paths and creates nothing. Changing a name here means that files of existing connections
 * are no longer found.
 */
export const connectionFiles = (directory: string) => ({
  directory,
  state: path.join(directory, "state.json"),
  toolSettings: path.join(directory, "tool-settings.json"),
  wrapper: path.join(directory, WRAPPER_FILE),
  profile: path.join(directory, "profile"),
  toolCatalog: path.join(directory, "mcp-tools.json"),
});

export type ConnectionFiles = ReturnType<typeof connectionFiles>;

/**
 * Takes 36 characters, the length of a UUID with its hyphens, in upper or lower case.
 */
export const isHexId = textOf(/^[0-9a-f-]{36}$/i);

/**
 * Provider, connection and state must be present; the rest is optional, because a connection gains
 * and loses these fields as it moves through its states.
 */
const stateSchema = z.lazy(() => {
  const text = z.optional(z.string());
  return z.object({
    providerId: z.string(),
    connectionId: z.string().check(z.refine(isHexId)),
    state: z.enum(MANAGED_CONNECTION_STATES),
    errorCode: text,
    authorizationUrl: text,
    userCode: text,
    pollAfterMs: z.optional(z.int()),
    serverId: text,
    executable: text,
    sha256: text,
    /** A name for Feishu, a directory for the others. */
    profile: text,
    wrapper: text,
    externalAccountId: text,
  });
});

export type ManagedConnectionState = Readonly<z.infer<typeof stateSchema>>;

/**
 * A value that doesn't fit yields undefined instead of an error, so callers have to handle a state
 * that can't be used.
 */
export const parseState = (value: unknown): ManagedConnectionState | undefined =>
  tryParse(stateSchema, value);

/** What a page may see: no paths and no account. */
export function viewOf(state: ManagedConnectionState): ManagedConnectionView {
  const { providerId, connectionId, errorCode, authorizationUrl, userCode, pollAfterMs } = state;
  // A connected wecom-mcp connection is its own server, so its connection id stands in for the
  // server id. In its other states, and for the other providers, the stored server id is passed on
  // if there is one.
  const isOwnServer = providerId === "wecom-mcp" && state.state === "connected";
  const serverId = isOwnServer ? connectionId : state.serverId;
  // Fields are picked by name, so a field added to the state stays hidden from pages until it is
  // listed here. Undefined ones are left out below, while a pollAfterMs of 0 is kept.
  const optional = Object.entries({ errorCode, authorizationUrl, userCode, pollAfterMs, serverId });
  return {
    providerId,
    connectionId,
    state: state.state,
    ...Object.fromEntries(optional.filter(([, value]) => value !== undefined)),
  };
}

/**
 * A file that can't be read gives null, which equals no string. The answer is therefore false even
 * if no digest was recorded either.
 */
export const hasDigest = async (file: string, digest: unknown): Promise<boolean> =>
  (await sha256(file).catch(() => null)) === (digest ?? "");

/** Returns the executable, if it is still the one that was installed. */
export async function verifyFile({ executable, sha256: digest }: ManagedConnectionState): Promise<string> {
  // Without a recorded path, this fails before anything is hashed. The file is hashed again on
  // each call, so a result shouldn't be kept for later starts.
  return executable && (await hasDigest(executable, digest)) ? executable : fail(INSTALL_INTEGRITY);
}

/**
 * One unknown group name makes the whole file invalid, so removing a group from ZSXQ_TOOL_GROUPS
 * affects settings that were saved with it.
 */
const toolSettingsSchema = z.lazy(() =>
  z.object({ disabledTools: z.array(z.enum(ZSXQ_TOOL_GROUPS)), version: z.int().check(z.gte(0)) }),
);

export interface ManagedConnectorToolSettings {
  readonly disabledTools: readonly string[];
  readonly version: number;
}

/** They have a file of their own, so that a save that races a disconnect can't restore the authorisation. */
export async function readToolSettings(files: ConnectionFiles): Promise<ManagedConnectorToolSettings> {
  const text = await readTextIfPresent(files.toolSettings);
  // No file means that nothing has been disabled yet. A file with unfit content is an error
  // instead, since falling back to these defaults would turn disabled tools on again.
  if (text === undefined) return { disabledTools: [], version: 0 };
  return parse(toolSettingsSchema, parseJson(text), CONFIGURATION_INVALID);
}
