import type { NodeRunStatus } from "./runRecords.ts";

export type NodeOutcome = NodeRunStatus | "REJECTED";

interface Node<Status> {
  readonly componentKey?: string | undefined;
  readonly status: Status;
  readonly controlOutcome?: string | undefined;
}

/** How a step stands for people: whoever was to approve something may have said no. */
export const nodeOutcome = <Status extends string>({
  componentKey,
  status,
  controlOutcome,
}: Node<Status>): Status | "REJECTED" =>
  componentKey === "native.member" && status === "COMPLETED" && controlOutcome === "rejected"
    ? "REJECTED"
    : status;
