import type { ExecutionTask, WorkerProfile } from "../services.ts";

export const testWorker: WorkerProfile = {
  id: "5f0c6a52-7f0e-4c53-9a43-0d5f6c1b7e11",
  name: "Analyst",
  kind: "AGENT",
  version: 3,
  instructions: "Be exact.",
};

export const testTask = (prompt: string, change?: Partial<ExecutionTask>): ExecutionTask => ({
  worker: testWorker,
  prompt,
  userText: prompt,
  source: { type: "DIRECT" },
  isReadByOthers: false,
  ...change,
});
