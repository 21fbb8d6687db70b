/** A tab that is shown again within this time reads nothing. */
export const RESUME_MS = 5000;

/** The item itself, without what surrounds it. */
export const itemQuery = (workItemId: string) => ({
  key: ["workItems", "detail", workItemId, "item"] as const,
  staleMs: RESUME_MS,
});
