interface StoredDocument {
  readonly id: string;
  readonly title: string;
  readonly storedAt: string;
  /** Its path, or "" for none. */
  readonly folder?: string;
}

/**
 * A changed file can often be added only as another document, so last year's price list stands beside this year's. Says of
 * those that share a title which they are, by their ids. The oldest come first. Where each customer or country has a folder
 * with its own price list, the latest is only another one: there the folders are named.
 */
export function editionsOf(documents: readonly StoredDocument[]): ReadonlyMap<string, string> {
  const namesakes = [...Map.groupBy(documents, ({ title }) => title).values()];
  return new Map(
    namesakes.flatMap((same) => {
      if (same.length === 1) return [];
      const isApart = new Set(same.map(({ folder }) => folder)).size > 1;
      return same.map(({ id, storedAt, folder }, index) => {
        const place = index === same.length - 1 ? "the latest" : "not the latest";
        const edition = `stored on ${storedAt.slice(0, 10)}, ${place} of ${same.length} with this title`;
        const within = folder ? `in the folder ${folder}` : "in no folder";
        return [id, isApart ? `${within}, ${edition} in different folders` : edition];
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
