import { createContext, use } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import {
  currentWorkspace,
  type SignedInState,
  type SignedInWorkspace,
} from "../../shared/identity/authState.ts";

export const BridgeContext = createContext<DesktopBridgeApi | undefined>(undefined);
export const AccountContext = createContext<SignedInState | undefined>(undefined);

export function required<Value>(value: Value | undefined, code: string): Value {
  if (value === undefined) throw new Error(code);
  return value;
}

export const useBridge = (): DesktopBridgeApi => required(use(BridgeContext), "PAGE_BRIDGE_MISSING");

export const useAccount = (): SignedInState => required(use(AccountContext), "PAGE_ACCOUNT_MISSING");

export const useWorkspace = (): SignedInWorkspace =>
  required(currentWorkspace(useAccount()), "PAGE_WORKSPACE_MISSING");
