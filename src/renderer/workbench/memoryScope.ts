/** Under which the workbench's screen remembers things. */
export const desktopWorkbenchApprovalPolicyScope = (actorId: string, workspaceId: string): string =>
  `desktop:${actorId}:${workspaceId}`;
