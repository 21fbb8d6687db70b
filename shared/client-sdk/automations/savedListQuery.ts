import { hasFields, isCount, isOneOf, isString, parseJson } from "../validation/values.ts";
import { AUTOMATION_PAGE_SIZES, AUTOMATION_STATUS_FILTERS, type AutomationPageQuery } from "./records.ts";

const MAX_QUERY_LENGTH = 200;

const isQuery = (value: unknown): value is AutomationPageQuery =>
  hasFields(value, {
    q: (text) => isString(text) && text.length <= MAX_QUERY_LENGTH,
    status: (status) => isOneOf(status, AUTOMATION_STATUS_FILTERS),
    page: (page) => isCount(page) && page >= 1,
    pageSize: (size) => (AUTOMATION_PAGE_SIZES as readonly unknown[]).includes(size),
  });

/** The list as it was left, once: its entry is gone afterwards, whether or not it can be used. */
export function restoreAutomationListQuery(
  key: string,
  storage: () => Pick<Storage, "getItem" | "removeItem">,
): AutomationPageQuery | undefined {
  try {
    const entries = storage();
    const saved = parseJson(entries.getItem(key) ?? "");
    entries.removeItem(key);
    if (!isQuery(saved)) return undefined;
    const { q, status, page, pageSize } = saved;
    return { q, status, page, pageSize };
  } catch {
    // A page may be kept from its storage.
    return undefined;
  }
}
