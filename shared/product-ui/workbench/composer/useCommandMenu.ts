/*
 * Supplies the slash menu with a directory's commands and the user's pinned keys. Both are queries
 * on the host's actions. Opening the menu fetches the commands once more into the same query, and
 * toggling a pin changes the list at once, then saves it.
 */
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { useRef } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { CommandMenu } from "../../composer/suggestions.ts";
import { useQuery } from "../../data/useQuery.ts";
import { untilIdle } from "../../data/whenIdle.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { without } from "../state/memory.ts";
import { useScreen } from "../state/screen.ts";
import { projectDirectory } from "../state/sessions.ts";

/**
 * One shared array keeps the result stable while there are no commands, so callbacks that depend
 * on it are not rebuilt on each render.
 */
const NO_COMMANDS: CommandMenu["commands"] = [];
export const NO_DIRECTORY = projectDirectory("");

/** A directory's slash commands and the user's pins. Opening the menu reads the commands again. */
export function useCommandMenu(directory: WorkbenchDirectory = NO_DIRECTORY): CommandMenu {
  const t = useTranslate();
  const { actions } = useScreen().props;
  const { skillPins } = actions;
  const saving = useRef(false);
  const commands = useQuery({
    key: ["workbench", "commands", directory.path, directory.authorizationId],
    async load() {
      await untilIdle();
      return actions.commands?.(directory);
    },
    keepPrevious: true,
  });
  const pins = useQuery({
    key: ["workbench", "skillPins"],
    enabled: skillPins !== undefined,
    load: async () => skillPins?.load(),
  });

  async function togglePin(key: string) {
    const previous = pins.data;
    // A second toggle during a save would build on an unconfirmed list. The ref blocks it at once,
    // without waiting for a render.
    if (saving.current || !previous) return;
    const next = previous.includes(key) ? without(previous, key) : [key, ...previous];
    saving.current = true;
    pins.setData(next);
    const saved = await skillPins?.save(next).catch(() => undefined);
    saving.current = false;
    // The saved list replaces the assumed one. Without an array, as after a rejected save, the
    // earlier pins return.
    pins.setData(Array.isArray(saved) ? saved : previous);
    if (!Array.isArray(saved)) productToast.error(t("desktop.workbench.commands.pinSaveFailed"));
  }

  return {
    commands: commands.data ?? NO_COMMANDS,
    pinnedKeys: pins.data,
    onTogglePin: pins.data && ((key) => void togglePin(key)),
    // The known commands stay when this fails.
    onOpen: () => void actions.commands?.(directory, true).then(commands.setData, () => undefined),
  };
}
