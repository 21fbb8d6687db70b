/*
 * Declares the `runtimes` requests, from reading runtimes to changing them and running the managed
 * host. Arguments that recur are built once as tuples and spread into the requests, so the ids
 * keep the same place and key throughout.
 */
import {
  type RuntimeDetail,
  type RuntimeFleet,
  type RuntimeOverview,
  type RuntimeUses,
  type RuntimeView,
} from "@corvane/client-sdk/runtimes/records.ts";
import type { DesktopHostDoctorReport } from "../hostProgram/doctor.ts";
import type { DesktopManagedHostSnapshot } from "../hostProgram/managedHost.ts";
import type { DesktopHostPreferences } from "../hostProgram/preferences.ts";
import {
  argument,
  flag,
  integer,
  request,
  requestGroup,
  spread,
  text,
  type Argument,
} from "../ipc/contract.ts";
import { readString } from "../ipc/payload.ts";
import { readRuntimeDeletionMode, readRuntimeVisibility } from "./payloadFields.ts";

export interface RuntimePageData extends RuntimeOverview {
  /**
   * Joined to the overview so that `load` answers with both at once.
   */
  readonly managedHost: DesktopManagedHostSnapshot;
}

/** The empty string stands for none. */
const toolProtocol: Argument<string | undefined> = {
  required: ["toolProtocol"],
  optional: [],
  // An omitted argument takes the default, so the key is in the payload either way, as `required`
  // demands. The field is written into the payload passed in, which is also returned.
  put: (payload, input = "") => Object.assign(payload, { toolProtocol: input }),
  // Undoes the default of `put`: `||` turns an empty text into undefined, which `??` would let
  // through.
  take: (payload) => readString(payload, "toolProtocol") || undefined,
};

const workspaceId = text("workspaceId");
/**
 * `as const` keeps this a tuple. As a plain array it would lose its length and order in the types,
 * and with them the typed parameters of the page's methods.
 */
const runtime = [workspaceId, text("runtimeId")] as const;
/**
 * Adds the version that the caller expects, for the three requests that update a runtime. Spread
 * first, it makes their parameters begin with workspace, runtime and version, in that order.
 */
const versioned = [...runtime, integer("expectedVersion")] as const;

/**
 * Several methods name their action with `as`, so renaming `startManagedHost` leaves `host-start`
 * as it is. Requests without `returns`, such as `noteUse` and `deleteRuntime`, declare no result
 * type.
 */
export const runtimesRequests = requestGroup("runtimes", {
  load: request(workspaceId).returns<RuntimePageData>(),
  loadDetail: request(...runtime, toolProtocol).returns<RuntimeDetail>(),
  noteUse: request(workspaceId),
  loadManagedHostLogs: request(workspaceId).as("host-logs").returns<string>(),
  loadManagedHostStructuredLogs: request(workspaceId).as("host-structured-logs").returns<string>(),
  loadManagedHostDoctor: request(workspaceId).as("host-doctor").returns<DesktopHostDoctorReport>(),
  openManagedHostLogFile: request(workspaceId).as("host-open-log-file"),
  loadManagedHostPreferences: request(workspaceId).as("host-preferences").returns<DesktopHostPreferences>(),
  updateManagedHostPreferences: request(workspaceId, spread(flag("autoStart"), flag("autoStop")))
    .as("host-preferences-update")
    .returns<DesktopHostPreferences>(),
  restartManagedHost: request(workspaceId).as("host-restart").returns<DesktopManagedHostSnapshot>(),
  startManagedHost: request(workspaceId).as("host-start").returns<DesktopManagedHostSnapshot>(),
  stopManagedHost: request(workspaceId).as("host-stop").returns<DesktopManagedHostSnapshot>(),
  updateRemark: request(...versioned, text("remark")).returns<RuntimeView>(),
  updateVisibility: request(
    ...versioned,
    text("protocolFamily"),
    argument("visibility", readRuntimeVisibility),
  ).returns<RuntimeView>(),
  requestUpdate: request(...versioned, text("targetVersion")).returns<RuntimeView>(),
  loadUses: request(...runtime).returns<RuntimeUses>(),
  deleteRuntime: request(...runtime, argument("mode", readRuntimeDeletionMode)).as("delete"),
  createCloudRuntime: request(
    workspaceId,
    spread(
      text("fleetName"),
      text("nodeName"),
      text("provider"),
      text("region"),
      text("providerNodeReference"),
      integer("slots"),
    ),
  )
    .as("create-cloud")
    .returns<RuntimeFleet>(),
});
