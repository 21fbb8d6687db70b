import type { Page } from "playwright-core";

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly args?: { readonly name?: string };
  /** In microseconds of processor time. */
  readonly tdur?: number;
}

/** The longest task of the page's thread during some work, in milliseconds of its own processor time. */
export async function longestPageTask(page: Page, work: () => Promise<void>): Promise<number> {
  const browser = page.context().browser();
  await browser?.startTracing(page, { categories: ["toplevel"] });
  await work();
  const trace = JSON.parse(String(await browser?.stopTracing())) as { readonly traceEvents: TraceEvent[] };
  const { traceEvents } = trace;
  const thread = traceEvents.find(({ args }) => args?.name === "CrRendererMain");
  return traceEvents
    .filter(({ name, pid, tid }) => name.endsWith("RunTask") && pid === thread?.pid && tid === thread.tid)
    .reduce((longest, { tdur = 0 }) => Math.max(longest, tdur / 1000), 0);
}
