import type { OrchestrationsApi } from "./context.ts";

const PAGE_SIZE = 100;

type DefinitionPages = Pick<OrchestrationsApi, "loadDefinitionPage">;
type ShownLocale = Parameters<OrchestrationsApi["loadDefinitionPage"]>[1];

/** All of the workspace, or those with one status, as choices of a picker. */
export async function loadOrchestrationChoices(
  { loadDefinitionPage }: DefinitionPages,
  locale: ShownLocale,
  status?: "PUBLISHED",
) {
  const choices: { value: string; label: string; description: string | undefined }[] = [];
  for (let page = 1, total = 1; choices.length < total; page += 1) {
    const found = await loadDefinitionPage({ page, pageSize: PAGE_SIZE, ...(status && { status }) }, locale);
    choices.push(
      ...found.items.map(({ id, name, description }) => ({ value: id, label: name, description })),
    );
    ({ total } = found);
    if (found.items.length === 0) break;
  }
  return choices;
}

/** All that can be started. */
export const loadPublishedOrchestrations = (api: DefinitionPages, locale: ShownLocale) =>
  loadOrchestrationChoices(api, locale, "PUBLISHED");
