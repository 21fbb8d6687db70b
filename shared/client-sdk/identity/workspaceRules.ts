import { toNameSearchKey } from "@corvane/localization/nameSearch.ts";
import { isPageName } from "../navigation/routes.ts";

/** What people may do in and with a workspace by their role there, and how a workspace gets its names. */

const MANAGERS = ["OWNER", "ADMIN"];
/** They only look on, or are no people. */
const GUESTS = ["VIEWER", "SERVICE"];

export const canManageWorkspace = (role: string): boolean => MANAGERS.includes(role.toUpperCase());

/** Whether somebody with this role in a workspace may make another one. */
export const canCreateWorkspace = (role: string): boolean => !GUESTS.includes(role.toUpperCase());

export interface WorkspaceLifecycleCapabilities {
  readonly showLeave: boolean;
  readonly canLeave: boolean;
  readonly showDelete: boolean;
  readonly canDelete: boolean;
  readonly isLastOwner: boolean;
}

/** Without a known number of owners an owner may try to leave: the control plane has the last word. */
export function workspaceLifecycleCapabilities(
  role: string,
  ownerCount?: number,
): WorkspaceLifecycleCapabilities {
  const isOwner = role.toUpperCase() === "OWNER";
  const isLastOwner = isOwner && ownerCount !== undefined && ownerCount <= 1;
  return {
    showLeave: true,
    canLeave: !isLastOwner,
    showDelete: isOwner,
    canDelete: isOwner,
    isLastOwner,
  };
}

/** The text as lower-case words joined by single hyphens: what stands in a workspace's address. */
export const toWorkspaceSlug = (text: string): string =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");

/** Shorter ones say little and are taken. */
const MIN_SUGGESTION_LENGTH = 3;
const MAX_SUGGESTION_LENGTH = 40;
const CHANCE_CHARACTERS = "abcdefghjkmnpqrstuvwxyz23456789";

/** A few letters and digits of chance, none of them easily misread. */
export function chanceEnding(): string {
  const numbers = crypto.getRandomValues(new Uint8Array(5));
  return Array.from(numbers, (number) => CHANCE_CHARACTERS[number % CHANCE_CHARACTERS.length]).join("");
}

/**
 * The slug that a name gives by itself, with Han characters as their pinyin initials. The ending helps out
 * where that leaves too little, or a page's name.
 */
export function suggestWorkspaceSlug(name: string, ending: string): string {
  const letters = name
    .normalize("NFKD")
    .replace(/\p{Mark}+/gu, "")
    .replace(/\p{Script=Han}+/gu, (han) => ` ${toNameSearchKey(han)} `);
  const slug = toWorkspaceSlug(toWorkspaceSlug(letters).slice(0, MAX_SUGGESTION_LENGTH));
  return slug.length >= MIN_SUGGESTION_LENGTH && !isPageName(slug) ? slug : `${slug || "team"}-${ending}`;
}

/** What stands before the numbers of the workspace's work items: short, and a letter first. */
export function generateWorkspacePrefix(slug: string): string {
  const [word = "", ...others] = slug
    .replace(/^[\d-]+/, "")
    .toUpperCase()
    .split("-");
  const prefix =
    others.length === 0 ? word.slice(0, 3) : [word, ...others].map(([letter]) => letter).join("");
  return prefix.length >= 2 ? prefix.slice(0, 4) : "WORK";
}
