import { isRecord, parseJson } from "../validation/values.ts";

const BASE = "https://skills.invalid";

/** The workspace-relative route of the skills list or of one skill; nothing for any other href. */
export function normalizeSkillsReturnHref(href: string, workspaceSlug: string): string | undefined {
  const url = /^\/(?!\/)/.test(href) ? URL.parse(href, BASE) : null;
  if (url?.origin !== BASE) return undefined;
  const prefix = `/${encodeURIComponent(workspaceSlug)}`;
  const path = url.pathname.startsWith(`${prefix}/`) ? url.pathname.slice(prefix.length) : url.pathname;
  return /^\/skills(?:\/[0-9a-f-]{36})?$/i.test(path) ? path + url.search : undefined;
}

export const skillPageFromRoute = (value: string | null): number =>
  /^[1-9]\d*$/.test(value ?? "") && Number.isSafeInteger(Number(value)) ? Number(value) : 1;

/** What a link to a skill carries, so that the way back finds the list as it was. */
export interface SkillHubViewState {
  readonly query: string;
  readonly categoryId: string;
  readonly scrollTop: number;
  readonly scrollLeft: number;
}

const isOffset = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;

export function parseSkillHubViewState(text: string | null | undefined): SkillHubViewState | undefined {
  const state = parseJson(text ?? "");
  if (!isRecord(state)) return undefined;
  const { query, categoryId, scrollTop, scrollLeft } = state;
  if (typeof query !== "string" || typeof categoryId !== "string") return undefined;
  return isOffset(scrollTop) && isOffset(scrollLeft)
    ? { query, categoryId, scrollTop, scrollLeft }
    : undefined;
}
