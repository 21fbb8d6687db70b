interface Prompted {
  readonly prompt: string;
  readonly at: number;
}

/**
 * Places items under the user messages that started them, newest under newest. Position `rows.length` is
 * the pending submission.
 */
export function attachPromptLinkedItems<Item extends Prompted>(
  rows: readonly { readonly kind: string; readonly text?: string }[],
  items: readonly Item[],
  pendingSubmission?: Prompted,
): Map<number, Item[]> {
  const placed = new Map<number, Item[]>();
  const newestFirst = items.toSorted((one, other) => other.at - one.at);
  for (const [prompt, linked] of Map.groupBy(newestFirst, (item) => item.prompt)) {
    const positions = rows.flatMap((row, index) =>
      row.kind === "user-message" && row.text === prompt ? [index] : [],
    );
    if (pendingSubmission?.prompt === prompt && (linked[0]?.at ?? 0) >= pendingSubmission.at)
      positions.push(rows.length);
    for (const item of linked) {
      const position = positions.pop();
      if (position !== undefined) placed.set(position, [item]);
    }
  }
  return placed;
}
