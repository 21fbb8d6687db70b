import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";

/** All that the site stores: people, requests and logins. It is small enough to be written as a whole. */

export interface LogEntry {
  readonly employeeId: string;
  readonly action: string;
  readonly time: string;
  readonly opinion: string;
}

/** One person's part in a request. */
export interface Task {
  readonly employeeId: string;
  /** 0 approves, 10 gives an opinion and 60 reads. */
  readonly kind: 0 | 10 | 60;
  readonly nodeId: string;
  /** 0 is pending, 1 done and 2 closed without the person. */
  state: 0 | 1 | 2;
  readonly receiveTime: string;
  operateTime?: string;
  /** When the task last changed. */
  changeTime: string;
}

export interface OfficeRequest {
  readonly id: string;
  readonly title: string;
  readonly workflowId: string;
  readonly creatorId: string;
  readonly createTime: string;
  readonly deadline?: string;
  nodeId: string;
  /** Grows with each change. */
  revision: number;
  result?: "APPROVED" | "REJECTED";
  finishTime?: string;
  values: Record<string, string>;
  readonly rows: Readonly<Record<string, readonly (readonly string[])[]>>;
  readonly pictures: Readonly<Record<string, readonly { readonly fileId: string; readonly name: string }[]>>;
  readonly tasks: Task[];
  readonly log: LogEntry[];
}

/** Tokens are stored as digests. */
export interface Login {
  readonly employeeId: string;
  readonly expiresAt: number;
  /** The digests of the workflow sessions that the home page issued for it. */
  readonly workflowSessions: string[];
}

export interface OfficeState {
  readonly requests: Record<string, OfficeRequest>;
  readonly logins: Record<string, Login>;
  /** What became of each action, by the id that its sender gave it. */
  readonly operations: Record<string, "ACCEPTED" | "REJECTED" | "CANCELLED">;
}

export interface OfficeStore {
  readonly state: OfficeState;
  /** What has been looked up since the last change. */
  readonly lookups: Map<string, unknown>;
  /** Call after each change and before answering. */
  readonly save: () => void;
}

function read(file: string): OfficeState | undefined {
  try {
    return JSON.parse(readFileSync(file, "utf8")) as OfficeState;
  } catch {
    return undefined;
  }
}

/** Without a folder nothing outlives the site. */
export function openOfficeStore(folder: string | undefined, initial: () => OfficeState): OfficeStore {
  const file = folder && path.join(folder, "office-platform.json");
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });
  const state = (file && read(file)) || initial();
  const lookups = new Map<string, unknown>();
  return {
    state,
    lookups,
    save() {
      lookups.clear();
      if (!file) return;
      writeFileSync(`${file}.new`, JSON.stringify(state), { mode: 0o600 });
      renameSync(`${file}.new`, file);
    },
  };
}
