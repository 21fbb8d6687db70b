/*
 * Works out what the composer offers for a typed query, as labelled sections of suggestions.
 * Mentions and commands take separate paths, but both filter, order and cap their entries and give
 * them the same shape, so one menu can show either. Nothing is kept between calls: the roster, the
 * pins and the query all come in as arguments.
 */
import {
  mentionCategory,
  mentionToken,
  type MentionCategory,
  type WorkbenchMentionCandidate,
  type WorkbenchMentionGroup,
} from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { AvailableCommand } from "@corvane/client-sdk/workbench/agent.ts";
import {
  commandDescription,
  commandInvocation,
  commandPinKey,
} from "@corvane/client-sdk/workbench/slashCommands.ts";
import type { Translate } from "@corvane/localization";
import { nameMatchesQuery, withoutAccents } from "@corvane/localization/nameSearch.ts";

/** Who can be mentioned. Without it "@" is an ordinary character. */
export interface MentionRoster {
  readonly mentionGroups: readonly WorkbenchMentionGroup[];
  /**
   * A category without an entry here counts as "ready".
   */
  readonly mentionLoadStates?: Partial<Record<MentionCategory, "loading" | "ready" | "error">>;
  readonly onOpenMentionMenu?: () => void;
  readonly onRetryMentionCategory?: (category: MentionCategory) => void;
}

/** What "/" offers: the runtime's commands and the user's skills. */
export interface CommandMenu {
  readonly commands: readonly AvailableCommand[];
  readonly pinnedKeys?: readonly string[] | undefined;
  readonly onTogglePin?: ((key: string) => void) | undefined;
  readonly onOpen?: () => void;
}

/**
 * Carries the mention or the command it was made from, depending on which function built it.
 */
export interface Suggestion {
  /** Replaces the query. */
  readonly token: string;
  readonly label: string;
  readonly description?: string | undefined;
  readonly mention?: WorkbenchMentionCandidate;
  readonly command?: AvailableCommand;
}

export interface SuggestionSection {
  readonly label: string;
  readonly category?: MentionCategory;
  readonly state?: "loading" | "ready" | "error" | undefined;
  readonly items: readonly Suggestion[];
}

/**
 * Applied after filtering and sorting, so the cut falls on the lowest ranked matches.
 */
const MAX_PER_SECTION = 50;

/**
 * Both sides of a comparison go through this, so "É" and "e" are equal.
 */
const folded = (text: string) => withoutAccents(text.toLocaleLowerCase());

const contains = (text: string | undefined, query: string) =>
  text !== undefined && folded(text).includes(folded(query));

export function mentionSuggestions(
  { mentionGroups, mentionLoadStates }: MentionRoster,
  query: string,
): SuggestionSection[] {
  // The default covers a candidate without a role title.
  const isFound = (text = "") => nameMatchesQuery(text.toLocaleLowerCase(), query.toLocaleLowerCase());
  // Gives 1 or 0 for the descending sort below. Equal candidates keep the order of their group.
  const holdsQuery = ({ name, roleTitle }: WorkbenchMentionCandidate) =>
    Number(contains(name, query) || contains(roleTitle, query));
  // A section without matches stays only while its category is loading or has failed and the query
  // has no whitespace: "an" keeps a loading section, "an b" drops it.
  return (
    mentionGroups
      .map((group) => ({
        label: group.label,
        category: mentionCategory(group),
        state: mentionLoadStates?.[mentionCategory(group)],
        items: group.values
          .filter(({ name, roleTitle }) => isFound(name) || isFound(roleTitle))
          // Whoever is found only by initials comes last.
          .toSorted((one, other) => holdsQuery(other) - holdsQuery(one))
          .slice(0, MAX_PER_SECTION)
          .map((mention) => ({
            token: mentionToken(mention),
            label: mention.name,
            description: mention.roleTitle,
            mention,
          })),
      }))
      // Words after a space may be the message's own, which needs no word about loading.
      .filter(({ items, state = "ready" }) => items.length > 0 || (state !== "ready" && !/\s/.test(query)))
  );
}

/** Pinned commands come first, then those whose name matches, then those whose description does. */
export function commandSuggestions(
  { commands, pinnedKeys = [] }: CommandMenu,
  query: string,
  t: Translate,
): SuggestionSection[] {
  // Lower ranks come first. With three pinned keys the pins get -3, -2 and -1 in their own order,
  // so they stay ahead of the 0 and 1 of the other commands.
  const rank = (command: AvailableCommand) => {
    const pin = pinnedKeys.indexOf(commandPinKey(command) ?? "");
    if (pin >= 0) return pin - pinnedKeys.length;
    // The slash ties the match to the start of the name: for "/review" the query "re" gives 0,
    // while "view" gives 1 and still passes the filter below.
    return contains(commandInvocation(command), `/${query}`) ? 0 : 1;
  };
  // Sorting comes before the cap, so a pinned command that matches isn't cut off by unpinned ones.
  // The pin doesn't exempt a command from the filter.
  const items = commands
    .toSorted((one, other) => rank(one) - rank(other))
    .map((command) => {
      const token = commandInvocation(command);
      return { token, label: token, description: commandDescription(command, t), command };
    })
    .filter(({ label, description }) => contains(label, query) || contains(description, query))
    .slice(0, MAX_PER_SECTION);
  // No match gives no section at all, rather than an empty one under a heading.
  return items.length > 0 ? [{ label: t("desktop.workbench.commands.label"), items }] : [];
}
