/*
 * Seeds a team's work: two colleagues, an agent, two projects, one detailed item and a list of
 * plainer ones around it. People come first, because projects are shared with them and items
 * assigned to them. The detailed item follows its project, and then serves as parent, dependency
 * end and place of discussion. Accounts, memberships and comments go straight to the control
 * plane, while projects go through the application.
 */
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { DesktopProject } from "@corvane/client-sdk/projects/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import type { WorkItemStatus, WorkPriority } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { createAccount, findAccountByEmail } from "../../../platform/control-plane/login/accounts.ts";
import { createComment } from "../../../platform/control-plane/workItems/collaboration/comments.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";
import { openWorkItems } from "../../support/workItems.ts";

/**
 * The position of an entry decides its assignee, project, parent, due date and creator below, so
 * inserting or reordering rows changes all of these.
 */
const ITEMS: readonly (readonly [string, WorkItemStatus, WorkPriority])[] = [
  ["整理华东区 Q4 客户回访记录", "IN_PROGRESS", "HIGH"],
  ["Renew the logistics framework contract before it lapses at the end of March", "BLOCKED", "URGENT"],
  ["核对十二月差旅报销单据", "IN_REVIEW", "MEDIUM"],
  ["Compare three payroll vendors", "TODO", "LOW"],
  ["起草春季发布会邀请函", "TODO", "MEDIUM"],
  ["Archive last year's tender documents", "BACKLOG", "NONE"],
  ["更新新员工入职手册", "DONE", "LOW"],
  ["Translate the price list into Japanese", "CANCELLED", "NONE"],
  ["汇总各部门年度预算草案", "IN_PROGRESS", "URGENT"],
];

/** Two projects and a team's items, with no run. */
export async function seedWorkItems(app: SignedInApplication) {
  const { plane, actorId, workspace } = app;
  const { create, createAgent, callerOf, invoke } = openWorkItems(app);
  const colleague = (email: string, name: string) => {
    // The account is reused if the email is already known, so seeding another workspace on the
    // same plane doesn't create it again.
    const { id } = findAccountByEmail(plane, email) ?? createAccount(plane, email);
    joinWorkspace(plane, workspace.id, id, "MEMBER");
    // Runs after joining, since the new membership has to exist to be named. It matches on the
    // actor alone and so renames that person's memberships in all workspaces.
    plane.sql.run`UPDATE memberships SET display_name = ${name} WHERE actor_id = ${id}`;
    return { type: "MEMBER", id, name } as const;
  };
  const me = { type: "MEMBER", id: actorId, name: "我" } as const;
  const [chen, maya] = [
    colleague("chen.jing@example.com", "陈静"),
    colleague("maya.okafor@example.com", "Maya Okafor"),
  ];
  const agent = await createAgent("财务分析助手");
  const createProject = (name: string, description: string, status: string) =>
    app.invoke<DesktopProject>("projects.create", workspace.id, {
      name,
      description,
      status,
      visibility: "PRIVATE",
      assigneeId: actorId,
      sharingTargets: [chen, maya].map(({ type, id }) => ({ type, id })),
    });
  const project = await createProject(
    "2027 年度市场计划",
    "覆盖预算、渠道与春季发布会，三月底前定稿。",
    "ACTIVE",
  );
  await createProject(
    "Supplier consolidation",
    "Fewer suppliers on better terms for logistics and payroll.",
    "PLANNED",
  );
  await app.invoke("projects.addResource", workspace.id, project.id, {
    type: "URL",
    reference: "https://example.com/plan",
    label: "去年的计划",
  });

  const item = create({
    title: "完成 2027 年度市场预算",
    description: "对比去年的实际支出，按**渠道**和**区域**拆分。\n\n- 线上投放\n- 展会与发布会",
    status: "IN_PROGRESS",
    priority: "HIGH",
    assignees: [me, chen],
    acceptanceCriteria: ["每个渠道都有负责人", "总额不超过去年的 110%"],
    projectId: project.id,
    startDate: "2027-01-04T00:00",
    dueDate: "2027-01-29T23:59",
  });
  const assignees = [me, chen, agent, maya];
  // The remainders spread the variety. Index 4 goes to `me`, belongs to the project and the main
  // item, is due on 2027-02-14 and is created with the second colleague's id. Index 5 has no
  // assignee, project, parent or due date. Only indexes 1, 4 and 7 get a date, so the single digit
  // always makes a valid day.
  const others = ITEMS.map(([title, status, priority], index) =>
    create(
      {
        title,
        status,
        priority,
        assignees: index === 5 ? [] : assignees.slice(index % 4, (index % 4) + 1),
        projectId: index % 2 === 0 ? project.id : undefined,
        parentId: index % 4 === 0 ? item.id : undefined,
        dueDate: index % 3 === 1 ? `2027-02-1${index}T23:59` : undefined,
      },
      index % 4 === 0 ? maya.id : actorId,
    ),
  );
  const { availableLabels } = await invoke<WorkItemResources>("loadResources", item.id);
  // Pairs items and labels by position: the main item takes the first label and the next four
  // items one each. All five are labelled only if that many labels are available.
  for (const [index, { id }] of [item, ...others.slice(0, 4)].entries())
    await invoke("setLabel", id, availableLabels[index]?.id, true);
  // Joins the main item with the one in review, and passes the version that `create` returned.
  await invoke("setDependency", item.id, others[2]?.id, item.version, true);

  // Posts to the main item as the given author and returns the comment's id. With `parentId` it
  // becomes a reply.
  const say = (
    authorId: string,
    text: string,
    mentioned: readonly { id: string }[] = [],
    parentId?: string,
  ) =>
    createComment(plane, callerOf(authorId), item.id, parentId, {
      blocks: [{ kind: "PARAGRAPH", text }],
      mentions: mentioned.map(({ id }) => ({ type: "MEMBER", targetId: id })),
      attachmentIds: [],
    }).comment.id;
  // This id is kept because the reply and the reaction below both refer to it.
  const commentId = say(chen.id, "展会费用比去年高了 18%，主要是场地涨价。");
  say(actorId, "先按两场估算，第三场待定。", [], commentId);
  // The mention is given twice, as a token within the text and as an entry in `mentions`.
  say(maya.id, `${mentionToken(me)} Can we move the regional split to Friday?`, [me]);
  await invoke("collaborate", item.id, { command: "react", commentId, reactionCode: "👍" });
  return { item, others, project, agent };
}
