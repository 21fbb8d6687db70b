/*
 * Carries skill events through the window with the workspace's id as their detail. A listener is
 * called only when that id equals the one it subscribed with, so both sides must use the same id.
 */
import { onWindowEvent, type Subscribe } from "@corvane/product-ui/data/signal.ts";

export const SKILLS_CHANGED = "desktop-personal-skills-changed";
export const CLEANUP_COMPLETED = "desktop-personal-skills-cleanup-completed";

type SkillEvent = typeof SKILLS_CHANGED | typeof CLEANUP_COMPLETED;

export const raiseSkillEvent = (name: SkillEvent, workspaceId: string): void =>
  void dispatchEvent(new CustomEvent(name, { detail: workspaceId }));

export const onSkillEvent =
  (name: SkillEvent, workspaceId: string): Subscribe =>
  (listener) =>
    onWindowEvent(name)((event) => (event as CustomEvent).detail === workspaceId && listener());
