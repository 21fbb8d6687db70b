interface StoredDocument {
  readonly id: string;
  readonly title: string;
  readonly storedAt: string;
  /** Its library and folders, as a path. */
  readonly place?: string;
}

/**
 * When each document was stored, by its id: of "Price list" and "Prices, new", nothing else may tell which one holds. A
 * changed file can often be added only as another document, so those that share a title also say which they are. The oldest
 * come first. Where each customer or country has a library or folder with its own price list, the latest is only another
 * one: there the places are named.
 */
export function editionsOf(documents: readonly StoredDocument[]): ReadonlyMap<string, string> {
  const namesakes = [...Map.groupBy(documents, ({ title }) => title).values()];
  return new Map(
    namesakes.flatMap((same) => {
      const isApart = new Set(same.map(({ place }) => place)).size > 1;
      return same.map(({ id, storedAt, place }, index) => {
        const stored = `stored on ${storedAt.slice(0, 10)}`;
        if (same.length === 1) return [id, stored];
        const order = index === same.length - 1 ? "the latest" : "not the latest";
        const edition = `${stored}, ${order} of ${same.length} with this title`;
        return [id, isApart ? `in ${place}, ${edition} in different places` : edition];
      });
    }),
  );
}

/**
 * Each month's report holds the same words. Of hits that are as good, with one title, the first place goes to the newest
 * document, as many readers get no more than the first few. All others stay in their order.
 */
export function newestFirst<Hit extends { readonly score: number }>(
  hits: readonly Hit[],
  documentOf: (hit: Hit) => Pick<StoredDocument, "title" | "storedAt">,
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
