/*
 * Gives page code the bridge, the account and the current workspace through React context, and
 * derives a bridge whose requests already carry the workspace id. The hooks build on each other:
 * workspace reads account, and the bound bridge reads both bridge and workspace.
 */
import { createContext, use, useMemo } from "react";
import type { DesktopBridgeApi, WorkspaceBridgeApi } from "../../bridge/api.ts";
import {
  currentWorkspace,
  type SignedInState,
  type SignedInWorkspace,
} from "../../shared/identity/authState.ts";

export const BridgeContext = createContext<DesktopBridgeApi | undefined>(undefined);
export const AccountContext = createContext<SignedInState | undefined>(undefined);

/**
 * Only undefined is refused; null, zero and an empty string pass through.
 */
export function required<Value>(value: Value | undefined, code: string): Value {
  if (value === undefined) throw new Error(code);
  return value;
}

export const useBridge = (): DesktopBridgeApi => required(use(BridgeContext), "PAGE_BRIDGE_MISSING");

export const useAccount = (): SignedInState => required(use(AccountContext), "PAGE_ACCOUNT_MISSING");

export const useWorkspace = (): SignedInWorkspace =>
  required(currentWorkspace(useAccount()), "PAGE_WORKSPACE_MISSING");

/** As `source`, with each member made from the source's on first use. */
const mapMembers = (source: unknown, map: (member: unknown) => unknown): object =>
  new Proxy<Record<string | symbol, unknown>>(
    {},
    {
      get(members, name) {
        const member = (source as typeof members)[name];
        // Keeps the mapped member on the proxy's target, so reading a name twice gives the same
        // function and it can stand in dependency lists.
        return member === undefined ? undefined : (members[name] ??= map(member));
      },
    },
  );

/**
 * Goes exactly two levels deep, group then method: `skills.managedMcp("list")` on the result calls
 * `managedMcp(workspaceId, "list")`. The method is called detached from its group, so it can't
 * rely on `this`.
 */
export const bindWorkspace = (bridge: DesktopBridgeApi, workspaceId: string) =>
  mapMembers(bridge, (group) =>
    mapMembers(
      group,
      (method) =>
        (...rest: unknown[]) =>
          (method as (...values: unknown[]) => unknown)(workspaceId, ...rest),
    ),
  ) as WorkspaceBridgeApi;

/** The requests that begin with the workspace, bound to the current one. Stays the same until that changes. */
export function useWorkspaceBridge(): WorkspaceBridgeApi {
  const bridge = useBridge();
  const { id } = useWorkspace();
  return useMemo(() => bindWorkspace(bridge, id), [bridge, id]);
}
