/** Reads the status text of `daemon status`, which is written for people. */
import type { WorkerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopHostSnapshot, HostBinding } from "../../../main/hostProgram/snapshot.ts";
import { HEALTH_FAILURE_CODES } from "../port/readiness.ts";

/**
 * Keyed by the claim wording in the status text. The two wordings that are matched below but
 * absent here, ready and awaiting verification, fall through to `READY`.
 */
const CLAIM_FAILURES: Readonly<Record<string, WorkerHealth["state"]>> = {
  异常: "UNAVAILABLE",
  需要重新登录: "AUTH_REQUIRED",
  协议不兼容: "INCOMPATIBLE",
};

/** None for a daemon that is not online. */
export function daemonHealth(status: string): WorkerHealth["state"] | undefined {
  if (!status.includes("守护进程在线")) return undefined;
  // An online daemon whose text has no known claim wording yields an empty key and so also counts
  // as `READY`.
  const claimState = /执行认领(就绪|待验证|异常|需要重新登录|协议不兼容)/.exec(status)?.[1] ?? "";
  return CLAIM_FAILURES[claimState] ?? "READY";
}

export function parseDesktopHostStatus(status: string, binding?: HostBinding): DesktopHostSnapshot {
  const health = daemonHealth(status);
  // A healthy state has no failure code, so the presence of a message is what separates `failed`
  // from `running` below. For example, `PID 7` with the claim `异常` gives `failed`, pid 7 and the
  // code for `UNAVAILABLE`.
  const message = health && HEALTH_FAILURE_CODES[health];
  const pid = /PID\s+(\d+)/.exec(status)?.[1];
  return present({
    state: message ? "failed" : health ? "running" : "stopped",
    binding,
    message,
    pid: pid === undefined ? undefined : Number(pid),
    version: /版本\s+(\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?)/.exec(status)?.[1],
  });
}

export const desktopHostUsesSystemService = (status: string): boolean =>
  /守护进程在线（[^）]*，系统自启(?:，[^）]+)?）|守护进程未运行（已安装系统自启）/.test(status);
