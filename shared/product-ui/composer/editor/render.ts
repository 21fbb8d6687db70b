/** Draws a value. Everything is built from nodes, never from markup, because the value may be pasted. */
import {
  findMentionTokens,
  mentionCategory,
  type WorkbenchMentionCandidate,
  type WorkbenchMentionGroup,
} from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { AvailableCommand } from "@corvane/client-sdk/workbench/agent.ts";
import { findSlashCommandInvocations } from "@corvane/client-sdk/workbench/slashCommands.ts";
import { appendChunkedEditorText } from "./emoji.ts";

export const chipClass = "mx-px rounded-sm bg-accent-soft px-1 font-medium text-accent-ink";

export interface EditorVocabulary {
  readonly mentionGroups?: readonly WorkbenchMentionGroup[] | undefined;
  readonly commands?: readonly AvailableCommand[] | undefined;
  /**
   * True turns off the dimming of pasted tokens.
   */
  readonly callsWhoIsPasted?: boolean | undefined;
}

function span(className: string, ...children: (Node | string)[]): HTMLSpanElement {
  const element = document.createElement("span");
  element.className = className;
  element.append(...children);
  return element;
}

/**
 * Builds the chip from the avatar or "@", the name, an optional tail and a remove mark. No
 * listener is attached here, so clicks on the mark have to be handled further out.
 */
function createMentionChip(mention: WorkbenchMentionCandidate): HTMLElement {
  const category = mentionCategory(mention);
  const visual = span("cvn-mention-chip__visual flex");
  const avatarUrl = mention.avatarUrl?.trim();
  if (avatarUrl) {
    const className = "cvn-mention-chip__avatar size-4 rounded-full object-cover";
    visual.append(Object.assign(document.createElement("img"), { src: avatarUrl, alt: "", className }));
  } else visual.append("@");
  // The tail is copied from a template that must already be in the document. Without one, the chip
  // gets neither a tail nor mentionTailCategory. It is cloned because appending the node itself
  // would move it out of its template.
  const tail = document.querySelector(`[data-mention-tail-template="${category}"] .cvn-mention-chip__tail`);
  const remove = span("cvn-mention-chip__remove cursor-pointer opacity-60 hover:opacity-100", "×");
  remove.ariaHidden = "true";
  const chip = span(`cvn-mention-chip inline-flex items-center gap-0.5 ${chipClass}`, visual, mention.name);
  chip.append(...(tail ? [tail.cloneNode(true)] : []), remove);
  Object.assign(chip.dataset, {
    slot: "mention-chip",
    mentionId: mention.id,
    mentionName: mention.name,
    mentionType: mention.type,
    mentionCategory: category,
    ...(tail && { mentionTailCategory: category }),
  });
  return chip;
}

function createCommandChip(token: string): HTMLElement {
  const chip = span(chipClass, span("local-workbench-skill-invocation-chip__label", token));
  chip.dataset["editorToken"] = token;
  return chip;
}

/** What doesn't stand in `userText`, in the same place, was pasted: it calls nobody, and looks so. */
export function renderEditorContent(
  value: string,
  { mentionGroups, commands = [], callsWhoIsPasted }: EditorVocabulary,
  userText = value,
): HTMLElement {
  // Mentions and commands are found separately, then merged by position. The sort is stable, so a
  // mention wins over a command with the same start. With the command "/run", the value "/run"
  // stays text, while "/run " gives a chip.
  const atoms = [
    ...findMentionTokens(value, mentionGroups).map((match) => ({
      ...match,
      chip: createMentionChip(match.mention),
    })),
    // A command at the very end is still being typed.
    ...findSlashCommandInvocations(value, commands)
      .filter(({ start, length }) => start + length < value.length)
      .map(({ start, length }) => ({
        start,
        length,
        chip: createCommandChip(value.slice(start, start + length)),
      })),
  ].toSorted((one, other) => one.start - other.start);
  const root = document.createElement("div");
  let end = 0;
  for (const { start, length, chip } of atoms) {
    // Drops a token that overlaps the one before it: after a mention over 5 to 12, a command at 8
    // is skipped and its characters are not drawn twice.
    if (start < end) continue;
    appendChunkedEditorText(root, value.slice(end, start), true);
    chip.setAttribute("contenteditable", "false");
    // Compares just the first UTF-16 unit of the token, so userText must keep the offsets of
    // value. Where userText is shorter, the unit is undefined and the chip is dimmed. By default
    // both are the same string and nothing is dimmed.
    if (!callsWhoIsPasted && userText[start] !== value[start]) chip.classList.add("opacity-60");
    root.append(chip);
    end = start + length;
  }
  appendChunkedEditorText(root, value.slice(end), true);
  // Browsers don't show an empty last line for a newline that ends a block, so the br gives the
  // caret a line to stand on.
  if (value.endsWith("\n")) root.append(document.createElement("br"));
  return root;
}

/**
 * Compares the serialized children, so the root's own attributes and the way text is split into
 * adjacent text nodes make no difference.
 */
export const hasEditorMarkupChanged = (live: HTMLElement, rendered: HTMLElement): boolean =>
  live.innerHTML !== rendered.innerHTML;
