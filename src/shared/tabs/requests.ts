/*
 * Declares how a workspace's tabs are loaded and changed. A change arrives as a command, whose
 * kind selects the reader for its remaining fields; whether the command makes sense for the open
 * tabs is left to the reducer.
 */
import {
  flag,
  optional,
  parsed,
  record,
  recordReader,
  request,
  requestGroup,
  text,
} from "../ipc/contract.ts";
import { readString, refusePayload } from "../ipc/payload.ts";
import type { TabCommand, WorkspaceTabsSnapshot } from "./types.ts";

const kind = text("kind");
const tabId = text("tabId");
/**
 * Serves the four kinds that carry nothing but a tab id.
 */
const readTabId = recordReader(kind, tabId);

/** Any number: whether it is a position is for the reducer to say. */
const readIndex = (value: unknown) => (typeof value === "number" ? value : refusePayload());

/**
 * A Map finds only its own entries, so the kind "constructor" is unknown here. The satisfies
 * clause makes the compiler demand a reader for each kind of TabCommand.
 */
const commandReaders = new Map<string, (value: unknown) => unknown>(
  Object.entries({
    add: recordReader(kind, record("tab", text("id"), text("route"), text("title"))),
    activate: readTabId,
    navigate: recordReader(kind, tabId, text("route"), text("title")),
    rename: recordReader(kind, tabId, text("title")),
    pin: recordReader(kind, tabId, flag("pinned")),
    reorder: recordReader(kind, tabId, parsed("index", readIndex)),
    close: recordReader(kind, tabId, optional(text("activeTabId"))),
    "close-others": readTabId,
    "close-right": readTabId,
    restore: readTabId,
  } satisfies Record<TabCommand["kind"], unknown>),
);

/**
 * An unknown kind falls through to refusePayload.
 */
export const readTabCommand = (value: unknown): TabCommand =>
  (commandReaders.get(readString(value, "kind")) ?? refusePayload)(value) as TabCommand;

export const tabsRequests = requestGroup("tabs", {
  load: request(text("workspaceId")).returns<WorkspaceTabsSnapshot>(),
  apply: request(text("workspaceId"), parsed("command", readTabCommand)).returns<WorkspaceTabsSnapshot>(),
});
