import { controlPlaneModule, type ControlPlane } from "../module.ts";
import { provide } from "../services.ts";
import {
  audienceOf,
  chatReaders,
  sourceOfFlow,
  taskReaders,
  toldByAutomation,
  type Audience,
  type WorkSource,
} from "./services.ts";

const OWN: Audience = { place: "own", readers: "member" };
const UNKNOWN: Audience = { place: "unknown", readers: "everybody" };

type Decide = (plane: ControlPlane, source: WorkSource) => Audience;

const own: Decide = () => OWN;

const byDesktop: Decide = (_plane, { isReadByOthers = true }) =>
  isReadByOthers ? { place: "chat", readers: "everybody" } : OWN;

const chat: Decide = (plane, { id = "" }) => {
  const readers = plane.service(chatReaders)(id);
  if (!readers) return UNKNOWN;
  return readers === "member" ? OWN : { place: "chat", readers };
};

const task: Decide = (plane, { id = "" }) => {
  const readers = plane.service(taskReaders)(id);
  return readers ? { place: "task", readers } : UNKNOWN;
};

const automation: Decide = (plane, { id = "" }) => {
  const told = plane.service(toldByAutomation)(id);
  if (!told) return UNKNOWN;
  return told.length === 0 ? OWN : { place: "notice", readers: "everybody" };
};

/** What a flow's step, a called flow or another try brings in goes where the run before it answers. */
const flow: Decide = (plane, { id = "" }) => {
  const source = plane.service(sourceOfFlow)(id);
  return source ? plane.service(audienceOf)(source) : UNKNOWN;
};

const AUDIENCES: Readonly<Record<WorkSource["type"], Decide>> = {
  DIRECT: byDesktop,
  API: byDesktop,

  AGENT_TEST: own,
  CONVERSATION: own,
  MANUAL: own,
  DEBUG: own,
  NODE: own,
  TRIGGER_DELIVERY: own,
  ASSISTANT_CHANNEL: () => ({ place: "phone", readers: "everybody" }),

  GROUP_CHAT: chat,
  GROUP_CHAT_COLLABORATION: chat,

  WORK_ITEM: task,
  WORK_ITEM_COMMENT: task,
  TASK_COMMENT: task,
  // Its execution names the task.
  WORK_DELEGATION: () => UNKNOWN,

  AUTOMATION_RUN: automation,

  ORCHESTRATION_RUN: flow,
  RETRY: flow,
};

/** Decides for all agents, squads and flows who reads what they find. */
export const audiences = controlPlaneModule({
  name: "audiences",
  provides: [provide(audienceOf, (plane) => (source) => AUDIENCES[source.type](plane, source))],
});
