/** Whether the run asked for a conversation in the workspace instead of a work item. */
export const isAutomationWorkspaceConversationRun = (run: {
  readonly workspaceConversation?: boolean;
}): boolean => run.workspaceConversation === true;
