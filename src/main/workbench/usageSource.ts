import { AsyncLocalStorage } from "node:async_hooks";

/** Which part of the product a chain of calls works for; what it costs is reported under that. */
export type WorkbenchUsageSource = "WORKBENCH" | "MESSAGE" | "ASSISTANT";

const source = new AsyncLocalStorage<WorkbenchUsageSource>();

export const currentWorkbenchUsageSource = (): WorkbenchUsageSource => source.getStore() ?? "WORKBENCH";

export const runWithWorkbenchUsageSource = <Result>(
  value: WorkbenchUsageSource,
  action: () => Result,
): Result => source.run(value, action);
