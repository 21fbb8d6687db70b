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

/**
 * Each month's report holds the same words. Of hits that are as good, with one title, the first place goes to the newest
 * document, as many readers get no more than the first few. All others stay in their order.
 */
export function newestFirst<Hit extends { readonly score: number }>(
  hits: readonly Hit[],
  documentOf: (hit: Hit) => Omit<StoredDocument, "id">,
): Hit[] {
  const keyOf = (hit: Hit) => `${hit.score} ${documentOf(hit).title}`;
  const alike = Map.groupBy(hits, keyOf);
  for (const [key, same] of alike) {
    const newest = same.reduce((latest, hit) =>
      documentOf(hit).storedAt > documentOf(latest).storedAt ? hit : latest,
    );
    alike.set(key, [newest, ...same.filter((hit) => hit !== newest)]);
  }
  return hits.flatMap((hit) => alike.get(keyOf(hit))?.shift() ?? []);
}
