/** The window event after a form has created an automation or chosen a directory for one. */
export const AUTOMATION_CONFIGURATION_CHANGED = "corvane:automation-configuration-changed";

type Listener = (workspaceId: string, automationId: string) => void;

const listeners = new Set<Listener>();

/** Has open screens read an automation again. */
export function notifyAutomationRealtime(workspaceId: string, automationId: string): void {
  for (const listener of listeners) listener(workspaceId, automationId);
}

export function subscribeToAutomationRealtime(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
