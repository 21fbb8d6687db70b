export interface GuideStep {
  /** Names its texts. */
  readonly name:
    | "welcome"
    | "composer"
    | "directory"
    | "attachments"
    | "model"
    | "sessions"
    | "newSession"
    | "handover"
    | "myWork"
    | "create"
    | "describe"
    | "assign"
    | "search"
    | "team"
    | "tabs"
    | "today"
    | "companion";
  /** Selects the element that it points at. */
  readonly target?: string;
  /** It is passed over unless this element is on screen. */
  readonly requires?: string;
}

const marked = (name: string) => `[data-guide="${name}"]`;
const optional = (name: GuideStep["name"], target: string): GuideStep => ({ name, target, requires: target });

const onHome = (...targets: string[]) =>
  targets.map((target) => `[data-slot="today-home"] ${target}`).join(", ");

const steps: readonly GuideStep[] = [
  { name: "welcome" },
  optional("composer", marked("composer")),
  optional("directory", marked("directory")),
  optional("attachments", marked("attachments")),
  optional("model", marked("model")),
  optional("sessions", marked("sessions")),
  optional("newSession", marked("new-session")),
  { name: "handover", target: '[data-destination="collaboration"]' },
  { name: "myWork", target: '[data-route="/inbox"]' },
  optional("create", marked("create")),
  // The create dialog is open during these two.
  { name: "describe", target: marked("create-prompt"), requires: marked("create") },
  { name: "assign", target: marked("create-assignee"), requires: marked("create") },
  optional("search", marked("search")),
  optional("team", '[data-route="/agents"]'),
  { name: "tabs", target: '.window-bar [role="tablist"]' },
  { name: "today", target: onHome('[role="tablist"]') },
  // A narrow window shows only a line that opens the conversation.
  { name: "companion", target: onHome(marked("composer"), marked("companion")) },
];

/** Steps count from 1. */
export const guideStep = (step: number): GuideStep => steps[step - 1] as GuideStep;

export const findVisible = (selector: string): Element | undefined =>
  [...document.querySelectorAll(selector)].find((element) => element.getClientRects().length > 0);

/** The nearest step in that direction that has something to show. */
export function adjacentGuideStep(step: number, direction: 1 | -1): number {
  const next = step + direction;
  const requires = steps[next - 1]?.requires;
  return requires && !findVisible(requires) ? adjacentGuideStep(next, direction) : next;
}
