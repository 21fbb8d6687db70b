/** The page on which people see a request in the platform itself. */
export const workflowPageUrl = (origin: string, requestId: string): string =>
  `${origin}/workflow/request/${encodeURIComponent(requestId)}`;
