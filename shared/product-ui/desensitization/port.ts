import { askGovernance } from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import type { DesensitizationFileJob } from "@corvane/client-sdk/desensitization/jobs.ts";
import { createContext, use } from "react";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useQuery } from "../data/useQuery.ts";
import type { DesensitizationApi } from "./settings/api.ts";

/** The redaction service of the current workspace. */
export interface DesensitizationPort {
  readonly api: DesensitizationApi;
  readonly onStatusChanged: InvalidationSource;
  readonly onFileJobsChanged: InvalidationSource;
  /** The settings with the engine, its rules and its methods. */
  readonly openSettings: () => void;
}

/** Without it, nothing offers redaction. */
export const DesensitizationPortContext = createContext<DesensitizationPort | undefined>(undefined);

function usePort() {
  const port = use(DesensitizationPortContext);
  const sources = { status: port && [port.onStatusChanged], jobs: port && [port.onFileJobsChanged] };
  return { port, sources };
}

/** The workspace's policy. */
export function useRedactionConfiguration() {
  const { port, sources } = usePort();
  return useQuery({
    key: ["desensitization", "configuration"],
    load: async () => port && askGovernance(port.api.governance, "configuration", {}),
    enabled: port !== undefined,
    ...(sources.status && { invalidateOn: sources.status }),
  });
}

/** Whether the workspace has redaction switched on; undefined until that is known. */
export const useWorkspaceRedaction = (): boolean | undefined =>
  useRedactionConfiguration().data?.tenant.enabled;

const NO_JOBS: readonly DesensitizationFileJob[] = [];

/** The files that are on their way, and those that were sent in the last half hour. */
export function useFileJobs(): readonly DesensitizationFileJob[] {
  const { port, sources } = usePort();
  const { data } = useQuery({
    key: ["desensitization", "jobs"],
    load: async () => port?.api.fileJobs() ?? NO_JOBS,
    enabled: port !== undefined,
    ...(sources.jobs && { invalidateOn: sources.jobs }),
  });
  return data ?? NO_JOBS;
}
