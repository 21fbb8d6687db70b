import { OFFER_TO_REMEMBER } from "@corvane/client-sdk/agents/memory.ts";
import { UNATTENDED_RUN } from "@corvane/client-sdk/automations/prompt.ts";
import * as z from "zod/mini";
import type { Turn } from "../../sessions/turn.ts";
import { list } from "../input.ts";
import { defineTool } from "../tool.ts";

/** Only a digital employee remembers anything beyond the conversation. An automation's order comes again with each run. */
export const remembersRules = ({ prompt, session: { role, settings } }: Turn): boolean =>
  !prompt.text.includes(UNATTENDED_RUN) &&
  (role ? role.depth === 0 && role.delegate.workerKind === "DIGITAL_EMPLOYEE" : settings.remembersRules);

/**
 * Whether a sentence is meant to last, or ends what the employee remembers, no list of words can tell: the employee has
 * read both. The client finds the words in the user's message, and lets nothing else be remembered.
 */
export const offerToRemember = defineTool({
  name: OFFER_TO_REMEMBER,
  kind: "other",
  isStep: false,
  isReadOnly: true,
  description:
    "Lets you remember how people want things done. Call it, before your answer, whenever their latest message says anything that holds beyond this task, also in passing: a rule, a habit, who does what, or that something you remember has changed or ended. If in doubt, call it: they decide.",
  fields: { sentences: list(z.string(), "Their sentences that say it, word for word.", z.minLength(1)) },
  title: (_, translate) => translate("offerToRemember"),
  run: async () => ({
    text: "The user is asked below your answer whether you may remember it. Until then, don't say that you do.",
    shown: "",
  }),
});
