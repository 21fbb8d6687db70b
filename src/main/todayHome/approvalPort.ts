/*
 * Wraps the automatic approval calls for one workspace, which is fixed when the port is made.
 * Apart from the name lookup, the methods pass their arguments straight on. The lookup turns
 * workflows, nodes and form fields into maps from id to name: the workflow list is paged to its
 * end, while nodes and fields are read for a few of the given workflows, side by side.
 */
import type { TodayHomeApprovalPort } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import type { AutoApprovals } from "../externalTodos/members.ts";

const PAGE_SIZE = 100;
/** Workflows whose forms are read for one rule; they differ little. */
const MAX_FORMS = 5;

/**
 * When an id comes twice, the later name wins; nodes or fields of several workflows share one map
 * this way.
 */
const namesOf = (items: Iterable<{ readonly id: string; readonly name: string }>) =>
  new Map([...items].map(({ id, name }) => [id, name]));

/** A form that can't be read gives no names; what it would name is shown by its id. */
async function readAll<Item>(
  ids: readonly string[],
  read: (id: string) => readonly Item[] | Promise<readonly Item[]>,
): Promise<readonly Item[]> {
  // The async wrapper makes a synchronous throw from read a rejection too, so it costs one form
  // and not the whole lookup.
  const settled = await Promise.allSettled(ids.map(async (id) => read(id)));
  return settled.flatMap((result) => (result.status === "fulfilled" ? result.value : []));
}

/** The member's rules for automatic approval, for agents. */
export function approvalPort(approvals: AutoApprovals, workspaceId: string): TodayHomeApprovalPort {
  async function workflowNames(applicationId: string): Promise<ReadonlyMap<string, string>> {
    const items = [];
    for (let page = 1; ; page += 1) {
      const query = { query: "", page, pageSize: PAGE_SIZE, locale: "zh-CN", status: "ALL" } as const;
      const read = await approvals.getAutoApprovalWorkflows(workspaceId, applicationId, query);
      items.push(...read.items);
      // With 250 workflows this ends after page 3; the check for an empty page ends it when total
      // promises more than the pages hold.
      if (read.items.length === 0 || items.length >= read.total) return namesOf(items);
    }
  }

  return {
    load: async () => approvals.getAutoApprovals(workspaceId),
    workflows: (applicationId, query) =>
      approvals.getAutoApprovalWorkflows(workspaceId, applicationId, query),
    async names(applicationId, workflowIds) {
      const read = workflowIds.slice(0, MAX_FORMS);
      // Only nodes and fields tolerate failures: a workflow page that can't be read rejects the
      // whole lookup.
      const [workflows, nodes, fields] = await Promise.all([
        workflowNames(applicationId),
        readAll(read, (id) => approvals.getAutoApprovalWorkflowNodes(workspaceId, applicationId, id)),
        readAll(read, (id) => approvals.getAutoApprovalWorkflowFields(workspaceId, applicationId, id)),
      ]);
      return {
        workflows,
        nodes: namesOf(nodes),
        fields: namesOf(fields.map(({ key, label }) => ({ id: key, name: label }))),
      };
    },
    questions: (page, pageSize) => approvals.getAutoApprovalQuestions(workspaceId, page, pageSize),
    save: (applicationId, version, value) =>
      approvals.updateAutoApproval(workspaceId, applicationId, version, value),
    scan: async (applicationId) => approvals.scanAutoApproval(workspaceId, applicationId),
    answer: async (requestId, response) =>
      approvals.answerAutoApprovalQuestion(workspaceId, requestId, response),
  };
}
