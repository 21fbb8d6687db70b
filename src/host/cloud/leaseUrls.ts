import { sandboxProxyPath, type CloudSandboxLease } from "@corvane/client-sdk/cloud/sandbox.ts";

export const sandboxUnavailable = () => new Error("WORKBENCH_CLOUD_SANDBOX_UNAVAILABLE");
export const leaseInvalid = () => new Error("WORKBENCH_CLOUD_SANDBOX_LEASE_INVALID");

export function normalizedBaseUrl(value: string): URL {
  const url = URL.parse(value);
  if (!url || !["http:", "https:"].includes(url.protocol) || url.username || url.password)
    throw sandboxUnavailable();
  return new URL(url.origin);
}

function trustedLeaseUrl(value: string, lease: CloudSandboxLease): URL {
  const base = normalizedBaseUrl(lease.baseUrl);
  const url = URL.parse(value, base);
  if (url?.origin !== base.origin || url.username || url.password) throw leaseInvalid();
  return url;
}

/** Every address that is handed on points at the control plane, never at the sandbox itself. */
export function desktopProxyUrl(baseUrl: URL, lease: CloudSandboxLease): string {
  const { pathname, searchParams } = trustedLeaseUrl(lease.desktopUrl, lease);
  const prefix = `/v1/desktop/${encodeURIComponent(lease.leaseId)}/`;
  const [token = "", ...rest] = pathname.slice(prefix.length).split("/");
  const asset = rest.join("/");
  if (!pathname.startsWith(prefix) || !/^[\w-]{16,512}$/.test(token) || !asset || asset.includes(".."))
    throw leaseInvalid();
  const proxy = `${sandboxProxyPath("desktop", lease.leaseId)}/${token}`;
  searchParams.set("path", `${proxy.slice(1)}/websockify`);
  return new URL(`${proxy}/${asset}?${searchParams.toString()}`, baseUrl).href;
}

export function mcpProxyUrl(baseUrl: URL, lease: CloudSandboxLease): URL {
  const { leaseId } = lease;
  const { pathname, search, hash } = trustedLeaseUrl(lease.mcpPath, lease);
  const isOwn = pathname === `/v1/access/${encodeURIComponent(leaseId)}/mcp` && !search && !hash;
  if (!isOwn || !/^[\w.:-]{1,256}$/.test(leaseId)) throw leaseInvalid();
  return new URL(sandboxProxyPath("mcp", leaseId), baseUrl);
}
