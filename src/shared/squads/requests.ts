/*
 * Declares the "squads" requests: permissions, directory and detail pages, model discovery and
 * commands. Changes to a squad go through execute, where readSquadCommand sorts out the command
 * type, so a new command needs its keys there and no new entry here.
 */
import { parseDirectoryQuery } from "@corvane/client-sdk/agents/directory.ts";
import type { ModelDiscoveryResult } from "@corvane/client-sdk/agents/pageData.ts";
import {
  parseRuduzororPermissionGrants,
  type PermissionPolicy,
} from "@corvane/client-sdk/agents/permissions.ts";
import type { SquadCommandResult } from "@corvane/client-sdk/squads/commands.ts";
import type {
  SquadDirectoryPage,
  SquadMemberDetail,
  SquadsRouteState,
} from "@corvane/client-sdk/squads/records.ts";
import { orEmpty } from "../agents/payloadFields.ts";
import {
  first,
  flag,
  integer,
  optional,
  parsed,
  request,
  requestGroup,
  sentAs,
  text,
} from "../ipc/contract.ts";
import { readSquadCommand } from "./payloadFields.ts";

/**
 * First argument of each entry below.
 */
const workspace = text("workspaceId");

/** Sent only to turn the options off. */
const editorOptions = sentAs(
  (include: boolean | null | undefined) => (include === undefined || include ? undefined : false),
  optional(flag("includeEditorOptions")),
);

/**
 * In load, editorOptions turns true or undefined into undefined, and false or null into false, so
 * null counts as off. The two discovery requests share a result type, but the first takes a
 * protocol family and the second the id of a request.
 */
export const squadsRequests = requestGroup("squads", {
  loadPermissions: request(workspace, text("resourceId")).returns<PermissionPolicy>(),
  savePermissions: request(
    workspace,
    text("resourceId"),
    integer("expectedVersion"),
    parsed("grants", parseRuduzororPermissionGrants),
  ).returns<PermissionPolicy>(),
  loadDirectoryPage: request(workspace, parsed("query", parseDirectoryQuery)).returns<SquadDirectoryPage>(),
  load: request(
    workspace,
    first(orEmpty(text("selectedSquadId"))),
    editorOptions,
  ).returns<SquadsRouteState>(),
  loadMemberDetail: request(
    workspace,
    text("squadId"),
    text("workerId"),
    integer("version"),
  ).returns<SquadMemberDetail>(),
  startRuntimeModelDiscovery: request(workspace, text("runtimeId"), text("protocolFamily"))
    .as("start-model-discovery")
    .returns<ModelDiscoveryResult>(),
  getRuntimeModelDiscovery: request(workspace, text("runtimeId"), text("requestId"))
    .as("get-model-discovery")
    .returns<ModelDiscoveryResult>(),
  execute: request(workspace, parsed("command", readSquadCommand)).returns<SquadCommandResult>(),
});
