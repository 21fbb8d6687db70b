interface StoredDocument {
  readonly id: string;
  readonly title: string;
  readonly storedAt: string;
}

/**
 * A changed file can often be added only as another document, so last year's price list stands beside this year's. Says of
 * those that share a title which they are, by their ids. The oldest come first.
 */
export function editionsOf(documents: readonly StoredDocument[]): ReadonlyMap<string, string> {
  const namesakes = [...Map.groupBy(documents, ({ title }) => title).values()];
  return new Map(
    namesakes.flatMap((same) =>
      same.length === 1
        ? []
        : same.map(({ id, storedAt }, index) => {
            const place = index === same.length - 1 ? "the latest" : "not the latest";
            return [id, `stored on ${storedAt.slice(0, 10)}, ${place} of ${same.length} with this title`];
          }),
    ),
  );
}
