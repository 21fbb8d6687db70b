/*
 * Gathers every page of published orchestrations, one request after another, into a single list of
 * picker choices.
 */
import type { OrchestrationsApi } from "./context.ts";

const PAGE_SIZE = 100;

/** All that can be started, as choices of a picker. */
export async function loadPublishedOrchestrations(
  { loadDefinitionPage }: Pick<OrchestrationsApi, "loadDefinitionPage">,
  locale: Parameters<typeof loadDefinitionPage>[1],
) {
  const choices: { value: string; label: string; description: string | undefined }[] = [];
  // `total` starts at 1 to let the first request happen; 250 matches then take three.
  for (let page = 1, total = 1; choices.length < total; page += 1) {
    const found = await loadDefinitionPage({ page, pageSize: PAGE_SIZE, status: "PUBLISHED" }, locale);
    choices.push(
      ...found.items.map(({ id, name, description }) => ({ value: id, label: name, description })),
    );
    ({ total } = found);
    // Prevents an endless loop if the total is never reached.
    if (found.items.length === 0) break;
  }
  return choices;
}
