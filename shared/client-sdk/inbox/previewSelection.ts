/** The preview stays on its item while reloads reorder the list. */
export const resolveInboxPreviewWorkItemId = (
  explicitId: string | undefined,
  previousId: string | undefined,
  selectedId: string | undefined,
  itemIds: readonly string[],
): string | undefined => explicitId ?? itemIds.find((id) => id === previousId) ?? selectedId ?? itemIds[0];
