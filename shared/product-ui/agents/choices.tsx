/*
 * Turns categories, organizations and workers into the choices of form fields. Trees become flat
 * lists that carry the path above an entry as its description, while workers carry their role
 * title and avatar.
 */
import type { WorkerSummary } from "@corvane/client-sdk/agents/workers.ts";
import { flattenOrganizations } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { Choice } from "../components/forms/choice.tsx";
import { AgentAvatar } from "./AgentAvatar.tsx";
import { may } from "./context.ts";

interface TreeNode {
  readonly id: string;
  readonly name: string;
  readonly parentId?: string | null | undefined;
}

/** Categories or organizations in reading order, each under its parent's path. */
export function treeChoices(nodes: readonly TreeNode[], excludedId?: string): Choice[] {
  const names = new Map(nodes.map(({ id, name }) => [id, name]));
  // A parent that isn't among the nodes is dropped, which makes its child a root instead of
  // pointing nowhere.
  const tree = nodes
    .filter(({ id }) => id !== excludedId)
    .map(({ id, name, parentId }) => ({
      id,
      name,
      parentId: parentId && names.has(parentId) ? parentId : undefined,
    }));
  const paths = new Map<string, string>();
  return flattenOrganizations(tree).map(({ organization: { id, name, parentId } }) => {
    // Relies on parents coming before their children. With Sales above EMEA, EMEA is described as
    // "Sales" and stores "Sales / EMEA" for the entries below it.
    const above = paths.get(parentId ?? "");
    paths.set(id, above === undefined ? name : `${above} / ${name}`);
    return { value: id, label: name, description: above };
  });
}

export const activeOnly = <Item extends { readonly lifecycle: string }>(
  items: readonly Item[] = [],
): Item[] => items.filter(({ lifecycle }) => lifecycle === "ACTIVE");

export const workerChoices = (workers: readonly WorkerSummary[]): Choice[] =>
  workers.map((worker) => ({
    value: worker.id,
    label: worker.name,
    description: worker.roleTitle,
    icon: <AgentAvatar agent={worker} size="tiny" />,
  }));

export const supervisorChoices = (workers: readonly WorkerSummary[] = []): Choice[] =>
  workerChoices(
    workers.filter((worker) => worker.workerKind === "DIGITAL_EMPLOYEE" && may(worker, "UPDATE")),
  );
