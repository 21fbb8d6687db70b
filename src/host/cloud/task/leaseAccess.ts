import {
  sandboxProxyPath,
  type CloudSandboxLease,
  type SandboxProxy,
} from "@corvane/client-sdk/cloud/sandbox.ts";
import type { LeaseHolder } from "../leaseHolder.ts";

const REQUEST_TIMEOUT_MS = 120_000;

/** What the services of one task handle share. */
export interface LeaseAccess {
  readonly holder: LeaseHolder;
  readonly lease: CloudSandboxLease;
  readonly sessionId: string;
  /** Aborts when the handle closes. */
  readonly signal: AbortSignal;
}

export const boundedSignal = ({ signal }: LeaseAccess, caller?: AbortSignal): AbortSignal =>
  AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS), ...(caller ? [caller] : [])]);

/** A request to one of the lease's proxies, with the lease's own token. */
export function proxyRequest(
  { holder: { api }, lease }: LeaseAccess,
  proxy: SandboxProxy,
  {
    query,
    ...init
  }: Omit<RequestInit, "headers"> & { headers?: Record<string, string>; query?: Record<string, string> },
): Promise<Response> {
  const url = new URL(sandboxProxyPath(proxy, lease.leaseId), api.baseUrl);
  url.search = new URLSearchParams(query).toString();
  const headers = { ...init.headers, authorization: `Bearer ${lease.accessToken}` };
  return api.fetch(url, { ...init, headers, cache: "no-store", redirect: "error" });
}
